#include "base/common.h"
#include "base/log.h"
#include "base/redact.h"
#include "codec/json.h"
#include "codec/text_number.h"
#include "content/dlc_helper.h"
#include "content/uninstall.h"
#include "core/common_info.h"
#include "orva/callback_mgr.h"
#include "sdk/modules/orva_protocol/orva_game_message.pb.h"

namespace pelmo {
namespace {

namespace protocol = ::orva::orva_game_protocol;

/// Reads the content's number, which may be JSON text or a number. 0 when there is none.
OrvaDlcID ReadId(const Json::Value& element) {
  const Json::Value* id = FindJsonMember(element, "id");
  if (id == nullptr) return 0;
  if (id->isUInt64()) return id->asUInt64();
  std::string text;
  if (!ReadJsonString(*id, "", &text) || text.empty() || text[0] < '0' || text[0] > '9') return 0;
  return ReadLeadingNumber(text)->value;
}

bool GetJsonPrice(const Json::Value& element, const char* name, double* price) {
  const Json::Value* member = FindJsonMember(element, name);
  if (member != nullptr && member->isNumeric()) *price = member->asDouble();
  return member == nullptr || member->isNumeric();
}

bool GetProductId(const Json::Value& element, int32_t* product_id) {
  const Json::Value* member = FindJsonMember(element, "branch_id");
  if (member != nullptr && member->isInt()) *product_id = member->asInt();
  if (*product_id == -1) {
    ORVA_LOG(kError, "[OrvaDlcHelper]ParseResponse cant not branch dlc id");
  }
  return member == nullptr || member->isInt();
}

/// Reads the store's entry for one piece of content. False when a member has the wrong type.
bool ReadStoreEntry(const Json::Value& element, OrvaDlcStateInfo* dlc) {
  for (const char* name : {"name", "description", "original_price", "discount_price", "version"}) {
    if (FindJsonMember(element, name) == nullptr) {
      ORVA_LOG(kError, "[OrvaDlcHelper]ParseResponse,no {}.dlc_id={}", name, dlc->dlc_id);
    }
  }
  dlc->product_id = -1;
  const bool good = GetJsonString(element, "name", true, &dlc->name) &&
                    GetJsonString(element, "description", true, &dlc->description) &&
                    GetJsonPrice(element, "original_price", &dlc->original_price) &&
                    GetJsonPrice(element, "discount_price", &dlc->discount_price) &&
                    GetProductId(element, &dlc->product_id) &&
                    GetJsonString(element, "version", true, &dlc->version);
  Common::VersionStringToU64(dlc->version, &dlc->version_number);
  ORVA_LOG(kTrace, "[OrvaDlcHelper]ParseResponse dlc name:{}", dlc->name);
  return good;
}

}  // namespace

// In a game

void OrvaDlcHelperImpl::OnPlatformConnected() {
  {
    ScopedCriticalSection lock(lock_);
    if (!is_game_) return;
  }
  GetDlcListFromPlatform();
}

/// Called when another player has signed in: the list of the last player doesn't count any more.
void OrvaDlcHelperImpl::OnOtherPlayer(OrvaID player) {
  {
    ScopedCriticalSection lock(lock_);
    if (!is_game_) return;
    player_id_ = player;
    has_list_ = false;
  }
  GetDlcListFromPlatform();
}

bool OrvaDlcHelperImpl::GetDlcListFromPlatform() {
  GameMessage package;
  package.set_cmd(protocol::ORVA_GT_GET_DLCLIST);
  protocol::OrvaGetDlcList& request = *package.mutable_get_dlc_list();
  {
    ScopedCriticalSection lock(lock_);
    request.set_game_id(game_id_);
    request.set_user_id(GetPlayer());
  }
  return Send("GetDlcListFromPlatform", kPipeWording, request.game_id(), package);
}

void OrvaDlcHelperImpl::TakeList(const GameMessage& package) {
  const protocol::OrvaDlcInfoList& list = package.dlc_info_list();
  ScopedCriticalSection lock(lock_);
  if (!is_game_ || list.game_id() != game_id_) return;
  for (const protocol::OrvaDlcInfo& info : list.dlc_info()) {
    OrvaDlcStateInfo* dlc = GetDlcInfoById(info.dlc_id());
    if (dlc == nullptr) dlc = &dlcs_.emplace_back();
    dlc->dlc_id = info.dlc_id();
    dlc->game_id = game_id_;
    dlc->version = info.version();
    dlc->version_number = info.version_num();
    dlc->install_path = info.install_path();
    dlc->sub_path = info.dlc_sub_path();
    dlc->name = info.name();
    dlc->description = info.description();
    dlc->original_price = info.original_price();
    dlc->discount_price = info.discount_price();
    dlc->product_id = static_cast<int32_t>(info.product_id());
    dlc->SetPlayer({.player = GetPlayer(), .installed = info.is_installed() != 0});
  }
  has_list_ = true;
  FireGetDlcListEvent();
}

OrvaResult OrvaDlcHelperImpl::AsyncCheckAllDlcsStateReady(const OrvaBaseString& user_data) {
  ScopedCriticalSection lock(lock_);
  list_request_ = std::string(user_data);
  if (has_list_) FireGetDlcListEvent();
  return kSuccess;
}

void OrvaDlcHelperImpl::FireGetDlcListEvent() {
  if (!list_request_) return;
  ORVA_LOG(kTrace, "[OrvaDlcHelper]FireGetDlcListEvent, call");
  auto event = std::make_unique<CheckAllDlcsStateReadyResult>();
  event->player = GetPlayer();
  event->game = game_id_;
  event->user_data = *std::exchange(list_request_, std::nullopt);
  event->result = kSuccess;
  CallbackMgr::Instance().FireEvent(std::move(event));
}

// In the platform's program

void OrvaDlcHelperImpl::SetCurrentOrvaId(OrvaGameID game_id, OrvaID player) {
  ScopedCriticalSection lock(lock_);
  players_[game_id] = player;
}

void OrvaDlcHelperImpl::OnListRequest(OrvaGameID game_id) {
  {
    ScopedCriticalSection lock(lock_);
    asking_games_.insert(game_id);
    // Nothing is sent yet: a game would take an empty list for the complete one.
    if (!known_games_.contains(game_id)) return;
  }
  SyncDlcInfoToGame(game_id);
}

OrvaID OrvaDlcHelperImpl::GetCurrentOrvaId(OrvaGameID game_id) {
  ScopedCriticalSection lock(lock_);
  const auto found = players_.find(game_id);
  const OrvaID player = found != players_.end() ? found->second : 0;
  ORVA_LOG(kTrace, "[OrvaDlcHelper] GetCurrentOrvaId,gameid:{}, orva_id:{}", game_id, player);
  return player;
}

void OrvaDlcHelperImpl::SetDlcInfoJson(OrvaGameID game_id, const char* json_text) {
  if (json_text == nullptr) {
    ORVA_LOG(kError, "[OrvaDlcHelper][SetDlcInfoJson] json_text NULL");
    return;
  }
  if (!ParseResponse(game_id, json_text)) return;
  {
    ScopedCriticalSection lock(lock_);
    known_games_.insert(game_id);
    if (!asking_games_.contains(game_id)) return;
  }
  SyncDlcInfoToGame(game_id);
}

/// Reads the store's list. False when the text is no such list.
bool OrvaDlcHelperImpl::ParseResponse(OrvaGameID game_id, std::string_view text) {
  ORVA_LOG(kTrace, "[OrvaDlcHelper]ParseResponse, rsp={}", Redact(text));
  Json::Value document;
  if (!ParseJsonString(text, &document)) return false;
  const Json::Value* data = FindJsonMember(document, "data");
  const Json::Value* list = data != nullptr ? FindJsonMember(*data, "dlc_list") : nullptr;
  if (list == nullptr || !list->isArray()) return false;

  for (const Json::Value& element : *list) {
    OrvaDlcStateInfo dlc{.dlc_id = ReadId(element), .game_id = game_id};
    ORVA_LOG(kTrace, "[OrvaDlcHelper]ParseResponse dlc id:{}", dlc.dlc_id);
    if (dlc.dlc_id == 0) {
      ORVA_LOG(kError, "[OrvaDlcHelper]ParseResponse cant not find dlc id");
      continue;
    }
    if (!ReadStoreEntry(WithoutNulls(element), &dlc)) {
      ORVA_LOG(kError, "[OrvaDlcHelper]ParseResponse cannot read dlc_id={}", dlc.dlc_id);
      continue;
    }
    ScopedCriticalSection lock(lock_);
    if (GetDlcInfoById(dlc.dlc_id) != nullptr) {  // the installed version is known from the file
      dlc.version.clear();
      dlc.version_number = 0;
    }
    UpdateDlcInfo(dlc);
  }
  return true;
}

bool OrvaDlcHelperImpl::SyncDlcInfoToGame(OrvaGameID game_id) {
  if (game_id == 0) {
    return ORVA_FAIL(false, "[OrvaDlcHelper]SyncDlcInfoToGame, game id is 0");
  }
  GameMessage package;
  package.set_cmd(protocol::ORVA_TG_DLC_INFO_LIST);
  protocol::OrvaDlcInfoList& list = *package.mutable_dlc_info_list();
  list.set_game_id(game_id);
  {
    ScopedCriticalSection lock(lock_);
    ORVA_LOG(kInfo, "[OrvaDlcHelper][SyncDlcInfoToGame] Call, dlc size:{}", dlcs_.size());
    const OrvaID player = GetCurrentOrvaId(game_id);
    for (const OrvaDlcStateInfo& dlc : dlcs_) {
      if (dlc.game_id != game_id) continue;
      protocol::OrvaDlcInfo& info = *list.add_dlc_info();
      info.set_dlc_id(dlc.dlc_id);
      info.set_version(dlc.version);
      info.set_version_num(dlc.version_number);
      info.set_install_path(dlc.install_path);
      info.set_dlc_sub_path(dlc.sub_path);
      info.set_name(dlc.name);
      info.set_description(dlc.description);
      info.set_original_price(dlc.original_price);
      info.set_discount_price(dlc.discount_price);
      info.set_product_id(static_cast<uint32_t>(dlc.product_id));
      info.set_is_installed(dlc.IsInstalledFor(player) ? 1 : 0);
    }
  }
  for (protocol::OrvaDlcInfo& info : *list.mutable_dlc_info()) {
    if (info.is_installed() != 0 && !MayHoldContent(info.install_path())) info.set_is_installed(0);
  }
  if (package.ByteSizeLong() > OrvaNamedPipe::kLargestPackage) {  // descriptions can be left out
    for (protocol::OrvaDlcInfo& info : *list.mutable_dlc_info()) info.clear_description();
  }
  return Send("SyncDlcInfoToGame", kIdWording, game_id, package);
}

}  // namespace pelmo
