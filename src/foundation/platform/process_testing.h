// For tests: a second process, and a folder that goes with the test.
#pragma once

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <functional>
#include <string>
#include <utility>

namespace pelmo::platform {

class ChildProcess {
 public:
  /// `work` calls its argument when the parent may go on.
  explicit ChildProcess(const std::function<int(const std::function<void()>&)>& work) {
    if (pipe2(ready_, O_CLOEXEC) != 0) std::abort();
    id_ = fork();
    if (id_ == 0) {
      _exit(work([this] { [[maybe_unused]] ssize_t count = write(ready_[1], "", 1); }));
    }
    close(ready_[1]);
  }
  ~ChildProcess() {
    if (id_ > 0) Kill();
    close(ready_[0]);
  }
  ChildProcess(const ChildProcess&) = delete;
  ChildProcess& operator=(const ChildProcess&) = delete;

  /// False when the child ended before it was ready.
  bool WaitUntilReady() {
    char byte;
    return read(ready_[0], &byte, 1) == 1;
  }
  /// What `work` returned; -1 when it crashed.
  int Wait() {
    int status = 0;
    waitpid(std::exchange(id_, 0), &status, 0);
    return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
  }
  void Kill() {
    kill(id_, SIGKILL);
    Wait();
  }

 private:
  int ready_[2];
  pid_t id_;
};

/// Imitates a full disk: from now on this process can't make a file larger than `size`.
inline void LimitFileSizes(size_t size) {
  signal(SIGXFSZ, SIG_IGN);
  rlimit limit;
  getrlimit(RLIMIT_FSIZE, &limit);
  limit.rlim_cur = size;
  setrlimit(RLIMIT_FSIZE, &limit);
}

/// A new, empty folder, which is removed with this object.
class TestFolder {
 public:
  TestFolder() { EXPECT_NE(mkdtemp(path_.data()), nullptr) << path_; }
  ~TestFolder() { std::filesystem::remove_all(path_); }
  TestFolder(const TestFolder&) = delete;
  TestFolder& operator=(const TestFolder&) = delete;

  const std::string& path() const { return path_; }
  std::string operator/(const std::string& name) const { return path_ + "/" + name; }

 private:
  std::string path_ = testing::TempDir() + "orva_XXXXXX";
};

class FolderTest : public testing::Test {
 protected:
  std::string Path(const std::string& name) const { return own_ / name; }

 private:
  const TestFolder own_;

 protected:
  const std::string& folder_ = own_.path();
};

}  // namespace pelmo::platform
