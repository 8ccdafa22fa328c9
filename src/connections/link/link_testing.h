// Other programs for tests of the link. Run these tests with ctest, which starts a process for
// each: the link can be used only once in a process.
#pragma once

#include <cstdio>
#include <cstdlib>
#include <string>
#include <utility>

#include "base/common.h"
#include "platform/process.h"
#include "platform/shell_testing.h"
#include "tasks/task_testing.h"

namespace pelmo {

/// Gives the test a scope of its own, so that tests that run at the same time don't find each
/// other's pipes and windows.
inline const int own_scope =
    setenv("ORVA_SCOPE", ("orva-test-" + std::to_string(platform::CurrentProcessId())).c_str(), 1);

/// Another process: a Python program of the sandbox, or a short one given as text. The test can
/// send it lines, and wait for its output. It ends when its input is closed.
class Program {
 public:
  explicit Program(const std::string& arguments, const std::string& program = "/usr/bin/python3")
      : output_("/tmp/orva_program_" + std::to_string(platform::CurrentProcessId()) + "_" +
                std::to_string(++count_)) {
    platform::DeleteFile(output_);  // an earlier process of the same number may have left it
    input_ = popen(
        ("exec " + platform::Quoted(program) + " " + arguments + " > " + output_).c_str(), "w");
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
  std::string Output() const { return Common::ReadFileToString(output_); }
  bool Heard(const std::string& text) const { return Output().find(text) != std::string::npos; }
  void Stop() {
    if (input_ != nullptr) pclose(std::exchange(input_, nullptr));
  }

 private:
  static inline int count_ = 0;
  const std::string output_;
  FILE* input_;
};

}  // namespace pelmo
