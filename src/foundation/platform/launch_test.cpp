#include "platform/launch.h"

#include <cerrno>
#include <thread>

#include "platform/error.h"
#include "platform/folder_lock.h"
#include "platform/process_testing.h"

namespace pelmo::platform {
namespace {

using LaunchTest = FolderTest;

TEST_F(LaunchTest, LeavesTheProgramToItself) {
  ASSERT_TRUE(ReplaceFile(Path("launcher.exe"),
                          "#!/bin/sh\n"
                          "echo \"$# $1 $(pwd -P)\" > found\n"
                          "ls -l /proc/$$/fd >> found\n"
                          "mv found notes\n"));
  std::filesystem::permissions(Path("launcher.exe"), std::filesystem::perms::owner_all);
  const int ours = open(Path("ours").c_str(), O_CREAT | O_WRONLY, 0600);  // without O_CLOEXEC

  ASSERT_TRUE(LaunchProgram(PortablePath(Path("Launcher.exe")), "GAME=7 or 8", folder_));
  EXPECT_EQ(waitpid(-1, nullptr, WNOHANG), -1) << "there is a child to take leave of";
  EXPECT_EQ(errno, ECHILD);
  while (!FileExists(Path("notes"))) std::this_thread::sleep_for(std::chrono::milliseconds(1));
  const std::string notes = *ReadWholeFile(Path("notes"));
  EXPECT_EQ(notes.substr(0, notes.find('\n')), "1 GAME=7 or 8 " + folder_);
  EXPECT_NE(notes.find("0 -> /dev/null"), notes.npos) << notes;
  EXPECT_EQ(notes.find("ours"), notes.npos) << notes;
  close(ours);
}

TEST_F(LaunchTest, WaitsForTheEndOrForTheStop) {
  ASSERT_TRUE(ReplaceFile(Path("uninstall"),
                          "#!/bin/sh\n"
                          "cd \"${0%/*}\"\n"
                          "echo > begun\n"
                          "while [ ! -e go ]; do sleep 0.01; done\n"
                          "echo > done\n"
                          "exit 3\n"));
  std::filesystem::permissions(Path("uninstall"), std::filesystem::perms::owner_all);
  const auto wait_for = [this](const char* file) {
    while (!FileExists(Path(file))) std::this_thread::sleep_for(std::chrono::milliseconds(1));
  };
  std::stop_source stop;
  std::thread other([&] {
    wait_for("begun");
    stop.request_stop();
  });
  EXPECT_FALSE(RunProgram(Path("uninstall"), folder_, stop.get_token()));
  EXPECT_EQ(LastError(), kOperationAborted);
  other.join();
  EXPECT_EQ(FolderLock::Take(folder_), nullptr) << "is the program's";
  ASSERT_TRUE(ReplaceFile(Path("go"), ""));
  wait_for("done");  // the program goes on after the wait for it was stopped

  DeleteFile(Path("done"));
  EXPECT_TRUE(RunProgram(Path("uninstall"), folder_, {}));
  EXPECT_TRUE(FileExists(Path("done")));
  EXPECT_FALSE(RunProgram(Path("missing"), folder_, {}));
}

TEST_F(LaunchTest, SaysWhenNothingStarts) {
  ASSERT_TRUE(ReplaceFile(Path("text"), "no program"));
  const struct {
    std::string program, folder;
    uint32_t error;
  } cases[] = {{Path("missing"), folder_, kFileNotFound},
               {Path("text"), folder_, kAccessDenied},
               {"/bin/true", Path("missing"), kFileNotFound}};
  for (const auto& [program, folder, error] : cases) {
    EXPECT_FALSE(LaunchProgram(program, "", folder)) << program;
    EXPECT_EQ(LastError(), error) << program;
  }
}

}  // namespace
}  // namespace pelmo::platform
