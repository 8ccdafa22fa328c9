// For sources that call OpenSSL, here and in other rooms.
#pragma once

#include <openssl/err.h>

namespace pelmo::platform {

/// Removes the errors that OpenSSL has added to the thread's list since this object was made. The
/// host may use OpenSSL too, and would take them for errors of its own next connection.
class KeepSslErrors {
 public:
  KeepSslErrors() { ERR_set_mark(); }
  ~KeepSslErrors() { ERR_pop_to_mark(); }
  KeepSslErrors(const KeepSslErrors&) = delete;
  KeepSslErrors& operator=(const KeepSslErrors&) = delete;
};

}  // namespace pelmo::platform
