#include "storage/storage_file.h"

#include <algorithm>
#include <chrono>
#include <new>
#include <utility>
#include <vector>

#include "base/catch_all.h"
#include "base/common.h"
#include "base/log.h"
#include "orva/callback_mgr.h"
#include "platform/disk_sync.h"
#include "platform/error.h"
#include "platform/replacement.h"
#include "platform/text.h"
#include "service/server_time.h"
#include "tasks/stop.h"

namespace pelmo {

using platform::Access;
using platform::Disposition;
using platform::File;
using platform::LastError;
using platform::Share;

namespace {

// Pieces that follow each other as fast as that are one write, which looks for its mark once. What
// an upload does to it meanwhile is seen by the next one, or when the file closes.
constexpr std::chrono::milliseconds kMarkHolds{1};

/// Whether a save with this name can be stored in the cloud and on the player's other machines. A
/// single impossible name would make them refuse all saves. The limit leaves room for longer
/// folders there, and for addresses, which take three characters for most bytes.
bool CanTravel(std::string_view name) {
  constexpr size_t kLongestName = 1000;
  if (name.size() > kLongestName) {
    platform::SetLastError(platform::kNameTooLong);
    return false;
  }
  if (platform::WideToUtf8(platform::Utf8ToWide(name)) == name) return true;
  platform::SetLastError(platform::kFileNotFound);  // as for all invalid names
  return false;
}

/// Writes the names of these files to the disk, on a worker: otherwise a power cut some seconds
/// later brings the old save back. Saves that are closed meanwhile are synced together.
void SyncNamesLater(const std::vector<platform::PathText>& files) {
  static auto& waiting = *new Guarded<std::vector<platform::PathText>>;
  const bool is_first = waiting.With([&](auto& all) {
    all.insert(all.end(), files.begin(), files.end());
    return all.size() == files.size();
  });
  const auto sync = [] { platform::SyncNamesOf(waiting.Exchange({})); };
  if (IsStopping()) {
    sync();  // no worker will
  } else if (is_first) {
    PostAsyncTask(sync);
  }
}

}  // namespace

OrvaStorageFile::Pimpl::Pimpl(std::shared_ptr<StorageFolder> folder, const std::string& name)
    : folder_(std::move(folder)), name_(name), path_(folder_->GetFileFullPath(name)) {}

bool OrvaStorageFile::Pimpl::Open() {
  if (path_.empty()) return false;
  std::lock_guard lock(lock_);
  place_ = platform::PathText::AsSpelt(platform::RealPath(path_));
  platform::SetFileAttributes(place_, platform::kAttributeNormal);
  auto file = File::Open(place_, Access::kReadWrite, Share::kAll, Disposition::kOpenExisting);
  const auto descriptions = file ? folder_->Read() : nullptr;
  if (!descriptions) return false;
  if (!descriptions->contains(name_)) {
    platform::SetLastError(platform::kFileNotFound);  // the file is no save any more
    return ORVA_FAIL(false, "[OrvaRemoteStorage][initialize]file not int description file: {};",
                     name_.text());
  }
  file_ = *std::move(file);
  return true;
}

bool OrvaStorageFile::Pimpl::Create() {
  if (path_.empty() || !CanTravel(name_) || !Common::CreateParentFolder(path_)) return false;
  std::lock_guard lock(lock_);
  bool is_made = false;
  // The description stays locked meanwhile: another process may be creating the same save.
  const auto create = [&](Descriptions& descriptions) {
    if (!OpenForCreation(descriptions, &is_made)) return;
    StorageFileDescription& description = descriptions[std::string(name_)];
    description.Filename = name_;
    // An old save is still there, and keeps its mark until the first write. A new one counts as
    // written: the game may want an empty save.
    if (is_made) {
      description.Modify = '1';
      description.Timestamp = stored_time_ = write_time_ = std::to_string(GetServerTime());
    }
    description.Remove = '0';
    description.NoUpload = '0';
  };
  if (folder_->Change(create)) return file_.is_open();
  const platform::KeepLastError keep;
  file_ = {};
  if (is_made) platform::DeleteFile(place_);  // else a removed save would be there again, empty
  return false;
}

/// A file that the description doesn't list is no save any more, so it is moved away and kept.
bool OrvaStorageFile::Pimpl::OpenForCreation(const Descriptions& descriptions, bool* is_made) {
  const auto known = descriptions.find(name_);
  const bool is_save = known != descriptions.end() && !known->second.is_removed();
  if (!is_save && !folder_->SetAside(std::string(name_))) return false;
  place_ = platform::PathText::AsSpelt(platform::RealPath(path_));
  *is_made = !platform::FileExists(place_);
  if (!*is_made) platform::SetFileAttributes(place_, platform::kAttributeNormal);
  auto file = File::Open(place_, Access::kReadWrite, Share::kAll, Disposition::kOpenAlways);
  const auto size = file ? file->Size() : std::nullopt;
  if (!size) return false;
  file_ = *std::move(file);
  hidden_size_ = *size;
  return true;
}

bool OrvaStorageFile::Pimpl::is_closed() const {
  return requests_.With([](const Requests& requests) { return requests.closed; });
}

bool OrvaStorageFile::Pimpl::is_done() const {
  return requests_.With([](const Requests& requests) { return requests.done; });
}

uint32_t OrvaStorageFile::Pimpl::GetSize() {
  std::lock_guard lock(lock_);
  if (!file_.is_open()) {
    return ORVA_FAIL(0, "[OrvaRemoteStorage][GetSize]file_handle_ == INVALID_HANDLE_VALUE");
  }
  const uint64_t size = hidden_size_ > 0 ? 0 : file_.Size().value_or(0);
  return static_cast<uint32_t>(std::min<uint64_t>(size, UINT32_MAX));
}

uint32_t OrvaStorageFile::Pimpl::Read(void* buffer, uint32_t size, OrvaResult* result) {
  ORVA_LOG(kTrace, "[OrvaRemoteStorage][Read]");
  *result = kErrorReadFailed;
  std::lock_guard lock(lock_);
  if (buffer == nullptr || !file_.is_open()) {
    return ORVA_FAIL(0,
                     "[OrvaRemoteStorage][Read]buff == null or file_handle_ == NULL or "
                     "file_name_.size() == 0");
  }
  const auto count = hidden_size_ > 0 ? 0 : file_.Read({static_cast<std::byte*>(buffer), size});
  if (!count) {
    return ORVA_FAIL(0, "[OrvaRemoteStorage][Read]Read file failed, getlastError = {};",
                     LastError());
  }
  *result = kSuccess;
  return static_cast<uint32_t>(*count);
}

uint32_t OrvaStorageFile::Pimpl::Write(const void* buffer, uint32_t size, OrvaResult* result) {
  ORVA_LOG(kTrace, "[OrvaRemoteStorage][Write]");
  *result = kErrorWriteFailed;
  std::lock_guard lock(lock_);
  if (buffer == nullptr || !file_.is_open()) {
    return ORVA_FAIL(0,
                     "[OrvaRemoteStorage][Write]buff == null || file_handle_ == "
                     "INVALID_HANDLE_VALUE|| file_name_.size() == 0;");
  }
  if (!WriteBytes({static_cast<const std::byte*>(buffer), size})) {
    return ORVA_FAIL(0, "[OrvaRemoteStorage][FileWrite]write file failed, getlastError = {};",
                     LastError());
  }
  *result = kSuccess;
  return size;
}

/// Marks the save as modified before it changes: if the write then fails, the save is only uploaded
/// once without need.
bool OrvaStorageFile::Pimpl::WriteBytes(std::span<const std::byte> bytes) {
  write_time_ = std::to_string(GetServerTime());
  const bool goes_on = HasFreshMark();
  if (!goes_on && !MarkModified()) return false;
  const auto size = file_.Position() > 0 ? file_.NamedSize() : std::nullopt;
  if (size && file_.Position() >= *size) return Append(bytes, goes_on);
  return MarkModified() && Replace(bytes);
}

bool OrvaStorageFile::Pimpl::HasFreshMark() const {
  return std::chrono::steady_clock::now() - marked_ < kMarkHolds;
}

/// Appends bytes to the file. The save is marked again afterwards: an upload may have cleared the
/// mark meanwhile without having read these bytes.
bool OrvaStorageFile::Pimpl::Append(std::span<const std::byte> bytes, bool goes_on) {
  const uint64_t end = file_.Position();
  has_appended_ = true;
  if (file_.Write(bytes) && ((goes_on && HasFreshMark()) || MarkModified())) return true;
  const platform::KeepLastError keep;
  file_.Truncate(end);
  file_.Seek(end);
  return false;
}

bool OrvaStorageFile::Pimpl::Replace(std::span<const std::byte> bytes) {
  if (!Common::CreateParentFolder(place_)) return false;
  platform::Replacement replacement(place_);
  auto file =
      File::Open(replacement.path(), Access::kReadWrite, Share::kAll, Disposition::kCreateNew);
  if (!file || !CopyStart(&*file) || !file->Write(bytes) || !file->Sync() ||
      !replacement.TakePlace()) {
    return false;
  }
  file_ = *std::move(file);
  hidden_size_ = 0;
  return MarkModified();  // an upload of the old save may just have ended
}

/// Copies the part of the save that lies before the write position.
bool OrvaStorageFile::Pimpl::CopyStart(File* target) {
  const uint64_t end = file_.Position();
  std::vector<std::byte> buffer(std::min<uint64_t>(end, 1 << 20));
  while (target->Position() < end) {
    const std::span wanted(buffer.data(),
                           std::min<uint64_t>(buffer.size(), end - target->Position()));
    const auto count = file_.ReadAt(target->Position(), wanted);
    if (!count || *count == 0 || !target->Write(wanted.first(*count))) return false;
  }
  return true;
}

/// Marks the save as modified, unless it still is: an upload may have cleared the mark since the
/// last write.
bool OrvaStorageFile::Pimpl::MarkModified() {
  const auto now = std::chrono::steady_clock::now();
  if (const auto known = stored_time_.empty() ? nullptr : folder_->Read()) {
    const auto found = known->find(name_);
    if (found != known->end() && found->second.Modify == "1" && !found->second.is_removed()) {
      marked_ = now;
      return true;
    }
  }
  const auto mark = [this](Descriptions& descriptions) {
    StorageFileDescription& changed = descriptions[std::string(name_)];
    changed.Filename = name_;
    changed.Modify = '1';
    changed.Remove = '0';
    changed.Timestamp = write_time_;
  };
  if (!folder_->Change(mark)) return false;
  stored_time_ = write_time_;
  marked_ = now;
  return true;
}

/// Writes appended bytes to the disk, and the time of the last write to the description.
void OrvaStorageFile::Pimpl::StoreFile(bool close) {
  std::lock_guard lock(lock_);
  if (!file_.is_open()) return;
  if ((has_appended_ && !file_.Sync()) || (close && !file_.Close())) {
    ORVA_LOG(kError, "[OrvaRemoteStorage][Close]write file failed, getlastError = {};",
             LastError());
  }
  const auto known = has_appended_ ? folder_->Find(name_) : std::nullopt;
  const bool is_marked = !known || known->Modify == "1";  // an upload may have cleared the mark
  if (write_time_ == stored_time_ && is_marked) return;
  folder_->Change([&](Descriptions& descriptions) {
    const auto found = descriptions.find(name_);
    if (found == descriptions.end()) return;
    found->second.Timestamp = write_time_;
    if (!is_marked) found->second.Modify = '1';
  });
}

// ---- Requests ----------------------------------------------------------------------------------

OrvaResult OrvaStorageFile::Pimpl::Post(Task request) {
  bool needs_worker = false;
  const bool taken = requests_.With([&](Requests& requests) {
    if (requests.closed) return false;
    requests.waiting.push_back(std::move(request));
    needs_worker = !std::exchange(requests.has_worker, true);
    return true;
  });
  if (needs_worker && IsStopping()) {
    ServeRequests();  // no worker will
  } else if (needs_worker) {
    PostAsyncTask([self = shared_from_this()] { self->ServeRequests(); });
  }
  return taken ? kSuccess : kFailure;
}

/// Serves all waiting requests. A second caller waits for the first one, and usually finds none.
void OrvaStorageFile::Pimpl::ServeRequests() {
  std::lock_guard serving(serving_);
  for (;;) {
    Task next = requests_.With([](Requests& requests) {
      Task first;
      requests.has_worker = !requests.waiting.empty();
      if (requests.has_worker) {
        first = std::move(requests.waiting.front());
        requests.waiting.pop_front();
      }
      return first;
    });
    if (!next) break;
    CatchAll("[OrvaStorageFile]", next);
  }
  if (!is_closed()) return;
  StoreFile(true);
  const bool was_done =
      requests_.With([](Requests& requests) { return std::exchange(requests.done, true); });
  if (!was_done && !write_time_.empty()) SyncNamesLater({place_, folder_->DescriptionPath()});
}

OrvaResult OrvaStorageFile::Pimpl::AsyncRead(uint32_t size, const std::string& user_data) {
  return Post([=, this] { AnswerRead(size, user_data); });
}

OrvaResult OrvaStorageFile::Pimpl::AsyncWrite(const void* buffer, uint32_t size,
                                              const std::string& user_data) {
  std::unique_ptr<std::byte[]> copy(new (std::nothrow) std::byte[size]);
  if (!copy) return kFailure;
  std::copy_n(static_cast<const std::byte*>(buffer), size, copy.get());
  return Post([=, this, copy = std::move(copy)] { AnswerWrite({copy.get(), size}, user_data); });
}

void OrvaStorageFile::Pimpl::AnswerRead(uint32_t size, const std::string& user_data) {
  auto event = std::make_unique<AsyncReadFileResult>();
  event->user_data = user_data;
  event->filename = name_;
  event->offset = read_position_;
  event->try_read_length = size;
  event->result = kSuccess;
  const uint32_t file_size = GetSize();
  if (read_position_ < file_size) {
    const uint32_t length = std::min(size, file_size);
    uint32_t count = 0;
    event->result = kErrorReadFailed;
    if (event->data.resize(length + 1)) count = Read(event->data.data(), length, &event->result);
    event->data.resize(count + 1);
    event->data[count] = '\0';
    read_position_ += count;
  }
  Fire(std::move(event));
}

void OrvaStorageFile::Pimpl::AnswerWrite(std::span<const std::byte> bytes,
                                         const std::string& user_data) {
  auto event = std::make_unique<AsyncWriteFileResult>();
  event->user_data = user_data;
  event->filename = name_;
  event->offset = write_position_;
  event->try_write_length = static_cast<uint32_t>(bytes.size());
  event->written_length = Write(bytes.data(), event->try_write_length, &event->result);
  write_position_ += event->written_length;
  Fire(std::move(event));
}

void OrvaStorageFile::Pimpl::Fire(std::unique_ptr<EventBase> event) const {
  if (requests_.With([](const Requests& requests) { return requests.released; })) return;
  CallbackMgr::Instance().FireEvent(std::move(event));
}

void OrvaStorageFile::Pimpl::Close() {
  // An old save that the game has created anew and closed without writing becomes empty. It keeps
  // its content when a write has failed, or when it was written through another file object.
  const auto empty_unwritten = [this] {
    std::lock_guard lock(lock_);
    const bool is_unwritten = write_time_.empty() && file_.NamedSize() == hidden_size_;
    if (hidden_size_ > 0 && is_unwritten) WriteBytes({});
  };
  const bool has_worker = requests_.With([&](Requests& requests) {
    if (!std::exchange(requests.closed, true)) requests.waiting.push_back(empty_unwritten);
    return requests.has_worker;
  });
  if (!has_worker) ServeRequests();
}

void OrvaStorageFile::Pimpl::Release() {
  requests_.With([](Requests& requests) { requests.released = true; });
  Close();
}

void OrvaStorageFile::Pimpl::Finish() {
  requests_.With([](Requests& requests) { requests.closed = true; });
  ServeRequests();
}

void OrvaStorageFile::Pimpl::WriteOut() {
  ServeRequests();
  StoreFile(false);
  std::unique_lock lock(lock_);  // the game may still write
  const bool is_written = !write_time_.empty();
  lock.unlock();
  if (is_written) SyncNamesLater({place_, folder_->DescriptionPath()});
}

// ---- The game's interface ----------------------------------------------------------------------

namespace {

constexpr uint32_t kLargestRequest = 100 << 20;

/// Gives `work` a place for its result when the game has passed none.
template <typename Work>
uint32_t WithResult(OrvaResult* result, const Work& work) {
  OrvaResult unused;
  return work(result != nullptr ? result : &unused);
}

}  // namespace

OrvaStorageFile::~OrvaStorageFile() { file_->Release(); }

const OrvaBaseString& OrvaStorageFile::GetFilename() { return file_->name(); }

uint32_t OrvaStorageFile::Read(void* buffer, uint32_t size, OrvaResult* result) {
  return WithResult(result, [&](OrvaResult* out) {
    *out = kErrorReadFailed;
    return file_->is_closed() ? 0 : file_->Read(buffer, size, out);
  });
}

uint32_t OrvaStorageFile::Write(const void* buffer, uint32_t size, OrvaResult* result) {
  return WithResult(result, [&](OrvaResult* out) {
    *out = kErrorWriteFailed;
    return file_->is_closed() ? 0 : file_->Write(buffer, size, out);
  });
}

OrvaResult OrvaStorageFile::AsyncRead(uint32_t size, const OrvaBaseString& user_data) {
  ORVA_LOG(kTrace, "[OrvaRemoteStorage][AsyncRead] Call,bytes_to_read:{},user_data:{}", size,
           user_data.text());
  if (size == 0) return ORVA_FAIL(kFailure, "[OrvaRemoteStorage][AsyncRead]bytes_to_read == 0");
  if (size > kLargestRequest) {
    return ORVA_FAIL(kFailure, "[OrvaRemoteStorage][AsyncRead]read bytes more than 100MB");
  }
  return file_->AsyncRead(size, std::string(user_data));
}

OrvaResult OrvaStorageFile::AsyncWrite(const void* buffer, uint32_t size,
                                       const OrvaBaseString& user_data) {
  ORVA_LOG(kTrace, "[OrvaRemoteStorage][AsyncWrite] Call,bytes_to_write:{},userdata:{}", size,
           user_data.text());
  if (size == 0 || buffer == nullptr) {
    return ORVA_FAIL(kFailure,
                     "[OrvaRemoteStorage][AsyncWrite]bytes_to_read == 0 || buffer == NULL");
  }
  if (size > kLargestRequest) {
    return ORVA_FAIL(kFailure, "[OrvaRemoteStorage][AsyncWrite]write buffer more than 100MB");
  }
  return file_->AsyncWrite(buffer, size, std::string(user_data));
}

uint32_t OrvaStorageFile::GetSize() { return file_->is_closed() ? 0 : file_->GetSize(); }

void OrvaStorageFile::Close() { file_->Close(); }

}  // namespace pelmo
