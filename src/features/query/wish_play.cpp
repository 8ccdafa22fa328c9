// The games that a player wishes to play. The platform's web site has the list.
#include <fmt/format.h>

#include <optional>

#include "base/log.h"
#include "base/redact.h"
#include "codec/json.h"
#include "core/common_info.h"
#include "http/http_client.h"
#include "http/transfer_settings.h"
#include "platform/clock.h"
#include "query/query_protocol_mgr.h"
#include "service/url_config.h"

namespace pelmo {
namespace {

constexpr uint32_t kWishPlayUrl = 51;
constexpr size_t kLargestList = 64 * 1024;  // thousands of games

std::string ConfiguredUrl(uint64_t account) {
  OrvaBaseString url;
  OrvaURLConfig::Instance().GetConfiguredURL(kWishPlayUrl, &url);
  return fmt::format("{}?hvbid={}&item=3&version=1", url.text(), account);
}

/// Reads the list of games. Nothing when the text is no such list.
std::optional<std::set<OrvaGameID>> ParseQuerySubscribeWishPlayStateResult(
    const std::string& text) {
  ORVA_LOG(kTrace, "[QueryProtocolMgr]ParseQuerySubscribeWishPlayStateResult, json_param = [{}] ",
           Redact(text));
  Json::Value root;
  if (text.empty()) {
    return ORVA_FAIL(
        std::nullopt,
        "[QueryProtocolMgr]ParseQuerySubscribeWishPlayStateResult, input param is invalid");
  }
  if (!ParseJsonString(text, &root)) {
    return ORVA_FAIL(std::nullopt,
                     "[QueryProtocolMgr]ParseQuerySubscribeWishPlayStateResult, json parse failed");
  }
  if (!root.isObject()) {
    return ORVA_FAIL(std::nullopt,
                     "[QueryProtocolMgr]ParseQuerySubscribeWishPlayStateResult, json is invalid");
  }
  std::set<OrvaGameID> games;
  if (!root.isMember("sub_item_list")) {
    ORVA_LOG(kTrace,
             "[QueryProtocolMgr]ParseQuerySubscribeWishPlayStateResult, no sub_item_list value");
    return games;
  }
  const Json::Value& list = root["sub_item_list"];
  if (!list.isArray()) return std::nullopt;
  for (const Json::Value& item : list) {
    uint32_t game_id = 0;
    if (!ReadJsonUInt(item, "", &game_id)) return std::nullopt;
    ORVA_LOG(kTrace, "[QueryProtocolMgr]ParseQuerySubscribeWishPlayStateResult, game_id = [{}]",
             game_id);
    games.insert(game_id);
  }
  return games;
}

}  // namespace

void QueryProtocolMgrImpl::SetQuerySubscribeStateUrl(const OrvaBaseString& url) {
  ORVA_LOG(kTrace, "[QueryProtocolMgr]SetQuerySubscribeStateUrl, url = [{}]", Redact(url));
  if (url.empty()) {
    ORVA_LOG(kError, "[QueryProtocolMgr]SetQuerySubscribeStateUrl, input param is invalid");
    return;
  }
  std::lock_guard lock(lock_);
  subscribe_info_url_ = url;
}

OrvaResult QueryProtocolMgrImpl::SyncQuerySubscribeWishPlayState(OrvaGameID game_id,
                                                                 bool* is_subscribed) {
  if (game_id == 0 || is_subscribed == nullptr) {
    return ORVA_FAIL(kErrorInvalidParam,
                     "[QueryProtocolMgr]SyncQuerySubscribeWishPlayState, input param is invalid");
  }
  *is_subscribed = false;
  const uint64_t account = CurrentAccount();

  std::unique_lock lock(lock_);
  std::set<OrvaGameID>& wishes = wish_play_game_ids_[account];
  if (wishes.empty()) {
    lock.unlock();
    std::set<OrvaGameID> games;
    const OrvaResult result = DoQuerySubscribeWishPlayState(account, &games);
    if (result != kSuccess) {
      return ORVA_FAIL(result,
                       "[QueryProtocolMgr]SyncQuerySubscribeWishPlayState, query subscribe state "
                       "failed[{}]",
                       static_cast<uint32_t>(result));
    }
    lock.lock();
    wishes.merge(games);
  }
  *is_subscribed = wishes.contains(game_id);
  if (*is_subscribed) {
    ORVA_LOG(kTrace, "[OrvaGame]SyncQuerySubscribeWishPlayState, game_id = [{}], is subscribed",
             game_id);
  }
  return kSuccess;
}

OrvaResult QueryProtocolMgrImpl::DoQuerySubscribeWishPlayState(uint64_t account,
                                                               std::set<OrvaGameID>* games) {
  std::string url;
  {
    std::lock_guard lock(lock_);
    url = subscribe_info_url_;
  }
  if (url.empty()) {
    ORVA_LOG(kError,
             "[QueryProtocolMgr]DoQuerySubscribeWishPlayState, subscribe_info_url_ is empty");
    url = ConfiguredUrl(account);
  }
  const auto now = static_cast<uint32_t>(platform::UnixSeconds());
  HttpClientResponse response;
  OrvaHttpClient::Instance().PerformHttpRequest({.type = HttpClientRequest::kGet,
                                                 .url = fmt::format("{}&timestamp={}", url, now),
                                                 .client_certificate = IsUseCertificateVerify(),
                                                 .largest_reply = kLargestList},
                                                &response);
  if (!response.IsSuccess()) {
    return ORVA_FAIL(static_cast<OrvaResult>(response.code),
                     "[QueryProtocolMgr]DoQuerySubscribeWishPlayState, error code = [{}]",
                     response.code);
  }
  std::optional<std::set<OrvaGameID>> found = ParseQuerySubscribeWishPlayStateResult(response.body);
  if (!found) {
    return ORVA_FAIL(kFailure,
                     "[QueryProtocolMgr]DoQuerySubscribeWishPlayState, parse response data failed");
  }
  *games = std::move(*found);
  ORVA_LOG(kTrace, "[QueryProtocolMgr]DoQuerySubscribeWishPlayState, size = [{}] ", games->size());
  return kSuccess;
}

}  // namespace pelmo
