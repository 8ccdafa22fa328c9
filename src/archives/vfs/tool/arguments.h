// What the command is asked to do.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "package/filter.h"

namespace pelmo::vfs {

extern const std::string_view kUsage;

struct Arguments {
  std::string command;
  std::vector<std::string> paths;  // as many as the command takes
  uint8_t filter = kZlibFilter;
  std::string key;
  bool wide_names = false;
  bool help = false;
};

struct WrongUsage {
  std::string reason;
};

/// Throws `WrongUsage`.
Arguments ParseArguments(const std::vector<std::string>& words);

}  // namespace pelmo::vfs
