// Keys in a game's window while the library shows them to the input method first: from the press to
// the game, or to the event with the text. Beside a key that goes straight to the game.
#include <unistd.h>

#include <functional>

#include "../tests/game_window.h"
#include "compare.h"
#include "input/ime_input.h"
#include "orva/callback_mgr.h"
#include "orva/text_input.h"
// The last ones, since their names are everywhere.
#include <X11/extensions/XTest.h>
#include <X11/keysym.h>

namespace {

using namespace pelmo;

class Game final : public IOrvaEvent {
 public:
  Game() {
    CallbackMgr::Instance().AddCallback(kOrvaIMEHelperTextInputSelectedResult, this);
    Until([this] { return window_.has_keyboard(); });
  }

  void BeginToWrite() {
    OrvaIMEHelper::Instance().EnableMultiLanguagesInput(true, {});
    const auto& engine = InputMethod::Instance().state().engine;
    while (engine != "libpinyin") {
      InputMethod::Instance().Select("libpinyin");
      const auto limit = std::chrono::steady_clock::now() + std::chrono::seconds(1);
      Until([&] { return engine == "libpinyin" || std::chrono::steady_clock::now() > limit; });
    }
    while (texts_ == 0) SecondsOfKey(XK_comma);  // the first ones come too early
  }

  /// The time from a key's press until the game gets the key or a text.
  double SecondsOfKey(KeySym key) {
    const unsigned code = XKeysymToKeycode(keyboard_, key);
    const int texts = texts_;
    window_.TakeKeys();
    auto press = [&] {
      Move(code, true);
      Until([&] { return texts_ != texts || !window_.keys().empty(); });
    };
    const double seconds = SecondsOf(press);
    Move(code, false);
    // Texts that follow each other at once come together.
    const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(70);
    Until([&] { return std::chrono::steady_clock::now() > end; });
    return seconds;
  }

 private:
  void OnOrvaEvent(uint32_t, EventBase*) override { ++texts_; }

  void Until(const std::function<bool()>& done) {
    while (!done()) {
      window_.Pump();
      OrvaImeInput::Instance().Update();
      CallbackMgr::Instance().PeekEvents();
    }
  }
  void Move(unsigned code, bool is_down) {
    XTestFakeKeyEvent(keyboard_, code, is_down, CurrentTime);
    XFlush(keyboard_);
  }

  Display* const keyboard_ = XOpenDisplay(nullptr);
  GameWindow window_;
  int texts_ = 0;
};

double BestOf(Game& game, KeySym key) {
  double best = 1e9;
  for (int run = 0; run < 50; ++run) best = std::min(best, game.SecondsOfKey(key));
  return best;
}

}  // namespace

int main(int argc, char** argv) {
  if (argc == 1) {
    execl(ORVA_WITH_INPUT_METHOD, ORVA_WITH_INPUT_METHOD, argv[0], "there", nullptr);
    return 1;
  }
  Game game;
  const double straight = BestOf(game, XK_5);
  game.BeginToWrite();
  PrintHead("keys beside an input method", "without it");
  PrintResult("a key that the game gets", Unit::kMilliseconds, 1, BestOf(game, XK_5), straight);
  PrintResult("a text", Unit::kMilliseconds, 1, BestOf(game, XK_comma), straight);
  OrvaImeInput::Instance().Stop();
}
