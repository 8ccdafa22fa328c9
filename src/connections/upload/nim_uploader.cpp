/*
 * Uploads a file or a text and answers its size, or 0 on failure. `NimUploader::UploadFile` joins
 * the two stop signals, `UploadContent` opens the source as a stream, and `Upload` runs the steps.
 * Small content goes up in one form; larger content is digested, announced, compared with the
 * store's list, sent in slices and finished. Each step relies on the ones before it, and the first
 * that fails ends the upload, leaving its reason in the uploader's `NimFailure`.
 */
#include "upload/nim_uploader.h"

#include <fmt/format.h>

#include <fstream>
#include <sstream>
#include <string_view>
#include <utility>

#include "base/log.h"
#include "base/redact.h"
#include "codec/encoding.h"
#include "codec/json.h"
#include "tasks/stop.h"
#include "upload/nim_run.h"
#include "upload/nim_sha_cache.h"
#include "upload/nim_slices.h"
#include "upload/nim_store.h"

namespace pelmo {
namespace {

// Up to this value a double holds every integer exactly, which matters because offsets travel as
// JSON numbers with a decimal point.
constexpr uint64_t kMaxJsonInteger = (1ULL << 53) - 1;

/// The list of all slices and their digests, in the form in which the store takes it.
std::string PartsText(const NimDigests& digests) {
  std::string parts;
  for (const auto& [offset, slice] : digests.slices) {
    // Doubled braces are literal ones for fmt. A second slice of full size adds
    // ,{"datalen":1048576,"datasha":"...","offset":1048576.0} to the text; the map's order keeps
    // the offsets ascending.
    parts += fmt::format(R"({}{{"datalen":{},"datasha":"{}","offset":{}.0}})",
                         parts.empty() ? "" : ",", slice.size, slice.sha1, offset);
  }
  return "[" + parts + "]";
}

/// Reads one entry of the store's list of the slices that it holds.
NimError ReadListedPart(const Json::Value& part, uint64_t* offset) {
  const Json::Value* size = FindJsonMember(part, "datalen");
  const Json::Value* place = FindJsonMember(part, "offset");
  // Negative offsets are refused here and huge ones below, because converting a double that
  // doesn't fit into `uint64_t` is undefined.
  if (size == nullptr || place == nullptr || !size->isNumeric() || !place->isNumeric() ||
      place->asDouble() < 0) {
    return NimError::kBadSliceList;
  }
  constexpr auto kLargest = static_cast<double>(kMaxJsonInteger);
  if (size->asDouble() > kLargest || place->asDouble() > kLargest) return NimError::kTooLarge;
  *offset = static_cast<uint64_t>(place->asDouble());
  return NimError::kNone;
}

/// The steps of one upload, in their order.
class Upload {
 public:
  Upload(const NimRun& run, std::istream& stream, const NimFileState& file)
      : run_(run), stream_(stream), file_(file), store_(run) {}

  uint64_t UploadFile() {
    if (run_.request.url.empty()) {
      // `Fail` answers false, which becomes the size 0 that stands for failure.
      return run_.Fail(NimError::kNoUrl, "[UploadFile]dst url is empty");
    }
    if (run_.IsCanceled("[UploadFile]canceled before UploadInit")) return 0;
    // A stream that cannot seek gives -1, so the size stays signed until it has been checked.
    const std::streamoff size = stream_.seekg(0, std::ios::end).tellg();
    if (size <= 0) return run_.Fail(NimError::kEmpty, "[UploadFile]file_size return 0");
    size_ = static_cast<uint64_t>(size);
    // Content of 1048575 bytes goes up in one form; 1048576 bytes already make a slice.
    const bool success = size_ < kNimSliceSize ? Step("UploadSmallFile", UploadSmallFile()) &&
                                                     Step("UpdateFileAuth", UpdateFileAuth())
                                               : UploadLargeFile();
    return success ? size_ : 0;
  }

 private:
  bool Step(std::string_view name, bool success) const {
    // Replaces only the message, with the name of the outer step; the code that the step itself
    // has set remains.
    return success || run_.SetError(fmt::format("[UploadFile]{} return false", name));
  }

