// orva-vfs: packs a folder into a package, lists what is in one, unpacks it, and converts old ones.
#include <fmt/format.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <csignal>
#include <cstdio>
#include <span>
#include <stdexcept>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "arguments.h"
#include "core/settings.h"
#include "package/error.h"
#include "package/format.h"
#include "package/path.h"
#include "platform/file.h"
#include "platform/replacement.h"
#include "platform/text.h"
#include "vfs/vfs_helper.h"

namespace pelmo::vfs {
namespace {

using platform::Utf8ToWide;
using platform::WideToUtf8;

constexpr std::string_view kNoFileThere = "a pipe or a device stands where the file should go";

enum ExitStatus { kDone = 0, kFailed = 1, kWrongUsage = 2 };

// Ways out

struct Trouble : std::runtime_error {
  using std::runtime_error::runtime_error;
};

// Does not return. `ForEachEntry` catches the exception for a single entry; elsewhere it ends the
// run in `main`.
[[noreturn]] void Refuse(std::string_view what, std::string_view reason) {
  throw Trouble(fmt::format("{}: {}", what, reason));
}

// Goes to stderr, so that the output of `list` holds nothing but the list.
void Say(std::string_view text) { std::fputs(fmt::format("orva-vfs: {}\n", text).c_str(), stderr); }

/// Set by a signal that ends the program. Incomplete files are removed then.
struct Stopped {};

// Set in the signal handler and polled by `CheckSignals`; 0 means that no signal has come.
std::atomic<int> stop_signal = 0;

// Only notes the number. The cleaning up is left to destructors, which run when `CheckSignals`
// throws from ordinary code.
void StopSoon(int signal) {
  stop_signal = signal;
  std::signal(signal, SIG_DFL);  // the second one ends it at once
}

void CatchSignals() {
  for (const int signal : {SIGINT, SIGTERM}) {
    // `std::signal` returns the handler from before. A signal that was ignored when the program
    // started, as under nohup, goes back to being ignored.
    if (std::signal(signal, StopSoon) == SIG_IGN) std::signal(signal, SIG_IGN);
  }
}

void CheckSignals() {
  if (stop_signal != 0) throw Stopped();
}

std::string ReasonText(uint32_t error) {
  constexpr std::pair<uint32_t, std::string_view> kReasons[] = {
      {kErrorInvalidArgument, "the path is too long or leads nowhere"},
      {kErrorWrongKey, "the key is wrong"},
      {kErrorCreate, "a file or folder cannot be created"},
      {kErrorOpen, "a file is missing, may not be opened or is in use"},
      {kErrorRead, "a file is cut short, cannot be read, or has 4 GiB or more"},
      {kErrorWrite, "a file cannot be written; is the disk full?"},
      {kErrorNoPackage, "this is no package"},
      {kErrorRepairFailed, "its writer was interrupted, and there is no backup to restore it from"},
      {kErrorExists, "something of this name exists already"},
      {kErrorNoMemory, "there is not enough memory"},
      {kErrorOldVersion, "the package has the old format; convert it first"},
      {kErrorNotFound, "it does not exist"},
      {kErrorBadName, "a name is too long, or written in another code page"},
      {kErrorNotAFolder, "this is no folder"},
      {kErrorTooNew, "the package has a newer format than this program knows"},
  };
  for (const auto& [code, text] : kReasons) {
    // A code without a line in the table counts as damage, and its number is shown.
    if (code == error) return std::string(text);
  }
  return fmt::format("the package is damaged (error {})", error);
}

// Entries

constexpr uint32_t kEntryCost = 4096;  // what a small file takes, measured in bytes of a large one

struct Entry {
  std::u16string path;  // below its mount
  uint32_t attributes = 0;
  uint32_t size = 0;
  // Entries with unusable names stay in the list, so that they can be named in a message.
  bool has_usable_name = true;

