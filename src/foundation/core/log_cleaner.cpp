#include "core/log_cleaner.h"

#include <algorithm>
#include <map>
#include <optional>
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
bool HasNameOfLog(std::string name) {
  constexpr std::string_view kTime = ".00000000-000000-000000";
  for (char& c : name) c = c >= '0' && c <= '9' ? '0' : c;
  const size_t time = name.rfind(kTime);
  if (!name.starts_with("orva.") || time == name.npos) return false;
  std::string_view end = std::string_view(name).substr(time + kTime.size());
  if (end.starts_with(".0")) end.remove_prefix(std::min(end.find_first_not_of('0', 1), end.size()));
  return end == ".log";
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
