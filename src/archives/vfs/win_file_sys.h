// A native folder as a mounted source.
#pragma once

#include <map>
#include <optional>
#include <string>

#include "platform/file.h"
#include "vfs/i_file_sys.h"
#include "vfs/id_pool.h"

namespace pelmo::vfs {

class WinFileSys final : public IFileSys {
 public:
  /// Both pools are shared by all mounts of a facade.
  WinFileSys(IdPool& file_sys_ids, IdPool& file_ids)
      : file_sys_ids_(file_sys_ids), file_ids_(file_ids) {}
  ~WinFileSys() override;

  uint32_t Load(std::u16string_view path, std::string_view key, bool read_only,
                uint32_t* file_count) override;
  bool Unload() override;
  bool IsLoaded() const override { return id_ != 0; }

  uint32_t OpenFile(std::u16string_view path) override;
  bool CloseFile(uint32_t file) override;
  bool ReadFile(uint32_t file, std::span<std::byte> buffer, uint32_t* read) override;
  int32_t SeekFile(uint32_t file, int32_t offset, uint32_t origin) override;
  uint32_t GetFileSizeByPath(std::u16string_view path) override;
  uint32_t GetFileSize(uint32_t file) override;

  bool FileExists(std::u16string_view path) override;
  bool GetFileInfo(std::u16string_view path, VFSFileInfo* info) override;
  std::unique_ptr<IFileIterator> FindFirstChild(std::u16string_view path,
                                                VFSFileInfo* info) override;
  bool FindNextChild(IFileIterator& iterator, VFSFileInfo* info) override;

  bool CreateFile(std::u16string_view path, bool is_folder, uint8_t filter_id,
                  uint32_t piece_size) override;
  bool FillFile(std::u16string_view path, std::span<const std::byte> data,
                uint32_t total_size) override;
  bool DeleteFile(std::u16string_view path) override;

  FileSysType GetFileSysType() const override { return FileSysType::kFolder; }

  /// The place on disk. Empty for a path that would lead out of the folder.
  std::u16string GetFullPath(std::u16string_view path) const;

 private:
  struct OpenFileRecord {
    platform::File file;
    uint64_t position = 0;  // sizes are cut to 32 bits, but reading goes on to the end
  };

  OpenFileRecord* Find(uint32_t file);
  std::optional<platform::File> OpenForReading(std::u16string_view path) const;

  IdPool& file_sys_ids_;
  IdPool& file_ids_;
  uint32_t id_ = 0;
  std::u16string root_;
  std::map<uint32_t, OpenFileRecord> open_files_;
};

}  // namespace pelmo::vfs
