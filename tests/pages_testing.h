// For tests of windows and pages: finds and kills the programs that show them, and saves pictures
// for people to look at.
#pragma once

#include <signal.h>
#include <unistd.h>

#include <cstdint>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

#include "platform/shell_testing.h"

struct RunningProgram {
  int id = 0, parent = 0;
  std::string name;  // its first 15 letters
};

inline RunningProgram ReadProgram(const std::string& id) {
  std::ifstream file("/proc/" + id + "/stat");
  std::string text;
  std::getline(file, text, '\0');  // nothing when it has just ended
  const size_t begin = text.find('('), end = text.rfind(')');
  if (end == std::string::npos) return {};
  return {std::stoi(id), std::stoi(text.substr(end + 4)), text.substr(begin + 1, end - begin - 1)};
}

/// The programs of that name which `starter` has started, itself or through another program.
inline std::vector<int> OwnPrograms(const std::string& name, int starter = getpid()) {
  std::vector<int> found;
  for (const auto& entry : std::filesystem::directory_iterator("/proc")) {
    const std::string id = entry.path().filename();
    if (id.find_first_not_of("0123456789") != std::string::npos) continue;
    const RunningProgram program = ReadProgram(id);
    if (program.name != name) continue;
    RunningProgram above = program;
    while (above.id > 1 && above.parent != starter) {
      above = ReadProgram(std::to_string(above.parent));
    }
    if (above.parent == starter) found.push_back(program.id);
  }
  return found;
}

/// False when there are none.
inline bool KillOwnPrograms(const std::string& name) {
  const std::vector<int> programs = OwnPrograms(name);
  for (int program : programs) kill(program, SIGKILL);
  return !programs.empty();
}

/// Saves a picture as FOLDER/NAME.png. True also when `folder` is empty and nothing is saved.
inline bool KeepPicture(const std::string& folder, const std::string& name,
                        const std::vector<uint32_t>& pixels, int width) {
  if (folder.empty()) return true;
  const std::string path = folder + "/" + name;
  std::ofstream(path + ".bgra", std::ios::binary)
      .write(reinterpret_cast<const char*>(pixels.data()),
             static_cast<std::streamsize>(pixels.size() * sizeof pixels[0]));
  const std::string size =
      std::to_string(width) + "x" + std::to_string(pixels.size() / static_cast<size_t>(width));
  const std::string pixels_file = pelmo::platform::Quoted(path + ".bgra");
  return std::system(("convert -size " + size + " -depth 8 " + pixels_file + " -alpha off " +
                      pelmo::platform::Quoted(path + ".png") + " && rm " + pixels_file)
                         .c_str()) == 0;
}
