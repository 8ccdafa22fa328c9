#include "link/pelmo_connector.h"

#include <algorithm>
#include <optional>

#include "base/log.h"
#include "base/redact.h"
#include "codec/json.h"
#include "platform/process.h"
#include "platform/window.h"
#include "tasks/stop.h"
#include "tasks/task.h"

namespace pelmo {
namespace {

constexpr std::chrono::milliseconds kClientMayTake{3000};  // to connect
// A client that hangs must not hold up the game. What it was told still reaches it later.
constexpr std::chrono::milliseconds kAnnouncementMayTake{500};
constexpr uint32_t kClientStartedMessage = 0x401;
constexpr const char* kWindowClass = "static";
constexpr const char* kClientTitle = "PLATFORM_SDK_ORVA_WND";

std::string WithProcess(const char* name) {
  return name + std::to_string(platform::CurrentProcessId());
}

}  // namespace

PelmoConnector& PelmoConnector::Instance() {
  static PelmoConnector& connector = *new PelmoConnector;
  return connector;
}

PelmoConnector::PelmoConnector() {
  if (!Create(WithProcess("PLATFORM_SDK_SELF_WND_"))) {
    ORVA_LOG(kError, "[PelmoConnector]create wnd failed!");
  }
}

void PelmoConnector::SetGame(uint64_t game_id, bool dev_mode) {
  std::lock_guard lock(lock_);
  if (game_id_ != 0) return;
  game_id_ = game_id;
  dev_mode_ = dev_mode;
}

void PelmoConnector::AddReceiver(std::weak_ptr<PelmoReceiver> receiver) {
  std::lock_guard lock(lock_);
  receivers_.push_back(std::move(receiver));
}

void PelmoConnector::ForEachReceiver(const std::function<void(PelmoReceiver&)>& call) {
  std::vector<std::shared_ptr<PelmoReceiver>> receivers;
  {
    std::lock_guard lock(lock_);
    std::erase_if(receivers_, [](const auto& receiver) { return receiver.expired(); });
    for (const auto& receiver : receivers_) receivers.push_back(receiver.lock());
  }
  for (const auto& receiver : receivers) {
    if (receiver) call(*receiver);
  }
}

// The link

bool PelmoConnector::HasPipe(bool connected) const {
  std::lock_guard lock(lock_);
  return pipe_ && (!connected || pipe_->IsConnected());
}

bool PelmoConnector::IsConnected() const { return HasPipe(true); }

bool PelmoConnector::ConnectToPelmo() { return IsConnected() || BeginLink(true); }

/// Without `anew`, a link that somebody else has begun meanwhile will do.
bool PelmoConnector::BeginLink(bool anew) {
  std::optional<platform::WindowPeer> client =
      platform::WindowPeer::Find(kWindowClass, kClientTitle);
  if (!client) return false;
  uint64_t game_id;
  bool dev_mode;
  {
    std::lock_guard lock(lock_);
    game_id = game_id_;
    dev_mode = dev_mode_;
  }
  std::optional<std::string> announcement = MakeAnnouncement(game_id, dev_mode);
  if (!announcement) return false;
  {
    std::lock_guard starting(start_lock_);
    if (HasPipe(anew)) return true;
    // The pipe waits for its client before the client hears of it.
    if (!StartPipe()) return false;
  }
  client->Send({.number = platform::kCopyDataMessage, .data = ByteView(*announcement)},
               kAnnouncementMayTake, LibraryStop());
  ORVA_LOG(kTrace, "[PelmoConnector]ConnectToPelmo send request");
  return true;
}

/// Takes the place of an older pipe, which has the same name.
bool PelmoConnector::StartPipe() {
  std::shared_ptr<BaseNamedPipe> old;
  Requests lost;
  {
    std::lock_guard lock(lock_);
    if (stopped_) return false;
    old = std::exchange(pipe_, nullptr);
    lost.swap(awaiting_);
  }
  if (old) old->Stop();
  LoseLinkLater(std::move(lost));

  auto pipe = BaseNamedPipe::Create(WithProcess("PlatformSDKPipe"), true, nullptr, true);
  pipe->BrokenSignal().Connect([this](auto& on, uint32_t error) { OnBroken(on, error); });
  pipe->ConnectedSignal().Connect([this](auto& on, uint32_t result) { OnConnected(on, result); });
  pipe->DataSignal().Connect([this](auto& on, const auto& package) { OnReceived(on, package); });
  {
    std::lock_guard lock(lock_);
    pipe_ = pipe;  // before it starts: what it tells from then on counts
  }
  if (pipe->Start(kClientMayTake)) return true;
  std::lock_guard lock(lock_);
  pipe_ = nullptr;
  LoseLinkLater(std::exchange(waiting_, {}));
  return false;
}

bool PelmoConnector::IsCurrent(const BaseNamedPipe& pipe) const {
  std::lock_guard lock(lock_);
  return &pipe == pipe_.get();
}

void PelmoConnector::OnConnected(BaseNamedPipe& pipe, uint32_t result) {
  if (!IsCurrent(pipe)) return;
  if (result != 0) {
    ORVA_LOG(kError, "[PelmoConnector][OnConnected]pipe {} connected result {}", pipe.GetName(),
             result);
    FailPendingRequests(pipe);
    return;
  }
  // What receivers send now goes out before what has been waiting.
  ForEachReceiver([](PelmoReceiver& receiver) { receiver.OnConnected(); });
  SendWaiting(pipe);
}

void PelmoConnector::SendWaiting(BaseNamedPipe& pipe) {
  Requests waiting, refused;
  {
    std::lock_guard lock(lock_);
    if (&pipe != pipe_.get()) return;  // they wait for the next one
    waiting.swap(waiting_);
    for (Request& request : waiting) {
      if (!pipe.SendData(std::move(request.text))) {
        refused.push_back(std::move(request));
      } else if (request.callback) {
        awaiting_.push_back(std::move(request));
      }
    }
  }
  for (const Request& request : refused) {
    ORVA_LOG(kError, "[PelmoConnector][OnConnected]pipe {} send cmd {} failed", pipe.GetName(),
             request.cmd);
    if (request.callback) request.callback(kConnectorSendFailed, nullptr);
  }
}

void PelmoConnector::OnBroken(BaseNamedPipe& pipe, uint32_t error) {
  ORVA_LOG(kTrace, "[PelmoConnector][OnBroken]pipe {} broken result {}", pipe.GetName(), error);
  FailPendingRequests(pipe);
}

/// From here on there is no pipe: the next message begins a new link, also one that is sent from
/// one of the calls below.
void PelmoConnector::FailPendingRequests(const BaseNamedPipe& pipe) {
  std::shared_ptr<BaseNamedPipe> broken;
  Requests lost;
  {
    std::lock_guard lock(lock_);
    if (&pipe != pipe_.get()) return;
    broken = std::exchange(pipe_, nullptr);
    lost.swap(waiting_);
    std::move(awaiting_.begin(), awaiting_.end(), std::back_inserter(lost));
    awaiting_.clear();
  }
  broken->Stop();
  ForEachReceiver([](PelmoReceiver& receiver) { receiver.OnDisconnected(); });
  LoseLink(lost);
}

void PelmoConnector::LoseLink(const Requests& requests) {
  for (const Request& request : requests) {
    if (request.callback) request.callback(kConnectorLinkLost, nullptr);
  }
}

void PelmoConnector::LoseLinkLater(Requests requests) {
  if (requests.empty()) return;
  Async_task_mgr::Instance().PostMainThreadTask(
      [requests = std::move(requests)] { LoseLink(requests); });
}

void PelmoConnector::OnWndMsg(const platform::WindowMessage& message) {
  if (message.number != kClientStartedMessage) return;
  ORVA_LOG(kTrace, "[PelmoConnector]receive pelmo launched notify");
  if (!ConnectToPelmo()) {
    ORVA_LOG(kError, "[PelmoConnector]try connect to pelmo failed when pelmo launched");
  }
}

void PelmoConnector::Stop() {
  std::shared_ptr<BaseNamedPipe> pipe;
  {
    std::scoped_lock lock(start_lock_, lock_);
    stopped_ = true;
    pipe = pipe_;
  }
  if (pipe) {
    pipe->Stop();
    pipe->BrokenSignal().DisconnectAll();
    pipe->ConnectedSignal().DisconnectAll();
    pipe->DataSignal().DisconnectAll();
  }
  Destroy();
}

// Messages

void PelmoConnector::SendData(PlatformSDKProtocol& message, ReplyCallback callback) {
  PelmoConnectorResult result = Send(message, callback);
  if (result != kConnectorOk && callback) callback(result, nullptr);
}

PelmoConnectorResult PelmoConnector::SendDataNoReply(PlatformSDKProtocol& message) {
  return Send(message, nullptr);
}

PelmoConnectorResult PelmoConnector::Send(PlatformSDKProtocol& message, ReplyCallback callback) {
  std::unique_lock lock(lock_);
  if (!pipe_) {
    lock.unlock();
    if (!BeginLink(false)) return kConnectorNoLink;
    lock.lock();
    if (!pipe_) return kConnectorLinkLost;
  }
  message.seq_id = next_seq_id_++;
  Request request{message.cmd, message.seq_id, message.ToText(), std::move(callback)};
  if (!pipe_->IsConnected()) {
    waiting_.push_back(std::move(request));
    return kConnectorOk;
  }
  if (!pipe_->SendData(std::move(request.text))) {
    ORVA_LOG(kError, "[PelmoConnector][SendData]pipe {} send cmd {} failed", pipe_->GetName(),
             message.cmd);
    return kConnectorSendFailed;
  }
  if (request.callback) awaiting_.push_back(std::move(request));
  return kConnectorOk;
}

void PelmoConnector::OnReceived(BaseNamedPipe& pipe, const std::string& package) {
  if (!IsCurrent(pipe)) return;
  Json::Value json;
  if (!ParseJsonString(package, &json)) {
    ORVA_LOG(kError, "[PelmoConnector][OnReceived]pipe {} received invalid data {}", pipe.GetName(),
             Redact(package));
    return;
  }
  auto message = std::make_shared<PlatformSDKProtocol>();
  if (!message->FromJson(json)) {
    ORVA_LOG(kError, "[PelmoConnector][OnReceived]pipe {} received invalid protocol {}",
             pipe.GetName(), Redact(package));
    return;
  }
  if (message->seq_id == 0) {
    ForEachReceiver([&](PelmoReceiver& receiver) { receiver.OnServerPush(message); });
    return;
  }

  Request answered;
  {
    std::lock_guard lock(lock_);
    auto found = std::find_if(awaiting_.begin(), awaiting_.end(), [&](const Request& request) {
      return request.seq_id == message->seq_id;
    });
    if (found == awaiting_.end()) return;
    answered = std::move(*found);
    awaiting_.erase(found);
  }
  answered.callback(kConnectorOk, message);
}

}  // namespace pelmo
