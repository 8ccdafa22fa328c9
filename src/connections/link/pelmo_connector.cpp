#include "link/pelmo_connector.h"

#include <algorithm>
#include <optional>

#include "base/log.h"
#include "base/redact.h"
#include "codec/json.h"
#include "platform/clock.h"
#include "platform/process.h"
#include "platform/thread.h"
#include "platform/window.h"
#include "tasks/stop.h"
#include "tasks/task.h"

namespace pelmo {
namespace {

constexpr std::chrono::milliseconds kClientMayTake{3000};  // to connect
// A client that hangs reads the announcement later, so giving up the wait loses nothing.
constexpr std::chrono::milliseconds kAnnouncementMayTake{500};
constexpr uint64_t kRecently = 1000;  // milliseconds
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

void PelmoConnector::SetGame(uint64_t game_id, bool dev_mode) {
  const uint32_t thread = platform::CurrentThreadId();
  if (host_thread_.exchange(thread) != thread) {
    // The old window's messages arrive on the thread of the last start, which may have ended.
    Destroy();
    if (!Create(WithProcess("PLATFORM_SDK_SELF_WND_"))) {
      ORVA_LOG(kError, "[PelmoConnector]create wnd failed!");
    }
  }
  std::lock_guard lock(lock_);
  if (game_id_ != 0) return;
  game_id_ = game_id;
  dev_mode_ = dev_mode;
  may_announce_ = true;
}

// The link

bool PelmoConnector::IsConnected() const {
  std::lock_guard lock(lock_);
  return pipe_ && pipe_->IsConnected();
}

/// Whether a link can be used or waited for. With `anew`, one that is still coming up counts only
/// when it was begun just now, for the client that runs at present: this client needn't be told of
/// the game twice.
bool PelmoConnector::HasLink(bool anew, uint32_t client) const {
  std::lock_guard lock(lock_);
  if (!pipe_) return false;
  if (!anew || pipe_->IsConnected()) return true;
  const bool is_recent = announced_at_ == 0 || platform::TickCount() - announced_at_ < kRecently;
  return !is_up_ && client == client_ && is_recent;
}

bool PelmoConnector::ConnectToPelmo() {
  if (IsConnected()) return true;
  std::shared_ptr<BaseNamedPipe> ended;
  if (platform::CurrentThreadId() == host_thread_) {
    std::lock_guard lock(lock_);
    if (is_up_) ended = pipe_;
  }
  // Receivers are told at once that the old link has ended. Told later, they would take it for the
  // end of the new one.
  if (ended) FailPendingRequests(*ended);
  return BeginLink(true);
}

/// With `anew` a new link is begun unless there is a good one; else a link that another thread has
/// begun meanwhile is kept.
bool PelmoConnector::BeginLink(bool anew) {
  {
    std::lock_guard lock(lock_);
    if (stopped_ || !may_announce_) return false;
  }
  std::optional<platform::WindowPeer> client =
      platform::WindowPeer::Find(kWindowClass, kClientTitle);
  if (!client) return false;
  std::shared_ptr<BaseNamedPipe> pipe;
  {
    std::lock_guard starting(start_lock_);
    if (HasLink(anew, client->process())) return true;
    pipe = ReplacePipe(client->process());
  }
  if (!pipe) return false;
  // The client is told on a worker: for that the game's program may have to be read, and the client
  // may take its time to answer.
  PostAsyncTask([this, pipe, client = std::move(*client)]() mutable {
    const WaitsForOthers mark;
    Announce(pipe, std::move(client));
  });
  return true;
}

/// Makes a new pipe in place of an older one, which must be closed first: both have the same name.
/// Null once the connector has stopped.
std::shared_ptr<BaseNamedPipe> PelmoConnector::ReplacePipe(uint32_t client) {
  auto pipe = BaseNamedPipe::Create(WithProcess("PlatformSDKPipe"), true, nullptr, true);
  pipe->BrokenSignal().Connect([this](auto& on, uint32_t error) { OnBroken(on, error); });
  pipe->ConnectedSignal().Connect([this](auto& on, uint32_t result) { OnConnected(on, result); });
  pipe->DataSignal().Connect([this](auto& on, const auto& package) { OnReceived(on, package); });
  std::shared_ptr<BaseNamedPipe> old;
  std::vector<ReplyCallback> lost;
  bool was_up;
  {
    std::lock_guard lock(lock_);
    if (stopped_) return nullptr;
    old = std::exchange(pipe_, pipe);
    client_ = client;
    announced_at_ = 0;
    was_up = std::exchange(is_up_, false);
    client_started_ = false;
    lost = awaiting_.TakeAll();
  }
  if (old) old->Stop();
  LoseLinkLater(was_up, std::move(lost));
  return pipe;
}

/// Tells the client of the game. The pipe waits for the client before the client hears of it.
void PelmoConnector::Announce(const std::shared_ptr<BaseNamedPipe>& pipe,
                              platform::WindowPeer client) {
  uint64_t game_id;
  bool dev_mode;
  {
    std::lock_guard lock(lock_);
    game_id = game_id_;
    dev_mode = dev_mode_;
  }
  const std::optional<std::string> text = MakeAnnouncement(game_id, dev_mode);
  if (!text) {
    std::lock_guard lock(lock_);
    may_announce_ = game_id != game_id_;  // a game that has just been set may be in development
  }
  if (!text || !StartPipe(*pipe)) {
    Async_task_mgr::Instance().PostMainThreadTask([this, pipe] { FailPendingRequests(*pipe); });
    return;
  }
  client.Send({.number = platform::kCopyDataMessage, .data = ByteView(*text)}, kAnnouncementMayTake,
              LibraryStop());
  ORVA_LOG(kTrace, "[PelmoConnector]ConnectToPelmo send request");
}

/// False when the pipe can't be started, or when a newer one has taken its place.
bool PelmoConnector::StartPipe(BaseNamedPipe& pipe) {
  std::lock_guard starting(start_lock_);
  {
    std::lock_guard lock(lock_);
    if (&pipe != pipe_.get()) return false;
    announced_at_ = platform::TickCount();
  }
  return pipe.Start(kClientMayTake);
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
  {
    std::lock_guard lock(lock_);
    is_up_ = true;
  }
  // Receivers come first, so that what they send now goes out before the messages that have waited.
  receivers_.Tell([](PelmoReceiver& receiver) { receiver.OnConnected(); });
  SendWaiting(pipe);
}

void PelmoConnector::SendWaiting(BaseNamedPipe& pipe) {
  std::vector<Request> refused;
  {
    std::lock_guard lock(lock_);
    if (&pipe != pipe_.get()) return;  // the messages wait for the newer pipe
    for (Request& request : std::exchange(waiting_, {})) {
      if (!SendOver(pipe, request)) refused.push_back(std::move(request));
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
  bool client_started;
  {
    std::lock_guard lock(lock_);
    client_started = client_started_;
  }
  // A restarted client may have said that it runs before the end of the earlier one was noticed.
  if (FailPendingRequests(pipe) && client_started) BeginLink(false);
}

/// Gives up the pipe and fails its requests. The pipe is removed first, so that a message which a
/// callback sends begins a new link.
bool PelmoConnector::FailPendingRequests(const BaseNamedPipe& pipe) {
  std::shared_ptr<BaseNamedPipe> broken;
  std::vector<ReplyCallback> lost;
  {
    std::lock_guard lock(lock_);
    if (&pipe != pipe_.get()) return false;
    broken = std::exchange(pipe_, nullptr);
    is_up_ = false;
    lost = TakeAllCallbacks();
  }
  broken->Stop();
  LoseLink(true, lost);
  return true;
}

/// Takes the callbacks of all messages that wait for the link or for their answer. Called under the
/// lock.
std::vector<PelmoConnector::ReplyCallback> PelmoConnector::TakeAllCallbacks() {
  std::vector<ReplyCallback> callbacks;
  for (Request& request : std::exchange(waiting_, {})) {
    if (request.callback) callbacks.push_back(std::move(request.callback));
  }
  std::ranges::move(awaiting_.TakeAll(), std::back_inserter(callbacks));
  return callbacks;
}

void PelmoConnector::LoseLink(bool tell_receivers, const std::vector<ReplyCallback>& callbacks) {
  if (tell_receivers) {
    receivers_.Tell([](PelmoReceiver& receiver) { receiver.OnDisconnected(); });
  }
  for (const ReplyCallback& callback : callbacks) callback(kConnectorLinkLost, nullptr);
}

/// Tells receivers and callbacks on the host's thread that there is no link.
void PelmoConnector::LoseLinkLater(bool tell_receivers, std::vector<ReplyCallback> callbacks) {
  if (!tell_receivers && callbacks.empty()) return;
  Async_task_mgr::Instance().PostMainThreadTask(
      [=, this, callbacks = std::move(callbacks)] { LoseLink(tell_receivers, callbacks); });
}

void PelmoConnector::OnWndMsg(const platform::WindowMessage& message) {
  if (message.number != kClientStartedMessage) return;
  ORVA_LOG(kTrace, "[PelmoConnector]receive pelmo launched notify");
  {
    std::lock_guard lock(lock_);
    // A link that is still up may be that to an earlier client, whose end comes to light later.
    client_started_ = pipe_ && pipe_->IsConnected();
  }
  if (!ConnectToPelmo()) {
    ORVA_LOG(kError, "[PelmoConnector]try connect to pelmo failed when pelmo launched");
  }
}

void PelmoConnector::Stop() {
  std::shared_ptr<BaseNamedPipe> pipe;
  {
    std::scoped_lock lock(start_lock_, lock_);
    stopped_ = true;
    pipe.swap(pipe_);  // from here on the pipe's signals are ignored
  }
  if (pipe) pipe->Stop();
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
  while (!pipe_) {  // or another thread is just replacing it
    lock.unlock();
    if (!BeginLink(false)) return kConnectorNoLink;
    lock.lock();
  }
  message.seq_id = next_seq_id_++;
  Request request{message.cmd, message.seq_id, message.ToText(), std::move(callback)};
  // Messages that have waited for the link go out first. But on the host's thread a receiver may
  // just be hearing that the link is up, and its messages go out before them.
  const bool others_wait = !waiting_.empty() && platform::CurrentThreadId() != host_thread_;
  if (!is_up_ || others_wait) {
    waiting_.push_back(std::move(request));
    return kConnectorOk;
  }
  if (SendOver(*pipe_, request)) return kConnectorOk;
  return ORVA_FAIL(kConnectorSendFailed, "[PelmoConnector][SendData]pipe {} send cmd {} failed",
                   pipe_->GetName(), message.cmd);
}

bool PelmoConnector::SendOver(BaseNamedPipe& pipe, Request& request) {
  if (request.callback) awaiting_.Add(request.seq_id, request.callback);
  if (pipe.SendData(std::move(request.text))) return true;
  awaiting_.Take(request.seq_id);
  return false;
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
    // No other answer will come for this request: so its callback hears that this one can't be
    // read.
    uint64_t request = 0;
    if (!GetJsonUInt64(json, "seq_id", false, &request)) return;
    if (const auto callback = awaiting_.Take(static_cast<uint32_t>(request))) {
      (*callback)(kConnectorLinkLost, nullptr);
    }
    return;
  }
  if (message->seq_id == 0) {
    receivers_.Tell([&](PelmoReceiver& receiver) { receiver.OnServerPush(message); });
  } else if (auto callback = awaiting_.Take(message->seq_id)) {
    (*callback)(kConnectorOk, message);
  }
}

}  // namespace pelmo
