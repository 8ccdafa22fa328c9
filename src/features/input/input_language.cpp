/*
 * Answers questions about input languages from the engines that `InputMethod` has heard of. No
 * list is kept here: a lookup makes sure that the program is started, reads the engines as they
 * are now and turns names into numbers with `LanguageId`. A number is found again by computing it
 * for one engine after another. While the list is empty, lookups fail and the count is 0.
 */
#include "input/input_language.h"

#include <algorithm>

#include "base/log.h"
#include "input/ime_input.h"
#include "input/input_method.h"
#include "orva/text_input.h"

namespace pelmo {
namespace {

/// Lives on the host's thread.
class InputLanguage final : public OrvaInputLanguage {
 public:
  OrvaResult EnableImeInput(bool enable) override {
    return OrvaImeInput::Instance().EnableImeInput(enable, 0) ? kSuccess : kFailure;
  }

  uint32_t GetInputLanguageCount() override { return static_cast<uint32_t>(Engines().size()); }

  uint32_t GetCurrentInputLanguage() override {
    InputMethod::Instance().Start();
    return OrvaImeInput::Instance().GetCurrentLanguageId();
  }

  OrvaResult GetInputLanguageByIndex(uint32_t index, OrvaInputLanguageInfo* info) override {
    const auto& engines = Engines();
    return index < engines.size() ? Describe(&engines[index], info) : kFailure;
  }

  OrvaResult GetInputLanguageById(uint32_t language_id, OrvaInputLanguageInfo* info) override {
    return Describe(Find(language_id), info);
  }

  OrvaResult SelectInputLanguage(uint32_t language_id) override {
    const InputEngine* engine = Find(language_id);
    ORVA_LOG(kTrace, "[OrvaInputLanguage]SelectInputLanguage, Call, lang_id:{:x}, found:{}",
             language_id, engine != nullptr);
    // Success means that the choice was passed on. `state().engine` changes later, when the
    // program tells of it.
    return engine != nullptr && InputMethod::Instance().Select(engine->name) ? kSuccess : kFailure;
  }

 private:
  /// Empty until the input method has answered; then ask again.
  static const std::vector<InputEngine>& Engines() {
    InputMethod::Instance().Start();
    return InputMethod::Instance().state().engines;
  }

  static const InputEngine* Find(uint32_t language_id) {
    const auto& engines = Engines();
    // Plain layouts share one number, so the first of them in the list stands for all. The pointer
    // holds until an `engines` event replaces the list.
    const auto found = std::find_if(engines.begin(), engines.end(), [&](const InputEngine& engine) {
      return LanguageId(engine.name) == language_id;
    });
    return found != engines.end() ? &*found : nullptr;
  }

  static OrvaResult Describe(const InputEngine* engine, OrvaInputLanguageInfo* info) {
    if (engine == nullptr || info == nullptr) return kFailure;
    info->is_ime = IsIme(engine->name);
    info->language_id = LanguageId(engine->name);
    info->language_name = engine->title;
    // The mode in use now, whichever engine is asked about.
    info->language_state = OrvaImeInput::Instance().GetConversionMode();
    return kSuccess;
  }
};

}  // namespace

OrvaInputLanguage& OrvaInputLanguage::Instance() {
  static InputLanguage& language = *new InputLanguage;
  return language;
}

uint32_t LanguageId(std::string_view engine) {
  if (!IsIme(engine)) return IsOlderSystem() ? 0x409 : 0x804;
  uint32_t hash = 2166136261;  // FNV-1a
  // The cast keeps bytes from 0x80 on from being widened with their sign where `char` is signed.
  for (const char c : engine) hash = (hash ^ static_cast<uint8_t>(c)) * 16777619;
  // "fo" hashes to 0x6222e842 and becomes 0xe222e842.
  return hash | 0x80000000;  // far from the numbers of layouts
}

}  // namespace pelmo
