// All controls of the process, and the clock that drives them.
#pragma once

#include <cstdint>
#include <map>
#include <memory>

#include "contract/vandu.h"
#include "controls.h"

namespace ui {

class UILib final : public Vandu::IUILib {
 public:
  static UILib& Instance();

  uint32_t GetComponentID() override { return Vandu::kUILib; }
  /// Creates a dialog with its controls. Returns its number, or 0 when it can't be shown.
  int32_t RestoreFromXMLFile(const char16_t* file, int32_t) override;
  void ClearAll() override;
  int32_t DeleteControl(int32_t id) override;
  /// Finds a control by name, in the newest dialog that has one with this name.
  uint32_t GetControlID(const char16_t* name, int32_t) override;
  uint32_t GetControlIDbyCustomID(uint32_t custom_id) override;
  Vandu::IControl* GetControlPtr(int32_t id) override;
  Vandu::IUIClock* GetUIClock(int32_t) override;

  /// Passes all new events of the windows on to the controls.
  void Step();

 private:
  template <typename Condition>
  uint32_t FindLast(Condition condition) const;
  void Tell(uint32_t id, const Json::Value& event);

  std::map<uint32_t, std::unique_ptr<Control>> controls_;
  uint32_t last_id_ = 1;  // 1 is the root, which can't be seen
};

}  // namespace ui
