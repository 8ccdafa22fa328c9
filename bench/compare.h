// A benchmark is a table: the library beside its yardstick, the best of several runs of each, taken
// in turns in one process. The last column tells how many times as fast the library is.
#pragma once

#include <fmt/core.h>

#include <algorithm>
#include <chrono>
#include <string>

enum class Unit { kNanosecondsEach, kMilliseconds, kMegabytesPerSecond, kPerSecond };

inline void PrintHead(const char* title, const char* yardstick) {
  fmt::print("\n{:<44}{:>16}{:>16}{:>8}\n", title, "library", yardstick, "ratio");
}

template <typename Work>
double SecondsOf(Work& work) {
  const auto start = std::chrono::steady_clock::now();
  work();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

/// `count` is the number of pieces or bytes that one run handles.
inline std::string InUnit(Unit unit, double count, double seconds) {
  switch (unit) {
    case Unit::kNanosecondsEach:
      return fmt::format("{:.1f} ns", seconds * 1e9 / count);
    case Unit::kMilliseconds:
      return fmt::format("{:.2f} ms", seconds * 1e3);
    case Unit::kMegabytesPerSecond:
      return fmt::format("{:.0f} MB/s", count / 1e6 / seconds);
    case Unit::kPerSecond:
      return fmt::format("{:.0f}/s", count / seconds);
  }
  return {};
}

/// Prints a row for runs that a benchmark has measured itself.
inline void PrintResult(const char* name, Unit unit, double count, double ours, double theirs) {
  fmt::print("{:<44}{:>16}{:>16}{:>8.2f}\n", name, InUnit(unit, count, ours),
             InUnit(unit, count, theirs), theirs / ours);
}

template <typename Library, typename Yardstick>
void Compare(const char* name, Unit unit, double count, Library library, Yardstick yardstick,
             int runs = 7) {
  double ours = 1e9;
  double theirs = 1e9;
  for (int run = 0; run < runs; ++run) {
    ours = std::min(ours, SecondsOf(library));
    theirs = std::min(theirs, SecondsOf(yardstick));
  }
  PrintResult(name, unit, count, ours, theirs);
}
