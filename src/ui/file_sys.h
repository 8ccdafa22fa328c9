// The file system of the UI engine: it reads relative paths from the windows' archive beside the
// library, and absolute paths from the disk. It also downloads pictures for the engine.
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

/// Opens the windows' archive and mounts it as "qmf_ui". Null when archives can't be used at all.
/// When the archive is missing, only opening its files fails. End with `CloseUiArchive`.
vfs::VFS* OpenUiArchive();
void CloseUiArchive(vfs::VFS* archive);
/// Logs why the archive can't be read, if that is so. `OpenUiArchive` doesn't log it, since the log
/// may not run yet when the archive is first opened.
void LogUnreadableUiArchive();

/// Only one thread at a time may read and list files.
class QMFUIFileSys final : public Vandu::ICommonFileSys {
 public:
  uint32_t OpenFile(const char16_t* path) override;
  uint32_t ReadFile(uint32_t file, void* buffer, uint32_t size) override;
  uint32_t GetFileSize(uint32_t file) override;
  void CloseFile(uint32_t file) override;

  void AddDownloadObserver(Vandu::IDownloadObserver* observer) override;
  void RemoveDownloadObserver(Vandu::IDownloadObserver* observer) override;
  /// Downloads a picture, even if it was downloaded before. Observers are told of the end on the
  /// game's thread.
  bool DownloadFile(const char16_t* url, uint32_t* download_id, uint32_t* flag) override;

  /// Calls the observers for each file in a folder with this extension, or for all files without
  /// one. Returns afterwards.
  uint32_t FindFiles(const char16_t* folder, const char16_t* extension, bool recursive) override;

  /// Closes the archive. The next call opens it again.
  void ReleaseArchive();

 private:
  bool MountArchive();
  void MountRootOf(std::u16string_view path);
  template <typename Notify>
  void TellObservers(Notify notify);

  vfs::VFS* archive_ = nullptr;
  std::set<std::u16string, std::less<>> mounted_roots_;

  std::mutex lock_;  // guards the observers
  std::set<Vandu::IDownloadObserver*> observers_;
  std::atomic<uint32_t> next_download_id_ = 1;
};

}  // namespace pelmo
