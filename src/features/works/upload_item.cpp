// Fills in the record of a work with the changes, and sends it.

#include "base/log.h"
#include "platform/process.h"
#include "work_records/work_records.h"
#include "works/platform_client.h"
#include "works/space_work.h"
#include "works/upload_run.h"

namespace pelmo {
namespace {

/// Fills a list. An empty one becomes a single default element, see `StripSingleDefaultElements`.
template <class List, class Values>
void FillList(const Values& values, bool marks_empty, List* list) {
  list->Clear();
  for (const auto& value : values) *list->Add() = value;
  // Protobuf leaves an empty repeated field out of the message, so the servers couldn't tell an
  // emptied list from an untouched one.
  if (marks_empty && values.empty()) *list->Add() = {};
}

}  // namespace

// Writes the marked changes into the given record and leaves all other fields alone. It changes
// nothing in the run, so IsStoredIn can try the changes on a copy.
void UploadRun::FillItem(::orva::SpaceWorkItem* item, bool is_create) const {
  if (edits_.Has(ChangeMark::kName)) item->set_name(edits_.name);
  if (edits_.Has(ChangeMark::kDescription)) {
    item->mutable_detail()->set_description(edits_.description);
  }
  if (edits_.Has(ChangeMark::kTags)) FillList(edits_.tags, !is_create, item->mutable_tags());
  if (edits_.Has(ChangeMark::kVersion)) item->set_version(edits_.version);
  if (edits_.Has(ChangeMark::kShareLevel)) {
    // A new work starts as private. The level that the player wants follows when SendRecord fills
    // the item again.
    item->set_share_level(is_create ? ::orva::SPACE_WORK_SHARE_LEVEL_PRIVATE
                                    : static_cast<::orva::SpaceWorkShareLevel>(edits_.share_level));
  }
  if (edits_.Has(ChangeMark::kMetadata)) {
    // Merged before the old pairs are cleared, because the merge reads them from the item.
    const auto metadata = MergeMetadata(*item, edits_);
    item->clear_metadatas();
    for (const auto& [key, value] : metadata) {
      auto* pair = item->add_metadatas();
      pair->set_key(key);
      pair->set_value(value);
    }
  }
  if (edits_.Has(ChangeMark::kAssociatedWorks)) {
    FillList(edits_.associated_works, !is_create, item->mutable_children_ids());
  }
  // At creation no picture or file has been uploaded yet, so there are no URLs and no version to
  // enter.
  if (is_create) return;

  if (edits_.Has(ChangeMark::kAdditionalPreviews)) {
    FillList(additional_preview_urls_, true, item->mutable_detail()->mutable_detail_res_url());
  }
  if (edits_.Has(ChangeMark::kPreview)) item->set_preview_url(preview_url_);
  if (!HasContent()) return;
  item->set_file_size(upload_desc_.total_size);
  item->set_bucket_name(context_.recommended_bucket);
  item->set_version_id(context_.next_version);
}

// Decides whether the change goes through a review and whether the player gets a tip. It must run
// before FillItem, since it compares the wanted share level with the one still in item_, and may
// lower the wanted one. A public mod that only gets a new name doesn't become public here, isn't
// private, and so goes to review.
UploadRun::Method UploadRun::ChooseMethod() {
  const auto known = item_.share_level();
  const bool changes_level = edits_.Has(ChangeMark::kShareLevel);
  const auto wanted = edits_.share_level;
  const bool becomes_public = changes_level
                                  ? wanted == kOrvaSpaceWorkShareLevelPublic &&
                                        known != ::orva::SPACE_WORK_SHARE_LEVEL_PUBLIC
                                  : is_new_ && known == ::orva::SPACE_WORK_SHARE_LEVEL_PUBLIC;
  if (becomes_public && item_.type() == ::orva::SPACE_WORK_TYPE_MOD) {
    // The work stays private until its creator has confirmed the change in the platform's client.
    item_.set_share_level(::orva::SPACE_WORK_SHARE_LEVEL_PRIVATE);
    // FillItem copies this level into item_, so lowering only the item would be undone.
    edits_.share_level = kOrvaSpaceWorkShareLevelPrivate;
    return {.review = false, .tip = true};
  }
  const bool will_be_private = changes_level ? wanted == kOrvaSpaceWorkShareLevelPrivate
                                             : known == ::orva::SPACE_WORK_SHARE_LEVEL_PRIVATE;
  return {.review = !will_be_private && item_.type() != ::orva::SPACE_WORK_TYPE_GAME_INTERNAL};
}

// Sends the whole of item_ to the server method with this name; the request and response types
// must belong to that method. It returns false only after it has reported the failure.
template <class Request, class Response>
bool UploadRun::SendEdit(const char* name) {
  Request request;
  *request.mutable_item() = item_;
  Response response;
  const std::string method = std::string("UserSpaceServer.") + name;
  const std::string title = std::string("[SpaceWork][UploadThreadProc]") + name;
  const InvokeResult call = caller_.Invoke({.name = title,
                                            .method = method,
                                            .request = " request:\n{}",
                                            .response = " response:\n{}",
                                            .largest_reply = kLargestRecords},
                                           &request, &response);
  // The servers may have accepted the changes although the answer was lost.
  RemoveMetadataCache(work_->player(), item_.sw_id());
  if (!call.ok) {
    // A failed call doesn't prove that the servers refused the change, unlike the return code
    // below.
    work_->NoteLostAnswer();
    ORVA_LOG(kError, "[SpaceWork][UploadThreadProc]EditSpaceWorkResponse invoke failed with {}",
             call.ResultCode());
    return Fail(call.Result());
  }
  if (response.retcode() != 0) {
    ORVA_LOG(kError,
             "[SpaceWork][UploadThreadProc]EditSpaceWorkResponse response failed with retcode = {}",
             response.retcode());
    return Fail(kErrorUserSpaceEditMethodRspFailed);
  }
  ORVA_LOG(kTrace, "{} success", title);
  // Compiled only for responses that carry an item. The servers' update time is taken over before
  // ApplyEditedItem hands the record to the work.
  if constexpr (requires { response.item(); }) {
    if (response.item().has_last_update_time()) {
      item_.set_last_update_time(response.item().last_update_time());
    }
  }
  return true;
}

// Applies the changes to a copy and compares the bytes; if nothing differs, the record already has
// them. The default elements must go first: removing all tags from a record without tags would
// otherwise add one empty tag and look like a difference.
bool UploadRun::IsStoredIn(const ::orva::SpaceWorkItem& record) const {
  ::orva::SpaceWorkItem wanted = record;
  FillItem(&wanted, false);
  StripSingleDefaultElements(&wanted);
  return wanted.SerializeAsString() == record.SerializeAsString();
}

// With a record under review, or changes that must already be stored, nothing is sent and the run
// only succeeds if the record has them all. Otherwise the item is filled and sent.
bool UploadRun::SendRecord() {
  if (reviewed_) {
    NoteCheck(work_->player(), item_.sw_id());
    return IsStoredIn(*reviewed_) || RefuseWhileReviewed();
  }
  if (must_be_stored_) {
    if (!IsStoredIn(item_)) return RefuseVersion();
    ApplyEditedItem();
    return true;
  }
  const Method method = ChooseMethod();
  FillItem(&item_, false);
  item_.set_computer_name(platform::ComputerName());
  item_.set_game_launched_time(work_->GetSyncFlag());
  // Reviewed changes aren't loaded into the local work, since they are not accepted yet; only the
  // check is noted.
  if (method.review) {
    if (!SendEdit<::orva::EditInCheckSpaceWorkRequest, ::orva::EditInCheckSpaceWorkResponse>(
            "EditInCheckSpaceWork")) {
      return false;
    }
    NoteCheck(work_->player(), item_.sw_id());
  } else {
    if (!SendEdit<::orva::EditSpaceWorkRequest, ::orva::EditSpaceWorkResponse>("EditSpaceWork")) {
      return false;
    }
    ApplyEditedItem();
    if (method.tip) ShowShareLevelChangeTip(caller_, item_.sw_id());
  }
  // Two machines can both pass CheckCurrentVersion before either stores its description. Only now,
  // with both steps done, does the stored text show whose upload has remained.
  if (HasContent() && HasRivals() && !IsDescriptionOurs()) {
    ORVA_LOG(kError, "[SpaceWork][UploadThreadProc]somebody else has uploaded meanwhile");
    return Fail(kErrorUserSpaceVersionOccupied);
  }
  return true;
}

void UploadRun::ApplyEditedItem() {
  work_->ClearLocalMetaCache();
  // item_ still has the default elements that stood for emptied lists, and they must not reach the
  // local work as real values.
  StripSingleDefaultElements(&item_);
  work_->LoadItem(item_);
}

}  // namespace pelmo
