// Archives as programs use them: packed by the command, mounted by a host, changed while others
// read, and left behind by writers that died at any point of their work.
#include <dirent.h>
#include <dlfcn.h>
#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/syscall.h>

#include <algorithm>
#include <filesystem>
#include <map>
#include <random>
#include <vector>

#include "codec/byte_reader.h"
#include "package/error.h"
#include "package/old_package_testing.h"
#include "package/pool.h"
#include "platform/file.h"
#include "platform/process_testing.h"
#include "platform/shell_testing.h"
#include "platform/text.h"
#include "vfs/facade.h"
#include "vfs/v_file_sys.h"
#include "vfs/vfs_helper.h"

// Lets a process die at any point: these functions replace the system's, and one of the library's
// calls becomes the last one, which may be carried out only in part.

namespace {

// After kKilled the system lives on, so whatever the process had written stays in its files. After
// kPowerCut, changes that were not synced may be missing too.
enum class Death { kKilled, kPowerCut };

// One pwrite or one ftruncate. For a truncation, `at` is the new size and `bytes` stays empty.
struct Change {
  off_t at;
  std::string bytes;
  bool is_truncation = false;
};

/// What a file was when it was last known to be on the medium, and what was done to it since.
struct Unsynced {
  std::string content;
  // Kept in the order of the calls, because LosePower replays them in that order and a later write
  // must cover an earlier one.
  std::vector<Change> changes;
};

// Shared by the replaced functions below. DiesAt sets it in a child process only, so in the test's
// own process steps_left stays 0 and nothing is counted or recorded.
struct Fate {
  int steps_left = 0;  // 0: this process lives on
  Death death = Death::kKilled;
  std::minstd_rand random;
  std::map<std::string, Unsynced> files;
} fate;

// The replaced functions are given a descriptor, but LosePower has to open the file again by its
// path.
std::string PathOf(int file) {
  return std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(file));
}

// Uses stdio, so that looking at a file does not pass through the functions replaced below and
// count as a step.
std::string Content(const std::string& path) {
  std::string content(std::filesystem::file_size(path), '\0');
  std::FILE* file = std::fopen(path.c_str(), "rb");
  content.resize(std::fread(content.data(), 1, content.size(), file));
  std::fclose(file);
  return content;
}

// Call this before the change reaches the file: at the first change since the last sync, what the
// file holds now is taken as its synced content. Later calls find the entry and leave that content
// as it is.
Unsynced& UnsyncedOf(int file) {
  const std::string path = PathOf(file);
  const auto [known, is_new] = fate.files.try_emplace(path);
  if (is_new) known->second.content = Content(path);
  return known->second;
}

/// Changes the files to what a power cut may leave: each sector that was not synced is either old
/// or new.
void LosePower() {
  constexpr size_t kSector = 512;
  for (auto& [path, file] : fate.files) {
    std::string content = file.content;
    for (const Change& change : file.changes) {
      if (change.is_truncation) {
        // A truncation is kept or lost as a whole. When it makes the file longer, resize fills the
        // new part with zeros, as ftruncate does.
        if (fate.random() % 2 == 0) content.resize(change.at);
        continue;
      }
      // Pieces are counted from the start of the write: 1'200 bytes make pieces of 512, 512 and
      // 176, and each is kept or lost by itself.
      for (size_t done = 0; done < change.bytes.size(); done += kSector) {
        const std::string sector = change.bytes.substr(done, kSector);
        if (fate.random() % 2 == 0) continue;
        // The piece may lie behind the end, for example when the one before it was lost. The gap
        // is filled with zeros first, since replace throws when its position is past the end.
        content.resize(std::max(content.size(), change.at + done + sector.size()));
        content.replace(change.at + done, sector.size(), sector);
      }
    }
    std::FILE* out = std::fopen(path.c_str(), "wb");
    if (out == nullptr) continue;  // deleted meanwhile
    std::fwrite(content.data(), 1, content.size(), out);
    std::fclose(out);
  }
}

// With steps_left at 3, the first two calls return and the third does not. The callers decide what
// of their own work is done before this call, and so what a dying step leaves.
void Step() {
  if (fate.steps_left == 0 || --fate.steps_left > 0) return;
  if (fate.death == Death::kPowerCut) LosePower();
  // SIGKILL cannot be caught, so no destructor or exit handler gets a chance to tidy up the files.
  kill(getpid(), SIGKILL);
}

}  // namespace

