// Additional content (DLC) of a game: what there is, what the player has of it, and how he gets it
// and gets rid of it. It takes the platform's client.
//
// In a game:
//
//   OrvaDlcInitInfo info;
//   info.game_id = 2000123;
//   OrvaDlcHelper& content = OrvaDlcHelper::Instance();
//   content.Initialize(&info);
//   content.AsyncCheckAllDlcsStateReady("");
//
// A `CheckAllDlcsStateReadyResult` comes as soon as the platform has sent its list. From then on
// the other operations answer from it.
//
// In the platform's program ("orva/platform_side.h"), for each game:
//
//  1. `Initialize` with `is_platform` 1 and a `folder_path` that ends with "/": without that it
//     means the folder above. There the file "dlc\InstallFile.conf" keeps what is installed. No
//     other game may have the same folder. Each player has his own: when another one comes, call it
//     with his and with `reload` 1, then `SyncDlcInfoToGame`.
//  2. `SetDlcInfoJson`, with what the store says. Games that have asked already get their list now.
//  3. Its listener hears `ORVA_GT_INSTALL_DLC`. It answers with `ORVA_TG_START_INSTALL_DLC_RESULT`,
//     installs, meanwhile sends `ORVA_TG_INSTALL_DLC_PROGRESS`, and writes the file. Then it calls
//     `Initialize` again with `reload` 1 and `SyncDlcInfoToGame`, and last it sends
//     `ORVA_TG_INSTALL_DLC_RESULT`.
//
// The file is JSON. What is missing in an entry is 0, empty or false; larger numbers are texts:
//
//   {"dlc_install_list": [{"dlc_id": "1001", "install_path": "/content/1001", "version": "1.0.0.1",
//     "version_num": "281474976710657", "product_id": 7,
//     "install_list": [{"user_id": "700001", "is_installed": true, "install_time":
//     "2026-12-23"}]}]}
//
// Removals are done here, by the content's own uninstall program: "install-config.ini" in its
// folder names it, as "uninstall_post_event" in the section "UnInstallConfig".
#pragma once

#include <cstdint>

#include "orva/base_string.h"
#include "orva/event.h"
#include "orva/export.h"
#include "orva/id.h"
#include "orva/result.h"

namespace pelmo {

struct OrvaDlcInfo {
  OrvaDlcID dlc_id = 0;
  OrvaGameID game_id = 0;
  OrvaBaseString version;  // "1.0.2.7"
  OrvaBaseString name;
  OrvaBaseString description;
  double original_price = 0;
  double discount_price = 0;
};

/// What the platform's program sees.
struct OrvaHvbDlcInfo : OrvaDlcInfo {
  std::int32_t product_id = 0;  // the store's; -1 is none
  bool installed = false;
  std::uint64_t version_number = 0;  // 16 bits for each part
  OrvaBaseString install_path;
  OrvaBaseString install_time;
  OrvaBaseString sub_path;
  std::uint64_t total_bytes = 0;  // of a download that is not complete
  std::uint64_t finished_bytes = 0;
  std::uint64_t download_version_number = 0;
  bool need_download = false;
};

#pragma pack(push, 1)

struct OrvaDlcInitInfo {
  std::uint8_t reload = 0;       // the platform's program only: read the file again
  std::uint8_t is_platform = 0;  // 1 in the platform's program
  OrvaID player = 0;             // a game's player; 0: the last one, or who is signed in
  OrvaGameID game_id = 0;
  char16_t folder_path[512] = {};  // the platform's program only; ends with a zero
};

#pragma pack(pop)

static_assert(sizeof(OrvaDlcInitInfo) == 1042);

struct CheckAllDlcsStateReadyResult : OrvaEvent<kCheckAllDlcsStateReadyResult> {};

// Content has come or gone, or it could not: also when the platform has begun it by itself. How it
// ended stands in the `result` of these classes, not in that of `EventBase`.

struct DlcInstallFinished : OrvaEvent<kDlcInstallFinished> {
  OrvaDlcID dlc_id = 0;
  OrvaResult result = kErrorDlcInstallFailed;
};

struct DlcUninstallFinished : OrvaEvent<kDlcUninstallFinished> {
  OrvaDlcID dlc_id = 0;
  OrvaResult result = static_cast<OrvaResult>(1025002);
};

/// For games.
class IOrvaDlcHelper {
 public:
  /// Always `kSuccess`. Answered by a `CheckAllDlcsStateReadyResult`, when there is a list; of
  /// several calls that wait for it, only the last one is.
  virtual OrvaResult AsyncCheckAllDlcsStateReady(const OrvaBaseString& user_data) = 0;
  /// Whether the player has it. `installed_path` may be null.
  virtual bool IsDlcInstalled(OrvaDlcID dlc_id, OrvaBaseString* installed_path) = 0;
  virtual std::uint32_t GetDlcCount() = 0;
  /// Of all that there is, from index 0.
  virtual bool GetDlcInfo(std::uint32_t index, OrvaDlcInfo* dlc_info) = 0;

  // One at a time, and false where the platform cannot be reached. True means that the event comes,
  // also when the platform goes away meanwhile.

  /// Answered by a `DlcInstallFinished`. Where the player has it already, that comes at once,
  /// without the `user_data`.
  virtual bool AsyncInstallDlc(OrvaDlcID dlc_id, const OrvaBaseString& user_data) = 0;
  /// Answered by a `DlcUninstallFinished`.
  virtual bool AsyncRemoveDlc(OrvaDlcID dlc_id, const OrvaBaseString& user_data) = 0;

 protected:
  ~IOrvaDlcHelper() = default;
};

class IOrvaSDKDlcHelper : public IOrvaDlcHelper {
 public:
  /// In a game, false says only that the platform is not there yet: it is asked when it comes. In
  /// the platform's program, that there is no file which can be read.
  virtual bool Initialize(const OrvaDlcInitInfo* init) = 0;

  // For the platform's program only.

  virtual std::uint32_t GetHvbDlcCount(OrvaID player) = 0;
  /// For player 0 it says whether anybody has it.
  virtual bool GetHvbDlcInfo(OrvaID player, std::uint32_t index, OrvaHvbDlcInfo* dlc_info) = 0;
  /// Removes what the player has, and tells his game. True is answered by a `DlcUninstallFinished`.
  virtual bool RemoveDlc(OrvaDlcID dlc_id, OrvaID player) = 0;
  /// Only notes that nobody has it any more.
  virtual bool RemoveDlcInfo(OrvaDlcID dlc_id) = 0;
  /// {"data": {"dlc_list": [{"id": "1001", "name", "description", "original_price": 9.99,
  /// "discount_price", "branch_id": 7, "version": "1.0.0.1"}]}}
  virtual void SetDlcInfoJson(OrvaGameID game_id, const char* json_text) = 0;
  virtual void SaveAllDlcInstallFiles() = 0;

  virtual ~IOrvaSDKDlcHelper() = default;
};

class OrvaDlcHelper : public IOrvaSDKDlcHelper {
 public:
  ORVA_API static OrvaDlcHelper& Instance();

  /// Sends the game its list. False when no process of the game is connected.
  virtual bool SyncDlcInfoToGame(OrvaGameID game_id) = 0;
};

}  // namespace pelmo
