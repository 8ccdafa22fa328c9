// Tests how a work's files are read, described, replaced, and repaired after a kill.
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <functional>
#include <map>
#include <random>
#include <string>

#include "base/common.h"
#include "codec/json.h"
#include "platform/process_testing.h"
#include "work_content/content_scan.h"
#include "work_content/installed_content.h"
#include "work_content/local_content.h"

namespace pelmo {
namespace {

using Files = std::map<std::string, std::string>;  // by path below a folder

// Treats a folder as a map from path to text, so that a test can write one and compare it as a
// single value.
class Content : public platform::FolderTest {
 protected:
  // Adds or overwrites files and deletes none. The folder is simply put before each path, so it
  // needs its closing separator, or may be empty when the keys are full paths.
  static void Write(const std::string& folder, const Files& files) {
    for (const auto& [path, text] : files) {
      ASSERT_TRUE(Common::CreateParentFolder(folder + path));
      ASSERT_TRUE(platform::ReplaceFile(platform::PathText::AsSpelt(folder + path), text));
    }
  }
  // `below` grows with the depth and becomes the start of the keys, so "y" in "folder" is found as
  // "folder/y". A missing folder gives an empty map, and empty folders don't show.
  static Files Read(const std::string& folder, const std::string& below = "") {
    Files files;
    const auto entries = platform::ListFolder(folder + below);
    if (!entries) return files;
    for (const platform::FileInfo& entry : *entries) {
      const std::string path = below + entry.name;
      if (entry.is_folder()) {
        files.merge(Read(folder, path + '/'));
      } else {
        files[path] = Common::ReadFileToString(platform::PathText::AsSpelt(folder + path));
      }
    }
    return files;
  }

  /// The description that an upload of these files would have.
  ContentDescription Describe(const std::string& folder, const std::string& version) const {
    ContentDescription description{.version = version, .not_loaded = false};
    // The empty limits let files of each size and kind through, and the empty stop token never
    // asks to stop. A function that returns a value can't use `ASSERT_EQ`.
    EXPECT_EQ(ParseFromFolder(folder, {}, {}, &description, nullptr), kSuccess);
    return description;
  }
  void Install(const Files& files, const std::string& version) {
    Write(paths_.formal.content_dir, files);
    // Describes the folder after the writing, so files that were there before are listed as well.
    RewriteFormalContent(paths_.formal, Describe(paths_.formal.content_dir, version));
  }
  std::string InstalledVersionText() const {
    ContentDescription installed;
    // An unreadable description gives "", which equals none of the versions used in the tests.
    return ParseDescriptionJsonFile(paths_.formal.desc_file, &installed) ? installed.version : "";
  }

