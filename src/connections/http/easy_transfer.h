// The parts that single transfers (transfer_run.cpp) and several at once (parallel_transfers.h)
// share.
#pragma once

#include <curl/curl.h>

#include <memory>
#include <stop_token>

#include "http/transfer.h"

namespace pelmo {

/// A transfer as libcurl holds it. The request must outlive this object.
class EasyTransfer {
 public:
  explicit EasyTransfer(const TransferRequest& request);
  ~EasyTransfer();  // breaks off the transfer if it is still under way

  CURL* easy() const;
  bool has_begun() const { return connections_ != nullptr; }
  bool Begin(CURLM* connections);
  /// Ends the transfer. `code` is libcurl's result for it.
  TransferResult End(int code);

 private:
  struct State;
  const std::unique_ptr<State> state_;
  const bool is_set_up_;
  CURLM* connections_ = nullptr;
};

struct EndedEasy {
  CURL* easy = nullptr;  // null when the stop came before a transfer ended
  int code = CURLE_ABORTED_BY_CALLBACK;
};

/// Runs the transfers that have been added to `connections` until one of them ends, or until
/// `stop`.
EndedEasy RunUntilOneEnds(CURLM* connections, std::stop_token stop);

/// Counts a transfer for `IsTransferring` as long as this object exists.
struct CountTransfer {
  CountTransfer();
  ~CountTransfer();
};

}  // namespace pelmo
