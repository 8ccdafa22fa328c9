// A small game: its player signs in, the platform tells it a few things, and it says what happens.
//
//   game LIBRARY PICTURE_ADDRESS HANGING_ADDRESS
#include <chrono>
#include <cstdio>
#include <functional>
#include <string>
#include <thread>

#include "orva/load.h"
#include "orva/platform.h"
#include "orva/utils.h"

namespace {

using Clock = std::chrono::steady_clock;

constexpr pelmo::OrvaGameID kGameId = 2000123;

const Clock::time_point start = Clock::now();

template <typename... Args>
void Say(const char* format, Args... args) {
  double seconds = std::chrono::duration<double>(Clock::now() - start).count();
  std::printf("%7.3f s  ", seconds);
  std::printf(format, args...);
  std::printf("\n");
  std::fflush(stdout);
}

/// The game's main loop.
bool PumpUntil(const pelmo::OrvaLibrary& orva, const std::function<bool()>& done) {
  auto end = Clock::now() + std::chrono::minutes(1);
  while (!done()) {
    if (Clock::now() > end) return false;
    orva.FireEvents();
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
  return true;
}

/// What a question to the platform brings.
template <class Event>
class Answer final : public pelmo::IOrvaEvent {
 public:
  explicit Answer(const pelmo::OrvaLibrary& orva) : orva_(orva) {
    orva_.RegisterEvent(event_.GetEventId(), this);
  }
  ~Answer() { orva_.UnregisterEvent(event_.GetEventId(), this); }

  void OnOrvaEvent(std::uint32_t, pelmo::EventBase* event) override {
    event_ = *static_cast<Event*>(event);
    has_come_ = true;
  }

  /// `asked` is what the question returned. Null when it failed.
  const Event* To(pelmo::OrvaResult asked) {
    has_come_ = false;
    const bool succeeded = asked == pelmo::kSuccess &&
                           PumpUntil(orva_, [this] { return has_come_; }) &&
                           event_.result == pelmo::kSuccess;
    return succeeded ? &event_ : nullptr;
  }

 private:
  const pelmo::OrvaLibrary& orva_;
  Event event_;
  bool has_come_ = false;
};

int Fail(const char* what) {
  std::fprintf(stderr, "The game ends early: %s\n", what);
  return 1;
}

}  // namespace

int main(int argc, char** argv) {
  if (argc != 4) return Fail("usage: game LIBRARY PICTURE_ADDRESS HANGING_ADDRESS");
  const char* picture_address = argv[2];
  const char* hanging_address = argv[3];

  pelmo::OrvaLibrary orva(argv[1]);
  if (!orva) return Fail(dlerror());
  pelmo::OrvaBaseString version;
  orva.GetSdkVersion(&version, nullptr);
  Say("Loaded the library, version %s", version.text());

  pelmo::OrvaArray<pelmo::OrvaBaseString> arguments;
  arguments.PushBack("--orva_dev_mode");
  if (!orva.Initialize(kGameId, arguments)) return Fail("the library does not start");
  Say("Started as game %llu", static_cast<unsigned long long>(kGameId));

  pelmo::IOrvaLoginHelper* login = orva.PlatformFactory()->LoginHelper();
  Say("Asking the player to sign in, in a window");
  Answer<pelmo::OrvaLoginResult> sign_in(orva);
  if (!sign_in.To(login->AsyncPelmoLogin(0, ""))) return Fail("nobody signs in");
  pelmo::OrvaLoggedUserInfo player;
  if (login->GetLoggedUserInfo(&player) != pelmo::kSuccess) return Fail("the player has no name");
  Say("Hello, %s!", player.nickname.text());

  pelmo::IOrvaGameHelper* games = orva.PlatformFactory()->GameHelper();
  Answer<pelmo::OrvaQueryPlayerGameListResult> list(orva);
  const auto* owned = list.To(games->AsyncQueryPlayerGameList(""));
  if (!owned) return Fail("no list of games came");
  pelmo::OrvaArray<pelmo::OrvaGameID> ids;
  for (const pelmo::OrvaGameOwnership& game : owned->game_list) ids.PushBack(game.game_id);
  Answer<pelmo::OrvaQueryGameInfoResult> infos(orva);
  const auto* described = infos.To(games->AsyncQueryGameInfo(ids, ""));
  if (!described) return Fail("no names of games came");
  for (const pelmo::OrvaGameInfo& game : described->game_infos) {
    Say("You also have \"%s\"", game.game_name.text());
  }

  pelmo::IOrvaPlatformUtils* platform = orva.PlatformFactory()->PlatformUtils();
  Answer<pelmo::OrvaPlatformGetAuthenticatedURLResult> address(orva);
  const auto* shop = address.To(platform->AsyncGetAuthenticatedURL(0, ""));
  if (!shop) return Fail("the shop has no address");
  Say("The shop opens for you at %s", shop->authenticated_url.text());

  Answer<pelmo::OrvaPlatformDirtyWordsFilterSetupResult> words(orva);
  if (!words.To(platform->AsyncSetupDirtyWordsFilter(""))) return Fail("no words came");
  pelmo::OrvaDirtyWordsCheckResult line;
  if (platform->DirtyWordsFilter("What the H E C K is this?", true, &line) != pelmo::kSuccess) {
    return Fail("the chat is not filtered");
  }
  Say("In the chat: %s", line.replace_string.text());

  pelmo::IOrvaUtils* utils = orva.Component<pelmo::OrvaUtils>();
  Answer<pelmo::OrvaGetImageDataResult> image(orva);
  const auto* picture = image.To(utils->AsyncGetImageData(picture_address, 64, 48, ""));
  if (!picture) return Fail("no picture came");
  Say("The title screen in small: %u x %u pixels, %u bytes", picture->width, picture->height,
      picture->pixels.count());

  Say("Asking for a picture that never comes, and stopping meanwhile");
  utils->AsyncGetImageData(hanging_address, 0, 0, "");
  orva.FireEvents();
  std::this_thread::sleep_for(std::chrono::milliseconds(200));
  auto before = Clock::now();
  orva.Finalize();
  double seconds = std::chrono::duration<double>(Clock::now() - before).count();
  Say("Stopped within %.3f seconds", seconds);
  return seconds < 3 ? 0 : Fail("the library took too long to stop");
}
