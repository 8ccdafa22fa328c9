// Digests of a file by the library, against OpenSSL over the same bytes in memory.
#include <openssl/evp.h>

#include <filesystem>
#include <fstream>
#include <string>

#include "codec/digest.h"
#include "compare.h"

// Times three digests over the same 128 MB: MD5 and SHA-1 read them from a temporary file, SHA-256
// from memory. OpenSSL works from memory in each row, so the first two rows include the library's
// reading.
int main() {
  constexpr size_t kSize = 128'000'000;
  std::string bytes(kSize, '\0');
  for (size_t i = 0; i < kSize; ++i) bytes[i] = static_cast<char>(i * 2654435761u >> 13);
  const auto path = std::filesystem::temp_directory_path() / "orva_digest_bench";
  // The temporary stream is closed here, so the file is complete before it is measured.
  std::ofstream(path, std::ios::binary) << bytes;
  const std::string file = path.string();

  const auto openssl = [&](const EVP_MD* algorithm) {
    return [&bytes, algorithm] {
      unsigned char digest[EVP_MAX_MD_SIZE];
      EVP_Digest(bytes.data(), bytes.size(), digest, nullptr, algorithm, nullptr);
    };
  };
  const Unit speed = Unit::kMegabytesPerSecond;
  PrintHead("digests", "OpenSSL");
  Compare(
      "MD5 of a file", speed, kSize, [&] { pelmo::Md5HexOfFile(file); }, openssl(EVP_md5()));
  Compare(
      "SHA-1 of a file", speed, kSize, [&] { pelmo::Sha1HexOfFile(file); }, openssl(EVP_sha1()));
  Compare(
      "SHA-256 of a text", speed, kSize, [&] { pelmo::Sha256OfString(bytes); },
      openssl(EVP_sha256()));
  std::filesystem::remove(path);
}
