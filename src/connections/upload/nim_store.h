// Sends requests to the object store, and repeats those that got no reply.
#pragma once

#include <json/value.h>

#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "http/transfer.h"
#include "upload/nim_run.h"

namespace pelmo {

/// The store's answers.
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

/// Nothing, and a line in the log, when the text is no reply of the store. `secret` is the ticket
/// that the request has sent, which a reply may repeat and the log must not show.
std::optional<NimReply> ParseNimReply(const std::string& text, std::string_view secret);

class NimStore {
 public:
  explicit NimStore(const NimRun& run) : run_(run), ticket_(run.request.ticket) {}

  /// Sends a form, with the bytes of a file if there is one. When the ticket has expired, a new one
  /// is fetched and the form is sent again. Nothing when the store refuses it; the run's failure
  /// then says why.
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
