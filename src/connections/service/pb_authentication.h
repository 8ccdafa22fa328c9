// Makes the credentials with which calls prove to the platform's servers who is calling, and
// enciphers the calls' bodies.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "service/tickets.h"

namespace pelmo {

/// Serves one call, from its request to its reply, with the tickets of the moment when it was made.
class PbAuthentication {
 public:
  /// `encipher`: whether bodies are enciphered. Without a game ticket the current tickets are used.
  PbAuthentication(bool encipher, const OrvaServiceGameTicket* game_ticket);

  /// The value of the credential header; empty when there is no ticket.
  std::string GetCredential(size_t body_length);

  std::optional<std::string> EncryptBody(std::string_view plain) const;
  /// Nothing when the bytes were enciphered under another key, or when the plain text is empty.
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

/// The CRC-32 of a body length's decimal digits, which a credential contains.
uint32_t ContentLengthCrc(size_t length);

}  // namespace pelmo
