// The input method as this process sees it: all that the components here know of the system.
//
// A program of its own stands between the window and the input method (engines/input). Lives on the
// host's thread.
#pragma once

#include <json/value.h>

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "platform/partner_program.h"

namespace pelmo {

/// An input method, or a plain keyboard layout.
struct InputEngine {
  std::string name, title;
};
inline bool IsIme(std::string_view engine) { return !engine.starts_with("xkb:"); }

struct InputCandidates {
  std::vector<std::string> texts;
  size_t cursor = 0, page_size = 0;
};

struct InputState {
  std::string composition;
  InputCandidates candidates;
  std::string result;  // written since it was last taken
  std::vector<InputEngine> engines;
  std::string engine;  // the chosen one's name
};

/// What is new in a frame.
struct InputChanges {
  bool composition = false, candidates = false, engine = false, window_gone = false;
};

class InputMethod {
 public:
  static InputMethod& Instance();

  /// Takes what has come.
  InputChanges Update();
  const InputState& state() const { return state_; }
  std::string TakeResult();
  /// Of the composition nothing is left.
  void DropComposition();

  /// The list of engines comes a moment later.
  bool Start();
  /// Takes the keys of one more window, until `Release`. Where the program can't run, the game gets
  /// them all, as without an input method.
  void Capture(uint64_t window);
  void Release();
  bool is_capturing() const { return !windows_.empty(); }
  /// Whether one of the windows still exists; forgets the others.
  bool HasOpenWindow();
  bool Select(const std::string& engine);
  void Stop();

  /// Takes an event of the program (engines/input/README.md).
  void Hear(const Json::Value& event);

 private:
  bool Send(const char* command, Json::Value values);
  void Lose();

  std::unique_ptr<platform::PartnerProgram> program_;
  uint64_t next_start_ = 0;        // tick
  uint64_t pause_ = 0;             // ms until the program may start once more
  std::vector<uint64_t> windows_;  // whose keys are taken
  InputState state_;
  InputChanges changes_;
};

}  // namespace pelmo
