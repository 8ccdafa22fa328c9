// For tests with processes of their own: the platform's program, which does what its input says.
#pragma once

#include <atomic>
#include <chrono>
#include <deque>
#include <functional>
#include <iostream>
#include <string>
#include <thread>
#include <vector>

#include "base/guarded.h"
#include "orva/platform.h"

namespace pelmo {

inline bool StartLibrary(OrvaGameID game_id) {
  OrvaArray<OrvaBaseString> arguments;
  arguments.PushBack("--orva_dev_mode");
  return OrvaInitialize(game_id, arguments);
}

/// One frame after the other, until the input ends. Each of its lines goes to `obey`, again in the
/// next frame as long as that answers false.
inline int RunUntilInputEnds(const std::function<bool(const std::string& line)>& obey) {
  Guarded<std::vector<std::string>> lines;
  std::atomic<bool> ends = false;
  std::thread input([&] {
    for (std::string line; std::getline(std::cin, line);) {
      lines.With([&](auto& waiting) { waiting.push_back(line); });
    }
    ends = true;
  });
  std::deque<std::string> waiting;
  while (!ends) {
    for (std::string& line : lines.Exchange({})) waiting.push_back(std::move(line));
    while (!waiting.empty() && obey(waiting.front())) waiting.pop_front();
    OrvaFireEvents();
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  input.join();
  OrvaFinalize();
  return 0;
}

}  // namespace pelmo
