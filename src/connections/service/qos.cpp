#include "service/qos.h"

#include <fmt/format.h>

#include <algorithm>
#include <iterator>
#include <utility>

#include "base/catch_all.h"
#include "base/common.h"
#include "base/exit_hook.h"
#include "base/log.h"
#include "base/redact.h"
#include "codec/json.h"
#include "codec/string_encoder.h"
#include "core/log_cleaner.h"
#include "core/settings.h"
#include "http/transfer.h"
#include "platform/clock.h"
#include "platform/process.h"
#include "platform/text.h"

namespace pelmo {
namespace {

constexpr int32_t kFailedPostKind = 8246;
constexpr size_t kMostIntegers = 30, kMostTexts = 10, kLongestText = 127;
constexpr size_t kMostKept = 4096;
constexpr std::chrono::milliseconds kPostLimit{5000};

/// Cuts a text to the length that fits into a report, at the end of a character. Text from replies
/// may be in any encoding, so it is made valid UTF-8 first: else the whole report would be
/// unreadable.
std::string Cut(std::string_view text) {
  std::string valid = platform::WideToUtf8(platform::Utf8ToWide(text.substr(0, kLongestText + 1)));
  if (valid.size() <= kLongestText) return valid;
  size_t end = kLongestText;
  while (end > 0 && (valid[end] & 0xC0) == 0x80) --end;
  return valid.substr(0, end);
}

/// The record with the values in front that all reports have in common.
QosRecord MakeReport(const QosRecord& record, const std::string& common_text) {
  const auto now = static_cast<uint64_t>(platform::MonotonicNanoseconds());
  QosRecord report{
      record.kind,
      {0, 0, static_cast<int32_t>(now), static_cast<int32_t>(now >> 32), record.kind, 0},
      {"", "", "", common_text}};
  for (int32_t value : record.integers) {
    if (report.integers.size() < kMostIntegers) report.integers.push_back(value);
  }
  for (const std::string& text : record.texts) {
    if (report.texts.size() < kMostTexts) report.texts.push_back(Cut(text));
  }
  return report;
}

template <typename Value>
Json::Value ToArray(const std::vector<Value>& list) {
  Json::Value array(Json::arrayValue);
  for (const Value& value : list) array.append(value);
  return array;
}

std::string ToPostedJson(const QosRecord& report) {
  Json::Value entry;
  entry["QosID"] = report.kind;
  entry["QosVal"] = 0;
  entry["AppendDescFlag"] = 2;
  Json::Value& common = entry["AppendDesc"]["Comm"];
  common["IntNum"] = static_cast<uint32_t>(report.integers.size());
  common["StrNum"] = static_cast<uint32_t>(report.texts.size());
  common["IntList"] = ToArray(report.integers);
  common["StrList"] = ToArray(report.texts);

  Json::Value root;
  root["Head"]["Cmd"] = 5;
  Json::Value& body = root["Body"]["QOSRep"];
  body["BusinessID"] = 1;
  body["QosNum"] = 1;
  body["Flag"] = 1;
  body["QosList"].append(entry);
  return JsonValueToString(root);
}

TransferResult Post(const std::string& url, const QosRecord& report, std::stop_token stop) {
  const std::string boundary = "orva-quality-report-5e0d1a37";
  const std::string body = fmt::format(
      "--{0}\r\nContent-Disposition: form-data; name=\"wqm\"\r\n\r\nwqm={1}\r\n--{0}--\r\n",
      boundary, ToPostedJson(report));
  return Transfer(
      {.url = url,
       .post = true,
       .body = body,
       .headers = {"Expect:", "Content-Type: multipart/form-data; boundary=" + boundary},
       .connect_limit = kPostLimit,
       .total_limit = kPostLimit,
       .largest_reply = 64 * 1024},
      stop);
}

bool IsSuccess(const TransferResult& result) { return result.code == 0 && result.status == 200; }

/// The report of a report that could not be posted.
QosRecord FailureOf(const QosRecord& report, const TransferResult& result) {
  auto milliseconds = [](std::chrono::microseconds time) {
    return static_cast<int32_t>(time.count() / 1000);
  };
  return {kFailedPostKind,
          {report.kind, result.status, milliseconds(result.total_time),
           milliseconds(result.connect_time)},
          {result.body}};
}

void LogReport(const QosRecord& report) {
  if (!logger::IsLevelEnabled(kTrace)) return;
  ORVA_LOG(kTrace, "===qos begin===");
  ORVA_LOG(kTrace, "qos id = {}", report.kind);
  for (size_t i = 0; i < report.integers.size(); ++i) {
    ORVA_LOG(kTrace, "Int{} = {}", i, report.integers[i]);
  }
  for (size_t i = 0; i < report.texts.size(); ++i) {
    ORVA_LOG(kTrace, "Str{} = {}", i, Redact(report.texts[i]));
  }
  ORVA_LOG(kTrace, "===qos end===");
}

void LogOutcome(const QosRecord& report, uint32_t sequence, const TransferResult& result) {
  using Seconds = std::chrono::duration<double>;
  ORVA_LOG(kTrace,
           "[Qos_http_handler] qos report {}: qos_id={}, seq={}, curl_code={}, response_code={}, "
           "total_time={:.3f}, conn_time={:.3f}, response:{}",
           IsSuccess(result) ? "success" : "failed", report.kind, sequence, result.code,
           result.status, Seconds(result.total_time).count(), Seconds(result.connect_time).count(),
           Redact(result.body));
}

std::string GetOfflineQosDataPath() {
  std::string folder, name;
  if (!Common::GetProcessDirectory(&folder)) {
    return ORVA_FAIL(std::string(), "[Qos]GetOfflineQosDataPath, get process folder path failed");
  }
  Common::GetProcessName(&name);
  const int64_t now = platform::UnixSeconds();
  const platform::CalendarTime date = platform::LocalTime(now);
  std::string file =
      fmt::format("{}\\CacheData\\QoS\\orva.qos.{}.{}_{}-{}-{}-{}.info", folder, name,
                  platform::CurrentProcessId(), date.year, date.month, date.day, now);
  ORVA_LOG(kTrace, "[Qos]GetOfflineQosDataPath, file_path = [{}]", file);
  return file;
}

/// Writes the reports that were never sent to a file, where an operator can find them.
void SaveOfflineQosData(const std::deque<QosRecord>& reports) {
  if (reports.empty()) return;
  Json::Value root(Json::arrayValue);
  for (const QosRecord& report : reports) {
    ORVA_LOG(kTrace, "[Qos]SaveOfflineQosData, qos_id = [{}]", report.kind);
    Json::Value item;
    item["qos_id"] = report.kind;
    item["iarr"] = ToArray(report.integers);
    item["sarr"] = ToArray(report.texts);
    root.append(item);
  }
  std::string text = JsonValueToString(root);
  const std::string file = GetOfflineQosDataPath();
  if (file.empty()) {
    ORVA_LOG(kError, "[Qos]SaveOfflineQosData, get offline data path failed");
  } else if (!Common::CreateParentFolder(file)) {
    ORVA_LOG(kError, "[Qos]SaveOfflineQosData, create directory failed");
  } else if (!EncryptString(&text)) {
    ORVA_LOG(kError, "[Qos]SaveOfflineQosData, encode string failed");
  } else if (!platform::ReplaceFile(file, text)) {
    ORVA_LOG(kError, "[Qos]SaveOfflineQosData, ofs is NULL, file_path = [{}]", file);
  } else {
    ORVA_LOG(kTrace, "[Qos]SaveOfflineQosData, write json to cfg success");
    ClearLogFile(Common::GetFolderOfPath(file), file);  // earlier runs may have left files too
  }
}

}  // namespace

Qos& Qos::Instance() {
  static Qos* const qos = [] {
    auto* made = new Qos(SettingText(Setting::kQualityEndpoint));
    AtLibraryExit(ExitStep::kCloseServices, [made] { made->Stop(); });
    return made;
  }();
  return *qos;
}

Qos::Qos(std::string endpoint) : endpoint_(std::move(endpoint)) {
  Common::GetCurrentModuleVersion(&version_);
}

void Qos::SetUserId(uint64_t account) {
  std::lock_guard lock(mutex_);
  common_text_ = fmt::format("{}#-1#0#{}#0#0#0", version_, account);
}

bool Qos::Report(const QosRecord& record) {
  ORVA_LOG(kTrace, "[Qos][Report]qos report arrived, qos_id = {}", record.kind);
  std::lock_guard lock(mutex_);
  if (stopped_) {
    return ORVA_FAIL(false, "[Qos_http_handler]report qos id= {} after stop!", record.kind);
  }
  Keep(record);
  if (endpoint_.empty() || sender_.is_running()) return true;
  return sender_.Start([this] { CatchAll("[Qos_http_handler]", [this] { Send(); }); });
}

void Qos::Keep(const QosRecord& record) {
  if (reports_.size() == kMostKept) reports_.pop_front();
  reports_.push_back(MakeReport(record, common_text_));
  changed_.notify_one();
}

/// Runs on the reports' thread, and returns after a stop, when everything has been sent or
/// cancelled.
void Qos::Send() {
  ORVA_LOG(kTrace, "[Qos_http_handler] worker start");
  std::unique_lock lock(mutex_);
  for (uint32_t sequence = 1;; ++sequence) {
    changed_.wait(lock, [this] { return stopped_ || !reports_.empty(); });
    if (reports_.empty() || cancel_.stop_requested()) break;
    QosRecord report = std::move(reports_.front());
    reports_.pop_front();

    lock.unlock();
    LogReport(report);
    const TransferResult result = Post(endpoint_, report, cancel_.get_token());
    LogOutcome(report, sequence, result);
    lock.lock();
    if (IsSuccess(result)) continue;
    if (stopped_) {
      unsent_.push_back(std::move(report));
    } else if (report.kind != kFailedPostKind) {
      Keep(FailureOf(report, result));
    }
  }
  ORVA_LOG(kTrace, "[Qos_http_handler] OnEnd.");
}

bool Qos::Stop(std::chrono::milliseconds limit) {
  ORVA_LOG(kTrace, "[Qos_http_handler] WaitForStop begin (timeout:{}): ", limit.count());
  {
    std::lock_guard lock(mutex_);
    if (std::exchange(stopped_, true)) {
      ORVA_LOG(kError, "[Qos_http_handler]stop reenter!");
      ORVA_LOG(kTrace, "[Qos_http_handler] WaitForStop end (timeout_stopped)");
      return false;
    }
  }
  changed_.notify_all();
  const Clock::time_point now = Clock::now(), end = std::min(now, library_stop_.load()) + limit;
  const bool in_time = sender_.JoinFor(
      std::chrono::ceil<std::chrono::milliseconds>(std::max(end - now, Clock::duration::zero())));
  if (in_time) {
    ORVA_LOG(kTrace, "[Qos_http_handler] WaitForStop end return true");
  } else {
    ORVA_LOG(kTrace, "[Qos_http_handler] WaitForStop timeout, fource cancel all request");
    cancel_.request_stop();
    sender_.Join();
    ORVA_LOG(kTrace, "[Qos_http_handler] WaitForStop end (timeout_stopped)");
  }
  std::ranges::move(reports_, std::back_inserter(unsent_));
  if (!endpoint_.empty()) SaveOfflineQosData(unsent_);
  return in_time;
}

}  // namespace pelmo
