// orva-vfs: packs a folder into a package, lists what is in one, and unpacks it.
#include <fmt/format.h>

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <exception>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/file.h"
#include "platform/text.h"
#include "vfs/error.h"
#include "vfs/path.h"
#include "vfs/v_file_sys.h"
#include "vfs/vfs_helper.h"

namespace pelmo::vfs {
namespace {

using platform::ToUtf8;
using platform::ToWide;

constexpr std::string_view kUsage =
    R"(usage: orva-vfs pack FOLDER FILE [--filter none|zlib|lzma] [--key KEY]
       orva-vfs list FILE [--key KEY]
       orva-vfs extract FILE FOLDER [--key KEY]

pack replaces FILE and compresses with zlib unless told otherwise. A key has up to 32 bytes; in the
variable ORVA_VFS_KEY it does not show in the list of processes.
)";

// What the process returns: kFailed after a message about the work itself, kWrongUsage after the
// usage text, when the arguments do not parse or do not fit a command.
enum ExitStatus { kDone = 0, kFailed = 1, kWrongUsage = 2 };

struct Options {
  std::string command;
  std::vector<std::string> paths;
  uint8_t filter = kZlibFilter;
  std::string key;
};

// The place in kNames is the filter's number in the package, so the order must stay: "lzma" stands
// third and gives 2. Upper case is not accepted.
std::optional<uint8_t> FilterByName(std::string_view name) {
  constexpr std::string_view kNames[] = {"none", "zlib", "lzma"};
  for (uint8_t filter = 0; filter < std::size(kNames); ++filter) {
    if (kNames[filter] == name) return filter;
  }
  return std::nullopt;
}

// Options may stand anywhere; the first other word is the command and the rest are paths, whose
// number Run checks. An empty result means wrong usage.
std::optional<Options> ParseArguments(const std::vector<std::string>& arguments) {
  Options options;
  const char* const key = std::getenv("ORVA_VFS_KEY");
  if (key != nullptr) options.key = key;

  for (size_t i = 0; i < arguments.size(); ++i) {
    const std::string& argument = arguments[i];
    if (argument == "--key" || argument == "--filter") {
      if (++i == arguments.size()) return std::nullopt;
      if (argument == "--key") {
        options.key = arguments[i];
      } else if (const auto filter = FilterByName(arguments[i])) {
        options.filter = *filter;
      } else {
        return std::nullopt;
      }
    } else if (argument.starts_with("--")) {
      return std::nullopt;
    } else if (options.command.empty()) {
      options.command = argument;
    } else {
      options.paths.push_back(argument);
    }
  }
  // Checked last, so that it covers the variable as well as the option.
  if (options.key.size() > kLargestKey) return std::nullopt;
  return options;
}

// Codes that are not in the table are reported as damage together with their number, so a new code
// with another meaning needs a line here.
std::string ReasonText(uint32_t error) {
  constexpr std::pair<uint32_t, std::string_view> kReasons[] = {
      {kErrorInvalidArgument, "the path is too long or leads nowhere"},
      {kErrorWrongKey, "the key is wrong"},
      {kErrorCreate, "a file or folder cannot be created"},
      {kErrorOpen, "a file is missing, may not be opened or is in use"},
      {kErrorRead, "a file cannot be read, or is larger than 4 GiB"},
      {kErrorWrite, "a file cannot be written; is the disk full?"},
      {kErrorDelete, "an existing file cannot be replaced"},
      {kErrorNoPackage, "this is no package"},
      {kErrorRepairFailed, "its writer was interrupted, and there is no backup to restore it from"},
      {kErrorNoMemory, "there is not enough memory"},
      {kErrorOldVersion, "the package has the old format"},
      {kErrorNotFound, "it does not exist"},
      {kErrorBadName, "a name is too long"},
      {kErrorNotAFolder, "this is no folder"},
      {kErrorFileOntoFolder, "a folder stands where a file should go"},
      {kErrorFolderOntoFile, "a file stands where a folder should go"},
      {kErrorTooNew, "the package has a newer format than this program knows"},
  };
  for (const auto& [code, text] : kReasons) {
    if (code == error) return std::string(text);
  }
  return fmt::format("the package is damaged (error {})", error);
}

ExitStatus Complain(std::string_view what, std::string_view reason) {
  fmt::print(stderr, "orva-vfs: {}: {}\n", what, reason);
  return kFailed;
}

/// Names come from elsewhere, and terminals obey control characters.
std::string Printable(std::u16string_view path) {
  // The comparison gives 0 or 1, the number of characters to drop: \docs\a.txt is shown as
  // docs/a.txt.
  std::string text = ToUtf8(path.substr(path.starts_with(u'\\')));
  for (char& c : text) {
    if (static_cast<unsigned char>(c) < 0x20 || c == 0x7f) c = '?';
    if (c == '\\') c = '/';
  }
  return text;
}

/// One line a second, so that short work says nothing.
class Progress {
 public:
  explicit Progress(size_t total) : total_(total) {}

