// Watches what the player writes with an input method in the game's window, and tells the game and
// the platform.
//
// Older systems and those since version 6.2 do this in slightly different ways; programs of the
// platform know both. The setting "system.version" says which.
#pragma once

#include <json/value.h>

#include <cstdint>

#include "input/input_method.h"

namespace pelmo {

/// Of text input, that is.
bool IsOlderSystem();

class OrvaImeInput {
 public:
  static OrvaImeInput& Instance();

  /// Begins in a window of this process: the given one if it is, else the largest. Windows in which
  /// it has begun before keep it, until it ends in all of them. A number that is no window at all
  /// is refused, unless text input is on already. True also when nothing changes.
  bool EnableImeInput(bool enable, uint64_t window);
  bool is_enabled() const { return InputMethod::Instance().is_capturing(); }

  /// 0 when no engine is chosen.
  uint32_t GetCurrentLanguageId() const;
  /// 1 with an input method, 0 with a plain keyboard.
  uint32_t GetConversionMode() const;

  /// Called before the platform hears of another language: what was begun in the old one is void.
  void OnLanguageIdChanged();
  /// Tells the game. `document` is for state 2.
  void FireCompositionStateEvent(uint32_t state, const Json::Value& document = {});

  /// Once a frame.
  void Update();
  void Stop() { InputMethod::Instance().Stop(); }

 private:
  friend class ImeInputTest;

  void End();
  void EndWithWindows();
  void Report(const InputChanges& changes);
  bool ReportResult();
  void ReportCandidates();
  Json::Value GetCandidateListJason() const;

  bool is_older_ = IsOlderSystem();
  bool is_composing_ = false;
  uint64_t last_result_ = 0;  // tick
};

}  // namespace pelmo
