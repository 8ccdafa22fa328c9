// OpenSSL's plain contexts: they need no allocation, no provider that a host's settings could take
// away, and show SHA-1's running state, which object stores ask for.
#define OPENSSL_SUPPRESS_DEPRECATED
#include "codec/digest.h"

#include <openssl/md5.h>
#include <openssl/sha.h>

#include <memory>
#include <optional>

#include "codec/encoding.h"

namespace pelmo {
namespace {

constexpr size_t kPiece = 1 << 20;

template <typename Context, auto init, auto update, auto finish, size_t size>
class Hash {
 public:
  using Digest = std::array<uint8_t, size>;

  Hash() { init(&context_); }
  void Add(ByteView bytes) { update(&context_, bytes.data(), bytes.size()); }
  Digest Finish() {
    Digest digest;
    finish(digest.data(), &context_);
    return digest;
  }
  const Context& context() const { return context_; }

 private:
  Context context_;
};

using Md5 = Hash<MD5_CTX, MD5_Init, MD5_Update, MD5_Final, 16>;
using Sha1 = Hash<SHA_CTX, SHA1_Init, SHA1_Update, SHA1_Final, 20>;
using Sha256 = Hash<SHA256_CTX, SHA256_Init, SHA256_Update, SHA256_Final, 32>;

template <typename Algorithm>
typename Algorithm::Digest DigestOf(ByteView bytes) {
  Algorithm hash;
  hash.Add(bytes);
  return hash.Finish();
}

/// The number of bytes that went into the digest; nothing after an error or a stop.
template <typename Algorithm>
std::optional<uint64_t> AddFile(const platform::PathText& path, Algorithm* hash,
                                const std::stop_token& stop = {}) {
  using platform::File;
  auto file = File::Open(path, platform::Access::kRead, platform::Share::kAll,
                         platform::Disposition::kOpenExisting);
  if (!file) return std::nullopt;
  const auto buffer = std::make_unique_for_overwrite<std::byte[]>(kPiece);
  for (uint64_t total = 0; !stop.stop_requested();) {
    const auto count = file->Read({buffer.get(), kPiece});
    if (!count) return std::nullopt;
    if (*count == 0) return total;
    hash->Add({buffer.get(), *count});
    total += *count;
  }
  return std::nullopt;
}

std::string RunningState(const Sha1& hash) {
  const SHA_CTX& sha = hash.context();
  ByteWriter words;
  words.U32(sha.h0).U32(sha.h1).U32(sha.h2).U32(sha.h3).U32(sha.h4);
  return BytesToLowerHexString(words.bytes());
}

}  // namespace

std::array<uint8_t, 16> Md5Digest(ByteView bytes) { return DigestOf<Md5>(bytes); }
std::array<uint8_t, 20> Sha1Digest(ByteView bytes) { return DigestOf<Sha1>(bytes); }

std::string Sha256OfString(ByteView bytes) {
  return std::string(ByteView(DigestOf<Sha256>(bytes)).text());
}

std::string Md5HexOfString(ByteView bytes) { return BytesToLowerHexString(Md5Digest(bytes)); }

std::string Md5HexOfFile(const platform::PathText& path, const std::stop_token& stop) {
  Md5 hash;
  return AddFile(path, &hash, stop) ? BytesToLowerHexString(hash.Finish()) : std::string();
}

std::string Sha1HexOfFile(const platform::PathText& path, const std::stop_token& stop) {
  Sha1 hash;
  return AddFile(path, &hash, stop).value_or(0) > 0 ? BytesToHexString(hash.Finish())
                                                    : std::string();
}

std::optional<std::array<uint8_t, 20>> Sha1DigestOfFile(const platform::PathText& path) {
  Sha1 hash;
  return AddFile(path, &hash) ? std::optional(hash.Finish()) : std::nullopt;
}

std::string ComputeSliceSha1List(std::istream& stream, uint32_t slice_size,
                                 std::map<uint64_t, SliceSha1>* slices,
                                 const std::function<void(uint64_t, uint64_t)>& progress) {
  slices->clear();
  if (slice_size == 0 || slice_size % SHA_CBLOCK != 0) return {};
  const std::streamoff total = stream.seekg(0, std::ios::end).tellg();
  stream.seekg(0);

  Sha1 hash;
  const auto buffer = std::make_unique_for_overwrite<char[]>(slice_size);
  for (uint64_t offset = 0; stream.good();) {
    stream.read(buffer.get(), slice_size);
    const auto count = static_cast<uint32_t>(stream.gcount());
    if (count == 0) break;
    hash.Add({buffer.get(), count});
    slices->emplace(offset, SliceSha1{offset, count, RunningState(hash)});
    offset += count;
    if (progress) progress(static_cast<uint64_t>(total), offset);
  }
  if (stream.bad()) slices->clear();
  if (slices->empty()) return {};
  return slices->rbegin()->second.sha1 = BytesToLowerHexString(hash.Finish());
}

}  // namespace pelmo
