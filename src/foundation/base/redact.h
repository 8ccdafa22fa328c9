// Hides secrets in texts that are about to be logged. Text beyond the longest log line is cut off
// unread.
#pragma once

#include <string>
#include <string_view>

namespace pelmo {

/// Puts "***" in place of tickets, keys, tokens, cookies, passwords and signatures wherever they
/// stand beside their name: in addresses, header lines, JSON and the text form of messages. All
/// else stays readable.
std::string Redact(std::string_view text);

/// The same for a value whose name is known.
std::string RedactValue(std::string_view name, std::string_view value);

}  // namespace pelmo
