// Brings a game's changes to the platform: makes the work there if it is new, puts files,
// description and previews into the object store, and then changes the record.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <optional>
#include <stop_token>
#include <string>
#include <vector>

#include "orva/share/proto/cs/user_space_message.pb.h"
#include "upload/nim_uploader.h"
#include "work_records/signatures.h"
#include "works/sync_run.h"
#include "works/work_edits.h"

namespace pelmo {

class UploadRun final : public SyncRun, public NimListener {
 public:
  UploadRun(SyncStart start, SpaceWorkEdits edits);

  /// Ends a run at once that still waits for its turn.
  OrvaResult Cancel() override;
  void Release() override { Cancel(); }
  OrvaSpaceWorkSyncProgress GetProgress() const override;

 private:
  /// Leave to use the store, and what the new version is called there.
  struct UploadContext {
    std::string recommended_bucket;
    TicketResult read;    // of the current version
    TicketResult upload;  // its signature may be renewed meanwhile
    TicketResult shown;   // where others will read the new version
    uint32_t current_version = 0;
    uint32_t next_version = 0;  // 0: the content stays
  };

  void Run() override;
  uint64_t GetTransferredBytes() const override { return stored_bytes_ + current_bytes_; }
  /// What went wrong ends the run, with its reason.
  bool Fail(OrvaResult result, SpaceWorkProcessErrorCode step = kStepNone);
  bool Proceeds();

  // The steps, as they follow each other. False when the run has ended.
  bool Prepare();
  bool Create();
  bool FetchRecord();
  bool CheckPermission();
  bool CheckReview();
  bool MayHaveBeenStored() const;
  bool RefuseWhileReviewed();
  bool GetTickets();
  bool UploadNewVersionFiles();
  bool UploadPreviews();
  bool SendRecord();
  void Finish();

  // Content (upload_contents.cpp).
  bool HasContent() const { return edits_.Has(ChangeMark::kContent) && !is_content_stored_; }
  /// Two machines may upload at the same time, once both can know of the work. Their files then lie
  /// apart.
  bool HasRivals() const { return !is_new_; }
  /// Folders in the store that uploads of this machine have begun to fill, since the last one that
  /// is known to have succeeded.
  std::vector<std::string> BegunFolders() const;
  void ForgetBegunFolders() const;
  std::string ChooseRootDir() const;
  bool HasReachableFiles() const;
  OrvaResult GenerateUploadDescFile(SpaceWorkProcessErrorCode* step);
  bool LookForStoredContent();
  OrvaResult UploadContents();
  OrvaResult UploadOnePreview(const std::string& path, std::string* url);
  OrvaResult UploadFileToNim(NimUploadRequest request);
  /// `kSuccess` while nobody else has uploaded a newer one.
  OrvaResult CheckCurrentVersion();
  std::string DescriptionUrl() const {
    return GetDescDownloadUrl(context_.upload.url, context_.next_version);
  }
  bool IsDescriptionOurs();

  // The record (upload_item.cpp).
  struct Method {
    bool review = false;
    bool tip = false;
  };
  Method ChooseMethod();
  /// A new work gets less at first: the rest follows with its first change.
  void FillItem(::orva::SpaceWorkItem* item, bool is_create) const;
  template <class Request, class Response>
  bool SendEdit(const char* name);
  void ApplyEditedItem();
  bool IsAlreadyReviewed() const;

  void OnProgress(uint64_t total, uint64_t stored, void* context) override;
  bool GetNewTicket(std::string* ticket, void* context) override;

  SpaceWorkEdits edits_;
  bool is_new_ = false;

  // After an upload whose last answer was lost.
  bool repeats_version_ = false;                   // the record names the version already
  bool is_content_stored_ = false;                 // and it has the same files
  std::optional<::orva::SpaceWorkItem> reviewed_;  // the record that the platform checks now

  ::orva::SpaceWorkItem item_;  // as it is to become
  UploadContext context_;
  ContentDescription upload_desc_;
  std::string preview_url_;
  std::vector<std::string> additional_preview_urls_;

  std::atomic<bool> has_begun_ = false;
  std::stop_source stop_;  // also given when the library stops
  std::stop_callback<std::function<void()>> on_library_stop_;
  std::atomic<uint64_t> total_bytes_ = 0;
  std::atomic<uint64_t> stored_bytes_ = 0;   // of objects that are in the store
  std::atomic<uint64_t> current_bytes_ = 0;  // of the one under way
};

/// What a game is told of an error of the uploader.
OrvaResult MapUploaderError(uint32_t code);

}  // namespace pelmo
