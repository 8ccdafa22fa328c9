// Proves to the platform's servers who is calling, and protects what is said.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "service/tickets.h"

namespace pelmo {

/// Lives for one call, and keeps to the tickets that it began with.
class PbAuthentication {
 public:
  /// `encipher` is whether bodies are. Without a game ticket the current tickets are used.
  PbAuthentication(bool encipher, const OrvaServiceGameTicket* game_ticket);

  /// What the credential header carries; empty when there is no ticket.
  std::string GetCredential(size_t body_length);

  std::optional<std::string> EncryptBody(std::string_view plain) const;
  /// Nothing for bytes under another key, and for an empty plain text.
  std::optional<std::string> DecryptBody(std::string_view enciphered) const;

  /// Whether the credential that came with a plain reply belongs to this call and that reply.
  bool CheckResponseCredential(std::string_view header, size_t reply_length) const;

 private:
  struct Validator {
    int32_t random = 0;
    uint64_t user_id = 0;
    uint64_t game_id = 0;
  };

  std::string EncryptValidator(size_t body_length) const;

  const bool encipher_;
  OrvaServiceTicket platform_ticket_;
  OrvaServiceGameTicket game_ticket_;
  std::optional<BodyKey> body_key_;
  Validator validator_;
};

/// How a body's length is proven: the CRC-32 of its decimal digits.
uint32_t ContentLengthCrc(size_t length);

}  // namespace pelmo
