// Additional content (DLC) of a game: lists it, tells which of it is installed for the player,
// installs and removes it. All of this needs the platform's client.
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
// the other operations answer from that list. It doesn't say which goods ("orva/payment.h")
// a player has to buy for a piece of content: ask the operator.
//
// In the platform's program ("orva/platform_side.h"), for each game:
//
//  1. Call `Initialize` with `is_platform` 1 and a `folder_path` that ends with "/"; without the
//     "/" it means the folder above. The file "dlc/InstallFile.conf" in that folder records the
//     installed content. Each game and each player needs a folder of its own. When another player
//     signs in, call `Initialize` with the new player's folder and with `reload` 1, then
//     `SyncDlcInfoToGame`. A removal also updates the files of the other players, who shared the
//     content. The library finds them when the players' folders differ in one of their last three
//     names only, as "PLAYERS/700001/2000123/" and "PLAYERS/700002/2000123/" do.
//  2. Call `SetDlcInfoJson` with the store's list, and only then `AddGame`: a game that asks
//     earlier takes the installed content for the complete list. Games that have asked already get
//     their list now.
//  3. When the program's listener gets `ORVA_GT_INSTALL_DLC`, answer with
//     `ORVA_TG_START_INSTALL_DLC_RESULT`, install the content, send `ORVA_TG_INSTALL_DLC_PROGRESS`
//     meanwhile, and write the file. Then call `Initialize` again with `reload` 1, call
//     `SyncDlcInfoToGame`, and at last send `ORVA_TG_INSTALL_DLC_RESULT`. The request may also name
//     content that has been installed before, and whose files are damaged or gone. None comes while
//     content is being removed: the game is told then that the installation has failed.
//
// The file is JSON. Members that are missing in an entry are 0, empty or false; larger numbers are
// texts:
//
//   {"dlc_install_list": [{"dlc_id": "1001", "install_path": "/content/1001", "version": "1.0.0.1",
//     "version_num": "281474976710657", "product_id": 7,
//     "install_list": [{"user_id": "700001", "is_installed": true, "install_time":
//     "2026-12-23"}]}]}
//
// Content whose `install_path` is a missing or empty folder isn't installed, whatever the file
// says. Its entry stays, since the folder may lie on a drive that is mounted later.
//
// The library removes content by running the content's own uninstall program, which
// "install-config.ini" in the content's folder names as "uninstall_post_event" in the section
// "UnInstallConfig". Content without such a program counts as removed, but its files stay on the
// disk, unless the setting "remove_files" in "[content]" of "orva.cfg" is 1. From the beginning of
// a removal the content isn't installed any more, for any player of the machine. It stays so when
// the removal fails or breaks off, so that it can be installed anew.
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

/// The same with what only the platform's program needs.
struct OrvaHvbDlcInfo : OrvaDlcInfo {
  std::int32_t product_id = 0;  // the number in the store; -1 when there is none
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
  OrvaID player = 0;             // in a game; 0: the last one, or the player who is signed in
  OrvaGameID game_id = 0;
  char16_t folder_path[512] = {};  // the platform's program only; ends with a zero
};

#pragma pack(pop)

static_assert(sizeof(OrvaDlcInitInfo) == 1042);

struct CheckAllDlcsStateReadyResult : OrvaEvent<kCheckAllDlcsStateReadyResult> {};

// An installation or a removal has ended, also one that the platform has begun by itself. The
// outcome stands in the `result` of these classes, not in that of `EventBase`.

struct DlcInstallFinished : OrvaEvent<kDlcInstallFinished> {
  OrvaDlcID dlc_id = 0;
  OrvaResult result = kErrorDlcInstallFailed;
};

struct DlcUninstallFinished : OrvaEvent<kDlcUninstallFinished> {
  OrvaDlcID dlc_id = 0;
  OrvaResult result = static_cast<OrvaResult>(1025002);
};

/// The operations for games.
class IOrvaDlcHelper {
 public:
  // Other interfaces derive from this one: it never gets another operation.

  /// Always `kSuccess`. Answered by a `CheckAllDlcsStateReadyResult` as soon as there is a list.
  /// When several calls wait for the list, only the last one is answered.
  virtual OrvaResult AsyncCheckAllDlcsStateReady(const OrvaBaseString& user_data) = 0;
  /// Whether the content is installed for the player. `installed_path` may be null.
  virtual bool IsDlcInstalled(OrvaDlcID dlc_id, OrvaBaseString* installed_path) = 0;
  virtual std::uint32_t GetDlcCount() = 0;
  /// Describes one of the `GetDlcCount` pieces of content, installed or not, from index 0.
  virtual bool GetDlcInfo(std::uint32_t index, OrvaDlcInfo* dlc_info) = 0;

  // Only one installation or removal can be under way. False when there is one already, or when the
  // platform can't be reached. True means that the event comes, even if the platform ends
  // meanwhile.

  /// Answered by a `DlcInstallFinished`. When the content is installed already, that comes at once,
  /// without the `user_data`. Content whose folder is missing or empty is installed anew.
  virtual bool AsyncInstallDlc(OrvaDlcID dlc_id, const OrvaBaseString& user_data) = 0;
  /// Answered by a `DlcUninstallFinished`.
  virtual bool AsyncRemoveDlc(OrvaDlcID dlc_id, const OrvaBaseString& user_data) = 0;

 protected:
  ~IOrvaDlcHelper() = default;
};

class IOrvaSDKDlcHelper : public IOrvaDlcHelper {
 public:
  // Other interfaces derive from this one: it never gets another operation.

  /// In a game, false only means that the platform isn't connected yet: it is asked as soon as it
  /// is. In the platform's program, false means that there is no readable file.
  virtual bool Initialize(const OrvaDlcInitInfo* init) = 0;

  // For the platform's program only.

  virtual std::uint32_t GetHvbDlcCount(OrvaID player) = 0;
  /// With player 0, `installed` tells whether it is installed for any player.
  virtual bool GetHvbDlcInfo(OrvaID player, std::uint32_t index, OrvaHvbDlcInfo* dlc_info) = 0;
  /// Removes content, and tells the player's game. When the answer is true, a
  /// `DlcUninstallFinished` follows.
  virtual bool RemoveDlc(OrvaDlcID dlc_id, OrvaID player) = 0;
  /// Only records that the content isn't installed any more, for any player.
  virtual bool RemoveDlcInfo(OrvaDlcID dlc_id) = 0;
  /// {"data": {"dlc_list": [{"id": "1001", "name", "description", "original_price": 9.99,
  /// "discount_price", "branch_id": 7, "version": "1.0.0.1"}]}}
  virtual void SetDlcInfoJson(OrvaGameID game_id, const char* json_text) = 0;
  virtual void SaveAllDlcInstallFiles() = 0;

  virtual ~IOrvaSDKDlcHelper() = default;
};

class OrvaDlcHelper : public IOrvaSDKDlcHelper {
 public:
  // Games call these operations by position: a new one comes last.

  ORVA_API static OrvaDlcHelper& Instance();

  /// Sends the game its list. False when no process of the game is connected.
  virtual bool SyncDlcInfoToGame(OrvaGameID game_id) = 0;
};

}  // namespace pelmo
