// Packs requests to the platform's servers and unpacks their replies. Calls that the library makes
// use it, and so do those that it packs for others to send.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "service/pb_authentication.h"

namespace pelmo {

/// Errors of a call that arise in this library and not at the server.
enum ClientError : uint32_t {
  kClientOffline = 1030001,
  kClientNoCredential = 1030002,
  kClientCannotEncrypt = 1030003,
  kClientCannotDecrypt = 1030004,
  kClientNoReplyCredential = 1030005,
  kClientWrongReplyCredential = 1030006,
  kClientNoErrorHeader = 1030007,
  kClientBadErrorHeader = 1030008,
  kClientBadReply = 1030009,
  kClientInvalidParameter = 1030020,
  kClientNoAuthentication = 1030021,
  kClientNoMessageWrapper = 1030023,
};

/// The header with the caller's credential. A reply to a plain body has one with the server's.
inline constexpr char kCredentialHeader[] = "X-Orva-Credential";

enum class BodyKind {
  kEnciphered,
  kPlain,  // blocks of cloud storage, not enciphered: the credential protects them
  kJson,   // queries of the platform's web site
};

BodyKind BodyKindOf(std::string_view method);
inline bool IsPlainBodyMethod(std::string_view method) {
  return BodyKindOf(method) == BodyKind::kPlain;
}

class ServiceRequestPack {
 public:
  /// Without a game ticket the current tickets are used.
  ServiceRequestPack(const std::string& method, std::string body,
                     const OrvaServiceGameTicket* game_ticket);

  uint32_t error() const { return error_; }  // 0 when the request can go out
  const std::string& path() const { return path_; }
  const std::vector<std::string>& headers() const { return headers_; }
  const std::string& body() const { return body_; }
  BodyKind kind() const { return kind_; }
  const std::string& credential() const { return credential_; }  // stands in the headers

  /// The headers, with a "Content-Length" line.
  std::vector<std::string> HeadersWithLength() const;

  /// Puts the reply's plain body into `plain`. `credential` is the reply's "X-Orva-Credential",
  /// which only replies to plain bodies need. Answers 0 or the error.
  uint32_t Unpack(std::string reply, const std::optional<std::string>& credential,
                  std::string* plain) const;

 private:
  uint32_t Pack(const std::string& method, std::string body);

  const BodyKind kind_;
  PbAuthentication authentication_;
  std::string credential_;
  std::string path_;
  std::vector<std::string> headers_;
  std::string body_;
  uint32_t error_;
};

}  // namespace pelmo
