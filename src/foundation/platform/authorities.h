// The certificates of the authorities that sign those of servers.
#pragma once

#include <openssl/types.h>

#include "platform/file.h"

namespace pelmo::platform {

/// Loads the certificates in a PEM file, or the system's where the path is empty. Loading them
/// takes longer than a whole small transfer, so one store serves all transfers. When they can't be
/// read, the store is empty and `complete` is false.
X509_STORE* LoadAuthorities(const PathText& file, bool* complete = nullptr);

}  // namespace pelmo::platform
