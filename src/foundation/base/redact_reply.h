// Makes what a server answered fit for the log.
#pragma once

#include <string>
#include <string_view>

namespace pelmo {

/// `Redact` finds secrets by their names. A server may repeat a request's header in an error page,
/// without the name, with broken lines, or with "%2B" for "+": so this function hides every piece
/// of the credential wherever it stands.
std::string RedactReply(std::string_view reply, std::string_view credential);

}  // namespace pelmo
