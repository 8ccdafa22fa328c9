/*
 * Keeps the sign-in data that the game supplies for its accounts and hands out copies of it.
 * Setting merges new values into the kept ones; when a ticket that matters is among them, a flag
 * is set and an event tells the game. One instance serves both the public interface and the
 * internal call that forgets the accounts.
 */
#include "orva/login_account_mgr.h"

#include <atomic>
#include <initializer_list>
#include <memory>
#include <string_view>
#include <utility>

#include "account/login_accounts.h"
#include "base/guarded.h"
#include "base/log.h"
#include "orva/callback_mgr.h"

namespace pelmo {
namespace {

/// Copies the members of `info` that are not empty. Only the names of secret members are logged.
template <class Info>
void Update(std::string_view operation, const Info& info, Guarded<Info>* kept,
            std::initializer_list<std::pair<const char*, OrvaBaseString Info::*>> secrets) {
  ORVA_LOG(kTrace, "{}", operation);
  // The merge is done within one With() call, so the members of one update go in together. An
  // empty member means "not given" and leaves the old value, so a caller can bring the tickets one
  // by one.
  kept->With([&](Info& old) {
    if (!info.open_id.empty()) {
      ORVA_LOG(kTrace, "{}, open_id = [{}]", operation, info.open_id.text());
      old.open_id = info.open_id;
    }
    // Pointers to members let one function serve both kinds of accounts, each with its own list of
    // secrets.
    for (const auto& [name, secret] : secrets) {
      if ((info.*secret).empty()) continue;
      ORVA_LOG(kTrace, "{}, {}", operation, name);
      old.*secret = info.*secret;
    }
  });
}

class OrvaLoginAccountMgrImpl final : public OrvaLoginAccountMgr {
 public:
  void SetLoginAccountType(uint32_t account_type) override {
    ORVA_LOG(kTrace, "[OrvaLoginAccountMgr]SetLoginAccountType, account_type = [{}]", account_type);
    account_type_ = account_type;
  }

  void SetYXAccountLoginInfo(const OrvaYXAccountLoginInfo& info) override {
    using Info = OrvaYXAccountLoginInfo;
    Update("[OrvaLoginAccountMgr]SetYXAccountLoginInfo", info, &yx_info_,
           {{"client_sign_ticket", &Info::client_sign_ticket},
            {"web_sign_ticket", &Info::web_sign_ticket},
            {"skey", &Info::skey}});
    // Only a new skey counts as news; the two sign tickets are kept silently. The event follows
    // the update, so whoever reads the data in answer to it finds the new values.
    if (!info.skey.empty()) TellOfTicket();
  }

  void SetMivoAccountLoginInfo(const OrvaMivoAccountLoginInfo& info) override {
    Update("[OrvaLoginAccountMgr]SetMivoAccountLoginInfo", info, &mivo_info_,
           {{"temporary_ticket", &OrvaMivoAccountLoginInfo::temporary_ticket}});
    if (!info.temporary_ticket.empty()) TellOfTicket();
  }

  uint32_t GetLoginAccountType() override {
    // Read once, so that the logged value and the returned one agree even if another thread sets
    // the type in between.
    const uint32_t account_type = account_type_;
    ORVA_LOG(kTrace, "[OrvaLoginAccountMgr]GetLoginAccountType, account_type_ = [{}]",
             account_type);
    return account_type;
  }

  OrvaResult GetYXAccountLoginInfo(OrvaYXAccountLoginInfo* info) override {
    ORVA_LOG(kTrace, "[OrvaLoginAccountMgr]GetYXAccountLoginInfo");
    if (info == nullptr) {
      return ORVA_FAIL(kErrorInvalidParam,
                       "[OrvaLoginAccountMgr]GetYXAccountLoginInfo, input param is invalid");
    }
    *info = yx_info_.Get();
    return kSuccess;
  }

  OrvaResult GetMivoAccountLoginInfo(OrvaMivoAccountLoginInfo* info) override {
    ORVA_LOG(kTrace, "[OrvaLoginAccountMgr]GetMivoAccountLoginInfo");
    if (info == nullptr) {
      return ORVA_FAIL(kErrorInvalidParam,
                       "[OrvaLoginAccountInfo]GetMivoAccountLoginInfo, input param is invalid");
    }
    *info = mivo_info_.Get();
    return kSuccess;
  }

  // Replaces the kept data as a whole, which the setters can't do because they skip empty members.
  // The three values are cleared one after another, not in a single step.
  void Forget() {
    account_type_ = 0;
    yx_info_.Set({});
    mivo_info_.Set({});
  }

  bool IsAccountTicketAvailable() override {
    const bool available = ticket_available_;
    ORVA_LOG(kTrace, "[OrvaLoginAccountMgr]IsAccountTicketAvailable, ret = [{}]",
             static_cast<int>(available));
    return available;
  }

 private:
  void TellOfTicket() {
    // Set before the event is fired, so that IsAccountTicketAvailable() already says yes to those
    // who handle it.
    ticket_available_ = true;
    auto event = std::make_unique<OrvaLoginAccountTicketUpdate>();
    event->result = kSuccess;
    CallbackMgr::Instance().FireEvent(std::move(event));
  }

  std::atomic<uint32_t> account_type_ = 0;
  Guarded<OrvaYXAccountLoginInfo> yx_info_;
  Guarded<OrvaMivoAccountLoginInfo> mivo_info_;
  std::atomic<bool> ticket_available_ = false;
};

// Returns the implementation and not the interface, because Forget() isn't part of the interface.
// The object is never destroyed and so stays usable during exit.
OrvaLoginAccountMgrImpl& Accounts() {
  static auto& accounts = *new OrvaLoginAccountMgrImpl;
  return accounts;
}

}  // namespace

OrvaLoginAccountMgr& OrvaLoginAccountMgr::Instance() { return Accounts(); }

void ForgetLoginAccounts() { Accounts().Forget(); }

}  // namespace pelmo
