/*
 * Carries a game's packages to the overlay and brings back its answers. Each process has its own
 * channel, numbered by the process plus `kFirstOverlayChannel`, and `AddChannel` must have opened
 * it before anything can be sent. `ForwardPackageSendFromGame` finds the processes of the game,
 * translates the message into an overlay package and sends it to each of them. `Receive` collects
 * what has come on all channels. `lock_` guards the channels and the buffer they share for
 * receiving.
 */
#include "overlay/cross_mgr.h"

#include <algorithm>

#include "base/log.h"
#include "bus/channel.h"
#include "bus/kp_proxy.h"
#include "core/operation.h"
#include "core/sdk_global.h"
#include "core/settings.h"
#include "link/named_pipe_mgr.h"
#include "orva/callback_mgr.h"
#include "orva/platform_side.h"
#include "platform/error.h"
#include "platform/process.h"
#include "sdk/modules/orva_protocol/orva_game_message.pb.h"

namespace pelmo {
namespace {

using namespace ::orva::orva_game_protocol;

constexpr uint32_t kChannelSize = 262'144;  // the overlay uses the same size

/// Tells this program of a game's new source, whether or not the overlay can be told.
void TellOfSource(const ::orva::orva_common_protocol::OrvaUpdateGameSourceState& request) {
  auto event = std::make_unique<OrvaFriendsSourceUpdate>();
  event->game = request.game_id();
  event->update_result = kSuccess;
  // An empty parameter means that the game is in no source now.
  event->is_in_source = !request.source_param().empty();
  ORVA_LOG(kTrace, "[OrvaCrossMgr]ForwardUpdateGameSourceState is_in_source = {}",
           event->is_in_source ? 1 : 0);
  CallbackMgr::Instance().FireEvent(std::move(event));
}

}  // namespace

OrvaCrossMgr& OrvaCrossMgr::Instance() {
  static OrvaCrossMgr& manager = *new OrvaCrossMgr;
  return manager;
}

// What concerns a game

bool OrvaCrossMgr::GetGameProcessId(OrvaGameID game_id, std::vector<uint32_t>* processes) const {
  if (processes == nullptr) return false;
  const uint32_t sdk_type = OrvaSDKGlobal::Instance().GetOrvaSDKType();
  ORVA_LOG(kTrace, "[OrvaCrossMgr]GetGameProcessId, sdk_type = [{}], game_id = [{}]", sdk_type,
           game_id);
  // A game knows only itself, so `game_id` isn't looked at. The process is added to the list,
  // whereas the platform's side replaces what the list held.
  if (sdk_type == kGameSide) {
    processes->push_back(platform::CurrentProcessId());
    return true;
  }
  std::vector<uint32_t> all;
  if (sdk_type != kPlatformSide || !NamedPipeMgr::Instance().GetGameProcess(game_id, &all)) {
    return false;
  }
  processes->clear();
  std::lock_guard lock(lock_);
  std::ranges::copy_if(all, std::back_inserter(*processes), [this](uint32_t process) {
    return channels_.contains(process + kFirstOverlayChannel);
  });
  // With processes 10, 20 and 30 and a channel for 20 alone, the result is 20. With no channel at
  // all it is all three, so the answer is still true, and the missing channels show up when
  // something is sent.
  if (processes->empty()) *processes = std::move(all);
  return true;
}

// `game_channel` is the game's number plus `kFirstOverlayChannel`, not the number of a real
// channel. Those are made from processes, and one open channel among them is enough.
bool OrvaCrossMgr::IsChannelAvailable(uint32_t game_channel) const {
  std::vector<uint32_t> processes;
  if (!GetGameProcessId(game_channel - kFirstOverlayChannel, &processes)) return false;
  // Taken only now, since `GetGameProcessId` takes the same lock for itself.
  std::lock_guard lock(lock_);
  return std::ranges::any_of(processes, [this](uint32_t process) {
    const uint32_t channel_id = process + kFirstOverlayChannel;
    if (!channels_.contains(channel_id)) {
      return ORVA_FAIL(false, "[OrvaCrossMgr]IsChannelAvailable, no such channel[{}]", channel_id);
    }
    ORVA_LOG(kTrace, "[OrvaCrossMgr]IsChannelAvailable, channel_id = [{}]", channel_id);
    return true;
  });
}

bool OrvaCrossMgr::ForwardPackageSendFromGame(uint32_t game_channel, const GameMessage* envelope) {
  if (game_channel == 0 || envelope == nullptr) {
    return ORVA_FAIL(false, "[OrvaCrossMgr]ForwardPackageSendFromGame, input param is invalid");
  }
  std::vector<uint32_t> processes;
  if (!GetGameProcessId(game_channel - kFirstOverlayChannel, &processes)) return false;
  ORVA_LOG(kTrace, "[OrvaCrossMgr]ForwardPackageSendFromGame, channel_id = [{}], cmd = [{}]",
           game_channel, int{envelope->cmd()});
  const OverlayCommand* command = FindOverlayCommand(envelope->cmd());
  if (command == nullptr) {
    return ORVA_FAIL(false, "[OrvaCrossMgr]ForwardPackageSendFromGame, invalid cmd[{}]",
                     int{envelope->cmd()});
  }
  if (envelope->cmd() == ORVA_GT_UPDATE_GAME_SOURCE_STATE &&
      envelope->has_update_game_source_state()) {
    TellOfSource(envelope->update_game_source_state());
  }
  OverlayPackage package;
  // By now the event for a new source has been fired, so a failure from here on doesn't hold it
  // back.
  if (!FillOverlayPackage(*command, *envelope, &package)) return false;
  if (!SendToProcesses(processes, package)) {
    return ORVA_FAIL(false, "[OrvaCrossMgr]{}, send data failed", command->name);
  }
  ORVA_LOG(kTrace, "[OrvaCrossMgr]{},{}success", command->name,
           command->command > 30020 ? "" : " ");
  return true;
}

/// Sends a package to all of the processes. True when at least one channel has taken it.
bool OrvaCrossMgr::SendToProcesses(const std::vector<uint32_t>& processes,
                                   const OverlayPackage& package) {
  bool sent = false;
  for (uint32_t process : processes) {
    // `|=` always makes the call, so the remaining processes get the package after a success as
    // well as after a failure.
    sent |= SendToChannel(process + kFirstOverlayChannel, package);
  }
  return sent;
}

// Channels

bool OrvaCrossMgr::SendToChannel(uint32_t channel_id, const OverlayPackage& package) {
  // Held while sending too, so that `RemoveChannel` can't destroy the channel in the middle of it.
  std::lock_guard lock(lock_);
  const auto channel = channels_.find(channel_id);
  if (channel == channels_.end()) {
    return ORVA_FAIL(false, "[OrvaCrossMgr]SendData, no such channel[{}]", channel_id);
  }
  ORVA_LOG(kTrace, "[OrvaCrossMgr]SendData, channel_id = [{}], data_size = [{}]", channel_id,
           kOverlayPackageSize);
  const int32_t result = channel->second->send(package.data(), kOverlayPackageSize);
  return result == 0 || ORVA_FAIL(false, "[OrvaCrossMgr]SendData, send data failed[{}]", result);
}

bool OrvaCrossMgr::AddChannel(uint32_t process) {
  const uint32_t channel_id = process + kFirstOverlayChannel;
  std::lock_guard lock(lock_);
  // Adding a process twice keeps the channel it has.
  if (channels_.contains(channel_id)) return true;
  // `Receive` takes the size of the buffer as the room for an answer, so it must be full size
  // before the first channel is in the map.
  buffer_.resize(kChannelSize);
  auto channel = std::make_unique<bus::CKP_Proxy>();
  if (channel->initialize(SettingText(Setting::kOverlayLocal).c_str(),
                          SettingText(Setting::kOverlayRemote).c_str(),
                          static_cast<int32_t>(channel_id), kChannelSize) != 0) {
    return false;  // `initialize` has logged why
  }
  // Only a channel that was initialized gets into the map; a failed one is destroyed on return.
  channels_[channel_id] = std::move(channel);
  return true;
}

void OrvaCrossMgr::RemoveChannel(uint32_t process) {
  const uint32_t channel_id = process + kFirstOverlayChannel;
  std::lock_guard lock(lock_);
  // `erase` destroys the channel first, because its file can't be deleted while it is in use. For
  // an unknown process no file is touched.
  if (channels_.erase(channel_id) != 0) RemoveMlaneFile(channel_id);
}

void OrvaCrossMgr::RemoveAllChannels() {
  std::lock_guard lock(lock_);
  for (auto& [channel_id, channel] : channels_) {
    // The same order as in `RemoveChannel`. The map holds empty pointers until `clear`, which
    // nobody sees under the lock.
    channel.reset();
    RemoveMlaneFile(channel_id);
  }
  channels_.clear();
}

/// Deletes a channel's file. Closing the channel has done that already, unless the overlay still
/// used the file. A file that is in use is never deleted.
bool OrvaCrossMgr::RemoveMlaneFile(uint32_t channel_id) {
  const std::string path = bus::mlane_generate_path(static_cast<int32_t>(channel_id));
  ORVA_LOG(kTrace, "[OrvaCrossMgr]RemoveMlaneFile {}", path);
  if (!platform::DeleteFile(path)) {
    ORVA_LOG(kTrace, "[OrvaCrossMgr]RemoveMlaneFile DeleteFileW error:{}", platform::LastError());
    return false;
  }
  ORVA_LOG(kTrace, "[OrvaCrossMgr]RemoveMlaneFile DeleteFileW {} OK", path);
  return true;
}

void OrvaCrossMgr::Receive(const std::function<void(std::string_view)>& take) {
  std::vector<std::string> answers;
  {
    std::lock_guard lock(lock_);
    for (const auto& [channel_id, channel] : channels_) {
      // `length` goes in as the room and comes back as the size of the answer, so it is set anew
      // for each call. Otherwise a short answer would leave too little room for the next one.
      for (size_t length = buffer_.size(); channel->recv(buffer_.data(), &length) == 0;
           length = buffer_.size()) {
        // A copy, because the next `recv` writes over the buffer. The views given to `take` end
        // with this function.
        answers.emplace_back(buffer_, 0, length);
      }
    }
  }
  for (const std::string& answer : answers) take(answer);  // without the lock: `take` may send
}

}  // namespace pelmo