  bool is_folder() const { return (attributes & kFolder) != 0; }
};

/// Whether a name means one thing in its folder. In a foreign package it may be anything, and disks
/// here take more than paths can say.
bool IsUsable(std::u16string_view name) {
  // Normalising must change nothing, or a later look-up by path would lead elsewhere. Separators
  // are looked for as well, because a name that contains one would read as two parts of a path.
  const std::u16string path = VFS_JoinPath(u"\\", name);
  return name.find_first_of(u"\\/") == name.npos && VFS_NormalizePath(path) == path;
}

/// Names come from elsewhere, and terminals obey control characters.
std::string Printable(std::u16string_view path) {
  // The bool counts as 0 or 1 and so drops one leading backslash: "\docs\a.txt" comes out as
  // "docs/a.txt".
  std::string text = WideToUtf8(path.substr(path.starts_with(u'\\')));
  for (char& c : text) {
    // Without the cast, the bytes of UTF-8 letters beyond ASCII would be negative where `char` is
    // signed, and would turn into question marks.
    if (static_cast<unsigned char>(c) < 0x20 || c == 0x7f) c = '?';
    if (c == '\\') c = '/';
  }
  return text;
}

[[noreturn]] void Refuse(const Entry& entry, std::string_view reason) {
  Refuse(Printable(entry.path), reason);
}

void CheckName(const Entry& entry) {
  if (!entry.has_usable_name) Refuse(entry, "a path cannot hold this name");
}

/// Does `work` with each entry. Those that it refuses are named, and what is in them is left out.
template <typename Work>
ExitStatus ForEachEntry(const std::vector<Entry>& entries, const Work& work) {
  ExitStatus status = kDone;
  std::u16string refused;
  for (const Entry& entry : entries) {
    // Relies on the order of the entries: a folder comes before what is in it, so its refusal is
    // known by the time its contents come up.
    if (!refused.empty() && VFS_IsSubPath(refused, entry.path)) continue;
    try {
      CheckName(entry);
      work(entry);
    } catch (const Trouble& trouble) {
      Say(trouble.what());
      refused = entry.path;
      status = kFailed;
    }
  }
  return status;
}

/// One line a second, so that short work says nothing. Work that is reported can be stopped.
class Progress {
 public:
  explicit Progress(uint64_t total) : total_(total) {}

  void Add(uint64_t done, std::u16string_view path) {
    // Comes before the check of the time, so that a signal takes effect at the next step and not
    // at the next line of output.
    CheckSignals();
    done_ += done;
    const auto now = Clock::now();
    if (now < next_) return;
    // Counted from now and not from the last due time, so a long step is not followed by a burst
    // of lines.
    next_ = now + std::chrono::seconds(1);
    Say(fmt::format("{}%, {}", 100 * done_ / total_, Printable(path)));
  }

 private:
  using Clock = std::chrono::steady_clock;
  uint64_t total_;
  uint64_t done_ = 0;
  Clock::time_point next_ = Clock::now() + std::chrono::seconds(1);
};

class ConvertProgress final : public IVFSUpgradeListener {
 public:
  explicit ConvertProgress(const std::string& file) : file_(Utf8ToWide(file)) {}
  void OnStart() override {}
  void OnProgress(uint32_t percent) override {
    // The listener is told totals, but `Add` takes steps: 45 after 30 adds 15. `Add` may throw
    // `Stopped` out of the running conversion.
    progress_.Add(percent - std::exchange(last_, percent), file_);
  }
  void OnResult(bool /*success*/, const char16_t* /*text*/) override {}

 private:
  const std::u16string file_;
  uint32_t last_ = 0;
  Progress progress_{100};
};

/// The real place of a path: what is written there must not replace a link.
std::u16string PlaceOf(const std::string& path) {
  const std::u16string wide = Utf8ToWide(path);
  // A relative path is put below the current folder first, so that links are resolved and places
  // compared on full paths.
  const std::u16string full =
      VFS_IsRelativePath(wide) ? VFS_JoinPath(Utf8ToWide(platform::CurrentFolder()), wide) : wide;
  return Utf8ToWide(platform::RealPath(VFS_NormalizePath(full)));
}

class Tool {
 public:
  explicit Tool(const Arguments& arguments) : arguments_(arguments) { vfs_.Init(0); }

  ExitStatus Pack(const std::string& folder, const std::string& file) {
    // `Mount` takes packages as well as folders, so a file has to be turned away here.
    if (platform::FileExists(folder)) Refuse(folder, ReasonText(kErrorNotAFolder));
    const auto old = platform::GetFileInfo(file);
    if (old && old->is_folder()) Refuse(file, "a folder stands in its place");
    if (old && old->is_special) Refuse(file, kNoFileThere);
    const std::u16string place = PlaceOf(file);
    // Both sides are real places, so a link on the way cannot hide that the package lies in the
    // folder.
    if (VFS_IsSameOrSubPath(PlaceOf(folder), place)) {
      Refuse(file, "the package would contain itself; put it outside of the folder");
    }
    Mount(folder);
    const std::vector<Entry> entries = SourceEntries(/*may_have_links=*/true);

    // Programs that are reading the old package can go on, and it stays when this fails.
    platform::Replacement fresh(place);
    const std::u16string path = Utf8ToWide(fresh.path().utf8());
    // Locals are destroyed in reverse order: `target` first, then this one deletes the backup, and
    // `fresh` goes last. That holds for exceptions too.
    const struct Backup {
      std::u16string path;
      ~Backup() { platform::DeleteFile(path); }
    } backup{BackupPath(path)};
    VFSHelper target;
    const PackageParameters parameters{.compress_type = arguments_.filter, .key = arguments_.key};
    const uint32_t root = target.CreateVFSFile(path.c_str(), &parameters, kRoot);
    if (root == 0) Refuse(file, ReasonText(GetLastError()));
    StartProgress(entries);
    // Unlike `Extract`, the first entry that is refused ends the work: a package with gaps must
    // not replace the old one.
    for (const Entry& entry : entries) PutIntoPackage(entry, &target, root);
    // The order counts: the package has to be written out and unmounted before it takes the old
    // one's place. If unmounting fails, `TakePlace` is not called.
    if (!target.Unmount(root) || !fresh.TakePlace()) Refuse(file, ReasonText(kErrorWrite));
    return kDone;
  }

