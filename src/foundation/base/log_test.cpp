/*
 * Runs the log from the macro down to its files and reads the results back, largely through the
 * sandbox's log reader. The fixture gives a test a folder; the test starts the logger, logs, and
 * usually stops it before reading, because lines may still be waiting and the cipher holds back
 * bytes until the end. What ends a process runs in a death test, whose child gets the parent's
 * folder through an environment variable. Tests of a full disk, of equal file names and of very
 * long logs use `TextFileSink` directly.
 */
#include "base/log.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <random>
#include <sstream>
#include <thread>

#include "base/log_file.h"
#include "base/log_time.h"
#include "platform/process_testing.h"
#include "platform/shell_testing.h"
#include "tasks/task_testing.h"

namespace pelmo {
namespace {

namespace fs = std::filesystem;
using testing::ContainsRegex;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

std::string ReadFile(const fs::path& path) {
  std::ostringstream bytes;
  bytes << std::ifstream(path, std::ios::binary).rdbuf();
  return bytes.str();
}

/// Reads a log with the sandbox's log reader, which shares no code with the library.
std::string ReadLog(const fs::path& path, const std::string& options = "") {
  // Climbs from the folder of the test program until a parent holds the reader, so the build
  // folder may lie at any depth below the sources. The climb ends at the root.
  fs::path root = fs::canonical("/proc/self/exe").parent_path();
  while (!fs::exists(root / "sandbox/log_reader.py") && root.has_relative_path())
    root = root.parent_path();
  // Error output goes into the same text, so a failed reader's message shows up in the expectation
  // below.
  const std::string command = fmt::format("/usr/bin/python3 {} {} {} 2>&1",
                                          platform::Quoted(root / "sandbox/log_reader.py"), options,
                                          platform::Quoted(path));
  std::string text;
  std::FILE* output = popen(command.c_str(), "r");
  char piece[4096];
  while (size_t size = std::fread(piece, 1, sizeof piece, output)) text.append(piece, size);
  // Each use of `ReadLog` thereby also demands that the reader ends without an error, even for a
  // damaged log.
  EXPECT_EQ(pclose(output), 0) << text;
  return text;
}

/// A log folder that a test shares with the processes that it starts.
class Log : public testing::Test {
 protected:
  static constexpr const char* kFolderVariable = "ORVA_LOG_TEST_FOLDER";

  // With the "threadsafe" style a death test's child is a new run of this program, which goes
  // through the test from its beginning. It finds the variable set and shares the parent's folder
  // instead of making one.
  Log() {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    if (const char* folder = std::getenv(kFolderVariable)) {
      folder_ = folder;
      return;
    }
    // mkdtemp replaces the six X in place, so it needs a string that it may write to.
    std::string name = (fs::temp_directory_path() / "orva_log_XXXXXX").string();
    owned_ = folder_ = mkdtemp(name.data());
    setenv(kFolderVariable, folder_.c_str(), 1);
  }
  ~Log() override {
    // The logger outlives the test, so it is stopped before its folder goes. A folder that came
    // from the variable leaves `owned_` empty and is left to the parent. Unsetting the variable
    // makes the next test create its own.
    logger::Instance().Stop();
    if (!owned_.empty()) {
      fs::remove_all(owned_);
      unsetenv(kFolderVariable);
    }
  }

  // Replaces the name and folder in `settings`; the other fields are the test's choice. The file
  // level is set on each start because the logger is one object for the whole process.
  void Start(std::string name, int file_level, LogSettings settings = {}) {
    settings.name = std::move(name);
    settings.folder = folder_.string();
    ASSERT_TRUE(logger::Instance().Init(settings));
    logger::Instance().SetFileLevel(file_level);
  }
  std::string ReadLogFile() { return ReadLog(logger::Instance().LogFilePath()); }
  // This name holds no time, so a second start under the same name uses the same path.
  std::string ReadMemoryLog(const std::string& name) {
    return ReadLog(folder_ / "memlog" / ("orva." + name + ".log"));
  }
  std::vector<fs::path> LogFiles() {
    std::vector<fs::path> files;
    // Looks only at files directly in the folder, so the memory logs in their subfolder don't
    // count.
    for (const auto& entry : fs::directory_iterator(folder_)) {
      if (entry.is_regular_file()) files.push_back(entry.path());
    }
    return files;
  }

