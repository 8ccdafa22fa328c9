#include "base/log.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstring>
#include <mutex>

#include "base/common.h"
#include "base/exit_hook.h"
#include "base/log_time.h"
#include "base/log_writer.h"
#include "base/memory_log.h"
#include "platform/error.h"
#include "platform/process.h"

namespace pelmo {
namespace {

constexpr int kMemoryLevel = kTrace;

/// A short text in a buffer of fixed size. The whole buffer is copied, with the bytes behind the
/// text: a copy of fixed size is cheap.
template <size_t kSize>
struct ShortText {
  char text[kSize] = {};
  size_t size = 0;

  constexpr ShortText() = default;
  constexpr ShortText(std::string_view value) : size(value.copy(text, kSize)) {}

  char* PutTo(char* out) const {
    std::memcpy(out, text, kSize);
    return out + size;
  }
};

using LevelText = ShortText<16>;
constexpr LevelText kLevels[] = {{"DEBUG]["},   {"TRACE]["}, {"INFO]["}, {"NOTICE]["},
                                 {"WARNING]["}, {"ERROR]["}, {"FATAL]["}};

const LevelText& LevelTextOf(int level) {
  return kLevels[level >= kDebug && level <= kFatal ? level : kWarning];
}

/// What a thread's lines begin with, made anew each second:
/// "\n[2020-06-08_14-03-27.000000][1234][". Has no destructor: threads log until their very end.
struct LineStart {
  int64_t second = -1;
  ShortText<48> text;

  void Renew(int64_t now) {
    second = now;
    text = ShortText<48>(
        fmt::format("\n[{}][{}][", FormatLogTime({now, 0}), platform::CurrentThreadId()));
  }
};

constexpr size_t kFraction = 22;  // where the digits of the fraction begin
constexpr size_t kMaxLineStart = sizeof(LineStart::text) + sizeof(LevelText) + 2;

void PutPair(char* out, uint32_t number) {
  out[0] = static_cast<char>('0' + number / 10);
  out[1] = static_cast<char>('0' + number % 10);
}

/// "\n[TIME][THREAD][LEVEL][FILE(LINE)]\t"; gives the place behind it.
char* PutLineStart(char* out, int level, std::string_view place) {
  static thread_local constinit LineStart start;
  const LogTimestamp now = LogTimeNow();
  if (now.seconds != start.second) start.Renew(now.seconds);

  char* at = LevelTextOf(level).PutTo(start.text.PutTo(out));
  const uint32_t micros = static_cast<uint32_t>(now.nanoseconds) / 1000;
  PutPair(out + kFraction, micros / 10'000);
  PutPair(out + kFraction + 2, micros / 100 % 100);
  PutPair(out + kFraction + 4, micros % 100);
  at += place.copy(at, place.size());
  *at++ = ']';
  *at++ = '\t';
  return at;
}

}  // namespace

/// Where lines go between `Init` and `Stop`. It is never destroyed, since a thread that logs may
/// have read the pointer to it just before `Stop`.
struct logger::Outputs {
  explicit Outputs(std::unique_ptr<TextFileSink> sink, bool synchronous)
      : file(std::move(sink), synchronous) {}

  MemoryLog memory;
  LogWriter file;
};

logger& logger::Instance() {
  static logger& instance = *new logger;
  return instance;
}

bool logger::Init(const LogSettings& settings) {
  std::lock_guard lock(lock_);
  if (outputs_) return true;

  folder_ = settings.folder;
  if (folder_.empty()) folder_ = JoinPath(Common::GetFolderOfPath(platform::LibraryPath()), "log");
  const std::string memory_folder = JoinPath(folder_, "memlog");
  Common::CreateDirectoryRecursively(Common::GetParentFolder(folder_));
  platform::CreatePrivateFolder(folder_);
  platform::CreatePrivateFolder(memory_folder);

  auto sink =
      std::make_unique<TextFileSink>(folder_, LogFileName(settings.name, settings.time_in_name),
                                     settings.encrypt, settings.service_keys);
  file_path_ = sink->path();
  all_outputs_.push_back(std::make_unique<Outputs>(std::move(sink), settings.synchronous));
  Outputs* outputs = all_outputs_.back().get();
  const std::string memory_name = settings.name.empty() ? "mem" : settings.name;
  outputs->memory.Open(JoinLogPath(memory_folder, LogFileName(memory_name, false)),
                       settings.encrypt, settings.service_keys);
  outputs_ = outputs;
  UpdateLowestLevel();

  static std::once_flag hooks;
  std::call_once(hooks, [this] {
    AtLibraryExit(ExitStep::kCloseLog, [this] { Stop(); });
    platform::InForkedChild([] { Instance().Abandon(); });
  });
  return true;
}

void logger::Stop() {
  std::lock_guard lock(lock_);
  Outputs* outputs = outputs_.exchange(nullptr);
  UpdateLowestLevel();
  if (!outputs) return;
  outputs->file.Stop();
  outputs->memory.Close();
}

/// For a copy of the process that `fork` made. The copy has no thread that writes, shares the
/// memory log with its original, and may have inherited locks that nobody will release: so it takes
/// none.
void logger::Abandon() {
  outputs_ = nullptr;
  UpdateLowestLevel();
}

void logger::SetFileLevel(int level) {
  std::lock_guard lock(lock_);
  file_level_ = level;
  UpdateLowestLevel();
}

std::string logger::LogFolder() const {
  std::lock_guard lock(lock_);
  return folder_;
}

std::string logger::LogFilePath() const {
  std::lock_guard lock(lock_);
  return file_path_;
}

void logger::UpdateLowestLevel() {
  lowest_level_ = outputs_ ? std::min(file_level_.load(), kMemoryLevel) : INT_MAX;
}

void logger::Emit(int level, std::string_view place, fmt::string_view format,
                  fmt::format_args args) {
  const logger& self = Instance();
  Outputs* const outputs = self.outputs_.load(std::memory_order_acquire);
  if (!outputs) return;

  fmt::basic_memory_buffer<char, 1024> buffer;
  buffer.resize(kMaxLineStart + place.size());
  const char* const message = PutLineStart(buffer.data(), level, place);
  const auto start = static_cast<size_t>(message - buffer.data());
  buffer.resize(start);
  fmt::vformat_to(fmt::appender(buffer), format, args);
  buffer.resize(start + CutLogMessage({buffer.data() + start, buffer.size() - start}).size());
  const std::string_view line(buffer.data(), buffer.size());

  const int file_level = self.file_level_.load(std::memory_order_relaxed);
  if (level >= kMemoryLevel) outputs->memory.Write(line);
  if (level >= file_level) outputs->file.Write(line);
  if (file_level == 0) {
    const platform::KeepLastError keep;
    platform::DebugOutput({buffer.data() + start, buffer.size() - start});
  }
}

}  // namespace pelmo
