// Archives: reading beside zlib and plain files, opening beside the listing of a ZIP file, and
// operations whose cost for one file must not grow with the number of files.
#include <fmt/core.h>
#include <minizip/unzip.h>
#include <minizip/zip.h>
#include <zlib.h>

#include <cstdlib>
#include <filesystem>
#include <functional>
#include <random>
#include <string>

#include "compare.h"
#include "platform/file.h"
#include "platform/text.h"
#include "vfs/v_file_sys.h"
#include "vfs/vfs_helper.h"

namespace {

using namespace pelmo::vfs;
using pelmo::platform::File;

// The package, the ZIP file and the count that `ListZip` demands all depend on this number. The
// printed labels spell it out as text, so they have to be changed along with it.
constexpr uint32_t kNames = 20'000;
constexpr uint32_t kFileSize = 32 << 20;
constexpr int kAppended = 500;  // in one run
// Divides evenly among the 50 folders of the second `Copying`: 100 files in each.
constexpr uint32_t kCopied = 5'000;

const PackageParameters kUsual;

// The name is the same in each run, so that `main` can find and delete what an earlier run left
// behind.
const std::filesystem::path folder = std::filesystem::temp_directory_path() / "orva_vfs_bench";

std::u16string Wide(const char* name) {
  return pelmo::platform::Utf8ToWide((folder / name).string());
}

// Ends the process at once through `std::exit`, so `main` does not reach its last `remove_all` and
// the folder stays on disk until the next run.
void Check(bool success, const char* what) {
  if (success) return;
  fmt::print("{} failed\n", what);
  std::exit(1);
}

/// Text with about the redundancy of scripts and layouts.
std::string MakeText() {
  // The default seed gives the same sequence in each run, which keeps the compressed sizes
  // comparable from run to run.
  std::minstd_rand random;
  std::string text;
  while (text.size() < kFileSize) {
    text += fmt::format("<item id=\"{}\" name=\"control_{}\" left=\"{}\"/>\n", random() % 100'000,
                        random() % 5'000, random() % 2'000);
  }
  // The loop stops only after a whole line, mostly a little past the size. The readers compare
  // with exactly `kFileSize`, so the surplus is cut off.
  text.resize(kFileSize);
  return text;
}

// Puts 200 files in each folder: number 399 becomes `ui\part1\layout_399.xml`. 20,000 files thus
// fill 100 folders, while 20 files all lie in `part0`.
std::string NameOf(uint32_t number) {
  return fmt::format("ui\\part{}\\layout_{}.xml", number / 200, number);
}

void MakePackage(const char* name, uint32_t files) {
  VFSHelper vfs;
  const uint32_t root = vfs.CreateVFSFile(Wide(name).c_str(), &kUsual, u"p");
  for (uint32_t i = 0; i < files; ++i) {
    const std::u16string path = pelmo::platform::Utf8ToWide(NameOf(i));
    Check(vfs.CreateFile(root, path.c_str(), false, 0, 0) &&
              vfs.AppendFile(root, path.c_str(), "text", 4),
          "a small file");
  }
  Check(vfs.Unmount(root), "making a package");
}

void MakeZip(const char* name) {
  const zipFile zip = zipOpen64((folder / name).c_str(), APPEND_STATUS_CREATE);
  for (uint32_t i = 0; i < kNames; ++i) {
    // Method 0 stores the entry without compression. The results of these three calls are not
    // looked at here; an entry that is missing shows up in the count of `ListZip`.
    zipOpenNewFileInZip(zip, NameOf(i).c_str(), nullptr, nullptr, 0, nullptr, 0, nullptr, 0, 0);
    zipWriteInFileInZip(zip, "text", 4);
    zipCloseFileInZip(zip);
  }
  // Closing writes the central directory, without which the archive could not be listed.
  Check(zipClose(zip, nullptr) == ZIP_OK, "making a ZIP file");
}

void ListZip(const char* name) {
  const unzFile zip = unzOpen64((folder / name).c_str());
  uint32_t count = 0;
  for (int more = unzGoToFirstFile(zip); more == UNZ_OK; more = unzGoToNextFile(zip)) {
    char entry[512];
    unz_file_info64 info;
    // Adds 1 only for an entry whose name and data could be read, so that the final count proves
    // the listing complete.
    count +=
        unzGetCurrentFileInfo64(zip, &info, entry, sizeof(entry), nullptr, 0, nullptr, 0) == UNZ_OK;
  }
  unzClose(zip);
  Check(count == kNames, "listing a ZIP file");
}

void OpenPackage(const char* name) {
  // A new helper for each call, so that each measured run mounts the package from the start.
  VFSHelper vfs;
  vfs.Init(0);
  Check(vfs.Mount(Wide(name).c_str(), u"p", nullptr, 0, true) != 0, "mounting");
}

void ReadMounted(VFSHelper& vfs, const char16_t* path, std::string* buffer, uint32_t step) {
  const uint32_t file = vfs.OpenFile(path);
  // `buffer` must hold `kFileSize` bytes. With a step of 1,000, the last call still asks for 1,000
  // bytes although 432 remain, and relies on `ReadFile` to stop at the end of the file.
  uint32_t done = 0, read = 0;
  while (done < kFileSize && vfs.ReadFile(file, buffer->data() + done, step, &read)) done += read;
  vfs.CloseFile(file);
  Check(done == kFileSize, "reading");
}

/// Many files one after the other, in a package that is open already.
std::function<void()> Appending(VFSHelper& vfs, uint32_t root) {
  // `next` lives in the closure and carries on from run to run: the first makes `file_0` to
  // `file_499`, the second starts at `file_500`. Starting again at 0 would meet names that exist
  // already. `vfs` is held by reference and must outlive the closure.
  return [&vfs, root, next = 0]() mutable {
    const std::string content(5000, 'x');
    for (int i = 0; i < kAppended; ++i) {
      const std::u16string path = pelmo::platform::Utf8ToWide(fmt::format("new\\file_{}", next++));
      Check(vfs.CreateFile(root, path.c_str(), false, 0, 0) &&
                vfs.AppendFile(root, path.c_str(), content.data(), 5000),
            "appending");
    }
  };
}

/// Small files out of a package into `folders` new folders.
std::function<void()> Copying(VFSHelper& vfs, uint32_t folders) {
  const std::string name = fmt::format("from_{}.vfs", folders);
  const uint32_t root = vfs.CreateVFSFile(Wide(name.c_str()).c_str(), &kUsual, u"from");
  for (uint32_t i = 0; i < kCopied; ++i) {
    // With 50 folders, file 123 goes to `part23`; with one folder, each file goes to `part0`.
    const std::u16string path =
        pelmo::platform::Utf8ToWide(fmt::format("part{}\\file_{}", i % folders, i));
    Check(vfs.CreateFile(root, path.c_str(), false, 0, 0) &&
              vfs.AppendFile(root, path.c_str(), "text", 4),
          "a small file");
  }
  const uint32_t target = vfs.Mount(folder.u16string().c_str(), u"to", nullptr, 0, false);
  // The package is built before this closure exists, so only the copying is measured. The counter
  // gives each run a target of its own, so that it does not meet the copies of the run before.
  return [&vfs, root, target, next = 0]() mutable {
    const std::u16string path = pelmo::platform::Utf8ToWide(fmt::format("copy_{}", next++));
    Check(vfs.CopyFiles(root, u"\\", target, path.c_str(), nullptr), "copying");
  };
}

void MakeFiles(const std::string& text) {
  std::string packed(compressBound(kFileSize), '\0');
  // Goes in as the room in the buffer and comes out as the compressed length, to which the string
  // is then cut.
  uLongf packed_size = packed.size();
  compress2(reinterpret_cast<Bytef*>(packed.data()), &packed_size,
            reinterpret_cast<const Bytef*>(text.data()), text.size(), 6);
  packed.resize(packed_size);
  Check(pelmo::platform::ReplaceFile((folder / "packed").string(), packed), "writing a file");

  VFSHelper vfs;
  const uint32_t root = vfs.CreateVFSFile(Wide("big.vfs").c_str(), &kUsual, u"p");
  const auto put = [&](const char16_t* path, uint32_t filter, uint32_t piece_size) {
    Check(vfs.CreateFile(root, path, false, filter, piece_size) &&
              vfs.AppendFile(root, path, text.data(), kFileSize),
          "a large file");
  };
  // Must stay the first file of the package: `read_file` in `CompareReading` reads its bytes from
  // a fixed offset near the start.
  put(u"plain", kNoFilter, 0);
  put(u"whole", kZlibFilter, 0);
  // The same text in pieces of 4 MB, which makes 8 of them.
  put(u"pieces", kZlibFilter, 4 << 20);
  Check(vfs.Unmount(root), "making a package");
}

void CompareReading() {
  MakeFiles(MakeText());
  VFSHelper vfs;
  vfs.Init(0);
  Check(vfs.Mount(Wide("big.vfs").c_str(), u"p", nullptr, 0, true) != 0, "mounting");

  // Shared by both sides of each comparison and allocated once, so that no run pays for it.
  std::string buffer(kFileSize, '\0');
  const auto read = [&](const char16_t* path, uint32_t step) {
    // `path` and `step` are copied because they are gone when the outer lambda returns; `vfs` and
    // `buffer` outlive the comparisons.
    return [&vfs, &buffer, path, step] { ReadMounted(vfs, path, &buffer, step); };
  };
  const auto uncompress_file = [&] {
    const auto file = pelmo::platform::ReadWholeFile((folder / "packed").string());
    uLongf size = kFileSize;
    uncompress(reinterpret_cast<Bytef*>(buffer.data()), &size,
               reinterpret_cast<const Bytef*>(file->data()), file->size());
    Check(size == kFileSize, "uncompress");
  };
  const auto read_file = [&] {  // the very bytes that the package holds
    constexpr uint64_t kFirstRun = 4096 + kBlockHeadSize;
    const auto file =
        File::Open((folder / "big.vfs").string(), pelmo::platform::Access::kRead,
                   pelmo::platform::Share::kRead, pelmo::platform::Disposition::kOpenExisting);
    Check(file->ReadAt(kFirstRun, std::as_writable_bytes(std::span(buffer))) == kFileSize, "pread");
  };

  constexpr Unit kSpeed = Unit::kMegabytesPerSecond;
  PrintHead("reading a compressed file of 32 MB", "uncompress");
  Compare("at once", kSpeed, kFileSize, read(u"p\\whole", kFileSize), uncompress_file);
  Compare("at once, stored in pieces", kSpeed, kFileSize, read(u"p\\pieces", kFileSize),
          uncompress_file);
  Compare("1,000 bytes at a time", kSpeed, kFileSize, read(u"p\\whole", 1000), uncompress_file);
  PrintHead("reading an uncompressed file of 32 MB", "pread");
  Compare("at once", kSpeed, kFileSize, read(u"p\\plain", kFileSize), read_file);
}

void CompareSizes() {
  MakePackage("few.vfs", 20);
  MakePackage("many.vfs", kNames);
  MakeZip("many.zip");
  PrintHead("opening a package", "listing a ZIP");
  Compare(
      "20,000 files", Unit::kMilliseconds, 1, [] { OpenPackage("many.vfs"); },
      [] { ListZip("many.zip"); });

  // Follows the comparison of opening, since appending adds files to `many.vfs`, which should hold
  // just 20,000 there.
  VFSHelper vfs;
  vfs.Init(0);
  const uint32_t few = vfs.Mount(Wide("few.vfs").c_str(), u"few", nullptr, 0, false);
  const uint32_t many = vfs.Mount(Wide("many.vfs").c_str(), u"many", nullptr, 0, false);
  PrintHead("appending a file", "to 20 files");
  // If the cost does not depend on the number of files, both sides take about the same time.
  Compare("to 20,000 files", Unit::kNanosecondsEach, kAppended, Appending(vfs, many),
          Appending(vfs, few));

  // Two helpers, because `Copying` mounts under the names `from` and `to` each time it is called.
  VFSHelper one, other;
  one.Init(0);
  other.Init(0);
  PrintHead("copying a small file to disk", "into 50 folders");
  Compare("into one folder of 5,000 files", Unit::kNanosecondsEach, kCopied, Copying(one, 1),
          Copying(other, 50), 3);
}

}  // namespace

int main() {
  std::filesystem::remove_all(folder);  // of a run that was broken off
  std::filesystem::create_directories(folder);
  CompareReading();
  CompareSizes();
  std::filesystem::remove_all(folder);
}
