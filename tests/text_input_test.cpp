// A player writes Chinese in a game. The game's window knows nothing of input methods, IBus is the
// real one, and the platform is a process of its own: this program once more.
#include <fmt/format.h>
#include <gmock/gmock.h>

#include <chrono>
#include <csignal>
#include <iostream>
#include <thread>

#include "codec/json.h"
#include "game_window.h"
#include "input/ime_input.h"
#include "link/link_testing.h"
#include "link/named_pipe_mgr.h"
#include "orva/platform.h"
#include "orva/platform_side.h"
#include "orva/text_input.h"
#include "pages_testing.h"
#include "platform/screen.h"
#include "platform_program.h"
#include "sdk/modules/orva_protocol/orva_game_message.pb.h"

namespace pelmo {
namespace {

using namespace ::orva::orva_game_protocol;

constexpr uint64_t kGame = 2000123, kPlayer = 700001;
// The library gives this one number for the French layout and for the Belgian one, so a test that
// must tell them apart asks IBus for the engine's name.
constexpr uint32_t kPlainKeyboard = 0x804;
constexpr int kAttempts = 20;  // on a busy machine the input method may be too late for a key

// Points at a local object of main, set before the tests run. In the platform's own process it
// stays null.
Program* platform_program = nullptr;

// The platform's process

/// The platform's program. It answers a request for a text window at once, and shows each but the
/// one for "nothing".
class Platform final : public IOrvaPlatformSideListener {
 public:
  void OnGamePackage(OrvaGameID, uint32_t, const OrvaBaseString& bytes) override {
    OrvaGameMessage package;
    package.ParseFromString(std::string(bytes));
    // This output is what the tests search with Heard(), so every package is printed before any is
    // sorted out. std::endl flushes, without which a line could stay in the buffer while the game
    // waits for it.
    std::cout << package.ShortDebugString() << std::endl;
    if (package.cmd() != ORVA_GT_SHOW_SOFT_KEYBOARD || !package.show_soft_keyboard().is_show()) {
      return;
    }
    OrvaGameMessage shown;
    shown.set_cmd(ORVA_TG_CROSS_SHOW_SOFT_KEYBOARD_RESULT);
    shown.mutable_show_soft_keyboard_response()->set_game_id(kGame);
    // The text itself chooses the answer: "nothing" gets result 1, a refusal, and any other text
    // gets 0.
    const bool is_refused = package.show_soft_keyboard().original_text() == "nothing";
    shown.mutable_show_soft_keyboard_response()->set_result(is_refused ? 1 : 0);
    shown.mutable_show_soft_keyboard_response()->set_wnd_handler(1);
    Send(shown);
  }

  /// Orders: "write TEXT", "language NUMBER".
  void Obey(const std::string& order) {
    // What follows the first space, so "write 你好" gives "你好", and later spaces stay in the text.
    const std::string argument = order.substr(order.find(' ') + 1);
    OrvaGameMessage package;
    // Whatever does not start with "write" is read as a language, and std::stoul throws if no
    // number follows.
    if (order.starts_with("write")) {
      package.set_cmd(ORVA_TG_CROSS_SOFT_KEYBOARD_INPUT_RESULT);
      package.mutable_soft_keyboard_input_result()->set_game_id(kGame);
      package.mutable_soft_keyboard_input_result()->set_result(0);
      package.mutable_soft_keyboard_input_result()->set_input_text(argument);
    } else {
      package.set_cmd(ORVA_TG_GAME_CHANGE_INPUT_LANGUAGE);
      package.mutable_input_language_change()->set_game_id(kGame);
      package.mutable_input_language_change()->set_language_id(
          static_cast<uint32_t>(std::stoul(argument)));
    }
    Send(package);
  }

