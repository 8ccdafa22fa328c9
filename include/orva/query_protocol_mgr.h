// Questions to the platform's servers and to its payment, for the platform's program
// ("orva/platform_side.h").
//
//   QueryProtocolMgr& queries = QueryProtocolMgr::Instance();
//   std::uint32_t tag = queries.AsyncQueryOrvaID(account, game_id);
//   CallbackMgr::Instance().AddCallResult(kOrvaQueryOrvaIDResult, handler, tag);
//
// Some operations answer a tag. The handler of that tag then gets one record of the class that the
// comment names; add it before the next `OrvaFireEvents`. A tag of 0 means that the question was
// refused. "Sync" operations wait for the servers: that takes seconds, or minutes when nothing
// answers.
#pragma once

#include <cstdint>

#include "orva/array.h"
#include "orva/base_string.h"
#include "orva/entry_message_wrapper.h"
#include "orva/event.h"
#include "orva/export.h"
#include "orva/id.h"
#include "orva/result.h"

namespace pelmo {

struct OrvaPayProductResult {
  std::uint32_t event_tag = 0;
  char result_json[512] = "";  // {"pay_url":"...","result":0}
};

struct OrvaQueryOrderStatusResult {
  std::uint32_t event_tag = 0;
  char result_json[512] = "";  // {"order_info":{"err_msg":"","status":1,"token_id":""},"result":0}
};

struct OrvaQueryOrvaIDResult {
  std::uint32_t event_tag = 0;
  std::int32_t result = 0;
  OrvaGameID game_id = 0;
  OrvaID orva_id = 0;
  std::uint64_t hvb_id = 0;
};

struct OrvaQueryUniversalProtoResult {
  std::uint32_t event_tag = 0;
  std::int32_t result = 0;
  std::uint32_t reserved = 0;
  OrvaBaseString data;  // the reply's body
};

/// Asks this program to make a call to the platform's servers, for a game or for the library. Post
/// `data` with the header lines `heads` to the address that "orva/entry_message_wrapper.h" names
/// for the method, and pass the reply's unchanged body to `OnCsProtocolQueryTaskResponse`.
struct OrvaCsProtocolQueryTask : OrvaEvent<kOrvaCsProtocolQueryTask> {
  OrvaBaseString method;
  OrvaBaseString data;
  OrvaArray<OrvaBaseString> heads;
  std::uint32_t event_tag = 0;
};

struct PlayerPersonalInfo {
  OrvaID orva_id = 0;
  /// With `kErrorPlayerUserNotFriend` and `kErrorPlayer` the members below are empty.
  OrvaResult error_code = kFailure;
  std::uint32_t orva_level = 0;
  OrvaBaseString nick_name;
  OrvaBaseString avatar_url;
  OrvaBaseString email_address;
};

/// `player` and `game` are the ones that the question named.
struct OrvaUsersInfoData : OrvaEvent<kOrvaUsersInfoData> {
  OrvaArray<PlayerPersonalInfo> user_info_list;
};

struct PlayerBannedStatusInfo {
  std::uint32_t banned_status = 0;  // 1 not banned, 2 banned
  std::uint32_t ban_end_time = 0;
  std::uint32_t server_time = 0;
};

class IQueryProtocolMgr {
 public:
  // Games call these operations by position: a new one comes last.

  virtual ~IQueryProtocolMgr() = default;

  virtual void NoOperation(std::uint64_t value) = 0;

  /// {"game_id":1,"product_id":2,"product_num":3,"refer_price":4}. Answered by an
  /// `OrvaPayProductResult`.
  virtual std::uint32_t PayProductRequest(const char* json_param) = 0;
  /// {"game_id":1}. Answered by an `OrvaQueryOrderStatusResult`.
  virtual std::uint32_t QueryOrderStatus(const char* json_param) = 0;

  /// Finds the account of a player.
  virtual OrvaResult SyncQueryHVBID(OrvaGameID game_id, OrvaID open_id, std::uint64_t* hvb_id) = 0;
  /// The same for many players. Those that aren't found are left out. `kFailure` when the array is
  /// empty afterwards.
  virtual OrvaResult SyncBatchQueryHVBID(OrvaGameID game_id, const OrvaArray<OrvaID>& open_ids,
                                         OrvaArray<std::uint64_t>* hvb_ids) = 0;
  virtual OrvaResult SyncQueryOrvaID(std::uint64_t hvb_id, OrvaGameID game_id, OrvaID* orva_id) = 0;
  /// Answered by an `OrvaQueryOrvaIDResult`.
  virtual std::uint32_t AsyncQueryOrvaID(std::uint64_t hvb_id, OrvaGameID game_id) = 0;

  /// Describes up to 50 players. The asking player is named by `my_orva_id` and `my_hvb_id`, one of
  /// which may be 0. Answered by an `OrvaUsersInfoData`.
  virtual OrvaResult AsyncGetPlayersInfo(OrvaGameID game_id, OrvaID my_orva_id,
                                         std::uint64_t my_hvb_id, bool is_friend_only,
                                         const OrvaArray<OrvaID>& orva_ids,
                                         const OrvaBaseString& user_data) = 0;
  /// The same for the player and the game of this process; the platform's program has no game, and
  /// gets `kErrorInvalidParam`. The array's old content is replaced.
  virtual OrvaResult SyncGetPlayersInfo(const OrvaArray<OrvaID>& orva_ids,
                                        OrvaArray<PlayerPersonalInfo>* user_info_list,
                                        bool is_friend_only) = 0;

  /// Calls any method, such as "OrvaIDServer.GetHvbid", with the player's ticket for a game; game 0
  /// means the current ticket. Answered by an `OrvaQueryUniversalProtoResult`.
  virtual std::uint32_t QueryUniversal(const char* method, const void* body, std::uint32_t length,
                                       OrvaGameID game_id) = 0;

  /// Whether the player has put a game on the list of wishes. The list is kept once it isn't empty;
  /// until then each call asks the servers.
  virtual OrvaResult SyncQuerySubscribeWishPlayState(OrvaGameID game_id, bool* is_subscribed) = 0;
  /// Sets the address of the list of wishes, with its query. The query names a player, so the
  /// address must be set again when another player signs in.
  virtual void SetQuerySubscribeStateUrl(const OrvaBaseString& url) = 0;

  virtual OrvaResult SyncQueryPlayerBannedStatus(OrvaGameID game_id, OrvaID orva_id,
                                                 PlayerBannedStatusInfo* info) = 0;

  /// A new one for each call.
  virtual IOrvaEntryMessageWrapper* CreateEntryMessageWrapper(const OrvaBaseString& method,
                                                              const OrvaBaseString& body,
                                                              OrvaGameID game_id) = 0;

  /// Takes the outcome of an `OrvaCsProtocolQueryTask`, with the `event_tag` of that event.
  virtual void OnCsProtocolQueryTaskResponse(const OrvaQueryUniversalProtoResult& response) = 0;
};

class QueryProtocolMgr : public IQueryProtocolMgr {
 public:
  ORVA_API static QueryProtocolMgr& Instance();
};

}  // namespace pelmo
