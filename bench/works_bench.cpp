// The quick check, with which a game sees in each start whether a work is still as it was
// installed, against `find`, which looks at the same files.
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>

#include "compare.h"
#include "platform/process.h"
#include "platform/shell_testing.h"
#include "work_content/installed_content.h"
#include "work_content/local_content.h"

namespace {

using namespace pelmo;

constexpr int kFolders = 100, kFilesEach = 100;

void Check(bool condition, const char* what) {
  if (condition) return;
  fmt::print(stderr, "works_bench: {}\n", what);
  std::exit(1);
}

/// A work of 10,000 small files, as a download leaves it.
ContentDescription Install(const SpaceWorkLocalPaths& formal) {
  ContentDescription description;
  description.not_loaded = false;
  for (int i = 0; i < kFolders * kFilesEach; ++i) {
    const std::string path = fmt::format("folder{}/file{}", i % kFolders, i);
    std::filesystem::create_directories(formal.content_dir + fmt::format("folder{}", i % kFolders));
    std::ofstream(formal.content_dir + path) << "file";
    description.AddFile({.file_path = path, .sha = std::string(40, '0'), .file_size = 4});
  }
  RewriteFormalContent(formal, description);
  return description;
}

}  // namespace

int main() {
  const std::string folder = std::filesystem::temp_directory_path() /
                             fmt::format("orva_works_bench_{}", platform::CurrentProcessId());
  const SpaceWorkLocalPaths formal = GenerateLocalPath(folder, 42, "").formal;
  const ContentDescription installed = Install(formal);
  const std::string find =
      "find " + platform::Quoted(formal.content_dir) + " -printf '%s %T@\\n' > /dev/null";
  PrintHead("a work that nobody has changed", "find");
  Compare(
      "10,000 files", Unit::kMilliseconds, 1,
      [&] { Check(QuickCheckFormalContent(installed, formal), "the files differ"); },
      [&] { Check(std::system(find.c_str()) == 0, "find fails"); });
  std::filesystem::remove_all(folder);
}
