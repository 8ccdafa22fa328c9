// For tests: packages in a folder of their own.
#pragma once

#include <gtest/gtest.h>

#include <map>
#include <memory>
#include <optional>
#include <random>
#include <string>

#include "package/path.h"
#include "platform/file.h"
#include "platform/process_testing.h"
#include "platform/text.h"
#include "vfs/v_file_sys.h"

namespace pelmo::vfs {

using Files = std::map<std::u16string, std::string>;  // what a package holds, folders as ""

// Each test gets a fresh fixture, so identifiers and cached pages don't carry over from one test
// to the next.
class PackageTest : public platform::FolderTest {
 protected:
  std::u16string Path(const std::string& name) const {
    return VFS_ToBackslashes(platform::Utf8ToWide(FolderTest::Path(name)));
  }

  std::unique_ptr<VFileSys> New() { return std::make_unique<VFileSys>(systems_, files_, cache_); }

  std::unique_ptr<VFileSys> Open(const std::string& name, bool read_only,
                                 std::string_view key = "") {
    auto package = New();
    uint32_t count = 0;
    // An identifier of 0 means that loading failed, and gives null. Only packages opened for
    // reading are registered with the cache.
    uint32_t id = package->Load(Path(name), key, read_only, &count);
    if (id == 0) return nullptr;
    if (read_only) cache_.RegisterFileSystem(id, count);
    return package;
  }

  static bool Put(VFileSys& package, std::u16string_view path, std::string_view content,
                  FilterId filter = kNoFilter, uint32_t piece = 0) {
    // The file is filled only if it could be created; false means that either step failed.
    return package.CreateFile(path, false, filter, piece) &&
           package.FillFile(path, ByteView(content), static_cast<uint32_t>(content.size()));
  }

  /// The content, read in steps of an awkward size.
  static std::optional<std::string> Get(VFileSys& package, std::u16string_view path,
                                        size_t step = 3001) {
    uint32_t file = package.OpenFile(path);
    if (file == 0) return std::nullopt;
    std::string content, part(step, '\0');
    uint32_t read = 0;
    bool success;
    do {
      success = package.ReadFile(file, std::as_writable_bytes(std::span(part)), &read);
      // A read may return less than a full step, so only `read` bytes are taken. The loop ends at
      // a failure or at a read of 0 bytes.
      content.append(part, 0, read);
    } while (success && read > 0);
    package.CloseFile(file);
    return success ? std::optional(content) : std::nullopt;
  }

  static void Collect(VFileSys& package, const std::u16string& folder, Files* files) {
    VFSFileInfo info;
    auto listing = package.FindFirstChild(folder, &info);
    for (bool more = listing != nullptr; more; more = package.FindNextChild(*listing, &info)) {
      // The root already ends in a backslash, so none is added: "\" and "a" give "\a", while "\a"
      // and "b" give "\a\b".
      std::u16string path = (folder == u"\\" ? folder : folder + u"\\") + info.name;
      (*files)[path] = info.is_folder() ? "" : Get(package, path).value_or("(unreadable)");
      if (info.is_folder()) Collect(package, path, files);
    }
  }

  // The root itself is not in the result, so an empty package gives an empty map.
  static Files Content(VFileSys& package) {
    Files files;
    Collect(package, u"\\", &files);
    return files;
  }

  IdPool systems_, files_;
  PageCache cache_;
};

inline std::string Text(size_t size, uint32_t seed = 1) {
  // The standard fixes this generator's sequence, so a seed gives the same text everywhere. Seeds
  // 0 and 1 give equal texts.
  std::minstd_rand random(seed);
  std::string text;
  while (text.size() < size) text += "word" + std::to_string(random() % 500) + " ";
  // Cuts the last word to reach the exact size: with seed 1 the text begins with "word271 ", so
  // size 6 gives "word27".
  text.resize(size);
  return text;
}

}  // namespace pelmo::vfs
