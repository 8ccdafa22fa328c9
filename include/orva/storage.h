// A player's saves: files that the game stores through the library, so that the platform can
// synchronise them between the player's machines. The platform's client does this before the game
// starts and after it has ended. Without the client, the saves stay on their machine unless the
// game synchronises them itself ("orva/remote_storage.h").
//
//   OrvaResult result;
//   IOrvaFile* file = StorageHvbHelper::Instance().CreateFile("saves/slot1.sav", &result);
//   if (file == nullptr) return Tell(result);
//   file->Write(save.data(), save.size(), &result);
//   file->Close();
//   file->Release();
//
// Each player has separate saves. Wait until `GetLoggedUserID` ("orva/login_helper.h") succeeds,
// some frames after the start: before that every operation fails, but `IsFileExist` and
// `GetFileCount` answer as if there were no saves. `RemoteStorageGameInfo`
// ("orva/remote_storage.h") says in which folder the saves lie.
//
// Reading and writing wait for the disk. Keep saves few, and put many small pieces into one: 1,000
// saves take 10 seconds to write, and half a minute to fetch on another machine. They can be
// written until `OrvaFinalize`, also in destructors of global objects.
//
// Names are UTF-8, with "/" or "\" between folders; the library returns them with "\". Names that
// differ only in the case of A to Z mean the same save. Write a save with a single call: it then
// replaces the old one in one step, and if the game or the machine fails meanwhile, the old one
// stays complete. An open file keeps its content when the save is replaced; the last writer wins.
//
// When a save doesn't exist yet, the result is `kErrorFileNotFound`, or `kErrorFolderNotFound` if
// the folder in its name doesn't exist either. A new player gets the second one for
// every name. A full disk is reported as `kErrorDiskFull`.
#pragma once

#include <cstdint>

#include "orva/component.h"
#include "orva/event.h"
#include "orva/export.h"

namespace pelmo {

class IOrvaStorage;

/// An open save. Reading and writing start at the first byte and continue where the last call has
/// ended. `result` may be null.
class IOrvaFile : public IOrvaComponent {
 public:
  // Games call these operations by position: a new one comes last.

  virtual const OrvaBaseString& GetFilename() = 0;

  /// Returns the number of bytes read, which is smaller than `size` at the end of the file.
  virtual std::uint32_t Read(void* buffer, std::uint32_t size, OrvaResult* result) = 0;
  /// Returns the number of bytes written. The file ends after them.
  virtual std::uint32_t Write(const void* buffer, std::uint32_t size, OrvaResult* result) = 0;

  // These run one after the other, with up to 100 MiB each. After `Release` only events that are
  // already on their way still come, but the waiting writes are completed.

  /// Answered by an `AsyncReadFileResult`.
  virtual OrvaResult AsyncRead(std::uint32_t size, const OrvaBaseString& user_data) = 0;
  /// Answered by an `AsyncWriteFileResult`.
  virtual OrvaResult AsyncWrite(const void* buffer, std::uint32_t size,
                                const OrvaBaseString& user_data) = 0;

  virtual std::uint32_t GetSize() = 0;
  /// Closes the file after the waiting writes. `Release` does this, too.
  virtual void Close() = 0;
};

// In the next two events, `offset` is the number of bytes that earlier calls of `AsyncRead` or
// `AsyncWrite` have transferred.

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

/// A large file that is stored in the cloud only. It is written at its end and can be read
/// anywhere. Stream files belong to the player's saves in the cloud. All requests end with
/// `kFailure` until the platform has created a place for these (`GetStorageID`).
///
///   OrvaStreamFileOption option{1, 1};
///   IOrvaStreamFile* file = helper.OpenStreamFile("replays/1", option, &result);
///   file->AsyncWrite(bytes, size, "part 1");  // and when the events of all writes are there:
///   if (file->Close() == kSuccess) ...
///   file->Release();
class IOrvaStreamFile : public IOrvaComponent {
 public:
  // Games call these operations by position: a new one comes last.

  /// The name in the cloud, such as "replays%5C1". All operations accept this name, too.
  virtual const OrvaBaseString& GetFilename() = 0;

