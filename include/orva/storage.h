// A player's saves: files that the game keeps through the library, so that the platform can carry
// them from one machine to the next. It does so before the game starts and after it has ended.
//
//   OrvaResult result;
//   IOrvaFile* file = StorageHvbHelper::Instance().CreateFile("saves/slot1.sav", &result);
//   if (file == nullptr) return Tell(result);
//   file->Write(save.data(), save.size(), &result);
//   file->Close();
//   file->Release();
//
// Each player has saves of his own: sign him in first. Without a player there are none, and every
// operation on them fails. Reading and writing take as long as the disk does.
//
// Names are UTF-8, with "/" or "\" between folders; the library answers them with "\". Those that
// differ only in the case of A to Z are the same save. Write a save in one piece: it takes the
// place of the old one in one step, and a game or a machine that fails in the middle leaves that
// one whole. Who has a file open keeps it as it is when somebody else replaces it; the last one to
// write wins.
#pragma once

#include <cstdint>

#include "orva/component.h"
#include "orva/event.h"
#include "orva/export.h"

namespace pelmo {

class IOrvaStorage;

/// A file of the player's saves. It begins at its first byte, and each operation goes on where the
/// last one ended. `result` may be null.
class IOrvaFile : public IOrvaComponent {
 public:
  virtual const OrvaBaseString& GetFilename() = 0;

  /// Bytes read: fewer than asked for at the end of the file.
  virtual std::uint32_t Read(void* buffer, std::uint32_t size, OrvaResult* result) = 0;
  /// Bytes written. The file ends behind them.
  virtual std::uint32_t Write(const void* buffer, std::uint32_t size, OrvaResult* result) = 0;

  // Up to 100 MiB each, one after the other. `Release` ends the events, but not the writing.

  /// Answered by an `AsyncReadFileResult`.
  virtual OrvaResult AsyncRead(std::uint32_t size, const OrvaBaseString& user_data) = 0;
  /// Answered by an `AsyncWriteFileResult`.
  virtual OrvaResult AsyncWrite(const void* buffer, std::uint32_t size,
                                const OrvaBaseString& user_data) = 0;

  virtual std::uint32_t GetSize() = 0;
  /// Once all that was accepted is written. `Release` does it too.
  virtual void Close() = 0;
};

// In these two, `offset` counts only what `AsyncRead`, or `AsyncWrite`, has moved before.

struct AsyncReadFileResult : OrvaEvent<kAsyncReadFileResult> {
  OrvaBaseString filename;
  OrvaBaseString data;
  std::uint32_t offset = 0;
  std::uint32_t try_read_length = 0;
};

struct AsyncWriteFileResult : OrvaEvent<kAsyncWriteFileResult> {
  OrvaBaseString filename;
  std::uint32_t offset = 0;
  std::uint32_t try_write_length = 0;
  std::uint32_t written_length = 0;
};

/// A large file that lives in the cloud only: written at its end, read anywhere. It needs the place
/// in the cloud that the platform makes for a player's saves: until that has a number
/// (`GetStorageID`) all requests end with `kFailure`.
///
///   OrvaStreamFileOption option{1, 1};
///   IOrvaStreamFile* file = helper.OpenStreamFile("replays/1", option, &result);
///   file->AsyncWrite(bytes, size, "part 1");  // and when the events of all writes are there:
///   if (file->Close() == kSuccess) ...
///   file->Release();
class IOrvaStreamFile : public IOrvaComponent {
 public:
  /// As the cloud knows it: "replays%5C1". Every operation takes this name too.
  virtual const OrvaBaseString& GetFilename() = 0;

  // Less than 100 MiB each, one after the other. What is dropped at the end (`Close`) brings no
  // event.

  /// Answered by an `AsyncReadStreamFileResult`.
  virtual OrvaResult AsyncRead(std::int32_t offset, std::uint32_t size,
                               const OrvaBaseString& user_data) = 0;
  /// Answered by an `AsyncWriteStreamFileResult`.
  virtual OrvaResult AsyncWrite(const void* buffer, std::uint32_t size,
                                const OrvaBaseString& user_data) = 0;
  /// The size that this machine has recorded: 0 or outdated when another machine has written the
  /// file since. `AsyncListStreamFiles` tells the real size.
  virtual std::uint64_t GetSize() = 0;

