/*
 * Posts forms and JSON to the run's URL and parses the replies. A request goes from `SendForm` or
 * `SendJson` to `SimpleRequest`, which renews an expired ticket and records failures, then to
 * `NimRequest`, which repeats it, and to `Try`, which makes one transfer. The ticket is a member,
 * so a renewed one also serves all later requests of the same upload.
 */
#include "upload/nim_store.h"

#include <curl/curl.h>

#include <utility>

#include "base/log.h"
#include "base/redact.h"
#include "base/redact_reply.h"
#include "codec/json.h"
#include "http/transfer_settings.h"
#include "upload/nim_form.h"

namespace pelmo {

std::optional<NimReply> ParseNimReply(const std::string& text, std::string_view secret) {
  Json::Value reply;
  if (!ParseJsonString(text, &reply) || !reply.isObject()) {
    return ORVA_FAIL(std::nullopt, "[NimUploader][CheckNimRspJson]rsp is not json {}",
                     RedactReply(text, secret));
  }
  const Json::Value* code = FindJsonMember(reply, "code");
  if (code == nullptr || !code->isInt()) {
    return ORVA_FAIL(std::nullopt, "[NimUploader][CheckNimRspJson]rsp had no retcode");
  }
  const Json::Value* data = FindJsonMember(reply, "data");
  // Only the code is required; without "data" the reply carries a null value, and callers look up
  // its members with `FindJsonMember`.
  return NimReply{code->asInt(), data != nullptr ? *data : Json::Value()};
}

std::optional<NimReply> NimStore::SendForm(const std::map<std::string, std::string>& fields,
                                           std::optional<std::string_view> file) {
  std::string form = FormFields(fields);
  const std::string end = FormEnd();
  if (file) {
    form += FormFile();
    form.reserve(form.size() + file->size() + end.size());  // copies a large file only once
    form += *file;
  }
  return SimpleRequest({FormContentType(), std::move(form) + end});
}

std::optional<NimReply> NimStore::SendJson(const std::string& json) {
  return SimpleRequest({"Content-Type: application/json", json});
}

std::optional<NimReply> NimStore::SimpleRequest(const Body& body) {
  Answer answer = NimRequest(body);
  // Renewed once for each request: if the new ticket is answered with the same code, the request
  // fails below.
  if (answer.reply && answer.reply->code == kNimTicketExpired) {
    if (!GetNewTicket()) {
      run_.Fail(NimError::kNoTicket, "[SimpleRequest]get new ticket failed");
      return std::nullopt;
    }
    answer = NimRequest(body);
  }
  if (answer.IsAccepted()) return std::move(answer.reply);
  // After a stop the answer may be empty or half done, so the cancel is recorded instead of a
  // reply. An accepted answer has already been returned above, even if the stop came meanwhile.
  if (run_.IsCanceled("[SimpleRequest]canceled")) return std::nullopt;

  const TransferResult& transfer = answer.transfer;
  run_.failure.last_reply = RedactReply(transfer.body, ticket_);
  run_.failure.last_url = run_.request.url;
  // A connection that breaks after a status of 200 gives `kStatus`; one that was never made has
  // status 0 and gives `kRequestFailed`, as does a complete reply with a refusing code.
  run_.SetErrorCode(transfer.code == CURLE_OPERATION_TIMEDOUT           ? NimError::kTimeout
                    : transfer.code != CURLE_OK && transfer.status != 0 ? NimError::kStatus
                                                                        : NimError::kRequestFailed);
  return std::nullopt;
}

NimStore::Answer NimStore::NimRequest(const Body& body) const {
  constexpr int kTries = 4;
  const std::string& url = run_.request.url;
  bool system_proxy = IsNeedProxy(url);
  Answer answer;
  for (int tries = 1; tries <= kTries && !run_.stop.stop_requested(); ++tries) {
    // The last try goes through the system proxy even if the earlier ones went without it.
    if (tries == kTries) system_proxy = true;
    answer = Try(body, system_proxy);
    if (answer.IsAccepted()) SetNeedProxy(url, system_proxy);
    // Any clear reply ends the tries, also a refusal or an expired ticket, which `SimpleRequest`
    // deals with. Only a failed transfer, an unreadable reply or `kNimTryAgain` is worth
    // repeating.
    if (answer.reply && answer.reply->code != kNimTryAgain) break;
  }
  return answer;
}

NimStore::Answer NimStore::Try(const Body& body, bool system_proxy) const {
  TransferRequest request{.url = run_.request.url, .post = true, .body = body.bytes};
  request.headers = {"Authorization: " + ticket_, body.content_type, "Expect:"};
  request.follow_redirects = false;
  request.system_proxy = system_proxy;
  request.connect_limit = std::chrono::seconds(10);
  request.total_limit = {};
  request.idle_limit = run_.patience.request;

  ORVA_LOG(kTrace, "[NimUploader][NimRequest]url={}", Redact(request.url));
  Answer answer{Transfer(request, run_.stop), std::nullopt};
  const TransferResult& transfer = answer.transfer;
  if (transfer.code == CURLE_OK) {
    answer.reply = ParseNimReply(transfer.body, ticket_);
  } else {
    ORVA_LOG(kError, "[NimUploader][NimRequest]CURLcode code {}, response code {}", transfer.code,
             transfer.status);
  }
  if (answer.reply && !answer.IsAccepted()) {
    ORVA_LOG(kError, "[NimUploader][CheckNimRspJson]code = {}", answer.reply->code);
  }
  return answer;
}

// Accepted means that the caller gets the reply, not that the work is done: `UploadInit` chooses
// its next step by these codes.
bool NimStore::Answer::IsAccepted() const {
  if (!reply) return false;
  switch (reply->code) {
    case kNimSuccess:
    case kNimStored:
    case kNimUnfinished:
    case kNimOtherContent:
    case kNimSomethingElse:
      return true;
    default:
      return false;
  }
}

bool NimStore::GetNewTicket() {
  const std::shared_ptr<NimListener> listener = run_.listener.lock();
  // Without a living listener there is no new ticket, and the request fails with `kNoTicket`.
  return listener && listener->GetNewTicket(&ticket_, run_.request.context);
}

}  // namespace pelmo