// The change is recorded before Step, so the write during which the power fails can be among those
// that are partly kept. The work goes to the kernel by syscall, because calling pwrite here would
// call this function again.
extern "C" ssize_t pwrite(int file, const void* data, size_t size, off_t at) {
  if (fate.steps_left > 0 && fate.death == Death::kPowerCut) {
    UnsyncedOf(file).changes.push_back({at, std::string(static_cast<const char*>(data), size)});
  } else if (fate.steps_left == 1) {  // half of it
    // Writes between 0 and `size` bytes. This is the last step, so Step kills the process before
    // the full write below.
    syscall(SYS_pwrite64, file, data, fate.random() % (size + 1), at);
  }
  Step();
  return syscall(SYS_pwrite64, file, data, size, at);
}

// A process that is killed at this step leaves the file at its old size. With a power cut the
// truncation is already recorded and may or may not take effect.
extern "C" int ftruncate(int file, off_t size) noexcept {
  if (fate.steps_left > 0 && fate.death == Death::kPowerCut) {
    UnsyncedOf(file).changes.push_back({size, {}, true});
  }
  Step();
  return static_cast<int>(syscall(SYS_ftruncate, file, size));
}

// Step comes first, so a power cut during the sync still puts the earlier changes in doubt. Once
// past it, the entry is dropped and the next change takes the file's content of that moment as
// synced.
extern "C" int fdatasync(int file) {
  Step();
  if (fate.steps_left > 0 && fate.death == Death::kPowerCut) fate.files.erase(PathOf(file));
  return 0;  // nobody cuts the power of this machine
}

// The entry goes as well, since LosePower opens its files with "wb" and would create the deleted
// one again. A deletion is never undone by the simulated power cut.
extern "C" int unlink(const char* path) noexcept {
  Step();
  fate.files.erase(path);
  return static_cast<int>(syscall(SYS_unlink, path));
}

namespace {

// Counts the opendir calls of this process. A test sets it to 0 just before the work it measures.
int folders_read = 0;

}  // namespace

extern "C" DIR* opendir(const char* path) {
  // RTLD_NEXT finds the definition that comes after this program's own; a plain call would end up
  // here again.
  static const auto real = reinterpret_cast<DIR* (*)(const char*)>(dlsym(RTLD_NEXT, "opendir"));
  ++folders_read;
  return real(path);
}

// Its processes start threads, which the thread sanitizer takes for a mistake.
extern "C" [[gnu::visibility("default")]] const char* __tsan_default_options() {
  return "die_after_fork=0";
}