  const WorkPaths paths_ = GenerateLocalPath(folder_, 42, "");
};

TEST_F(Content, DescribesAFolderAndReadsItsOwnDescription) {
  // The names have a space, a percent sign and a letter outside ASCII, which must survive the way
  // through JSON and the disk.
  const Files files = {{"a b/c.txt", "abc"}, {"empty", ""}, {"é%.txt", "x"}};
  Write(Path("source/"), files);
  const ContentDescription description = Describe(Path("source"), "1.2");
  EXPECT_EQ(description.files.at("a b/c.txt").sha, "a9993e364706816aba3e25717850c26c9cd0d89d");
  // 3 bytes of "abc", 0 of the empty file and 1 of "x".
  EXPECT_EQ(description.total_size, 4u);
  EXPECT_EQ(description.longest_file_path, "a b/c.txt");

  Write(Path(""), {{"description.json", DescToText(description)}});
  ContentDescription read;
  ASSERT_TRUE(ParseDescriptionJsonFile(Path("description.json"), &read));
  // Compares texts, because the entries themselves differ: only those of the scan have a local
  // path and a write time.
  EXPECT_EQ(DescToText(read), DescToText(description));
  EXPECT_TRUE(CheckLocalContent(read.files, Path("source/")));
  EXPECT_TRUE(read.files.at("empty").is_empty);
}

TEST_F(Content, RefusesDescriptionsThatLeadOutOfTheFolder) {
  // Each text is pasted between the brackets of "files", so a case can also hold two entries or
  // something that is no object. With backslashes as separators, "a\..\..\b.txt" goes down one
  // folder and up two, and so leaves the content folder. "x" beside "x/y" would have to be a file
  // and a folder at once.
  const std::pair<const char*, bool> cases[] = {
      {R"({"file_path": "a/b.txt", "sha": "1"})", true},
      {R"({"file_path": "C:/b.txt", "sha": "1"})", true},
      {R"({"file_path": "/a.txt", "md5": "1"})", true},  // stays below the folder
      {R"({"file_path": "../b.txt", "sha": "1"})", false},
      {R"({"file_path": "a\\..\\..\\b.txt", "sha": "1"})", false},
      {R"({"file_path": "a/", "sha": "1"})", false},
      {R"({"file_path": "a/.", "sha": "1"})", false},
      {R"({"file_path": "a\u0000b", "sha": "1"})", false},
      {R"({"file_path": ["a"], "sha": "1"})", false},
      {R"({"file_path": "a.txt"})", false},
      {R"({"file_path": "x", "sha": "1"}, {"file_path": "x/y", "sha": "1"})", false},
      {R"("a.txt")", false}};
  for (const auto& [file, is_good] : cases) {
    Json::Value value;
    ASSERT_TRUE(ParseJsonString(R"({"base_info": {"version": "1"}, "content": {"root_dir": "c/",
                                 "files": [)" +
                                    std::string(file) + "]}}",
                                &value));
    // A new one for each case, since parsing adds to what is there and a failure may leave a part
    // behind.
    ContentDescription description;
    EXPECT_EQ(ParseDescFromJson(value, &description), is_good) << file;
  }
}

TEST_F(Content, TakesOnlyFilesThatAreAllowed) {
  Write(Path(""), {{"p.PNG", "12345"}, {"none", "1"}});
  const ContentFileLimits limits{.max_file_size = 5, .allowed_extensions = {"png"}};
  // "12345" has exactly the 5 bytes allowed, and the extension differs only in case.
  EXPECT_TRUE(FileLimit(limits, Path("p.PNG")));
  // No extensions are given here, so the size alone refuses the file.
  EXPECT_FALSE(FileLimit({.max_file_size = 4}, Path("p.PNG")));
  EXPECT_FALSE(FileLimit(limits, Path("none")));
  ContentDescription description;
  // Without limits the file isn't looked at before it is read, so the error is that of reading and
  // not `kErrorUserSpaceFileNotAllowed`.
  EXPECT_EQ(ParseFromFileList(Path(""), {Path("missing")}, {}, {}, &description),
            kErrorUserSpaceReadFileFailed);
}

/// Replaces a version by one in which names differ in case, or change between files and folders.
class Replacement : public Content {
 protected:
  // Against `new_`, "Data.txt" and "gone" change their case, "file" becomes a folder, "folder"
  // becomes a file, and only "same" stays as it is.
  const Files old_ = {{"Data.txt", "old"},
                      {"same", "same"},
                      {"gone/deep/x", "1"},
                      {"file", "2"},
                      {"folder/y", "3"}};
  const Files new_ = {{"data.txt", "new"}, {"same", "same"}, {"file/inside", "4"},
                      {"folder", "5"},     {"last", "6"},    {"Gone/z", std::string(100'000, 'z')}};

  // Puts version 2 in the temporary folder and collects in `different_` what the installed content
  // lacks or has otherwise. Call it after `Install`, or there is nothing to compare with.
  ContentDescription Fetch() {
    Write(paths_.temp.content_dir, new_);
    ContentDescription description = Describe(paths_.temp.content_dir, "2");
    for (auto& [path, entry] : description.files) entry.write_time = 0;  // it comes from elsewhere
    // Cleared because a test may fetch several times. The result of the check is ignored, as only
    // the list of differences is needed.
    different_.clear();
    CheckLocalContent(description.files, paths_.formal.content_dir, &different_);
    return description;
  }

  ContentFiles different_;
};

TEST_F(Replacement, InstallsExactlyTheNewVersion) {
  Install(old_, "1");
  const ContentDescription description = Fetch();
  EXPECT_FALSE(different_.contains("same"));
  ASSERT_TRUE(ReplaceNormally({paths_, description, different_}));
  EXPECT_EQ(Read(paths_.formal.content_dir), new_);
  ContentDescription installed;
  ASSERT_TRUE(ParseDescriptionJsonFile(paths_.formal.desc_file, &installed));
  EXPECT_TRUE(QuickCheckFormalContent(installed, paths_.formal));
  EXPECT_TRUE(HasOnlyListedFiles(installed, paths_.formal));
  // Has the same 4 bytes of length as before, so the size alone can't reveal the change.
  Write(paths_.formal.content_dir, {{"same", "SAME"}});
  EXPECT_FALSE(QuickCheckFormalContent(installed, paths_.formal));
}

TEST_F(Replacement, KeepsFilesWhosePathsAreOddlyWritten) {
  ContentDescription description{.version = "2", .not_loaded = false};
  // The keys become "a", "b/c", "d/e" and "f", the paths under which the files are written below,
  // while `file_path` is given in the odd form.
  for (const char* path : {"/a", "b//c", "d\\e", "./f"}) {
    // Only the size is true. No file has the digest "1", so this test relies on a replacement that
    // doesn't compute digests again.
    description.AddFile({.file_path = path, .sha = "1", .file_size = 1});
  }
  const Files files = {{"a", "1"}, {"b/c", "2"}, {"d/e", "3"}, {"f", "4"}};
  Write(paths_.temp.content_dir, files);
  ASSERT_TRUE(ReplaceNormally({paths_, description, description.files}));
  EXPECT_EQ(Read(paths_.formal.content_dir), files);
  EXPECT_TRUE(QuickCheckFormalContent(description, paths_.formal));
  EXPECT_TRUE(HasOnlyListedFiles(description, paths_.formal));
}

TEST_F(Replacement, BringsSavesBackWhenAFileIsMissing) {
  Install(old_, "1");
  std::string installed = Common::ReadFileToString(paths_.formal.desc_file);
  Common::ReplaceAll(&installed, "folder/y", "Folder/y");  // as the game has spelt it this time
  platform::ReplaceFile(paths_.formal.desc_file, installed);
  // In no description, so a restore that went by the list alone would lose it.
  const Files unlisted = {{"folder/made since", "7"}};
  Write(paths_.formal.content_dir, unlisted);
  // The three stand for a file that becomes a folder, a folder that becomes a file, and a plain
  // new file. Each round starts from what the previous one has restored, so an incomplete restore
  // also spoils the rounds after it.
  for (const char* missing : {"file/inside", "folder", "last"}) {
    const ContentDescription description = Fetch();
    // Deleted after the description was made, which therefore still lists it.
    platform::DeleteFile(paths_.temp.content_dir + missing);
    // Starts as true, so that the check below proves that the call has set it.
    bool replaced = true;
    EXPECT_EQ(ReplaceStrictly({paths_, description, different_}, &replaced), kRestored) << missing;
    EXPECT_FALSE(replaced);
    const Files now = Read(paths_.formal.content_dir);
    // Looks only for files that must be there. `at` throws when one is missing, which fails the
    // test.
    for (const Files& files : {old_, unlisted}) {
      for (const auto& [path, text] : files) EXPECT_EQ(now.at(path), text) << path;
    }
    EXPECT_EQ(InstalledVersionText(), "1");
  }
}

TEST_F(Replacement, KeepsSavesFromABackupOfWhichOnlyNamesAreLeft) {
  Install(old_, "1");
  ASSERT_TRUE(BuckupContent(paths_.formal));
  const std::string backup = GetContentBackupPath(paths_.formal);
  // One empty file among full ones counts as a real save and is restored as it is.
  Write(backup, {{"same", ""}});  // a game may well have an empty save
  EXPECT_EQ(RestoreContentFromBackup(paths_.formal), kRestored);
  EXPECT_EQ(Read(paths_.formal.content_dir).at("same"), "");
  EXPECT_EQ(Read(paths_.formal.content_dir).at("file"), "2");
  // Now the backup has all the names but no bytes. It must be refused, and the content must keep
  // its texts.
  for (const auto& [path, text] : old_) Write(backup, {{path, ""}});
  EXPECT_EQ(RestoreContentFromBackup(paths_.formal), kBackupIncomplete);
  EXPECT_EQ(Read(paths_.formal.content_dir).at("file"), "2");
}

/// Content of which the player has moved a part to another disk and left a link.
class LinkedContent : public Content {
 protected:
  // Moves a file or folder to "disk/" and leaves a link of the same name in its place. The content
  // must be installed first.
  void Link(const std::string& name) const {
    const std::string place = paths_.formal.content_dir + name, target = Path("disk/" + name);
    ASSERT_TRUE(Common::CreateParentFolder(target) && platform::MoveFile(place, target));
    std::filesystem::create_symlink(platform::SystemPath(target), platform::SystemPath(place));
  }
  ContentDescription Fetch(const Files& files) {
    Write(paths_.temp.content_dir, files);
    ContentDescription description = Describe(paths_.temp.content_dir, "2");
    for (auto& [path, entry] : description.files) entry.write_time = 0;  // it comes from elsewhere
    return description;
  }
};

TEST_F(LinkedContent, StaysLinkedAndAloneThere) {
  for (const bool is_save : {false, true}) {
    Install({{"maps/a", "1"}, {"maps/b", "1"}, {"maps/deep/c", "1"}, {"list", "1"}}, "1");
    Link("maps");
    Link("list");
    // Lies behind the link but belongs to no version, so a replacement must neither delete nor
    // overwrite it.
    Write(Path("disk/maps/"), {{"private", "of the player"}});
    // Against the installed version "maps/a" and "list" change, "maps/d" is new, and "maps/b" and
    // "maps/deep/c" go.
    const Files files = {{"maps/a", "2"}, {"maps/d", "2"}, {"list", "2"}};
    const ContentDescription description = Fetch(files);
    EXPECT_EQ(FindLinkInTheWay(paths_.formal, description), "");
    bool replaced = false;
    const ContentReplacement replacement{paths_, description, description.files};
    if (is_save) {
      ReplaceStrictly(replacement, &replaced);
    } else {
      replaced = ReplaceNormally(replacement);
    }
    EXPECT_TRUE(replaced);
    EXPECT_TRUE(QuickCheckFormalContent(description, paths_.formal));
    // Read from "disk/" and not through the links: had a link been replaced by a real folder, the
    // old files would still be here.
    Files expected = files;
    expected["maps/private"] = "of the player";
    EXPECT_EQ(Read(Path("disk/")), expected);
    // Only the strict replacement is expected to leave a backup, and it must hold the files that
    // were behind the link.
    if (is_save) {
      EXPECT_EQ(Read(GetContentBackupPath(paths_.formal)).at("maps/b"), "1");
    }
    // The second round installs anew, and leftovers of the first would be described as part of its
    // version 1.
    for (const char* folder : {"disk", "user_space"}) {
      Common::DeleteDirAndFile(Path(folder), true, true);
    }
  }
}

TEST_F(LinkedContent, WaitsForItsDisk) {
  Install({{"maps/a", "1"}, {"file", "1"}}, "1");
  Link("maps");
  // A relative target counts from the folder of the link, so "twin" leads to "maps" and from there
  // to the other disk.
  std::filesystem::create_symlink("maps",
                                  platform::SystemPath(paths_.formal.content_dir) + "/twin");
  // Files below a link can be written through it, even through two links in a row. A file named
  // "maps" can't, because the link to a folder stands in its place.
  const std::pair<Files, std::string> cases[] = {
      {{{"maps/a", "2"}}, ""}, {{{"maps", "2"}}, "maps"}, {{{"twin/a", "2"}}, ""}};
  for (const auto& [files, link] : cases) {
    const std::string found = FindLinkInTheWay(paths_.formal, Fetch(files));
    EXPECT_EQ(found, link.empty() ? "" : paths_.formal.content_dir + link);
    // Otherwise the next description would also list the files of this case.
    Common::DeleteDirAndFile(paths_.temp.folder, true, true);
  }
  // Both links now lead nowhere. The one to the missing disk is reported even though the new
  // version has no file below it.
  ASSERT_TRUE(platform::MoveFile(Path("disk"), Path("unplugged")));
  const ContentDescription without_maps = Fetch({{"file", "2"}});
  EXPECT_EQ(FindLinkInTheWay(paths_.formal, without_maps), paths_.formal.content_dir + "maps");
}

// Inside the content "latest" leads to "map3" and "f" to "file". Writing through such a link would
// change both names, so the links may stay only while nothing behind them changes.
TEST_F(LinkedContent, BecomesItsOwnWhereItWouldChangeWithTheOther) {
  const Files old = {{"map3/a", "1"}, {"map3/b", "1"}, {"file", "1"}, {"other", "1"}};
  struct {
    const char* what;
    Files changes;  // an empty text stands for a removed file
    bool stays_linked;
  } const cases[] = {
      {"another file", {{"other", "2"}}, true},
      {"both", {{"map3/a", "2"}, {"latest/a", "2"}, {"file", "2"}, {"f", "2"}}, false},
      {"the linked one alone", {{"map3/a", "2"}, {"file", "2"}}, false},
      {"the link alone", {{"latest/b", "2"}, {"f", "2"}}, false},
      {"removed", {{"map3/a", ""}, {"map3/b", ""}, {"file", ""}}, false}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    Install(old, "1");
    const std::string content = platform::SystemPath(paths_.formal.content_dir) + '/';
    std::filesystem::create_symlink("map3", content + "latest");
    std::filesystem::create_symlink("file", content + "f");
    // Read through the links, so the map has "latest/a", "latest/b" and "f" as files of their own.
    // Changing "map3/a" alone thus asks for "2" there and still "1" in "latest/a".
    Files files = Read(paths_.formal.content_dir);
    for (const auto& [path, text] : c.changes) files[path] = text;
    std::erase_if(files, [](const auto& file) { return file.second.empty(); });

    const ContentDescription description = Fetch(files);
    EXPECT_EQ(FindLinkInTheWay(paths_.formal, description), "");
    ContentFiles different;
    // Expected to be false in "removed" as well, although the files that remain have their old
    // texts: what they are linked to is about to go.
    EXPECT_FALSE(FindDifferentFiles(paths_.formal, description.files, &different));
    EXPECT_TRUE(ReplaceNormally({paths_, description, different}));
    EXPECT_EQ(Read(paths_.formal.content_dir), files);
    EXPECT_TRUE(QuickCheckFormalContent(description, paths_.formal));
    for (const char* link : {"latest", "f"}) {
      // `is_symlink` looks at the link itself and not at its target, so it tells a link from a
      // copy with the same text.
      EXPECT_EQ(std::filesystem::is_symlink(content + link), c.stays_linked) << link;
    }
    Common::DeleteDirAndFile(paths_.folder, true, true);
  }
}

// Builds by hand what a kill leaves behind: version 1 with its backup, version 2 in the temporary
// folder, and the new description waiting beside the installed one. The game then changes files
// before the repair runs.
TEST_F(Content, KeepsWhatTheGameHasWrittenMeanwhile) {
  const WorkPaths own = GenerateLocalPath(folder_, 42, Path("saves/"));
  const Files old = {{"a", "1"}, {"b", "1"}, {"c", "1"}, {"deleted", "1"}},
              fetched = {{"a", "2"}, {"b", "2"}, {"c", "2"}, {"deleted", "2"}};
  for (const bool is_whole : {true, false}) {  // of what was fetched before the kill
    Write(own.formal.content_dir, old);
    RewriteFormalContent(own.formal, Describe(own.formal.content_dir, "1"));
    ASSERT_TRUE(BuckupContent(own.formal));
    Write(own.temp.content_dir, fetched);
    ContentDescription description = Describe(own.temp.content_dir, "2");
    // The key is already a full path, hence the empty folder.
    Write("", {{own.formal.desc_file + "_orvanew", DescToText(description)}});
    // With "c" missing, version 2 can't be completed and the repair has to go back to version 1.
    if (!is_whole) platform::DeleteFile(own.temp.content_dir + "c");
    Write(own.formal.content_dir, {{"b", "his"}, {"new", "his"}});
    // Missing from both folders, "deleted" looks like a file that was moved into place and then
    // removed by the game.
    platform::DeleteFile(own.temp.content_dir + "deleted");  // it had been moved
    platform::DeleteFile(own.formal.content_dir + "deleted");

    FinishReplacementIfUnclaimed(42, own);
    // When whole, "a" and "c" are "2" and "deleted" stays away. Otherwise "a" and "c" are "1" and
    // "deleted" returns from the backup. The texts "his" win both times.
    Files expected = is_whole ? fetched : old;
    expected["b"] = expected["new"] = "his";
    if (is_whole) expected.erase("deleted");
    EXPECT_EQ(Read(own.formal.content_dir), expected);
    ContentDescription installed;
    ASSERT_TRUE(ParseDescriptionJsonFile(own.formal.desc_file, &installed));
    EXPECT_EQ(installed.version, is_whole ? "2" : "1");
    // The description has the digest and size of the fetched or old "b", not of what the game
    // wrote.
    EXPECT_FALSE(QuickCheckFormalContent(installed, own.formal)) << "it must be uploaded";
    Common::DeleteDirAndFile(own.formal.content_dir, true, true);
    Common::DeleteDirAndFile(own.folder, true, true);
  }
}

TEST_F(Content, IsRecognisedOnDisksThatRoundTimesAndSpellNamesAnew) {
  Install({{"Data.txt", "1"}}, "1");
  const std::string file = paths_.formal.content_dir + "Data.txt";
  ContentDescription installed;
  ASSERT_TRUE(ParseDescriptionJsonFile(paths_.formal.desc_file, &installed));
  const int64_t time = platform::GetFileInfo(file)->write_time;
  // Times count in steps of 100 nanoseconds, so these units are 10 milliseconds, 1 second and 2
  // seconds. Integer division rounds the original time down to a multiple of each.
  for (const int64_t unit : {100'000, 10'000'000, 20'000'000}) {
    ASSERT_TRUE(platform::SetFileWriteTime(file, time / unit * unit));
    EXPECT_TRUE(QuickCheckFormalContent(installed, paths_.formal)) << unit;
  }
  // A difference of a single step isn't what rounding to such a unit gives, so it must count as a
  // change.
  ASSERT_TRUE(platform::SetFileWriteTime(file, time - 1));
  EXPECT_FALSE(QuickCheckFormalContent(installed, paths_.formal));

  const std::string content = platform::SystemPath(paths_.formal.content_dir) + '/';
  // Both spellings now lead to one file, as on a disk that ignores case. Deleting the unlisted
  // spelling there would delete the listed file.
  std::filesystem::create_hard_link(content + "Data.txt", content + "data.txt");
  EXPECT_TRUE(HasOnlyListedFiles(installed, paths_.formal));
  EXPECT_TRUE(CleanInvalidFormalFiles(paths_.formal, installed));
  EXPECT_TRUE(std::filesystem::exists(content + "data.txt"));
}

TEST_F(Content, OfNothingLeavesTheGamesOwnFolder) {
  const WorkPaths own = GenerateLocalPath(folder_, 42, Path("saves/"));
  Write(own.formal.content_dir, {{"slots/1", "x"}});
  // An empty description lists nothing, so the file and its folder "slots" must go, while the
  // content folder itself remains.
  EXPECT_TRUE(CleanInvalidFormalFiles(own.formal, {}));
  EXPECT_TRUE(platform::ListFolder(own.formal.content_dir)->empty());
}

/// Kills a child process at a random moment of its replacement. The next process repairs the
/// content, and is sometimes killed, too.
void KillAndRepair(const std::function<void()>& prepare, const std::function<void()>& replace,
                   const std::function<void()>& repair, const std::function<void()>& check) {
  // The fixed seed repeats the sequence of delays, though the point a child has reached by then
  // still depends on the machine.
  std::mt19937 random(7);
  useconds_t longest = 0;  // the time of a complete replacement
  for (int round = 0; round < 60; ++round) {
    prepare();
    for (const auto& step : {replace, repair}) {
      const auto start = std::chrono::steady_clock::now();
      // The child has a copy of the memory, including what `prepare` has set, and its own changes
      // to it are lost. Only the files carry over to the next step.
      const pid_t child = fork();
      if (child == 0) {
        step();
        // Ends the child at once, without destructors or the rest of the test run, which would
        // work on the parent's folder.
        _exit(0);
      }
      if (round > 0) {
        // Waits from 0 to `longest` - 1 microseconds. As `longest` covers both steps, some kills
        // come after a step has finished. That does no harm, since the child is not yet waited for
        // and its number can't belong to another process.
        usleep(random() % longest);
        kill(child, SIGKILL);
      }
      // Also after a kill, so that no two processes work on the files at once.
      waitpid(child, nullptr, 0);
      const auto took = std::chrono::steady_clock::now() - start;
      // Round 0 runs both steps to their end and adds up their times. Later rounds divide by this
      // sum, so it must not be 0.
      if (round == 0) longest += static_cast<useconds_t>(took / std::chrono::microseconds(1));
    }
    // This last repair runs undisturbed in the test's own process, whatever happened to the child
    // before it.
    repair();
    check();
  }
}

TEST_F(Replacement, IsWholeAfterAnyKill) {
#ifdef __SANITIZE_THREAD__
  GTEST_SKIP() << "it does not watch the copies of a process";
#endif
  for (const bool is_save : {false, true}) {
    // How often version 1 and version 2 were found, in this order.
    int versions[2] = {};
    KillAndRepair(
        [&] {
          Common::DeleteDirAndFile(paths_.folder, true, true);
          Install(old_, "1");
          // Its description is dropped. What counts is the filled temporary folder and
          // `different_`, which the child inherits.
          Fetch();
        },
        [&] {
          const ContentDescription description = Describe(paths_.temp.content_dir, "2");
          bool replaced;
          if (is_save) {
            ReplaceStrictly({paths_, description, different_}, &replaced);
          } else {
            ReplaceNormally({paths_, description, different_});
          }
        },
        [&] { FinishReplacementIfUnclaimed(42, paths_); },
        [&] {
          const std::string version = InstalledVersionText();
          // An assertion in a lambda leaves only the lambda, so the next round still runs.
          ASSERT_TRUE(version == "1" || version == "2") << version;
          ++versions[version == "2"];
          const Files now = Read(paths_.formal.content_dir);
          for (const auto& [path, text] : version == "1" ? old_ : new_) {
            ASSERT_TRUE(now.contains(path)) << path << " of " << version;
            ASSERT_EQ(now.at(path), text) << path << " of " << version;
          }
          // A normal replacement must leave exactly one of the versions. For saves, further files
          // beside the complete version are accepted.
          ASSERT_TRUE(is_save || now == (version == "1" ? old_ : new_));
        });
    // Round 0 isn't killed and gives version 2. Version 1 appears only if some kill came early
    // enough, so without it the test would have proved little.
    EXPECT_GT(versions[0], 0);
    EXPECT_GT(versions[1], 0);
  }
}

TEST_F(Content, IsReadAgainThoughTheClockWasSetBack) {
  Install({{"a", "1"}}, "1");
  // 3600 seconds of 10,000,000 steps, each of 100 nanoseconds.
  constexpr int64_t kHour = 36'000'000'000;
  const std::string& desc = paths_.formal.desc_file;
  // The description seems to come from the future, so the one written by the second `Install` has
  // an earlier time. A reader that waits for a later time would keep version 1.
  ASSERT_TRUE(platform::SetFileWriteTime(desc, platform::GetFileInfo(desc)->write_time + kHour));
  InstalledVersion installed;
  EXPECT_EQ(installed.Read(desc)->version, "1");
  Install({{"a", "2"}}, "2");
  // The same object reads again, so whatever it remembers of the first reading must not hide the
  // new version.
  EXPECT_EQ(installed.Read(desc)->version, "2");
}

}  // namespace
}  // namespace pelmo
