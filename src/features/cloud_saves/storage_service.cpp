/*
 * Turns each request to the storage service into one blocking call. All of them pass through
 * `Ask`, which adds the player's credentials and refuses to send once the run has ended. An upload
 * takes two calls: `DoFileCreate` announces the file and gets a ticket, and `DoUploadFile` uses
 * that ticket to send the blocks. A download asks for byte ranges and appends them to a local
 * file. Nothing is remembered between calls, so callers carry versions, sizes and tickets from one
 * to the next.
 */
#include "cloud_saves/storage_service.h"

#include <fmt/core.h>

#include <span>
#include <utility>

#include "base/common.h"
#include "base/log.h"
#include "cloud_saves/ini_description.h"
#include "codec/digest.h"
#include "orva/share/proto/cs/storage_message.pb.h"
#include "platform/clock.h"
#include "tasks/stop.h"
#include "work_records/work_caller.h"

namespace pelmo {
namespace {

using platform::Access;
using platform::Disposition;
using platform::File;
using platform::Share;

// Used in both directions. A file of 1,200,000 bytes goes as 512,000, 512,000 and 176,000 bytes.
constexpr uint64_t kBlockSize = 512'000;
constexpr uint64_t kSpareBlocks = 20;  // a file may take so many more requests than it has blocks
constexpr int kAttempts = 3;
constexpr uint32_t kBlockTimeout = 60;

// Return codes of the service.
constexpr int32_t kFolderExists = -45018, kFolderExistsToo = -45043;
constexpr int32_t kNoSuchPath = -45077, kNoSuchFolder = -45078;

// Either code says that the path is not there. A listing takes that as an answer, and an
// announcement takes it as the cue to make the folder.
bool IsMissing(int32_t retcode) { return retcode == kNoSuchPath || retcode == kNoSuchFolder; }

// Gives the bytes of the digest themselves, not hex digits: 20 for SHA-1 and 16 for MD5.
template <size_t size>
std::string RawText(const std::array<uint8_t, size>& digest) {
  return {digest.begin(), digest.end()};
}

// Looks at the first file of the answer only, so it relies on the order that the request asked
// for. "12_a.sav" gives the version "12"; a name without "_" gives an empty version, which callers
// must handle. The object counts as complete when its two lengths agree.
StorageService::Folder ToFolder(const ::orva::ListResponse& response) {
  StorageService::Folder folder{.exists = response.retcode() == 0, .newest = {}};
  if (response.files().empty()) return folder;
  const ::orva::FileItem& item = response.files(0);
  const size_t version_end = item.name().find('_');
  folder.newest = {
      .version = version_end == std::string::npos ? "" : item.name().substr(0, version_end),
      .size = item.file_length(),
      .is_complete = item.file_size() == item.file_length()};
  return folder;
}

}  // namespace

// These values leave the program in quality reports and in the log, so renumbering them would
// change what a report says.
enum StorageService::Step : uint32_t {
  kDone = 0,
  kFolderNotMade = 8,
  kTargetNotOpened = 10,
  kRangeFailed = 11,
  kRangeRefused = 12,
  kWrongSize = 13,
  kNoVersion = 14,
  kDirNotCreated = 16,
  kFileNotCreated = 17,
  kFileEmpty = 26,
  kFileNotOpened = 27,
  kFileNotRead = 28,
  kBlockFailed = 29,
  kTooManyBlocks = 30,
  kDirNotListed = 31,
};

// True means only that an answer came while the run was still going. What its return code says is
// for the caller to judge. `call` is taken by value because the ticket is written into it, while
// the callers' descriptions are constants.
template <class Request, class Response>
bool StorageService::Ask(ServerCall call, Request* request, Response* response) const {
  const WorkCaller caller = WorkCaller::Now(player_, game_);
  if (has_ended_() || IsStopping() || !caller.IsSignedIn()) return false;
  ::orva::Credential& credential = *request->mutable_stamp()->mutable_credential();
  credential.set_userid(player_);
  credential.set_gameid(game_);
  // The ticket still belongs to `caller`, which has to live until `Invoke` is back.
  call.game_ticket = caller.game_ticket.get();
  if (!call.Invoke(*request, response).ok) return false;
  // A response type without a return code compiles as well, and then simply has no log line here.
  if constexpr (requires { response->retcode(); }) {
    ORVA_LOG(kTrace, "{}retcode:{}; retMsg:{}", call.name, response->retcode(), response->retmsg());
  }
  // The run can end while `Invoke` blocks. The late answer then counts as a failure, so nobody
  // acts on it.
  return !has_ended_();
}

// Repeats the same request, with the same offset or range, up to three times. Only a missing
// answer is repeated; an answer with an error code returns true and is left to the caller.
template <class Request, class Response>
bool StorageService::AskForBlock(const ServerCall& call, Request* request,
                                 Response* response) const {
  for (int attempt = 0; attempt < kAttempts; ++attempt) {
    if (Ask(call, request, response)) return true;
    // Once the run has ended, further attempts would fail in `Ask` anyway.
    if (has_ended_()) return false;
  }
  return false;
}

// Keeps three cases apart: no value when the request failed, a folder with `exists` false when the
// path is missing, and a folder without `newest` when it is empty.
std::optional<StorageService::Folder> StorageService::DoListRequest(const std::string& name) const {
  constexpr ServerCall kCall{.name = "[OrvaRemoteStorageImpl::DoListRequest]",
                             .method = "StorageServer.List",
                             .request = " invoke  before, request:{}.",
                             .response = " invoke  after, response:{}.",
                             .failure = " invoke  is Fail:{};"};
  ::orva::ListRequest request;
  ::orva::ListResponse response;
  request.set_dirpath(name);
  request.set_count(1);
  request.set_order(true);
  if (!Ask(kCall, &request, &response)) return std::nullopt;
  // Other error codes must not pass for a missing folder, or trouble at the service would look
  // like a cloud without saves.
  if (response.retcode() != 0 && !IsMissing(response.retcode())) return std::nullopt;
  return ToFolder(response);
}

// Unlike `DoListRequest`, this turns each answer that came into a `Folder`, so a refusal shows as
// `exists` false and not as a missing value.
std::optional<StorageService::Folder> StorageService::DolistDir(const std::string& path) const {
  constexpr ServerCall kCall{.name = "[OrvaRemoteStorageImpl::DolistDir]",
                             .method = "StorageServer.List",
                             .failure = " invoke is Fail:{};"};
  ::orva::ListRequest request;
  ::orva::ListResponse response;
  request.set_dirpath(path);
  request.set_count(10);
  request.set_order(true);
  const bool came = Ask(kCall, &request, &response);
  Report(StorageReport::kFolderListed, came ? kDone : kDirNotListed);
  return came ? std::optional(ToFolder(response)) : std::nullopt;
}

bool StorageService::DoDirCreate(const std::string& path) const {
  constexpr ServerCall kCall{.name = "[OrvaRemoteStorageImpl::DoDirCreate]",
                             .method = "StorageServer.CreateDir",
                             .failure = " invoke  is Fail:{};"};
  ::orva::DirCreateRequest request;
  ::orva::DirCreateResponse response;
  request.set_path(path);
  request.set_to_over_write(false);
  const bool came = Ask(kCall, &request, &response);
  Report(StorageReport::kFolderCreated, came ? kDone : kDirNotCreated);
  // Without an answer the code can still be 0, the default of the field, which would read as
  // success. That is why `came` is tested as well.
  const int32_t retcode = response.retcode();
  return came && (retcode == 0 || retcode == kFolderExists || retcode == kFolderExistsToo);
}

std::string StorageService::DoVersionRequest() const {
  constexpr ServerCall kCall{.name = "[OrvaRemoteStorageImpl::DoVersionRequest]",
                             .method = "StorageServer.QueryVersion",
                             .failure = " invoke  is Fail:{}"};
  ::orva::QueryVersionRequest request;
  ::orva::QueryVersionResponse response;
  const bool came = Ask(kCall, &request, &response);
  Report(StorageReport::kVersionGiven, came ? kDone : kNoVersion);
  // An unset field reads as 0, so 0 counts as no version and gives the same empty text as a failed
  // request.
  return came && response.version_number() != 0 ? std::to_string(response.version_number()) : "";
}

std::optional<StorageService::Ticket> StorageService::DoFileCreate(const std::string& folder,
                                                                   const std::string& name,
                                                                   const std::string& file) const {
  constexpr ServerCall kCall{.name = "[OrvaRemoteStorageImpl::DoFileCreate]",
                             .method = "StorageServer.CreateFile",
                             .response = "",  // it holds a key
                             .failure = " invoke  is Fail:{}"};
  uint64_t size = 0;
  // Digest and size are part of the announcement, so a file that cannot be read fails here, before
  // anything is sent.
  const auto sha = Sha1DigestOfFile(file);
  if (!sha || !Common::QueryFileSize(file, &size)) {
    Report(StorageReport::kFileAnnounced, kFileNotCreated);
    return ORVA_FAIL(std::nullopt,
                     "[OrvaRemoteStorageImpl::DoFileCreate] m_strCurUploadFile:{} is not exsit",
                     file);
  }
  ::orva::FileCreateRequest request;
  // The two parts are joined as they are, so `folder` must bring its own separator at the end.
  request.set_path(folder + name);
  request.set_sha(RawText(*sha));
  request.set_file_size(size);
  request.set_to_over_write(false);
  request.set_auto_finish(true);
  // Only a missing folder leads to another round: the first announcement finds no path,
  // `DoDirCreate` makes it, and the second one gets the ticket. The limit ends the exchange if the
  // path is still reported missing after that.
  for (int attempt = 0; attempt < kAttempts; ++attempt) {
    ::orva::FileCreateResponse response;
    const bool came = Ask(kCall, &request, &response);
    Report(StorageReport::kFileAnnounced, came ? kDone : kFileNotCreated);
    if (came && response.retcode() == 0) {
      return Ticket{response.check_key(), response.server_name(), response.server_port()};
    }
    if (!came || !IsMissing(response.retcode()) || !DoDirCreate(folder)) break;
  }
  return std::nullopt;
}

// The service steers the upload: it names the offset of the next block and says when it has
// enough. Returns the step that failed, or `kDone`.
StorageService::Step StorageService::SendBlocks(const Ticket& ticket,
                                                const std::string& file) const {
  constexpr ServerCall kCall{.name = "[OrvaRemoteStorageImpl::DoUploadFile]",
                             .method = "StorageServer.UploadFile",
                             .request = "",  // too long for the log, and it holds a key
                             .failure = " invoke is Fail:{}",
                             .timeout = kBlockTimeout};
  // Opened before the digest is taken, and shared for reading only, so that the content stays the
  // same from the digest to the last block.
  const auto source = File::Open(file, Access::kRead, Share::kRead, Disposition::kOpenExisting);
  const auto sha = Sha1DigestOfFile(file);
  if (!source || !sha) return kFileNotOpened;
  const uint64_t size = source->Size().value_or(0);
  // A size that cannot be found out has become 0 above and ends here too.
  if (size == 0) return kFileEmpty;

  ::orva::UploadFileRequest request;
  request.set_check_key(ticket.check_key);
  request.set_server_name(ticket.server_name);
  request.set_server_port(ticket.server_port);
  request.set_sha(RawText(*sha));
  request.set_file_size(size);
  // Bounds a loop whose progress depends on the service: 1,200,000 bytes allow 2 + 20 = 22 blocks.
  const uint64_t most_blocks = size / kBlockSize + kSpareBlocks;
  uint64_t offset = 0;
  for (uint64_t block = 0; block < most_blocks; ++block) {
    std::string& data = *request.mutable_data();
    // The buffer is part of the request and was cut to the bytes read in the round before, so it
    // has to grow back to a full block each time.
    data.resize(kBlockSize);
    const auto count = source->ReadAt(offset, std::as_writable_bytes(std::span(data)));
    if (!count) return kFileNotRead;
    data.resize(*count);
    request.set_data_len(*count);
    request.set_offset(offset);
    request.set_md5(RawText(Md5Digest(data)));
    ::orva::UploadFileResponse response;
    if (!AskForBlock(kCall, &request, &response)) return kBlockFailed;
    if (response.flag() == 1) return kDone;
    // The offset is not counted up here, so the service can have a part sent again.
    offset = response.next_offset();
  }
  return kTooManyBlocks;
}

// `ticket` must come from announcing the same file, because digest and size are sent again with
// the blocks. The report goes out after a failure too, with the time that was spent.
bool StorageService::DoUploadFile(const Ticket& ticket, const std::string& save,
                                  const std::string& file) const {
  const uint64_t start = platform::TickCount();
  const Step step = SendBlocks(ticket, file);
  ReportFile(StorageReport::kFileSent, step, start, Common::GetFileSize(file), save);
  if (step == kDone) return true;
  return ORVA_FAIL(false, "[OrvaRemoteStorageImpl::OnUploadSuccess]error_code  is {}.",
                   static_cast<uint32_t>(step));
}

// Goes by what has been written, not by the number of blocks. With a `size` of 0 no request is
// sent, and an empty file is the result. After a failure a partial file may remain at `file`.
StorageService::Step StorageService::FetchRanges(const std::string& path, uint64_t size,
                                                 const std::string& file) const {
  constexpr ServerCall kCall{.name = "[OrvaRemoteStorageImpl::DoDownloadFile]",
                             .method = "StorageServer.DownLoadFile",
                             .request = " request Msg: {}",
                             .response = "",  // too long for the log
                             .failure = " invoke is Fail:{};",
                             .timeout = kBlockTimeout};
  if (!Common::CreateParentFolder(file)) return kFolderNotMade;
  // An existing file is emptied, so remains of an earlier attempt cannot mix with the new content.
  auto target = File::Open(file, Access::kWrite, Share::kRead, Disposition::kCreateAlways);
  if (!target) return kTargetNotOpened;
  ::orva::DownLoadFileRequest request;
  request.set_path(path);
  const uint64_t most_blocks = size / kBlockSize + kSpareBlocks;
  for (uint64_t block = 0; target->Position() < size; ++block) {
    // Answers without data would leave the position where it is; this ends the loop then.
    if (block == most_blocks) return kWrongSize;
    const uint64_t begin = block * kBlockSize;
    // Both ends of a range are included: block 1 asks for "bytes=512000-1023999". The last range
    // may reach beyond the end of the object.
    request.set_range(fmt::format("bytes={}-{}", begin, begin + kBlockSize - 1));
    ::orva::DownLoadFileResponse response;
    if (!AskForBlock(kCall, &request, &response)) return kRangeFailed;
    if (response.retcode() != 0) return kRangeRefused;
    if (!target->Write(response.data())) return kWrongSize;
  }
  // Too many bytes are an error as well. Closing is part of the test, so a file counts as fetched
  // only when that has worked too.
  return target->Position() == size && target->Close() ? kDone : kWrongSize;
}

// Each save has a top folder of its own, and its objects begin with their version: "a.sav" in
// version "12" is "/a.sav/12_a.sav", if escaping leaves the name unchanged. `ToFolder` cuts the
// version off such names again.
bool StorageService::DoDownloadFile(const std::string& save, const std::string& version,
                                    uint64_t size, const std::string& file) const {
  ORVA_LOG(kTrace, "[OrvaRemoteStorageImpl::DoDownloadFile] download file: {} bengin", save);
  const uint64_t start = platform::TickCount();
  const std::string name = EscapeServerPath(save);
  const Step step = FetchRanges(fmt::format("/{}/{}_{}", name, version, name), size, file);
  ReportFile(StorageReport::kFileFetched, step, start, size, save);
  return step == kDone;
}

void StorageService::ReportDownloadStarts() const { Report(StorageReport::kDownloadStarts, kDone); }

void StorageService::Report(StorageReport report, Step result) const {
  ReportStorage(player_, game_, report, {result});
}

void StorageService::ReportFile(StorageReport report, Step result, uint64_t start, uint64_t size,
                                const std::string& save) const {
  const auto milliseconds = static_cast<uint32_t>(platform::TickCount() - start);
  // The order is the format of the report: step, milliseconds and bytes, behind the subject that
  // `ReportStorage` puts first.
  ReportStorage(player_, game_, report, {result, milliseconds, static_cast<uint32_t>(size)}, save);
}

}  // namespace pelmo
