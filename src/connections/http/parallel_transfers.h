// Several transfers at once, on one thread.
#pragma once

#include <cstddef>
#include <memory>
#include <optional>
#include <stop_token>

#include "http/transfer.h"
#include "tasks/stop.h"

namespace pelmo {

class ParallelTransfers {
 public:
  struct Ended {
    size_t id;
    TransferResult result;
  };

  explicit ParallelTransfers(std::stop_token stop = LibraryStop());
  ~ParallelTransfers();  // breaks off what is still under way

  /// Begins a transfer. The caller chooses `id`, which no other transfer under way may have.
  void Start(size_t id, const TransferRequest& request);
  /// Waits until one of the transfers ends. Nothing when the stop comes first, or when no transfer
  /// is under way.
  std::optional<Ended> Next();

 private:
  class State;
  const std::unique_ptr<State> state_;
};

}  // namespace pelmo
