// Packs a call to the platform's servers that another program sends, and unpacks the reply.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "orva/entry_message_wrapper.h"
#include "orva/id.h"
#include "service/request_pack.h"

namespace pelmo {

/// The signed-in player's ticket for a game, if there is one.
std::optional<OrvaServiceGameTicket> GetGameTicket(OrvaGameID game_id);

class OrvaEntryMessageWrapper final : public IOrvaEntryMessageWrapper {
 public:
  /// Game 0 stands for the current tickets.
  OrvaEntryMessageWrapper(const std::string& method, std::string_view body, OrvaGameID game_id);

  bool IsValid() override { return GetErrorCode() == 0; }
  uint32_t GetErrorCode() override { return pack_ ? pack_->error() : kClientNoMessageWrapper; }
  const OrvaArray<OrvaBaseString>& GetHeaders() override { return headers_; }
  const OrvaBaseString& GetBody() override { return body_; }
  bool UnpackResponse(const OrvaArray<OrvaBaseString>& headers, const OrvaBaseString& body,
                      OrvaBaseString* plain, uint32_t* code) override;
  uint32_t NextTag() override;

 private:
  void Pack(const std::string& method, std::string_view body, const OrvaServiceGameTicket* ticket);
  uint32_t Unpack(const OrvaArray<OrvaBaseString>& headers, const OrvaBaseString& body,
                  OrvaBaseString* plain) const;

  std::optional<ServiceRequestPack> pack_;  // empty when there is no ticket for the game
  OrvaArray<OrvaBaseString> headers_;
  OrvaBaseString body_;
};

}  // namespace pelmo