  ExitStatus List(const std::string& file) {
    MountPackage(file);
    const ExitStatus status = ForEachEntry(SourceEntries(), [](const Entry& entry) {
      fmt::print("{:>10}  {}{}\n", entry.size, Printable(entry.path), entry.is_folder() ? "/" : "");
    });
    // Output is buffered, so a full disk may show only when the rest is flushed.
    if (std::fflush(stdout) != 0) Refuse("list", "the output cannot be written");
    return status;
  }

  ExitStatus Extract(const std::string& file, const std::string& folder, const std::string& name) {
    MountPackage(file);
    std::vector<Entry> entries = SourceEntries();
    if (!name.empty()) KeepOnly(name, &entries);
    // Links in the path of the target folder itself are followed here; links to folders below it
    // are refused in `PutOnDisk`.
    const std::u16string place = PlaceOf(folder);
    if (!VFS_EnsureDirectory(place)) Refuse(folder, "the folder cannot be created");
    const platform::KnownNames known_names;
    StartProgress(entries);
    return ForEachEntry(entries, [&](const Entry& entry) { PutOnDisk(entry, place); });
  }

  ExitStatus Convert(const std::string& file) {
    ConvertProgress progress(file);
    const std::string_view key = KeyOrDefault(arguments_.key);
    if (vfs_.UpgradeToV2(Utf8ToWide(file).c_str(), arguments_.wide_names, key.data(),
                         static_cast<uint32_t>(key.size()), &progress)) {
      return kDone;
    }
    const uint32_t error = GetLastError();
    // Elsewhere this code asks for a conversion. Coming from the conversion itself it means the
    // opposite.
    Refuse(file, error == kErrorOldVersion ? "the package does not have the old format"
                                           : ReasonText(error));
  }

 private:
  // Source and target have a facade each, so that paths are the same in both.
  static constexpr const char16_t* kRoot = u"\\";
  // Both the amount read at once and the piece size of packed files. Filtered files that are split
  // accept whole pieces only, apart from the end, so the two must stay in step.
  static constexpr uint32_t kPartSize = 4 << 20;

  void Mount(const std::string& path) {
    // Cleared first, because a mount that succeeds may still leave `kErrorRepaired`, and an older
    // error must not be mistaken for it.
    SetLastError(kErrorNone);
    const uint32_t root = vfs_.Mount(Utf8ToWide(path).c_str(), kRoot, arguments_.key.data(),
                                     static_cast<uint32_t>(arguments_.key.size()), true);
    const uint32_t error = GetLastError();
    if (root == 0) Refuse(path, ReasonText(error));
    if (error == kErrorRepaired) {
      Say(path + ": its writer was interrupted; the contents from before have been restored");
    }
  }

  void MountPackage(const std::string& file) {
    // The reverse of the check in `Pack`: a folder would mount without complaint.
    if (platform::DirectoryExists(file)) Refuse(file, ReasonText(kErrorNoPackage));
    Mount(file);
  }

  /// All of the source in the order of packages, where folders stand before what is in them.
  std::vector<Entry> SourceEntries(bool may_have_links = false) {
    std::vector<Entry> entries;
    // A stack of folders still to be read takes the place of recursion, so deep trees need no deep
    // calls. The order of visits does not matter, as the result is sorted.
    std::vector<std::u16string> folders = {kRoot};
    while (!folders.empty()) {
      CheckSignals();
      const std::u16string folder = std::move(folders.back());
      folders.pop_back();
      for (Entry& child : ChildrenOf(folder)) {
        const bool is_link = may_have_links && (child.attributes & platform::kAttributeLink) != 0;
        // A link could lead back to a folder above and the walk would not end. The folder itself
        // still becomes an entry, but an empty one; a link to a file is treated as a file.
        if (child.is_folder() && is_link) {
          Say(Printable(child.path) + ": what is behind this link stays out");
        } else if (child.is_folder() && child.has_usable_name) {
          // Copied, since the entry is moved away below. A folder with an unusable name is not
          // entered, yet stays in the list to be refused by `CheckName`.
          folders.push_back(child.path);
        }
        entries.push_back(std::move(child));
      }
    }
    std::ranges::sort(entries, PathLess(), &Entry::path);
    return entries;
  }

