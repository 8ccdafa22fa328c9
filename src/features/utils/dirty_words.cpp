// The word filter of the platform utilities.
#include "base/log.h"
#include "base/redact.h"
#include "core/operation.h"
#include "core/sdk_global.h"
#include "orva/callback_mgr.h"
#include "orva/share/proto/cs/public_service_message.pb.h"
#include "platform/clock.h"
#include "platform/random.h"
#include "service/qos.h"
#include "service/service_wrapper.h"
#include "utils/platform_utils.h"
#include "utils/word_filter.h"

namespace pelmo {
namespace {

std::string Method(bool full, std::string_view name) {
  return fmt::format("{}.{}", full ? "PublicServiceServer" : "DirtyLibraryServer", name);
}

bool QueryConfig(bool full) {
  ::orva::GetCheckDirtyWordsConfigRequest request;
  request.set_hvbid(CurrentAccount());
  request.set_gameid(CurrentGame());
  ::orva::GetCheckDirtyWordsConfigResponse response;
  OrvaServiceWrapper service;
  if (!service.Request(Method(full, "GetCheckDirtyWordsConfig"), request, &response)) {
    return ORVA_FAIL(false,
                     "[OrvaPlatformUtilsImpl]DoGetDirtyWordsCheckDatabase request config fail, "
                     "curl code = {}, http code = {}",
                     service.transfer_error(), service.result_code());
  }
  if (response.result() != 0) {
    return ORVA_FAIL(false,
                     "[OrvaPlatformUtilsImpl]DoGetDirtyWordsCheckDatabase request config response "
                     "fail {} {}",
                     Redact(response.error_msg()), response.result());
  }
  ORVA_LOG(kTrace, "[OrvaPlatformUtilsImpl]DoGetDirtyWordsCheckDatabase config = {}",
           static_cast<int>(response.config()));
  WordFilter::Instance().SetPolicy(response.config());
  return true;
}

bool Download(bool full, std::string* database) {
  constexpr uint64_t kLargestDatabase = 64 << 20;
  ::orva::DownloadDirtyWordsLibRequest request;
  request.set_hvbid(CurrentAccount());
  request.set_version(0);
  request.set_gameid(CurrentGame());
  ::orva::DownloadDirtyWordsLibResponse response;
  OrvaServiceWrapper service(true);
  service.SetLargestReply(kLargestDatabase);
  if (!service.Request(Method(full, "DownloadDirtyWordsLib"), request, &response)) {
    return ORVA_FAIL(false,
                     "[OrvaPlatformUtilsImpl]DoGetDirtyWordsCheckDatabase request fail, curl code "
                     "= {} http code = {}",
                     service.transfer_error(), service.result_code());
  }
  if (response.result() != 0) {
    return ORVA_FAIL(false,
                     "[OrvaPlatformUtilsImpl]DoGetDirtyWordsCheckDatabase rsp get fail, {} {}",
                     Redact(response.error_msg()), response.result());
  }
  *database = std::move(*response.mutable_lib_content());
  ORVA_LOG(kTrace,
           "[OrvaPlatformUtilsImpl]DoGetDirtyWordsCheckDatabase get database success, size = {}",
           database->size());
  return true;
}

}  // namespace

OrvaResult OrvaPlatformUtilsImpl::AsyncSetupDirtyWordsFilter(const OrvaBaseString& user_data) {
  if (closed_) return kFailure;
  ORVA_LOG(kTrace, "[OrvaPlatformUtilsImpl]AsyncSetupDirtyWordsFilter");
  if (dirty_setup_running_.exchange(true)) {
    ORVA_LOG(kWarning, "[OrvaPlatformUtilsImpl]AsyncSetupDirtyWordsFilter already doing");
    return kFailure;
  }
  return PostOperation([self = shared_from_this(), user_data] {
    std::string database;
    const bool is_ready =
        self->DoGetDirtyWordsCheckDatabase(OrvaSDKGlobal::Instance().IsMocMode(), &database) &&
        self->SetupDirtyCheckUtility(database);
    self->dirty_setup_running_ = false;
    auto event = NewEvent<OrvaPlatformDirtyWordsFilterSetupResult>(user_data);
    event->result = is_ready ? kSuccess : kFailure;
    CallbackMgr::Instance().FireEvent(std::move(event));
  });
}

bool OrvaPlatformUtilsImpl::DoGetDirtyWordsCheckDatabase(bool full, std::string* database) {
  constexpr int kAttempts = 10;
  ORVA_LOG(kTrace, "[OrvaPlatformUtilsImpl]DoGetDirtyWordsCheckDatabase, full = {}", full);
  if (!QueryConfig(full)) return false;
  for (int attempt = 0; attempt < kAttempts; ++attempt) {
    const std::chrono::seconds pause(platform::SmallRandom() % 5 * 30 + 30);
    if (attempt > 0 && WaitForStop(pause)) return false;
    ORVA_LOG(kTrace, "[OrvaPlatformUtilsImpl]DoGetDirtyWordsCheckDatabase, iteration={}", attempt);
    if (Download(full, database)) return true;
  }
  return false;
}

bool OrvaPlatformUtilsImpl::SetupDirtyCheckUtility(const std::string& database) {
  const uint64_t start = platform::TickCount();
  if (!WordFilter::Instance().Load(database)) {
    return ORVA_FAIL(false, "[OrvaPlatformUtilsImpl]SetupDirtyCheckUtility, init failed {}", -1);
  }
  const auto duration = static_cast<int32_t>(platform::TickCount() - start);
  Qos::Instance().Report({.kind = 22403, .integers = {1, 1, duration}});
  ORVA_LOG(kTrace, "[OrvaPlatformUtilsImpl]SetupDirtyCheckUtility, now ready to dirty words check");
  return true;
}

OrvaResult OrvaPlatformUtilsImpl::DirtyWordsFilter(const OrvaBaseString& text,
                                                   bool replace_sensitive,
                                                   OrvaDirtyWordsCheckResult* result) {
  constexpr uint32_t kLongestText = 16'383;
  if (closed_) return kFailure;
  ORVA_LOG(kTrace, "[OrvaPlatformUtilsImpl]DirtyWordsFilter");
  if (result == nullptr || text.length() > kLongestText) {
    return ORVA_FAIL(kErrorInvalidParam,
                     "[OrvaPlatformUtilsImpl]DirtyWordsFilter invalid argument");
  }
  ORVA_LOG(kTrace, "[OrvaPlatformUtilsImpl]DirtyWordsFilter check {}, replace sensitive:{}",
           text.text(), replace_sensitive);
  if (!WordFilter::Instance().has_database()) {
    ORVA_LOG(kTrace, "[OrvaPlatformUtilsImpl]DirtyWordsFilter dirty check is not ready.");
    return ProcessDirtyCheckFail(text, result);
  }
  if (!WordFilter::Instance().Check(text, replace_sensitive, result)) {
    ORVA_LOG(kError, "[OrvaPlatformUtilsImpl]DirtyWordsFilter uic_check fail {}, input= {}", -1,
             text.text());
    return ProcessDirtyCheckFail(text, result);
  }
  ORVA_LOG(kTrace, "[OrvaPlatformUtilsImpl]DirtyWordsFilter, dirty_type = {}, replace_string = {}",
           result->dirty_type, result->replace_string.text());
  return kSuccess;
}

OrvaResult OrvaPlatformUtilsImpl::ProcessDirtyCheckFail(const OrvaBaseString& text,
                                                        OrvaDirtyWordsCheckResult* result) {
  const bool has_database = WordFilter::Instance().has_database();
  ORVA_LOG(kError, "[OrvaPlatformUtilsImpl]ProcessDirtyCheckFail check fail because of {}",
           has_database ? "internal error" : "db hasn't been downloaded");
  const OrvaResult failure = has_database ? kFailure : kErrorUtilsDirtyWordsNotReady;
  const OrvaResult outcome =
      WordFilter::Instance().Decide(text, WordFilter::kFail, failure, result);
  ORVA_LOG(kError, "[OrvaPlatformUtilsImpl]ProcessDirtyCheckFail {} due to config.",
           UncheckedTextOutcome(outcome, *result));
  return outcome;
}

}  // namespace pelmo
