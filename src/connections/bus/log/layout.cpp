/*
 * Makes the text that surrounds a message. ExpandLayout walks once through the format and fills
 * the part before the message, then, from "%m" on, the part behind it; Convert supplies the piece
 * for a single conversion. Binary messages get a fixed head of numbers from BinaryHead instead.
 */
#include "bus/log/layout.h"

#include <array>

#include "platform/clock.h"
#include "platform/process.h"

namespace pelmo::bus {
namespace {

constexpr size_t kRoom = 2'047;

std::string DateText(int64_t seconds) {
  const platform::CalendarTime time = platform::LocalTime(seconds);
  return fmt::format("{:04}{:02}{:02} {:02}:{:02}:{:02}", time.year, time.month, time.day,
                     time.hour, time.minute, time.second);
}

std::string Convert(char conversion, std::string_view category, const KLGLineEvent& event) {
  const auto text_or_nil = [](const char* text) { return text == nullptr ? "(nil)" : text; };
  switch (conversion) {
    case 'c':
      return std::string(category);
    case 'd':
      return DateText(event.seconds);
    case 'u':
      return fmt::format("{:06}", event.microseconds);
    case 'p':
      // Padded to 8 characters so that columns line up; longer names would not be cut.
      return fmt::format("{:<8}", klg_priority_name(event.priority));
    case 'f':
      return text_or_nil(event.location.file);
    case 'F':
      return text_or_nil(event.location.function);
    case 'l':
      return std::to_string(event.location.line);
    case 'h':
      return "0.0.0.0";
    case 'M':
      return "unknown";
    case 'P':
      return std::to_string(platform::CurrentProcessId());
    case 'U':
      return std::to_string(event.id);
    case 'C':
      return std::to_string(event.cls);
    case 'n':
      return "\n";
    // Also reached by "%%", which therefore yields nothing and not a percent sign.
    default:
      return {};
  }
}

}  // namespace

const char* klg_priority_name(int priority) {
  constexpr std::array kNames = {"FATAL",  "ALERT", "CRIT",  "ERROR", "WARN",
                                 "NOTICE", "INFO",  "DEBUG", "TRACE", "NOTSET"};
  // Division rounds towards zero: 850 gives 8, TRACE; -1 gives 0, FATAL; -150 gives -1, UNKNOWN.
  const int index = priority / 100;
  return index >= 0 && index < static_cast<int>(kNames.size()) ? kNames[index] : "UNKNOWN";
}

void ExpandLayout(std::string_view format, std::string_view category, const KLGLineEvent& event,
                  std::string* before, std::string* after) {
  before->clear();
  after->clear();
  std::string* text = before;
  for (size_t i = 0; i < format.size(); ++i) {
    if (format[i] != '%') {
      if (text->size() < kRoom) *text += format[i];
    } else if (++i < format.size() && format[i] == 'm') {
      text = after;
    } else if (i < format.size()) {
      const std::string piece = Convert(format[i], category, event);
      // The text never grows beyond kRoom, so the subtraction cannot wrap. After 2,040 characters
      // a priority of 8 does not fit, but a later piece of one digit does.
      if (piece.size() <= kRoom - text->size()) *text += piece;
    }
  }
}

std::string BinaryHead(const KLGLineEvent& event, size_t message_size, uint32_t sequence) {
  // Four bytes, then nine numbers of four bytes: 40 in all.
  std::string head{1, 55, 0, 40};
  for (const uint32_t number :
       {static_cast<uint32_t>(message_size), static_cast<uint32_t>(event.seconds),
        event.microseconds, sequence, event.id, event.cls, event.type, event.body_version, 0u}) {
    // Highest byte first, whatever the machine's order: 258 becomes 0, 0, 1, 2.
    for (int shift = 24; shift >= 0; shift -= 8) head += static_cast<char>(number >> shift);
  }
  return head;
}

}  // namespace pelmo::bus
