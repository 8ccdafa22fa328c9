// Digests of a file by the library, against OpenSSL over the same bytes in memory.
#include <fmt/core.h>
#include <openssl/evp.h>

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <functional>
#include <string>

#include "base/digest.h"

namespace {

using Clock = std::chrono::steady_clock;

double Seconds(const std::function<void()>& work) {
  const auto start = Clock::now();
  work();
  return std::chrono::duration<double>(Clock::now() - start).count();
}

/// The best of several runs of each, in turns, as one line of the table.
void Compare(const char* name, double megabytes, const std::function<void()>& library,
             const std::function<void()>& yardstick) {
  double ours = 1e9, theirs = 1e9;
  for (int run = 0; run < 7; ++run) {
    ours = std::min(ours, Seconds(library));
    theirs = std::min(theirs, Seconds(yardstick));
  }
  fmt::print("{:<28}{:>10.0f} MB/s{:>10.0f} MB/s{:>8.2f}\n", name, megabytes / ours,
             megabytes / theirs, theirs / ours);
}

}  // namespace

int main() {
  constexpr size_t kSize = 128'000'000;
  std::string bytes(kSize, '\0');
  for (size_t i = 0; i < kSize; ++i) bytes[i] = static_cast<char>(i * 2654435761u >> 13);
  const auto path = std::filesystem::temp_directory_path() / "orva_digest_bench";
  std::ofstream(path, std::ios::binary) << bytes;
  const std::string file = path.string();

  const auto openssl = [&](const EVP_MD* algorithm) {
    return [&bytes, algorithm] {
      unsigned char digest[EVP_MAX_MD_SIZE];
      EVP_Digest(bytes.data(), bytes.size(), digest, nullptr, algorithm, nullptr);
    };
  };
  fmt::print("{:<28}{:>15}{:>15}{:>8}\n", "digests", "library", "OpenSSL", "ratio");
  Compare(
      "MD5 of a file", kSize / 1e6, [&] { pelmo::Md5HexOfFile(file); }, openssl(EVP_md5()));
  Compare(
      "SHA-1 of a file", kSize / 1e6, [&] { pelmo::Sha1HexOfFile(file); }, openssl(EVP_sha1()));
  Compare(
      "SHA-256 of a text", kSize / 1e6, [&] { pelmo::Sha256OfString(bytes); },
      openssl(EVP_sha256()));
  std::filesystem::remove(path);
}
