// What stands in front of and behind the message of a line.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "bus/log.h"

namespace pelmo::bus {

/// A record on its way to the devices.
struct KLGLineEvent {
  int priority = KLG_PRIORITY_NOTSET;
  KLGLocation location = {};  // may be nowhere
  bool is_binary = false;
  uint32_t id = 0;
  uint32_t cls = 0;
  uint32_t type = 0;
  uint32_t body_version = 0;
  int64_t seconds = 0;  // since 1970
  uint32_t microseconds = 0;
};

/// "FATAL" to "NOTSET", else "UNKNOWN".
const char* klg_priority_name(int priority);

/// Expands a format, in which stand for
///
///   %d %u     date with time, microseconds      %f %l %F  file, line, function
///   %p %c     priority, category                %U %C     the record's id and class
///   %h %M %P  host, module, process             %n %m     a new line, the message
///
/// Other characters behind a "%" are dropped with it. Each text has 2,047 bytes at most; a piece
/// that does not fit is left out whole.
void ExpandLayout(std::string_view format, std::string_view category, const KLGLineEvent& event,
                  std::string* before, std::string* after);

/// The 40 bytes in front of a binary message.
std::string BinaryHead(const KLGLineEvent& event, size_t message_size, uint32_t sequence);

}  // namespace pelmo::bus
