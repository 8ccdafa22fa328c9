/*
 * Turns the words of the command line and one environment variable into an `Arguments` value, or
 * throws `WrongUsage` with a reason to show. Options may stand anywhere; the first other word is
 * the command and those after it are its paths. The length of the key and the number of paths are
 * checked after the last word, against the table of commands.
 */
#include "arguments.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstdlib>
#include <iterator>

#include "package/format.h"

namespace pelmo::vfs {
namespace {

constexpr struct {
  std::string_view name, paths;
  size_t least, most;
} kCommands[] = {{"pack", "FOLDER FILE", 2, 2},
                 {"list", "FILE", 1, 1},
                 {"extract", "FILE FOLDER [NAME]", 2, 3},
                 {"convert", "FILE", 1, 1}};

uint8_t FilterByName(std::string_view name) {
  constexpr std::string_view kNames[] = {"none", "zlib", "lzma"};
  const auto found = std::ranges::find(kNames, name);
  if (found == std::end(kNames)) {
    throw WrongUsage{fmt::format("there is no filter \"{}\"", name)};
  }
  // The position is the filter's number, "lzma" giving 2, so the names must stay in the order of
  // the filter ids.
  return static_cast<uint8_t>(found - kNames);
}

void CheckCommand(const Arguments& arguments) {
  if (arguments.command.empty()) throw WrongUsage{"a command is missing"};
  const auto command =
      std::ranges::find(kCommands, arguments.command, [](const auto& known) { return known.name; });
  if (command == std::end(kCommands)) {
    throw WrongUsage{fmt::format("there is no command \"{}\"", arguments.command)};
  }
  const size_t count = arguments.paths.size();
  if (count < command->least || count > command->most) {
    throw WrongUsage{fmt::format("{} takes {}", command->name, command->paths)};
  }
}

}  // namespace

const std::string_view kUsage =
    R"(usage: orva-vfs pack FOLDER FILE [--filter none|zlib|lzma] [--key KEY]
       orva-vfs list FILE [--key KEY]
       orva-vfs extract FILE FOLDER [NAME] [--key KEY]
       orva-vfs convert FILE [--wide-names] [--key KEY]

pack replaces FILE and compresses with zlib unless told otherwise. extract replaces files that exist;
with NAME it takes only this file or folder. convert gives a package of the old format the new one.
A key has up to 32 bytes; in the variable ORVA_VFS_KEY it does not show in the list of processes.
)";

Arguments ParseArguments(const std::vector<std::string>& words) {
  Arguments arguments;
  // Read before the words, so that `--key` overrides it.
  const char* const key = std::getenv("ORVA_VFS_KEY");
  if (key != nullptr) arguments.key = key;

  for (auto word = words.begin(); word != words.end(); ++word) {
    // Moves the loop's own iterator on, so the value is not taken for a word of its own. Whatever
    // follows is the value, even if it starts with two dashes.
    const auto value = [&] {
      if (word + 1 == words.end()) throw WrongUsage{*word + " needs a value"};
      return *++word;
    };
    // Leaves before the checks below: asking for help needs no command.
    if (*word == "--help") {
      arguments.help = true;
      return arguments;
    }
    if (*word == "--key") {
      arguments.key = value();
    } else if (*word == "--filter") {
      arguments.filter = FilterByName(value());
    } else if (*word == "--wide-names") {
      arguments.wide_names = true;
    } else if (word->starts_with("--")) {
      throw WrongUsage{"there is no option " + *word};
    } else if (arguments.command.empty()) {
      arguments.command = *word;
    } else {
      arguments.paths.push_back(*word);
    }
  }
  if (arguments.key.size() > kLargestKey) {
    throw WrongUsage{fmt::format("the key has more than {} bytes", kLargestKey)};
  }
  CheckCommand(arguments);
  return arguments;
}

}  // namespace pelmo::vfs
