// The one link to the running platform client.
//
// The connector finds the client's window, announces the game there, and serves the pipe to which
// the client then connects. The link comes up by itself when somebody sends, and when the client
// starts. Everything that it tells arrives on the host's thread, with no lock held.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "link/base_named_pipe.h"
#include "link/platform_protocol.h"
#include "tasks/wnd_msg_receiver.h"

namespace pelmo {

enum PelmoConnectorResult {
  kConnectorOk = 0,
  kConnectorNoLink = 1,      // the client does not run, or does not take the game
  kConnectorSendFailed = 2,  // the message is too large
  kConnectorLinkLost = 3,    // the link broke, or did not come up
};

using PelmoMessage = std::shared_ptr<PlatformSDKProtocol>;

/// Listens to the link.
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

  /// The first call, on the host's thread, makes the window that the client looks for.
  static PelmoConnector& Instance();

  /// Only the first game counts.
  void SetGame(uint64_t game_id, bool dev_mode);
  /// Receivers are told in the order in which they were added, while they exist.
  void AddReceiver(std::weak_ptr<PelmoReceiver> receiver);

  /// Begins a link, also in place of one that is still coming up. True when there is one, or when
  /// the client has been told.
  bool ConnectToPelmo();
  bool IsConnected() const;

  /// Gives the message its `seq_id`. Without a link the message waits for it; when none can be had
  /// the callback is called before this returns.
  void SendData(PlatformSDKProtocol& message, ReplyCallback callback);
  PelmoConnectorResult SendDataNoReply(PlatformSDKProtocol& message);

  /// Ends the link for good. Nobody is called any more.
  void Stop();

 private:
  struct Request {
    uint32_t cmd = 0;
    uint64_t seq_id = 0;
    std::string text;
    ReplyCallback callback;
  };
  using Requests = std::vector<Request>;

  PelmoConnector();
  void OnWndMsg(const platform::WindowMessage& message) override;

  void OnConnected(BaseNamedPipe& pipe, uint32_t result);
  void OnBroken(BaseNamedPipe& pipe, uint32_t error);
  void OnReceived(BaseNamedPipe& pipe, const std::string& package);

  bool HasPipe(bool connected) const;
  bool BeginLink(bool anew);
  bool StartPipe();
  void SendWaiting(BaseNamedPipe& pipe);
  PelmoConnectorResult Send(PlatformSDKProtocol& message, ReplyCallback callback);
  bool IsCurrent(const BaseNamedPipe& pipe) const;
  void FailPendingRequests(const BaseNamedPipe& pipe);
  static void LoseLink(const Requests& requests);
  static void LoseLinkLater(Requests requests);  // on the host's thread
  void ForEachReceiver(const std::function<void(PelmoReceiver&)>& call);

  std::mutex start_lock_;    // one link is begun at a time; taken before the next
  mutable std::mutex lock_;  // never held over a call to somebody else
  uint64_t game_id_ = 0;
  bool dev_mode_ = false;
  bool stopped_ = false;
  std::shared_ptr<BaseNamedPipe> pipe_;
  Requests waiting_;   // for the link
  Requests awaiting_;  // their answers
  std::vector<std::weak_ptr<PelmoReceiver>> receivers_;
  uint64_t next_seq_id_ = 1;
};

}  // namespace pelmo
