// What games ask the overlay for, from the request to the overlay's end of the channel, against
// packages of the same size that a program clears, fills with one text and sends.
#include <algorithm>
#include <array>
#include <cstdlib>
#include <string>
#include <vector>

#include "bus/kp_proxy.h"
#include "compare.h"
#include "core/sdk_global.h"
#include "link/named_pipe_mgr.h"
#include "overlay/cross_mgr.h"
#include "platform/process.h"
#include "sdk/modules/orva_protocol/orva_game_message.pb.h"

using namespace pelmo;
using namespace ::orva::orva_game_protocol;

namespace {

constexpr OrvaGameID kGame = 2000123;
constexpr int kCount = 2'000;

/// Both ends of a channel, in turns: nobody has to wait.
void Receive(bus::CKP_Proxy& end) {
  // Kept between calls, so that neither side pays for a new buffer with each package.
  static std::vector<char> package(kOverlayPackageSize);
  // Passed by address together with the buffer, so it is set to the full size again before each
  // call.
  size_t length = package.size();
  if (end.recv(package.data(), &length) != 0) std::abort();
}

GameMessage Page() {
  GameMessage envelope;
  envelope.set_cmd(ORVA_GT_CREATE_BROWSER_REQUEST);
  auto& request = *envelope.mutable_create_browser_request();
  request.set_game_id(kGame);
  request.set_browser_id(1);
  request.set_url("https://www.orva.test/friends?tab=2");
  return envelope;
}

// The text has 400 characters, as many as the yardstick copies into its package; change both
// together.
GameMessage Candidates() {
  GameMessage envelope;
  envelope.set_cmd(ORVA_GT_INPUT_LANGUAGE_CANDIDATELIST_CHANGED);
  auto& list = *envelope.mutable_input_language_candidate_list();
  list.set_game_id(kGame);
  list.set_language_id(0x0804);
  list.set_candidate_list_json(std::string(400, 'x'));
  return envelope;
}

}  // namespace

int main() {
  const uint32_t process = platform::CurrentProcessId();
  // The overlay's end is opened under this key with the two addresses swapped. The bare pair takes
  // the next key, so that its packages can't mix with the manager's.
  const auto key = static_cast<int32_t>(process + kFirstOverlayChannel);
  OrvaSDKGlobal::Instance().SetOrvaSDKType(kPlatformSide);
  // The benchmark plays the game itself: its own process is entered for kGame, the game that the
  // requests are sent for.
  NamedPipeMgr::Instance().SetGameProcess(kGame, {process});
  OrvaCrossMgr& manager = OrvaCrossMgr::Instance();
  bus::CKP_Proxy overlay, bare, bare_end;
  // The checks run from left to right and stop at the first failure, so nothing is measured unless
  // both pairs of ends are open.
  if (!manager.AddChannel(process) || overlay.initialize("10.0.0.2", "10.0.0.1", key) != 0 ||
      bare.initialize("10.0.0.1", "10.0.0.2", key + 1) != 0 ||
      bare_end.initialize("10.0.0.2", "10.0.0.1", key + 1) != 0) {
    return 1;
  }
  const std::string text(400, 'x');

  PrintHead("requests for the overlay", "bare bus");
  // Both requests are built once, before the clock starts; only forwarding them is measured.
  for (const auto& [name, request] : {std::pair("a page", Page()), {"candidates", Candidates()}}) {
    Compare(
        name, Unit::kPerSecond, kCount,
        [&] {
          for (int i = 0; i < kCount; ++i) {
            if (!manager.ForwardPackageSendFromGame(OverlayChannelOf(kGame), &request))
              std::abort();
            // Taking each package out at once means that no more than one is ever under way, so a
            // single thread can play both ends without filling the channel.
            Receive(overlay);
          }
        },
        [&] {
          for (int i = 0; i < kCount; ++i) {
            // Cleared anew in each turn on purpose, since the clearing is part of the yardstick.
            // The text then fills bytes 40 to 439, so a package needs at least 440 bytes.
            std::array<char, kOverlayPackageSize> package = {};
            std::ranges::copy(text, package.begin() + 40);
            if (bare.send(package.data(), package.size()) != 0) std::abort();
            Receive(bare_end);
          }
        },
        50);
  }
  manager.RemoveAllChannels();
}
