// The values of a control's event. Scripts read them by number.
#pragma once

#include <map>
#include <string>

#include "codec/encoding.h"
#include "contract/vandu.h"

namespace ui {

// An event's number only has a meaning for its kind of control: buttons are clicked, dialogs
// closed.
enum EventId { kOnClick = 42, kOnDialogClose = 42, kOnPageCall = 48 };
// A closing dialog fills kResult and a page call the other two; a click brings no values.
enum ParameterId { kResult = 3, kFunctionName = 19923216, kFunctionJson = 19923217 };

// Numbers and texts are kept apart, so one id can have both, and setting one leaves the other
// alone.
class Parameters final : public Vandu::IVariableParam {
 public:
  using Texts = std::map<int32_t, std::string>;
  // Converts the texts up front, because GetStringDirect returns pointers into the map.
  explicit Parameters(const Texts& texts = {}) {
    for (const auto& [id, text] : texts) texts_[id] = pelmo::Utf8ToWide(text);
  }

  int32_t SetIntValue(int32_t id, int32_t value) override {
    numbers_[id] = value;
    return 1;
  }
  int32_t GetInt(int32_t id, int32_t missing) override {
    const auto found = numbers_.find(id);
    return found != numbers_.end() ? found->second : missing;
  }
  int32_t IsIntPropertyExist(int32_t id) override { return numbers_.contains(id); }

  int32_t SetStringValue(int32_t id, const char16_t* text) override {
    texts_[id] = text != nullptr ? text : u"";
    return 1;
  }
  int32_t GetStringLen(int32_t id) override { return static_cast<int32_t>(Text(id).size()); }
  int32_t IsStringPropertyExist(int32_t id) override { return texts_.contains(id); }
  // The pointer holds until this text is set again or the object is destroyed. A missing text
  // gives an empty one, not null.
  const char16_t* GetStringDirect(int32_t id) override { return Text(id).c_str(); }
  void GetString(int32_t id, char16_t* buffer, int32_t size, int32_t) override {
    if (buffer == nullptr || size <= 0) return;
    // Cuts a long text to leave room for the final zero: with a size of 4, a text of 5 units gives
    // 3 units and the zero. A size of 1 gives just the zero.
    buffer[Text(id).copy(buffer, static_cast<size_t>(size) - 1)] = 0;
  }

 private:
  const std::u16string& Text(int32_t id) const {
    // Never deleted, so that references to it stay valid.
    static const std::u16string& none = *new std::u16string;
    const auto found = texts_.find(id);
    return found != texts_.end() ? found->second : none;
  }

  std::map<int32_t, int32_t> numbers_;
  std::map<int32_t, std::u16string> texts_;
};

}  // namespace ui
