/*
 * Keeps two records under one guard, the signed-in player and the one whom the platform's client
 * reports, and publishes the former to the rest of the library. Sign-ins, renewed tickets and news
 * from the client all pass through SignIn, which notices a change of player, clears what belonged
 * to the old one, merges the new values and publishes the result. The callback for a leaving
 * player runs inside the guarded section, the one for another player after it.
 */
#include "account/player.h"

#include "account/login_accounts.h"
#include "base/guarded.h"
#include "core/common_info.h"
#include "service/qos.h"
#include "service/service_invoke.h"

namespace pelmo {
namespace {

struct Players {
  Player current;
  Player client;
};

Guarded<Players>& AllPlayers() {
  // Allocated once and never freed, so that threads which still run while the process exits don't
  // meet a destroyed object.
  static Guarded<Players>& players = *new Guarded<Players>;
  return players;
}

// An account of 0 means unknown and fits any other, but the numbers must be equal: (5, 0) is the
// same as (5, 9), while (5, 8) and (5, 9) differ.
bool IsSame(const Player& a, const Player& b) {
  return a.id == b.id && (a.account == b.account || a.account == 0 || b.account == 0);
}

/// Whether the client's player is the one who is signed in. The client may know only the account.
bool IsClientsPlayer(const Players& players) {
  const Player &current = players.current, &client = players.client;
  return IsSame(current, client) ||
         (client.id == 0 && client.account != 0 && client.account == current.account);
}

// An empty text or an account of 0 means no news and keeps the old value, so a caller can pass a
// single ticket. The number is always overwritten, which is why such callers pass the present one
// along.
void Update(Player& player, const Player& news) {
  player.id = news.id;
  if (news.account != 0) player.account = news.account;
  for (auto text : {&Player::name, &Player::picture_url, &Player::usid, &Player::web_ticket,
                    &Player::business_ticket, &Player::sign_ticket}) {
    if (!(news.*text).empty()) player.*text = news.*text;
  }
}

/// Updates what the rest of the library reads. The player's number comes last: a component that
/// sees it then finds everything else up to date.
void Publish(const Player& player) {
  CommonInfo& common = CommonInfo::Instance();
  const std::pair<TextKey, const std::string&> texts[] = {
      {TextKey::kPlayerName, player.name},
      {TextKey::kWebTicket, player.web_ticket},
      {TextKey::kBusinessTicket, player.business_ticket}};
  for (const auto& [key, text] : texts) {
    // After a change of player an empty text means that the new one has no such value, so the
    // previous player's has to be removed.
    if (text.empty()) {
      common.Clear(key);
    } else {
      common.SetStringValue(key, text);
    }
  }
  common.SetLongValue(LongKey::kAccount, player.account);
  Qos::Instance().SetUserId(player.account);
  ServiceInvoke::SetServiceParam(CurrentGame(), player.id, 0, 0);
  common.SetLongValue(LongKey::kPlayer, player.id);
}

using LeavingCallback = std::function<void(OrvaID leaving, const Player& next)>;

Guarded<LeavingCallback>& LeavingCall() {
  static auto& call = *new Guarded<LeavingCallback>([](OrvaID, const Player&) {});
  return call;
}

/// Makes `player` the current one, and calls `before` when nobody can see this player yet. True
/// when another player was current before.
bool SignIn(Players& players, const Player& player, const std::function<void()>& before = {}) {
  Player& current = players.current;
  const bool is_other = !IsSame(current, player);
  // On the first sign-in nobody leaves, and this part is skipped. A record that has only an
  // account still counts as somebody.
  if (is_other && (current.id != 0 || current.account != 0)) {
    // Until the next player's values are complete, nobody is signed in.
    for (LongKey number : {LongKey::kPlayer, LongKey::kAccount}) {
      CommonInfo::Instance().SetLongValue(number, 0);
    }
    LeavingCall().Get()(current.id, player);
    if (current.id != 0) ForgetLoginAccounts();  // the platform's program keeps its own
  }
  // The record is emptied before the merge, since Update keeps old values where the news are empty
  // and would hand the last player's name or tickets to the next.
  if (is_other) {
    current = {};
    AppstoreInfo::Instance().ForgetTickets();
  }
  Update(current, player);
  // If the client has the same player, its web and sign tickets take precedence over those just
  // merged. Its empty ones change nothing.
  if (IsClientsPlayer(players)) {
    Update(current, {.id = current.id,
                     .web_ticket = players.client.web_ticket,
                     .sign_ticket = players.client.sign_ticket});
  }
  // The flag tells who renews the ticket that is held now, so it changes only together with a
  // ticket.
  if (player.game_ticket) {
    AppstoreInfo::Instance().UpdateGameTicket(*player.game_ticket);
    current.client_renews_ticket = player.client_renews_ticket;
  }
  if (before) before();
  Publish(current);
  return is_other;
}

Guarded<std::function<void()>>& OtherPlayerCall() {
  static auto& call = *new Guarded<std::function<void()>>([] {});
  return call;
}

}  // namespace

void SetPlayer(const Player& player) {
  const bool is_other =
      AllPlayers().With([&](Players& players) { return SignIn(players, player); });
  // Called after the guard is released, so the handler may itself read or set the player.
  if (is_other) OtherPlayerCall().Get()();
}

bool RenewGameTicket(const Player& player) {
  return AllPlayers().With([&](Players& players) {
    // The player may have changed while the ticket was on its way. If 5 asked and 9 is signed in
    // by now, or the login is another one, the late ticket is dropped.
    if (players.current.usid != player.usid || !IsSame(players.current, player)) return false;
    SignIn(players, {.id = player.id, .game_ticket = player.game_ticket});
    return true;
  });
}

void BeforeOtherPlayer(LeavingCallback call) { LeavingCall().Set(std::move(call)); }

void OnOtherPlayer(std::function<void()> call) { OtherPlayerCall().Set(std::move(call)); }

Player GetPlayer() {
  return AllPlayers().With([](const Players& players) { return players.current; });
}

// With nobody signed in, the client's player becomes the current one. If that player is signed in
// already, just the tickets are refreshed. If somebody else is, the client's record is stored,
// `before` isn't called and the answer is false.
bool SetClientPlayer(const Player& player, const std::function<void()>& before) {
  bool is_other = false;
  const bool plays = AllPlayers().With([&](Players& players) {
    players.client = player;
    players.client.client_renews_ticket = true;
    if (players.current.id == 0) {
      is_other = SignIn(players, players.client, before);
    } else if (IsClientsPlayer(players)) {
      // Without the player's number, the client can't have a ticket of this player.
      const auto ticket = player.id != 0 ? player.game_ticket : std::nullopt;
      // Passes the current number, not the client's, which may be 0 and would then look like a
      // change of player. The web and sign tickets needn't be passed, as SignIn takes them from
      // the client's record.
      SignIn(players,
             {.id = players.current.id, .game_ticket = ticket, .client_renews_ticket = true},
             before);
    } else {
      return false;
    }
    return true;
  });
  if (is_other) OtherPlayerCall().Get()();
  return plays;
}

bool RenewClientTickets(const std::string& web_ticket, const std::string& sign_ticket) {
  return AllPlayers().With([&](Players& players) {
    // Stored even when somebody else is signed in, so that a later sign-in of the client's player
    // finds the new tickets.
    Update(players.client,
           {.id = players.client.id, .web_ticket = web_ticket, .sign_ticket = sign_ticket});
    const bool plays = IsClientsPlayer(players);
    // The number alone brings no news. The call is made for its merge of the client's tickets and
    // for publishing them.
    if (plays) SignIn(players, {.id = players.current.id});
    return plays;
  });
}

}  // namespace pelmo
