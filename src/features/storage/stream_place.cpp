#include "storage/stream_place.h"

#include <array>
#include <chrono>
#include <functional>
#include <map>
#include <mutex>
#include <utility>

#include "base/common.h"
#include "base/guarded.h"
#include "base/log.h"
#include "platform/folder_lock.h"
#include "service/qos.h"
#include "tasks/stop.h"
#include "tasks/task.h"

namespace pelmo {
namespace {

constexpr std::string_view kTempPrefix = "orva_streamfile_tmp_";

bool IsEncoded(const std::string& name) {
  std::string plain = name;
  return name.find('%') != name.npos && PercentDecode(&plain) && Common::UrlEncode(plain) == name;
}

uint64_t SizeOf(const StorageFileDescription& file) {
  uint64_t size = 0;
  return Common::StringToU64(file.Size, &size) ? size : 0;
}

/// The lock that a thread holds while it renames a file: two threads that rename the same file
/// would lose it. Hashed names share the locks, so some files wait for each other without need.
std::mutex& Naming(const std::string& name) {
  static auto& locks = *new std::array<std::mutex, 256>;
  return locks[std::hash<std::string>()(name) % locks.size()];
}

using Claim = std::shared_ptr<platform::FolderLock>;

/// Locks renaming between processes; all threads of one process share the claim. Returns null when
/// another process keeps the lock for ten seconds, or the library stops.
Claim ClaimNaming(const std::string& content_root) {
  using std::chrono::milliseconds;
  constexpr int kTries = 100;
  static auto& claims = *new Guarded<std::map<std::string, std::weak_ptr<platform::FolderLock>>>;
  return claims.With([&](auto& known) {
    Claim claim = known[content_root].lock();
    for (int i = 0; i < kTries && !claim && !IsStopping(); ++i) {
      // The lock of the content folder itself guards its description, and requests to the store
      // must not block that.
      claim = platform::FolderLock::Take(Common::GetParentFolder(content_root), milliseconds(100));
    }
    known[content_root] = claim;
    return claim;
  });
}

}  // namespace

std::string StreamFileName(std::string_view name) {
  std::string normal = NormalizeFileName(name);
  return IsEncoded(normal) ? normal : Common::UrlEncode(normal);
}

std::string PlainStreamFileName(const std::string& name) {
  std::string plain = name;
  if (!PercentDecode(&plain)) return name;
  Common::ReplaceAll(&plain, "\\", "/");
  return plain;
}

std::string GetTempObjectName(std::string_view name) {
  const size_t folder_end = name.rfind('\\') + 1;  // 0 without a folder
  return std::string(name).insert(folder_end, kTempPrefix);
}

bool IsTempObject(std::string_view name) { return name.find(kTempPrefix) != name.npos; }

int DeleteIfThere(OrvaNimObject* object) {
  uint64_t size = 0;
  const int code = object->GetObjectSize(&size);
  return code == kObjectOk ? object->DeleteObject() : code;
}

void StreamPlace::Report(StreamReport what, int code) const {
  constexpr int32_t kStreamFileReport = 20824;
  Qos::Instance().Report(
      {.kind = kStreamFileReport,
       .integers = {static_cast<int32_t>(what), code},
       .texts = {std::to_string(owner_.game) + ';' + std::to_string(owner_.player)}});
}

// ---- Records -----------------------------------------------------------------------------------

uint64_t StreamPlace::RecordedSize(const std::string& name) const {
  const auto file = folder_->Find(name);
  return file ? SizeOf(*file) : 0;
}

bool StreamPlace::RecordClosed(const std::string& name, uint64_t size, bool is_temp_object) const {
  return folder_->Change([&](Descriptions& files) {
    StorageFileDescription& file = files[name];
    file = {.Size = std::to_string(size), .Modify = "0", .Filename = name, .IsStreamFile = true};
    if (is_temp_object) {
      file.FileBlocks = {{.EndPos = size, .Filename = GetTempObjectName(name), .Modify = true}};
    }
  });
}

bool StreamPlace::WaitsForItsName(const std::string& name) const {
  const auto file = folder_->Find(name);
  return file && file->waits_for_name();
}

// ---- Names -------------------------------------------------------------------------------------

int StreamPlace::FinishClose(const std::string& name) const {
  if (!WaitsForItsName(name)) return kObjectOk;
  const WaitsForOthers waits;
  const std::lock_guard lock(Naming(name));
  const Claim claim = ClaimNaming(folder_->root());
  if (!WaitsForItsName(name)) return kObjectOk;
  if (!claim) return kObjectCopyFailed;
  if (const int code = MoveTempObject(name); code != kObjectOk) return code;
  const auto mark = [&](Descriptions& files) {
    if (const auto file = files.find(name); file != files.end()) file->second.FileBlocks.clear();
  };
  // If this failed, the content of the next write could be taken for this file.
  return folder_->Change(mark) ? kObjectOk : kObjectCopyFailed;
}

/// Replaces the old object by the temporary one if that is complete. The old object is looked up
/// first: when another machine renames the same file meanwhile, the new object would otherwise
/// count as the old one and be deleted.
int StreamPlace::MoveTempObject(const std::string& name) const {
  const auto written = Object(GetTempObjectName(name)), old = Object(name);
  uint64_t size = 0, old_size = 0;
  const int found = old->GetObjectSize(&old_size);
  if (found != kObjectOk && found != kObjectMissing) return found;
  int code = written->GetObjectSize(&size);
  if (code == kObjectMissing || (code == kObjectOk && size != RecordedSize(name))) {
    return kObjectOk;  // it has its name already
  }
  if (code == kObjectOk && found == kObjectOk) code = old->DeleteObject();
  if (code != kObjectOk) return code;
  code = written->CopyObject(name);
  Report(StreamReport::kRename, code);
  ORVA_LOG(code == kObjectOk ? kTrace : kError,
           "[OrvaRemoteStorage][OrvaStorageStreamFile::Pimp::AsyncRename]Rename old_name:{}, "
           "new_name:{}, error_code:{}",
           written->GetObjectPath(), name, code);
  return code == kObjectDeleteFailed ? int{kObjectOk} : code;  // the copy is there
}

std::vector<std::string> StreamPlace::FilesWithoutName() const {
  std::vector<std::string> names;
  const auto files = folder_->Read();
  if (!files) return names;
  for (const auto& [name, file] : *files) {
    if (file.waits_for_name()) names.push_back(name);
  }
  return names;
}

int StreamPlace::Rename(const std::string& name, const std::string& new_name) const {
  int code = FinishClose(name);
  if (code == kObjectOk) code = FinishClose(new_name);
  if (code == kObjectOk) code = Object(name)->CopyObject(new_name);
  if (code != kObjectOk) return code;
  folder_->Change([&](Descriptions& files) {
    auto record = files.extract(name);
    if (record.empty()) return;
    record.key() = record.mapped().Filename = new_name;
    files.erase(new_name);
    files.insert(std::move(record));
  });
  return kObjectOk;
}

void StreamPlace::Forget(const std::string& name) const {
  folder_->Change([&](Descriptions& files) { files.erase(name); });
}

}  // namespace pelmo
