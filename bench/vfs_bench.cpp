// Archives: reading beside zlib and plain files, opening beside the listing of a ZIP file, and what
// must not cost more when there is more of it.
#include <fmt/core.h>
#include <minizip/unzip.h>
#include <minizip/zip.h>
#include <zlib.h>

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <functional>
#include <random>
#include <string>
#include <vector>

#include "platform/file.h"
#include "platform/text.h"
#include "vfs/v_file_sys.h"
#include "vfs/vfs_helper.h"

namespace {

using namespace pelmo::vfs;
using pelmo::platform::File;
using Clock = std::chrono::steady_clock;

constexpr uint32_t kNames = 20'000;
constexpr uint32_t kFileSize = 32 << 20;

const std::filesystem::path folder = std::filesystem::temp_directory_path() / "orva_vfs_bench";

std::u16string Wide(const char* name) { return pelmo::platform::ToWide((folder / name).string()); }

void Check(bool success, const char* what) {
  if (success) return;
  fmt::print("{} failed\n", what);
  std::exit(1);
}

double Milliseconds(const std::function<void()>& work) {
  const auto start = Clock::now();
  work();
  return std::chrono::duration<double, std::milli>(Clock::now() - start).count();
}

/// The best of several runs of each, in turns, as one line of the table.
void Compare(const char* name, const std::function<void()>& library,
             const std::function<void()>& yardstick) {
  double ours = 1e9, theirs = 1e9;
  for (int run = 0; run < 9; ++run) {
    ours = std::min(ours, Milliseconds(library));
    theirs = std::min(theirs, Milliseconds(yardstick));
  }
  fmt::print("{:<44}{:>10.2f} ms{:>10.2f} ms{:>8.2f}\n", name, ours, theirs, theirs / ours);
}

/// Text with about the redundancy of scripts and layouts.
std::string MakeText() {
  std::minstd_rand random;
  std::string text;
  while (text.size() < kFileSize) {
    text += fmt::format("<item id=\"{}\" name=\"control_{}\" left=\"{}\"/>\n", random() % 100'000,
                        random() % 5'000, random() % 2'000);
  }
  text.resize(kFileSize);
  return text;
}

std::string NameOf(uint32_t number) {
  return fmt::format("ui\\part{}\\layout_{}.xml", number / 200, number);
}

void MakePackage(const char* name, uint32_t files) {
  VFSHelper vfs;
  const PackageParameters parameters;
  const uint32_t root = vfs.CreateVFSFile(Wide(name).c_str(), &parameters, u"p");
  for (uint32_t i = 0; i < files; ++i) {
    const std::u16string path = pelmo::platform::ToWide(NameOf(i));
    Check(vfs.CreateFile(root, path.c_str(), false, 0, 0) &&
              vfs.AppendFile(root, path.c_str(), "text", 4),
          "a small file");
  }
  Check(vfs.Unmount(root), "making a package");
}

void MakeZip(const char* name) {
  const zipFile zip = zipOpen64((folder / name).c_str(), APPEND_STATUS_CREATE);
  for (uint32_t i = 0; i < kNames; ++i) {
    zipOpenNewFileInZip(zip, NameOf(i).c_str(), nullptr, nullptr, 0, nullptr, 0, nullptr, 0, 0);
    zipWriteInFileInZip(zip, "text", 4);
    zipCloseFileInZip(zip);
  }
  Check(zipClose(zip, nullptr) == ZIP_OK, "making a ZIP file");
}

void ListZip(const char* name) {
  const unzFile zip = unzOpen64((folder / name).c_str());
  uint32_t count = 0;
  for (int more = unzGoToFirstFile(zip); more == UNZ_OK; more = unzGoToNextFile(zip)) {
    char entry[512];
    unz_file_info64 info;
    count +=
        unzGetCurrentFileInfo64(zip, &info, entry, sizeof(entry), nullptr, 0, nullptr, 0) == UNZ_OK;
  }
  unzClose(zip);
  Check(count == kNames, "listing a ZIP file");
}

void OpenPackage(const char* name) {
  VFSHelper vfs;
  vfs.Init(0);
  Check(vfs.Mount(Wide(name).c_str(), u"p", nullptr, 0, true) != 0, "mounting");
}

void ReadMounted(VFSHelper& vfs, const char16_t* path, std::string* buffer, uint32_t step) {
  const uint32_t file = vfs.OpenFile(path);
  uint32_t done = 0, read = 0;
  while (done < kFileSize && vfs.ReadFile(file, buffer->data() + done, step, &read)) done += read;
  vfs.CloseFile(file);
  Check(done == kFileSize, "reading");
}

/// Many files one after the other, in a package that is open already.
std::function<void()> Appending(VFSHelper& vfs, uint32_t root) {
  return [&vfs, root, next = 0]() mutable {
    const std::string content(5000, 'x');
    for (int i = 0; i < 500; ++i) {
      const std::u16string path = pelmo::platform::ToWide(fmt::format("new\\file_{}", next++));
      Check(vfs.CreateFile(root, path.c_str(), false, 0, 0) &&
                vfs.AppendFile(root, path.c_str(), content.data(), 5000),
            "appending");
    }
  };
}

void CompareReading() {
  const std::string text = MakeText();
  std::string packed(compressBound(kFileSize), '\0');
  uLongf packed_size = packed.size();
  compress2(reinterpret_cast<Bytef*>(packed.data()), &packed_size,
            reinterpret_cast<const Bytef*>(text.data()), text.size(), 6);
  packed.resize(packed_size);
  Check(pelmo::platform::ReplaceFile((folder / "packed").string(), packed), "writing a file");

  VFSHelper vfs;
  vfs.Init(0);
  const PackageParameters parameters;
  const uint32_t root = vfs.CreateVFSFile(Wide("big.vfs").c_str(), &parameters, u"p");
  const auto put = [&](const char16_t* path, uint32_t filter, uint32_t piece_size) {
    Check(vfs.CreateFile(root, path, false, filter, piece_size) &&
              vfs.AppendFile(root, path, text.data(), kFileSize),
          "a large file");
  };
  put(u"plain", 0, 0);
  put(u"whole", 1, 0);
  put(u"pieces", 1, 4 << 20);
  vfs.Unmount(root);
  Check(vfs.Mount(Wide("big.vfs").c_str(), u"p", nullptr, 0, true) != 0, "mounting");

  std::string buffer(kFileSize, '\0');
  const auto whole = [&](const char16_t* path) {
    return [&vfs, &buffer, path] { ReadMounted(vfs, path, &buffer, kFileSize); };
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
  Compare("32 MB compressed | uncompress", whole(u"p\\whole"), uncompress_file);
  Compare("the same in 4 MB pieces | uncompress", whole(u"p\\pieces"), uncompress_file);
  Compare("32 MB uncompressed | pread", whole(u"p\\plain"), read_file);
  Compare(
      "compressed, 1,000 bytes a read | one read",
      [&] { ReadMounted(vfs, u"p\\whole", &buffer, 1000); }, whole(u"p\\whole"));
}

void CompareSizes() {
  MakePackage("few.vfs", 20);
  MakePackage("many.vfs", kNames);
  MakeZip("many.zip");
  Compare(
      "opening 20,000 files | listing a ZIP", [] { OpenPackage("many.vfs"); },
      [] { ListZip("many.zip"); });

  VFSHelper vfs;
  vfs.Init(0);
  const uint32_t few = vfs.Mount(Wide("few.vfs").c_str(), u"few", nullptr, 0, false);
  const uint32_t many = vfs.Mount(Wide("many.vfs").c_str(), u"many", nullptr, 0, false);
  Compare("appending to 20,000 files | to 20", Appending(vfs, many), Appending(vfs, few));
}

}  // namespace

int main() {
  std::filesystem::create_directories(folder);
  fmt::print("{:<44}{:>13}{:>13}{:>8}\n", "archives: library | yardstick", "library", "yardstick",
             "ratio");
  CompareReading();
  CompareSizes();
  std::filesystem::remove_all(folder);
}
