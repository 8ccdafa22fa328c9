#include "base/signer.h"

#include <utility>

#include "base/log.h"
#include "platform/error.h"
#include "platform/process.h"

namespace pelmo {

bool Verifycert_info(const platform::PathText& path, std::string_view expected, std::string* name,
                     std::stop_token stop) {
  auto signer = platform::SignerName(path, std::move(stop));
  if (!signer) {
    ORVA_LOG(kTrace, "[Verifycert_info] CryptQueryObject failed: {}!", platform::LastError());
    return false;
  }
  ORVA_LOG(kTrace, "[Verifycert_info]Subject Name: {};", *signer);
  if (!expected.empty() && *signer != expected) return false;
  if (name) *name = *std::move(signer);
  return true;
}

bool GetFileSignerSubject(const platform::PathText& path, std::string* name, std::stop_token stop) {
  return Verifycert_info(path, {}, name, std::move(stop));
}

}  // namespace pelmo
