// A chat line through the word filter, against a search for each word in the line as it stands.
// Then what a frame costs while the platform utilities have nothing to do, against an unused lock.
#include <cstring>
#include <mutex>
#include <random>
#include <string>
#include <vector>

#include "codec/encoding.h"
#include "compare.h"
#include "utils/platform_utils.h"
#include "words/uic_checker.h"

int main() {
  constexpr int kWords = 10'000, kLines = 200;
  std::mt19937 random(7);
  const auto text = [&](size_t length) {
    std::u16string units;
    while (units.size() < length) units += static_cast<char16_t>(0x4E00 + random() % 0x5000);
    return pelmo::WideToUtf8(units);
  };
  std::vector<std::string> words;
  for (int i = 0; i < kWords; ++i) words.push_back(text(2 + random() % 7));
  pelmo::UicChecker checker;
  checker.LoadDatabase(pelmo::UicChecker::kUtf8, pelmo::MakeWordDatabase(words));

  PrintHead("a line against 10,000 words", "strstr");
  for (const size_t length : {100, 4'000}) {
    const std::string line = text(length);
    size_t found = 0;
    Compare(
        fmt::format("{} characters", length).c_str(), Unit::kNanosecondsEach, kLines,
        [&] {
          for (int i = 0; i < kLines; ++i) {
            std::string checked = line;
            uint32_t type = 0;
            checker.uic_check(&checked, &type, true);
            found += type;
          }
        },
        [&] {
          for (int i = 0; i < kLines; ++i) {
            for (const std::string& word : words) {
              found += std::strstr(line.c_str(), word.c_str()) != nullptr;
            }
          }
        });
    if (found == 1) fmt::print("found\n");  // or nobody needs the work
  }

  constexpr int kFrames = 1'000'000;
  auto utils = std::make_shared<pelmo::OrvaPlatformUtilsImpl>();
  std::mutex lock;
  PrintHead("a frame with nothing to do", "bare lock");
  Compare(
      "hook", Unit::kNanosecondsEach, kFrames,
      [&] {
        for (int i = 0; i < kFrames; ++i) utils->Update(static_cast<uint64_t>(i));
      },
      [&] {
        for (int i = 0; i < kFrames; ++i) std::lock_guard guard(lock);
      });
}
