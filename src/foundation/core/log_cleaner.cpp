#if defined(__GNUC__) && !defined(__clang__)
#pragma GCC diagnostic ignored "-Wmaybe-uninitialized"  // in <regex>, under a sanitizer
#endif

#include "core/log_cleaner.h"

#include <map>
#include <optional>
#include <regex>
#include <string>
#include <vector>

#include "base/common.h"
#include "base/log.h"
#include "base/path.h"
#include "core/settings.h"
#include "platform/clock.h"
#include "platform/error.h"
#include "platform/file.h"

namespace pelmo {
namespace {

constexpr int64_t kMaxAgeHours = 120;
constexpr uint64_t kMaxTotalSize = 52'428'800;

std::string_view FileName(std::string_view path) {
  return path.substr(path.find_last_of("\\/") + 1);
}

bool MayBeLog(std::string_view name) { return name.find("orva.") != name.npos; }

/// Whether the name is "orva.PROGRAM.20200608-140327-123456.log", which may have the number of a
/// process before its end.
bool HasNameOfLog(const std::string& name) {
  static const std::regex& form = *new std::regex(R"(orva\.(.+\.)?\d{8}-\d{6}-\d{6}(\.\d+)?\.log)");
  return std::regex_match(name, form);
}

int64_t AgeInHours(const platform::FileInfo& file) {
  return (platform::UnixSeconds() - Common::FileTimeToUnixTime(file.write_time)) / 3600;
}

}  // namespace

void ClearLogFile(std::string_view log_folder, std::string_view current_log, bool is_shared) {
  const std::optional<std::vector<platform::FileInfo>> files = platform::ListFolder(log_folder);
  if (!files) {
    ORVA_LOG(kError, "[OrvaPlatformAPIImpl]ClearLogFile, exception = [cannot list {}, error {}]",
             log_folder, platform::LastError());
    return;
  }

  struct Log {
    std::string path;
    uint64_t size;
  };
  std::map<int64_t, Log> logs;  // the oldest first
  uint64_t total = 0;
  for (const platform::FileInfo& file : *files) {
    if (file.is_folder() || !(is_shared ? HasNameOfLog(file.name) : MayBeLog(file.name))) continue;
    if (file.name == FileName(current_log)) continue;

    const std::string path = JoinPath(log_folder, file.name);
    if (AgeInHours(file) < kMaxAgeHours) {
      logs.try_emplace(file.write_time, path, file.size);
      total += file.size;
    } else if (!platform::DeleteFile(path)) {
      ORVA_LOG(kError, "[OrvaPlatformAPIImpl]ClearLogFile, delete log file[{}] failed:[{}]", path,
               platform::LastError());
    }
  }

  for (const auto& [time, log] : logs) {
    if (total <= kMaxTotalSize) break;
    platform::DeleteFile(log.path);
    total -= log.size;
  }
}

void LoadLogLevel() { logger::Instance().SetFileLevel(SettingInt(Setting::kLogLevel)); }

}  // namespace pelmo
