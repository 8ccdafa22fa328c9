#include "base/signer.h"

#include <gtest/gtest.h>
#include <openssl/evp.h>
#include <openssl/pem.h>
#include <openssl/pkcs7.h>
#include <openssl/x509.h>

#include <fstream>

#include "platform/process_testing.h"

namespace pelmo {
namespace {

/// Writes a program and, beside it, its signature by a holder of that name.
void WriteSigned(const std::string& path, const std::string& signer) {
  EVP_PKEY* key = EVP_EC_gen("P-256");
  X509* certificate = X509_new();
  X509_gmtime_adj(X509_getm_notBefore(certificate), 0);
  X509_gmtime_adj(X509_getm_notAfter(certificate), 3600);
  X509_NAME* name = X509_get_subject_name(certificate);
  X509_NAME_add_entry_by_txt(name, "CN", MBSTRING_UTF8,
                             reinterpret_cast<const unsigned char*>(signer.c_str()), -1, -1, 0);
  X509_set_issuer_name(certificate, name);
  X509_set_pubkey(certificate, key);
  X509_sign(certificate, key, EVP_sha256());

  std::ofstream(path) << "a program";
  BIO* content = BIO_new_file(path.c_str(), "rb");
  PKCS7* signature = PKCS7_sign(certificate, key, nullptr, content, PKCS7_DETACHED | PKCS7_BINARY);
  BIO* out = BIO_new_file((path + ".p7s").c_str(), "wb");
  PEM_write_bio_PKCS7(out, signature);

  BIO_free(out);
  PKCS7_free(signature);
  BIO_free(content);
  X509_free(certificate);
  EVP_PKEY_free(key);
}

using Signer = platform::FolderTest;

TEST_F(Signer, IsNamedAndCompared) {
  const std::string path = Path("game");
  const std::string signer = "Gr\xC3\xBCne Spiele";
  WriteSigned(path, signer);

  std::string name;
  EXPECT_TRUE(GetFileSignerSubject(path, &name));
  EXPECT_EQ(name, signer);
  EXPECT_TRUE(Verifycert_info(path, signer, nullptr));
  EXPECT_FALSE(Verifycert_info(path, "gr\xC3\xBCne Spiele", nullptr));

  std::ofstream(path, std::ios::app) << "and something else";
  name = "old";
  EXPECT_FALSE(GetFileSignerSubject(path, &name)) << "signed before it was changed";
  EXPECT_EQ(name, "old");
}

TEST_F(Signer, IsMissingForUnsignedFiles) {
  std::string name;
  EXPECT_FALSE(GetFileSignerSubject("/proc/self/exe", &name));
  EXPECT_FALSE(GetFileSignerSubject("missing", &name));
}

}  // namespace
}  // namespace pelmo
