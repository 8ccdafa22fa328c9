#include "storage/stream_file.h"

#include <algorithm>
#include <new>
#include <utility>

#include "base/log.h"
#include "orva/callback_mgr.h"
#include "storage/storage_helper.h"
#include "tasks/stop.h"
#include "tasks/task.h"

namespace pelmo {
namespace {

constexpr uint32_t kLargestRequest = 104'857'600;  // bytes; must stay below

}  // namespace

OrvaStorageStreamFile::OrvaStorageStreamFile(std::shared_ptr<StreamPlace> place,
                                             const std::string& name,
                                             const OrvaStreamFileOption& option)
    : place_(std::move(place)),
      name_(name),
      filename_(name),
      option_(option),
      object_(place_->Object(name)) {}

std::shared_ptr<OrvaStorageStreamFile> OrvaStorageStreamFile::Open(
    std::shared_ptr<StreamPlace> place, const std::string& name,
    const OrvaStreamFileOption& option) {
  std::shared_ptr<OrvaStorageStreamFile> file(
      new OrvaStorageStreamFile(std::move(place), name, option));
  file->self_ = file;
  return file;
}

bool OrvaStorageStreamFile::AddHolder() {
  const std::lock_guard lock(lock_);
  if (holders_ == 0) return false;
  ++holders_;
  return true;
}

void OrvaStorageStreamFile::Release() {
  std::shared_ptr<OrvaStorageStreamFile> self;
  {
    const std::lock_guard lock(lock_);
    if (--holders_ > 0) return;
    self = std::move(self_);
  }
  CancelRequests();
  const std::lock_guard lock(lock_);
  object_ = nullptr;
}

std::shared_ptr<OrvaNimObject> OrvaStorageStreamFile::Object() const {
  const std::lock_guard lock(lock_);
  return object_;
}

uint64_t OrvaStorageStreamFile::GetSize() {
  std::shared_ptr<OrvaNimObject> object;
  {
    const std::lock_guard lock(lock_);
    if (size_ != 0) return size_;
    object = object_;
  }
  const uint64_t size = object ? object->known_size() : 0;
  return size != 0 ? size : place_->RecordedSize(name_);
}

// ---- Writing -----------------------------------------------------------------------------------

OrvaResult OrvaStorageStreamFile::AsyncWrite(const void* buffer, uint32_t size,
                                             const OrvaBaseString& user_data) {
  if (option_.open_mode == 0) {
    place_->Report(StreamReport::kWrite, kErrorStreamReadOnly);
    return ORVA_FAIL(kErrorStreamReadOnly,
                     "[OrvaStorageStreamFile::Pimp][AsyncWrite] opened for reading, {}", name_);
  }
  const char* const fault = buffer == nullptr         ? "buff is NULL"
                            : size == 0               ? "bytes_to_write is 0"
                            : size >= kLargestRequest ? "bytes_to_write is too big"
                                                      : nullptr;
  if (fault != nullptr) {
    place_->Report(StreamReport::kWrite, kErrorStreamWriteArguments);
    return ORVA_FAIL(kErrorStreamWriteArguments,
                     "[OrvaStorageStreamFile::Pimp][AsyncWrite] param error, {}", fault);
  }
  Write write{std::unique_ptr<char[]>(new (std::nothrow) char[size]), size, std::string(user_data)};
  if (!write.bytes || IsStopping()) return kFailure;
  std::copy_n(static_cast<const char*>(buffer), size, write.bytes.get());
  {
    const std::lock_guard lock(lock_);
    pending_writes_.push_back(std::move(write));
  }
  StorageHvbHelperImpl::Instance().PostStreamTask(
      name_, [self = shared_from_this()] { self->DoWriteImpl(); });
  return kSuccess;
}

void OrvaStorageStreamFile::DoWriteImpl() {
  Write write;
  {
    const std::lock_guard lock(lock_);
    if (pending_writes_.empty() || !object_) return;
    write = std::move(pending_writes_.front());
    pending_writes_.pop_front();
    is_writing_ = true;
  }
  ORVA_LOG(kTrace, "[OrvaStorageStreamFile::Pimp][DoWriteImpl] AppendWrite size:{}", write.size);
  uint64_t offset = 0;
  auto event = std::make_unique<AsyncWriteStreamFileResult>();
  event->result = WriteBytes({write.bytes.get(), write.size}, &offset);
  EndWrite(event->result, write.size);
  event->user_data = write.user_data;
  event->filename = filename_;
  event->offset = static_cast<int32_t>(offset);
  event->try_write_length = write.size;
  event->written_length = event->result == kSuccess ? write.size : 0;
  CallbackMgr::Instance().FireEvent(std::move(event));
}

/// Ends a write. The game may repeat a failed one, unless the file was cancelled meanwhile.
void OrvaStorageStreamFile::EndWrite(OrvaResult result, size_t size) {
  const std::lock_guard lock(lock_);
  is_writing_ = false;
  const bool is_canceled = !object_ || object_->is_canceled();
  lacks_writes_ = result != kSuccess || (lacks_writes_ && is_canceled);
  if (result != kSuccess) return;
  size_ += size;
  has_written_ = true;
}

OrvaResult OrvaStorageStreamFile::WriteBytes(std::string_view bytes, uint64_t* offset) {
  const OrvaResult prepared = PrepareFirstWrite();
  std::shared_ptr<OrvaNimObject> object;
  {
    const std::lock_guard lock(lock_);
    *offset = size_;
    object = object_;
  }
  if (prepared != kSuccess || !object) return prepared != kSuccess ? prepared : kFailure;

  const int code = object->AppendObject(bytes);
  if (code == kObjectOk) return kSuccess;
  place_->Report(StreamReport::kWrite, code);
  return ORVA_FAIL(kFailure,
                   "[OrvaStorageStreamFile::Pimp][DoWriteImpl] AppendWrite Error, code:{}", code);
}

/// Chooses the object that the writes go to. The file's old content is kept as long as possible.
OrvaResult OrvaStorageStreamFile::PrepareFirstWrite() {
  std::shared_ptr<OrvaNimObject> object;
  {
    const std::lock_guard lock(lock_);
    if (is_prepared_) return write_error_;
    object = object_;
  }
  uint64_t old_size = 0;
  int code = object ? place_->FinishClose(name_) : int{kObjectCanceled};
  if (code == kObjectOk) code = object->GetObjectSize(&old_size);
  if (code != kObjectOk && code != kObjectMissing) {
    place_->Report(StreamReport::kFirstSize, code);
    return ORVA_FAIL(kFailure, "[OrvaStorageStreamFile::Pimp][DoWriteImpl] no size, code:{}", code);
  }
  const bool exists = code == kObjectOk, is_anew = option_.open_mode == 1;
  if (option_.use_temp_object != 0 && (is_anew || !exists)) return UseTempObject();

  OrvaResult result = kSuccess;
  if (is_anew && old_size != 0) {
    code = object->DeleteObject();
    if (code == kObjectOk) old_size = 0;
  }
  if (is_anew && old_size != 0) {
    place_->Report(StreamReport::kWrite, kErrorStreamNotReplaced);
    result = ORVA_FAIL(kErrorStreamNotReplaced,
                       "[OrvaStorageStreamFile::Pimp][DoWriteImpl] Delete File Failed,name:{},"
                       "errorcode:{}",
                       name_, code);
  }
  const std::lock_guard lock(lock_);
  is_prepared_ = true;
  size_ = old_size;
  return write_error_ = result;
}

OrvaResult OrvaStorageStreamFile::UseTempObject() {
  std::shared_ptr<OrvaNimObject> temp = place_->Object(GetTempObjectName(name_));
  const int code = DeleteIfThere(temp.get());  // left by a game that never closed the file
  if (code != kObjectOk && code != kObjectMissing) {
    place_->Report(StreamReport::kFirstSize, code);
    return ORVA_FAIL(
        kFailure, "[OrvaStorageStreamFile::Pimp][DoWriteImpl] no temporary object, code:{}", code);
  }
  const std::lock_guard lock(lock_);
  if (!object_ || object_->is_canceled()) return kFailure;
  object_ = std::move(temp);
  size_ = 0;
  writes_to_temp_ = is_prepared_ = true;
  return kSuccess;
}

// ---- Reading -----------------------------------------------------------------------------------

OrvaResult OrvaStorageStreamFile::AsyncRead(int32_t offset, uint32_t size,
                                            const OrvaBaseString& user_data) {
  if (offset == -1 || size == 0 || size >= kLargestRequest) {
    place_->Report(StreamReport::kRead, kErrorStreamReadArguments);
    return ORVA_FAIL(kErrorStreamReadArguments,
                     "[OrvaStorageStreamFile::Pimp][AsyncRead] param error, offset:{}, "
                     "bytes_to_read:{}",
                     offset, size);
  }
  if (IsStopping()) return kFailure;
  const std::lock_guard lock(lock_);
  read_queue_ = PostQueuedAsyncTask(
      read_queue_, [self = shared_from_this(), offset, size, user_data = std::string(user_data)] {
        self->DoReadImpl(offset, size, user_data);
      });
  return kSuccess;
}

void OrvaStorageStreamFile::DoReadImpl(int32_t offset, uint32_t size,
                                       const std::string& user_data) {
  const auto object = Object();
  if (!object) return;
  std::string bytes;
  int code = place_->FinishClose(name_);
  if (code == kObjectOk) {
    code = object->ReadObjectRange(static_cast<uint64_t>(int64_t{offset}), size, &bytes);
  }
  ORVA_LOG(kTrace,
           "[OrvaStorageStreamFile::Pimp][DoReadImpl] Read,offset:{}, bytes_to_read:{}, "
           "bytes_readed:{}",
           offset, size, bytes.size());
  auto event = std::make_unique<AsyncReadStreamFileResult>();
  event->user_data = user_data;
  event->filename = filename_;
  event->offset = offset;
  event->try_read_length = size;
  event->result = code == kObjectMissing ? kErrorFileNotFound : kFailure;
  if (code == kObjectOk && event->data.assign(bytes)) event->result = kSuccess;
  if (code != kObjectOk) {
    place_->Report(StreamReport::kRead, code);
    ORVA_LOG(kError, "[OrvaStorageStreamFile::Pimp][DoReadImpl] Read Error, code:{}", code);
  }
  CallbackMgr::Instance().FireEvent(std::move(event));
}

// ---- The end -----------------------------------------------------------------------------------

OrvaResult OrvaStorageStreamFile::CancelRequests() {
  ORVA_LOG(kTrace, "[OrvaRemoteStorage][OrvaStorageStreamFile::Pimp::Cancel] Call");
  StorageHvbHelperImpl::Instance().ForgetStreamFile(*this);
  std::deque<Write> dropped;  // destroyed without the lock
  const std::lock_guard lock(lock_);
  dropped.swap(pending_writes_);
  lacks_writes_ = lacks_writes_ || !dropped.empty();
  const auto busy = object_ ? object_->Cancel() : OrvaNimObject::Busy::kNo;
  const bool is_changing = is_writing_ || busy == OrvaNimObject::Busy::kChanging;
  if (!dropped.empty() || is_changing) return kErrorStreamWritesCanceled;
  return busy == OrvaNimObject::Busy::kReading ? kErrorStreamReadsCanceled : kSuccess;
}

void OrvaStorageStreamFile::Abandon() {
  const std::lock_guard lock(lock_);
  if (object_) object_->Cancel();
}

/// Closes the file. An incomplete one doesn't replace the old file.
OrvaResult OrvaStorageStreamFile::Close() {
  ORVA_LOG(kTrace, "[OrvaRemoteStorage][OrvaStorageStreamFile::Pimp::Close] Call");
  if (const OrvaResult result = CancelRequests(); result != kSuccess) return result;
  std::unique_lock lock(lock_);
  if (lacks_writes_ && option_.use_temp_object != 0) return kErrorStreamWritesCanceled;
  if (!has_written_) return kSuccess;
  const bool is_temp = writes_to_temp_;
  const uint64_t size = size_;
  lock.unlock();

  if (!place_->RecordClosed(name_, size, is_temp) && is_temp) return kFailure;
  if (is_temp) StorageHvbHelperImpl::Instance().PostFinishClose(place_, name_);
  lock.lock();
  has_written_ = false;
  return kSuccess;
}

OrvaResult OrvaStorageStreamFile::AsyncRename(const std::string& new_name) {
  ORVA_LOG(kTrace,
           "[OrvaRemoteStorage][OrvaStorageStreamFile::Pimp::AsyncRename] Callold_name:{}, "
           "new_name:{}",
           name_, new_name);
  const int code = place_->Rename(name_, new_name);
  place_->Report(StreamReport::kRename, code);
  if (code == kObjectOk) return kSuccess;
  return ORVA_FAIL(kFailure,
                   "[OrvaRemoteStorage][OrvaStorageStreamFile::Pimp::AsyncRename] Rename error "
                   "old_name:{}, new_name:{}, error_code:{}",
                   name_, new_name, code);
}

/// Deletes the file, together with the temporary object of writes that aren't closed yet.
OrvaResult OrvaStorageStreamFile::Delete() {
  ORVA_LOG(kTrace, "[OrvaRemoteStorage][OrvaStorageStreamFile::Pimp::Delete] Call");
  int code = place_->FinishClose(name_);
  if (code == kObjectOk) code = DeleteObjects();
  if (code == kObjectOk) place_->Forget(name_);
  place_->Report(StreamReport::kWrite, code);
  ORVA_LOG(code == kObjectOk ? kTrace : kError,
           "[OrvaRemoteStorage][OrvaStorageStreamFile::Pimp::Delete] delete name:{}, error_code:{}",
           name_, code);
  return code == kObjectOk ? kSuccess : kFailure;
}

int OrvaStorageStreamFile::DeleteObjects() {
  std::unique_lock lock(lock_);
  const std::shared_ptr<OrvaNimObject> written = object_;
  const bool is_temp = writes_to_temp_;
  lock.unlock();

  int code = written ? DeleteIfThere(written.get()) : int{kObjectCanceled};
  if (is_temp && (code == kObjectOk || code == kObjectMissing)) {
    const int old = DeleteIfThere(place_->Object(name_).get());
    if (old != kObjectMissing) code = old;
  }
  lock.lock();
  if (code == kObjectOk) {
    size_ = 0;
    has_written_ = false;
  }
  return code;
}

}  // namespace pelmo
