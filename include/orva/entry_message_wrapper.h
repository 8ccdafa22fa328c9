// Packs one call to the platform's servers for a program that sends the request itself, and unpacks
// the reply.
#pragma once

#include <cstdint>

#include "orva/array.h"
#include "orva/base_string.h"
#include "orva/component.h"

namespace pelmo {

/// `QueryProtocolMgr::CreateEntryMessageWrapper` makes this object. One thread at a time may use
/// it. Free it with `Release`.
class IOrvaEntryMessageWrapper : public IOrvaComponent {
 public:
  // Games call these operations by position: a new one comes last.

  /// Whether the call can be sent. If not, the error code says why.
  virtual bool IsValid() = 0;
  virtual std::uint32_t GetErrorCode() = 0;

  /// The header lines and the body to post to "/api/api_orva/rpc/orva.METHOD" on the platform's
  /// servers. For a method below "/web/data_filter" the address is "/api/api_orva" followed by the
  /// method.
  virtual const OrvaArray<OrvaBaseString>& GetHeaders() = 0;
  virtual const OrvaBaseString& GetBody() = 0;

  /// Puts the reply's plain body into `plain`. `code` becomes 0 when the reply was not enciphered,
  /// and else stays as it was; it may be null.
  virtual bool UnpackResponse(const OrvaArray<OrvaBaseString>& headers, const OrvaBaseString& body,
                              OrvaBaseString* plain, std::uint32_t* code) = 0;

  /// The same as `CallbackMgr::NextTag`.
  virtual std::uint32_t NextTag() = 0;
};

}  // namespace pelmo
