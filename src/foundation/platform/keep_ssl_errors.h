// For sources that call OpenSSL, here and in other rooms.
#pragma once

#include <openssl/err.h>

namespace pelmo::platform {

/// Takes back what a failure leaves in the thread's list of errors: the host may read that list,
/// and would take its next connection for broken.
class KeepSslErrors {
 public:
  KeepSslErrors() { ERR_set_mark(); }
  ~KeepSslErrors() { ERR_pop_to_mark(); }
  KeepSslErrors(const KeepSslErrors&) = delete;
  KeepSslErrors& operator=(const KeepSslErrors&) = delete;
};

}  // namespace pelmo::platform