namespace pelmo::vfs {
namespace {

using platform::ChildProcess;
using platform::Utf8ToWide;
using platform::WideToUtf8;

using Contents = std::map<std::string, std::string>;  // by path; folders end in "\"

// Failures are answered as text instead of stopping the test, so that they show up as a difference
// when whole Contents are compared.
std::string ReadAll(VFS& vfs, const std::u16string& path) {
  const uint32_t file = vfs.OpenFile(path.c_str());
  if (file == 0) return "(cannot be opened)";
  std::string content(vfs.GetFileSize(file), '\0');
  uint32_t read = 0;
  const auto size = static_cast<uint32_t>(content.size());
  // An empty file counts as read without a call to ReadFile. For others, a short read is a
  // failure.
  const bool whole = size == 0 || (vfs.ReadFile(file, content.data(), size, &read) && read == size);
  // CloseFile stands first in the condition, so the file is closed even when reading it failed.
  return vfs.CloseFile(file) && whole ? content : "(cannot be read)";
}

// Calls itself for each folder while the listing of the parent is still open, so several listings
// are open at once in a deep tree. A listing of 0 means there is nothing to go through and nothing
// to close.
void Collect(VFS& vfs, const std::u16string& folder, Contents* contents) {
  VFSFileInfo info;
  const uint32_t listing = vfs.FindFirstChild(folder.c_str(), &info);
  for (bool more = listing != 0; more; more = vfs.FindNextChild(listing, &info)) {
    // Built before anything else is done with the entry, since the next FindNextChild overwrites
    // `info`.
    const std::u16string path = folder + u"\\" + info.name;
    if (info.is_folder()) {
      (*contents)[WideToUtf8(path) + "\\"];
      Collect(vfs, path, contents);
    } else {
      (*contents)[WideToUtf8(path)] = ReadAll(vfs, path);
    }
  }
  if (listing != 0) vfs.FindClose(listing);
}

/// Mounts a package and answers its contents; empty when it can't be mounted.
Contents ContentsOf(const std::string& package, bool read_only = true) {
  VFSHelper vfs;
  vfs.Init(0);
  Contents contents;
  if (vfs.Mount(Utf8ToWide(package).c_str(), u"p", nullptr, 0, read_only) == 0) return contents;
  // Adds an entry for the root, so that a package without files still differs from one that can't
  // be mounted.
  contents["\\"];
  Collect(vfs, u"p", &contents);
  return contents;
}

// Repeats a small set of words, which gives the filters something to compress. The last word is
// cut so that the size is exact.
std::string RandomText(std::minstd_rand& random, size_t size) {
  std::string text;
  while (text.size() < size) text += "word " + std::to_string(random() % 300) + "\n";
  text.resize(size);
  return text;
}

// Writes 1 to 15'000 bytes with a filter picked at random, in one call or in pieces of 4'096. In
// pieces, 10'000 bytes go in as 4'096, 4'096 and 1'808, and each call also states the full size.
bool PutFile(VFS& vfs, uint32_t root, const std::u16string& path, std::minstd_rand& random) {
  const std::string text = RandomText(random, 1 + random() % 15'000);
  const auto size = static_cast<uint32_t>(text.size());
  const uint32_t filters[] = {0xFFFFFFFF, 1, 2, 3};
  const uint32_t piece = random() % 2 * 4096;
  if (!vfs.CreateFile(root, path.c_str(), false, filters[random() % 4], piece)) return false;
  if (piece == 0) return vfs.AppendFile(root, path.c_str(), text.data(), size);
  for (uint32_t done = 0; done < size; done += piece) {
    const uint32_t part = std::min(piece, size - done);
    if (!vfs.AppendFile(root, path.c_str(), text.data() + done, part, size)) return false;
  }
  return true;
}

/// Replaces, adds and removes files. The same seed does the same.
bool ChangePackage(const std::string& package, uint32_t seed) {
  // Gives up at the first failure without calling Unmount. Tests therefore take false to mean that
  // the change was refused or went wrong, and true to mean that Unmount succeeded as well.
  VFSHelper vfs;
  const uint32_t root =
      vfs.Init(0) ? vfs.Mount(Utf8ToWide(package).c_str(), u"p", nullptr, 0, false) : 0;
  if (root == 0) return false;
  std::minstd_rand random(seed);
  for (int i = 0; i < 6; ++i) {
    // One of twelve paths, d0\f0 to d1\f5. How many random numbers are used does not depend on
    // what the package holds, so a seed picks the same paths and texts for every copy.
    const std::u16string path =
        Utf8ToWide("d" + std::to_string(random() % 2) + "\\f" + std::to_string(random() % 6));
    // FileExists takes a path that starts with the mount's name "p", while the calls that are
    // given `root` take the path inside the package.
    if (vfs.FileExists((u"p\\" + path).c_str()) && !vfs.DeleteFile(root, path.c_str()))
      return false;
    // One time in three nothing is written, so a file that was there stays deleted.
    if (random() % 3 != 0 && !PutFile(vfs, root, path, random)) return false;
  }
  return vfs.Unmount(root);
}

// Makes d0\f0, d1\f1 and so on up to d1\f7. ChangePackage never picks f6 or f7, so those two
// remain and a changed package is never empty.
bool MakePackage(const std::string& package) {
  VFSHelper vfs;
  const PackageParameters parameters{.block_size = 512};
  const uint32_t root = vfs.CreateVFSFile(Utf8ToWide(package).c_str(), &parameters, u"p");
  std::minstd_rand random(1);
  for (int i = 0; i < 8; ++i) {
    if (!PutFile(vfs, root, Utf8ToWide(fmt::format("d{}\\f{}", i % 2, i)), random)) return false;
  }
  return vfs.Unmount(root);
}

class ArchivesTest : public platform::FolderTest {
 protected:
  // The ASSERT leaves only this function when it fails; the test that called it goes on.
  void Write(const std::string& name, std::string_view content) {
    std::filesystem::create_directories(std::filesystem::path(Path(name)).parent_path());
    ASSERT_TRUE(platform::ReplaceFile(Path(name), content));
  }

  /// A path in the test's folder, for a command.
  std::string Word(const std::string& name) const { return platform::Quoted(Path(name)); }

  /// Lets a process work until its step number `step`. False when it came to its end before.
  template <typename Work>
  static bool DiesAt(int step, Death death, uint32_t seed, const Work& work) {
    // The child gets its own copy of `fate`, so its death and its counting do not touch the test's
    // process. The seed fixes which parts of the last writes are kept.
    ChildProcess child([&](const auto&) {
      fate.steps_left = step;
      fate.death = death;
      fate.random.seed(seed);
      return work() ? 0 : 1;
    });
    // -1 stands for a child that was killed, 0 for work that ended well before the step was
    // reached, and 1 for work that returned false, which fails the test.
    const int status = child.Wait();
    EXPECT_LE(status, 0) << "the work failed by itself";
    return status == -1;
  }
};

/// The exit status of a shell command, and what it wrote.
struct Outcome {
  int status;
  std::string text;
};

// "2>&1" is put at the very end, so in a chain such as "a && b" it applies to the last command
// only. Braces around a group make it cover the whole group.
Outcome Shell(const std::string& command) {
  std::string text;
  std::FILE* output = popen((command + " 2>&1").c_str(), "r");
  for (int c; (c = std::fgetc(output)) != EOF;) text += static_cast<char>(c);
  return {WEXITSTATUS(pclose(output)), text};
}

const std::string kOrvaVfs = platform::Quoted(ORVA_VFS) + " ";
const std::string kVfsReader = platform::Quoted(VFS_READER) + " ";

int OrvaVfs(const std::string& arguments) { return Shell(kOrvaVfs + arguments).status; }

/// Calls of one function from many places: LZMA packs them better once they are converted.
std::string MachineCode() {
  ByteWriter code;
  // A call holds the distance from its own end to its target, here always 90'000. The numbers
  // therefore differ, 89'992 at 0 and 89'984 at 8, until they are converted.
  for (uint32_t at = 0; at < 40'000; at += 8) code.Bytes("\x8b\x45\x08\xe8").U32(90'000 - at - 8);
  return code.Take();
}

TEST_F(ArchivesTest, ServeTheUiHostWhatWasPacked) {
  std::minstd_rand random(3);
  const Contents expected = {{"qmf_ui\\init.lua", "print('hello')"},
                             {"qmf_ui\\layout\\", ""},
                             {"qmf_ui\\layout\\main.xml", RandomText(random, 300'000)},
                             {"qmf_ui\\layout\\empty.xml", ""},
                             {"qmf_ui\\native.so", MachineCode()},
                             {"qmf_ui\\\u56fe.png", RandomText(random, 70'000)}};
  for (const auto& [path, content] : expected) {
    // Cuts off "qmf_ui\", which is 7 characters. Folders are not written by themselves, as Write
    // creates the parents of each file.
    std::string name = path.substr(7);
    std::ranges::replace(name, '\\', '/');
    if (!name.ends_with('/')) Write("ui/" + name, content);
  }
  const std::string package = Word("Vandu/qmf_ui.vfs");
  for (const std::string key : {"", "secret"}) {
    for (const std::string filter : {"none", "zlib", "lzma"}) {
      const std::string with_key = key.empty() ? "" : " --key " + key;
      ASSERT_EQ(OrvaVfs("pack " + Word("ui") + " " + package + " --filter " + filter + with_key),
                0);
      VFS* vfs = VFSHelper::CreateVFS();
      ASSERT_TRUE(vfs->Init(0));
      // Mounted by a path with a backslash although it was packed to one with a slash: hosts may
      // use either.
      VFS_SetUseMemPool(false);
      ASSERT_NE(
          vfs->Mount(Utf8ToWide(Path("Vandu\\qmf_ui.vfs")).c_str(), u"qmf_ui",
                     key.empty() ? nullptr : key.data(), static_cast<uint32_t>(key.size()), true),
          0u);
      Contents found;
      Collect(*vfs, u"qmf_ui", &found);
      EXPECT_EQ(found, expected);
      // Names are found whatever their case, and a slash works as a separator too.
      EXPECT_EQ(ReadAll(*vfs, u"QMF_UI/Init.LUA"), "print('hello')");
      EXPECT_TRUE(vfs->Uninit());
      EXPECT_TRUE(VFSHelper::DestroyVFS(vfs));

      for (const std::string& reader : {kOrvaVfs, kVfsReader}) {
        const Outcome unpacked =
            Shell(reader + "extract " + package + " " + Word("out") + with_key);
        EXPECT_EQ(unpacked.status, 0) << unpacked.text;
        // diff prints nothing when both trees have the same names and bytes, so the empty text
        // also covers the empty file and the name outside ASCII.
        EXPECT_EQ(Shell("diff -r " + Word("ui") + " " + Word("out")).text, "") << reader << filter;
        // The next reader has to start from nothing, or files left by the last one could hide that
        // it missed some.
        std::filesystem::remove_all(Path("out"));
      }
    }
  }
}

/// Chains in many runs, names of deleted files, every filter, files in pieces.
TEST_F(ArchivesTest, LookTheSameToAnotherReaderAfterManyChanges) {
  const std::string package = Path("a.vfs");
  ASSERT_TRUE(MakePackage(package));
  for (uint32_t seed = 1; seed <= 12; ++seed) ASSERT_TRUE(ChangePackage(package, seed));
  const std::string list = Shell(kOrvaVfs + "list " + Word("a.vfs")).text;
  // Without this, two lists that are both empty would pass as equal.
  EXPECT_GT(std::ranges::count(list, '\n'), 5);
  EXPECT_EQ(Shell(kVfsReader + "list " + Word("a.vfs")).text, list);
  ASSERT_EQ(OrvaVfs("extract " + Word("a.vfs") + " " + Word("ours")), 0);
  EXPECT_EQ(Shell(kVfsReader + "extract " + Word("a.vfs") + " " + Word("theirs")).text, "");
  EXPECT_EQ(Shell("diff -r " + Word("ours") + " " + Word("theirs")).text, "");
}

TEST_F(ArchivesTest, AreLeftAloneByACommandThatFails) {
  Write("ui/sub/f", "f");
  Write("clash/sub/f", "f");
  std::filesystem::copy(Path("clash/sub/f"), Path("clash/sub/F"));
  Write("elsewhere/f", "untouched");
  Write("ui.vfs.new", "untouched");
  std::filesystem::create_directory(Path("linked"));
  mkfifo(Path("pipe").c_str(), 0600);
  // Extracting sub/f through this link would overwrite elsewhere/f, whose content is checked at
  // the end.
  std::filesystem::create_directory_symlink(Path("elsewhere"), Path("linked/sub"));
  // Runs in the test's folder, so that arguments and messages can use short names.
  const std::string command = "cd " + Word("") + " && " + kOrvaVfs;
  ASSERT_EQ(Shell(command + "pack ui ui.vfs --key secret").status, 0);
  IdPool ids;
  PageCache cache;
  // Puts a folder named ".." into a package, which would lead an extraction out of its target
  // folder.
  VFileSys hostile(ids, ids, cache);
  ASSERT_NE(hostile.CreatePackage(Utf8ToWide(Path("hostile.vfs")), {}), 0u);
  ASSERT_TRUE(hostile.CreateFile(u"\\..", true, 0, 0));
  ASSERT_TRUE(hostile.Unload());

  // Status 2 is for a command line that makes no sense, 1 for work that failed, and 0 for success.
  // The failing packs aim at the existing ui.vfs, which must still list its old content
  // afterwards.
  const struct {
    std::string arguments;
    int status;
    std::string_view text;
  } cases[] = {
      {"pack --help", 0, "usage: "},
      {"lost", 2, "there is no command \"lost\""},
      {"list", 2, "list takes FILE"},
      {"list ui.vfs --kye secret", 2, "there is no option --kye"},
      {"pack ui ui.vfs --filter zip", 2, "there is no filter \"zip\""},
      {"list missing.vfs", 1, "missing.vfs: it does not exist"},
      {"list ui/sub/f", 1, "a file is cut short"},
      {"list ui.vfs", 1, "the key is wrong"},
      {"pack clash ui.vfs", 1, "another name differs in its case only"},
      {"pack . ui.vfs", 1, "the package would contain itself"},
      {"pack ui pipe", 1, "pipe: a pipe or a device stands"},
      {"extract ui.vfs linked --key secret", 1, "sub: a link stands here"},
      {"extract hostile.vfs out", 1, "..: a path cannot hold this name"},
      {"extract ui.vfs out sub/g --key secret", 1, "sub/g: it does not exist"},
      {"convert ui.vfs", 1, "the package does not have the old format"},
  };
  for (const auto& [arguments, status, text] : cases) {
    const Outcome outcome = Shell(command + arguments);
    EXPECT_EQ(outcome.status, status) << arguments;
    EXPECT_THAT(outcome.text, testing::HasSubstr(std::string(text))) << arguments;
  }
  EXPECT_EQ(platform::ReadWholeFile(Path("elsewhere/f")), "untouched");
  EXPECT_EQ(Shell(command + "list ui.vfs --key secret").text,
            "         0  sub/\n         1  sub/f\n");
  EXPECT_EQ(platform::ReadWholeFile(Path("ui.vfs.new")), "untouched");
}

TEST_F(ArchivesTest, GiveWhatIsGoodInThem) {
  std::minstd_rand random(5);
  Write("ui/bad", RandomText(random, 9'000));
  Write("ui/good", "new");
  Write("ui/sub/good", "new");
  const std::string command = "cd " + Word("") + " && " + kOrvaVfs;
  ASSERT_EQ(Shell(command + "pack ui ui.vfs").status, 0);
  std::string bytes = *platform::ReadWholeFile(Path("ui.vfs"));
  // Overwrites four bytes 100 bytes behind a block head at 4'096. The expected message needs this
  // place to belong to "bad", so a change to the layout or the packing order can move the damage
  // elsewhere.
  bytes.replace(4096 + kBlockHeadSize + 100, 4, "????");
  Write("ui.vfs", bytes);
  Write("out/bad", "old");
  Write("out/GOOD", "old");

  const Outcome outcome = Shell(command + "extract ui.vfs out");
  EXPECT_EQ(outcome.status, 1);
  EXPECT_THAT(outcome.text, testing::HasSubstr("orva-vfs: bad: the package is damaged"));
  // The damaged file leaves the old one in place, and the others are still extracted. GOOD is
  // replaced by a file spelled as in the package. The output is sorted because grep -r promises no
  // order.
  EXPECT_EQ(Shell("cd " + Word("out") + " && grep -r . | sort").text,
            "bad:old\ngood:new\nsub/good:new\n");
  // A file can be asked for in any case; it is written under the package's own spelling.
  EXPECT_EQ(Shell(command + "extract ui.vfs one SUB/good").status, 0);
  EXPECT_EQ(Shell("cd " + Word("one") + " && grep -r .").text, "sub/good:new\n");
}

TEST_F(ArchivesTest, AreReplacedAsAWhole) {
  std::minstd_rand random(7);
  // Two million bytes keep LZMA busy long enough for the signal below to arrive while the command
  // is still at work.
  for (int i = 0; i < 20; ++i) Write(fmt::format("ui/{}", i), RandomText(random, 100'000));
  Write("real.vfs", "old");
  std::filesystem::permissions(Path("real.vfs"), std::filesystem::perms(0640));
  std::filesystem::create_symlink("real.vfs", Path("ui.vfs"));
  const std::string command = "cd " + Word("") + " && " + kOrvaVfs;

  // Waits until a name with "~" appears, which shows that the new file has been started, then
  // sends SIGTERM. The shell reports 143, which is 128 + 15, and the listing must show the three
  // original names only.
  EXPECT_THAT(Shell("cd " + Word("") + "; { " + kOrvaVfs +
                    "pack ui ui.vfs --filter lzma & "
                    "until ls -A | grep -q '~'; do :; done; kill $!; wait $!; echo $?; ls -A; }")
                  .text,
              testing::EndsWith("143\nreal.vfs\nui\nui.vfs\n"))
      << "something was left behind";
  EXPECT_EQ(platform::ReadWholeFile(Path("real.vfs")), "old");

  ASSERT_EQ(Shell(command + "pack ui ui.vfs && " + kOrvaVfs + "pack ui again.vfs").status, 0);
  // The link is still a link, and the file behind it was replaced but kept its mode 0640.
  EXPECT_EQ(Shell("stat -c '%a %F' " + Word("ui.vfs") + " " + Word("real.vfs")).text,
            "777 symbolic link\n640 regular file\n");
  std::string bytes = *platform::ReadWholeFile(Path("real.vfs"));
  const std::string again = *platform::ReadWholeFile(Path("again.vfs"));
  // These 16 bytes may differ between two packages of the same folder. Once they are copied
  // across, all other bytes must agree.
  constexpr size_t kIdentity = 73, kIdentitySize = 16;
  EXPECT_TRUE(bytes.replace(kIdentity, kIdentitySize, again, kIdentity, kIdentitySize) == again)
      << "the same folder makes another package";
}

TEST_F(ArchivesTest, FollowTheSettingsBesideTheCommand) {
  const OldPackage old{.entries = {{"\xCD\xBC.png", "picture", 7}}};
  Write("old.vfs", old.Write());
  Write("bin/orva.cfg", "[keys]\narchive = secret\n[system]\ncode_page = 936\n");
  const std::string command = "cd " + Word("") + " && bin/orva-vfs ";
  // Write has already made the folder "bin" for orva.cfg; without it cp would create a file of
  // that name.
  ASSERT_EQ(Shell("cp " + kOrvaVfs + Word("bin")).text, "");
  EXPECT_EQ(Shell(command + "convert old.vfs && bin/orva-vfs list old.vfs").text,
            "         7  \u56fe.png\n");
  Write("ui/f", "f");
  EXPECT_EQ(Shell(command + "pack ui new.vfs").status, 0);
  // The command in its usual place has no such settings, so it fails until the key is given. This
  // shows that the copy in "bin" packed with the key from its orva.cfg.
  EXPECT_EQ(OrvaVfs("list " + Word("new.vfs")), 1);
  EXPECT_EQ(OrvaVfs("list " + Word("new.vfs") + " --key secret"), 0);
}

TEST_F(ArchivesTest, AreCopiedWithOneLookAtEachFolder) {
  VFSHelper vfs;
  vfs.Init(0);
  const PackageParameters parameters;
  const uint32_t package = vfs.CreateVFSFile(Utf8ToWide(Path("a.vfs")).c_str(), &parameters, u"p");
  for (int i = 0; i < 300; ++i) {
    const std::u16string name = Utf8ToWide(fmt::format("File{}", i));
    ASSERT_TRUE(vfs.CreateFile(package, name.c_str(), false, 0, 0) &&
                vfs.AppendFile(package, name.c_str(), "new", 3));
  }
  Write("out/FILE7", "old");
  const uint32_t out = vfs.Mount(Utf8ToWide(Path("out")).c_str(), u"out", nullptr, 0, false);
  // The second round copies onto files that all exist already, where a search for each name would
  // cost the most.
  for (int times = 0; times < 2; ++times) {
    folders_read = 0;
    ASSERT_TRUE(vfs.CopyFiles(package, u"\\", out, u"\\", nullptr));
    // Checked before the two lines below, which may open folders themselves. One look for each
    // file would make about 300.
    EXPECT_LT(folders_read, 5);
    // 300 and not 301: File7 took the place of FILE7 instead of standing beside it.
    EXPECT_EQ(platform::ListFolder(Path("out"))->size(), 300u);
    EXPECT_EQ(platform::ReadWholeFile(Path("out/file7")), "new");
  }
}

TEST_F(ArchivesTest, LieInsideZipFilesAsWell) {
  Write("ui/init.lua", "print('hello')");
  ASSERT_EQ(OrvaVfs("pack " + Word("ui") + " " + Word("ui.vfs")), 0);
  Write("program", std::string(777, '#'));  // some ZIP files have something in front
  const std::string make_zip =
      "import sys, zipfile\n"
      "with zipfile.ZipFile(sys.argv[1], 'a') as zip:\n"
      "    zip.write(sys.argv[2], 'Data/stored.vfs')\n"
      "    zip.write(sys.argv[2], 'packed.vfs', zipfile.ZIP_DEFLATED)\n";
  // The script uses single quotes only, so it can stand between double quotes for the shell. Mode
  // 'a' adds the archive behind the 777 bytes that are already in the file.
  ASSERT_EQ(Shell("python3 -c \"" + make_zip + "\" " + Word("program") + " " + Word("ui.vfs")).text,
            "");
  const std::string zip = Path("program");
  // The part after the colon names the entry, which is found with either slash, in any case and
  // with or without a leading separator.
  EXPECT_EQ(ContentsOf(zip + ":\\data\\STORED.vfs"), ContentsOf(Path("ui.vfs")));
  const std::pair<std::string, uint32_t> refused[] = {{":packed.vfs", kErrorCompressedInZip},
                                                      {":missing.vfs", kErrorFindInZip}};
  for (const auto& [entry, error] : refused) {
    EXPECT_TRUE(ContentsOf(zip + entry).empty());
    EXPECT_EQ(GetLastError(), error) << entry;
  }
  EXPECT_TRUE(ContentsOf(zip + ":data/stored.vfs", false).empty()) << "nobody writes there";
}

/// A reader sees one state from its mount to its end, whatever others try.
TEST_F(ArchivesTest, ChangeOnlyWhenNobodyReads) {
  const std::string package = Path("a.vfs"), stop = Path("stop");
  ASSERT_TRUE(MakePackage(package));
  const Contents before = ContentsOf(package);
  // The root, two folders and eight files make 11 entries, so the comparisons below are not
  // between empty maps.
  ASSERT_GT(before.size(), 8u);

  ChildProcess reader([&](const std::function<void()>& ready) {
    VFSHelper vfs;
    vfs.Init(0);
    if (vfs.Mount(Utf8ToWide(package).c_str(), u"p", nullptr, 0, true) == 0) return 1;
    ready();
    Contents seen;
    // Lists and reads everything again and again on the same mount, until something differs or the
    // stop file appears. Status 1 means the mount failed, 2 that the contents changed.
    do {
      seen = {{"\\", ""}};
      Collect(vfs, u"p", &seen);
    } while (seen == before && !platform::FileExists(stop));
    return seen == before ? 0 : 2;
  });
  ASSERT_TRUE(reader.WaitUntilReady());
  EXPECT_FALSE(ChangePackage(package, 5));
  EXPECT_EQ(GetLastError(), kErrorOpen);
  EXPECT_EQ(ContentsOf(package), before);
  Write("new/f", "packed anew");
  EXPECT_EQ(OrvaVfs("pack " + Word("new") + " " + Word("a.vfs")), 0)
      << "this replaces the file as a whole";
  // Written after both attempts, so that the reader is still mounted during each of them.
  Write("stop", "");
  EXPECT_EQ(reader.Wait(), 0);
  EXPECT_EQ(ContentsOf(package).at("p\\f"), "packed anew");

  // A package that is being written is not taken for one that was left behind.
  ChildProcess writer([&](const std::function<void()>& ready) {
    VFSHelper vfs;
    vfs.Init(0);
    const uint32_t root = vfs.Mount(Utf8ToWide(package).c_str(), u"p", nullptr, 0, false);
    if (!vfs.CreateFile(root, u"g", false, 0, 0) || !vfs.AppendFile(root, u"g", "g", 1)) return 1;
    ready();
    while (platform::FileExists(stop)) usleep(1000);
    // The stop file is left from the first part, so here the writer waits for it to disappear.
    // Until then the package stays mounted with a change that is not finished.
    return vfs.Unmount(root) ? 0 : 2;
  });
  ASSERT_TRUE(writer.WaitUntilReady());
  EXPECT_EQ(ContentsOf(package), Contents());
  EXPECT_EQ(GetLastError(), kErrorOpen);
  platform::DeleteFile(stop);
  EXPECT_EQ(writer.Wait(), 0);
  EXPECT_EQ(ContentsOf(package).at("p\\g"), "g");
}

TEST_F(ArchivesTest, HoldTheOldOrTheNewWhereverAWriterDies) {
  const std::string package = Path("a.vfs"), copy = Path("b.vfs"), sibling = Path("b.old");
  ASSERT_TRUE(MakePackage(package));
  int deaths = 0, kept = 0;
  for (uint32_t seed = 1; seed <= 4; ++seed) {
    // Odd seeds kill the process, even seeds cut the power.
    const Death death = seed % 2 == 0 ? Death::kPowerCut : Death::kKilled;
    const Contents before = ContentsOf(package);
    const std::string old_bytes = *platform::ReadWholeFile(package);
    // Applies the change undisturbed to learn the new state. The copies start from old_bytes and
    // use the same seed, so a writer that gets through must arrive at the same contents.
    ASSERT_TRUE(ChangePackage(package, seed));
    const Contents after = ContentsOf(package);
    ASSERT_NE(before, after);

    std::minstd_rand random(seed);
    // Goes on until a writer finishes before its step comes up, so the range of steps follows the
    // length of the work. The gaps of 1 to 3 save time and still reach early, middle and late
    // steps.
    for (int step = 1;; step += 1 + random() % 3) {
      const std::string place = fmt::format("seed {}, step {}", seed, step);
      ASSERT_TRUE(platform::ReplaceFile(copy, old_bytes));
      if (!DiesAt(step, death, seed * 1000 + step, [&] { return ChangePackage(copy, seed); }))
        break;
      ++deaths;
      // A copy of the old state has its backups in the same place.
      if (step % 4 == 0) {
        ASSERT_TRUE(platform::ReplaceFile(sibling, old_bytes));
        const bool changed = ChangePackage(sibling, seed);
        ASSERT_EQ(ContentsOf(sibling), changed ? after : before) << place;
      }
      // The one who repairs it may die as well.
      if (step % 3 == 0) {
        // The result is not used: the mount may be over before the chosen step, and either way the
        // next mount must cope with what is left.
        DiesAt(1 + random() % 20, death, step, [&] { return !ContentsOf(copy).empty(); });
      }
      // Alternates between mounting to read and mounting to write, since both have to bring the
      // package back to a whole state.
      const Contents found = ContentsOf(copy, step % 2 == 0);
      // Whole maps are compared, so a mix of old and new files fails, and so does a package that
      // can't be mounted.
      ASSERT_TRUE(found == before || found == after) << place;
      kept += found == before;
    }
  }
  // Guards the loop itself: if the replaced functions were no longer reached, no writer would die
  // and the checks above would never run.
  EXPECT_GT(deaths, 100);
  EXPECT_GT(deaths, kept) << "none came as far as the new contents";
}

}  // namespace
}  // namespace pelmo::vfs
