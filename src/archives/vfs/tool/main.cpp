// orva-vfs: packs a folder into a package, lists what is in one, and unpacks it.
#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <exception>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "package/error.h"
#include "package/path.h"
#include "platform/file.h"
#include "platform/text.h"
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

pack replaces FILE and compresses with zlib unless told otherwise. extract replaces files that exist.
A key has up to 32 bytes; in the variable ORVA_VFS_KEY it does not show in the list of processes.
)";

enum ExitStatus { kDone = 0, kFailed = 1, kWrongUsage = 2 };

struct Options {
  std::string command;
  std::vector<std::string> paths;
  uint8_t filter = kZlibFilter;
  std::string key;
};

std::optional<uint8_t> FilterByName(std::string_view name) {
  constexpr std::string_view kNames[] = {"none", "zlib", "lzma"};
  for (uint8_t filter = 0; filter < std::size(kNames); ++filter) {
    if (kNames[filter] == name) return filter;
  }
  return std::nullopt;
}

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
  if (options.key.size() > kLargestKey) return std::nullopt;
  return options;
}

std::string ReasonText(uint32_t error) {
  constexpr std::pair<uint32_t, std::string_view> kReasons[] = {
      {kErrorInvalidArgument, "the path is too long or leads nowhere"},
      {kErrorWrongKey, "the key is wrong"},
      {kErrorCreate, "a file or folder cannot be created"},
      {kErrorOpen, "a file is missing, may not be opened or is in use"},
      {kErrorRead, "a file is cut short, cannot be read, or is larger than 4 GiB"},
      {kErrorWrite, "a file cannot be written; is the disk full?"},
      {kErrorDelete, "an existing file cannot be replaced"},
      {kErrorNoPackage, "this is no package"},
      {kErrorRepairFailed, "its writer was interrupted, and there is no backup to restore it from"},
      {kErrorExists, "something of this name exists already"},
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
    next_ = now + std::chrono::seconds(1);
    fmt::print(stderr, "{} of {} files and folders\n", done, total_);
  }

 private:
  using Clock = std::chrono::steady_clock;
  const size_t total_;
  Clock::time_point next_ = Clock::now() + std::chrono::seconds(1);
};

struct Entry {
  std::u16string path;  // below its mount
  uint32_t attributes = 0;
  uint32_t size = 0;

  bool is_folder() const { return (attributes & kFolder) != 0; }
};

/// Whether a name means one thing in its folder. In a foreign package it may be anything, and disks
/// here take more than paths can say.
bool IsUsable(std::u16string_view name) {
  const std::u16string path = VFS_JoinPath(u"\\", name);
  return VFS_NormalizePath(path) == path && VFS_GetParentPath(path) == u"\\";
}

class Tool {
 public:
  explicit Tool(const Options& options) : key_(options.key), filter_(options.filter) {
    vfs_.Init(0);
  }

  ExitStatus Pack(const std::string& folder, const std::string& file) {
    if (platform::FileExists(folder)) return Complain(folder, ReasonText(kErrorNotAFolder));
    if (VFS_IsSameOrSubPath(AbsolutePath(folder), AbsolutePath(file))) {
      return Complain(file, "the package would contain itself; put it outside of the folder");
    }
    const uint32_t source = Mount(folder, kSource, true);
    if (source == 0) return kFailed;

    // Whoever reads the old package keeps it, and it stays when this fails.
    const std::string beside = file + ".new";
    platform::DeleteFile(beside);
    const PackageParameters parameters{.compress_type = filter_, .key = key_};
    const uint32_t package = vfs_.CreateVFSFile(ToWide(beside).c_str(), &parameters, kTarget);
    if (package == 0) return Complain(beside, ReasonText(vfs_.GetLastError()));
    const bool copied =
        ForEachEntry([&](const Entry& entry) { return PutIntoPackage(entry, source, package); });
    const bool closed = vfs_.Unmount(package);
    if (copied && closed && platform::MoveFile(beside, file)) return kDone;
    if (copied) Complain(file, "the package cannot be written");
    platform::DeleteFile(beside);
    return kFailed;
  }

  ExitStatus List(const std::string& file) {
    if (MountPackage(file) == 0) return kFailed;
    const auto entries = SourceEntries();
    if (!entries) return kFailed;
    for (const Entry& entry : *entries) {
      fmt::print("{:>10}  {}{}\n", entry.size, Printable(entry.path), entry.is_folder() ? "/" : "");
    }
    return std::fflush(stdout) == 0 ? kDone : Complain("list", "the output cannot be written");
  }

