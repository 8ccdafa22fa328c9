/*
 * Drives several libcurl transfers over one shared set of connections. Start registers a transfer
 * and begins it; Next does the waiting and hands back one ended transfer per call, with the
 * caller's id. The connections come from the current pool at construction and return to it at
 * destruction, provided that no ended transfer failed and no stop was requested.
 */
#include "http/parallel_transfers.h"

#include <curl/curl.h>

#include <algorithm>
#include <utility>
#include <vector>

#include "http/connection_pool.h"
#include "http/easy_transfer.h"
#include "platform/thread.h"

namespace pelmo {

class ParallelTransfers::State {
 public:
  explicit State(std::stop_token stop) : stop_(std::move(stop)) {}
  ~State() {
    platform::BlockPipeSignal block;
    // Goes before Keep, because the transfers were begun on the connections that now move to the
    // pool.
    running_.clear();
    if (is_sound_ && !stop_.stop_requested()) pool_->Keep(std::move(connections_));
  }

  void Start(size_t id, const TransferRequest& request) {
    running_.push_back(std::make_unique<Running>(id, request));
    running_.back()->transfer.Begin(connections_.get());
  }

  std::optional<Ended> Next() {
    platform::BlockPipeSignal block;
    if (running_.empty()) return std::nullopt;
    EndedEasy ended{.code = CURLE_FAILED_INIT};
    // A transfer that could not begin is reported at once with CURLE_FAILED_INIT, without waiting
    // for the others.
    auto one = std::ranges::find(running_, false, &Running::has_begun);
    if (one == running_.end()) {
      ended = RunUntilOneEnds(connections_.get(), stop_);
      if (ended.easy == nullptr && stop_.stop_requested()) return std::nullopt;
      one = std::ranges::find(running_, ended.easy, &Running::easy);
    }
    if (one == running_.end()) one = running_.begin();  // libcurl itself has failed
    return Take(one, ended.code);
  }

 private:
  struct Running {
    CURL* easy() const { return transfer.easy(); }
    bool has_begun() const { return transfer.has_begun(); }

    const size_t id;
    // A copy, declared before `transfer` because members are initialised in this order.
    const TransferRequest request;
    EasyTransfer transfer{request};
  };
  using AllRunning = std::vector<std::unique_ptr<Running>>;

  Ended Take(AllRunning::iterator place, int code) {
    // Moved out first, so that erasing the place does not destroy the transfer before End.
    const std::unique_ptr<Running> one = std::move(*place);
    running_.erase(place);
    // One failure is enough: a later success does not set this back to true.
    is_sound_ = is_sound_ && code == CURLE_OK;
    return {one->id, one->transfer.End(code)};
  }

  const CountTransfer count_;
  const std::stop_token stop_;
  const std::shared_ptr<ConnectionPool> pool_ = ConnectionPool::Current();
  Connections connections_ = pool_->Take();
  AllRunning running_;
  bool is_sound_ = true;
};

ParallelTransfers::ParallelTransfers(std::stop_token stop)
    : state_(std::make_unique<State>(std::move(stop))) {}
ParallelTransfers::~ParallelTransfers() = default;
void ParallelTransfers::Start(size_t id, const TransferRequest& request) {
  state_->Start(id, request);
}
std::optional<ParallelTransfers::Ended> ParallelTransfers::Next() { return state_->Next(); }

}  // namespace pelmo