 private:
  static void Send(const OrvaGameMessage& package) {
    OrvaPlatformSide::Instance().SendToGame(kGame, package.SerializeAsString());
  }
};

// The listener is set before the game is added, so that the game's first package already finds it.
// After that the process lives on orders from its input and ends when that input does, together
// with the game that started it.
int RunPlatform(uint32_t game_process) {
  OrvaPlatformSide& side = OrvaPlatformSide::Instance();
  if (!StartLibrary(0) || side.Begin() != kSuccess) return 1;
  Platform platform;
  side.SetListener(&platform);
  OrvaGameInitializeInfo info;
  info.set_orva_ip("127.0.0.1");
  info.set_orva_port(80);
  info.set_game_id(kGame);
  info.set_orva_id(kPlayer);
  info.set_hvb_id(900001);
  info.set_quota(0);
  if (side.AddGame(kGame, game_process, info.SerializeAsString()) != kSuccess) return 1;

  return RunUntilInputEnds([&](const std::string& order) {
    platform.Obey(order);
    return true;
  });
}

// The game

void Type(const std::string& keys) { ASSERT_EQ(std::system(("xdotool " + keys).c_str()), 0); }

/// Removes releases of keys whose press the game has not got: games ignore them.
std::string WithoutLoneReleases(const std::string& keys) {
  std::string heard;
  // The keys come as pairs of a sign and a character. "-;+5-5" gives "+5-5", as the semicolon was
  // released without a press. A release stays if its press stands anywhere before it.
  for (size_t i = 0; i + 1 < keys.size(); i += 2) {
    const std::string press = std::string("+") + keys[i + 1];
    if (keys[i] == '+' || heard.rfind(press) != heard.npos) heard += keys.substr(i, 2);
  }
  return heard;
}

// Fixture and event handler in one. Texts that the input method has finished pile up in written_,
// the states of compositions in states_ as one digit each, and composition_ holds the latest
// details. Tests clear them before a step whose outcome they want to see alone.
class TextInput : public testing::Test, public IOrvaEvent {
 protected:
  TextInput() {
    OrvaRegisterEvent(kOrvaIMEHelperTextInputSelectedResult, this);
    OrvaRegisterEvent(kOrvaIMEHelperTextInputCompositionState, this);
  }
  ~TextInput() {
    // Input is switched off while window_ still exists, since members are destroyed after this
    // body, and while the events still have their handler.
    helper_.EnableMultiLanguagesInput(false, {});
    OrvaUnregisterEvent(kOrvaIMEHelperTextInputSelectedResult, this);
    OrvaUnregisterEvent(kOrvaIMEHelperTextInputCompositionState, this);
  }

  void SetUp() override {
    // Typing makes sense only when all four hold: the input program runs, the window has the
    // keyboard, the pipe to the platform is open and the list of languages is filled. They come in
    // no fixed order, so each has its own wait.
    ASSERT_TRUE(Until([] { return languages_.GetCurrentInputLanguage() != 0; }));
    ASSERT_TRUE(Until([this] { return window_.has_keyboard(); }));
    ASSERT_TRUE(Until([] { return NamedPipeMgr::Instance().IsPipeAvailable(0); }));
    ASSERT_TRUE(Until([] { return languages_.GetInputLanguageCount() > 0; }));
  }

  void OnOrvaEvent(uint32_t id, EventBase* event) override {
    if (id == kOrvaIMEHelperTextInputSelectedResult) {
      written_ += static_cast<OrvaIMEHelperTextInputSelectedResult*>(event)->content;
      return;
    }
    const auto& change = static_cast<const OrvaIMEHelperTextInputCompositionState&>(*event);
    // One digit for each event, in order: a composition reads "12", perhaps with more 2s, and then
    // "3" when it ends. The details are parsed for state 2 alone, so they remain readable after
    // the end.
    states_ += std::to_string(change.composition_state);
    if (change.composition_state == 2) ParseJsonString(change.composition_info, &composition_);
  }

  /// A game's frames.
  template <typename Condition>
  bool Until(Condition condition) {
    return PumpUntil(
        [&] {
          // Keys come through the window and texts through the library's events, so each round has
          // to serve both.
          window_.Pump();
          return condition();
        },
        OrvaFireEvents);
  }

  /// The same for a few seconds: IBus may lose what is typed the moment a window gets the keyboard.
  template <typename Condition>
  void AwaitSoon(Condition condition) {
    // Running out of time isn't a failure here and isn't reported, so callers look at the
    // condition again themselves.
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(3);
    Until([&] { return condition() || std::chrono::steady_clock::now() > end; });
  }