  /// Ends reading and writing for good. Writes that still wait are dropped: 1011014. A file that
  /// was to replace another one lacks them then, and the other one stays. 1011014 and 1011015 also
  /// say that a write or a read is just under way: close the file again after its event.
  virtual OrvaResult Close() = 0;
  /// Ends them likewise, and leaves the file as it is. `Release` does it too.
  virtual void Cancel() = 0;
};

// Stream files take the cloud: 1010008 while the platform is offline, 1011021 where cloud storage
// is off for the game, 1011022 where it is off for the player.

struct OrvaStreamFileOption {
  /// Not 0: the file gets its name when it is closed, and a file that has it stays until then.
  std::uint32_t use_temp_object = 0;
  std::uint32_t open_mode = 0;  // 0 to read, 1 to write anew, 2 to append
};

struct AsyncReadStreamFileResult : OrvaEvent<kAsyncReadStreamFileResult> {
  OrvaBaseString filename;
  OrvaBaseString data;
  std::int32_t offset = 0;
  std::uint32_t try_read_length = 0;
};

struct AsyncWriteStreamFileResult : OrvaEvent<kAsyncWriteStreamFileResult> {
  OrvaBaseString filename;
  std::int32_t offset = 0;
  std::uint32_t try_write_length = 0;
  std::uint32_t written_length = 0;
};

struct OrvaStreamFileInfo {
  OrvaBaseString filename;
  std::uint64_t file_size = 0;
};

struct OrvaListStreamFileOption {
  std::uint32_t start_index = 0;
  std::uint32_t num_files = UINT32_MAX;  // that is all
};

struct AsyncListFileResult : OrvaEvent<kAsyncListFileResult> {
  OrvaArray<OrvaStreamFileInfo> file_list;
  std::uint32_t start_index = 0;  // this and the next one as they were asked for
  std::uint32_t num_files = 0;
  std::uint32_t all_file_num = 0;  // how many match the pattern
};

struct AsyncRenameStreamFileResult : OrvaEvent<kAsyncRenameStreamFileResult> {
  OrvaBaseString old_filename;
  OrvaBaseString new_filename;
};

struct AsyncDeleteStreamFileResult : OrvaEvent<kAsyncDeleteStreamFileResult> {
  OrvaBaseString filename;
};

/// In bytes, as the platform's client has told; 0 before that. The result is 1011009 when the
/// player's saves need more than he has: they are written here all the same, but the cloud does not
/// take them.
struct AsyncQueryQuotaResult : OrvaEvent<kAsyncQueryQuotaResult> {
  std::uint64_t total_quota = 0;
  std::uint64_t available_quota = 0;
};

struct OrvaSyncFileOption {
  bool no_upload = false;  // keep the save on this machine; `CreateFile` resets this
};

/// What the setters of `IOrvaSpaceWork` take ("orva/space_work.h").
struct OrvaShareStorageToSpaceWorkOption {
  std::uint32_t type = 0;  // not read: it is a mod
  OrvaBaseString name;
  OrvaBaseString description;
  OrvaBaseString preview_path;
  OrvaBaseString version;
  OrvaArray<OrvaBaseString> tags;
  std::uint32_t share_level = 0;  // an `EnumOrvaSpaceWorkShareLevel`
  OrvaBaseString metadata_key;
  OrvaBaseString metadata_value;
};

struct ShareStorageToSpaceWorkResult : OrvaEvent<kShareStorageToSpaceWorkResult> {
  std::uint64_t space_work_id = 0;
};

class IOrvaStorageHelper {
 public:
  virtual ~IOrvaStorageHelper() = default;

