#include "base/signer.h"

#include "base/log.h"
#include "codec/encoding.h"
#include "platform/error.h"
#include "platform/process.h"

namespace pelmo {

bool Verifycert_info(const platform::PathText& path, std::u16string_view expected,
                     std::u16string* name) {
  const auto signer = platform::SignerName(path);
  if (!signer) {
    ORVA_LOG(kTrace, "[Verifycert_info] CryptQueryObject failed: {}!", platform::LastError());
    return false;
  }
  ORVA_LOG(kTrace, "[Verifycert_info]Subject Name: {};", *signer);
  std::u16string wide = Utf8ToWide(*signer);
  if (!expected.empty() && wide != expected) return false;
  if (name) *name = std::move(wide);
  return true;
}

bool GetFileSignerSubject(const platform::PathText& path, std::u16string* name) {
  return Verifycert_info(path, {}, name);
}

}  // namespace pelmo
