// Uploads the changes that a game has made to a work. The run creates a new work on the servers
// first, stores files, description and previews in the object store, and then changes the record.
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

  /// A run that is still waiting for its turn ends without it.
  OrvaResult Cancel() override;
  void Release() override { Cancel(); }
  OrvaSpaceWorkSyncProgress GetProgress() const override;

 private:
  /// The signatures for the object store, and the number of the new version.
  struct UploadContext {
    std::string recommended_bucket;
    TicketResult read;    // of the current version
    TicketResult upload;  // renewed when it expires
    TicketResult shown;   // for players who download the new version
    uint32_t current_version = 0;
    uint32_t next_version = 0;  // 0 when the content doesn't change
  };

  void Run() override;
  uint64_t GetTransferredBytes() const override { return stored_bytes_ + current_bytes_; }
  /// Ends the run as failed, and returns false.
  bool Fail(OrvaResult result, SpaceWorkProcessErrorCode step = kStepNone);
  bool Proceeds();

  // The steps in their order. They return false when the run has ended.
  bool Prepare();
  bool Create();
  bool FetchRecord();
  bool CheckPermission();
  bool CheckReview();
  bool CheckOldContent();
  bool MayHaveBeenStored() const;
  bool MayBeReviewed() const;
  bool RefuseWhileReviewed();
  bool RefuseVersion();
  bool GetTickets();
  bool CheckPreviews();
  bool UploadNewVersionFiles();
  bool UploadPreviews();
  bool SendRecord();
  void Finish();
  void DescribeInstalledContent();

  // Content (upload_contents.cpp).
  bool HasContent() const { return edits_.Has(ChangeMark::kContent) && !is_content_stored_; }
  /// Whether another machine may upload the same work at the same time. The files must then have
  /// separate folders.
  bool HasRivals() const { return !is_new_; }
  /// The folders in the store that failed uploads of this machine have used since the last
  /// successful one.
  std::vector<std::string> BegunFolders() const;
  /// Whether this machine has uploaded the version: in its last successful upload, or in one since.
  bool IsFromHere(const ContentDescription& stored) const;
  void NoteSuccess() const;
  std::string ChooseRootDir() const;
  OrvaResult CheckLinks() const;
  OrvaResult GenerateUploadDescFile(SpaceWorkProcessErrorCode* step);
  /// Reads the description of a record's version from the store; nothing when that fails.
  std::optional<ContentDescription> FetchDescription(const ::orva::SpaceWorkItem& record) const;
  bool LookForStoredContent();
  OrvaResult UploadContents();
  OrvaResult UploadOnePreview(const std::string& path, std::string* url);
  OrvaResult UploadFileToNim(NimUploadRequest request);
  /// `kSuccess` unless another machine has uploaded a newer version.
  OrvaResult CheckCurrentVersion();
  std::string DescriptionUrl() const {
    return GetDescDownloadUrl(context_.upload.url, context_.next_version);
  }
  bool IsDescriptionOurs();

  // The record (upload_item.cpp).
  struct Method {
    bool review = false;  // the platform checks the changes before others see them
    bool tip = false;     // the platform's client asks the creator whether to make the mod public
  };
  Method ChooseMethod();
  /// Writes the changes into a record. The request that creates a work has only a part of them; the
  /// others follow with an edit.
  void FillItem(::orva::SpaceWorkItem* item, bool is_create) const;
  template <class Request, class Response>
  bool SendEdit(const char* name);
  void ApplyEditedItem();
  /// Whether the record already has the changes.
  bool IsStoredIn(const ::orva::SpaceWorkItem& record) const;

  void OnProgress(uint64_t total, uint64_t stored, void* context) override;
  bool GetNewTicket(std::string* ticket, void* context) override;

  SpaceWorkEdits edits_;
  bool is_new_ = false;

  // These are set when an earlier upload may have succeeded without getting its last answer.
  bool repeats_version_ = false;                   // the record already has this version
  bool is_content_stored_ = false;                 // the version has the same files
  bool must_be_stored_ = false;                    // the record may only have them already
  std::optional<::orva::SpaceWorkItem> reviewed_;  // the record that is under review

  ::orva::SpaceWorkItem item_;  // the new record
  UploadContext context_;
  ContentDescription upload_desc_;
  std::string preview_url_;
  std::vector<std::string> additional_preview_urls_;

  std::atomic<bool> has_begun_ = false;
  std::stop_source stop_;  // also requested when the library stops
  std::stop_callback<std::function<void()>> on_library_stop_;
  std::atomic<uint64_t> total_bytes_ = 0;
  std::atomic<uint64_t> stored_bytes_ = 0;   // of complete objects
  std::atomic<uint64_t> current_bytes_ = 0;  // of the current object
};

/// Returns the result for an error of the uploader.
OrvaResult MapUploaderError(uint32_t code);

}  // namespace pelmo
