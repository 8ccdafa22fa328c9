#include "utils/utils.h"

#include "base/common.h"
#include "base/log.h"
#include "base/redact.h"
#include "core/operation.h"
#include "core/platform_info.h"
#include "core/sdk_global.h"
#include "http/http_text.h"
#include "platform/clock.h"
#include "service/server_time.h"
#include "utils/image_loader.h"

namespace pelmo {
namespace {

bool IsWebAddress(std::string_view text) {
  const std::string start = LowerCase(text.substr(0, 8));
  return start.starts_with("http://") || start.starts_with("https://");
}

}  // namespace

OrvaUtils& OrvaUtils::Instance() { return OrvaUtilsImpl::Instance(); }

OrvaUtilsImpl& OrvaUtilsImpl::Instance() {
  static OrvaUtilsImpl& utils = *new OrvaUtilsImpl;
  return utils;
}

uint32_t OrvaUtilsImpl::GetTimeCountSinceGameLaunch() {
  auto time_count = static_cast<uint32_t>((platform::TickCount() - launch_tick_) / 1000);
  ORVA_LOG(kTrace, "[OrvaUtils]GetTimeCountSinceGameLaunch, time_count = [{}]", time_count);
  return time_count;
}

uint32_t OrvaUtilsImpl::GetTimeCountSinceComputerLaunch() {
  auto time_count = static_cast<uint32_t>(platform::TickCount() / 1000);
  ORVA_LOG(kTrace, "[OrvaUtils]GetTimeCountSinceComputerLaunch, time_count = [{}]", time_count);
  return time_count;
}

uint32_t OrvaUtilsImpl::GetTimeFromServer() {
  const uint32_t now = GetServerTime();
  ORVA_LOG(kTrace, "[OrvaUtils]GetTimeFromServer, current_server_time = [{}]", now);
  return now;
}

OrvaResult OrvaUtilsImpl::AsyncGetImageData(const OrvaBaseString& image_path,
                                            uint32_t scale_to_width, uint32_t scale_to_height,
                                            const OrvaBaseString& user_data) {
  ORVA_LOG(kTrace,
           "[OrvaUtils]AsyncGetImageData, image_path = [{}], scale_to_width = [{}], "
           "scale_to_height = [{}], user_data = [{}]",
           Redact(image_path), scale_to_width, scale_to_height, user_data.text());
  if (OrvaSDKGlobal::Instance().IsPlatformOffline()) return kErrorPlatformOffline;
  if (image_path.empty()) {
    ORVA_LOG(kTrace, "[OrvaUtils]AsyncGetImageData, image path null");
    return kErrorUtilsImagePathNull;
  }

  ImageRequest request{.path = image_path.text(),
                       .width = scale_to_width,
                       .height = scale_to_height,
                       .user_data = std::string(user_data)};
  if (!Common::PathExists(request.path)) {
    request.from_web = IsWebAddress(request.path);
    if (!request.from_web) {
      ORVA_LOG(kTrace,
               "[OrvaUtils]AsyncGetImageData, image_path[{}] is not a validlocal path or web url",
               request.path);
      return kErrorUtilsImagePathInvalid;
    }
  }
  return PostOperation([request] { DoGetImageData(request); });
}

void OrvaUtilsImpl::GetResultText(OrvaResult result, OrvaBaseString* text) {
  if (text != nullptr) *text = ResultText(result);
}

OrvaResult OrvaUtilsImpl::GetPlatformLanguageCode(OrvaBaseString* language_code) {
  if (language_code == nullptr) {
    ORVA_LOG(kError, "[OrvaUtils]GetPlatformLanguageCode, input param is invalid");
    OutputWarningMessage(0, "[GetPlatformLanguageCode], input param is invalid");
    return kErrorInvalidParam;
  }
  OrvaPlatformInfo::Instance().GetPlatformLanguage(language_code);
  if (language_code->empty()) {
    ORVA_LOG(kError, "[OrvaUtils]GetPlatformLanguageCode, language code is not exist");
    OutputWarningMessage(0, "[GetPlatformLanguageCode], get platform language code failed");
    *language_code = "zh_CN";
  }
  ORVA_LOG(kTrace, "[OrvaUtils]GetPlatformLanguageCode, language_code = [{}]",
           language_code->text());
  return kSuccess;
}

void OrvaUtilsImpl::SetLaunchCommandLine(std::string command_line) {
  std::lock_guard lock(lock_);
  launch_command_line_ = std::move(command_line);
}

OrvaResult OrvaUtilsImpl::RegisterCrashCallback(OrvaCrashCallback callback) {
  uint32_t detail_size = crash_detail_size_;
  if (detail_size == 0) {
    return ORVA_FAIL(kErrorCrashCallbackOff, "[OrvaUtils] RegisterCrashCallback, switch off");
  }
  std::lock_guard lock(lock_);
  if (!crash_comment_)
    crash_comment_ = OrvaCrashBufferImpl(OrvaCrashSender::NewData("comment", 128));
  if (!crash_comment_) {
    return ORVA_FAIL(kErrorCrashDataTooLarge,
                     "[OrvaUtils] RegisterCrashCallback, allocate comment fail");
  }
  if (!crash_detail_)
    crash_detail_ = OrvaCrashBufferImpl(OrvaCrashSender::NewData("detail", detail_size));
  if (!crash_detail_) {
    return ORVA_FAIL(kErrorCrashDataTooLarge,
                     "[OrvaUtils] RegisterCrashCallback, allocate detail fail");
  }
  crash_callback_ = callback;
  return kSuccess;
}

OrvaResult OrvaUtilsImpl::ClearCrashCallback() {
  crash_callback_ = nullptr;
  return kSuccess;
}

OrvaResult OrvaUtilsImpl::SetWarningMessageCallback(OrvaWarningCallback callback) {
  if (callback == nullptr) {
    return ORVA_FAIL(kErrorInvalidParam,
                     "[OrvaUtils]SetWarningMessageCallback, input param is invalid");
  }
  ORVA_LOG(kTrace, "[OrvaUtils]SetWarningMessageCallback");
  warning_callback_ = callback;
  if (warning_available_) {
    ORVA_LOG(kTrace, "[OrvaUtils]SetWarningMessageCallback, output warning message is available");
  }
  return kSuccess;
}

void OrvaUtilsImpl::OutputWarningMessage(uint32_t level, const char* message) {
  if (message == nullptr) {
    ORVA_LOG(kTrace, "[OrvaUtils]OutputWarningMessage, input param is invalid");
    return;
  }
  ORVA_LOG(kTrace, "[OrvaUtils]OutputWarningMessage, level = [{}], msg = [{}]", level, message);
  if (HasWarningMessageCallback()) warning_callback_.load()(level, message);
}

}  // namespace pelmo