  std::vector<Entry> ChildrenOf(const std::u16string& folder) {
    std::vector<Entry> children;
    VFSFileInfo info;
    // A listing of 0 means an empty folder or a failure, and only the last error tells which.
    SetLastError(kErrorNone);
    const uint32_t listing = vfs_.FindFirstChild(folder.c_str(), &info);
    if (listing == 0 && GetLastError() != kErrorNone) {
      Refuse(Printable(folder), ReasonText(GetLastError()));
    }
    for (bool more = listing != 0; more; more = vfs_.FindNextChild(listing, &info)) {
      children.push_back(
          {VFS_JoinPath(folder, info.name), info.attributes, info.size, IsUsable(info.name)});
    }
    if (listing != 0) vfs_.FindClose(listing);
    return children;
  }

  void StartProgress(const std::vector<Entry>& entries) {
    uint64_t total = 0;
    // Summed in 64 bits, as the files together may have more than 4 GiB. The fixed cost lets many
    // small or empty files move the percentage too.
    for (const Entry& entry : entries) total += uint64_t{kEntryCost} + entry.size;
    progress_ = Progress(total);
  }

  /// Leaves a file, or a folder with all that is in it, and the folders that lead there.
  static void KeepOnly(const std::string& name, std::vector<Entry>* entries) {
    const std::u16string path = VFS_JoinPath(kRoot, VFS_NormalizePath(Utf8ToWide(name)));
    const auto is_it = [&](const Entry& entry) { return PathEqual(entry.path, path); };
    if (std::ranges::none_of(*entries, is_it)) Refuse(name, ReasonText(kErrorNotFound));
    std::erase_if(*entries, [&](const Entry& entry) {
      // The second test keeps the folders above. For "a/b", the entries \a, \a\b and \a\b\c stay,
      // while \a\x goes.
      return !VFS_IsSameOrSubPath(path, entry.path) && !VFS_IsSubPath(entry.path, path);
    });
  }

  /// Hands the content of a source file to `take`, part by part. `take` is false (last error) when
  /// it cannot go on.
  template <typename Take>
  void ReadParts(const Entry& entry, const Take& take) {
    const uint32_t file = vfs_.OpenFile(entry.path.c_str());
    bool success = file != 0;
    uint32_t read = 0;
    for (uint32_t left = entry.size; success && left > 0; left -= read) {
      const auto size = std::min(left, kPartSize);
      // A short read succeeds as a call, but here it means that the file was cut, so it becomes an
      // error. A failed read or a short one keeps the part from `take`.
      success = vfs_.ReadFile(file, part_.data(), size, &read) &&
                (read == size || Fail(kErrorRead)) && take(std::span(part_).first(size));
      progress_.Add(size, entry.path);
    }
    // A file on disk may have grown, or be larger than its size can tell.
    success =
        success && vfs_.ReadFile(file, part_.data(), 1, &read) && (read == 0 || Fail(kErrorRead));
    if (file != 0) vfs_.CloseFile(file);
    if (!success) Refuse(entry, ReasonText(GetLastError()));
  }

  void PutIntoPackage(const Entry& entry, VFSHelper* target, uint32_t root) {
    // Packing does not go through `ForEachEntry`, so the name is checked here.
    CheckName(entry);
    progress_.Add(kEntryCost, entry.path);
    const char16_t* const path = entry.path.c_str();
    VFSFileInfo there;
    if (target->GetFileInfo(path, &there)) {
      // Folders whose names differ only in case are merged: the second adds its contents to the
      // first.
      if (entry.is_folder() && there.is_folder()) return;
      Refuse(entry, "another name differs in its case only");
    }
    const uint32_t piece_size = entry.is_folder() ? 0 : kPartSize;
    if (!target->CreateFile(root, path, entry.is_folder(), 0, piece_size)) {
      Refuse(entry, ReasonText(GetLastError()));
    }
    if (entry.is_folder()) return;
    // Not called for an empty file, which is complete once it is created. The full size goes along
    // with each part, because the receiver compares it from call to call.
    ReadParts(entry, [&](std::span<const std::byte> part) {
      const auto size = static_cast<uint32_t>(part.size());
      return target->AppendFile(root, path, part.data(), size, entry.size);
    });
  }

