/*
 * Takes one upload from the first checks to the report of its result. Prepare creates the work or
 * fetches its record into item_, GetTickets fixes the version numbers, then content and pictures
 * go to the object store, and the record is sent last. Each step returns false only after Fail has
 * reported why, so the first failure ends the chain in Run. The steps share edits_, item_,
 * context_ and upload_desc_ and rely on their order. A cancel only requests a stop, which the
 * steps notice through Proceeds or the stop token.
 */
#include "works/upload_run.h"

#include <algorithm>
#include <utility>

#include "base/log.h"
#include "tasks/task.h"
#include "work_records/work_records.h"
#include "works/space_work.h"

namespace pelmo {

using ::orva::SpaceWorkItem;

// A stop of the whole library is passed on to stop_, so the steps have only one stop source to
// watch.
UploadRun::UploadRun(SyncStart start, SpaceWorkEdits edits)
    : SyncRun(std::move(start)),
      edits_(std::move(edits)),
      on_library_stop_(LibraryStop(), [this] { stop_.request_stop(); }) {}

void UploadRun::Run() {
  if (has_begun_.exchange(true)) return;  // cancelled before it has started
  // The tickets need the bucket and version in item_, and the record needs the preview URLs and
  // the description that the steps before it produce. Proceeds follows the long transfers, so that
  // a cancel during them prevents the record from being sent.
  if (Prepare() && GetTickets() && CheckPreviews() && (!HasContent() || UploadNewVersionFiles()) &&
      Proceeds() && UploadPreviews() && Proceeds() && SendRecord()) {
    Finish();
  }
}

// The return value is always false, so that callers can write "condition || Fail(...)". A kSuccess
// passed by mistake becomes kFailure, since a failed run must not be reported as a success.
bool UploadRun::Fail(OrvaResult result, SpaceWorkProcessErrorCode step) {
  InnerComplete({.result = result != kSuccess ? result : kFailure, .step = step});
  return false;
}

// Reports the cancel itself, so it must not be called again once it has returned false.
bool UploadRun::Proceeds() {
  return !stop_.stop_requested() || Fail(kErrorUserSpaceUserCancelSync);
}

OrvaResult UploadRun::Cancel() {
  stop_.request_stop();
  LetNextWait();
  ORVA_LOG(kTrace, "[SpaceWork][CancelSync]cancel upload");
  // Whoever sets the flag first owns the end of the run. If that is Cancel, a later Run returns at
  // once and would never report, so it is done here. If Run was first, it notices the stop by
  // itself.
  if (!has_begun_.exchange(true)) {
    work_->OnSyncEnded(*this, false);
    // Reported from a task and not from within the caller's Cancel. The captured pointer keeps the
    // run alive until then.
    PostAsyncTask([self = shared_from_this(), this] { Fail(kErrorUserSpaceUserCancelSync); });
  }
  return kSuccess;
}

// The total is only known once the content has been scanned.
OrvaSpaceWorkSyncProgress UploadRun::GetProgress() const {
  return MakeProgress(kOrvaSpaceWorkSyncStateUploading, GetTransferredBytes(), total_bytes_);
}

bool UploadRun::Prepare() {
  auto bucket = GetRecommendedBucket(caller_);
  if (!bucket) {
    ORVA_LOG(kError, "[SpaceWork][UploadThreadProc]GetRecommendedBucket failed");
    return Fail(kErrorUserSpaceGetWorkDetailFailed, kStepBucket);
  }
  context_.recommended_bucket = *std::move(bucket);
  if (HasContent() && !edits_.Has(ChangeMark::kVersion)) {
    ORVA_LOG(kError, "[SpaceWork][UploadThreadProc]hasn't set version when modified the content");
    return Fail(kErrorUserSpaceNoVersionForContent);
  }
  // A work without an ID has never been created on the servers. For the others the order counts:
  // FetchRecord fills item_, CheckPermission judges it, CheckReview may set reviewed_, and
  // CheckOldContent reads that.
  is_new_ = work_->GetSpaceWorkID() == 0;
  return is_new_ ? Create()
                 : FetchRecord() && CheckPermission() && CheckReview() && CheckOldContent();
}

bool UploadRun::Create() {
  constexpr std::string_view kName = "[SpaceWork][UploadThreadProc]CreateSpaceWork";
  const EnumOrvaSpaceWorkType type = work_->type();
  if (type == kOrvaSpaceWorkTypeGameInternal &&
      edits_.share_level != kOrvaSpaceWorkShareLevelPublic) {
    ORVA_LOG(kError, "[SpaceWork][UploadThreadProc]GameInternal type only allow public");
    return Fail(kErrorUserSpaceGameInternalNotPublic);
  }
  ::orva::CreateSpaceWorkRequest request;
  SpaceWorkItem& item = *request.mutable_item();
  // Filled first, so that the fields set below have the last word.
  FillItem(&item, true);
  item.set_sw_id(0);
  item.set_bucket_name(context_.recommended_bucket);
  item.set_type(static_cast<::orva::SpaceWorkType>(type));
  item.set_game_id(work_->game());
  item.add_creator_orva_ids(work_->player());
  item.add_creator_names(caller_.player_name);
  ::orva::CreateSpaceWorkResponse response;
  const InvokeResult call = caller_.Invoke({.name = kName,
                                            .method = "UserSpaceServer.CreateSpaceWork",
                                            .request = " pb request:{}",
                                            .response = " pb response:{}",
                                            .failure = " invoke failed with {}",
                                            .largest_reply = kLargestRecords},
                                           &request, &response);
  qos_.With([&](SpaceWorkDownloadQos& qos) {
    qos.server_retcode = static_cast<uint32_t>(response.retcode());
    if (!call.ok) qos.call_error = static_cast<uint32_t>(call.ResultCode());
  });
  if (!call.ok) return Fail(call.Result());
  // Without an ID the work could never be found again.
  if (response.retcode() != 0 || response.item().sw_id() == 0) {
    ORVA_LOG(kError, "{} response failed with retcode = {}", kName, response.retcode());
    return Fail(kErrorUserSpaceCreateMethodRspFailed);
  }
  ORVA_LOG(kTrace, "{} success", kName);
  // Takes over the servers' record without copying it. Bucket, type and game are set again below,
  // because the tickets and ChooseMethod depend on them whatever the answer contains.
  item_.Swap(response.mutable_item());
  item_.set_bucket_name(context_.recommended_bucket);
  item_.set_type(static_cast<::orva::SpaceWorkType>(type));
  item_.set_game_id(work_->game());
  NoteWorkType(item_.sw_id(), type);
  // From now on the work exists. If a later step fails, the next upload finds this ID and edits
  // the work instead of creating a second one.
  work_->SetSpaceWorkId(item_.sw_id());
  work_->NoteKnownVersion(0);
  // The claim needs the ID, so it can't be taken before the servers have answered.
  claim_.Set(WorkClaim::Take(item_.sw_id(), work_->GetPaths().folder));
  return Proceeds();
}

bool UploadRun::FetchRecord() {
  const OrvaSpaceWorkID id = work_->GetSpaceWorkID();
  // The checks that follow must judge the servers' present record, not a cached one.
  RemoveMetadataCache(work_->player(), id);
  std::map<OrvaSpaceWorkID, SpaceWorkMetaPtr> records;
  UpdateMetadataAll(caller_, {id}, {.with_detail = true, .with_metadatas = true}, &records);
  if (!records.contains(id)) {
    ORVA_LOG(kError, "[SpaceWork][UploadThreadProc]SyncUpdateMetadata failed");
    return Fail(kErrorUserSpaceUpdateFailedWhenUploading);
  }
  item_ = records[id]->item;
  // Edits that bring their own known version keep it, because CheckOldContent must compare with
  // the version that they were based on.
  if (!edits_.known_version) work_->NoteKnownVersion(records[id]->accepted_version);
  return Proceeds();
}

bool UploadRun::CheckPermission() {
  if (std::ranges::count(item_.creator_orva_ids(), work_->player()) == 0) {
    ORVA_LOG(kError, "[SpaceWork][UploadThreadProc]Can not Edit");
    return Fail(kErrorUserSpaceNoEditablePermission);
  }
  // Saves that another machine has uploaded since must not be replaced without the player's
  // consent.
  const SpaceWorkItem known = work_->GetItem();
  // If this machine knows version 5 of the saves and the record is at 6, another upload came in
  // between.
  const bool is_overtaken = work_->type() == kOrvaSpaceWorkTypeGameSave && known.has_version_id() &&
                            known.version_id() != item_.version_id();
  // The record of a new work already has the version text, although no version is stored yet.
  const bool is_named_so = item_.version_id() != 0 && edits_.Has(ChangeMark::kVersion) &&
                           item_.version() == edits_.version;
  // The same version text is either our own upload whose answer was lost, or a version that is
  // simply taken. The first case is settled by comparing the content later, the second is refused
  // below if there is new content.
  repeats_version_ = is_named_so && MayHaveBeenStored();
  // Without new content, the upload succeeds if the record already has all changes.
  must_be_stored_ = is_named_so && !repeats_version_;
  if (is_overtaken || (must_be_stored_ && HasContent())) return RefuseVersion();
  // The level that the work will have after the edit: the wanted one if it changes, else the one
  // in the record.
  const int32_t level = edits_.Has(ChangeMark::kShareLevel)
                            ? static_cast<int32_t>(edits_.share_level)
                            : static_cast<int32_t>(item_.share_level());
  // The type comes from the record, since the object may not know it yet.
  if (item_.type() == ::orva::SPACE_WORK_TYPE_GAME_INTERNAL &&
      level != kOrvaSpaceWorkShareLevelPublic) {
    ORVA_LOG(kError, "[SpaceWork][UploadThreadProc]GameInternal type only allow public");
    return Fail(kErrorUserSpaceGameInternalNotPublic);
  }
  return true;
}

/// Whether an earlier upload of this machine may have succeeded although its answer was lost.
bool UploadRun::MayHaveBeenStored() const {
  if (work_->type() == kOrvaSpaceWorkTypeGameSave) return false;  // checked by the cloud storage
  // Folders in the note belong to uploads that were never noted as successful. This must be asked
  // before ChooseRootDir adds the folder of the present run, or the answer would be true for every
  // upload.
  return HasContent() ? !BegunFolders().empty() : edits_.may_be_stored;
}

bool UploadRun::CheckReview() {
  const OrvaSpaceWorkID id = work_->GetSpaceWorkID();
  const auto in_check =
      QueryWorksInCheck(caller_, {id}, "[SpaceWork][UploadThreadProc]QueryInCheckStatusRequest");
  // Without an answer, only changes that could touch files under review are held back.
  if (!in_check) return !MayBeReviewed() || Fail(kErrorUserSpaceUpdateFailedWhenUploading);
  if (!in_check->contains(id)) return true;
  // The record in review is only fetched if it may already hold these changes. Later steps then
  // compare with it; without it the upload is refused.
  if (!HasContent() || MayHaveBeenStored()) reviewed_ = QueryRecordInCheck(caller_, item_);
  return reviewed_ ? Proceeds() : RefuseWhileReviewed();
}

/// Whether the files of the work may be under review. They must not change meanwhile.
bool UploadRun::MayBeReviewed() const {
  // Only a work that is private and stays private is sure to have no files in review.
  return HasContent() && (item_.share_level() != ::orva::SPACE_WORK_SHARE_LEVEL_PRIVATE ||
                          edits_.share_level != kOrvaSpaceWorkShareLevelPrivate);
}

/// Content that has come back after a failed upload must not replace what another machine has
/// uploaded since.
bool UploadRun::CheckOldContent() {
  // Content based on version 5 is old when the record is at 7. It may go on only if version 7 was
  // uploaded from this machine.
  const bool is_newest = !edits_.known_version || item_.version_id() <= *edits_.known_version;
  if (is_newest || reviewed_) return true;
  const auto current = FetchDescription(item_);
  if (!current) return Fail(kErrorUserSpaceUpdateFailedWhenUploading);
  return IsFromHere(*current) || RefuseVersion();
}

bool UploadRun::RefuseVersion() {
  ORVA_LOG(kError, "[SpaceWork][UploadThreadProc]version exist");
  return Fail(kErrorUserSpaceVersionOccupied);
}

bool UploadRun::RefuseWhileReviewed() {
  ORVA_LOG(kError, "[SpaceWork][UploadThreadProc]Item is being reviewed, can't upload");
  return Fail(kErrorUserSpaceItemInReview);
}

bool UploadRun::GetTickets() {
  enum : uint32_t { kReadCurrent = 1, kWriteNew = 2, kReadNew = 3 };
  context_.current_version = item_.version_id();
  // If the record is at version 6, the new content becomes 7; a record at 0 gives 1.
  if (HasContent()) context_.next_version = context_.current_version + 1;
  // The current version may lie in another bucket than the new one, and reading and writing need
  // separate tickets, hence three.
  auto tickets = BatchGetTicket(caller_, work_->GetSpaceWorkID(),
                                {{item_.bucket_name(), SignType::kRead, kReadCurrent},
                                 {context_.recommended_bucket, SignType::kWrite, kWriteNew},
                                 {context_.recommended_bucket, SignType::kRead, kReadNew}});
  if (!tickets) {
    ORVA_LOG(kError, "[SpaceWork][UploadThreadProc]SyncGetTickt failed");
    return Fail(kErrorUserSpaceGetTicketFailed);
  }
  context_.read = std::move((*tickets)[kReadCurrent]);
  context_.upload = std::move((*tickets)[kWriteNew]);
  context_.shown = std::move((*tickets)[kReadNew]);
  qos_.With([&](SpaceWorkDownloadQos& qos) { qos.desc_url = DescriptionUrl(); });
  return Proceeds();
}

void UploadRun::Finish() {
  if (edits_.Has(ChangeMark::kContent)) {
    // The note is moved only at the very end. Until the record has been accepted, it is what lets
    // a repeated attempt recognise its own files.
    DescribeInstalledContent();
    NoteSuccess();
  }
  InnerComplete({});
}

/// The game may have changed its files during the upload. The description lists the uploaded ones,
/// so that changed ones are found.
void UploadRun::DescribeInstalledContent() {
  const SpaceWorkLocalPaths formal = work_->GetPaths().formal;
  if (work_->type() != kOrvaSpaceWorkTypeGameSave) {
    // Other works are only described if the installed folder itself was uploaded. Real paths are
    // compared, so a link to that folder counts as the same.
    if (platform::RealPath(edits_.content_folder) != platform::RealPath(formal.content_dir)) return;
    // A review may refuse the version. With the number of the version before it, the files stay
    // until a newer version is accepted.
    --upload_desc_.internal_version;
  }
  // The description may have a lowered number by now, so nothing after this may compare it with
  // the stored one.
  RewriteFormalContent(formal, upload_desc_);
}

void UploadRun::OnProgress(uint64_t total, uint64_t stored, void* /*context*/) {
  ORVA_LOG(kTrace, "[SpaceWork][OnProgress]{}, {}", total, stored);
  // The count is that of the file being sent and replaces the last one. UploadFileToNim adds it to
  // the sum when the file is done.
  current_bytes_ = stored;
  work_->NoteProgress();
}

bool UploadRun::GetNewTicket(std::string* ticket, void* /*context*/) {
  const auto renewed =
      GetTicket(caller_, work_->GetSpaceWorkID(), context_.recommended_bucket, SignType::kWrite);
  // The new signature is also kept in context_, so that the files after this one start with it. On
  // failure the caller's ticket stays unchanged.
  if (renewed) *ticket = context_.upload.sign = renewed->sign;
  return renewed.has_value();
}

}  // namespace pelmo
