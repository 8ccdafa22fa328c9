// Facts about the running library that components everywhere ask for: which side it serves, how it
// was started, whether the platform can be reached, what runs.
//
// A game starts with the values below. The components that learn more set them here: the platform's
// client, for one, tells them to a game when it connects.
#pragma once

#include <atomic>
#include <cstdint>

namespace pelmo {

inline constexpr uint32_t kGameSide = 1;
inline constexpr uint32_t kPlatformSide = 2;

inline constexpr uint32_t kPlatformOnline = 1;
inline constexpr uint32_t kPlatformOffline = 2;

class OrvaSDKGlobal {
 public:
  static OrvaSDKGlobal& Instance();

  void SetOrvaSDKType(uint32_t type);
  uint32_t GetOrvaSDKType() const { return sdk_type_; }  // 0 before the start
  void SetPlatformSystemState(uint32_t state);
  uint32_t GetPlatformSystemState() const { return platform_state_; }
  /// How the game was started: by its developers, or against a platform of their own.
  void SetModes(bool dev_mode, bool moc_mode);
  bool IsDevMode() const { return dev_mode_; }
  bool IsMocMode() const { return moc_mode_; }
  bool IsPlatformOffline() const { return platform_state_ == kPlatformOffline; }

 private:
  std::atomic<uint32_t> sdk_type_ = 0;
  std::atomic<bool> dev_mode_ = false;
  std::atomic<bool> moc_mode_ = false;
  std::atomic<uint32_t> platform_state_ = kPlatformOnline;
};

}  // namespace pelmo