  void PutOnDisk(const Entry& entry, const std::u16string& root) {
    progress_.Add(kEntryCost, entry.path);
    // The entry's path begins with a backslash, so none is needed between the two.
    const std::u16string path = root + entry.path;
    const auto there = platform::GetFileInfo(path);
    if (!entry.is_folder()) {
      if (there && there->is_folder()) Refuse(entry, "a folder stands where a file should go");
      if (there && there->is_special) Refuse(entry, kNoFileThere);
      return PutFileOnDisk(entry, path, there ? there->name : "");
    }
    if (!there && !platform::CreateFolder(path)) Refuse(entry, ReasonText(kErrorCreate));
    if (there && !there->is_folder()) Refuse(entry, "a file stands where a folder should go");
    // Anything put below such a link would land outside of the target. The refusal also makes
    // `ForEachEntry` skip the contents.
    if (there && (there->attributes & platform::kAttributeLink) != 0) {
      Refuse(entry, "a link stands here, and leads out of the folder");
    }
  }

  /// `old_name` is how the file is spelt that it replaces.
  void PutFileOnDisk(const Entry& entry, const std::u16string& path, const std::string& old_name) {
    const std::string name = WideToUtf8(VFS_GetLastPathPart(path));
    const auto place =
        platform::PathText::AsSpelt(platform::SystemPath(VFS_GetParentPath(path)) + '/' + name);
    platform::Replacement fresh(place);
    auto out = platform::File::Open(fresh.path(), platform::Access::kWrite, platform::Share::kRead,
                                    platform::Disposition::kCreateNew);
    if (!out) Refuse(entry, ReasonText(kErrorCreate));
    ReadParts(entry, [&](std::span<const std::byte> part) {
      return out->Write(part) || Fail(kErrorWrite);
    });
    // Where case does not matter, "Readme.txt" may replace "README.TXT". The old file is then
    // moved to the new spelling, so that it is the one replaced. This comes after syncing and
    // closing, so an earlier failure leaves the old name alone.
    const bool replaces = !old_name.empty(), gets_new_name = replaces && old_name != name;
    // The old file stays until the new one is on the disk, even if the power fails.
    if ((replaces && !out->Sync()) || !out->Close() ||
        (gets_new_name && !platform::MoveFile(path, place)) || !fresh.TakePlace()) {
      Refuse(entry, ReasonText(kErrorWrite));
    }
  }

  // A reference, so the arguments must outlive the tool, as they do in `Run`.
  const Arguments& arguments_;
  VFSHelper vfs_;
  std::vector<std::byte> part_ = std::vector<std::byte>(kPartSize);
  // `StartProgress` has to replace this before the first `Add` that prints, which divides by the
  // total.
  Progress progress_{0};
};

ExitStatus Run(const std::vector<std::string>& words) {
  const Arguments arguments = ParseArguments(words);
  if (arguments.help) {
    fmt::print("{}", kUsage);
    return kDone;
  }
  // The code page and the default key have to be set before a command mounts anything.
  platform::SetSystemCodePage(static_cast<uint32_t>(SettingInt(Setting::kSystemCodePage)));
  SetDefaultKey(SettingText(Setting::kArchiveKey));
  Tool tool(arguments);
  const auto& paths = arguments.paths;
  // Listing leaves no incomplete files behind, so signals keep their usual effect.
  if (arguments.command == "list") return tool.List(paths[0]);
  CatchSignals();
  if (arguments.command == "pack") return tool.Pack(paths[0], paths[1]);
  if (arguments.command == "convert") return tool.Convert(paths[0]);
  return tool.Extract(paths[0], paths[1], paths.size() > 2 ? paths[2] : "");
}

}  // namespace
}  // namespace pelmo::vfs

int main(int argc, char** argv) {
  using namespace pelmo::vfs;
  try {
    return Run({argv + 1, argv + argc});
  } catch (const WrongUsage& wrong) {
    Say(wrong.reason);
    // `fputs` needs a terminating zero, which is there because the view covers a whole literal.
    std::fputs(kUsage.data(), stderr);
    return kWrongUsage;
  } catch (const Stopped&) {
    // By now the destructors have removed incomplete files. Raising the signal again lets the
    // calling process see that it ended the program.
    std::raise(stop_signal);  // the system's own handler is back
  } catch (const std::exception& error) {
    Say(error.what());  // trouble, no memory, or an output that takes no more
  }
  return kFailed;
}
