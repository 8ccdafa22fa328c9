// Feeds the package reader with whatever a fuzzer comes up with (see CMakeLists.txt).
//
// Ciphers and check sums would keep nearly every change away from the code behind them. So the
// input is a package in the clear: numbers of the head, records, names, and the rest of the file.
// This file builds it with the right key.
#include <algorithm>
#include <cstdlib>
#include <string>
#include <vector>

#include "codec/byte_reader.h"
#include "package/raw_package_testing.h"
#include "platform/file.h"
#include "platform/process.h"
#include "platform/text.h"
#include "vfs/v_file_sys.h"

namespace pelmo::vfs {
namespace {

/// Input: u8 block size / 32, u8 records, u16 size of the names, u32 first free run; then the
/// records of 29 bytes, the names as the table holds them, and the block area.
std::string Assemble(ByteView input) {
  constexpr size_t kRecordSize = 29;
  ByteReader in(input);
  RawPackage package;
  package.head.block_size = in.U8() * 32u;
  const uint8_t records = in.U8();
  const uint16_t names_size = in.U16();
  package.head.fbl_offset = in.U32();
  for (int i = 0; i < records && in.left() >= kRecordSize; ++i) {
    package.records.emplace_back(in.Text(kRecordSize));
  }
  package.names = in.Text(std::min<size_t>(names_size, in.left()));
  package.blocks = in.Text(in.left());
  return package.Seal();
}

void ReadEverything(VFileSys& package, const std::u16string& folder, int depth) {
  VFSFileInfo info;
  auto listing = package.FindFirstChild(folder, &info);
  for (bool more = listing != nullptr; more; more = package.FindNextChild(*listing, &info)) {
    const std::u16string path = VFS_JoinPath(folder, info.name);
    if (info.is_folder() && depth < 20) ReadEverything(package, path, depth + 1);
    const uint32_t file = package.OpenFile(path);
    if (file == 0) continue;
    std::vector<std::byte> part(5000);
    uint32_t read = 0;
    for (int i = 0; i < 4 && package.ReadFile(file, part, &read) && read > 0; ++i) continue;
    package.SeekFile(file, -3, 2);
    package.ReadFile(file, part, &read);
    package.CloseFile(file);
  }
}

/// Whether the package could be loaded.
bool Try(const std::string& path, bool read_only) {
  IdPool systems, files;
  PageCache cache(1 << 20);
  VFileSys package(systems, files, cache);
  uint32_t count = 0;
  const uint32_t id = package.Load(platform::Utf8ToWide(path), {}, read_only, &count);
  if (id == 0) return false;
  if (read_only) cache.RegisterFileSystem(id, count);
  ReadEverything(package, u"\\", 0);
  if (read_only) return true;
  const std::vector<std::byte> content(3000);
  package.DeleteFile(u"\\a");
  if (package.CreateFile(u"\\new", false, kZlibFilter, 4096)) {
    package.FillFile(u"\\new", content, 3000);
  }
  if (!package.Unload()) return true;
  // What this library has written, it reads.
  if (package.Load(platform::Utf8ToWide(path), {}, true, &count) == 0) std::abort();
  return true;
}

void Write(const std::string& path, const std::string& bytes) {
  auto file = platform::File::Open(path, platform::Access::kWrite, platform::Share::kRead,
                                   platform::Disposition::kCreateAlways);
  if (!file || !file->Write(bytes)) std::abort();
}

/// An incomplete package with a backup beside it.
void TryRepair(const std::string& path, const std::string& backup) {
  if (backup.size() < kHeadSize) return;
  const std::string backup_path = platform::WideToUtf8(BackupPath(platform::Utf8ToWide(path)));
  std::string package = backup;
  package[kDirtyOffset] = 1;
  Write(path, package);
  Write(backup_path, backup);
  Try(path, true);
  platform::DeleteFile(backup_path);
}

void TryOldFormat(const std::string& path) {
  const std::u16string wide = platform::Utf8ToWide(path);
  VFSInfo info;
  VFileSys::GetVFSInfoV1(wide, &info);
  if (!VFileSys::UpgradeToVer2(wide, false, {}, nullptr)) return;
  // The old package is gone: the new one must be good.
  if (!Try(path, true)) std::abort();
}

}  // namespace
}  // namespace pelmo::vfs

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace pelmo;
  static const std::string path =
      "/dev/shm/vfs_fuzz_" + std::to_string(platform::CurrentProcessId()) + ".vfs";
  const ByteView input(data, size);
  const std::string as_it_is(input.text()), assembled = vfs::Assemble(input);
  for (const std::string& bytes : {assembled, as_it_is}) {
    for (const bool read_only : {true, false}) {
      vfs::Write(path, bytes);
      vfs::Try(path, read_only);
    }
  }
  vfs::TryRepair(path, as_it_is);
  vfs::Write(path, as_it_is);
  vfs::TryOldFormat(path);
  return 0;
}
