// The account at one of the platform's partners with which the player has signed in to the
// platform. The platform's program sets it; the library keeps it for those parts of the platform
// that run in a game's process.
#pragma once

#include <cstdint>

#include "orva/base_string.h"
#include "orva/event.h"
#include "orva/export.h"
#include "orva/result.h"

namespace pelmo {

struct OrvaYXAccountLoginInfo {
  OrvaBaseString open_id;
  OrvaBaseString skey;
  OrvaBaseString client_sign_ticket;
  OrvaBaseString web_sign_ticket;
};

struct OrvaMivoAccountLoginInfo {
  OrvaBaseString open_id;
  OrvaBaseString temporary_ticket;
};

struct OrvaLoginAccountTicketUpdate : OrvaEvent<kOrvaLoginAccountTicketUpdate> {};

class IOrvaLoginAccountMgr {
 public:
  // Games call these operations by position: a new one comes last.

  virtual ~IOrvaLoginAccountMgr() = default;

  virtual void SetLoginAccountType(std::uint32_t account_type) = 0;
  // Empty members leave the old text as it was. Each call with a `skey` or a `temporary_ticket`
  // brings an `OrvaLoginAccountTicketUpdate`, even when the ticket is the same as before.
  virtual void SetYXAccountLoginInfo(const OrvaYXAccountLoginInfo& info) = 0;
  virtual void SetMivoAccountLoginInfo(const OrvaMivoAccountLoginInfo& info) = 0;

  /// 0 until it has been set.
  virtual std::uint32_t GetLoginAccountType() = 0;
  virtual OrvaResult GetYXAccountLoginInfo(OrvaYXAccountLoginInfo* info) = 0;
  virtual OrvaResult GetMivoAccountLoginInfo(OrvaMivoAccountLoginInfo* info) = 0;

  /// Whether there has been an `OrvaLoginAccountTicketUpdate`.
  virtual bool IsAccountTicketAvailable() = 0;
};

class OrvaLoginAccountMgr : public IOrvaLoginAccountMgr {
 public:
  ORVA_API static OrvaLoginAccountMgr& Instance();
};

}  // namespace pelmo
