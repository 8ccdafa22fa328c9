// Stream files: files that are stored in the cloud only. The game refers to them by name.
#include "base/catch_all.h"
#include "base/log.h"
#include "core/operation.h"
#include "core/sdk_global.h"
#include "orva/callback_mgr.h"
#include "storage/storage_helper.h"
#include "storage/stream_list.h"
#include "tasks/stop.h"

namespace pelmo {
namespace {

// Counted on the name as StreamFileName converts it, not as the game spells it. A space becomes
// "%20" there, so it uses up three of the 255.
constexpr size_t kLongestName = 255;

/// The store would use other names as folders.
bool IsStreamFileName(const std::string& name) {
  return !name.empty() && name != "." && name != "..";
}

bool IsOffline(const char* operation) {
  // ORVA_FAIL yields its first argument, so this logs the refused call and returns true in one
  // statement.
  if (!OrvaSDKGlobal::Instance().IsPlatformOffline()) return false;
  return ORVA_FAIL(true, "[OrvaRemoteStorage][StorageHvbHelper::{}]Failed, Offlinemode", operation);
}

/// Creates an event without a player and a game, as all stream file events are.
template <class Event>
std::unique_ptr<Event> NewStreamEvent(const std::string& user_data, OrvaResult result) {
  auto event = std::make_unique<Event>();
  event->user_data = user_data;
  event->result = result;
  return event;
}

}  // namespace

// ---- Open files --------------------------------------------------------------------------------

/// Checks whether the player can use stream files now.
OrvaResult StorageHvbHelperImpl::CheckStreamFiles(const char* operation) {
  // Checked first, and without a log entry, because a call during shutdown is no error of the
  // game. The app's setting comes before the player's, so where both are off the app's error is
  // reported.
  if (is_shut_down_ || IsStopping()) return kFailure;
  if (!IsCloudStorageEnabledForApp()) {
    return ORVA_FAIL(kErrorStorageOffForApp,
                     "[OrvaRemoteStorage][StorageHvbHelper::{}]IsCloudStorageEnabledForApp false",
                     operation);
  }
  if (!IsCloudStorageEnabledForPlayer()) {
    return ORVA_FAIL(
        kErrorStorageOffForPlayer,
        "[OrvaRemoteStorage][StorageHvbHelper::{}]IsCloudStorageEnabledForPlayer false", operation);
  }
  return kSuccess;
}

std::shared_ptr<StreamPlace> StorageHvbHelperImpl::CurrentStreamPlace() {
  // Returns null when there is no game, no folder or no matching player, and callers have to check
  // for it.
  if (CurrentGame() == 0 || is_shut_down_) return nullptr;
  NimOwner owner = NimOwner::Now(GetStorageID(CurrentGame()));
  auto folder = Folder();
  // The owner and the folder are fetched one after the other, and the player may change in
  // between. The comparison comes last, so that a place isn't built for an owner who is no longer
  // the current player.
  if (!folder || owner.player != CurrentPlayer()) return nullptr;
  return std::make_shared<StreamPlace>(std::move(owner), std::move(folder));
}

std::shared_ptr<OrvaStorageStreamFile> StorageHvbHelperImpl::OpenedStreamFile(
    const std::string& name, const OrvaStreamFileOption* option) {
  using File = std::shared_ptr<OrvaStorageStreamFile>;
  // AddHolder is called while the map is locked, and its answer decides. A file whose last holder
  // has just released it may still be in the map, but it counts as not found here, and a new
  // object then takes over its entry.
  const auto find = [&](auto& files) {
    const auto found = files.find(name);
    return found != files.end() && found->second->AddHolder() ? found->second : File();
  };
  // An open file is shared and keeps the options it was first opened with; the ones given now are
  // ignored. Opening "a" to write and then to read gives the same object twice, and both callers
  // can write.
  if (File file = open_stream_files_.With(find)) {
    ORVA_LOG(kTrace,
             "[OrvaRemoteStorage][StorageHvbHelper::OpenStreamFile]already open, Input Param1: {}, "
             "Param2 is a Output Param",
             name);
    return file;
  }
  auto place = CurrentStreamPlace();
  if (!place) return nullptr;
  const File opened = OrvaStorageStreamFile::Open(
      std::move(place), name, option != nullptr ? *option : OrvaStreamFileOption());
  // Renaming and deleting pass no options. Their files stay out of the map, or else a game that
  // opens the name meanwhile would get a file with default options in place of those it asked for.
  if (option != nullptr) open_stream_files_.With([&](auto& files) { files[name] = opened; });
  return opened;
}

OrvaStorageStreamFile* StorageHvbHelperImpl::OpenStreamFile(std::string_view name,
                                                            const OrvaStreamFileOption* option,
                                                            OrvaResult* result) {
  if (IsOffline("OpenStreamFile")) {
    *result = kErrorPlatformOffline;
    return nullptr;
  }
  // Spellings that convert to the same name mean the same file, as "a/b" and "a\b" do. From here
  // on the converted name is the key for the map and the queues.
  const std::string file_name = StreamFileName(name);
  if (file_name.size() > kLongestName) {
    *result = kErrorStreamNameTooLong;
    return ORVA_FAIL(nullptr,
                     "[OrvaRemoteStorage][StorageHvbHelper::OpenStreamFile]namne's length too "
                     "long, Input Param1: {}(formatto:{}),  Param2 is a Output Param",
                     name, file_name);
  }
  *result = CheckStreamFiles("OpenStreamFile");
  if (*result != kSuccess) return nullptr;
  const auto file = IsStreamFileName(file_name) ? OpenedStreamFile(file_name, option) : nullptr;
  // The plain pointer stays valid after the local shared pointer is gone, because the holder just
  // added or created keeps the object alive. Whoever receives it must call Release once.
  if (file) return file.get();
  *result = kErrorOpenFileFailed;
  return ORVA_FAIL(nullptr,
                   "[OrvaRemoteStorage][StorageHvbHelper::OpenStreamFile]orva_file->initialize "
                   "failed");
}

IOrvaStreamFile* StorageHvbHelperImpl::OpenStreamFile(const OrvaBaseString& name,
                                                      const OrvaStreamFileOption& option,
                                                      OrvaResult* result) {
  ORVA_LOG(kTrace,
           "[OrvaRemoteStorage][StorageHvbHelper::OpenStreamFile] Callfilename:{},"
           "OrvaStreamFileOption,para1:{},para2:{}",
           name.text(), option.open_mode, option.use_temp_object);
  // The overload writes its result without a check for null, while the game may pass null, hence
  // the local variable.
  OrvaResult outcome;
  IOrvaStreamFile* const file = OpenStreamFile(std::string_view(name), &option, &outcome);
  if (result != nullptr) *result = outcome;
  return file;
}

// Searches by address and not by name: the name may belong to a newer object by now, which must
// stay in the map. It does nothing for a file that was opened without options.
void StorageHvbHelperImpl::ForgetStreamFile(const OrvaStorageStreamFile& file) {
  std::shared_ptr<OrvaStorageStreamFile> forgotten;  // destroyed without the lock
  open_stream_files_.With([&](auto& files) {
    for (auto known = files.begin(); known != files.end(); ++known) {
      if (known->second.get() != &file) continue;
      forgotten = std::move(known->second);
      files.erase(known);
      return;
    }
  });
}

void StorageHvbHelperImpl::CancelStreamFiles() {
  // The map is emptied before the files are told, so an open that comes in meanwhile can't find a
  // file of the player who is leaving.
  for (const auto& [name, file] : open_stream_files_.Exchange({})) file->Abandon();
}

void StorageHvbHelperImpl::PostStreamTask(const std::string& name, Task task) {
  // Each name has its own queue, and 0 stands for one that doesn't exist yet. The lock is held
  // while posting, so that two first tasks for a name can't both start from 0 and land in
  // different queues.
  stream_queues_.With([&](auto& queues) {
    uint32_t& queue = queues[name];
    queue = PostQueuedAsyncTask(queue, std::move(task));
  });
}

void StorageHvbHelperImpl::PostFinishClose(const std::shared_ptr<StreamPlace>& place,
                                           const std::string& name) {
  const auto count = [this](int change) {
    const std::lock_guard lock(closes_lock_);
    // Adding -1 works through unsigned wrap-around: with 3 closes left, 3 + 4294967295 gives 2.
    unfinished_closes_ += static_cast<uint32_t>(change);
    closes_finished_.notify_all();
  };
  // Counted before the task is posted; otherwise AwaitFinishedCloses could see 0 while a close is
  // still queued. The matching count(-1) stands outside CatchAll, so an exception from FinishClose
  // doesn't leave the count too high.
  count(1);
  PostStreamTask(name, [=] {
    CatchAll("[StorageHvbHelper::PostFinishClose]", [&] { place->FinishClose(name); });
    count(-1);
  });
}

void StorageHvbHelperImpl::AwaitFinishedCloses(std::chrono::steady_clock::time_point end) {
  std::unique_lock lock(closes_lock_);
  // Returns at the end time even if closes are left, and doesn't tell the caller which of the two
  // has happened.
  closes_finished_.wait_until(lock, end, [this] { return unfinished_closes_ == 0; });
}

void StorageHvbHelperImpl::FinishClosesOfLastGames() {
  if (Settings(CurrentGame()).storage_id == 0) return;
  PostAsyncTask([this] {
    const auto place = CurrentStreamPlace();
    const auto names = place ? place->FilesWithoutName() : std::vector<std::string>();
    // The names are checked first, so a game that has nothing left to finish doesn't log errors
    // about being offline or switched off.
    if (names.empty() || IsOffline("FinishClosesOfLastGames") ||
        CheckStreamFiles("FinishClosesOfLastGames") != kSuccess) {
      return;
    }
    for (const std::string& name : names) PostFinishClose(place, name);
  });
}

// ---- Lists -------------------------------------------------------------------------------------

OrvaResult StorageHvbHelperImpl::AsyncListStreamFiles(const OrvaBaseString& pattern,
                                                      const OrvaListStreamFileOption& option,
                                                      const OrvaBaseString& user_data) {
  ORVA_LOG(kTrace, "[OrvaRemoteStorage][StorageHvbHelper::AsyncListStreamFiles] Call");
  if (IsOffline("AsyncListStreamFiles")) return kErrorPlatformOffline;
  if (const OrvaResult result = CheckStreamFiles("AsyncListStreamFiles"); result != kSuccess) {
    return result;
  }
  // Taken now and not on the worker, so the list is that of the player who asked, even if the
  // player changes before the task runs.
  const auto place = CurrentStreamPlace();
  if (!place) {
    return ORVA_FAIL(kFailure,
                     "[OrvaRemoteStorage][StorageHvbHelper::AsyncListStreamFiles] orva id 0");
  }
  return PostOperation([=, pattern = std::string(pattern), user_data = std::string(user_data)] {
    // Starts as a failure; DoListStreamFileImpl changes it to success once it has listed the
    // objects. It also reads the two fields set below to choose the page: start 1 and number 2
    // select the entries with index 1 and 2.
    auto event = NewStreamEvent<AsyncListFileResult>(user_data, kFailure);
    event->start_index = option.start_index;
    event->num_files = option.num_files;
    DoListStreamFileImpl(*place, pattern, event.get());
    CallbackMgr::Instance().FireEvent(std::move(event));
  });
}

// ---- Changes -----------------------------------------------------------------------------------

OrvaResult StorageHvbHelperImpl::AsyncRenameStreamFile(const OrvaBaseString& name,
                                                       const OrvaBaseString& new_name,
                                                       const OrvaBaseString& user_data) {
  ORVA_LOG(kTrace,
           "[OrvaRemoteStorage][StorageHvbHelper::AsyncRenameStreamFile] Callfile_name:{}, "
           "new_name:{}, user_data:{}",
           name.text(), new_name.text(), user_data.text());
  if (IsOffline("AsyncRenameStreamFile")) return kErrorPlatformOffline;
  const std::string new_file_name = StreamFileName(new_name);
  // The new name is checked before the file is opened, so nothing has to be released here. An
  // empty name or ".." gets the same error code as one that is too long.
  if (new_file_name.size() > kLongestName || !IsStreamFileName(new_file_name)) {
    return ORVA_FAIL(kErrorStreamNameTooLong,
                     "[OrvaRemoteStorage][StorageHvbHelper::AsyncRenameStreamFile]nobody could "
                     "open it, new_name:{}",
                     new_name.text());
  }
  OrvaResult opened;
  OrvaStorageStreamFile* const file = OpenStreamFile(std::string_view(name), nullptr, &opened);
  if (file == nullptr) {
    return ORVA_FAIL(kErrorStreamRenameFailed,
                     "[OrvaRemoteStorage][StorageHvbHelper::AsyncRenameStreamFile]OpenStreamFile "
                     "Failed,filename:{}",
                     name.text());
  }
  // Runs in the queue of the old name, in turn with the other tasks for it. The task captures the
  // plain pointer; the holder from OpenStreamFile keeps it valid until the Release at the end.
  PostStreamTask(std::string(file->GetFilename()), [=, new_name = std::string(new_name),
                                                    user_data = std::string(user_data)] {
    ORVA_LOG(kTrace, "[OrvaRemoteStorage][StorageHvbHelper::DoRenameImpl] Call");
    auto event =
        NewStreamEvent<AsyncRenameStreamFileResult>(user_data, file->AsyncRename(new_file_name));
    // The event gives the old name in its converted form but the new one as the game wrote it, for
    // example "new/1 1".
    event->old_filename = file->GetFilename();
    event->new_filename = new_name;
    if (event->result != kSuccess) {
      ORVA_LOG(kError,
               "[OrvaRemoteStorage][StorageHvbHelper::DoRenameImpl] rename failed,old_name:{}, "
               "new_name:{}",
               event->old_filename.text(), new_name);
    }
    CallbackMgr::Instance().FireEvent(std::move(event));
    file->Release();
  });
  return kSuccess;
}

OrvaResult StorageHvbHelperImpl::AsyncDeleteStreamFile(const OrvaBaseString& name,
                                                       const OrvaBaseString& user_data) {
  ORVA_LOG(kTrace, "[OrvaRemoteStorage][StorageHvbHelper::AsyncDeleteStreamFile] Call");
  if (IsOffline("AsyncDeleteStreamFile")) return kErrorPlatformOffline;
  OrvaResult opened;
  OrvaStorageStreamFile* const file = OpenStreamFile(std::string_view(name), nullptr, &opened);
  // The game gets this one code whatever the reason was; the exact reason in `opened` isn't passed
  // on.
  if (file == nullptr) {
    return ORVA_FAIL(kErrorStreamDeleteFailed,
                     "[OrvaRemoteStorage][StorageHvbHelper::AsyncDeleteStreamFile]OpenStreamFile "
                     "Failed,filename:{}",
                     name.text());
  }
  PostStreamTask(std::string(file->GetFilename()), [=, this, user_data = std::string(user_data)] {
    ORVA_LOG(kTrace, "[OrvaRemoteStorage][StorageHvbHelper::DoDeleteImpl] Call");
    auto event = NewStreamEvent<AsyncDeleteStreamFileResult>(user_data, file->Delete());
    event->filename = file->GetFilename();
    if (event->result != kSuccess) {
      ORVA_LOG(kError, "[OrvaRemoteStorage][StorageHvbHelper::DoDeleteImpl] delete failed,name:{}",
               event->filename.text());
    }
    CallbackMgr::Instance().FireEvent(std::move(event));
    // Done even if the deletion failed, and while others may still hold the file: the next open of
    // the name makes a new object. It must come before Release, which may give up the last holder.
    ForgetStreamFile(*file);
    file->Release();
  });
  return kSuccess;
}

}  // namespace pelmo
