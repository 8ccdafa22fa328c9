#include <fcntl.h>
#include <openssl/bio.h>
#include <openssl/pem.h>
#include <openssl/pkcs7.h>
#include <openssl/x509.h>

#include <memory>

#include "platform/error.h"
#include "platform/file_descriptor.h"
#include "platform/free_with.h"
#include "platform/keep_ssl_errors.h"
#include "platform/process.h"

namespace pelmo::platform {
namespace {

constexpr uint64_t kMaxSignature = 1 << 20;

using Bio = std::unique_ptr<BIO, FreeWith<BIO_free_all>>;
using Signature = std::unique_ptr<PKCS7, FreeWith<PKCS7_free>>;
void FreeList(STACK_OF(X509) * list) { sk_X509_free(list); }
using Certificates = std::unique_ptr<STACK_OF(X509), FreeWith<FreeList>>;

/// PEM or DER.
Signature ParseSignature(const std::string& text) {
  const auto open = [&] {
    return Bio(BIO_new_mem_buf(text.data(), static_cast<int>(text.size())));
  };
  // Without a function of ours an enciphered file would ask for its password on the terminal.
  const auto no_password = [](char*, int, int, void*) { return -1; };
  if (PKCS7* signature = PEM_read_bio_PKCS7(open().get(), nullptr, no_password, nullptr)) {
    return Signature(signature);
  }
  return Signature(d2i_PKCS7_bio(open().get(), nullptr));
}

/// OpenSSL calls this before and after each step of reading the program. An answer of 0 ends the
/// reading.
long EndOnStop(BIO* content, int step, const char*, size_t, int, long, int result, size_t*) {
  const auto* stop = reinterpret_cast<const std::stop_token*>(BIO_get_callback_arg(content));
  return step == BIO_CB_READ && stop->stop_requested() ? 0 : result;
}

/// Whether all signatures fit exactly these bytes. Whether a trusted authority issued the
/// certificates is not checked here.
bool Fits(PKCS7* signature, const Descriptor& program, std::stop_token stop) {
  const Bio content(BIO_new_fd(program.get(), BIO_NOCLOSE));
  if (content) {
    BIO_set_callback_arg(content.get(), reinterpret_cast<char*>(&stop));
    BIO_set_callback_ex(content.get(), EndOnStop);
  }
  constexpr int kFlags = PKCS7_BINARY | PKCS7_NOVERIFY | PKCS7_NO_DUAL_CONTENT;
  return content && PKCS7_verify(signature, nullptr, nullptr, content.get(), nullptr, kFlags) == 1;
}

/// The name of a certificate's holder: the common name, else the next best part. Empty when there
/// is none, or when it contains a zero byte, at which C programs would cut it.
std::string DisplayName(X509* certificate) {
  const X509_NAME* subject = X509_get_subject_name(certificate);
  for (const int part :
       {NID_commonName, NID_organizationalUnitName, NID_organizationName, NID_pkcs9_emailAddress}) {
    const int at = X509_NAME_get_index_by_NID(subject, part, -1);
    if (at < 0) continue;
    unsigned char* utf8 = nullptr;
    const int size =
        ASN1_STRING_to_UTF8(&utf8, X509_NAME_ENTRY_get_data(X509_NAME_get_entry(subject, at)));
    if (size < 0) return {};
    std::string name(reinterpret_cast<char*>(utf8), static_cast<size_t>(size));
    OPENSSL_free(utf8);
    return name.find('\0') == name.npos ? name : std::string();
  }
  return {};
}

std::string FindSigner(const Descriptor& program, const std::string& signature_text,
                       std::stop_token stop) {
  const KeepSslErrors keep;
  const Signature signature = ParseSignature(signature_text);
  if (!signature || !Fits(signature.get(), program, stop)) return {};
  const Certificates signers(PKCS7_get0_signers(signature.get(), nullptr, 0));
  if (!signers || sk_X509_num(signers.get()) == 0) return {};
  return DisplayName(sk_X509_value(signers.get(), 0));
}

}  // namespace

std::optional<std::string> SignerName(const PathText& path, std::stop_token stop) {
  const std::string program_path = SystemPath(path);
  const Descriptor program = OpenDescriptor(program_path, O_RDONLY);
  if (!program) {
    FailAt(program_path);
    return std::nullopt;
  }
  const uint32_t error_before = LastError();
  const auto signature = ReadWholeFile(program_path + ".p7s", kMaxSignature);
  std::string name = signature ? FindSigner(program, *signature, stop) : std::string();
  SetLastError(name.empty() ? uint32_t{kNoSignature} : error_before);
  if (name.empty()) return std::nullopt;
  return name;
}

}  // namespace pelmo::platform