  /// Null when there is no such save. End the file with its `Release`.
  virtual IOrvaFile* OpenFile(const OrvaBaseString& name, OrvaResult* result) = 0;
  /// An existing save reads as empty; the first `Write` or `Close` replaces it. Returns null for a
  /// name that isn't valid UTF-8 or is longer than 1,000 bytes, since the save could not be stored
  /// on the player's other machines.
  virtual IOrvaFile* CreateFile(const OrvaBaseString& name, OrvaResult* result) = 0;
  virtual bool IsFileExist(const OrvaBaseString& name) = 0;
  virtual bool ListFiles(OrvaArray<OrvaBaseString>* names) = 0;
  virtual OrvaResult RemoveFile(const OrvaBaseString& name) = 0;
  /// Whether the cloud has the save as it is.
  virtual bool FilePersisted(const OrvaBaseString& name) = 0;
  /// When it was last written, in seconds since 1970.
  virtual OrvaResult GetFileTimestamp(const OrvaBaseString& name, std::uint64_t* time_stamp) = 0;
  virtual std::uint32_t GetFileCount() = 0;
  /// In the order of their names, from index 0.
  virtual OrvaResult GetFileNameAndSize(std::uint32_t index, OrvaBaseString* name,
                                        std::uint64_t* size) = 0;

  /// Answered by an `AsyncQueryQuotaResult`. 1010008 while the platform is offline.
  virtual OrvaResult AsyncQueryQuota() = 0;
  /// For a save that there is.
  virtual OrvaResult SetSyncFileOption(const OrvaBaseString& name,
                                       const OrvaSyncFileOption& option) = 0;
  // As the platform's client has told; true before that.

  virtual bool IsCloudStorageEnabledForApp() = 0;
  virtual bool IsCloudStorageEnabledForPlayer() = 0;

  /// Uploads all saves as a work of the player's. Answered by a `ShareStorageToSpaceWorkResult`; a
  /// `SyncSpaceWorkResult` of the library's own comes before it. `kFailure` while it is under way.
  virtual OrvaResult FileShareToSpaceWork(const OrvaShareStorageToSpaceWorkOption* option,
                                          const OrvaBaseString& user_data) = 0;

  /// Each call that answers a file needs a `Release`, also when it is the same file.
  virtual IOrvaStreamFile* OpenStreamFile(const OrvaBaseString& name,
                                          const OrvaStreamFileOption& option,
                                          OrvaResult* result) = 0;
  /// Those whose names match the pattern, in which "*" stands for any text. Answered by an
  /// `AsyncListFileResult`.
  virtual OrvaResult AsyncListStreamFiles(const OrvaBaseString& pattern,
                                          const OrvaListStreamFileOption& option,
                                          const OrvaBaseString& user_data) = 0;
  /// Answered by an `AsyncRenameStreamFileResult`.
  virtual OrvaResult AsyncRenameStreamFile(const OrvaBaseString& name,
                                           const OrvaBaseString& new_name,
                                           const OrvaBaseString& user_data) = 0;
  /// Answered by an `AsyncDeleteStreamFileResult`.
  virtual OrvaResult AsyncDeleteStreamFile(const OrvaBaseString& name,
                                           const OrvaBaseString& user_data) = 0;

  // These do nothing.

  virtual std::uint32_t ReservedFirst(std::uint32_t) = 0;
  virtual std::uint32_t ReservedSecond(std::uint32_t, std::uint32_t) = 0;
};

/// What the platform's program ("orva/platform_side.h") needs beside that.
class IStorageHvbHelper : public IOrvaStorageHelper {
 public:
  /// Carries saves between this machine and the cloud. End it with its `Release`.
  virtual IOrvaStorage* CreateRemoteStorage() = 0;

  virtual void SetCloudStorageEnabledForPlayer(OrvaGameID game_id, bool enabled) = 0;
  virtual void SetCloudStorageEnabledForApp(OrvaGameID game_id, bool enabled) = 0;
  /// Tells a running game of both. False when none is connected.
  virtual bool SyncCloudStorageEnabledInfoToGame(OrvaGameID game_id) = 0;

  /// The space work that holds the saves of a game; 0 changes nothing.
  virtual void SetStorageID(OrvaGameID game_id, std::uint64_t storage_id) = 0;
  virtual std::uint64_t GetStorageID(OrvaGameID game_id) = 0;
};

class StorageHvbHelper : public IStorageHvbHelper {
 public:
  ORVA_API static StorageHvbHelper& Instance();
};

}  // namespace pelmo
