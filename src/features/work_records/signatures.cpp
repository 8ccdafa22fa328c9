#include "work_records/signatures.h"

#include "base/log.h"
#include "orva/share/proto/cs/user_space_message.pb.h"

namespace pelmo {
namespace {

/// Sends a request and logs it. `ServerCall` removes the signatures from the log.
template <class Request, class Response>
bool Ask(const WorkCaller& caller, std::string_view name, std::string_view method, Request* request,
         Response* response) {
  const InvokeResult call = caller.Invoke({.name = name,
                                           .method = method,
                                           .request = "request:\n{}",
                                           .response = "response:\n{}",
                                           .failure = "invoke failed, result = [{}]"},
                                          request, response);
  if (!call.ok) return false;
  if (response->retcode() == 0) return true;
  return ORVA_FAIL(false, "{}invoke failed, retcode = [{}]", name, response->retcode());
}

std::string WithSlash(std::string url) {
  if (!url.empty() && url.back() != '/') url += '/';
  return url;
}

}  // namespace

std::optional<TicketResult> GetTicket(const WorkCaller& caller, OrvaSpaceWorkID work,
                                      const std::string& bucket_name, SignType type) {
  ::orva::GetTicketRequest request;
  request.set_sw_id(work);
  request.set_type(static_cast<::orva::GetTicketRequest::SignType>(type));
  request.set_bucket_name(bucket_name);
  ::orva::GetTicketResponse response;
  if (!Ask(caller, "[SpaceWork][GetTicket]", "UserSpaceServer.GetTicket", &request, &response) ||
      (!bucket_name.empty() && response.url().empty())) {
    return std::nullopt;
  }
  return TicketResult{bucket_name, WithSlash(response.url()), response.sign()};
}

std::optional<std::map<uint32_t, TicketResult>> BatchGetTicket(
    const WorkCaller& caller, OrvaSpaceWorkID work, const std::vector<TicketParam>& params) {
  constexpr std::string_view kName = "[SpaceWork][BatchGetTicket]";
  ::orva::BatchGetTicketRequest request;
  for (const TicketParam& param : params) {
    auto& wanted = *request.add_params();
    wanted.set_sw_id(work);
    wanted.set_type(static_cast<::orva::BatchGetTicketRequest::SignType>(param.type));
    wanted.set_bucket_name(param.bucket_name);
    wanted.set_seg(param.purpose);
  }
  ::orva::BatchGetTicketResponse response;
  if (!Ask(caller, kName, "UserSpaceServer.BatchGetTicket", &request, &response)) {
    return std::nullopt;
  }
  if (response.sign_datas_size() != request.params_size()) {
    return ORVA_FAIL(std::nullopt, "{}rsp size not equal to request size", kName);
  }
  std::map<uint32_t, TicketResult> tickets;
  for (const auto& data : response.sign_datas()) {
    const auto& granted = data.req_params();
    if (data.retcode() != 0 || !granted.has_bucket_name() || !granted.has_type() ||
        !granted.has_seg() || data.sign().empty() || data.url().empty()) {
      return ORVA_FAIL(std::nullopt, "{}rsp has some invalid fields", kName);
    }
    tickets[granted.seg()] = {granted.bucket_name(), WithSlash(data.url()), data.sign()};
  }
  for (const TicketParam& param : params) {
    if (!tickets.contains(param.purpose)) return std::nullopt;
  }
  return tickets;
}

std::optional<std::string> GetRecommendedBucket(const WorkCaller& caller) {
  constexpr std::string_view kName = "[SpaceWork][GetRecommendedBucket]";
  ::orva::QueryBucketListRequest request;
  request.set_game_id(caller.game_id);
  request.set_orva_id(caller.orva_id);
  ::orva::QueryBucketListResponse response;
  if (!Ask(caller, kName, "UserSpaceServer.QueryBucketList", &request, &response)) {
    return std::nullopt;
  }
  if (!response.recommend_bucket().has_bucket_name()) {
    return ORVA_FAIL(std::nullopt, "{}invalid bucket info", kName);
  }
  return response.recommend_bucket().bucket_name();
}

}  // namespace pelmo
