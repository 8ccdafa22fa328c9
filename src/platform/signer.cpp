#include <openssl/bio.h>
#include <openssl/pem.h>
#include <openssl/pkcs7.h>
#include <openssl/x509.h>

#include <memory>

#include "platform/error.h"
#include "platform/process.h"

namespace pelmo::platform {
namespace {

template <auto free_function>
struct Free {
  template <typename T>
  void operator()(T* object) const {
    free_function(object);
  }
};
using Bio = std::unique_ptr<BIO, Free<BIO_free_all>>;
using Signature = std::unique_ptr<PKCS7, Free<PKCS7_free>>;

Signature ReadSignature(const std::string& text) {
  Bio pem(BIO_new_mem_buf(text.data(), static_cast<int>(text.size())));
  if (Signature signature{PEM_read_bio_PKCS7(pem.get(), nullptr, nullptr, nullptr)}) {
    return signature;
  }
  Bio der(BIO_new_mem_buf(text.data(), static_cast<int>(text.size())));
  return Signature(d2i_PKCS7_bio(der.get(), nullptr));
}

/// What one would call the holder: the common name, else the next best part.
std::optional<std::string> DisplayName(X509* certificate) {
  X509_NAME* subject = X509_get_subject_name(certificate);
  for (int part :
       {NID_commonName, NID_organizationalUnitName, NID_organizationName, NID_pkcs9_emailAddress}) {
    int at = X509_NAME_get_index_by_NID(subject, part, -1);
    if (at < 0) continue;
    unsigned char* utf8 = nullptr;
    int size =
        ASN1_STRING_to_UTF8(&utf8, X509_NAME_ENTRY_get_data(X509_NAME_get_entry(subject, at)));
    if (size < 0) continue;
    std::string name(reinterpret_cast<char*>(utf8), static_cast<size_t>(size));
    OPENSSL_free(utf8);
    return name;
  }
  return std::nullopt;
}

}  // namespace

std::optional<std::string> SignerName(const PathText& path) {
  constexpr uint64_t kLargestSignature = 1 << 20;
  SetLastError(kNoSignature);
  std::string program = SystemPath(path);
  std::optional<std::string> text = ReadWholeFile(program + ".p7s", kLargestSignature);
  if (!text) return std::nullopt;
  SetLastError(kNoSignature);

  Signature signature = ReadSignature(*text);
  Bio content(BIO_new_file(program.c_str(), "rb"));
  if (!signature || !content ||
      PKCS7_verify(signature.get(), nullptr, nullptr, content.get(), nullptr,
                   PKCS7_NOVERIFY | PKCS7_BINARY | PKCS7_DETACHED) != 1) {
    return std::nullopt;
  }
  std::unique_ptr<STACK_OF(X509), Free<[](STACK_OF(X509) * s) { sk_X509_free(s); }>> signers(
      PKCS7_get0_signers(signature.get(), nullptr, 0));
  if (!signers || sk_X509_num(signers.get()) == 0) return std::nullopt;
  return DisplayName(sk_X509_value(signers.get(), 0));
}

}  // namespace pelmo::platform
