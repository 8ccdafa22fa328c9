// The utilities service, with the operations that only the library itself may call.
#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>
#include <string>

#include "orva/utils.h"
#include "utils/crash_buffer.h"

namespace pelmo {

class OrvaUtilsImpl final : public OrvaUtils {
 public:
  static OrvaUtilsImpl& Instance();

  std::uint32_t GetTimeCountSinceGameLaunch() override;
  std::uint32_t GetTimeCountSinceComputerLaunch() override;
  std::uint32_t GetTimeFromServer() override;
  OrvaResult AsyncGetImageData(const OrvaBaseString& image_path, std::uint32_t scale_to_width,
                               std::uint32_t scale_to_height,
                               const OrvaBaseString& user_data) override;
  void GetResultText(OrvaResult result, OrvaBaseString* text) override;
  OrvaResult DirtyWordsFilter(const OrvaBaseString& text, bool replace_sensitive,
                              OrvaDirtyWordsResult* result) override;
  std::uint32_t GetFixedValue() override { return 1; }
  OrvaResult GetLaunchAppParameters(std::uint32_t app_type, OrvaBaseString* parameters) override;
  OrvaResult GetPlatformLanguageCode(OrvaBaseString* language_code) override;
  OrvaResult RegisterCrashCallback(OrvaCrashCallback callback) override;
  OrvaResult ClearCrashCallback() override;
  OrvaResult SetWarningMessageCallback(OrvaWarningCallback callback) override;
  OrvaResult GetCountryCodeOfCurrentLoggedInIP(OrvaBaseString* country_code) override;

  /// Calls the game's warning callback, if it has set one.
  void OutputWarningMessage(std::uint32_t level, const char* message);
  bool HasWarningMessageCallback() const { return warning_available_ && warning_callback_; }

  // Settings that the platform's client sends to a game when it connects
  void SetCrashDetailBufferSize(std::uint32_t size) { crash_detail_size_ = size; }
  void SetLaunchCommandLine(std::string command_line);
  void SetUseFullDirtyWords(bool use_full) { use_full_dirty_words_ = use_full; }

  /// `TickCount` at the game's start. It measures the time since then, which the machine's clock
  /// can't do: it may be set meanwhile.
  void SetLaunchTick(std::uint64_t tick) { launch_tick_ = tick; }

  /// Warnings are for the game's developers.
  void SetWarningOutputAvailable(bool available) { warning_available_ = available; }

 private:
  OrvaUtilsImpl() = default;
  OrvaResult QueryDirtyWords(const OrvaBaseString& text, OrvaDirtyWordsResult* result);

  mutable std::mutex lock_;  // guards the texts and the crash areas
  std::string launch_command_line_;
  std::string country_code_;
  OrvaCrashBufferImpl crash_comment_;
  OrvaCrashBufferImpl crash_detail_;

  std::atomic<std::uint64_t> launch_tick_ = 0;
  std::atomic<std::uint32_t> crash_detail_size_ = 0;  // 0: crash callbacks are off
  std::atomic<bool> use_full_dirty_words_ = false;
  std::atomic<OrvaCrashCallback> crash_callback_ = nullptr;
  std::atomic<OrvaWarningCallback> warning_callback_ = nullptr;
  std::atomic<bool> warning_available_ = false;
};

}  // namespace pelmo
