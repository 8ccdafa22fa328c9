// One running download: its requests, one after the other, and its file.
#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "allowance.h"
#include "curl.h"
#include "partial_file.h"
#include "platform/free_with.h"

namespace download {

struct Proxy {
  std::string address;  // empty for none
  std::string login;    // "name:password", each encoded as in an address; empty for none
};

/// Only the engine's thread uses it, except for `Abandon` and `allowance().SetSpeed`.
class Transfer {
 public:
  /// `common` limits all transfers together.
  Transfer(uint32_t task, const std::string& url, const std::string& path, Allowance* common);
  Transfer(const Transfer&) = delete;
  Transfer& operator=(const Transfer&) = delete;

  /// Prepares the next request, which continues at the end of the file.
  void Prepare(const Proxy& proxy);

  struct Outcome {
    bool goes_on = false;  // another request must follow
    uint32_t error = 0;    // the number to report; 0 when the file is complete
  };
  /// Called when a request has ended: decides whether the download is complete, has failed or goes
  /// on.
  Outcome EndRequest(CURLcode code);
  /// Whether it is time to prepare the request that must follow.
  bool IsNextRequestDue() const { return next_request_ && *next_request_ <= Clock::now(); }

  /// May be called on any thread. When it returns, nothing more is written.
  void Abandon();
  bool is_abandoned() const { return is_abandoned_; }

  /// Continues a transfer that a speed limit has paused, if the limit permits it now.
  void EndPause();
  bool is_paused() const { return is_paused_; }
  Allowance& allowance() { return allowance_; }

  /// Calculates the speed from the bytes that have come since the last call.
  void MeasureSpeed(double seconds);
  double speed() const { return speed_; }  // bytes a second

  CURL* easy() const { return easy_.get(); }
  uint32_t task() const { return task_; }
  uint64_t size() const { return size_; }  // so far
  uint64_t total();                        // 0 until the server has told it

 private:
  using Clock = std::chrono::steady_clock;
  using Easy = std::unique_ptr<CURL, pelmo::FreeWith<curl_easy_cleanup>>;
  using List = std::unique_ptr<curl_slist, pelmo::FreeWith<curl_slist_free_all>>;

  static size_t OnBody(char* data, size_t, size_t size, void* transfer);
  static size_t OnHeader(char* data, size_t, size_t size, void* transfer);

  void SetOptions(const std::string& url);
  Outcome GoOnAfter(std::chrono::milliseconds pause);
  bool MayGoOn() { return allowance_.HasLeft() && common_allowance_->HasLeft(); }
  bool Save(std::string_view bytes);
  bool HasFile();
  bool OpenFile();
  bool FinishFile();
  bool Check(bool file_operation);
  bool IsRestRefused() const;
  long status() const;

  const uint32_t task_;
  const Easy easy_;
  List headers_;
  Allowance allowance_;
  Allowance* const common_allowance_;
  bool is_paused_ = false;
  uint64_t begin_ = 0;  // where in the file the request's bytes begin
  std::string tag_;     // tag of the part that the request continues
  uint64_t size_ = 0;
  uint64_t total_ = 0;     // stays known while the server is asked again
  uint64_t furthest_ = 0;  // the most bytes that the file had after an earlier request
  int failures_ = 0;       // since the file has last grown
  std::optional<Clock::time_point> next_request_;  // set between two requests
  uint64_t measured_size_ = 0;
  double speed_ = 0;
  bool has_whole_header_ = false;
  std::string server_tag_, content_range_;  // from the last header; empty when it has none
  uint32_t file_error_ = 0;

  std::mutex lock_;  // guards the members below; never held while the file is synced
  std::atomic<bool> is_abandoned_ = false;
  PartialFile file_;
};

}  // namespace download
