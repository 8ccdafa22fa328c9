// The utilities' calls to the platform's servers.
#include "base/log.h"
#include "base/redact.h"
#include "core/common_info.h"
#include "core/sdk_global.h"
#include "link/dedicated_server_mgr.h"
#include "orva/share/proto/cs/public_service_message.pb.h"
#include "orva/share/proto/cs/user_profile_message.pb.h"
#include "service/server_call.h"
#include "service/session_stamp.h"
#include "utils/utils.h"
#include "utils/word_filter.h"

namespace pelmo {

OrvaResult OrvaUtilsImpl::DirtyWordsFilter(const OrvaBaseString& text, bool replace_sensitive,
                                           OrvaDirtyWordsResult* result) {
  constexpr uint32_t kLongestText = 16'383;
  if (result == nullptr || text.length() > kLongestText) {
    return ORVA_FAIL(kErrorInvalidParam, "[OrvaUtils]DirtyWordsFilter invalid argument");
  }
  ORVA_LOG(kTrace, "[OrvaUtils]DirtyWordsFilter check {}, replace sensitive:{}", text.text(),
           replace_sensitive);
  const WordFilter& filter = WordFilter::Instance();
  const bool has_database = filter.has_database();
  if (has_database && filter.Check(text, replace_sensitive, result)) {
    ORVA_LOG(kTrace, "[OrvaUtils]DirtyWordsFilter, dirty_type = [{}], replace_string = [{}]",
             result->dirty_type, result->replace_string.text());
    return kSuccess;
  }
  if (has_database) {
    ORVA_LOG(kError, "[OrvaUtils]DirtyWordsFilter judge_user_input_name fail, input={}",
             text.text());
  } else {
    ORVA_LOG(kTrace, "[OrvaUtils]DirtyWordsFilter dirty check is not ready.");
  }
  if (QueryDirtyWords(text, result) == kSuccess) return kSuccess;

  ORVA_LOG(kError, "[OrvaUtils]ProcessDirtyCheckFail check fail because of [{}]",
           has_database ? "dirty check library internal error" : "dirty check not ready");
  const OrvaResult failure = has_database ? kFailure : kErrorUtilsDirtyWordsNotReady;
  const OrvaResult outcome = filter.Decide(text, WordFilter::kPass, failure, result);
  ORVA_LOG(kTrace, "[OrvaUtils]ProcessDirtyCheckFail {} due to config.",
           UncheckedTextOutcome(outcome, *result));
  return outcome;
}

OrvaResult OrvaUtilsImpl::QueryDirtyWords(const OrvaBaseString& text,
                                          OrvaDirtyWordsResult* result) {
  const bool full = use_full_dirty_words_;
  const ServerCall call{
      .name = "[OrvaUtils]DoQueryDirtyWords",
      .method = full ? "PublicServiceServer.CheckNameWords" : "DirtyLibraryServer.CheckNameWords",
      .request = "",
      .refusal = ", result = [{}]"};
  ::orva::CheckNameWordsRequest request;
  ::orva::CheckNameWordsResponse response;
  request.set_hvbid(CurrentAccount());
  request.add_input_list(text.text());
  ORVA_LOG(kTrace, "[OrvaUtils]DoQueryDirtyWords, use_full_dirty_words_ = [{}], req = [{}]",
           static_cast<int>(full), Redact(request.ShortDebugString()));
  const OrvaResult outcome = call.Ask(request, &response);
  if (outcome != kSuccess) return outcome;
  if (response.check_result_list().empty()) {
    return ORVA_FAIL(kErrorBadReply, "[OrvaUtils]DoQueryDirtyWords, check_result_list is empty");
  }
  const auto& check = response.check_result_list(0);
  if (check.replace_input().empty()) {
    return ORVA_FAIL(kErrorBadReply, "[OrvaUtils]DoQueryDirtyWords, replace_input is empty");
  }
  result->dirty_type = static_cast<uint32_t>(check.result_flag());
  result->replace_string = check.replace_input();
  return kSuccess;
}

OrvaResult OrvaUtilsImpl::GetLaunchAppParameters(uint32_t app_type, OrvaBaseString* parameters) {
  enum AppType : uint32_t { kGame = 1, kDedicatedServer = 2 };
  ORVA_LOG(kTrace, "[OrvaUtils]GetLaunchAppParameters, app_type = [{}]", app_type);
  if (parameters == nullptr) {
    return ORVA_FAIL(kErrorInvalidParam,
                     "[OrvaUtils]GetLaunchAppParameters, input param is invalid");
  }
  OrvaResult result = kFailure;
  if (app_type == kGame) {
    std::lock_guard lock(lock_);
    *parameters = launch_command_line_;
    result = kSuccess;
  } else if (app_type == kDedicatedServer) {
    OrvaDedicatedServerMgr& servers = OrvaDedicatedServerMgr::Instance();
    servers.Initialize();
    result = servers.GetLaunchDedicatedServerParam(CurrentGame(), parameters);
  }
  ORVA_LOG(kTrace, "[OrvaUtils]GetLaunchAppParameters, parameter = [{}]", Redact(*parameters));
  return result;
}

OrvaResult OrvaUtilsImpl::GetCountryCodeOfCurrentLoggedInIP(OrvaBaseString* country_code) {
  if (country_code == nullptr) {
    return ORVA_FAIL(kErrorInvalidParam,
                     "[OrvaUtils]GetCountryCodeOfCurrentLoggedInIP, input param is null");
  }
  if (OrvaSDKGlobal::Instance().IsPlatformOffline()) return kErrorPlatformOffline;
  {
    std::lock_guard lock(lock_);
    if (!country_code_.empty()) {
      *country_code = country_code_;
      return kSuccess;
    }
  }
  constexpr ServerCall kCall{
      .method = "UserProfileServer.GetIPCountryInfo", .request = "", .response = "", .failure = ""};
  ::orva::GetIPCountryInfoRequest request;
  ::orva::GetIPCountryInfoResponse response;
  FillSessionStamp(&request);
  const InvokeResult call = kCall.Invoke(request, &response);
  const std::string question = Redact(request.ShortDebugString());
  if (!call.ok) {
    return ORVA_FAIL(call.Result(),
                     "[OrvaUtils::GetCountryCodeOfCurrentLoggedInIP] fail {}, req:{}",
                     call.ResultCode(), question);
  }
  const bool success = response.result() == 0;
  ORVA_LOG(success ? kTrace : kError,
           "[OrvaUtils::GetCountryCodeOfCurrentLoggedInIP], req:{}, rsp:{}", question,
           Redact(response.ShortDebugString()));
  if (!success) return kErrorBadReply;
  std::lock_guard lock(lock_);
  country_code_ = response.country_code();
  *country_code = country_code_;
  return kSuccess;
}

}  // namespace pelmo
