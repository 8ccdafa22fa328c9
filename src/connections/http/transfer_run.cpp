// Runs single transfers, over kept connections where there are some.

#include <algorithm>
#include <atomic>
#include <memory>
#include <optional>
#include <thread>
#include <utility>

#include "http/connection_pool.h"
#include "http/curl_library.h"
#include "http/easy_transfer.h"
#include "http/transfer.h"
#include "platform/thread.h"
#include "tasks/task.h"

namespace pelmo {
namespace {

// Raised and lowered by CountTransfer objects, so an early return gives its count back too.
// EndTransfers reads it from another thread.
std::atomic<int> transfers = 0;  // under way

TransferResult TransferOver(CURLM* connections, const TransferRequest& request,
                            std::stop_token stop) {
  EasyTransfer transfer(request);
  if (!transfer.Begin(connections)) return transfer.End(CURLE_FAILED_INIT);
  return transfer.End(RunUntilOneEnds(connections, stop).code);
}

/// Whether the server had closed a kept connection before the request reached it. libcurl itself
/// repeats most of these requests; the others are recognised here.
bool WasClosedMeanwhile(const TransferResult& result) {
  constexpr int kRequestTimeout = 408;  // some servers send this status before they close
  if (!result.kept_connection) return false;
  // Once a header line has come, only the status decides: a 200 that broke off later isn't
  // repeated, because the server has already acted on the request. Without a header line,
  // libcurl's code decides.
  if (!result.header_lines.empty()) return result.status == kRequestTimeout;
  return result.code == CURLE_SEND_ERROR || result.code == CURLE_RECV_ERROR ||
         result.code == CURLE_GOT_NOTHING;
}

/// The same request with the time limit reduced by the time that has been spent.
TransferRequest Again(TransferRequest request, std::chrono::microseconds spent) {
  constexpr std::chrono::milliseconds kNoLimit{0}, kShortest{1};
  if (request.total_limit != kNoLimit) {
    // With a limit of 30000 ms and 1500.4 ms spent, 28499 ms are left. The result never falls
    // below 1 ms, because 0 would mean no limit at all.
    const auto left = std::chrono::floor<std::chrono::milliseconds>(request.total_limit - spent);
    request.total_limit = std::max(left, kShortest);
  }
  return request;
}

}  // namespace

CountTransfer::CountTransfer() { ++transfers; }
CountTransfer::~CountTransfer() { --transfers; }
bool IsTransferring() { return transfers != 0; }

void EndTransfers() {
  constexpr std::chrono::seconds kLongest{1};
  RequestLibraryStop();
  const auto end = std::chrono::steady_clock::now() + kLongest;
  while (IsTransferring() && std::chrono::steady_clock::now() < end) {
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
}

EndedEasy RunUntilOneEnds(CURLM* connections, std::stop_token stop) {
  constexpr std::chrono::milliseconds kPatience{50}, kLongestPoll{60'000};
  // Without this wake-up a stop could stay unnoticed for a whole poll of up to a minute. The
  // callback's destructor waits for a running call, so `connections` isn't touched after the
  // return.
  std::stop_callback wake(stop, [&] { curl_multi_wakeup(connections); });
  const auto start = std::chrono::steady_clock::now();
  std::optional<WaitsForOthers> waits;  // set when the server doesn't answer at once

  while (!stop.stop_requested()) {
    int running = 0, left = 0;
    CURLMcode state = curl_multi_perform(connections, &running);
    // Messages are read before `running` is looked at: the transfer's end brings it down to 0, and
    // the check below would take that for a failure.
    while (const CURLMsg* message = curl_multi_info_read(connections, &left)) {
      if (message->msg == CURLMSG_DONE) return {message->easy_handle, message->data.result};
    }
    if (state == CURLM_OK && running != 0) {
      // Polls are short during the first 50 ms, so that a slow server is noticed in time. After
      // that `waits` is held until the function returns, and a poll may last a minute.
      if (!waits && std::chrono::steady_clock::now() - start >= kPatience) waits.emplace();
      const auto limit = waits ? kLongestPoll : kPatience;
      state = curl_multi_poll(connections, nullptr, 0, static_cast<int>(limit.count()), nullptr);
    }
    if (state != CURLM_OK || running == 0) return {.code = CURLE_FAILED_INIT};
  }
  return {};
}

TransferResult Transfer(const TransferRequest& request, std::stop_token stop) {
  // Counted before the stop is checked. EndTransfers signals first and counts afterwards, so it
  // waits for a transfer that has just passed the check.
  CountTransfer count;
  platform::BlockPipeSignal block;
  if (stop.stop_requested()) return {.code = CURLE_ABORTED_BY_CALLBACK};

  const std::shared_ptr<ConnectionPool> pool = ConnectionPool::Current();
  Connections connections = request.send_once ? Connections(curl_multi_init()) : pool->Take();
  TransferResult result = TransferOver(connections.get(), request, stop);
  if (WasClosedMeanwhile(result)) {
    // A fresh handle holds no kept connection, so the repeated request can't fail for the same
    // reason, and one repetition is enough.
    connections.reset(curl_multi_init());
    const int requests = result.requests;
    result = TransferOver(connections.get(), Again(request, result.total_time), stop);
    // Only the number of requests is carried over: 1 before and 2 in the repetition give 3. The
    // times are those of the repetition.
    result.requests += requests;
  }
  const bool is_open = result.code == CURLE_OK && !request.send_once;
  if (is_open && !stop.stop_requested()) pool->Keep(std::move(connections));
  return result;
}

}  // namespace pelmo
