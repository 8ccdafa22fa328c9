/*
 * Sends a request to the store over HTTP and decides whether the store has done what was asked.
 * NimObjRequest builds the address, repeats the transfer until an answer comes or the tries run
 * out, and lets IsSuccess judge status and body together, because an error can arrive with status
 * 200. The reply carries what callers need next: the error code, parsed JSON, header lines, and
 * whether the request may have reached the store more than once.
 */
#include "object_store/nim_request.h"

#include <curl/curl.h>

#include <chrono>
#include <rapidxml/rapidxml.hpp>
#include <utility>

#include "base/common.h"
#include "base/log.h"
#include "base/redact.h"
#include "codec/json.h"
#include "http/http_text.h"
#include "http/transfer.h"
#include "http/transfer_settings.h"
#include "platform/text.h"

namespace pelmo {
namespace {

// Kept as text because `error_code` holds names from XML as well as numbers from JSON, which
// ReadJson turns into text.
constexpr std::string_view kExpiredTicketCode = "-96";

// An empty value leaves out the `=`: `append` without a value and `position` 4 give
// `?append&position=4`.
std::string WithQuery(std::string url, const std::map<std::string, std::string>& query) {
  char separator = '?';
  for (const auto& [name, value] : query) {
    url.append(1, std::exchange(separator, '&')).append(name);
    if (!value.empty()) url.append(1, '=').append(value);
  }
  return url;
}

TransferResult Try(const std::string& url, const NimObjRequestContext& request, bool system_proxy) {
  using std::chrono::seconds;
  TransferRequest transfer{.url = url, .body = request.body};
  transfer.post = request.method == "POST";
  if (!transfer.post) {
    transfer.method = request.method;
    transfer.headers.push_back("Content-Length: 0");
  }
  for (const auto& [name, value] : request.headers) transfer.headers.push_back(name + ": " + value);
  // An empty `Expect:` keeps curl from sending `Expect: 100-continue` and waiting for an interim
  // answer before the body.
  transfer.headers.push_back("Expect:");
  transfer.follow_redirects = false;
  transfer.system_proxy = system_proxy;
  transfer.connect_limit = seconds(10);
  transfer.total_limit = {};
  transfer.idle_limit = request.method == "PUT" ? seconds(300) : seconds(20);  // copies are silent
  transfer.largest_reply = request.largest_reply;
  return Transfer(transfer);
}

std::string ChildText(const rapidxml::xml_node<>& node, const char* name) {
  const rapidxml::xml_node<>* child = node.first_node(name);
  return child != nullptr ? std::string(child->value(), child->value_size()) : std::string();
}

/// Reads an XML body. False when it reports an error of the store, or when the XML is broken.
bool ReadXml(std::string text, NimObjReply* reply) {
  constexpr size_t kLongestError = 8192;  // the parser goes as deep as the text does
  if (text.size() > kLongestError) return true;
  try {
    rapidxml::xml_document<> document;
    // The parser writes into the text and its nodes point there, so it works on this function's
    // own copy, and ChildText copies what it returns.
    document.parse<0>(text.data());
    const rapidxml::xml_node<>* root = document.first_node();
    if (root == nullptr) return false;
    if (std::string_view(root->name(), root->name_size()) != "Error") return true;
    reply->error_code = ChildText(*root, "Code");
    reply->error_message = ChildText(*root, "Message");
    return false;
  } catch (const rapidxml::parse_error&) {
    return true;  // some text
  }
}

/// The same for a JSON body.
bool ReadJson(const std::string& text, NimObjReply* reply) {
  if (!ParseJsonString(text, &reply->json)) return true;
  const bool has_code = FindJsonMember(reply->json, "code") != nullptr;
  // `code` wins when both are there. No code or 0 is no error, while `{"errorcode": -5}` fails
  // with `-5`.
  const Json::Value* code = FindJsonMember(reply->json, has_code ? "code" : "errorcode");
  GetJsonString(reply->json, has_code ? "message" : "errormsg", true, &reply->error_message);
  if (code == nullptr || (code->isInt() && code->asInt() == 0)) return true;
  reply->error_code = code->isInt() ? std::to_string(code->asInt()) : JsonValueToString(*code);
  return false;
}

/// Whether the store has done what it was asked for. Redirects are not followed, so they are
/// failures too.
bool IsSuccess(const NimObjRequestContext& request, NimObjReply* reply) {
  constexpr int kFirstFailure = 300;
  // The bytes of an object may look like anything, even an error, so a request for content is
  // judged by its status alone.
  if (!request.wants_content && !reply->body.empty()) {
    ORVA_LOG(kTrace, "[OrvaNimObject][NimObjRequest]rsp {}", Redact(reply->body));
    const bool is_xml = platform::Trim(reply->body).starts_with('<');
    if (!(is_xml ? ReadXml(reply->body, reply) : ReadJson(reply->body, reply))) {
      return ORVA_FAIL(false, "[OrvaNimObject][NimObjRequest]error_code_str:{}, error_msg:{}",
                       reply->error_code, Redact(reply->error_message));
    }
  }
  return reply->status < kFirstFailure;
}

}  // namespace

bool NimObjReply::HasTicketExpired() const {
  if (error_code == "ExpiredToken" || error_code == kExpiredTicketCode) return true;
  // Failed requests for content arrive here with a cleared body and no error code, so for them 403
  // or 400 is enough to have the ticket renewed.
  return body.empty() && (status == 403 || status == 400);
}

std::optional<uint64_t> NimObjReply::NumberIn(std::string_view header) const {
  const auto text = FindHeader(LastHeader(header_lines), header);
  uint64_t number = 0;
  if (!text || !Common::StringToU64(*text, &number)) return std::nullopt;
  return number;
}

NimObjReply NimObjRequest(const std::string& url, const NimObjRequestContext& request) {
  constexpr int kTries = 4;
  const std::string address = WithQuery(url, request.query);
  ORVA_LOG(kTrace, "[OrvaNimObject][NimObjRequest]url={}", Redact(address));
  NimObjReply reply;
  for (int retries = 0; retries < kTries && !IsStopping(); ++retries) {
    ORVA_LOG(retries == 0 ? kTrace : kError, "[OrvaNimObject][NimObjRequest] retry_times:{}",
             retries);
    // The fourth and last try uses the system's proxy even if it is not marked as needed. A
    // success below records the choice under `url` without the query, the same key that is looked
    // up here.
    const bool system_proxy = retries + 1 == kTries || IsNeedProxy(url);
    TransferResult transfer = Try(address, request, system_proxy);
    // Set before the result is looked at and kept from then on, since a transfer that broke off
    // may still have reached the store.
    reply.was_repeated = reply.was_repeated || retries > 0 || transfer.requests > 1;
    if (transfer.code != CURLE_OK) {
      ORVA_LOG(kTrace, "[OrvaNimObject][NimObjRequest]retry, CURLcode={}", transfer.code);
      // Failed transfers alone are tried again; an HTTP answer ends the loop, even a 500.
      continue;
    }
    ORVA_LOG(kTrace, "[OrvaNimObject][NimObjRequest]rspcode {}", transfer.status);
    reply.status = transfer.status;
    reply.body = std::move(transfer.body);
    reply.header_lines = std::move(transfer.header_lines);
    reply.failed = !IsSuccess(request, &reply);
    // Keeps an error text from being taken for the object's bytes.
    if (request.wants_content && reply.failed) reply.body.clear();
    if (!reply.failed) SetNeedProxy(url, system_proxy);
    break;
  }
  return reply;
}

}  // namespace pelmo