  ExitStatus Extract(const std::string& file, const std::string& folder) {
    const uint32_t package = MountPackage(file);
    if (package == 0) return kFailed;
    if (!VFS_EnsureDirectory(AbsolutePath(folder))) {
      return Complain(folder, "the folder cannot be created");
    }
    const uint32_t target = Mount(folder, kTarget, false);
    if (target == 0 || !LookInto(u"")) return kFailed;
    const std::u16string place = AbsolutePath(folder);
    const bool copied = ForEachEntry(
        [&](const Entry& entry) { return PutOnDisk(entry, package, target, place + entry.path); });
    return copied ? kDone : kFailed;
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

  uint32_t MountPackage(const std::string& file) {
    if (!platform::FolderExists(file)) return Mount(file, kSource, true);
    Complain(file, ReasonText(kErrorNoPackage));
    return 0;
  }

  /// What a folder holds; nothing when it cannot be read.
  std::optional<std::vector<Entry>> ChildrenOf(const char16_t* mount,
                                               const std::u16string& folder) {
    std::vector<Entry> children;
    VFSFileInfo info;
    SetLastError(kErrorNone);
    const uint32_t listing = vfs_.FindFirstChild((mount + folder).c_str(), &info);
    if (listing == 0 && vfs_.GetLastError() != kErrorNone) {
      Complain(Printable(folder), ReasonText(vfs_.GetLastError()));
      return std::nullopt;
    }
    for (bool more = listing != 0; more; more = vfs_.FindNextChild(listing, &info)) {
      children.push_back({folder + u"\\" + info.name, info.attributes, info.size});
    }
    if (listing != 0) vfs_.FindClose(listing);
    return children;
  }

  /// All of the source in the order of packages, where folders stand before what is in them.
  std::optional<std::vector<Entry>> SourceEntries() {
    std::vector<Entry> entries;
    std::vector<std::u16string> folders = {u""};
    while (!folders.empty()) {
      const std::u16string folder = folders.back();
      folders.pop_back();
      const auto children = ChildrenOf(kSource, folder);
      if (!children) return std::nullopt;
      for (const Entry& child : *children) {
        if (!IsUsable(child.path.substr(folder.size() + 1))) {
          Complain(Printable(child.path), "a path cannot hold this name");
          return std::nullopt;
        }
        entries.push_back(child);
        if (child.is_folder()) folders.push_back(child.path);
      }
    }
    std::ranges::sort(entries, PathLess(), &Entry::path);
    return entries;
  }

  /// Calls `put` with each entry of the source until it answers false.
  template <typename Put>
  bool ForEachEntry(const Put& put) {
    const auto entries = SourceEntries();
    if (!entries) return false;
    Progress progress(entries->size());
    for (size_t i = 0; i < entries->size(); ++i) {
      if (!put((*entries)[i])) return false;
      progress.Show(i + 1);
    }
    return true;
  }

  static bool Refuse(const Entry& entry, std::string_view reason) {
    Complain(Printable(entry.path), reason);
    return false;
  }

  bool Put(const Entry& entry, uint32_t source, uint32_t target) {
    const char16_t* const path = entry.path.c_str();
    return (entry.is_folder() ? vfs_.CreateFile(target, path, true, 0, 0)
                              : vfs_.CopyFiles(source, path, target, path, nullptr)) ||
           Refuse(entry, ReasonText(vfs_.GetLastError()));
  }

  bool PutIntoPackage(const Entry& entry, uint32_t source, uint32_t package) {
    VFSFileInfo there;
    if (!vfs_.GetFileInfo((kTarget + entry.path).c_str(), &there)) {
      return Put(entry, source, package);
    }
    return (entry.is_folder() && there.is_folder()) ||
           Refuse(entry, "another name differs in its case only");
  }

  bool PutOnDisk(const Entry& entry, uint32_t source, uint32_t target, std::u16string_view place) {
    const auto there = there_.find(entry.path);
    if (there == there_.end()) return PutNew(entry, place) || Put(entry, source, target);
    if (!entry.is_folder()) return Put(entry, source, target);
    if ((there->second & platform::kAttributeFolder) == 0) {
      return Refuse(entry, "a file stands where a folder should go");
    }
    if ((there->second & platform::kAttributeLink) != 0) {
      return Refuse(entry, "a link stands here, and leads out of the folder");
    }
    return LookInto(entry.path);
  }

  /// The short way for names that are new in their folder. To say so itself, the facade would look
  /// through the whole folder for other spellings, once for each file.
  bool PutNew(const Entry& entry, std::u16string_view place) {
    const auto path = platform::PathText::AsSpelt(place);
    if (entry.is_folder()) return platform::CreateFolder(path);
    auto out = platform::File::Open(path, platform::Access::kWrite, platform::Share::kRead,
                                    platform::Disposition::kCreateNew);
    const uint32_t file = out ? vfs_.OpenFile((kSource + entry.path).c_str()) : 0;
    bool success = file != 0;
    std::vector<std::byte> part(std::min<uint32_t>(entry.size, 4 << 20));
    for (uint32_t left = entry.size, read = 0; success && left > 0; left -= read) {
      const auto size = static_cast<uint32_t>(part.size());
      success = vfs_.ReadFile(file, part.data(), size, &read) && read > 0 &&
                out->Write(std::span(part).first(read));
    }
    if (file != 0) vfs_.CloseFile(file);
    return success && out->Close();
  }

  bool LookInto(const std::u16string& folder) {
    const auto children = ChildrenOf(kTarget, folder);
    if (!children) return false;
    for (const Entry& child : *children) there_[child.path] = child.attributes;
    return true;
  }

  const std::string key_;
  const uint8_t filter_;
  VFSHelper vfs_;
  std::map<std::u16string, uint32_t, PathLess> there_;  // attributes of what the target folder held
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
  const bool is_question = arguments == std::vector<std::string>{"--help"};
  fmt::print(is_question ? stdout : stderr, "{}", kUsage);
  return is_question ? kDone : kWrongUsage;
}

}  // namespace
}  // namespace pelmo::vfs

int main(int argc, char** argv) try {
  return pelmo::vfs::Run(std::vector<std::string>(argv + 1, argv + argc));
} catch (const std::exception& error) {  // no memory, or an output that takes no more
  std::fprintf(stderr, "orva-vfs: %s\n", error.what());
  return pelmo::vfs::kFailed;
}
