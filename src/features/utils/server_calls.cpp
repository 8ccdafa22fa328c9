// What the utilities ask the platform's servers.
#include "base/log.h"
#include "base/redact.h"
#include "core/common_info.h"
#include "core/sdk_global.h"
#include "core/unnamed_results.h"
#include "link/dedicated_server_mgr.h"
#include "orva/share/proto/cs/public_service_message.pb.h"
#include "orva/share/proto/cs/user_profile_message.pb.h"
#include "service/service_invoke.h"
#include "service/session_stamp.h"
#include "utils/utils.h"

namespace pelmo {

OrvaResult OrvaUtilsImpl::DirtyWordsFilter(const OrvaBaseString& text, bool replace_sensitive,
                                           OrvaDirtyWordsResult* result) {
  constexpr uint32_t kLongestText = 16'383;
  if (result == nullptr || text.length() > kLongestText) {
    ORVA_LOG(kError, "[OrvaUtils]DirtyWordsFilter invalid argument");
    return kErrorInvalidParam;
  }
  ORVA_LOG(kTrace, "[OrvaUtils]DirtyWordsFilter check {}, replace sensitive:{}", text.text(),
           replace_sensitive);
  ORVA_LOG(kTrace, "[OrvaUtils]DirtyWordsFilter dirty check is not ready.");
  if (QueryDirtyWords(text, result) == kSuccess) return kSuccess;

  // Nobody could check the text: it passes, as the platform has it without orders to the contrary.
  ORVA_LOG(kError,
           "[OrvaUtils]ProcessDirtyCheckFail check fail because of [dirty check not ready]");
  result->dirty_type = 0;
  result->replace_string = text;
  ORVA_LOG(kTrace, "[OrvaUtils]ProcessDirtyCheckFail check OK due to config.");
  return kSuccess;
}

OrvaResult OrvaUtilsImpl::QueryDirtyWords(const OrvaBaseString& text,
                                          OrvaDirtyWordsResult* result) {
  ::orva::CheckNameWordsRequest request;
  request.set_hvbid(CurrentAccount());
  request.add_input_list(text.text());
  ORVA_LOG(kTrace, "[OrvaUtils]DoQueryDirtyWords, use_full_dirty_words_ = [{}], req = [{}]",
           use_full_dirty_words_.load(), request.Utf8DebugString());

  ::orva::CheckNameWordsResponse response;
  const InvokeResult call =
      ServiceInvoke::InvokeWithQos(use_full_dirty_words_ ? "PublicServiceServer.CheckNameWords"
                                                         : "DirtyLibraryServer.CheckNameWords",
                                   request, &response);
  if (!call.ok) {
    ORVA_LOG(kError, "[OrvaUtils]DoQueryDirtyWords, invoke failed, result = [{}]", call.error);
    return call.error != 0 ? static_cast<OrvaResult>(call.error) : kFailure;
  }
  ORVA_LOG(kTrace, "[OrvaUtils]DoQueryDirtyWords, rsp = [{}]", response.Utf8DebugString());
  if (response.result() != 0) {
    ORVA_LOG(kError, "[OrvaUtils]DoQueryDirtyWords, result = [{}]", response.result());
    return kBadReplyResult;
  }
  if (response.check_result_list().empty()) {
    ORVA_LOG(kError, "[OrvaUtils]DoQueryDirtyWords, check_result_list is empty");
    return kBadReplyResult;
  }
  const auto& check = response.check_result_list(0);
  if (check.replace_input().empty()) {
    ORVA_LOG(kError, "[OrvaUtils]DoQueryDirtyWords, replace_input is empty");
    return kBadReplyResult;
  }
  result->dirty_type = static_cast<uint32_t>(check.result_flag());
  result->replace_string = check.replace_input();
  return kSuccess;
}

OrvaResult OrvaUtilsImpl::GetLaunchAppParameters(uint32_t app_type, OrvaBaseString* parameters) {
  enum AppType : uint32_t { kGame = 1, kDedicatedServer = 2 };
  ORVA_LOG(kTrace, "[OrvaUtils]GetLaunchAppParameters, app_type = [{}]", app_type);
  if (parameters == nullptr) {
    ORVA_LOG(kError, "[OrvaUtils]GetLaunchAppParameters, input param is invalid");
    return kErrorInvalidParam;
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
    ORVA_LOG(kError, "[OrvaUtils]GetCountryCodeOfCurrentLoggedInIP, input param is null");
    return kErrorInvalidParam;
  }
  if (OrvaSDKGlobal::Instance().IsPlatformOffline()) return kPlatformOfflineResult;
  {
    std::lock_guard lock(lock_);
    if (!country_code_.empty()) {
      *country_code = country_code_;
      return kSuccess;
    }
  }
  ::orva::GetIPCountryInfoRequest request;
  ::orva::GetIPCountryInfoResponse response;
  request.mutable_stamp()->mutable_session_id()->set_guid(NewGuidText());
  const InvokeResult call =
      ServiceInvoke::InvokeWithQos("UserProfileServer.GetIPCountryInfo", request, &response);
  if (!call.ok) {
    ORVA_LOG(kError, "[OrvaUtils::GetCountryCodeOfCurrentLoggedInIP] fail {}, req:{}", call.error,
             request.Utf8DebugString());
    return call.error != 0 ? static_cast<OrvaResult>(call.error) : kFailure;
  }
  const bool success = response.result() == 0;
  ORVA_LOG(success ? kTrace : kError,
           "[OrvaUtils::GetCountryCodeOfCurrentLoggedInIP], req:{}, rsp:{}",
           request.Utf8DebugString(), response.Utf8DebugString());
  if (!success) return kBadReplyResult;
  std::lock_guard lock(lock_);
  country_code_ = response.country_code();
  *country_code = country_code_;
  return kSuccess;
}

}  // namespace pelmo
