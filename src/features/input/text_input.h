// Text input, with what only the library may do to it: the input method tells what the player
// writes, the platform what became of its own window for text.
#pragma once

#include <json/value.h>

#include <cstdint>
#include <string>
#include <string_view>

#include "orva/text_input.h"

namespace orva::orva_game_protocol {
class OrvaGameInputLanguageState;
class OrvaGameMessage;
}  // namespace orva::orva_game_protocol

namespace pelmo {

/// Lives on the host's thread.
class OrvaIMEHelperImpl final : public OrvaIMEHelper {
 public:
  static OrvaIMEHelperImpl& Instance();

  OrvaResult ShowTextInputWindow(const OrvaTextInputWindowOption& option) override;
  void GetTextInputContent(OrvaBaseString* content) override;
  OrvaResult HideTextInputWindow() override;
  OrvaResult EnableMultiLanguagesInput(bool enable, const OrvaImeWindowOption& option) override;
  OrvaResult SetCandidateListWindowPosition(const OrvaWindowPosition& position) override;

  // From the input method.
  void SyncGameInputLanguageStateToPlatForm(uint32_t language_id, uint32_t state);
  void SyncGameInputLanguageCandidateListToPlatForm(uint32_t language_id,
                                                    const Json::Value& document);
  void SyncGameInputLanguageSelectResultToPlatForm(uint32_t language_id, const std::string& text);

  /// From the platform. False when the package is about something else.
  bool OnPlatformPackage(const ::orva::orva_game_protocol::OrvaGameMessage& package);
  void OnPlatformGone() { OnWindowClosed(); }

 private:
  OrvaIMEHelperImpl() = default;

  OrvaResult SyncGameMessageToPlatForm(const ::orva::orva_game_protocol::OrvaGameMessage& package);
  /// The log names the operation.
  OrvaResult Send(std::string_view operation,
                  const ::orva::orva_game_protocol::OrvaGameMessage& package);
  void ChangeLanguage(uint32_t language_id);
  void OnWindowClosed();
  void EndCapture();

  bool candidate_list_enabled_ = false;
  bool soft_keyboard_show_ = false;
  /// Whether the game has asked for the platform's window, and it hasn't closed since. All
  /// processes of the game hear when the window is shown, and may hear it only after they have
  /// hidden it.
  bool awaits_text_ = false;
  bool show_orva_ime_window_ = true;
  std::string content_;

  bool has_reported_language_ = false;
  uint32_t last_language_id_ = 0, last_language_state_ = 0;
};

}  // namespace pelmo
