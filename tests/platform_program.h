// For tests with several processes: the platform's program, which follows the orders in its input.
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

/// Plays frames until the input ends. Each line of the input is passed to `obey`, in every frame
/// until that answers true.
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