  void Show(size_t done) {
    const auto now = Clock::now();
    if (now < next_) return;
    // Counts from now and not from the old mark, so that one slow file is not followed by a burst
    // of lines.
    next_ = now + std::chrono::seconds(1);
    fmt::print(stderr, "{} of {} files and folders\n", done, total_);
  }

 private:
  using Clock = std::chrono::steady_clock;
  const size_t total_;
  Clock::time_point next_ = Clock::now() + std::chrono::seconds(1);
};

// The path begins with a backslash, such as \docs\a.txt, so it can be put behind the name of
// either mount.
struct Entry {
  std::u16string path;  // below its mount
  bool is_folder = false;
  uint32_t size = 0;
};

// Runs one command. Source and target are both mounted in the same file system, at fixed places,
// so that listing and copying need not know which of them is a folder and which a package.
class Tool {
 public:
  explicit Tool(const Options& options) : key_(options.key), filter_(options.filter) {
    vfs_.Init(0);
  }

  ExitStatus Pack(const std::string& folder, const std::string& file) {
    if (VFS_IsSameOrSubPath(AbsolutePath(folder), AbsolutePath(file))) {
      return Complain(file, "the package would contain itself; put it outside of the folder");
    }
    const uint32_t source = Mount(folder, kSource, true);
    if (source == 0) return kFailed;

    // Whoever reads the old package keeps it, and it stays when this fails.
    const std::string beside = file + ".new";
    // Removes what an interrupted run may have left. The result does not matter, as there is
    // usually nothing to delete.
    platform::DeleteFile(beside);
    const PackageParameters parameters{.compress_type = filter_, .key = key_};
    const uint32_t package = vfs_.CreateVFSFile(ToWide(beside).c_str(), &parameters, kTarget);
    if (package == 0) return Complain(beside, ReasonText(vfs_.GetLastError()));
    const bool copied = CopyAll(source, package, true);
    // Runs after a failed copy too, and before the file is moved or deleted. Its result counts as
    // much as the copy's: a package that could not be finished must not replace the old one.
    const bool closed = vfs_.Unmount(package);
    if (copied && closed && platform::MoveFile(beside, file)) return kDone;
    if (copied) Complain(file, "the package cannot be written");
    platform::DeleteFile(beside);
    return kFailed;
  }

  ExitStatus List(const std::string& file) {
    if (Mount(file, kSource, true) == 0) return kFailed;
    const auto entries = EntriesOf(kSource);
    if (!entries) return kFailed;
    for (const Entry& entry : *entries) {
      fmt::print("{:>10}  {}{}\n", entry.size, Printable(entry.path), entry.is_folder ? "/" : "");
    }
    // Output may still lie in the buffer here; without the flush a full disk could go unnoticed
    // and the exit status would claim success.
    return std::fflush(stdout) == 0 ? kDone : Complain("list", "the output cannot be written");
  }

  ExitStatus Extract(const std::string& file, const std::string& folder) {
    const uint32_t package = Mount(file, kSource, true);
    if (package == 0) return kFailed;
    // Comes after the package is mounted, so that a wrong key or a missing file leaves no empty
    // folder behind.
    if (!VFS_EnsureDirectory(AbsolutePath(folder))) {
      return Complain(folder, "the folder cannot be created");
    }
    const uint32_t target = Mount(folder, kTarget, false);
    return target != 0 && CopyAll(package, target, false) ? kDone : kFailed;
  }

 private:
  static constexpr const char16_t* kSource = u"\\source";
  static constexpr const char16_t* kTarget = u"\\target";

  static std::u16string AbsolutePath(const std::string& path) {
    const std::u16string wide = ToWide(path);
    return VFS_NormalizePath(
        VFS_IsRelativePath(wide) ? VFS_JoinPath(ToWide(platform::CurrentFolder()), wide) : wide);
  }

