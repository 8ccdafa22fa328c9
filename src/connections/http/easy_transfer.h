// What running one transfer and several at once have in common.
#pragma once

#include <curl/curl.h>

#include <memory>
#include <stop_token>

#include "http/transfer.h"

namespace pelmo {

/// A transfer as libcurl holds it. The request must stay as long.
class EasyTransfer {
 public:
  explicit EasyTransfer(const TransferRequest& request);
  ~EasyTransfer();  // breaks it off

  CURL* easy() const;
  bool has_begun() const { return connections_ != nullptr; }
  bool Begin(CURLM* connections);
  /// Its outcome, after libcurl's result.
  TransferResult End(int code);

 private:
  struct State;
  const std::unique_ptr<State> state_;
  const bool is_set_up_;
  CURLM* connections_ = nullptr;
};

struct EndedEasy {
  CURL* easy = nullptr;  // null when none has ended
  int code = CURLE_ABORTED_BY_CALLBACK;
};

/// Runs what has begun over these connections until one transfer ends, or until `stop`.
EndedEasy RunUntilOneEnds(CURLM* connections, std::stop_token stop);

/// For `IsTransferring`.
struct CountTransfer {
  CountTransfer();
  ~CountTransfer();
};

}  // namespace pelmo
