// The few values that one component learns and many others need, such as the player's number.
//
// The game's own process fills them at start and after the sign-in, and the platform client's
// initialization message brings the rest. Until then a value is 0 or empty.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>

#include "base/guarded.h"
#include "orva/id.h"

namespace pelmo {

enum class IntKey : uint32_t {
  kSdkType = 10,  // 1 game side, 2 platform side
  kServicePort = 11,
  kStartTime = 1002,  // of OrvaInitialize, in seconds since 1970
};

enum class LongKey : uint32_t {
  kAccount = 10,  // the player's platform account
  kGame = 11,
  kPlayer = 1000,        // who is signed in
  kStorageQuota = 1001,  // in units of 1,024 bytes
};

enum class TextKey : uint32_t {
  kServiceHost = 10,
  kPlayerName = 11,
  kWebTicket = 18,
  kBusinessTicket = 19,
};

enum class FolderKey : uint32_t {
  kUserDataFolder = 10,
  kPlatformFolder = 1000,
  kGameFolder = 1001,
  kCloudRootFolder = 1002,
};

class CommonInfo {
 public:
  static CommonInfo& Instance();

  bool SetIntValue(IntKey key, uint32_t value);
  bool SetLongValue(LongKey key, uint64_t value);
  /// An empty text is refused: the old one stays.
  bool SetStringValue(TextKey key, std::string_view value);
  bool SetWStringValue(FolderKey key, std::string_view value);
  // Make a text empty again.
  void Clear(TextKey key);
  void Clear(FolderKey key);

  uint32_t GetIntValue(IntKey key) const;
  uint64_t GetLongValue(LongKey key) const;
  std::string GetStringValue(TextKey key) const;
  std::string GetWStringValue(FolderKey key) const;

 private:
  Guarded<std::map<IntKey, uint32_t>> ints_;
  Guarded<std::map<LongKey, uint64_t>> longs_;
  Guarded<std::map<TextKey, std::string>> texts_;
  Guarded<std::map<FolderKey, std::string>> folders_;
};

// Each of them is 0 while it is not known.
inline OrvaID CurrentPlayer() { return CommonInfo::Instance().GetLongValue(LongKey::kPlayer); }
inline OrvaGameID CurrentGame() { return CommonInfo::Instance().GetLongValue(LongKey::kGame); }
inline uint64_t CurrentAccount() { return CommonInfo::Instance().GetLongValue(LongKey::kAccount); }

}  // namespace pelmo
