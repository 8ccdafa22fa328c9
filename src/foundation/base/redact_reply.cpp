#include "base/redact_reply.h"

#include <unordered_set>

#include "base/log.h"
#include "base/redact.h"

namespace pelmo {
namespace {

constexpr size_t kPiece = 8;  // a shorter piece reveals nothing, and may stand in a reply by chance

std::string HidePieces(std::string_view text, std::string_view secret) {
  std::unordered_set<std::string_view> pieces;
  for (size_t at = 0; at + kPiece <= secret.size(); ++at) pieces.insert(secret.substr(at, kPiece));

  std::string result;
  size_t copied = 0;
  for (size_t at = 0; at + kPiece <= text.size(); ++at) {
    if (!pieces.contains(text.substr(at, kPiece))) continue;
    result.append(text, copied, at - copied).append("***");
    while (at + kPiece < text.size() && pieces.contains(text.substr(at + 1, kPiece))) ++at;
    at += kPiece - 1;
    copied = at + 1;
  }
  return result.append(text, copied);
}

}  // namespace

std::string RedactReply(std::string_view reply, std::string_view credential) {
  return Redact(HidePieces(CutLogMessage(reply), credential));
}

}  // namespace pelmo
