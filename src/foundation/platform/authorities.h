// Who vouches for servers.
#pragma once

#include <openssl/types.h>

#include "platform/file.h"

namespace pelmo::platform {

/// The certificates in a PEM file, or the system's where the path is empty. Reading them takes
/// longer than a whole small transfer: keep the store for all transfers. It stays empty (`complete`
/// is false) where they cannot be read.
X509_STORE* LoadAuthorities(const PathText& file, bool* complete = nullptr);

}  // namespace pelmo::platform
