// Makes what a server answered fit for the log.
#pragma once

#include <string>
#include <string_view>

namespace pelmo {

/// `Redact` finds secrets by their names. A server that shows the header of a request, in a page of
/// its own making, may leave the name out, break lines or write "%2B" for "+": so every piece of
/// the credential is hidden wherever it stands.
std::string RedactReply(std::string_view reply, std::string_view credential);

}  // namespace pelmo
