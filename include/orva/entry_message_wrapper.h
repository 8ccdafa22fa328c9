// Packs one call to the platform's servers for a program that sends it by means of its own, and
// unpacks the reply.
#pragma once

#include <cstdint>

#include "orva/array.h"
#include "orva/base_string.h"
#include "orva/component.h"

namespace pelmo {

/// `QueryProtocolMgr::CreateEntryMessageWrapper` makes it. Used by one thread at a time; give it
/// back with `Release`.
class IOrvaEntryMessageWrapper : public IOrvaComponent {
 public:
  /// Whether the call can be sent. If not, the error code says why.
  virtual bool IsValid() = 0;
  virtual std::uint32_t GetErrorCode() = 0;

  /// What to post to "/api/api_orva/rpc/orva.METHOD" on the platform's servers; a method below
  /// "/web/data_filter" has the address "/api/api_orva" and its name.
  virtual const OrvaArray<OrvaBaseString>& GetHeaders() = 0;
  virtual const OrvaBaseString& GetBody() = 0;

  /// Gives the reply's plain body. `code` becomes 0 for a reply that came in the clear, else it
  /// stays as it was; it may be null.
  virtual bool UnpackResponse(const OrvaArray<OrvaBaseString>& headers, const OrvaBaseString& body,
                              OrvaBaseString* plain, std::uint32_t* code) = 0;

  /// As `CallbackMgr::NextTag`.
  virtual std::uint32_t NextTag() = 0;
};

}  // namespace pelmo
