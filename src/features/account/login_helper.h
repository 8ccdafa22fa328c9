// Signs players in, and tells games who is signed in. "account/player.h" keeps the player.
//
// A sign-in goes through the platform's client when the client runs; otherwise the player signs in
// on a page of the login site. Both ways lead to a login at that site, with which the site is then
// asked for the player.
#pragma once

#include <atomic>
#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <string>

#include "account/login_challenge.h"
#include "base/guarded.h"
#include "link/pelmo_connector.h"
#include "orva/login_helper.h"
#include "service/tickets.h"
#include "tasks/promise.h"
#include "ui/account_switch_window.h"
#include "ui/login_window.h"

namespace pelmo {

/// Who is signed in to the platform's client.
struct PelmoUser {
  uint64_t pelmo_id = 0;
  OrvaID orva_id = 0;
  std::string nickname;
  std::string avatar;

  bool is_known() const { return pelmo_id != 0 || orva_id != 0; }
  /// Whether this is the user with that account or player number. The client may have told only one
  /// of the two.
  bool Is(uint64_t account, OrvaID player) const {
    return (pelmo_id != 0 && pelmo_id == account) || (orva_id != 0 && orva_id == player);
  }
};

class OrvaLoginHelperImpl final : public IOrvaLoginHelper,
                                  public PelmoReceiver,
                                  public std::enable_shared_from_this<OrvaLoginHelperImpl> {
 public:
  /// Finds the number under which the platform lists the running game; 0 when it lists none. It may
  /// wait for the servers.
  using FindPlatformGame = std::function<OrvaGameID()>;
  void SetFindPlatformGame(FindPlatformGame find) { find_platform_game_ = std::move(find); }

  OrvaResult AsyncPelmoLogin(const uint32_t& option, const OrvaBaseString& user_data) override;
  OrvaResult GetLoggedUserID(OrvaID* orva_id) override;
  OrvaResult GetLoggedUserInfo(OrvaLoggedUserInfo* info) override;
  OrvaResult AsyncAcquirePlatformSessionTicket(const OrvaBaseString& user_data) override;
  OrvaResult IsAccountSameAsPelmo(bool* same) override;
  OrvaResult AsyncSwitchAccount(const OrvaBaseString& user_data) override;
  OrvaResult AsyncRequestPlatformGameNickname(const OrvaGameID& game_id,
                                              const OrvaBaseString& user_data) override;

  /// Called in every frame with `TickCount`: renews the game's ticket before it ends.
  void Update(uint64_t tick);

  void OnConnected() override;
  void OnServerPush(const PelmoMessage&) override {}
  void OnDisconnected() override;
  /// Called when the client tells who its user is now. When that is another one than before, the
  /// client is asked for the user's name and picture.
  void OnPelmoUser(uint64_t account, OrvaID player);

 private:
  using Chain = std::shared_ptr<Promise>;
  /// The login at the platform's web site, which a step of the sign-in obtains for the later ones.
  using Usid = std::shared_ptr<std::string>;

  void AskPelmoUser();

  // ticket_renewal.cpp
  bool IsTicketDue();
  bool HasClientLeftPlayer();
  bool RenewTicket();

  // login_run.cpp
  void CheckCouldQuickLogin(const Chain& run, const std::shared_ptr<bool>& could);
  void AsyncShowLoginWindow(const Chain& run, const Usid& usid);
  void AddSignIn(const Chain& run, const Usid& usid);
  void WaitForClientInfo();
  void OnLoginFinished(OrvaResult result, const std::string& user_data);

  // quick_login.cpp
  void AsyncQuickLogin(bool asks_player, const Chain& run, const Usid& usid);
  void AskClient(PlatformSDKProtocol question, uint32_t patience, const Chain& chain,
                 PelmoConnector::ReplyCallback on_reply);
  void AsyncQueryUserInfoFromPelmo(const Chain& chain);
  void AsyncShowQuickLoginWindow(const Chain& chain);
  void AsyncSendLoginLocationUrlToPelmo(const Chain& chain,
                                        const std::shared_ptr<QuickLoginStepData>& data);

  // account_switch.cpp
  void AsyncAccountSwitchWindow(const Chain& run);
  void OnAccountSwitchResult(OrvaResult result, const std::string& user_data);

  std::atomic<bool> is_busy_ = false;  // a sign-in or a switch of accounts is under way
  FindPlatformGame find_platform_game_ = [] { return OrvaGameID{0}; };
  Guarded<PelmoUser> pelmo_user_;
  std::atomic<bool> client_hangs_ = false;  // the client has left a question unanswered
  std::mutex client_info_lock_;
  std::condition_variable_any client_info_came_;
  bool has_client_info_ = false;
  Guarded<std::function<void(bool)>> connection_waiter_;  // a sign-in that waits for the client

  // The renewal of the game's ticket. All but the flag belongs to the host's thread.
  std::atomic<bool> is_renewing_ticket_ = false;
  uint64_t next_ticket_check_ = 0;  // a tick
  uint64_t ticket_pause_ = 0;       // seconds until the next check
  std::shared_ptr<const OrvaServiceGameTicket> known_ticket_;
  int64_t ticket_reserve_ = 0;  // how many seconds before its end this ticket is renewed
};

}  // namespace pelmo
