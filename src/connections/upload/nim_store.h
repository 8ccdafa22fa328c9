// Asks the object store, as often as it takes.
#pragma once

#include <json/value.h>

#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "http/transfer.h"
#include "upload/nim_run.h"

namespace pelmo {

/// What the store answers with.
enum NimCode {
  kNimSuccess = 0,
  kNimTicketExpired = -96,
  kNimSomethingElse = -177,  // as `kNimOtherContent`
  kNimTryAgain = -181,
  kNimStored = -4018,        // it holds this content already
  kNimUnfinished = -4019,    // an upload of this content has broken off
  kNimOtherContent = -4020,  // it holds other content at this address
};

struct NimReply {
  int code = 0;
  Json::Value data;
};

/// Nothing, and a line in the log, when it is no reply of the store. `secret` is what the request
/// has told him.
std::optional<NimReply> ParseNimReply(const std::string& text, std::string_view secret);

class NimStore {
 public:
  explicit NimStore(const NimRun& run) : run_(run), ticket_(run.request.ticket) {}

  /// Sends a form, with the bytes of a file if there is one. Gets a new ticket where the old one
  /// has expired. Nothing when the store does not accept it; the run's failure then says why.
  std::optional<NimReply> SendForm(const std::map<std::string, std::string>& fields,
                                   std::optional<std::string_view> file = std::nullopt);
  std::optional<NimReply> SendJson(const std::string& json);

 private:
  struct Body {
    std::string content_type;  // a header line
    std::string bytes;
  };
  struct Answer {
    TransferResult transfer;
    std::optional<NimReply> reply;
    bool IsAccepted() const;
  };

  std::optional<NimReply> SimpleRequest(const Body& body);
  Answer NimRequest(const Body& body) const;
  Answer Try(const Body& body, bool system_proxy) const;
  bool GetNewTicket();

  const NimRun& run_;
  std::string ticket_;
};

}  // namespace pelmo