  bool UploadSmallFile() {
    std::string content(size_, '\0');
    // `UploadFile` left the stream at its end while measuring the size.
    stream_.clear();
    stream_.seekg(0).read(content.data(), static_cast<std::streamsize>(size_));
    // Fewer bytes than measured mean that the source has shrunk or failed since then.
    if (static_cast<uint64_t>(stream_.gcount()) != size_) {
      return run_.Fail(NimError::kReadFailed, "[UploadSmallFile]read file failed");
    }
    const std::string sha = BytesToLowerHexString(Sha1Digest(content));
    return store_.SendForm({{"insertOnly", "0"}, {"op", "upload"}, {"sha", sha}}, content) ||
           run_.SetError("[UploadSmallFile]request failed");
  }

  bool UploadLargeFile() {
    digests_ = GetNimDigests(stream_, file_, run_.stop);
    // Digests are null both after a stop and after a failed read, so the cancel has to be ruled
    // out first for the reason to be right.
    if (run_.IsCanceled("[UploadFile]canceled before UploadInit")) return false;
    if (!digests_) return run_.Fail(NimError::kReadFailed, "[UploadFile]read file failed");

    bool need_upload = true;
    if (!Step("UploadInit", UploadInit(&need_upload))) return false;
    if (!need_upload) return true;

    NimSliceProgress progress{.sha = digests_->whole, .total = size_};
    if (!Step("QueryUploadDataList", QueryUploadDataList(&progress, &need_upload))) return false;
    if (!need_upload) return true;
    return Step("SendFileSlice", SendFileSlice(run_, stream_, file_, &progress)) &&
           Step("FinishUpload", FinishUpload(progress.session)) &&
           Step("UpdateFileAuth", UpdateFileAuth());
  }

  /// `need_upload` turns false when the store holds the content already.
  bool UploadInit(bool* need_upload) {
    ORVA_LOG(kTrace, "[NimUploader][UploadFile]UploadInit");
    // The map is ordered by offset, so its last key is the largest.
    if (digests_->slices.rbegin()->first > kMaxJsonInteger) {
      return run_.Fail(NimError::kTooLarge, "[UploadInit]offset > 2^53");
    }
    std::map<std::string, std::string> fields = {{"filesize", std::to_string(size_)},
                                                 {"op", "upload_slice_init"},
                                                 {"sha", digests_->whole},
                                                 {"slice_size", std::to_string(kNimSliceSize)},
                                                 {"uploadparts", PartsText(*digests_)}};
    std::optional<NimReply> reply = store_.SendForm(fields);
    if (!reply) return run_.SetError("[UploadInit]first request failed");
    if (reply->code == kNimOtherContent || reply->code == kNimSomethingElse) {
      ORVA_LOG(kTrace, "[NimUploader][UploadInit]different file in cloud, replace it");
      // The same form goes out again, now with the field that lets it replace what the store
      // holds.
      fields.emplace("insertOnly", "0");
      reply = store_.SendForm(fields);
      if (!reply) return run_.SetError("[UploadInit]replace request failed");
    }
    // Comes before the look for a session, so an upload that has broken off goes on even if this
    // reply names none; `QueryUploadDataList` asks for it anyway.
    if (reply->code == kNimUnfinished) {
      ORVA_LOG(kTrace, "[NimUploader][UploadInit]havn't finished upload");
    } else if (reply->code == kNimStored || FindJsonMember(reply->data, "session") == nullptr) {
      ORVA_LOG(kTrace, "[NimUploader][UploadInit]uploaded before, just success");
      *need_upload = false;
    }
    return true;
  }

  bool QueryUploadDataList(NimSliceProgress* progress, bool* need_upload) {
    // The session that the slices and `FinishUpload` need is taken from this reply, not from that
    // of `UploadInit`.
    const std::optional<NimReply> reply = store_.SendForm({{"op", "upload_slice_list"}});
    if (!reply) return run_.SetError("[QueryUploadDataList]request failed");
    const Json::Value* session = FindJsonMember(reply->data, "session");
    if (session == nullptr) {
      ORVA_LOG(kTrace, "[NimUploader][QueryUploadDataList]uploaded before, just success");
      *need_upload = false;
      return true;
    }
    // JsonCpp's `asString` throws for an array or an object.
    if (!session->isConvertibleTo(Json::stringValue)) {
      return run_.Fail(NimError::kBadSliceList, "[QueryUploadDataList]session is no text");
    }
    progress->session = session->asString();

    // A copy, because the digests may be shared with the cache. Without a "listparts" all slices
    // remain in it and are sent.
    std::map<uint64_t, SliceSha1> missing = digests_->slices;
    if (const Json::Value* parts = FindJsonMember(reply->data, "listparts")) {
      for (const Json::Value& part : *parts) {
        uint64_t offset = 0;
        if (const NimError error = ReadListedPart(part, &offset); error != NimError::kNone) {
          return run_.Fail(error, "[QueryUploadDataList]list_parts had invalid element");
        }
        // An offset that is listed twice, or at which no slice begins, erases nothing.
        missing.erase(offset);
      }
    }
    // Counts down from the full size. Of 2621440 bytes in slices of 1048576, 1048576 and 524288,
    // with only the first one listed, 1572864 are missing and 1048576 count as stored.
    progress->stored = size_;
    for (const auto& [offset, slice] : missing) {
      progress->slices.push_back({offset, slice.size});
      progress->stored -= slice.size;
    }
    return true;
  }

