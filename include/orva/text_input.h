// Text with an input method, for Chinese above all: what the player composes, and what he has
// written.
//
//   OrvaIMEHelper& input = OrvaIMEHelper::Instance();
//   input.EnableMultiLanguagesInput(true, {});  // the game's window is shown and has the keyboard
//
// From then on the input method sees the keys of that window first. Those that it takes do not
// reach the game; they come back as an `OrvaIMEHelperTextInputCompositionState` and, once the text
// is written, an `OrvaIMEHelperTextInputSelectedResult`. All others come as ever. The window gets
// focus events of the kinds NotifyGrab and NotifyUngrab with each key: pass over them.
//
// A dialog that is a window of its own, as with Qt, needs the same call once it has the keyboard.
// The call with `false` ends text input in all windows of the game.
//
// The window must be an X11 window. All calls are made on the thread that calls `OrvaFireEvents`,
// and none is answered by an event.
#pragma once

#include <cstdint>

#include "orva/base_string.h"
#include "orva/event.h"
#include "orva/export.h"
#include "orva/result.h"

namespace pelmo {

/// The player has written something.
struct OrvaIMEHelperTextInputSelectedResult : OrvaEvent<kOrvaIMEHelperTextInputSelectedResult> {
  OrvaBaseString content;
};

/// The player is about to write something. Where the input method offers no candidates, only state
/// 2 comes, and nothing when he drops his text.
struct OrvaIMEHelperTextInputCompositionState : OrvaEvent<kOrvaIMEHelperTextInputCompositionState> {
  /// In state 2: {"candidate_list": [{"candidate_text": "你"}], "composition_text": "ni"}, with one
  /// page of candidates, or null where there are none. Else empty.
  OrvaBaseString composition_info;
  std::uint32_t composition_state = 0;  // 1 candidates appear, 2 a change, 3 they are gone
};

/// The platform's own window for a line of text. It gets what is explained here, and no more.
struct OrvaTextInputWindowOption {
  bool show_password_input = false;  // shows dots
  bool enable_multi_line_edit = false;
  bool auto_cancel = false;
  OrvaBaseString tips_text;  // says what to write
  OrvaBaseString description;
  OrvaBaseString content;  // stands there at first; the overlay takes 2,047 bytes at most
  bool min_window = false;
  std::int32_t left = 0, top = 0;
};

struct OrvaWindowPosition {
  std::int32_t x = 0, y = 0;
};

struct OrvaImeWindowOption {
  OrvaWindowPosition position;       // without effect: see `SetCandidateListWindowPosition`
  bool show_orva_ime_window = true;  // false: the game shows the candidates itself
};

class OrvaTextInputHelper {
 public:
  // Games call these operations by position: a new one comes last.

  /// Takes the platform's client, and the game's own window must have the keyboard. Nothing tells
  /// the game that the window has closed: `GetTextInputContent` stays empty while the window is
  /// open, and also when the player has cancelled it, or when the platform can't show it. For
  /// games in full screen, see `AsyncCreateBrowser` in "orva/browser.h".
  virtual OrvaResult ShowTextInputWindow(const OrvaTextInputWindowOption& option) = 0;
  /// What the player has written into that window; empty until he has confirmed it.
  virtual void GetTextInputContent(OrvaBaseString* content) = 0;
  virtual OrvaResult HideTextInputWindow() = 0;

  /// `kFailure` also when the platform's client cannot be told; the input method is there all the
  /// same. It cannot be ended while the platform's own window is shown.
  virtual OrvaResult EnableMultiLanguagesInput(bool enable, const OrvaImeWindowOption& option) = 0;
  /// Where the platform shows the candidates, after `EnableMultiLanguagesInput`: in pixels from the
  /// upper left corner of the game's largest window, without its frame. This holds also while the
  /// player writes in a smaller one, such as a dialog. The place is the upper left corner of the
  /// candidates: give the lower edge of the text, or they cover it.
  virtual OrvaResult SetCandidateListWindowPosition(const OrvaWindowPosition& position) = 0;

 protected:
  ~OrvaTextInputHelper() = default;
};

class OrvaIMEHelper : public OrvaTextInputHelper {
 public:
  ORVA_API static OrvaIMEHelper& Instance();

 protected:
  ~OrvaIMEHelper() = default;
};

struct OrvaInputLanguageInfo {
  bool is_ime = false;  // an input method, not a plain keyboard
  std::uint32_t language_id = 0;
  OrvaBaseString language_name;
  std::uint32_t language_state = 0;  // 1 while an input method is chosen
};

/// What the player can write with. The list is empty until the input method has answered, a moment
/// after the first call here: ask again in a later frame.
class OrvaInputLanguage {
 public:
  // Games call these operations by position: a new one comes last.

  ORVA_API static OrvaInputLanguage& Instance();

  /// Ends what `OrvaIMEHelper` has begun. It cannot begin by itself, as it knows no window.
  virtual OrvaResult EnableImeInput(bool enable) = 0;
  virtual std::uint32_t GetInputLanguageCount() = 0;
  /// 0 when there is none, and until the input method has answered.
  virtual std::uint32_t GetCurrentInputLanguage() = 0;
  virtual OrvaResult GetInputLanguageByIndex(std::uint32_t index, OrvaInputLanguageInfo* info) = 0;
  virtual OrvaResult GetInputLanguageById(std::uint32_t language_id,
                                          OrvaInputLanguageInfo* info) = 0;
  /// Takes effect a moment later, and for the player's whole desktop. The plain keyboard is the one
  /// that the player has set up, whatever its layout. When `OrvaIMEHelper` no longer takes the keys
  /// of the game's window, and when the game ends, the player gets back what was chosen before,
  /// unless the player has changed it meanwhile. With the next window the game's choice counts
  /// again.
  virtual OrvaResult SelectInputLanguage(std::uint32_t language_id) = 0;

 protected:
  ~OrvaInputLanguage() = default;
};

}  // namespace pelmo