  uint32_t Mount(const std::string& path, const char16_t* place, bool read_only) {
    // A successful mount may leave kErrorRepaired behind, which is worth a message but no failure.
    // An older error must not be mistaken for it, hence the reset.
    SetLastError(kErrorNone);
    const uint32_t root = vfs_.Mount(ToWide(path).c_str(), place, key_.data(),
                                     static_cast<uint32_t>(key_.size()), read_only);
    const uint32_t error = vfs_.GetLastError();
    if (root == 0) {
      Complain(path, ReasonText(error));
    } else if (error == kErrorRepaired) {
      Complain(path, "its writer was interrupted; the contents from before have been restored");
    }
    return root;
  }

  /// Folders stand before what is in them.
  std::optional<std::vector<Entry>> EntriesOf(const std::u16string& place) {
    std::vector<Entry> entries;
    // The empty path is the mount itself. Taking folders from the back needs no recursion: with
    // folders a and b at the top, the order is a, b, what is in b, what is in a.
    std::vector<std::u16string> folders = {u""};
    while (!folders.empty()) {
      const std::u16string folder = folders.back();
      folders.pop_back();
      VFSFileInfo info;
      // FindFirstChild returns 0 for an empty folder as well as after an error; only the last
      // error tells them apart, so it has to start out as none.
      SetLastError(kErrorNone);
      const uint32_t listing = vfs_.FindFirstChild((place + folder).c_str(), &info);
      if (listing == 0 && vfs_.GetLastError() != kErrorNone) {
        Complain(Printable(folder), ReasonText(vfs_.GetLastError()));
        return std::nullopt;
      }
      for (bool more = listing != 0; more; more = vfs_.FindNextChild(listing, &info)) {
        const std::u16string path = folder + u"\\" + info.name;
        entries.push_back({path, info.is_folder(), info.size});
        if (info.is_folder()) folders.push_back(path);
      }
      if (listing != 0) vfs_.FindClose(listing);
    }
    return entries;
  }

  bool CopyAll(uint32_t source, uint32_t target, bool is_new) {
    const auto entries = EntriesOf(kSource);
    if (!entries) return false;
    Progress progress(entries->size());
    for (size_t i = 0; i < entries->size(); ++i) {
      const Entry& entry = (*entries)[i];
      VFSFileInfo there;
      const bool exists = vfs_.GetFileInfo((kTarget + entry.path).c_str(), &there);
      // A new package starts empty, so a file that is already there has come from this same copy:
      // Readme.txt and README.TXT would be one entry. Folders that meet this way are merged, and
      // extracting into a filled folder is not checked here.
      if (exists && is_new && !entry.is_folder) {
        Complain(Printable(entry.path), "another name differs in its case only");
        return false;
      }
      // Folders are entries of their own, so empty ones are created too; one that exists in the
      // target is used as it is.
      const bool copied =
          entry.is_folder
              ? (exists && there.is_folder()) ||
                    vfs_.CreateFile(target, entry.path.c_str(), true, 0, 0)
              : vfs_.CopyFiles(source, entry.path.c_str(), target, entry.path.c_str(), nullptr);
      if (!copied) {
        Complain(Printable(entry.path), ReasonText(vfs_.GetLastError()));
        return false;
      }
      progress.Show(i + 1);
    }
    return true;
  }

  const std::string key_;
  const uint8_t filter_;
  VFSHelper vfs_;
};

ExitStatus Run(const std::vector<std::string>& arguments) {
  const std::optional<Options> options = ParseArguments(arguments);
  if (options) {
    Tool tool(*options);
    const auto& [command, paths, filter, key] = *options;
    if (command == "pack" && paths.size() == 2) return tool.Pack(paths[0], paths[1]);
    if (command == "list" && paths.size() == 1) return tool.List(paths[0]);
    if (command == "extract" && paths.size() == 2) return tool.Extract(paths[0], paths[1]);
  }
  fmt::print(stderr, "{}", kUsage);
  return kWrongUsage;
}

}  // namespace
}  // namespace pelmo::vfs

// The try covers the whole body. std::fprintf does the reporting because fmt::print may itself
// throw when it cannot write.
int main(int argc, char** argv) try {
  return pelmo::vfs::Run(std::vector<std::string>(argv + 1, argv + argc));
} catch (const std::exception& error) {  // no memory, or an output that takes no more
  std::fprintf(stderr, "orva-vfs: %s\n", error.what());
  return pelmo::vfs::kFailed;
}
