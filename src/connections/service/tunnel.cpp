#include "service/tunnel.h"

#include <fmt/format.h>

#include <algorithm>
#include <set>

#include "base/log.h"
#include "base/redact.h"
#include "base/redact_reply.h"
#include "core/settings.h"
#include "http/http_text.h"
#include "http/transfer.h"
#include "http/transfer_settings.h"
#include "platform/process.h"
#include "service/request_pack.h"
#include "service/service_policy.h"

namespace pelmo {
namespace {

constexpr uint16_t kUnsaidPort = 80;  // this port is left out of addresses, whatever their scheme

/// Which of the programs in the setting `kSecuritySoftware` run on this machine, by their numbers
/// there: they are known to disturb connections.
std::string GetSecuritySoftwareNames() {
  const std::vector<std::string> known = SettingList(Setting::kSecuritySoftware);
  if (known.empty()) return {};
  std::string found;
  std::set<size_t> told;
  for (const std::string& program : platform::RunningPrograms()) {
    for (size_t i = 0; i < known.size(); ++i) {
      if (LowerCase(known[i]) != LowerCase(program)) continue;
      if (told.insert(i).second) found += fmt::format("{};", i + 1);
    }
  }
  return found;
}

std::string_view WithoutLineEnd(std::string_view line) {
  return line.substr(0, line.find_last_not_of("\r\n") + 1);
}

}  // namespace

HttpTunnel::HttpTunnel() : host_(SettingText(Setting::kServiceHost)) {}

std::string HttpTunnel::Url(std::string_view host) const {
  if (port_ == kUnsaidPort) return fmt::format("{}://{}{}", scheme_, host, path_);
  return fmt::format("{}://{}:{}{}", scheme_, host, port_, path_);
}

bool HttpTunnel::Request(std::string_view body, std::string* response, InvokeResult* result,
                         int timeout_seconds) {
  constexpr size_t kMostTransfers = 3;
  ServicePolicy& policy = ServicePolicy::Instance();
  std::vector<Attempt> attempts;
  auto try_target = [&](const std::string& address) {
    return RequestHttp(address, body, response, timeout_seconds, &attempts);
  };

  std::string remembered = policy.HasDomainIp(host_) ? policy.GetDomainIp(host_) : std::string();
  bool succeeded = !remembered.empty() && try_target(remembered);
  if (!succeeded && !remembered.empty() && !IsStopping()) {
    policy.MarkDomainIpUnavailable(host_, remembered);
  }
  const auto may_try_again = [&] { return !succeeded && !(send_once_ && may_have_arrived_); };
  if (may_try_again()) succeeded = try_target("");
  std::vector<std::string> addresses;
  if (may_try_again()) policy.GetDomainIpList(host_, &addresses);
  for (const std::string& address : addresses) {
    if (attempts.size() == kMostTransfers || IsStopping() || !may_try_again()) break;
    if (address == remembered) continue;
    succeeded = try_target(address);
    if (!succeeded) continue;
    policy.MarkDomainIpAvailable(host_, address);
    break;
  }

  if (result != nullptr) {
    result->curl_code = attempts.back().curl_code;
    result->http_status = attempts.back().http_status;
    result->attempt_count += static_cast<uint32_t>(attempts.size());
    for (const Attempt& attempt : attempts) {
      constexpr size_t kLongestEntry = 63;
      result->attempts.push_back(
          fmt::format("{}*{}*{}", attempt.target, attempt.curl_code, attempt.http_status)
              .substr(0, kLongestEntry));
    }
  }
  return succeeded;
}

/// One transfer to an address, or to the domain itself. Over https the domain stays in the URL, for
/// the server's name and certificate; over http the address takes its place.
bool HttpTunnel::RequestHttp(const std::string& address, std::string_view body,
                             std::string* response, int timeout_seconds,
                             std::vector<Attempt>* attempts) {
  const bool secure = scheme_ == "https";
  const bool post = method_ == "POST";
  const std::string url = Url(address.empty() || secure ? host_ : address);
  TransferRequest request{.url = url,
                          .post = post,
                          .body = post ? body : std::string_view(),
                          .headers = {"Expect:"},
                          .secrets_for = host_,
                          .send_once = send_once_,
                          .client_certificate = IsUseCertificateVerify(),
                          .connect_limit = std::chrono::seconds(timeout_seconds),
                          .total_limit = std::chrono::seconds(timeout_seconds),
                          .largest_reply = largest_reply_};
  request.headers.insert(request.headers.end(), headers_.begin(), headers_.end());
  if (!address.empty() && secure) {
    const int port = port_ == kUnsaidPort ? 443 : port_;
    request.connect_to = fmt::format("{}:{}:{}:{}", host_, port, address, port);
  } else if (!address.empty()) {
    request.headers.push_back("Host: " + host_);
  }

  TransferResult result = Transfer(request);
  if (result.requests != 0) may_have_arrived_ = true;
  attempts->push_back({address.empty() ? host_ : address, result.code, result.status});
  if (result.proxy_failed) ORVA_LOG(kError, "[HttpTunnel]RequestHttp Set curl proxy failed");
  response_headers_.clear();
  for (std::string_view line : LastHeader(result.header_lines)) {
    constexpr size_t kLongestLine = 511;
    line = WithoutLineEnd(line).substr(0, kLongestLine);
    if (!line.empty()) response_headers_.emplace_back(line);
  }
  *response = std::move(result.body);
  const auto fit_for_log = [&](const std::string& foreign) {
    if (foreign == url) return Redact(url);
    return RedactReply(foreign, FindHeader(headers_, kCredentialHeader).value_or(""));
  };

  if (result.code == 0 && result.status >= 200 && result.status < 400) {
    ORVA_LOG(kTrace,
             "[HttpTunnel]RequestHttp, Request [{}] succeed, curl_result = [{}],  rsp_code = [{}], "
             "effective_url = [{}], ip = [{}]",
             Redact(url), result.code, result.status, fit_for_log(result.effective_url), address);
    return true;
  }
  error_text_ = TransferErrorText(result.code);
  ORVA_LOG(
      kError,
      "[HttpTunnel]RequestHttp, Request [{}] failed, curl_result = [{}], error_string = [{}], "
      "error_buf = [{}], rsp_code = [{}], effective_url = [{}],ip = [{}], security soft = [{}]",
      Redact(url), result.code, error_text_, Redact(result.error), result.status,
      fit_for_log(result.effective_url), address, GetSecuritySoftwareNames());
  if (result.code == 0) {
    std::string trace;
    GetResponseHeader("x-orva-trace-id", &trace);
    ORVA_LOG(
        kError,
        "[HttpTunnel]RequestHttp, Request [{}] failed, x-orva-trace-id = [{}], response = [{}]",
        Redact(url), fit_for_log(trace), fit_for_log(*response));
  }
  return false;
}

bool HttpTunnel::GetResponseHeader(std::string_view name, std::string* value) const {
  const std::optional<std::string> found = FindHeader(response_headers_, name);
  if (found && value != nullptr) *value = *found;
  return found.has_value();
}

}  // namespace pelmo