  uint32_t Pinyin() const {
    OrvaInputLanguageInfo info;
    // Goes through the list until an index is refused. The result is 0 when no input method has
    // "Pinyin" in its name.
    for (uint32_t i = 0; languages_.GetInputLanguageByIndex(i, &info) == kSuccess; ++i) {
      if (info.is_ime && std::string_view(info.language_name).find("Pinyin") != std::string::npos) {
        return info.language_id;
      }
    }
    return 0;
  }

  void Choose(uint32_t language) {
    ASSERT_EQ(languages_.SelectInputLanguage(language), kSuccess);
    // The choice is accepted before it takes effect, and keys typed in between would go to the old
    // language.
    ASSERT_TRUE(Until([&] { return languages_.GetCurrentInputLanguage() == language; }));
  }

  void BeginToWrite() {
    Choose(Pinyin());
    ASSERT_EQ(helper_.EnableMultiLanguagesInput(true, {}), kSuccess);
    // The comma is a probe: once its Chinese form arrives, the input method really has the keys.
    // Its traces are then cleared, so tests begin with empty texts.
    WriteSign("comma", "，");
    written_.clear();
    states_.clear();
  }
  /// Until the input method takes it. Some are slow at first, and the game gets what they are too
  /// late for.
  void WriteSign(const std::string& key, std::string_view sign) {
    for (int attempt = 0; attempt < kAttempts && !written_.ends_with(sign); ++attempt) {
      // Emptied for every attempt, because the size below is taken as that of one key: a press and
      // a release make four characters, such as "+5-5", and four mean that the game got the key
      // instead.
      window_.TakeKeys();
      Type("key " + key);
      AwaitSoon([&] { return written_.ends_with(sign) || window_.keys().size() == 4; });
    }
    ASSERT_TRUE(written_.ends_with(sign)) << window_.keys();
    window_.TakeKeys();
  }

  /// Types the letters until the condition holds. Begins anew when the game gets a letter, since
  /// the input method is too late for it.
  template <typename Condition>
  bool Compose(const std::string& letters, Condition is_composed) {
    for (int attempt = 0; attempt < kAttempts; ++attempt) {
      window_.TakeKeys();
      written_.clear();  // an earlier text may have been the same
      states_.clear();
      composition_ = {};
      Type("type --delay 50 " + letters);
      // A release alone doesn't count as a miss: the game may get one for a key whose press the
      // input method has taken.
      const auto has_missed_one = [this] { return !WithoutLoneReleases(window_.keys()).empty(); };
      AwaitSoon([&] { return is_composed() || has_missed_one(); });
      if (is_composed()) return true;
      GiveUpText();
    }
    return false;
  }

  /// Types the letters, and chooses the text from what is offered.
  void Write(const std::string& letters, std::string_view text) {
    // Set by the condition itself while it waits; 0 means that the text isn't offered yet. The
    // text is then chosen by its place in the list, so the second candidate is taken with the key
    // 2.
    int key = 0;
    ASSERT_TRUE(Compose(letters, [&] { return (key = KeyOf(letters, text)) != 0; }))
        << JsonValueToString(composition_);
    Type("key " + std::to_string(key));
    // Both are awaited, as the text and the end of the composition come in separate events, and a
    // test that went on after the first would find the other among its own.
    ASSERT_TRUE(Until([&] { return written_.ends_with(text) && states_.ends_with('3'); }))
        << states_;
  }

  void GiveUpText() {
    Type("key Escape");
    // The condition can't come true, so this pumps for the full three seconds. Late events of the
    // abandoned text arrive in that time and are cleared by the next attempt instead of being
    // mixed with it.
    AwaitSoon([] { return false; });
  }

