#include "service/qos.h"

#include <fmt/format.h>

#include <algorithm>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <stop_token>

#include "base/common.h"
#include "base/json.h"
#include "base/log.h"
#include "base/string_encoder.h"
#include "core/settings.h"
#include "platform/clock.h"
#include "platform/process.h"
#include "platform/thread.h"
#include "service/transfer.h"

namespace pelmo {
namespace {

constexpr int32_t kFailedPostKind = 8246;
constexpr size_t kMostIntegers = 30, kMostTexts = 10, kLongestText = 127;
constexpr size_t kMostKept = 256;
constexpr std::chrono::milliseconds kPostLimit{5000}, kStopLimit{5000};

struct QosReport {
  int32_t kind = 0;
  std::vector<int32_t> integers;
  std::vector<std::string> texts;
};

/// At most 127 bytes, and whole characters.
std::string Cut(std::string text) {
  if (text.size() <= kLongestText) return text;
  size_t end = kLongestText;
  while (end > 0 && (text[end] & 0xC0) == 0x80) --end;
  text.resize(end);
  return text;
}

QosReport MakeReport(const QosRecord& record, const std::string& common_text) {
  const auto now = static_cast<uint64_t>(platform::MonotonicNanoseconds());
  QosReport report{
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

template <typename List>
Json::Value ToArray(const List& list) {
  Json::Value array(Json::arrayValue);
  for (const auto& value : list) array.append(value);
  return array;
}

std::string ToPostedJson(const QosReport& report) {
  Json::Value common;
  common["IntNum"] = static_cast<uint32_t>(report.integers.size());
  common["StrNum"] = static_cast<uint32_t>(report.texts.size());
  common["IntList"] = ToArray(report.integers);
  common["StrList"] = ToArray(report.texts);
  Json::Value entry;
  entry["QosID"] = report.kind;
  entry["QosVal"] = 0;
  entry["AppendDescFlag"] = 2;
  entry["AppendDesc"]["Comm"] = common;
  Json::Value root;
  root["Head"]["Cmd"] = 5;
  Json::Value& body = root["Body"]["QOSRep"];
  body["BusinessID"] = 1;
  body["QosNum"] = 1;
  body["Flag"] = 1;
  body["QosList"].append(entry);
  return JsonValueToString(root);
}

TransferResult Post(const QosReport& report, std::stop_token stop) {
  constexpr std::string_view kBoundary = "orva-quality-report-5e0d1a37";
  const std::string body = fmt::format(
      "--{0}\r\nContent-Disposition: form-data; name=\"wqm\"\r\n\r\nwqm={1}\r\n--{0}--\r\n",
      kBoundary, ToPostedJson(report));
  return Transfer(
      {.url = SettingText(Setting::kQualityEndpoint),
       .post = true,
       .body = body,
       .headers = {"Expect:",
                   fmt::format("Content-Type: multipart/form-data; boundary={}", kBoundary)},
       .connect_limit = kPostLimit,
       .total_limit = kPostLimit},
      stop);
}

std::string OfflineFile() {
  std::u16string folder, name;
  if (!Common::GetProcessDirectory(&folder)) return {};
  Common::GetProcessName(&name);
  const int64_t now = platform::UnixSeconds();
  const platform::CalendarTime date = platform::LocalTime(now);
  return fmt::format("{}\\CacheData\\QoS\\orva.qos.{}.{}_{}-{}-{}-{}.info", WideToUtf8(folder),
                     WideToUtf8(name), platform::CurrentProcessId(), date.year, date.month,
                     date.day, now);
}

/// What an operator may still want to see of reports that never went out.
void SaveOfflineQosData(const std::deque<QosReport>& reports) {
  if (reports.empty()) return;
  Json::Value root(Json::arrayValue);
  for (const QosReport& report : reports) {
    Json::Value item;
    item["qos_id"] = report.kind;
    item["iarr"] = ToArray(report.integers);
    item["sarr"] = ToArray(report.texts);
    root.append(item);
  }
  std::string text = JsonValueToString(root);
  const std::string file = OfflineFile();
  if (!Common::CreateParentFolder(file) || !EncryptString(&text) ||
      !platform::ReplaceFile(file, text)) {
    ORVA_LOG(kError, "[Qos]SaveOfflineQosData, file_path = [{}] cannot be written", file);
    return;
  }
  ORVA_LOG(kTrace, "[Qos]SaveOfflineQosData, write json to cfg success");
}

}  // namespace

class Qos::Pimpl {
 public:
  Pimpl() { Common::GetCurrentModuleVersion(&version_); }

  void SetUserId(uint64_t account) {
    std::lock_guard lock(mutex_);
    common_text_ = fmt::format("{}#-1#0#{}#0#0#0", version_, account);
  }

  /// Without an endpoint the newest reports are kept for one.
  bool Report(const QosRecord& record) {
    ORVA_LOG(kTrace, "[Qos][Report]qos report arrived, qos_id = {}", record.kind);
    const bool can_send = !SettingText(Setting::kQualityEndpoint).empty();
    std::lock_guard lock(mutex_);
    if (stopped_) {
      ORVA_LOG(kError, "[Qos_http_handler]report qos id= {} after stop!", record.kind);
      return false;
    }
    if (reports_.size() == kMostKept) reports_.pop_front();
    reports_.push_back(MakeReport(record, common_text_));
    if (can_send && !sender_.is_running()) return sender_.Start([this] { Send(); });
    changed_.notify_all();
    return true;
  }

  void Stop() {
    ORVA_LOG(kTrace, "[Qos_http_handler] WaitForStop begin (timeout:{}): ", kStopLimit.count());
    {
      std::lock_guard lock(mutex_);
      if (std::exchange(stopped_, true)) {
        ORVA_LOG(kError, "[Qos_http_handler]stop reenter!");
        return;
      }
    }
    changed_.notify_all();
    const bool in_time = sender_.JoinFor(kStopLimit);
    cancel_.request_stop();
    sender_.Join();
    if (!SettingText(Setting::kQualityEndpoint).empty()) SaveOfflineQosData(reports_);
    ORVA_LOG(kTrace, "[Qos_http_handler] WaitForStop end return {}", in_time);
  }

 private:
  /// Until everything is sent after a stop, or the rest is given up.
  void Send() {
    std::unique_lock lock(mutex_);
    while (!cancel_.stop_requested()) {
      changed_.wait(lock, cancel_.get_token(), [this] { return stopped_ || !reports_.empty(); });
      if (reports_.empty() || cancel_.stop_requested()) return;
      const QosReport report = reports_.front();
      lock.unlock();
      const TransferResult result = Post(report, cancel_.get_token());
      lock.lock();
      if (cancel_.stop_requested()) return;
      if (!reports_.empty()) reports_.pop_front();
      OnPosted(report, result);
    }
  }

  /// A failure is itself worth one report.
  void OnPosted(const QosReport& report, const TransferResult& result) {
    constexpr int kStatusOk = 200;
    const bool success = result.status == kStatusOk;
    const auto total = std::chrono::duration_cast<std::chrono::milliseconds>(result.total_time);
    const auto connect = std::chrono::duration_cast<std::chrono::milliseconds>(result.connect_time);
    ORVA_LOG(kTrace,
             "[Qos_http_handler] qos report {}: qos_id={}, curl_code={}, response_code={}, "
             "total_time={}ms, conn_time={}ms, response:{}",
             success ? "success" : "failed", report.kind, result.code, result.status, total.count(),
             connect.count(), result.body);
    if (success || stopped_ || report.kind == kFailedPostKind) return;
    reports_.push_back(MakeReport({kFailedPostKind,
                                   {report.kind, result.status, static_cast<int32_t>(total.count()),
                                    static_cast<int32_t>(connect.count())},
                                   {result.body}},
                                  common_text_));
  }

  std::string version_;
  std::mutex mutex_;
  std::condition_variable_any changed_;
  std::string common_text_;  // empty until the player is known
  std::deque<QosReport> reports_;
  bool stopped_ = false;
  std::stop_source cancel_;
  platform::Thread sender_;
};

Qos& Qos::Instance() {
  static Qos& qos = *new Qos;
  return qos;
}

Qos::Qos() : pimpl_(std::make_unique<Pimpl>()) {}
void Qos::SetUserId(uint64_t account) { pimpl_->SetUserId(account); }
bool Qos::Report(const QosRecord& record) { return pimpl_->Report(record); }
void Qos::Stop() { pimpl_->Stop(); }

}  // namespace pelmo
