// The one link to the running platform client.
//
// The connector finds the client's window, announces the game there, and serves the pipe to which
// the client then connects. The link is made when the first message is sent, and when the client
// starts. Receivers and callbacks are called on the host's thread, with no lock held.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "base/listeners.h"
#include "base/pending_calls.h"
#include "link/base_named_pipe.h"
#include "link/platform_protocol.h"
#include "platform/window.h"
#include "tasks/wnd_msg_receiver.h"

namespace pelmo {

enum PelmoConnectorResult {
  kConnectorOk = 0,
  kConnectorNoLink = 1,      // the client does not run, or does not take the game
  kConnectorSendFailed = 2,  // the message is too large
  kConnectorLinkLost = 3,    // the link broke, or did not come up
};

using PelmoMessage = std::shared_ptr<PlatformSDKProtocol>;

/// Is told when the link comes up or ends, and gets what the client sends on its own.
class PelmoReceiver {
 public:
  virtual void OnConnected() = 0;
  /// What the client sends on its own.
  virtual void OnServerPush(const PelmoMessage& message) = 0;
  /// The link broke, or did not come up.
  virtual void OnDisconnected() = 0;

 protected:
  ~PelmoReceiver() = default;
};

class PelmoConnector final : public WndMsgReceiver {
 public:
  /// Called once for each request: with the answer for `kConnectorOk`, else with null.
  using ReplyCallback = std::function<void(PelmoConnectorResult, const PelmoMessage& answer)>;

  static PelmoConnector& Instance();

  /// Called at each start of the library: makes the window that the client looks for, on the host's
  /// thread, which may be another one than at the last start. Only the first game counts.
  void SetGame(uint64_t game_id, bool dev_mode);
  /// Receivers are called in the order in which they were added, as long as they exist.
  void AddReceiver(const std::shared_ptr<PelmoReceiver>& receiver) { receivers_.Add(receiver); }

  /// Begins a link, also in place of one that has been coming up for a while. True when there is a
  /// link already, or when a client runs: it is told of the game, and receivers hear whether the
  /// link came up. Called on the host's thread, this first tells them of the end of an earlier
  /// link, if they don't know yet.
  bool ConnectToPelmo();
  bool IsConnected() const;

  /// Sends a message, and gives it its `seq_id`. Without a link, the message waits until there is
  /// one. When no link can be made, the callback is called before this returns.
  void SendData(PlatformSDKProtocol& message, ReplyCallback callback);
  PelmoConnectorResult SendDataNoReply(PlatformSDKProtocol& message);

  /// Ends the link for good. No receiver and no callback is called any more.
  void Stop();

 private:
  struct Request {
    uint32_t cmd = 0;
    uint64_t seq_id = 0;
    std::string text;
    ReplyCallback callback;
  };

  PelmoConnector() = default;
  void OnWndMsg(const platform::WindowMessage& message) override;

  void OnConnected(BaseNamedPipe& pipe, uint32_t result);
  void OnBroken(BaseNamedPipe& pipe, uint32_t error);
  void OnReceived(BaseNamedPipe& pipe, const std::string& package);

  bool HasLink(bool anew, uint32_t client) const;
  bool BeginLink(bool anew);
  std::shared_ptr<BaseNamedPipe> ReplacePipe(uint32_t client);
  void Announce(const std::shared_ptr<BaseNamedPipe>& pipe, platform::WindowPeer client);
  bool StartPipe(BaseNamedPipe& pipe);
  PelmoConnectorResult Send(PlatformSDKProtocol& message, ReplyCallback callback);
  bool SendOver(BaseNamedPipe& pipe, Request& request);
  void SendWaiting(BaseNamedPipe& pipe);

  bool IsCurrent(const BaseNamedPipe& pipe) const;
  bool FailPendingRequests(const BaseNamedPipe& pipe);
  std::vector<ReplyCallback> TakeAllCallbacks();
  void LoseLink(bool tell_receivers, const std::vector<ReplyCallback>& callbacks);
  void LoseLinkLater(bool tell_receivers, std::vector<ReplyCallback> callbacks);

  std::atomic<uint32_t> host_thread_ = 0;
  std::mutex start_lock_;    // lets one thread at a time begin a link; taken before `lock_`
  mutable std::mutex lock_;  // never held while a receiver or a callback is called
  uint64_t game_id_ = 0;
  bool dev_mode_ = false;
  bool stopped_ = false;
  bool may_announce_ = false;  // true with a game, until its program turns out to be unsigned
  std::shared_ptr<BaseNamedPipe> pipe_;
  uint32_t client_ = 0;           // the process of the client for which this pipe was made
  uint64_t announced_at_ = 0;     // when this client was told of the pipe; 0 until then
  bool is_up_ = false;            // what receivers have been told last
  bool client_started_ = false;   // a client has said so while this pipe was connected
  std::vector<Request> waiting_;  // to be sent when the link is up
  uint64_t next_seq_id_ = 1;

  PendingCalls<ReplyCallback> awaiting_;  // answers
  Listeners<PelmoReceiver> receivers_;
};

}  // namespace pelmo
