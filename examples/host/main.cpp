// A small game: it loads the library, asks the platform for a few things, and says what happens.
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

/// Knows whether the picture has come.
class PictureHandler final : public pelmo::IOrvaEvent {
 public:
  void OnOrvaEvent(std::uint32_t, pelmo::EventBase* event) override {
    auto* picture = static_cast<pelmo::OrvaGetImageDataResult*>(event);
    Say("Event %u for \"%s\" on the game's thread: %u x %u pixels, %u bytes, result %d",
        event->GetEventId(), event->user_data.text(), picture->width, picture->height,
        picture->pixels.count(), event->result);
    has_picture = event->result == pelmo::kSuccess;
  }

  bool has_picture = false;
};

/// The game's main loop.
bool PumpUntil(const pelmo::OrvaLibrary& orva, const std::function<bool()>& done) {
  auto end = Clock::now() + std::chrono::seconds(20);
  while (!done()) {
    if (Clock::now() > end) return false;
    orva.FireEvents();
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
  return true;
}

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

  PictureHandler pictures;
  orva.RegisterEvent(pelmo::kOrvaGetImageDataResult, &pictures);
  pelmo::OrvaArray<pelmo::OrvaBaseString> arguments;
  arguments.PushBack("--orva_dev_mode");
  if (!orva.Initialize(kGameId, arguments)) return Fail("the library does not start");
  Say("Started as game %llu", static_cast<unsigned long long>(kGameId));

  pelmo::IOrvaLoginHelper* login = orva.PlatformFactory()->LoginHelper();
  pelmo::OrvaLoggedUserInfo player;
  Say("Waiting for the platform client to say who plays");
  if (!PumpUntil(orva, [&] { return login->GetLoggedUserInfo(&player) == pelmo::kSuccess; })) {
    return Fail("the platform client says nothing");
  }
  Say("It is %s, player %llu", player.nickname.text(),
      static_cast<unsigned long long>(player.orva_id));

  pelmo::IOrvaUtils* utils = orva.Component<pelmo::OrvaUtils>();
  pelmo::OrvaBaseString country;  // takes as long as the servers do: a game asks while it loads
  if (utils->GetCountryCodeOfCurrentLoggedInIP(&country) != pelmo::kSuccess) {
    return Fail("the platform's servers do not answer");
  }
  Say("The platform's servers say that the country is %s", country.text());

  Say("Asking for a picture, scaled to 64 x 48: %s", picture_address);
  utils->AsyncGetImageData(picture_address, 64, 48, "the title screen");
  if (!PumpUntil(orva, [&] { return pictures.has_picture; })) return Fail("no picture came");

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
