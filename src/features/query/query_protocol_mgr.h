// The one `QueryProtocolMgr`. Each family of queries has a source file of its own.
#pragma once

#include <cstdint>
#include <map>
#include <mutex>
#include <set>
#include <string>

#include "base/pending_calls.h"
#include "orva/callback_mgr.h"
#include "orva/query_protocol_mgr.h"
#include "query/partners.h"

namespace pelmo {

class QueryProtocolMgrImpl final : public QueryProtocolMgr, public IOrvaCallResult {
 public:
  static QueryProtocolMgrImpl& Instance();

  /// Must be called before the first query.
  void SetPartners(QueryPartners partners) { partners_ = std::move(partners); }

  void NoOperation(uint64_t) override {}
  IOrvaEntryMessageWrapper* CreateEntryMessageWrapper(const OrvaBaseString& method,
                                                      const OrvaBaseString& body,
                                                      OrvaGameID game_id) override;
  void OnCsProtocolQueryTaskResponse(const OrvaQueryUniversalProtoResult& response) override;

  // payment_queries.cpp
  uint32_t PayProductRequest(const char* json_param) override;
  uint32_t QueryOrderStatus(const char* json_param) override;
  /// Called with the payment's answers.
  void OnOrvaCallResult(uint32_t event_id, void* result, uint32_t tag) override;

  // identifier_queries.cpp
  OrvaResult SyncQueryHVBID(OrvaGameID game_id, OrvaID open_id, uint64_t* hvb_id) override;
  OrvaResult SyncBatchQueryHVBID(OrvaGameID game_id, const OrvaArray<OrvaID>& open_ids,
                                 OrvaArray<uint64_t>* hvb_ids) override;
  OrvaResult SyncQueryOrvaID(uint64_t hvb_id, OrvaGameID game_id, OrvaID* orva_id) override;
  uint32_t AsyncQueryOrvaID(uint64_t hvb_id, OrvaGameID game_id) override;

  // player_queries.cpp
  OrvaResult AsyncGetPlayersInfo(OrvaGameID game_id, OrvaID my_orva_id, uint64_t my_hvb_id,
                                 bool is_friend_only, const OrvaArray<OrvaID>& orva_ids,
                                 const OrvaBaseString& user_data) override;
  OrvaResult SyncGetPlayersInfo(const OrvaArray<OrvaID>& orva_ids,
                                OrvaArray<PlayerPersonalInfo>* user_info_list,
                                bool is_friend_only) override;
  OrvaResult SyncQueryPlayerBannedStatus(OrvaGameID game_id, OrvaID orva_id,
                                         PlayerBannedStatusInfo* info) override;

  // universal_query.cpp
  uint32_t QueryUniversal(const char* method, const void* body, uint32_t length,
                          OrvaGameID game_id) override;

  // wish_play.cpp
  OrvaResult SyncQuerySubscribeWishPlayState(OrvaGameID game_id, bool* is_subscribed) override;
  void SetQuerySubscribeStateUrl(const OrvaBaseString& url) override;

 private:
  /// Finds the caller's tag by the tag under which the payment answers.
  using PendingRequests = PendingCalls<uint32_t>;

  uint32_t AskPayment(const char* operation, uint32_t event_id, PendingRequests* pending,
                      const std::function<bool(uint32_t tag)>& send);
  void OnPayProductRequest(const OrvaPayProductResponse& response);
  void OnQueryOrderStatus(const OrvaQueryOrderStatusResponse& response);
  template <class Record>
  void Deliver(const char* operation, uint32_t event_id, PendingRequests* pending,
               uint32_t payment_tag, const std::string& result_json);

  OrvaResult DoGetUserInfo(OrvaGameID game_id, OrvaID my_orva_id, uint64_t my_hvb_id,
                           bool is_friend_only, const std::set<OrvaID>& asked,
                           OrvaArray<PlayerPersonalInfo>* players);
  OrvaResult DoQuerySubscribeWishPlayState(uint64_t account, std::set<OrvaGameID>* games);

  QueryPartners partners_;

  PendingRequests pay_product_task_map_;
  PendingRequests query_order_status_task_map_;

  std::mutex lock_;                                              // of what follows
  std::string subscribe_info_url_;                               // empty: the configured one
  std::map<uint64_t, std::set<OrvaGameID>> wish_play_game_ids_;  // key: the account
};

}  // namespace pelmo
