// The library's log.
//
//   ORVA_LOG(kTrace, "[CallbackMgr]AddCallback, event_id = [{}]", event_id);
//
// Any thread may log at any time; before `logger::Init`, after `logger::Stop` and in a forked copy
// of the process the line is dropped. Nothing of a call is computed while its level is off, and no
// exception leaves it. Narrow texts are UTF-8, wide ones are converted, a null text prints as
// "(null)". Foreign texts that may hold tickets, keys or cookies go through `Redact`
// (base/redact.h) first.
#pragma once

#include <fmt/core.h>

#include <atomic>
#include <climits>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

#include "base/log_keys.h"
#include "platform/text.h"

namespace pelmo {

enum LogLevel { kDebug, kTrace, kInfo, kNotice, kWarning, kError, kFatal };

struct LogSettings {
  std::string name = {};     // of the process; part of the files' names
  std::string folder = {};   // empty: "log" beside this library
  bool time_in_name = true;  // a log file for each start
  bool synchronous = false;  // lines are in the log file when the call returns
  bool encrypt = true;
  LogServiceKeys service_keys = kDefaultLogServiceKeys;
};

inline constexpr size_t kMaxLogMessage = 20'480;

/// The part of a text that the log keeps: at most `kMaxLogMessage` bytes, without half a character.
constexpr std::string_view CutLogMessage(std::string_view text) {
  if (text.size() <= kMaxLogMessage) return text;
  size_t size = kMaxLogMessage;
  while (size > 0 && (text[size] & 0xC0) == 0x80) --size;
  return text.substr(0, size);
}

/// Turns an argument of a log call into what fmt gets for it. Long texts are cut before they are
/// copied.
template <typename T>
decltype(auto) LogArgument(T&& value) {
  using Value = std::decay_t<T>;
  if constexpr (std::is_same_v<Value, char*> || std::is_same_v<Value, const char*>) {
    const char* text = value;
    return CutLogMessage(text ? text : "(null)");
  } else if constexpr (std::is_same_v<Value, char16_t*> || std::is_same_v<Value, const char16_t*>) {
    const char16_t* text = value;
    return text ? platform::WideToUtf8(text) : std::string("(null)");
  } else if constexpr (std::is_convertible_v<const Value&, std::string_view>) {
    return CutLogMessage(value);
  } else if constexpr (std::is_convertible_v<const Value&, std::u16string_view>) {
    return platform::WideToUtf8(std::u16string_view(value).substr(0, kMaxLogMessage));
  } else {
    return std::forward<T>(value);
  }
}

class logger {
 public:
  static logger& Instance();

  static bool IsLevelEnabled(int level) {
    return level >= lowest_level_.load(std::memory_order_relaxed);
  }

  /// What `ORVA_LOG` calls once its level is known to be on. `place` is "FILE(LINE)".
  template <typename... Args>
  static void Write(int level, std::string_view place,
                    fmt::format_string<decltype(LogArgument(std::declval<Args>()))...> format,
                    Args&&... args) {
    Emit(level, place, format, fmt::make_format_args(LogArgument(std::forward<Args>(args))...));
  }

  /// Opens the log file and the memory log. Where one of them cannot be had, logging goes on
  /// without it.
  bool Init(const LogSettings& settings);
  /// Lines that wait are still written, for two seconds at most.
  void Stop();

  /// Lines of this level and above go to the log file; 0 copies all messages to the debug output.
  /// The memory log takes everything from `kTrace` on.
  void SetFileLevel(int level);

  // The places of the current log, or of the last one after `Stop`. The file lies outside the
  // folder when the folder can't be written to.
  std::string LogFolder() const;
  std::string LogFilePath() const;

 private:
  struct Outputs;

  logger() = default;
  void Abandon();
  void UpdateLowestLevel();
  static void Emit(int level, std::string_view place, fmt::string_view format,
                   fmt::format_args args);

  static inline std::atomic<int> lowest_level_{INT_MAX};

  mutable std::mutex lock_;  // held to start, to stop and to set up
  std::atomic<int> file_level_{kNotice};
  std::atomic<Outputs*> outputs_{nullptr};
  std::vector<std::unique_ptr<Outputs>> all_outputs_;
  std::string folder_;
  std::string file_path_;
};

}  // namespace pelmo

#define ORVA_LOG_TEXT(x) #x
#define ORVA_LOG_NUMBER(x) ORVA_LOG_TEXT(x)

#define ORVA_LOG(level, ...)                                                           \
  do {                                                                                 \
    if (::pelmo::logger::IsLevelEnabled(level)) {                                      \
      try {                                                                            \
        ::pelmo::logger::Write(level, __FILE_NAME__ "(" ORVA_LOG_NUMBER(__LINE__) ")", \
                               __VA_ARGS__);                                           \
      } catch (...) {                                                                  \
      }                                                                                \
    }                                                                                  \
  } while (false)

/// Logs an error, and has the value `result`: return ORVA_FAIL(kErrorInvalidParam, "[X]Y, no
/// name");
#define ORVA_FAIL(result, ...)              \
  ([&] {                                    \
    ORVA_LOG(::pelmo::kError, __VA_ARGS__); \
    return result;                          \
  }())
