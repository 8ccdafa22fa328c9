// Additional content, with the operations that only the library itself may call.
//
// One class serves two roles: in a game it asks the platform's program over the game pipe, and in
// that program it answers games. `Initialize` says which role this process has. No operation waits
// for another process while it holds the lock.
#pragma once

#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "base/lock.h"
#include "content/dlc_state.h"
#include "link/game_pipe.h"
#include "orva/dlc.h"

namespace pelmo {

class OrvaDlcHelperImpl final : public OrvaDlcHelper {
 public:
  static OrvaDlcHelperImpl& Instance();

  OrvaResult AsyncCheckAllDlcsStateReady(const OrvaBaseString& user_data) override;
  bool IsDlcInstalled(OrvaDlcID dlc_id, OrvaBaseString* installed_path) override;
  uint32_t GetDlcCount() override;
  bool GetDlcInfo(uint32_t index, OrvaDlcInfo* dlc_info) override;
  bool AsyncInstallDlc(OrvaDlcID dlc_id, const OrvaBaseString& user_data) override;
  bool AsyncRemoveDlc(OrvaDlcID dlc_id, const OrvaBaseString& user_data) override;
  bool Initialize(const OrvaDlcInitInfo* init) override;
  uint32_t GetHvbDlcCount(OrvaID player) override;
  bool GetHvbDlcInfo(OrvaID player, uint32_t index, OrvaHvbDlcInfo* dlc_info) override;
  bool RemoveDlc(OrvaDlcID dlc_id, OrvaID player) override;
  bool RemoveDlcInfo(OrvaDlcID dlc_id) override;
  void SetDlcInfoJson(OrvaGameID game_id, const char* json_text) override;
  void SaveAllDlcInstallFiles() override;
  bool SyncDlcInfoToGame(OrvaGameID game_id) override;

  // In a game. These do nothing before `Initialize`.
  void OnPlatformConnected();
  /// Called when the platform's program has gone: requests without an answer fail.
  void OnPlatformGone();
  void OnOtherPlayer(OrvaID player);
  void OnPlatformPackage(const GameMessage& package);

  // In the platform's program
  /// Sets the player of a game.
  void SetCurrentOrvaId(OrvaGameID game_id, OrvaID player);
  /// Called when a game asks for its list of content. The game gets the list as soon as one is
  /// known, and again when the store has answered.
  void OnListRequest(OrvaGameID game_id);
  /// Called when a game asks for an installation. False while a removal runs, which could delete
  /// the new files: the caller must then tell the game.
  bool OnInstallRequest();
  /// Called when a game asks for a removal. False when none begins: the caller must then tell the
  /// game.
  bool OnRemoveRequest(OrvaGameID game_id, OrvaDlcID dlc_id);

 private:
  /// Installations and removals go one at a time.
  struct Operation {
    enum Kind { kInstall, kRemoval } kind = kInstall;
    OrvaDlcID dlc_id = 0;
    std::string user_data;
    OrvaID player = 0;  // the player who has asked for it; set in a game only
  };

  OrvaDlcHelperImpl() = default;

  // The known content
  /// Null when there is none with that number. The caller holds the lock as long as it uses the
  /// answer.
  OrvaDlcStateInfo* GetDlcInfoById(OrvaDlcID dlc_id);
  void UpdateDlcInfo(const OrvaDlcStateInfo& update);
  void ResetDlcInfo(OrvaGameID game_id, const std::string& state_file);
  OrvaID GetCurrentOrvaId(OrvaGameID game_id);
  /// The player of this game.
  OrvaID GetPlayer() const;

  // The list
  bool GetDlcListFromPlatform();
  void FireGetDlcListEvent();
  bool ParseResponse(OrvaGameID game_id, std::string_view text);
  void TakeList(const GameMessage& package);

  // Installations and removals
  bool IsBusy(std::string_view caller) const;
  /// Ends the operation that is under way, if it is this one, and answers it. Others may begin
  /// then.
  std::optional<Operation> End(Operation::Kind kind, OrvaDlcID dlc_id);
  void OnInstallEnded(OrvaDlcID dlc_id, OrvaResult result);
  void OnRemovalEnded(OrvaDlcID dlc_id, OrvaResult result);
  void DoRemoveDlc(OrvaGameID game_id, OrvaID player, OrvaDlcID dlc_id);
  OrvaResult Uninstall(OrvaGameID game_id, OrvaID player, OrvaDlcID dlc_id);

  /// Words for log lines about pipes, which differ between operations.
  struct Wording {
    std::string_view no_pipe, pipe, data;
  };
  static constexpr Wording kIdWording{"pipe id = ", "pipe id = ", "data"};
  static constexpr Wording kPipeWording{"pipe", "pipe_id = ", "pipe data"};
  /// Sends a package to the game; in a game, to the platform's program.
  static bool Send(std::string_view caller, const Wording& wording, OrvaGameID game_id,
                   const GameMessage& package);

  // The file of installed content
  std::optional<std::string> FindDataFolder(std::string_view caller, OrvaGameID game_id);
  bool SaveDlcInstallFile(OrvaGameID game_id);
  bool SaveRemoval(OrvaGameID game_id, OrvaDlcID dlc_id, const std::string& install_folder);
  bool ParseDlcInstallFile(OrvaGameID game_id, bool reload);
  void MergeInstalled(OrvaDlcStateInfo dlc);

  std::mutex save_lock_;  // held while files are written; always taken before `lock_`
  mutable CriticalSectionLock lock_;
  std::vector<OrvaDlcStateInfo> dlcs_;  // only grows
  std::optional<Operation> operation_;

  // In a game
  bool is_game_ = false;
  OrvaGameID game_id_ = 0;
  OrvaID player_id_ = 0;  // 0: the player who is signed in
  bool has_list_ = false;
  std::optional<std::string> list_request_;  // user data of the request that waits for its answer

  // In the platform's program
  std::map<OrvaGameID, std::string> data_folders_;
  std::map<OrvaGameID, OrvaID> players_;
  std::set<OrvaGameID> games_to_save_;
  std::set<OrvaGameID> known_games_;    // games whose list is known
  std::set<OrvaGameID> asking_games_;   // games that have asked for their list
  std::set<std::string> read_folders_;  // whose file has been read
};

}  // namespace pelmo