  // Has to come after `SendFileSlice`. It is also sent when no slice was missing, since the store
  // still had a session open.
  bool FinishUpload(const std::string& session) {
    ORVA_LOG(kTrace, "[NimUploader][UploadFile]FinishUpload");
    return store_.SendForm({{"filesize", std::to_string(size_)},
                            {"op", "upload_slice_finish"},
                            {"session", session},
                            {"sha", digests_->whole}}) ||
           run_.SetError("[FinishUpload]request failed");
  }

  bool UpdateFileAuth() {
    // Indexed by the value of `NimAuthority`; the first place only keeps the others in step.
    constexpr const char* kNames[] = {"", "eWRPrivate", "eWPrivateRPublic"};
    const auto authority = static_cast<uint32_t>(run_.request.authority);
    if (authority == 0) return true;
    // An enum can hold a value beyond its names after a cast, so the range is checked before the
    // array is read.
    if (authority >= std::size(kNames)) {
      return run_.Fail(NimError::kBadAuthority, "[UpdateFileAuth]unknown authority");
    }
    const std::string json =
        fmt::format(R"({{"authority":"{}","op":"update"}})", kNames[authority]);
    return store_.SendJson(json) || run_.SetError("[UpdateFileAuth]request failed");
  }

  const NimRun& run_;
  std::istream& stream_;
  const NimFileState& file_;
  NimStore store_;
  uint64_t size_ = 0;
  std::shared_ptr<const NimDigests> digests_;
};

uint64_t UploadContent(const NimRun& run) {
  const NimUploadRequest& request = run.request;
  // Taken before the stream is opened, so that any change from then on shows when the states are
  // compared.
  const NimFileState file(request.source_path);
  if (!request.source_path.empty()) {
    std::ifstream stream(platform::SystemPath(request.source_path), std::ios::binary);
    // A folder has no file state, so it is refused here as well.
    if (!file.IsFile() || !stream) {
      return run.Fail(NimError::kReadFailed, "[UploadFile]file_input not good");
    }
    return Upload(run, stream, file).UploadFile();
  }
  if (request.content.empty()) return run.Fail(NimError::kEmpty, "[UploadFile]content empty");
  std::istringstream stream(request.content);
  // The path is empty here, so `file` counts as unchanged and its digests are not remembered.
  return Upload(run, stream, file).UploadFile();
}

}  // namespace

uint64_t NimUploader::UploadFile(const NimUploadRequest& request,
                                 std::weak_ptr<NimListener> listener, std::stop_token cancel) {
  ORVA_LOG(kTrace, "[NimUploader][UploadFile]src={}", request.source_path);
  ORVA_LOG(kTrace, "[NimUploader][UploadFile]content empty={}", request.content.empty());
  ORVA_LOG(kTrace, "[NimUploader][UploadFile]dst_url={}", Redact(request.url));
  // Either signal stops the upload through this one source. The callbacks are declared after it
  // and so destroyed before it, and their destructors wait for a call that is still running on
  // another thread. A signal that was given earlier takes effect as soon as its callback is
  // constructed.
  std::stop_source stop;
  const auto request_stop = [&stop] { stop.request_stop(); };
  const std::stop_callback on_cancel(std::move(cancel), request_stop);
  const std::stop_callback on_library_stop(LibraryStop(), request_stop);

  // The run only refers to the request and to `failure_`, which outlive this call. `failure_`
  // isn't cleared first, so a second upload with the same uploader would begin with the old
  // reason.
  const uint64_t stored = UploadContent({request, listener, patience_, stop.get_token(), failure_});
  if (const std::shared_ptr<NimListener> alive = listener.lock()) {
    // Also called after a failure or a cancel. Empty content counts as a failure, so a size of 0
    // cannot mean success.
    alive->OnUploadFinished(stored != 0, 0, request.context);
  }
  return stored;
}

}  // namespace pelmo