  /// 0 until all letters have come.
  int KeyOf(const std::string& letters, std::string_view text) const {
    std::string typed = composition_["composition_text"].asString();
    // The input method parts the syllables: "ni hao" has to compare equal to the typed "nihao".
    // Until it does, the candidates belong to fewer letters and a key chosen from them could be
    // wrong.
    std::erase(typed, ' ');  // between syllables
    if (typed != letters) return 0;
    int key = 0;
    for (const Json::Value& candidate : composition_["candidate_list"]) {
      ++key;
      if (candidate["candidate_text"].asString() == text) return key;
    }
    return 0;
  }

  static inline OrvaIMEHelper& helper_ = OrvaIMEHelper::Instance();
  static inline OrvaInputLanguage& languages_ = OrvaInputLanguage::Instance();

  GameWindow window_;
  std::string written_, states_;
  Json::Value composition_;
};

TEST_F(TextInput, BringsWhatAPlayerComposesAndWrites) {
  BeginToWrite();
  for (int attempt = 0; attempt < kAttempts; ++attempt) {
    window_.TakeKeys();
    states_.clear();
    Write("nihao", "你好");
    // A round in which a letter slipped through to the game is repeated, so the check below fails
    // only if that happens in all the rounds.
    if (window_.keys().empty()) break;
  }
  EXPECT_EQ(window_.keys(), "");
  EXPECT_TRUE(states_.starts_with("12")) << states_;
  for (const char* command : {"ENABLE_MULTI_LANGUAGES_INPUT", "INPUT_LANGUAGE_STATE_CHANGED",
                              "CANDIDATELIST_CHANGED", "INPUT_LANGUAGE_SELECT_RESULT"}) {
    EXPECT_TRUE(Until([&] { return platform_program->Heard(command); })) << command;
  }
}

TEST_F(TextInput, LosesNothingHoweverFastItComesAndHoweverSlowTheGameIs) {
  BeginToWrite();
  const std::string keys = "type --delay 5 ',.,.,.'";
  // The game gets what the input method is too late for.
  const auto count = [this] {
    // Both signs, "，" and "。", take three bytes in UTF-8, so the size divided by three is their
    // number. Presses that reached the game are added: 12 bytes and two '+' make 4 + 2 = 6, all
    // that was typed.
    return written_.size() / std::string_view("，").size() +
           static_cast<size_t>(std::ranges::count(window_.keys(), '+'));
  };
  // Type returns when xdotool has ended, so all six keys wait before the game runs its next frame.
  Type(keys);  // without a frame
  EXPECT_TRUE(Until([&] { return count() == 6; })) << written_ << window_.keys();
  // Now frames run while the keys come in. Nothing has been cleared, so the count goes on from 6
  // to 12.
  std::thread player([&] { Type(keys); });
  EXPECT_TRUE(Until([&] { return count() == 12; })) << written_ << window_.keys();
  player.join();
}

TEST_F(TextInput, CountsAKeyOnceAlsoWhenTheInputMethodIsTooLate) {
  for (const std::string key : {"n", "comma"}) {
    BeginToWrite();
    const std::vector<int> methods = OwnPrograms("ibus-engine-lib", getppid());
    ASSERT_EQ(methods.size(), 1u);
    // A stopped engine can't answer, so the key has to go to the game after a while. When the
    // engine continues it still finds that key waiting, and must not write it as well.
    kill(methods[0], SIGSTOP);
    Type("key " + key);
    EXPECT_TRUE(Until([this] { return window_.keys().size() == 4; })) << "the game has it";
    kill(methods[0], SIGCONT);
    WriteSign("period", "。");
    // Had the late key been written too, its text would stand before the full stop.
    EXPECT_EQ(written_, "。") << key;
  }
}

TEST_F(TextInput, LeavesOtherKeysToTheGamePressedAndReleased) {
  BeginToWrite();
  // What is typed, and what the game should hear of it. The input method turns the semicolon and
  // the backslash into signs of its own, so they are absent on the right, even when they overlap
  // with a 5.
  const std::pair<const char*, std::string_view> cases[] = {
      {"key 5", "+5-5"},
      {"keydown 5 keydown 6 keyup 5 keyup 6", "+5+6-5-6"},
      {"keydown 5 keydown semicolon keyup 5 keyup semicolon", "+5-5"},
      {"keydown semicolon keydown 5 keyup 5 keyup semicolon", "+5-5"},
      {"keydown semicolon keydown backslash keyup semicolon keyup backslash", ""}};
  for (const auto& [keys, heard] : cases) {
    std::string all;
    for (int attempt = 0; attempt < kAttempts && all != std::string(heard) + "+9-9"; ++attempt) {
      // The 9 marks the end: once it has been heard, whatever came before it has arrived too,
      // which also makes the empty last case testable.
      Type(std::string(keys) + " key 9");
      ASSERT_TRUE(Until([this] { return window_.keys().ends_with("+9-9"); })) << keys;
      all = WithoutLoneReleases(window_.TakeKeys());
    }
    EXPECT_EQ(all, std::string(heard) + "+9-9") << keys;
  }

  Type("keydown 5 sleep 0.8 keyup 5");  // a game hears repeated keys so
  ASSERT_TRUE(Until([this] { return window_.keys().ends_with("-5"); }));
  // A held key repeats as pairs of press and release, "+5-5+5-5", and how many depends on the
  // keyboard's settings, so any number is accepted.
  EXPECT_THAT(window_.TakeKeys(), ::testing::MatchesRegex("(\\+5-5)+"));

  Choose(kPlainKeyboard);
  Type("key a");
  EXPECT_TRUE(Until([this] { return window_.keys() == "+a-a"; })) << window_.keys();
}

TEST_F(TextInput, SurvivesTheProgramThatWatchesTheKeys) {
  BeginToWrite();
  // A composition has to be open when the program is killed, since the test also checks that the
  // game is told of its end.
  ASSERT_TRUE(Compose("ni", [this] { return states_.starts_with("12"); })) << states_;
  for (int i = 0; i < 2; ++i) {  // the second time, there is a pause before it starts again
    ASSERT_TRUE(KillOwnPrograms("orva-input"));
    ASSERT_TRUE(Until([] { return languages_.GetCurrentInputLanguage() == 0; }));
    // Without this last state the game would go on showing a composition that no longer exists.
    EXPECT_TRUE(states_.ends_with('3'));
    ASSERT_TRUE(Until([] { return languages_.GetCurrentInputLanguage() != 0; })) << "it runs again";
  }
  Write("nihao", "你好");

  for (int i = 0; i < 2; ++i) {  // the second time, it can't start again yet
    ASSERT_TRUE(Until([] { return languages_.GetCurrentInputLanguage() != 0; })) << "it runs";
    // Switched off before the kill, so that the call further down is what has to cope with a
    // program that can't be started yet. It must succeed even so.
    helper_.EnableMultiLanguagesInput(false, {});
    ASSERT_TRUE(KillOwnPrograms("orva-input"));
    // `languages_` would start the program again before the game enables text input.
    ASSERT_TRUE(Until([] { return OrvaImeInput::Instance().GetCurrentLanguageId() == 0; }));
    EXPECT_EQ(helper_.EnableMultiLanguagesInput(true, {}), kSuccess);
  }
}

TEST_F(TextInput, EndsWithTheWindowAndBeginsWithTheNextOne) {
  // The window ends in two ways: once the library gets frames to notice it, and once the game
  // enables input in the next window before any such frame.
  for (const bool in_next_frame : {true, false}) {
    helper_.EnableMultiLanguagesInput(false, {});
    {
      GameWindow first;
      ASSERT_TRUE(PumpUntil([&] {
        first.Pump();
        return first.has_keyboard();
      }));
      ASSERT_EQ(helper_.EnableMultiLanguagesInput(true, {}), kSuccess);
    }
    const auto has_ended = [] { return !OrvaImeInput::Instance().is_enabled(); };
    // In the second round the left side is true, so Until isn't called and the library gets no
    // frame here.
    ASSERT_TRUE(!in_next_frame || Until(has_ended));
    window_.TakeKeyboard();
    ASSERT_EQ(helper_.EnableMultiLanguagesInput(true, {}), kSuccess);
    Choose(Pinyin());
    Write("nihao", "你好");
    // A late notice of the first window's end must not switch off the input of the second.
    EXPECT_FALSE(has_ended());
  }
}

TEST_F(TextInput, WorksInEveryWindowInWhichTheGameEnablesIt) {
  BeginToWrite();
  uint64_t closed = 0;
  for (int i = 0; i < 2; ++i) {
    GameWindow dialog;
    ASSERT_TRUE(PumpUntil([&] {
      dialog.Pump();
      return dialog.has_keyboard();
    }));
    const uint64_t number = platform::ForegroundWindow();
    // Both dialogs have the same number, so the library can't know by the number alone that the
    // second is a new window.
    EXPECT_TRUE(i == 0 || number == closed) << "the X server gives the number out again";
    closed = number;
    ASSERT_EQ(helper_.EnableMultiLanguagesInput(true, {}), kSuccess);
    Write("nihao", "你好");
  }
  // Input was enabled in this window at the beginning and is not enabled again, so it has to have
  // outlasted both dialogs.
  window_.TakeKeyboard();
  Write("nihao", "你好");
}

TEST_F(TextInput, KeepsACompositionWhenItIsEnabledOnceMore) {
  BeginToWrite();
  const auto is_composing = [this](std::string_view text) {
    return composition_["composition_text"].asString() == text;
  };
  ASSERT_TRUE(Compose("ni", [&] { return is_composing("ni"); }));
  // Enabling twice must not restart the input method: the letters typed next have to join the open
  // "ni" and give "ni hao".
  ASSERT_EQ(helper_.EnableMultiLanguagesInput(true, {}), kSuccess);
  Type("type --delay 50 hao");
  EXPECT_TRUE(Until([&] { return is_composing("ni hao"); }));
}

std::string ChosenOnTheDesktop() {
  // Errors are read along with the answer, so a failed command gives a name that matches no engine
  // and shows up in the message of a failed check. Only the first line counts.
  FILE* answer = popen("ibus engine 2>&1", "r");
  std::string engine;
  for (int c; (c = std::fgetc(answer)) != EOF && c != '\n';) engine += static_cast<char>(c);
  pclose(answer);
  return engine;
}

TEST_F(TextInput, GivesThePlayerBackWhatWasChosenBefore) {
  const auto is_chosen = [this](std::string_view engine) {
    return Until([&] { return ChosenOnTheDesktop() == engine; });
  };
  ASSERT_EQ(std::system("ibus engine xkb:fr::fra"), 0);
  // The library has to have seen the French layout before Pinyin is chosen, for that layout is
  // what it must give back later.
  ASSERT_TRUE(Until([] { return languages_.GetCurrentInputLanguage() == kPlainKeyboard; }));
  Choose(Pinyin());
  // Pinyin was chosen once, before the loop, so the second round shows that the choice survives
  // the end of a capture.
  for (int capture = 0; capture < 2; ++capture) {
    ASSERT_EQ(helper_.EnableMultiLanguagesInput(true, {}), kSuccess);
    EXPECT_TRUE(is_chosen("libpinyin")) << "the game's choice counts again";
    helper_.EnableMultiLanguagesInput(false, {});
    EXPECT_TRUE(is_chosen("xkb:fr::fra"));
  }
  ASSERT_EQ(helper_.EnableMultiLanguagesInput(true, {}), kSuccess);
  ASSERT_TRUE(is_chosen("libpinyin"));
  Choose(kPlainKeyboard);
  EXPECT_EQ(ChosenOnTheDesktop(), "xkb:fr::fra") << "the player's own";

  Choose(Pinyin());
  // The player changes the layout while the game holds the input. From then on this layout, and no
  // longer the French one, is what he gets back.
  ASSERT_EQ(std::system("ibus engine xkb:be::fra"), 0);
  ASSERT_TRUE(Until([] { return languages_.GetCurrentInputLanguage() == kPlainKeyboard; }));
  helper_.EnableMultiLanguagesInput(false, {});
  ASSERT_EQ(helper_.EnableMultiLanguagesInput(true, {}), kSuccess);
  ASSERT_TRUE(is_chosen("libpinyin"));
  helper_.EnableMultiLanguagesInput(false, {});
  EXPECT_TRUE(is_chosen("xkb:be::fra")) << "the player has changed it meanwhile";
}

TEST_F(TextInput, AsksThePlatformForAWindowAndTakesWhatStandsInIt) {
  ASSERT_EQ(helper_.ShowTextInputWindow({.content = "nothing"}), kSuccess);
  EXPECT_TRUE(Until([] { return !OrvaImeInput::Instance().is_enabled(); }))
      << "the game has its keys back";
  const std::string letter = "Grüße! " + std::string(3000, 'x');
  ASSERT_EQ(helper_.ShowTextInputWindow({.content = letter.c_str()}), kSuccess);
  ASSERT_TRUE(Until([] { return platform_program->Heard("xxx"); }));
  // Used as a probe: switching the input off is refused while the platform's window is shown, so
  // the first refusal tells that the platform's answer has arrived.
  EXPECT_TRUE(Until([this] { return helper_.EnableMultiLanguagesInput(false, {}) != kSuccess; }))
      << "it is shown, and needs the input method";
  platform_program->Say("write 你好");
  OrvaBaseString content;
  EXPECT_TRUE(Until([&] {
    helper_.GetTextInputContent(&content);
    return content == "你好";
  }));
  // The written text has ended the window, so switching off is allowed again.
  EXPECT_EQ(helper_.EnableMultiLanguagesInput(false, {}), kSuccess);

  ASSERT_EQ(helper_.ShowTextInputWindow({}), kSuccess);
  helper_.GetTextInputContent(&content);
  EXPECT_EQ(content, "") << "that was another window's";
  // Hidden with no frame since it was shown, so the platform's answer to the request is still to
  // come.
  EXPECT_EQ(helper_.HideTextInputWindow(), kSuccess);
  Choose(Pinyin());
  // Serves as a marker: when this change arrives, the answer to the request has arrived too. That
  // late answer must not make the hidden window count as shown, or the call below would be
  // refused.
  platform_program->Say("language " + std::to_string(kPlainKeyboard));
  ASSERT_TRUE(Until([] { return languages_.GetCurrentInputLanguage() == kPlainKeyboard; }));
  EXPECT_EQ(helper_.EnableMultiLanguagesInput(false, {}), kSuccess)
      << "the platform has told meanwhile that it shows the window";
}

TEST_F(TextInput, ChangesTheLanguageWhenThePlatformAsksForIt) {
  // Two languages in turn, so that the second order has something to change whatever was chosen
  // before.
  for (const uint32_t language : {Pinyin(), kPlainKeyboard}) {
    platform_program->Say("language " + std::to_string(language));
    EXPECT_TRUE(Until([&] { return languages_.GetCurrentInputLanguage() == language; }));
  }
  EXPECT_TRUE(Until([] { return platform_program->Heard("CHANGE_INPUT_LANGUAGE_RESPONSE"); }));
}

}  // namespace
}  // namespace pelmo

int main(int argc, char** argv) {
  testing::InitGoogleTest(&argc, argv);
  // InitGoogleTest has removed its own flags, so a count of four means the platform's role with
  // its two values. The scope is set before the library starts, so that both processes share it.
  if (argc == 4) {  // --platform SCOPE GAME_PROCESS
    setenv("ORVA_SCOPE", argv[2], 1);
    return pelmo::RunPlatform(static_cast<uint32_t>(std::atoi(argv[3])));
  }
  // This client and the platform below start before the library does, and as locals of main they
  // outlive OrvaFinalize, so the library does not lose them while it still runs.
  const pelmo::Program client(pelmo::platform::Quoted(ORVA_SANDBOX "/client.py") +
                              " --until-input-ends --no-game-pipe");
  pelmo::Program platform(
      fmt::format("--platform {} {}", getenv("ORVA_SCOPE"), pelmo::platform::CurrentProcessId()),
      argv[0]);
  pelmo::platform_program = &platform;
  if (!pelmo::StartLibrary(pelmo::kGame)) return 1;
  const int result = RUN_ALL_TESTS();
  OrvaFinalize();
  return result;
}
