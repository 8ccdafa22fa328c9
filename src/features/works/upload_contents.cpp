// Stores the new content of a work in the object store:
//
//   content_7/a%20b/c.txt   the files of version 7
//   description_7.json      the list of these files; stored last
//   previews/MD5.png        pictures
#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <map>
#include <span>
#include <utility>

#include "base/common.h"
#include "base/folder_tree.h"
#include "base/log.h"
#include "codec/json.h"
#include "http/http_client.h"
#include "platform/random.h"
#include "platform/text.h"
#include "work_content/content_scan.h"
#include "work_content/installed_content.h"
#include "work_content/local_content.h"
#include "work_records/work_records.h"
#include "works/space_work.h"
#include "works/upload_run.h"

namespace pelmo {
namespace {

constexpr size_t kLongestUrl = 512;  // of works other than saves

// Made on first use and never destroyed, so even a call during shutdown finds the limits.
const ContentFileLimits& PreviewLimits() {
  static const auto& limits = *new ContentFileLimits{
      .max_file_size = 1'048'576, .allowed_extensions = {"png", "jpg", "jpeg", "bmp", "gif"}};
  return limits;
}

/// Returns the name of a preview in the object store. It is empty when the picture isn't allowed or
/// can't be read.
std::string NameOfPreview(const std::string& path) {
  std::string name;
  // The limits come first, so the name is only worked out for a picture that passes them. An empty
  // path takes the same way out as a refused picture.
  if (!path.empty() && FileLimit(PreviewLimits(), path) &&
      Common::GenerateMd5Filename(path, &name)) {
    return name;
  }
  return ORVA_FAIL("", "[SpaceWork][UploadFiles]addtional preview not allowed {}", path);
}

uint32_t RandomNumber() {
  std::array<uint32_t, 1> number = {};
  platform::SecureRandom(std::as_writable_bytes(std::span(number)));
  return number[0];
}

/// The path of the file with the names of begun folders, one in each line.
std::string NoteOfFolders(const SpaceWork& work) { return work.GetPaths().folder + "upload_dir"; }
/// The same file after a successful upload: it tells which version this machine has uploaded.
std::string NoteOfSuccess(const SpaceWork& work) { return NoteOfFolders(work) + "_done"; }

// Empty lines are dropped, so it makes no difference whether the note ends with a line break. The
// names keep their trailing slash, as in "content_7/", and must be compared in that form.
std::vector<std::string> ReadFolders(const std::string& note) {
  const std::string text = Common::ReadFileToString(note);
  std::vector<std::string> folders;
  for (std::string_view folder : platform::Split(text, '\n')) {
    if (!folder.empty()) folders.emplace_back(folder);
  }
  return folders;
}

}  // namespace

// Turns the uploader's code into a result of this library. A code without an entry, such as 20,
// becomes kFailure. Code 0 gives kSuccess, so a caller that knows the upload has failed must rule
// that out itself, as UploadFileToNim does.
OrvaResult MapUploaderError(uint32_t code) {
  static const auto& results =
      *new std::map<uint32_t, OrvaResult>{{0, kSuccess},
                                          {1, kErrorUserSpaceUserCancelSync},
                                          {11, kErrorInvalidParam},
                                          {12, kErrorUserSpaceUploadReadFileFailed},
                                          {13, kErrorUserSpaceUploadReadFileFailed},
                                          {14, kErrorUserSpaceUploadRequestFailed},
                                          {15, kErrorUserSpaceUploadRspFailed},
                                          {16, kErrorUserSpaceUploadTimeout},
                                          {17, kErrorUserSpaceGetTicketFailed},
                                          {18, kErrorUserSpaceUploadPartListInvalid},
                                          {19, kErrorUserSpaceUploadTransferSetupFailed},
                                          {21, kErrorUserSpaceUploadTransferSetupFailed},
                                          {22, kErrorUserSpaceUploadTransferFailed},
                                          {23, kErrorInvalidParam},
                                          {24, kErrorUserSpaceUploadFailed}};
  const auto found = results.find(code);
  return found != results.end() ? found->second : kFailure;
}

// The note is read anew at each call, so the answer changes as soon as ChooseRootDir or
// NoteSuccess has touched the file.
std::vector<std::string> UploadRun::BegunFolders() const {
  return ReadFolders(NoteOfFolders(*work_));
}

// The folder of a version names the upload that made it. This machine made it if the folder stands
// among the begun uploads or among those that were finished last.
bool UploadRun::IsFromHere(const ContentDescription& stored) const {
  return std::ranges::count(BegunFolders(), stored.root_dir) != 0 ||
         std::ranges::count(ReadFolders(NoteOfSuccess(*work_)), stored.root_dir) != 0;
}

// Moving the note, rather than copying it, also takes the begun folders off the list, so a
// finished upload no longer counts as one whose answer may have been lost.
void UploadRun::NoteSuccess() const {
  platform::MoveFile(NoteOfFolders(*work_), NoteOfSuccess(*work_));
}

// Picks the folder for the new files and notes it on disk. For version 7 this is "content_7/", or
// with rivals and the random number 42 "content_7/0000002a/", so that two machines uploading
// version 7 don't write into the same folder. The slash belongs to the compared prefix; without it
// "content_70/" would pass for a folder of version 7.
std::string UploadRun::ChooseRootDir() const {
  const std::string version = fmt::format("content_{}/", context_.next_version);
  std::string note;
  for (const std::string& folder : BegunFolders()) {
    // The files that an interrupted upload of this version has stored are used again.
    if (folder.starts_with(version)) return folder;
    // Folders of other versions stay in the note, because LookForStoredContent and IsFromHere must
    // still recognise them.
    note += folder + '\n';
  }
  std::string chosen = HasRivals() ? fmt::format("{}{:08x}/", version, RandomNumber()) : version;
  // Written before the first file is sent. Otherwise an interrupted upload would leave files in a
  // folder that the next attempt doesn't know.
  platform::ReplaceFile(NoteOfFolders(*work_), note + chosen);
  return chosen;
}

/// Fails when a link to files of the current version leads nowhere: their disk may not be plugged
/// in. A new version without these files would delete them on all other machines.
OrvaResult UploadRun::CheckLinks() const {
  ContentFiles current;
  // Saves are compared with the files installed here, other works with the stored description. The
  // description is only fetched if a version exists and the folder has lost links, so other
  // uploads are spared the requests.
  if (work_->type() == kOrvaSpaceWorkTypeGameSave) {
    current = GetInstalledFiles(work_->GetPaths().formal);
  } else if (context_.current_version != 0 &&
             !ReadFolderTree(platform::PathText::AsSpelt(edits_.content_folder))
                  .lost_links.empty()) {
    auto stored = FetchDescription(item_);  // this machine may have never installed the work
    // Without the list nobody can tell whether a lost link leads to files of the current version,
    // so the upload stops rather than risk deleting them.
    if (!stored) return kErrorUserSpaceUpdateFailedWhenUploading;
    current = std::move(stored->files);
  }
  for (const std::string& folder : {edits_.content_folder, edits_.content_base_dir}) {
    const std::string link = folder.empty() ? "" : FindLostLink(current, folder + '/');
    if (!link.empty()) {
      return ORVA_FAIL(kErrorUserSpaceReadFileFailed,
                       "[SpaceWork][GenerateUploadDescFile]the link {} leads nowhere", link);
    }
  }
  return kSuccess;
}

// Builds the description in memory from the chosen folder, the chosen single files, or both; the
// two parts go into the same upload_desc_. The step is set here only when nothing was chosen, and
// is otherwise left to ParseFromFolder.
OrvaResult UploadRun::GenerateUploadDescFile(SpaceWorkProcessErrorCode* step) {
  upload_desc_.version = edits_.version;
  upload_desc_.internal_version = static_cast<int32_t>(context_.next_version);
  upload_desc_.not_loaded = false;
  if (edits_.content_folder.empty() && edits_.content_files.empty()) {
    *step = kStepNoContentChosen;
    return ORVA_FAIL(kErrorUserSpaceInvalidContent,
                     "[SpaceWork][GenerateUploadDescFile]Empty content set");
  }
  // From here on the folder stands in the note, even if a later step fails. The next attempt at
  // the same version then chooses it again.
  upload_desc_.root_dir = ChooseRootDir();
  ORVA_LOG(kTrace, "[SpaceWork][GenerateUploadDescFile]Parse content");
  const std::stop_token stop = stop_.get_token();
  if (const OrvaResult result = CheckLinks(); result != kSuccess) return result;
  if (!edits_.content_folder.empty()) {
    // The chosen folder may contain the folder with all works of the player.
    const ContentFileLimits limits{.left_out = platform::RealPath(work_->GetWorksFolder()),
                                   .with_inner_links = work_->type() != kOrvaSpaceWorkTypeGameSave};
    const OrvaResult result =
        ParseFromFolder(edits_.content_folder, limits, stop, &upload_desc_, step);
    if (result != kSuccess) {
      return ORVA_FAIL(result, "[SpaceWork][GenerateUploadDescFile]ParseFromFolder failed {}",
                       edits_.content_folder);
    }
  }
  const OrvaResult result =
      ParseFromFileList(edits_.content_base_dir, edits_.content_files, {}, stop, &upload_desc_);
  return result == kSuccess
             ? result
             : ORVA_FAIL(result, "[SpaceWork][GenerateUploadDescFile]ParseFromFileList failed");
}

// Scans the content, decides whether it must be sent at all, and sends it. Each way to return
// false has already reported its result through Fail, so the caller must not report again.
bool UploadRun::UploadNewVersionFiles() {
  SpaceWorkProcessErrorCode step = kStepNone;
  OrvaResult result = GenerateUploadDescFile(&step);
  // Asked before the result is looked at, so that a scan broken off by a cancel is reported as
  // cancelled and not as a read error.
  if (!Proceeds()) return false;
  if (result != kSuccess) {
    ORVA_LOG(kError, "[SpaceWork][UploadNewVersionFiles]GenerateUploadDescFile failed");
    return Fail(result, step);
  }
  // A true answer doesn't mean that the content was found, only that the run may go on. Whether it
  // was found is told by is_content_stored_.
  if ((reviewed_ || repeats_version_) && !LookForStoredContent()) return false;
  if (is_content_stored_) return true;
  total_bytes_ = upload_desc_.total_size;
  // Adds up the longest URL under which a file of this version would be downloaded. The path
  // counts in its escaped form, where "a b" takes five characters instead of three. With 100 for
  // the address, 10 for "content_7/", 340 for the path, 6 for "?sign=" and 60 for the signature,
  // the sum is 516 and the upload is refused. This happens before anything is sent.
  const size_t longest_url = context_.read.url.size() + upload_desc_.root_dir.size() +
                             EscapePercent(upload_desc_.longest_file_path).size() +
                             std::string_view("?sign=").size() + context_.read.sign.size();
  // A length of exactly 512 is refused too. Saves are exempt.
  if (work_->type() != kOrvaSpaceWorkTypeGameSave && longest_url >= kLongestUrl) {
    ORVA_LOG(kError, "[SpaceWork][UploadNewVersionFiles]file download url > 512");
    return Fail(kErrorUserSpaceFilePathTooLong);
  }
  result = UploadContents();
  if (result == kSuccess) return true;
  ORVA_LOG(kError, "[SpaceWork][UploadNewVersionFiles]UploadFiles failed");
  return Fail(result);
}

// Downloads the description of the version that the record names, with a ticket for the record's
// own bucket, which may differ from the recommended one. An empty result means that the content is
// unknown, not that there is none, so callers must not treat it as an empty version.
std::optional<ContentDescription> UploadRun::FetchDescription(
    const ::orva::SpaceWorkItem& record) const {
  const auto ticket = GetTicket(caller_, record.sw_id(), record.bucket_name(), SignType::kRead);
  HttpClientResponse response;
  Json::Value value;
  ContentDescription stored;
  if (!ticket ||
      !OrvaHttpClient::Instance().PerformHttpRequest(
          {.type = HttpClientRequest::kGet,
           .url = GetDescDownloadUrl(ticket->url, record.version_id()) + "?sign=" + ticket->sign},
          &response) ||
      !ParseJsonString(response.body, &value) || !value.isObject() ||
      !ParseDescFromJson(value, &stored)) {
    ORVA_LOG(kError, "[SpaceWork][UploadNewVersionFiles]nobody knows what the version holds");
    return std::nullopt;
  }
  return stored;
}

/// Checks whether an earlier upload has stored the same content, and only its last answer was lost.
/// If the player has changed the files since, they are uploaded as another version with the same
/// name.
bool UploadRun::LookForStoredContent() {
  const auto stored = FetchDescription(reviewed_ ? *reviewed_ : item_);
  if (!stored) return Fail(kErrorUserSpaceUpdateFailedWhenUploading);
  // The stored version comes from a folder that this machine hasn't noted as begun, so it is
  // somebody else's upload and must not be taken for ours.
  if (std::ranges::count(BegunFolders(), stored->root_dir) == 0) {
    return reviewed_ ? RefuseWhileReviewed() : RefuseVersion();
  }
  // Folder and number differ between two attempts even if the files are the same. If the lost
  // upload was version 7 in "content_7/", this run has prepared version 8 in "content_8/". Both
  // values are taken from the stored description, so that the texts differ only if something else
  // does.
  ContentDescription wanted = upload_desc_;
  wanted.root_dir = stored->root_dir;
  wanted.internal_version = stored->internal_version;
  is_content_stored_ = DescToText(wanted) == DescToText(*stored);
  if (is_content_stored_) upload_desc_ = std::move(wanted);
  // Different content may go on as a new version, but not while a review is running.
  return is_content_stored_ || !reviewed_ || RefuseWhileReviewed();
}

// Sends the files, then makes sure that they and the current version are unchanged, and stores the
// description last. An upload that breaks off earlier leaves files behind, but no description that
// lists them.
OrvaResult UploadRun::UploadContents() {
  const std::string folder = context_.upload.url + upload_desc_.root_dir;
  ORVA_LOG(kTrace, "[SpaceWork][UploadDirInfo]upload {} begin", upload_desc_.root_dir);
  for (const auto& [path, entry] : upload_desc_.files) {
    // The description alone stands for an empty file. UploadFileToNim takes zero stored bytes as a
    // failure, so sending one would end the upload.
    if (entry.is_empty) continue;
    const std::string url = folder + Common::UrlEncode(entry.file_path);
    const OrvaResult result = UploadFileToNim({.source_path = entry.local_path, .url = url});
    if (result != kSuccess) {
      return ORVA_FAIL(result, "[SpaceWork][UploadDirInfo]Upload to {} failed", url);
    }
  }
  ORVA_LOG(kTrace, "[SpaceWork][UploadDirInfo]upload {} end", upload_desc_.root_dir);
  // A separate pass after the last file, since a file sent early may change while the later ones
  // are still on their way.
  for (const auto& [path, entry] : upload_desc_.files) {
    // The file wouldn't match its digest, and no machine could download it.
    if (!IsStillSameFile(entry)) {
      return ORVA_FAIL(kErrorUserSpaceReadFileFailed,
                       "[SpaceWork][UploadContents]{} has changed meanwhile", entry.local_path);
    }
  }
  // Done as late as possible, because the description's address depends on the version number and
  // a rival could be using the same one. SendRecord catches what happens after this check.
  if (const OrvaResult result = HasRivals() ? CheckCurrentVersion() : kSuccess;
      result != kSuccess) {
    return result;
  }
  const std::string text = DescToText(upload_desc_);
  ORVA_LOG(kTrace, "[SpaceWork][UploadContents]desc content = \n{}", text);
  const std::string url = DescriptionUrl();
  const OrvaResult result = UploadFileToNim({.content = text, .url = url});
  return result == kSuccess
             ? result
             : ORVA_FAIL(result, "[SpaceWork][UploadContents]Upload desc to {} failed", url);
}

OrvaResult UploadRun::CheckCurrentVersion() {
  const OrvaSpaceWorkID id = work_->GetSpaceWorkID();
  if (work_->type() != kOrvaSpaceWorkTypeGameSave) {
    // The next version's description may belong to another machine's upload, which is checked now.
    const auto in_check =
        QueryWorksInCheck(caller_, {id}, "[SpaceWork][UploadContents]QueryInCheckStatusRequest");
    // An unanswered query only stops the upload if the files may be under review.
    if (!in_check && MayBeReviewed()) return kErrorUserSpaceUpdateFailedWhenUploading;
    if (in_check && in_check->contains(id)) return kErrorUserSpaceItemInReview;
  }
  // The cached record could be as old as the start of this upload and would hide a rival's
  // version.
  RemoveMetadataCache(work_->player(), id);
  std::map<OrvaSpaceWorkID, SpaceWorkMetaPtr> records;
  UpdateMetadataAll(caller_, {id}, {.with_detail = false}, &records);
  if (!records.contains(id)) {
    return ORVA_FAIL(kErrorUserSpaceUpdateFailedWhenUploading,
                     "[SpaceWork][UploadContents]nobody knows whether the version is current");
  }
  // The new version was numbered as the successor of current_version, so any other number on the
  // servers makes that numbering invalid.
  if (records[id]->item.version_id() == context_.current_version) return kSuccess;
  return ORVA_FAIL(kErrorUserSpaceVersionOccupied,
                   "[SpaceWork][UploadContents]somebody else has uploaded meanwhile");
}

// Reads back the description under the new version's number. If two machines have stored one
// there, the later one has replaced the earlier, and only the machine whose text is still there
// has won.
bool UploadRun::IsDescriptionOurs() {
  const std::string url = GetDescDownloadUrl(context_.shown.url, context_.next_version);
  HttpClientResponse response;
  // The signature is read from context_ at each call, so the second attempt uses the renewed one.
  const auto read = [&] {
    OrvaHttpClient::Instance().PerformHttpRequest(
        {.type = HttpClientRequest::kGet, .url = url + "?sign=" + context_.shown.sign}, &response);
    return response.IsSuccess();
  };
  if (!read()) {  // the signature may have expired during a long upload
    const auto renewed =
        GetTicket(caller_, work_->GetSpaceWorkID(), context_.recommended_bucket, SignType::kRead);
    if (renewed) context_.shown.sign = renewed->sign;
    // When the description can't be read, only an upload of saves is repeated.
    if (!renewed || !read()) return work_->type() != kOrvaSpaceWorkTypeGameSave;
  }
  // The random part of the folder makes two rivals' texts differ even if their files are the same.
  // upload_desc_ must not have changed since UploadContents sent it.
  return response.body == DescToText(upload_desc_);
}

/// Refuses a preview before the content is sent, which may take hours.
bool UploadRun::CheckPreviews() {
  const auto is_refused = [](const std::string& path) { return NameOfPreview(path).empty(); };
  // A preview that is to be removed has no file to check.
  const bool has_preview = edits_.Has(ChangeMark::kPreview) && !edits_.remove_preview;
  const bool is_any_refused = std::ranges::any_of(edits_.additional_previews, is_refused) ||
                              (has_preview && is_refused(edits_.preview));
  return !is_any_refused || Fail(kErrorUserSpaceFileNotAllowed);
}

bool UploadRun::UploadPreviews() {
  for (const std::string& path : edits_.additional_previews) {
    std::string url;
    const OrvaResult result = UploadOnePreview(path, &url);
    if (result != kSuccess) {
      ORVA_LOG(kError, "[SpaceWork][UploadFiles]upload addtional preview failed");
      return Fail(result);
    }
    additional_preview_urls_.push_back(std::move(url));
  }
  // On removal preview_url_ is left as it is, and FillItem writes it into the record.
  if (!edits_.Has(ChangeMark::kPreview) || edits_.remove_preview) return true;
  const OrvaResult result = UploadOnePreview(edits_.preview, &preview_url_);
  if (result == kSuccess) return true;
  ORVA_LOG(kError, "[SpaceWork][UploadFiles]upload preview failed");
  return Fail(result);
}

OrvaResult UploadRun::UploadOnePreview(const std::string& path, std::string* url) {
  const std::string name = NameOfPreview(path);
  if (name.empty()) return kErrorUserSpaceFileNotAllowed;
  // The picture is written through the upload address, but the URL handed back is built on the
  // address for reading. It carries no signature, hence the public read right.
  const OrvaResult result = UploadFileToNim({.source_path = path,
                                             .url = context_.upload.url + "previews/" + name,
                                             .authority = NimAuthority::kPublicRead});
  *url = context_.shown.url + "previews/" + name;
  return result == kSuccess
             ? result
             : ORVA_FAIL(result, "[SpaceWork][UploadOnePreview]upload preview failed {}", path);
}

OrvaResult UploadRun::UploadFileToNim(NimUploadRequest request) {
  request.ticket = context_.upload.sign;
  request.context = &context_;
  NimUploader uploader;
  // Shares ownership of the whole run while pointing to its listener part, so the run can't be
  // destroyed while the uploader holds the pointer.
  const std::shared_ptr<NimListener> self(shared_from_this(), this);
  const uint64_t stored = uploader.UploadFile(request, self, stop_.get_token());
  // The finished file's bytes move from the running count to the sum. Resetting first keeps them
  // from being counted twice: with 300 stored and 200 just sent, a reader in between sees 300, not
  // 700.
  current_bytes_ = 0;
  stored_bytes_ += stored;
  if (stored != 0) return kSuccess;
  qos_.With([&](SpaceWorkDownloadQos& qos) {
    qos.uploader_error = uploader.GetErrorCode();
    qos.uploader_text1 = uploader.GetErrorText1();
    qos.uploader_text2 = uploader.GetErrorText2();
    qos.failed_url = uploader.GetErrorText3();
  });
  const OrvaResult result = MapUploaderError(uploader.GetErrorCode());
  // Nothing was stored, so a code that maps to kSuccess must still count as a failure.
  return result != kSuccess ? result : kFailure;
}

}  // namespace pelmo
