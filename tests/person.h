// For tests: plays the person in front of the screen, who clicks and types.
#pragma once

#include <gtest/gtest.h>

#include <atomic>
#include <cstdlib>
#include <string>
#include <thread>

#include "platform/shell_testing.h"

/// Where pictures of the screen are kept; none are, when it is empty.
inline std::string pictures;

/// A command that keeps what is on the screen.
inline std::string Picture(const std::string& name) {
  return pictures.empty() ? ""
                          : "import -window root " +
                                pelmo::platform::Quoted(pictures + "/" + name + ".png") + "; ";
}

/// A command that tries another one again and again, half a minute at least.
inline std::string Until(const std::string& command) {
  return "for i in $(seq 300); do " + command + " && break; sleep 0.1; done; ";
}

/// A command that presses keys as soon as the window `$W` has the keyboard.
inline std::string Keys(const std::string& keys) {
  return Until("[ \"$(xdotool getwindowfocus)\" = \"$W\" ]") + "sleep 0.2; xdotool " + keys;
}

/// Does something once there is a window of that title, `$W` in the command.
class Person {
 public:
  Person(const std::string& title, const std::string& command)
      : thread_([all = Until("W=$(xdotool search --onlyvisible --name '^" + title +
                             "$' 2> /dev/null | tail -1) && [ \"$W\" ]") +
                       "[ \"$W\" ] && sleep 0.2 && { " + command + "; }",
                 this] {
          has_seen_it_ = std::system(all.c_str()) == 0;
          is_done_ = true;
        }) {}
  ~Person() {
    thread_.join();
    EXPECT_TRUE(has_seen_it_);
  }

  bool is_done() const { return is_done_; }

 private:
  std::atomic<bool> has_seen_it_ = false, is_done_ = false;
  std::thread thread_;
};