  fs::path folder_;
  fs::path owned_;
};

TEST_F(Log, HoldsAllLinesOfAllThreadsWhenItIsStoppedAtOnce) {
  constexpr int kThreads = 4, kLines = 3000;
  Start("threads", kTrace);
  std::vector<std::thread> threads;
  for (int thread = 0; thread < kThreads; ++thread) {
    threads.emplace_back([thread] {
      for (int i = 0; i < kLines; ++i) ORVA_LOG(kTrace, "thread {} line {}.", thread, i);
    });
  }
  for (std::thread& thread : threads) thread.join();
  logger::Instance().Stop();

  const std::string file = ReadLogFile(), memory = ReadMemoryLog("threads");
  EXPECT_THAT(file, StartsWith("log created at: "));
  // Lines carry their break in front. The three others are the one inside the file's heading, the
  // one before the shutdown line and the one that the reader's output ends with: 4 * 3000 + 3 =
  // 12,003.
  EXPECT_EQ(std::count(file.begin(), file.end(), '\n'), kThreads * kLines + 3);
  // Searching from the last character but one skips the final break and finds the start of the
  // last line.
  EXPECT_THAT(file.substr(file.rfind('\n', file.size() - 2)), StartsWith("\nlog shutdown at: "));
  for (int thread = 0; thread < kThreads; ++thread) {
    size_t in_file = 0, in_memory = 0;
    for (int i = 0; i < kLines; ++i) {
      const std::string line = fmt::format("\tthread {} line {}.\n", thread, i);
      in_file = file.find(line, in_file);
      in_memory = memory.find(line, in_memory);
      ASSERT_NE(in_file, std::string::npos) << line;
      ASSERT_NE(in_memory, std::string::npos) << line;
    }
  }
}

TEST_F(Log, SendsEachLevelToItsPlaces) {
  // The file takes kWarning and above here, the memory log kTrace and above. 9 is no named level:
  // it passes both limits and is shown as WARNING.
  struct {
    int level;
    std::string_view name;
    bool in_file, in_memory;
  } cases[] = {{kDebug, "DEBUG", false, false},  {kTrace, "TRACE", false, true},
               {kNotice, "NOTICE", false, true}, {kWarning, "WARNING", true, true},
               {kFatal, "FATAL", true, true},    {9, "WARNING", true, true}};
  Start("levels", kWarning);
  // The log call must stay on the line directly below this one, since its line number is part of
  // the expected text.
  const int log_line = __LINE__ + 1;
  for (const auto& c : cases) ORVA_LOG(c.level, "level {}", c.level);
  logger::Instance().SetFileLevel(kDebug);
  ORVA_LOG(kDebug, "for programmers");
  // One above kFatal, which is 6, so the file takes nothing more.
  logger::Instance().SetFileLevel(7);
  ORVA_LOG(kFatal, "not for the file");
  logger::Instance().Stop();

  const std::string file = ReadLogFile(), memory = ReadMemoryLog("levels");
  for (const auto& c : cases) {
    const std::string line =
        fmt::format("[{}][log_test.cpp({})]\tlevel {}\n", c.name, log_line, c.level);
    EXPECT_EQ(file.find(line) != std::string::npos, c.in_file) << line << file;
    EXPECT_EQ(memory.find(line) != std::string::npos, c.in_memory) << line << memory;
  }
  EXPECT_THAT(file, HasSubstr("for programmers"));
  EXPECT_THAT(memory, Not(HasSubstr("for programmers")));
  EXPECT_THAT(file, Not(HasSubstr("not for the file")));
}

TEST_F(Log, IsCopiedToTheDebugOutputAtLevelZero) {
  // The variable is set ahead of the first log call, as it is read only once. The file must hold
  // the second message alone: the first one is fatal, but was logged while the file level was
  // still kTrace.
  const fs::path debug_output = folder_ / "debug";
  setenv("ORVA_DEBUG_OUTPUT", debug_output.c_str(), 1);  // looked at once in each process
  EXPECT_EXIT(
      {
        Start("debug", kTrace);
        ORVA_LOG(kFatal, "before");
        logger::Instance().SetFileLevel(kDebug);
        ORVA_LOG(kDebug, "for programmers");
        std::exit(0);
      },
      testing::ExitedWithCode(0), "");
  EXPECT_EQ(ReadFile(debug_output), "for programmers\n");
}

TEST_F(Log, TellsTheTimeToTheMicrosecond) {
  Start("time", kError);
  const std::string before = FormatLogTime(LogTimeNow());
  ORVA_LOG(kError, "now");
  const std::string after = FormatLogTime(LogTimeNow());
  logger::Instance().Stop();

  const std::string file = ReadLogFile();
  // Goes back from the message to the "[" that opens its line; the 2 skips the break and the
  // bracket. The times have a fixed width and run from year to microsecond, so comparing them as
  // texts compares the times.
  const std::string time = file.substr(file.rfind("\n[", file.find("\tnow\n")) + 2, before.size());
  EXPECT_LE(before, time);
  EXPECT_LE(time, after);
}

TEST_F(Log, TakesAnythingAtAnyTime) {
  // Counts how often an argument is computed. Only the call whose argument throws may raise it, as
  // its level is on; the calls before the start, below the level and after the end must not.
  int computed = 0;
  const auto compute = [&] { return ++computed; };
  ORVA_LOG(kFatal, "before the start {}", compute());
  Start("arguments", kError);
  ORVA_LOG(kDebug, "too low {}", compute());
  EXPECT_EQ(computed, 0);

  const char* no_text = nullptr;
  const char16_t* no_wide_text = nullptr;
  ORVA_LOG(kError, "{} {} {} {}", no_text, no_wide_text, u"\u00fc\U0001F600", std::u16string(u"w"));
  // The exception must end inside the macro, and the line is lost.
  ORVA_LOG(kError, "{}", [&]() -> int { throw compute(); }());
  ORVA_LOG(kError, "{}", std::string(30'000, 'x'));
  // The argument has exactly 20,480 bytes and isn't cut itself. The "a" moves the two bytes of the
  // last character to 20,479 and 20,480, so the limit falls between them and the whole character
  // has to go.
  ORVA_LOG(kError, "a{}", std::string(20'480, 'x').replace(20'478, 2, "\u00fc"));
  logger::Instance().Stop();
  ORVA_LOG(kFatal, "after the end {}", compute());
  EXPECT_EQ(computed, 1);

  const std::string file = ReadLogFile();
  EXPECT_THAT(file, HasSubstr("\t(null) (null) \u00fc\U0001F600 w\n"));
  EXPECT_THAT(file, HasSubstr("\t" + std::string(20'480, 'x') + "\n"));
  EXPECT_THAT(file, HasSubstr("\ta" + std::string(20'478, 'x') + "\n")) << "characters stay whole";
  // Three lines were written, and three breaks come from the heading, the shutdown line and the
  // reader.
  EXPECT_EQ(std::count(file.begin(), file.end(), '\n'), 6);
}

TEST_F(Log, IsReadWhateverBytesAMessageHolds) {
  // Two bytes that are no UTF-8, a line break and two control characters. The literal is split
  // because the "e" would otherwise count as a hex digit of \xDF.
  const std::string_view foreign =
                             "Gr\xFC\xDF"
                             "e\nand \x01\x02 more",
                         shown = "Gr\uFFFD\uFFFDe\nand \x01\x02 more\n";
  for (const bool encrypt : {true, false}) {
    const std::string name = encrypt ? "enciphered" : "plain";
    Start(name, kError, {.encrypt = encrypt});
    // The second line shows that reading goes on behind the foreign bytes.
    for (int i = 0; i < 2; ++i) ORVA_LOG(kError, "{} {}", i, foreign);
    logger::Instance().Stop();
    for (const std::string& log : {ReadLogFile(), ReadMemoryLog(name)}) {
      EXPECT_THAT(log, HasSubstr(fmt::format("\t0 {}", shown)));
      EXPECT_THAT(log, HasSubstr(fmt::format("\t1 {}", shown)));
    }
  }
}

TEST_F(Log, IsReadByTheOwnerOfItsKey) {
  const fs::path key = folder_ / "key.pem", public_key = folder_ / "public_key";
  // In DER the public key ends with X and Y, 64 bytes. od and tr turn them into 128 hex digits
  // without blanks or breaks, the only form that `ReadLogPublicKey` takes.
  ASSERT_EQ(
      std::system(fmt::format("openssl ecparam -name secp256k1 -genkey -noout -out {0} && "
                              "openssl ec -in {0} -pubout -outform DER 2>/dev/null | tail -c 64 | "
                              "od -An -v -tx1 | tr -d ' \\n' > {1}",
                              platform::Quoted(key), platform::Quoted(public_key))
                      .c_str()),
      0);
  // The owner's key comes first because that is the one the library enciphers with.
  Start("owner", kError, {.service_keys = ReadLogServiceKeys({ReadFile(public_key), "", ""})});
  ORVA_LOG(kError, "for the owner");
  logger::Instance().Stop();

  const std::string options = "--key " + platform::Quoted(key);
  EXPECT_THAT(ReadLog(logger::Instance().LogFilePath(), options), HasSubstr("\tfor the owner\n"));
  EXPECT_THAT(ReadLog(folder_ / "memlog/orva.owner.log", options), HasSubstr("\tfor the owner\n"));
}

TEST_F(Log, IsThereWhenItsProcessIsKilled) {
  EXPECT_EXIT(
      {
        Start("killed", kError, {.synchronous = true});
        for (int i = 0; i < 100; ++i) ORVA_LOG(kError, "line {} of a process that dies", i);
        std::raise(SIGKILL);
      },
      testing::KilledBySignal(SIGKILL), "");

  // The cipher holds back up to seven bytes until its next block is full.
  EXPECT_THAT(ReadMemoryLog("killed"), HasSubstr("\tline 99 of a process t"));
  // The parent never started a logger, so the child's file has to be found in the folder.
  ASSERT_EQ(LogFiles().size(), 1u);
  EXPECT_THAT(ReadLog(LogFiles()[0]), HasSubstr("\tline 98 of a process that dies\n"));
}

TEST_F(Log, ReachesItsFileWhileTheProcessRuns) {
  for (const bool synchronous : {false, true}) {
    Start("running", kError, {.synchronous = synchronous});
    const std::string path = logger::Instance().LogFilePath();
    const auto size = fs::file_size(path);
    ORVA_LOG(kError, "now");
    // The size is taken after the start, so the heading doesn't count. The line has to arrive
    // without `Stop`, at once or a little later.
    EXPECT_TRUE(PumpUntil([&] { return fs::file_size(path) > size; })) << synchronous;
    logger::Instance().Stop();
    EXPECT_THAT(ReadLogFile(), HasSubstr("\tnow\nlog shutdown at: "));
  }
}

TEST_F(Log, IsReadUpToWhereItIsDamaged) {
  Start("damaged", kError, {.synchronous = true});
  ORVA_LOG(kError, "before the damage");
  const std::string path = logger::Instance().LogFilePath();
  // Synchronous writing makes the size current here. Up to seven bytes of the first line may still
  // follow, so damage 40 bytes further on hits only later lines.
  const auto damage = static_cast<std::streamoff>(fs::file_size(path)) + 40;
  for (int i = 0; i < 100; ++i) ORVA_LOG(kError, "line {} behind it", i);
  logger::Instance().Stop();

  std::fstream file(path, std::ios::in | std::ios::out | std::ios::binary);
  file.seekp(damage) << std::string(64, '\0');
  file.close();
  EXPECT_THAT(ReadLogFile(), HasSubstr("\tbefore the damage\n"));
}

TEST_F(Log, LeavesAnotherProcessOfItsNameALogFile) {
  // The child of the death test runs this line too, while the parent's logger is still open under
  // the same name.
  Start("twin", kError);
  EXPECT_EXIT(
      {
        ORVA_LOG(kError, "the second one");
        std::exit(0);  // without `Stop`
      },
      testing::ExitedWithCode(0), "");
  ORVA_LOG(kError, "the first one");
  logger::Instance().Stop();

  EXPECT_THAT(ReadMemoryLog("twin"), HasSubstr("\tthe first one"));
  // The memory log belongs to the process that came first; the second one has only its log file.
  EXPECT_THAT(ReadMemoryLog("twin"), Not(HasSubstr("second")));
  std::string files;
  // The logger knows only the parent's path, so both files are read and joined.
  for (const fs::path& path : LogFiles()) files += ReadLog(path);
  EXPECT_EQ(LogFiles().size(), 2u);
  EXPECT_THAT(files, HasSubstr("\tthe first one\nlog shutdown at: "));
  // The child left through std::exit, and its shutdown line has to be there all the same.
  EXPECT_THAT(files, HasSubstr("\tthe second one\nlog shutdown at: "));
}

TEST_F(Log, IsNotTouchedByAForkedCopyOfItsProcess) {
  Start("forked", kError);
  ORVA_LOG(kError, "before the fork");
  platform::ChildProcess copy([](const auto&) {
    for (int i = 0; i < 100; ++i) ORVA_LOG(kError, "from the copy");
    return 0;
  });
  // An exit code of 0 also shows that the calls in the copy returned.
  EXPECT_EQ(copy.Wait(), 0);
  ORVA_LOG(kError, "behind the fork");
  logger::Instance().Stop();
  for (const std::string& log : {ReadLogFile(), ReadMemoryLog("forked")}) {
    EXPECT_THAT(log, HasSubstr("\tbefore the fork\n"));
    EXPECT_THAT(log, HasSubstr("\tbehind the fork\n"));
    EXPECT_THAT(log, Not(HasSubstr("from the copy")));
  }
}

TEST_F(Log, KeepsTheLatestLinesInMemory) {
  constexpr int kLines = 50'000;
  // With the file at kError, the kTrace lines go to the memory log alone.
  Start("round", kError);
  for (int i = 0; i < kLines; ++i) ORVA_LOG(kTrace, "line {} goes round.", i);
  logger::Instance().Stop();

  std::istringstream lines(ReadMemoryLog("round"));
  std::vector<std::string> latest;
  for (std::string line; std::getline(lines, line) && !line.empty();) latest.push_back(line);
  EXPECT_GT(latest.size(), 30'000u);
  EXPECT_LT(latest.size(), size_t{kLines});
  for (size_t i = kLines - latest.size(); const std::string& line : latest) {
    ASSERT_THAT(line, EndsWith(fmt::format("\tline {} goes round.", i++)));
  }

  // A new start under the same name must not show the lines of the last one.
  Start("round", kError);
  ORVA_LOG(kTrace, "the next start");
  logger::Instance().Stop();
  EXPECT_THAT(ReadMemoryLog("round"), EndsWith("\tthe next start\n"));
  EXPECT_THAT(ReadMemoryLog("round"), Not(HasSubstr("goes round")));
}

TEST_F(Log, GoesToTheCurrentFolderWhenItsOwnTakesNoFile) {
  // A plain file stands where the folder should be, so no log file can be made below it.
  std::ofstream(folder_ / "file") << "no folder";
  fs::create_directory(folder_ / "current");
  // The current folder lies inside the test's folder, so the log that lands there is removed with
  // it.
  fs::current_path(folder_ / "current");
  logger::Instance().Init({.name = "lost", .folder = (folder_ / "file").string()});
  logger::Instance().Stop();
  EXPECT_THAT(logger::Instance().LogFilePath(), StartsWith("./orva.lost."));
  EXPECT_THAT(ReadLogFile(), HasSubstr("\nlog shutdown at: "));
  // `LogFilePath` is relative here, so the folder is changed only after reading, and before the
  // destructor removes it.
  fs::current_path("/");
}

TEST_F(Log, GoesOnWhenAFullDiskHasRoomAgain) {
  // Runs in a child process, because the limit on file sizes holds for the whole process.
  const auto fill_disk = [&](const auto&) {
    TextFileSink sink(folder_.string(), "orva.full.log", true, kDefaultLogServiceKeys);
    sink.Write("\nbefore");
    // Ten more bytes are less than the next piece needs. Its rest waits in the sink, and while it
    // does, the lines of the next two calls are only counted: 2 + 1 = 3.
    platform::LimitFileSizes(fs::file_size(sink.path()) + 10);
    sink.Write("\nat its end");
    sink.Write("\nmissing\nmissing");
    sink.Write("\nmissing");
    platform::LimitFileSizes(RLIM_INFINITY);
    // This call first writes the waiting rest, then the line with the count, and only then its own
    // text.
    sink.Write("\nbehind");
    sink.Close();
    return 0;
  };
  EXPECT_EQ(platform::ChildProcess(fill_disk).Wait(), 0);
  EXPECT_THAT(ReadLog(folder_ / "orva.full.log"),
              ContainsRegex("\nbefore\nat its end\nlog continued at: [-_.0-9]+, lines missing: 3\n"
                            "behind\nlog shutdown at: "));
}

TEST_F(Log, IsForItsOwnerOnly) {
  Start("owned", kError);
  logger::Instance().Stop();
  const fs::path log = logger::Instance().LogFilePath();
  // Nobody but the owner may read the log files or enter the folder of the memory logs.
  EXPECT_EQ(fs::status(log).permissions(), fs::perms::owner_read | fs::perms::owner_write);
  EXPECT_EQ(fs::status(folder_ / "memlog").permissions(), fs::perms::owner_all);
}

TEST_F(Log, IsPlainTextBetweenItsBlocksWhenNotEnciphered) {
  Start("plain", kError, {.encrypt = false});
  ORVA_LOG(kError, "readable");
  logger::Instance().Stop();

  const std::string file = ReadFile(logger::Instance().LogFilePath());
  // The mark 0x9686 with its low byte first, then 0 for no enciphering and 0 for no compression.
  // The length is given because the literal holds zeros.
  EXPECT_THAT(file, StartsWith(std::string_view("\x86\x96\0\0", 4)));
  // The header block is 150 bytes long and closes with a mark at 148, so the text starts at 150,
  // with the byte order mark of UTF-8.
  EXPECT_THAT(file.substr(148), StartsWith("\xA6\xB6\xEF\xBB\xBFlog created at: "));
  EXPECT_THAT(file, HasSubstr("\treadable\nlog shutdown at: "));
  // The end block repeats the time from bytes 4 to 7 of the header behind its own mark. Four zero
  // bytes and the closing mark follow.
  EXPECT_THAT(file.substr(file.size() - 12), StartsWith("\x88\x98" + file.substr(4, 4)));
  EXPECT_THAT(file, EndsWith(std::string_view("\0\0\0\0\xA8\xB8", 6)));
  EXPECT_THAT(ReadLogFile(), HasSubstr("\treadable\n"));
}

TEST(LogFile, IsNamedAfterProcessAndTime) {
  EXPECT_EQ(LogFileName("game", false), "orva.game.log");
  EXPECT_EQ(LogFileName("", false), "orva.log");
  EXPECT_THAT(LogFileName("game", true),
              testing::MatchesRegex("orva\\.game\\.[0-9]{8}-[0-9]{6}-[0-9]{6}\\.log"));
  // Backslashes become "/", then the slash and blank at the end go, and one "/" is put back. An
  // empty folder gets none, or the path would start at the root.
  EXPECT_EQ(JoinLogPath("E:\\logs\\ ", "orva.game.log"), "E:/logs/orva.game.log");
  EXPECT_EQ(JoinLogPath("", "orva.game.log"), "orva.game.log");
}

TEST_F(Log, IsThereForEachOfTwoThatStartAtTheSameMoment) {
  // The logger's file names hold microseconds and would hardly ever meet, so both sinks are given
  // the same name directly.
  TextFileSink first(folder_.string(), "orva.twin.log", true, kDefaultLogServiceKeys);
  TextFileSink second(folder_.string(), "orva.twin.log", true, kDefaultLogServiceKeys);
  first.Write("\nof the first");
  second.Write("\nof the second");
  first.Close();  // the last bytes wait for a whole block
  second.Close();
  EXPECT_THAT(ReadLog(first.path()), HasSubstr("of the first"));
  EXPECT_THAT(ReadLog(second.path()), HasSubstr("of the second"));
  // The second sink has to try a name with the process number in the same folder before it turns
  // to the current one.
  EXPECT_THAT(second.path(), StartsWith(folder_.string()));
}

TEST_F(Log, GoesOnBehindTenMegabytes) {
  // Random digits out of 64 characters take close to six bits each, so 15,000,000 bytes shrink to
  // roughly 11 million: enough to end one stretch, but not two. The generator has its default
  // seed, so the text is the same in each run.
  std::string text;  // hard to compress
  for (std::mt19937_64 random; text.size() < 15'000'000;) {
    text += '\n';
    for (uint64_t bits = random(); bits != 0; bits >>= 6)
      text += static_cast<char>('0' + bits % 64);
  }
  TextFileSink sink(folder_.string(), "orva.long.log", true, kDefaultLogServiceKeys);
  sink.Write(text);
  sink.Close();

  const std::string file = ReadFile(sink.path());
  const std::string header = file.substr(0, 150);
  // The header block is filled once for each sink, so the second stretch starts with the same 150
  // bytes.
  const size_t second = file.find(header, 150);
  ASSERT_NE(second, std::string::npos);
  EXPECT_GT(second, 10'485'760u);
  // The end block of the first stretch lies right before the second header and equals the one at
  // the end of the file.
  EXPECT_EQ(file.substr(second - 12, 12), file.substr(file.size() - 12));
  // The text must run on across the two stretches with nothing added. A plain comparison keeps a
  // failure from printing megabytes.
  EXPECT_TRUE(ReadLog(sink.path()).find(text + "\nlog shutdown at: ") != std::string::npos);
}

}  // namespace
}  // namespace pelmo
