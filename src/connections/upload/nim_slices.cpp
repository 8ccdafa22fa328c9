/*
 * Posts the missing slices as forms, keeping up to two transfers under way. `SendAll` fills the
 * free places, waits for one transfer to end and hands its result to `TakeOutcome`, which frees
 * the place, starts the same slice again or ends the whole upload. The transfers share one input
 * stream and read their bodies from it piece by piece, so each read has to seek first.
 */
#include "upload/nim_slices.h"

#include <curl/curl.h>
#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <memory>
#include <optional>
#include <span>

#include "base/log.h"
#include "base/redact_reply.h"
#include "http/parallel_transfers.h"
#include "http/transfer_settings.h"
#include "upload/nim_form.h"
#include "upload/nim_store.h"

namespace pelmo {
namespace {

/// The transfer of one slice. Its bytes are read from the file while they are being sent.
class SliceTransfer final : public BodySource {
 public:
  SliceTransfer(std::istream& stream, const NimSlice& slice, const NimSliceProgress& progress)
      : slice_(slice),
        stream_(stream),
        begin_(FormFields({{"op", "upload_slice_data"},
                           {"offset", std::to_string(slice.offset)},
                           {"session", progress.session},
                           {"sha", progress.sha}}) +
               FormFile()) {}

  uint64_t size() const override { return begin_.size() + slice_.size + end_.size(); }

  // Fills `place` across the borders of the three parts, so one call may take the end of the
  // form's beginning and the first bytes of the slice. If a part yields nothing before the body's
  // end, the file has become shorter or unreadable; then the answer is 0, even when some bytes
  // were already filled in.
  size_t Read(uint64_t offset, std::span<char> place) override {
    size_t filled = 0;
    while (filled < place.size() && offset + filled < size()) {
      const size_t count = ReadPart(offset + filled, place.subspan(filled));
      if (count == 0) return 0;
      filled += count;
    }
    return filled;
  }

  const NimSlice& slice() const { return slice_; }

  int failed_tries = 0;
  bool system_proxy = false;

 private:
  /// The body consists of the beginning of a form, the slice's content, and the end of the form.
  /// Reads from the part that holds `offset`.
  size_t ReadPart(uint64_t offset, std::span<char> place) {
    // With a beginning of 400 bytes and a slice of 1048576, body offset 400 is the slice's first
    // byte, and 1048976 is the first byte of the form's end.
    if (offset < begin_.size()) return begin_.copy(place.data(), place.size(), offset);
    offset -= begin_.size();
    if (offset >= slice_.size) return end_.copy(place.data(), place.size(), offset - slice_.size);
    // Stops at the slice's last byte, since the file goes on with the next slice; `Read` calls
    // again for the form's end.
    const uint64_t count = std::min<uint64_t>(place.size(), slice_.size - offset);
    // A read that hit the end of the file leaves the stream failed, and then the seek would fail
    // too.
    stream_.clear();
    stream_.seekg(static_cast<std::streamoff>(slice_.offset + offset));
    stream_.read(place.data(), static_cast<std::streamsize>(count));
    return static_cast<size_t>(stream_.gcount());
  }

  const NimSlice slice_;
  std::istream& stream_;
  const std::string begin_;
  const std::string end_ = FormEnd();
};

class SliceSender {
 public:
  SliceSender(const NimRun& run, std::istream& stream, const NimFileState& file,
              NimSliceProgress* progress)
      : run_(run), stream_(stream), file_(file), progress_(*progress) {}

  // Answers true once no place is taken and no slice is left, which is at once when the store
  // lacks nothing. The first slice that fails for good ends everything.
  bool SendAll() {
    auto next = progress_.slices.begin();
    for (;;) {
      for (size_t place = 0; place < transfers_.size(); ++place) {
        // A taken place has a transfer under way, perhaps one that `TakeOutcome` has just started
        // again.
        if (transfers_[place] || next == progress_.slices.end()) continue;
        transfers_[place].emplace(stream_, *next++, progress_);
        if (!Start(place)) return false;
      }
      if (std::ranges::none_of(transfers_, &Transfer::has_value)) return true;
      const auto ended = under_way_.Next();
      // Checked before the outcome, so that a transfer broken off by the stop is not taken for a
      // failed try and repeated.
      if (run_.IsCanceled("[SendFileSlice]canceled")) return false;
      if (!ended || !TakeOutcome(ended->id, ended->result)) return false;
    }
  }

