/*
 * Connects the game's text input with the input method and the platform. A game either asks for
 * the platform's window, with `ShowTextInputWindow`, or writes in fields of its own, with
 * `EnableMultiLanguagesInput`; both use the same capture of keys in `OrvaImeInput`. News from the
 * input method goes to the game as events and to the platform as packages, depending on the flags
 * for these two ways. The platform's answers come in through `OnPlatformPackage`, which settles
 * whether its window is open and what was written. Packages to the platform leave through `Send`.
 */
#include "input/text_input.h"

#include <fmt/core.h>

#include <memory>
#include <utility>

#include "base/log.h"
#include "codec/json.h"
#include "core/operation.h"
#include "input/ime_input.h"
#include "link/named_pipe_mgr.h"
#include "orva/callback_mgr.h"
#include "platform/screen.h"
#include "platform/text.h"
#include "sdk/modules/orva_protocol/orva_game_message.pb.h"
#include "utils/utils.h"

namespace pelmo {
namespace {

using namespace ::orva::orva_game_protocol;

/// Of the texts in the platform's window.
uint32_t WindowLanguage() {
  // This start value leads to 0, as does any code other than the two below, such as "zh_tw".
  OrvaBaseString code("en_us");
  OrvaUtils::Instance().GetPlatformLanguageCode(&code);
  if (platform::SameName(code, "zh_cn")) return 1;
  return platform::SameName(code, "zh_hk") ? 2 : 0;
}

// Reads the language and mode at the moment of the call, so a package tells the state in which it
// was built.
void FillLanguage(OrvaGameInputLanguageState* state) {
  state->set_game_id(CurrentGame());
  state->set_language_id(OrvaImeInput::Instance().GetCurrentLanguageId());
  state->set_state(OrvaImeInput::Instance().GetConversionMode());
}

// One command both shows and hides the window; `is_show` makes the difference.
OrvaGameMessage WindowPackage(bool is_shown, bool is_password) {
  OrvaGameMessage package;
  package.set_cmd(ORVA_GT_SHOW_SOFT_KEYBOARD);
  OrvaGameShowSoftKeyboard& window = *package.mutable_show_soft_keyboard();
  window.set_game_id(CurrentGame());
  window.set_is_password(is_password ? 1 : 0);
  window.set_is_show(is_shown ? 1 : 0);
  FillLanguage(window.mutable_language_state());
  return package;
}

}  // namespace

OrvaIMEHelper& OrvaIMEHelper::Instance() { return OrvaIMEHelperImpl::Instance(); }

OrvaIMEHelperImpl& OrvaIMEHelperImpl::Instance() {
  static OrvaIMEHelperImpl& helper = *new OrvaIMEHelperImpl;
  return helper;
}

OrvaResult OrvaIMEHelperImpl::SyncGameMessageToPlatForm(const OrvaGameMessage& package) {
  const int command = package.cmd();
  ORVA_LOG(kTrace, "[OrvaTextInputHelper]SyncGameMessageToPlatForm, cmd:{}", command);
  return Send(fmt::format("SyncGameMessageToPlatForm, cmd:{}", command), package);
}

OrvaResult OrvaIMEHelperImpl::Send(std::string_view operation, const OrvaGameMessage& package) {
  // Just for the log. The package is addressed by the game's number.
  const uint32_t pipe_id = static_cast<uint32_t>(CurrentGame()) + kFirstGamePipe;
  if (!NamedPipeMgr::Instance().IsGameReachable(CurrentGame())) {
    return ORVA_FAIL(kFailure, "[OrvaTextInputHelper]{}, pipe id = [{}] is not available",
                     operation, pipe_id);
  }
  ORVA_LOG(kTrace, "[OrvaTextInputHelper]{}, pipe id = [{}]", operation, pipe_id);
  if (!NamedPipeMgr::Instance().SendToGame(CurrentGame(), package)) {
    return ORVA_FAIL(kFailure, "[OrvaTextInputHelper]{}, send data failed", operation);
  }
  ORVA_LOG(kTrace, "[OrvaTextInputHelper]{}, true", operation);
  return kSuccess;
}

OrvaResult OrvaIMEHelperImpl::ShowTextInputWindow(const OrvaTextInputWindowOption& option) {
  ORVA_LOG(kTrace,
           "[OrvaTextInputHelper]ShowTextInputWindow, optionsshow_password_input = [{:d}], "
           "enable_multi_line_edit = [{:d}], auto_cancel = [{:d}]description = {}, content= ***, "
           "min_window={:d}, left={}, top= {}",
           option.show_password_input, option.enable_multi_line_edit, option.auto_cancel,
           option.description, option.min_window, option.left, option.top);
  // Must be set before the package leaves: the platform's answer copies this flag into
  // `soft_keyboard_show_`, and without it the window would count as closed.
  awaits_text_ = true;
  // Keys are captured before the window is asked for. If the package then can't be sent,
  // `EndCapture` gives them back, unless the game's own fields still need them.
  if (!OrvaImeInput::Instance().EnableImeInput(true, platform::ForegroundWindow())) {
    return ORVA_FAIL(kFailure, "[OrvaTextInputHelper]ShowTextInputWindow, EnableImeInput failed");
  }
  OrvaGameMessage package = WindowPackage(true, option.show_password_input);
  OrvaGameShowSoftKeyboard& window = *package.mutable_show_soft_keyboard();
  window.set_original_text(option.content.text());
  window.set_tips_text(option.tips_text.text());
  window.set_show_text_language(WindowLanguage());
  if (SyncGameMessageToPlatForm(package) != kSuccess) {
    EndCapture();
    return kFailure;
  }
  // Only now, so that a request that couldn't be sent leaves the earlier text readable. From here
  // until a good result comes, `GetTextInputContent` gives an empty text.
  content_.clear();
  return kSuccess;
}

void OrvaIMEHelperImpl::GetTextInputContent(OrvaBaseString* content) {
  ORVA_LOG(kTrace, "[OrvaTextInputHelper]GetTextInputContent, call");
  if (content != nullptr) *content = content_;
}

OrvaResult OrvaIMEHelperImpl::HideTextInputWindow() {
  ORVA_LOG(kTrace, "[OrvaTextInputHelper]HideTextInputWindow, call");
  // Comes before the package, so that the game gets its keys back even when the platform can't be
  // reached.
  EndCapture();
  const OrvaResult result = Send("HideTextInputWindow", WindowPackage(false, false));
  // After a failed send the window may still be open, so the flags stay. After a good one they are
  // cleared without waiting for an answer.
  if (result == kSuccess) OnWindowClosed();
  return result;
}

OrvaResult OrvaIMEHelperImpl::EnableMultiLanguagesInput(bool enable,
                                                        const OrvaImeWindowOption& option) {
  ORVA_LOG(kTrace, "[OrvaTextInputHelper]EnableMultiLanguagesInput, enable:{:d}", enable);
  // The platform's open window lives on the same capture, and switching it off would leave that
  // window without keys. Switching on is allowed at any time.
  if (!enable && soft_keyboard_show_) {
    return ORVA_FAIL(kFailure,
                     "[OrvaTextInputHelper]EnableMultiLanguagesInput, EnableImeInput "
                     "soft_keyboard_show_ true");
  }
  if (!OrvaImeInput::Instance().EnableImeInput(enable, enable ? platform::ForegroundWindow() : 0)) {
    return ORVA_FAIL(kFailure,
                     "[OrvaTextInputHelper]ShowTextInputWindow, EnableMultiLanguagesInput failed");
  }
  // Set only once the capture has followed. From here on a failure concerns the package alone, and
  // the new setting stays. While this flag is true, `EndCapture` leaves the capture on when the
  // platform's window closes.
  candidate_list_enabled_ = enable;
  show_orva_ime_window_ = option.show_orva_ime_window;

  OrvaGameMessage package;
  package.set_cmd(ORVA_GT_GAME_ENABLE_MULTI_LANGUAGES_INPUT);
  OrvaEnableMultiLanguagesInput& input = *package.mutable_enable_multi_languages_input();
  input.set_game_id(CurrentGame());
  input.set_orva_id(CurrentPlayer());
  input.set_is_enabled(enable ? 1 : 0);
  input.set_language_id(OrvaImeInput::Instance().GetCurrentLanguageId());
  return SyncGameMessageToPlatForm(package);
}

OrvaResult OrvaIMEHelperImpl::SetCandidateListWindowPosition(const OrvaWindowPosition& position) {
  ORVA_LOG(kTrace, "[OrvaTextInputHelper]SetCandidateListWindowPosition, x:{}, y:{}", position.x,
           position.y);
  // The position matters only to a game that writes in its own fields, so
  // `EnableMultiLanguagesInput` has to come first.
  if (!candidate_list_enabled_) {
    return ORVA_FAIL(kFailure,
                     "[OrvaTextInputHelper]SetCandidateListWindowPosition, candidate_list_enabled_ "
                     "false");
  }
  OrvaGameMessage package;
  package.set_cmd(ORVA_GT_SET_CANDIDATELIST_WINDOW_POSITION);
  OrvaCandidateListWindowPosition& place = *package.mutable_candidate_list_window_position();
  place.set_game_id(CurrentGame());
  place.set_orva_id(CurrentPlayer());
  place.set_position_left(static_cast<uint32_t>(position.x));
  place.set_position_top(static_cast<uint32_t>(position.y));
  return SyncGameMessageToPlatForm(package);
}

void OrvaIMEHelperImpl::SyncGameInputLanguageStateToPlatForm(uint32_t language_id, uint32_t state) {
  ORVA_LOG(kTrace,
           "[OrvaTextInputHelper]SyncGameInputLanguageStateToPlatForm, call, language_id:{}, "
           "state:{}",
           language_id, state);
  // The first report has nothing to differ from, so it is sent to the platform without this call.
  // It must stand before the fields below take the new number.
  if (has_reported_language_ && language_id != last_language_id_) {
    OrvaImeInput::Instance().OnLanguageIdChanged();
  }
  // Reports of (5, 0), (5, 0), (5, 1) and (6, 1) lead to three packages: the second is dropped.
  // Only the last also calls `OnLanguageIdChanged`, since a new mode alone isn't a new language.
  if (has_reported_language_ && language_id == last_language_id_ && state == last_language_state_) {
    return;
  }
  last_language_id_ = language_id;
  last_language_state_ = state;
  has_reported_language_ = true;

  OrvaGameMessage package;
  package.set_cmd(ORVA_GT_INPUT_LANGUAGE_STATE_CHANGED);
  // Filled from the present state; the arguments serve only to tell whether something has changed.
  FillLanguage(package.mutable_input_language_state());
  SyncGameMessageToPlatForm(package);
}

void OrvaIMEHelperImpl::SyncGameInputLanguageCandidateListToPlatForm(uint32_t language_id,
                                                                     const Json::Value& document) {
  constexpr uint32_t kHasChanged = 2;
  // The game hears of each change, also when the platform has no use for the list.
  OrvaImeInput::Instance().FireCompositionStateEvent(kHasChanged, document);
  // The platform draws the list for its own window, or for the game's fields if the game has left
  // that to it. With the fields enabled but `show_orva_ime_window_` false, the game has the event
  // above and draws the list itself.
  if (!soft_keyboard_show_ && !(candidate_list_enabled_ && show_orva_ime_window_)) return;
  const std::string text = JsonValueToString(document);
  ORVA_LOG(kTrace,
           "[OrvaTextInputHelper]SyncGameInputLanguageCandidateListToPlatForm, language_id:{:x}, "
           "candidate_list_json:***",
           language_id);
  OrvaGameMessage package;
  package.set_cmd(ORVA_GT_INPUT_LANGUAGE_CANDIDATELIST_CHANGED);
  auto& list = *package.mutable_input_language_candidate_list();
  list.set_game_id(CurrentGame());
  list.set_language_id(language_id);
  list.set_candidate_list_json(text);
  SyncGameMessageToPlatForm(package);
}

void OrvaIMEHelperImpl::SyncGameInputLanguageSelectResultToPlatForm(uint32_t language_id,
                                                                    const std::string& text) {
  ORVA_LOG(kTrace,
           "[OrvaTextInputHelper]SyncGameInputLanguageSelectResultToPlatForm, call, "
           "language_id:{}, select_result:***,soft_keyboard_show_:{}, show_orva_ime_window_:{}",
           language_id, soft_keyboard_show_, show_orva_ime_window_);
  // Only a game that writes in its own fields gets the text as an event. For the platform's window
  // the text arrives in the end as `content_`.
  if (candidate_list_enabled_) {
    auto event = std::make_unique<OrvaIMEHelperTextInputSelectedResult>();
    event->game = CurrentGame();
    event->result = kSuccess;
    event->content = text;
    CallbackMgr::Instance().FireEvent(std::move(event));
  }
  // Unlike for the candidate list, `candidate_list_enabled_` plays no part here: either of the two
  // flags is enough.
  if (!soft_keyboard_show_ && !show_orva_ime_window_) return;
  OrvaGameMessage package;
  package.set_cmd(ORVA_GT_INPUT_LANGUAGE_SELECT_RESULT);
  OrvaGameInputLanguageSelectResult& result = *package.mutable_input_language_select_result();
  result.set_game_id(CurrentGame());
  result.set_language_id(language_id);
  result.set_select_result(text);
  SyncGameMessageToPlatForm(package);
}

// True means that the package was meant for this class, even if it reports a failure or lacks its
// content.
bool OrvaIMEHelperImpl::OnPlatformPackage(const OrvaGameMessage& package) {
  switch (package.cmd()) {
    case ORVA_TG_CROSS_SHOW_SOFT_KEYBOARD_RESULT:
      if (package.has_show_soft_keyboard_response() &&
          package.show_soft_keyboard_response().result() == 0) {
        // If the game has hidden the window before this answer arrives, `awaits_text_` is false
        // and the late answer can't mark the window as shown again.
        soft_keyboard_show_ = awaits_text_;
      } else {
        // The window didn't open, so the keys captured for it go back to the game.
        OnWindowClosed();
      }
      return true;
    case ORVA_TG_CROSS_SOFT_KEYBOARD_INPUT_RESULT:
      // Any result ends the window, a failed one too. In that case `content_` keeps what it had,
      // which is empty after a successful `ShowTextInputWindow`.
      OnWindowClosed();
      if (package.has_soft_keyboard_input_result() &&
          package.soft_keyboard_input_result().result() == 0) {
        content_ = package.soft_keyboard_input_result().input_text();
      }
      return true;
    case ORVA_TG_GAME_CHANGE_INPUT_LANGUAGE:
      if (package.has_input_language_change()) {
        ChangeLanguage(package.input_language_change().language_id());
      }
      return true;
    default:
      return false;
  }
}

// The platform gets an answer even for a number that no engine has: it then carries the same
// number with a failure. Success says that the choice was passed on, not that the engine has
// changed already.
void OrvaIMEHelperImpl::ChangeLanguage(uint32_t language_id) {
  const OrvaResult result = OrvaInputLanguage::Instance().SelectInputLanguage(language_id);
  OrvaGameMessage answer;
  answer.set_cmd(ORVA_GT_CHANGE_INPUT_LANGUAGE_RESPONSE);
  auto& response = *answer.mutable_input_language_change_response();
  response.set_game_id(CurrentGame());
  response.set_language_id(language_id);
  response.set_result(static_cast<uint32_t>(result));
  FillLanguage(response.mutable_language_state());
  SyncGameMessageToPlatForm(answer);
}

void OrvaIMEHelperImpl::OnWindowClosed() {
  soft_keyboard_show_ = awaits_text_ = false;
  EndCapture();
}

/// Keys that nobody hears of would be lost for the game.
void OrvaIMEHelperImpl::EndCapture() {
  OrvaImeInput& input = OrvaImeInput::Instance();
  // The game's own fields keep the capture they asked for. The check of `is_enabled` makes a
  // second call do nothing, as when `HideTextInputWindow` has ended the capture and
  // `OnWindowClosed` follows.
  if (!candidate_list_enabled_ && input.is_enabled()) input.EnableImeInput(false, 0);
}

}  // namespace pelmo
