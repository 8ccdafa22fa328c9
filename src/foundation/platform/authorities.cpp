#include "platform/authorities.h"

#include <openssl/x509_vfy.h>

#include "platform/keep_ssl_errors.h"

namespace pelmo::platform {

X509_STORE* LoadAuthorities(const PathText& file, bool* complete) {
  KeepSslErrors keep;
  X509_STORE* const store = X509_STORE_new();
  const bool loaded = file.utf8().empty()
                          ? X509_STORE_set_default_paths(store) == 1
                          : X509_STORE_load_file(store, SystemPath(file).c_str()) == 1;
  if (complete != nullptr) *complete = loaded;
  return store;
}

}  // namespace pelmo::platform
