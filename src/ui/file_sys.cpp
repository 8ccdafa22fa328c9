#include "ui/file_sys.h"

#include "base/common.h"
#include "base/log.h"
#include "base/path.h"
#include "codec/digest.h"
#include "codec/encoding.h"
#include "http/http_client.h"
#include "package/error.h"
#include "package/pool.h"
#include "platform/error.h"
#include "platform/text.h"
#include "tasks/task.h"
#include "vfs/i_file_sys.h"
#include "vfs/vfs_helper.h"

namespace pelmo {
namespace {

constexpr uint32_t kNoFile = 0xFFFFFFFF;
constexpr int kDownloadMayTake = 10;    // seconds
constexpr size_t kLongestFolder = 260;  // ends the search when links form a circle

/// Returns "D:\" for "D:\a\b", "\" for "\a\b", and nothing for a path into the archive.
std::u16string_view RootOf(std::u16string_view path) {
  if (path.find(u':') == path.npos && !path.starts_with(u'\\')) return {};
  size_t end = path.find(u'\\');
  if (end == path.npos) end = path.find(u'/');
  return end == path.npos ? std::u16string_view() : path.substr(0, end + 1);
}

bool HasExtension(std::u16string_view name, const char16_t* extension) {
  if (extension == nullptr) return true;
  const size_t dot = name.rfind(u'.');
  return dot != name.npos &&
         platform::SameName(WideToUtf8(name.substr(dot + 1)), WideToUtf8(extension));
}

/// Returns 0, or the error number for the observers.
uint32_t Download(const std::string& url, const std::string& cache_path) {
  const HttpClientRequest request{.type = HttpClientRequest::kGet,
                                  .url = url,
                                  .connect_timeout = kDownloadMayTake,
                                  .total_timeout = kDownloadMayTake};
  HttpClientResponse response;
  if (!OrvaHttpClient::Instance().PerformHttpRequest(request, &response) || response.code != 0) {
    return 1000 + static_cast<uint32_t>(response.code) + static_cast<uint32_t>(response.curl_code);
  }
  if (platform::ReplaceFile(cache_path, response.body)) return 0;
  return 2000 + platform::LastError();
}

std::string UiArchivePath() { return JoinPath(GetModuleDirectory(), "Vandu\\qmf_ui.vfs"); }

}  // namespace

vfs::VFS* OpenUiArchive() {
  vfs::VFS* archive = vfs::VFSHelper::CreateVFS();
  if (archive == nullptr) return nullptr;
  if (!archive->Init(0)) {
    vfs::VFSHelper::DestroyVFS(archive);
    return nullptr;
  }
  vfs::VFS_SetUseMemPool(false);
  // Mounts are relative to the work folder, which is the game's folder by default.
  archive->SetWorkDirectory(Utf8ToWide(GetModuleDirectory()).c_str());
  archive->Mount(Utf8ToWide(UiArchivePath()).c_str(), u"qmf_ui", nullptr, 0, true);
  return archive;
}

void LogUnreadableUiArchive() {
  vfs::VFS* archive = OpenUiArchive();
  if (archive == nullptr) return;
  if (const uint32_t error = archive->GetLastError(); error != 0) {
    ORVA_LOG(kError, "[QMFUIFileSys]{} cannot be read, error = {}{}", UiArchivePath(), error,
             error == vfs::kErrorWrongKey
                 ? ": it was not packed with the key that is set (keys.archive)"
                 : "");
  }
  CloseUiArchive(archive);
}

void CloseUiArchive(vfs::VFS* archive) {
  archive->Uninit();
  vfs::VFSHelper::DestroyVFS(archive);
}

// Files

bool QMFUIFileSys::MountArchive() {
  if (archive_ == nullptr) archive_ = OpenUiArchive();
  return archive_ != nullptr;
}

void QMFUIFileSys::ReleaseArchive() {
  if (archive_ != nullptr) CloseUiArchive(archive_);
  archive_ = nullptr;
  mounted_roots_.clear();
}

void QMFUIFileSys::MountRootOf(std::u16string_view path) {
  const std::u16string root(RootOf(path));
  if (root.empty() || !mounted_roots_.insert(root).second) return;
  archive_->Mount(root.c_str(), root.c_str(), nullptr, 0, true);
}

uint32_t QMFUIFileSys::OpenFile(const char16_t* path) {
  if (path == nullptr || !MountArchive()) return kNoFile;
  MountRootOf(path);
  const uint32_t file = archive_->OpenFile(path);
  return file != 0 ? file : kNoFile;
}

uint32_t QMFUIFileSys::ReadFile(uint32_t file, void* buffer, uint32_t size) {
  uint32_t bytes_read = 0;
  const bool read =
      archive_ != nullptr && file != kNoFile && archive_->ReadFile(file, buffer, size, &bytes_read);
  return read ? bytes_read : 0;
}

uint32_t QMFUIFileSys::GetFileSize(uint32_t file) {
  if (archive_ == nullptr || file == kNoFile) return 0;
  const uint32_t size = archive_->GetFileSize(file);
  return size != vfs::kInvalidSize ? size : 0;
}

void QMFUIFileSys::CloseFile(uint32_t file) {
  if (archive_ != nullptr && file != kNoFile) archive_->CloseFile(file);
}

uint32_t QMFUIFileSys::FindFiles(const char16_t* folder, const char16_t* extension,
                                 bool recursive) {
  if (folder == nullptr || !MountArchive()) return 0;
  vfs::VFSFileInfo entry;
  const uint32_t listing = archive_->FindFirstChild(folder, &entry);
  if (listing == 0) return 1;
  do {
    if (!entry.is_folder()) {
      if (!HasExtension(entry.name, extension)) continue;
      TellObservers([&](auto& observer) { observer.OnFileFound(folder, &entry, 0); });
    } else if (recursive) {
      std::u16string path = folder;
      if (!path.empty() && path.back() != u'\\') path += u'\\';
      path += entry.name;
      if (path.size() < kLongestFolder) FindFiles(path.c_str(), extension, true);
    }
  } while (archive_->FindNextChild(listing, &entry));
  archive_->FindClose(listing);
  return 1;
}

// Downloads

void QMFUIFileSys::AddDownloadObserver(Vandu::IDownloadObserver* observer) {
  std::lock_guard lock(lock_);
  if (observer != nullptr) observers_.insert(observer);
}

void QMFUIFileSys::RemoveDownloadObserver(Vandu::IDownloadObserver* observer) {
  std::lock_guard lock(lock_);
  observers_.erase(observer);
}

template <typename Notify>
void QMFUIFileSys::TellObservers(Notify notify) {
  std::set<Vandu::IDownloadObserver*> observers;
  {
    std::lock_guard lock(lock_);
    observers = observers_;
  }
  for (Vandu::IDownloadObserver* observer : observers) notify(*observer);
}

bool QMFUIFileSys::DownloadFile(const char16_t* url, uint32_t* download_id, uint32_t* flag) {
  *flag = 0;
  if (url == nullptr) return false;
  const std::string address = WideToUtf8(url);
  const std::string cache_path =
      JoinPath4(GetModuleDirectory(), "user_cache", Md5HexOfString(ByteView(address)), "");
  if (!Common::CreateParentFolder(cache_path)) {
    return ORVA_FAIL(false, "[QMFUIFileSys]DownloadFile, create dir {} failed with {}", cache_path,
                     platform::LastError());
  }
  const uint32_t id = next_download_id_++;
  *download_id = id;
  PostAsyncTask([=, this] {
    const uint32_t result = Download(address, cache_path);
    Async_task_mgr::Instance().PostMainThreadTask([=, this] {
      TellObservers([path = Utf8ToWide(cache_path), id, result](auto& observer) {
        observer.OnDownloadFinished(path.c_str(), id, result);
      });
    });
  });
  return true;
}

}  // namespace pelmo
