// Serves downloads to other processes: to games and dedicated servers, each over its pipe.
// Components of this library make the same requests when there is no pipe.
#pragma once

#include <cstdint>
#include <map>
#include <memory>

#include "base/guarded.h"
#include "base/listeners.h"
#include "link/named_pipe_mgr.h"
#include "orva/download.h"

namespace pelmo {

class DownloadPipeProxy final : public IDownload_mgr_event {
 public:
  static DownloadPipeProxy& Instance();

  /// Called on the host's thread. The answer, and later events of the task, go to the same pipe.
  void OnReceiveGamePackage(uint32_t pipe_id, const GameMessage& package);
  /// Must be called when a pipe has ended. Its downloads are cancelled.
  void OnPipeEnded(uint32_t pipe_id);

  /// False for what is no such request. The listener is answered before this returns, and from then
  /// on hears of all downloads, on the host's thread.
  bool OnReceiveGamePackage(const GameMessage& package, std::weak_ptr<INamedPipeListener> asker);

 private:
  DownloadPipeProxy() = default;

  /// Answers the task, which is paused; `kNoDownloadTask` when there is none.
  uint32_t StartDownload(const GameMessage& package, bool use_game_id, GameMessage* answer);
  void CancelDownload(const GameMessage& package, bool may_cancel, GameMessage* answer);

  void OnDownloadProgress(uint32_t task_id, OrvaGameID game_id, uint64_t downloaded_bytes,
                          uint64_t total_bytes, uint32_t speed) override;
  void OnDownloadResult(uint32_t task_id, OrvaGameID game_id, const OrvaBaseString& url,
                        const OrvaBaseString& local_path, uint32_t result, bool is_canceled,
                        uint64_t downloaded_bytes, uint64_t total_bytes) override;
  void Send(uint32_t task_id, OrvaGameID game_id, const GameMessage& notice);

  Guarded<std::map<uint32_t, uint32_t>> pipes_;  // by task
  Listeners<INamedPipeListener> listeners_;
};

}  // namespace pelmo
