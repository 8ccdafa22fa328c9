// Through this the UI engine reads all its files: from the windows' archive beside the library, and
// by absolute paths from the disk. It also fetches pictures from the web for it.
#pragma once

#include <atomic>
#include <mutex>
#include <set>
#include <string>
#include <string_view>

#include "contract/vandu.h"

namespace pelmo {

namespace vfs {
class VFS;
}

/// The windows' archive, under the name "qmf_ui". Null when the archives cannot be used at all; a
/// missing archive shows only when a file of it is opened. Give it to `CloseUiArchive`.
vfs::VFS* OpenUiArchive();
void CloseUiArchive(vfs::VFS* archive);
/// Logs why the archive can't be read, if that is so. `OpenUiArchive` doesn't log it, since the log
/// may not run yet when the archive is first opened.
void LogUnreadableUiArchive();

/// Files are read and listed on one thread at a time.
class QMFUIFileSys final : public Vandu::ICommonFileSys {
 public:
  uint32_t OpenFile(const char16_t* path) override;
  uint32_t ReadFile(uint32_t file, void* buffer, uint32_t size) override;
  uint32_t GetFileSize(uint32_t file) override;
  void CloseFile(uint32_t file) override;

  void AddDownloadObserver(Vandu::IDownloadObserver* observer) override;
  void RemoveDownloadObserver(Vandu::IDownloadObserver* observer) override;
  /// Observers hear of the end, on the host's thread. Always fetches anew.
  bool DownloadFile(const char16_t* url, uint32_t* download_id, uint32_t* flag) override;

  /// Tells observers of the files in a folder, at once. Without an extension, of all.
  uint32_t FindFiles(const char16_t* folder, const char16_t* extension, bool recursive) override;

  /// The next call opens the archive again.
  void ReleaseArchive();

 private:
  bool MountArchive();
  void MountRootOf(std::u16string_view path);
  template <typename Notify>
  void TellObservers(Notify notify);

  vfs::VFS* archive_ = nullptr;
  std::set<std::u16string, std::less<>> mounted_roots_;

  std::mutex lock_;  // of the observers
  std::set<Vandu::IDownloadObserver*> observers_;
  std::atomic<uint32_t> next_download_id_ = 1;
};

}  // namespace pelmo
