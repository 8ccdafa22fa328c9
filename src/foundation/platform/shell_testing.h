// For tests that start programs through the shell.
#pragma once

#include <string>

namespace pelmo::platform {

/// A text as one word of a shell's command, also when it has blanks or quotes. All paths need this:
/// the project may lie in "/home/me/my games".
inline std::string Quoted(const std::string& text) {
  std::string word = "'";
  for (const char letter : text) {
    if (letter == '\'') word += "'\\'";  // a quote stands between two quoted parts
    word += letter;
  }
  return word + "'";
}

}  // namespace pelmo::platform