  // These run one after the other, with less than 100 MiB each. Requests that `Close` drops have no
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

  /// Ends reading and writing. When this drops waiting writes, it returns
  /// `kErrorStreamWritesCanceled`, and an incomplete file doesn't replace the old one. This result
  /// and `kErrorStreamReadsCanceled` are also returned while a write or a read is running: call
  /// `Close` again after its event.
  virtual OrvaResult Close() = 0;
  /// Ends reading and writing, and leaves the old file as it is. `Release` does this, too.
  virtual void Cancel() = 0;
};

// Stream files fail with `kErrorPlatformOffline` while the platform is offline, and with
// `kErrorStorageOffForApp` or `kErrorStorageOffForPlayer` when the cloud storage is disabled.

struct OrvaStreamFileOption {
  /// When not 0, the file gets its name when it is closed, and an existing file stays until then.
  std::uint32_t use_temp_object = 0;
  std::uint32_t open_mode = 0;  // 0: read, 1: write a new file, 2: append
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
  std::uint32_t num_files = UINT32_MAX;  // all
};

struct AsyncListFileResult : OrvaEvent<kAsyncListFileResult> {
  OrvaArray<OrvaStreamFileInfo> file_list;
  std::uint32_t start_index = 0;  // this and the next member are those of the request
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

/// Sizes in bytes. The quota comes from the platform's client: a total of 0 means that it isn't
/// known, whatever the result. The result is `kErrorQuotaExceeded` when the saves are larger than
/// the quota. They can still be written on this machine, but not be uploaded.
struct AsyncQueryQuotaResult : OrvaEvent<kAsyncQueryQuotaResult> {
  std::uint64_t total_quota = 0;
  std::uint64_t available_quota = 0;
};

struct OrvaSyncFileOption {
  bool no_upload = false;  // keep the save on this machine; `CreateFile` resets this
};

/// The arguments for the setters of a new work ("orva/space_work.h").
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
  // Other interfaces derive from this one: it never gets another operation.

  virtual ~IOrvaStorageHelper() = default;

  /// Returns null when the save doesn't exist. End with the file's `Release`.
  virtual IOrvaFile* OpenFile(const OrvaBaseString& name, OrvaResult* result) = 0;
  /// An existing save reads as empty; the first `Write` or `Close` replaces it. Returns null for a
  /// name that isn't valid UTF-8 or is longer than 1,000 bytes, since the save could not be stored
  /// on the player's other machines.
  virtual IOrvaFile* CreateFile(const OrvaBaseString& name, OrvaResult* result) = 0;
  virtual bool IsFileExist(const OrvaBaseString& name) = 0;
  virtual bool ListFiles(OrvaArray<OrvaBaseString>* names) = 0;
  /// Release the save first: a write through a file that is still open brings it back.
  virtual OrvaResult RemoveFile(const OrvaBaseString& name) = 0;
  /// Whether the cloud has the current content of the save.
  virtual bool FilePersisted(const OrvaBaseString& name) = 0;
  /// The time of the last write, in seconds since 1970.
  virtual OrvaResult GetFileTimestamp(const OrvaBaseString& name, std::uint64_t* time_stamp) = 0;
  virtual std::uint32_t GetFileCount() = 0;
  /// The saves are ordered by name, from index 0.
  virtual OrvaResult GetFileNameAndSize(std::uint32_t index, OrvaBaseString* name,
                                        std::uint64_t* size) = 0;

  /// Answered by an `AsyncQueryQuotaResult`. `kErrorPlatformOffline` while the platform is offline.
  virtual OrvaResult AsyncQueryQuota() = 0;
  /// The save must exist.
  virtual OrvaResult SetSyncFileOption(const OrvaBaseString& name,
                                       const OrvaSyncFileOption& option) = 0;
  // These settings come from the platform's client, and are true before it has sent them.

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
  // Games call these operations by position: a new one comes last.

  /// Carries saves between this machine and the cloud. End it with its `Release`.
  /// Null before the library has been started.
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