 private:
  using Transfer = std::optional<SliceTransfer>;

  bool Start(size_t place) {
    constexpr int kTriesWithoutProxy = 3;
    // Checked before each try, also a repeated one: the store was told the digests of the old
    // content, and bytes of a changed file would not match them.
    if (!file_.IsUnchanged()) {
      return run_.Fail(NimError::kReadFailed, "[SendFileSlice]the file has changed");
    }
    SliceTransfer& transfer = *transfers_[place];
    const std::string& url = run_.request.url;
    // The first three tries go the way remembered for this URL; the fourth, with `failed_tries` at
    // 3, goes through the system proxy in any case.
    transfer.system_proxy = transfer.failed_tries >= kTriesWithoutProxy || IsNeedProxy(url);
    TransferRequest request{.url = url, .post = true, .source = &transfer};
    // An empty "Expect:" makes libcurl leave that header out, so a post doesn't wait for a "100
    // Continue".
    request.headers = {FormContentType(), "Expect:"};
    request.follow_redirects = false;
    request.system_proxy = transfer.system_proxy;
    request.connect_limit = run_.patience.slice;
    request.total_limit = {};
    request.idle_limit = run_.patience.slice;
    // The place serves as the id, by which `SendAll` finds the transfer when it ends.
    under_way_.Start(place, request);
    return true;
  }

  /// False when the slice has failed for good.
  bool TakeOutcome(size_t place, const TransferResult& result) {
    constexpr int kTries = 4;
    SliceTransfer& transfer = *transfers_[place];
    if (CheckNimRspJson(result)) {
      // Remembers the way that worked, so later requests to this URL begin with it.
      SetNeedProxy(run_.request.url, transfer.system_proxy);
      // Must come before the reset, which destroys the object that `transfer` refers to.
      progress_.stored += transfer.slice().size;
      transfers_[place].reset();
      NotifyProgress();
      return true;
    }
    ORVA_LOG(kError, "[NimUploader][PerformMutilCurl]offset {}, CURLcode={}, http_code {}",
             transfer.slice().offset, result.code, result.status);
    // Failures 1 to 3 start the slice again in the same place; the fourth falls through and leaves
    // its reply in the failure.
    if (++transfer.failed_tries < kTries) return Start(place);
    run_.failure.last_reply = RedactReply(result.body, progress_.session);
    run_.failure.last_url = run_.request.url;
    return Fail(result.code);
  }

  bool Fail(int curl_code) const {
    switch (curl_code) {
      // The transfer itself went well here, but `CheckNimRspJson` didn't accept the reply.
      case CURLE_OK:
        return run_.Fail(NimError::kStatus, "[PerformMutilCurl]nim return upload failed");
      case CURLE_ABORTED_BY_CALLBACK:
        return run_.Fail(NimError::kReadFailed, "[SendFileSlice]read file data failed");
      case CURLE_FAILED_INIT:
        return run_.Fail(NimError::kNoTransfer, "[SendFileSlice]get curl handle failed");
      default:
        return run_.Fail(
            curl_code == CURLE_OPERATION_TIMEDOUT ? NimError::kTimeout : NimError::kRequestFailed,
            fmt::format("[PerformMutilCurl]curl error code {}", curl_code));
    }
  }

  bool CheckNimRspJson(const TransferResult& result) const {
    if (result.code != CURLE_OK) return false;
    const std::optional<NimReply> reply = ParseNimReply(result.body, progress_.session);
    return reply && (reply->code == kNimSuccess || reply->code == kNimUnfinished);
  }

  void NotifyProgress() const {
    // The listener is held only for the call; when its owner has let it go, the upload goes on
    // without reports.
    if (const std::shared_ptr<NimListener> listener = run_.listener.lock()) {
      listener->OnProgress(progress_.total, progress_.stored, run_.request.context);
    }
  }

  const NimRun& run_;
  std::istream& stream_;
  const NimFileState& file_;
  NimSliceProgress& progress_;
  std::array<Transfer, 2> transfers_;
  ParallelTransfers under_way_{run_.stop};  // destroyed before the slices it reads
};

}  // namespace

bool SendFileSlice(const NimRun& run, std::istream& stream, const NimFileState& file,
                   NimSliceProgress* progress) {
  ORVA_LOG(kTrace, "[NimUploader][UploadFile]SendFileSlice");
  return SliceSender(run, stream, file, progress).SendAll();
}

}  // namespace pelmo
