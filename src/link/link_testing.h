// Other programs for tests of the link, and the host's pump. Run these tests with ctest, which
// gives each of them its own process: the link has one life in it.
#pragma once

#include <cstdio>
#include <cstdlib>
#include <functional>
#include <string>
#include <thread>

#include "base/common.h"
#include "platform/clock.h"
#include "platform/process.h"
#include "platform/window.h"
#include "tasks/task.h"

namespace pelmo {

/// Names that other processes see are this test's own.
inline const int own_scope =
    setenv("ORVA_SCOPE", ("orva-test-" + std::to_string(platform::CurrentProcessId())).c_str(), 1);

/// Pumps until `done`, for ten seconds at most.
inline bool PumpUntil(const std::function<bool()>& done) {
  const uint64_t end = platform::TickCount() + 10'000;
  while (!done()) {
    if (platform::TickCount() > end) return false;
    platform::DispatchWindowMessages();
    Async_task_mgr::Instance().RunMainThreadTasks();
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  return true;
}

/// Another process: a Python program of the sandbox, or a short one given as text. It takes lines,
/// and what it says can be waited for. It ends with its input.
class Program {
 public:
  explicit Program(const std::string& arguments, const std::string& program = "/usr/bin/python3")
      : output_("/tmp/orva_program_" + std::to_string(platform::CurrentProcessId()) + "_" +
                std::to_string(++count_)) {
    input_ = popen(("exec " + program + " " + arguments + " > " + output_).c_str(), "w");
  }
  ~Program() {
    Stop();
    platform::DeleteFile(output_);
  }
  Program(const Program&) = delete;
  Program& operator=(const Program&) = delete;

  void Say(const std::string& line) {
    std::fputs((line + "\n").c_str(), input_);
    std::fflush(input_);
  }
  /// All that it has said.
  std::string Words() const { return Common::ReadFileToString(output_); }
  bool Heard(const std::string& text) const { return Words().find(text) != std::string::npos; }
  void Stop() {
    if (input_ != nullptr) pclose(std::exchange(input_, nullptr));
  }

 private:
  static inline int count_ = 0;
  const std::string output_;
  FILE* input_;
};

}  // namespace pelmo
