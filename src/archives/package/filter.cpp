/*
 * Converts data to and from its stored form with zlib, AES or a coding of two symbols per byte,
 * and hands out a package's filters by id. Zlib and AES ask the output buffer for the most room
 * they may need, write into it and then set the size really used; the symbol coder knows its exact
 * size beforehand. AES needs a key before its first use, which `RWFilterMgr::Init` supplies.
 */
#include "package/filter.h"

#include <openssl/evp.h>
#include <zlib.h>

#include <algorithm>

#include "package/error.h"

namespace pelmo::vfs {
namespace {

constexpr size_t kBlock = 16, kKeySize = 32;

const Bytef* ZlibBytes(std::span<const std::byte> bytes) {
  return reinterpret_cast<const Bytef*>(bytes.data());
}
Bytef* ZlibBytes(Buffer* buffer) { return reinterpret_cast<Bytef*>(buffer->data()); }

}  // namespace

bool ZlibFilter::Encode(std::span<const std::byte> in, Buffer* out) {
  if (in.empty()) return Fail(kErrorFilterInput);
  // `compressBound` gives the worst case, which is larger than the input, so `compress2` can't run
  // out of room. `bound` goes in as the capacity and comes back as the compressed length.
  uLong bound = compressBound(in.size());
  if (bound > UINT32_MAX) return Fail(kErrorZlibTooLarge);
  if (!out->SetBufferSize(static_cast<uint32_t>(bound))) return false;
  constexpr int kLevel = 6;
  if (compress2(ZlibBytes(out), &bound, ZlibBytes(in), in.size(), kLevel) != Z_OK) {
    return Fail(kErrorZlibEncode);
  }
  return out->SetSize(static_cast<uint32_t>(bound));
}

bool ZlibFilter::Decode(std::span<const std::byte> in, Buffer* out, uint32_t expected_size) {
  if (in.empty()) return Fail(kErrorFilterInput);
  if (expected_size == 0) return Fail(kErrorNoExpectedSize);
  if (!out->SetBufferSize(expected_size)) return false;
  // `size` goes in as the capacity and comes back as the decoded length. Data of 100 bytes fails
  // with an expected size of 99, but with 200 it succeeds and gives 100.
  uLongf size = expected_size;
  if (uncompress(ZlibBytes(out), &size, ZlibBytes(in), in.size()) != Z_OK) {
    return Fail(kErrorZlibDecode);
  }
  return out->SetSize(static_cast<uint32_t>(size));
}

/// Both directions under one key; setting a context up costs more than a block.
class AESFilter::Cipher {
 public:
  Cipher() : encrypt_(EVP_CIPHER_CTX_new()), decrypt_(EVP_CIPHER_CTX_new()) {}
  ~Cipher() {
    EVP_CIPHER_CTX_free(encrypt_);
    EVP_CIPHER_CTX_free(decrypt_);
  }
  Cipher(const Cipher&) = delete;
  Cipher& operator=(const Cipher&) = delete;

  // Padding is turned off so that output is as long as input. With it on, OpenSSL would hold back
  // the last block when decrypting until a final call, which `Run` doesn't make.
  bool SetKey(const uint8_t* key) {
    return EVP_EncryptInit_ex(encrypt_, EVP_aes_256_ecb(), nullptr, key, nullptr) == 1 &&
           EVP_DecryptInit_ex(decrypt_, EVP_aes_256_ecb(), nullptr, key, nullptr) == 1 &&
           EVP_CIPHER_CTX_set_padding(encrypt_, 0) == 1 &&
           EVP_CIPHER_CTX_set_padding(decrypt_, 0) == 1;
  }

  /// Whole blocks.
  bool Run(bool encrypt, const std::byte* in, size_t size, std::byte* out) {
    // Whole blocks in ECB mode leave nothing behind in the context, so calls can follow each other
    // without a new setup.
    int written = 0;
    return EVP_CipherUpdate(encrypt ? encrypt_ : decrypt_, reinterpret_cast<uint8_t*>(out),
                            &written, reinterpret_cast<const uint8_t*>(in),
                            static_cast<int>(size)) == 1;
  }

 private:
  EVP_CIPHER_CTX* const encrypt_;
  EVP_CIPHER_CTX* const decrypt_;
};

AESFilter::AESFilter() : cipher_(std::make_unique<Cipher>()) {}
AESFilter::~AESFilter() = default;

bool AESFilter::SetKey(std::string_view key) {
  if (key.empty() || key.size() > kKeySize) return Fail(kErrorInvalidArgument);
  // AES-256 takes exactly 32 bytes, so a shorter key is filled up with zeros.
  uint8_t padded[kKeySize] = {};
  std::copy(key.begin(), key.end(), padded);
  return cipher_->SetKey(padded) || Fail(kErrorCipherKey);
}

bool AESFilter::Encode(std::span<const std::byte> in, Buffer* out) {
  // `Run` passes sizes as int; the margin of one block keeps the rounded-up size in that range.
  if (in.empty() || in.size() > INT32_MAX - kBlock) return Fail(kErrorFilterInput);
  // For 21 bytes, `whole` is 16 and `padded` 32: one block is enciphered straight from the input,
  // the other 5 bytes go through a zeroed block, and the last byte says 11, 33 bytes in all. For
  // 16 bytes both are 16, so no block is added and the last byte is 0.
  size_t whole = in.size() / kBlock * kBlock;
  size_t padded = (in.size() + kBlock - 1) / kBlock * kBlock;
  if (!out->SetBufferSize(static_cast<uint32_t>(padded + 1))) return false;
  bool done = whole == 0 || cipher_->Run(true, in.data(), whole, out->data());
  if (padded > whole) {
    std::byte last[kBlock] = {};
    std::copy(in.begin() + whole, in.end(), last);
    done = done && cipher_->Run(true, last, kBlock, out->data() + whole);
  }
  out->data()[padded] = static_cast<std::byte>(padded - in.size());
  return done ? out->SetSize(static_cast<uint32_t>(padded + 1)) : Fail(kErrorFilterInput);
}

bool AESFilter::Decode(std::span<const std::byte> in, Buffer* out, uint32_t) {
  if (in.size() < 2 || in.size() > INT32_MAX || in.size() % kBlock != 1) {
    return Fail(kErrorFilterInput);
  }
  auto fill = static_cast<uint32_t>(in.back());
  // The encoder adds at most 15 bytes. As at least one block is present here, the subtraction
  // below can't go under 1.
  if (fill >= kBlock) return Fail(kErrorFilterInput);
  auto size = static_cast<uint32_t>(in.size() - 1);
  if (!out->SetBufferSize(size)) return false;
  if (!cipher_->Run(false, in.data(), size, out->data())) return Fail(kErrorFilterInput);
  return out->SetSize(size - fill);
}

bool CoderFilter::SetSeedID(uint8_t seed_id) {
  // A symbol's place in its alphabet is the half byte it stands for: 0x4A becomes "4A" with seed 0
  // and "ek" with seed 1. Data must be decoded with the seed it was encoded with.
  constexpr std::string_view kAlphabets[] = {"0123456789ABCDEF", "abcdefghijklmnop",
                                             "QWERTYUIOPASDFGH", "zyxwvutsrqponmlk",
                                             "FEDCBA9876543210"};
  if (seed_id >= std::size(kAlphabets)) return Fail(kErrorCoderSeed);
  alphabet_ = kAlphabets[seed_id];
  return true;
}

bool CoderFilter::Encode(std::span<const std::byte> in, Buffer* out) {
  // The wide form makes four bytes of each input byte, so this bound keeps the size within 32
  // bits.
  if (in.empty() || in.size() > UINT32_MAX / 4) return Fail(kErrorFilterInput);
  auto size = static_cast<uint32_t>(in.size() * 2 * symbol_size_);
  if (!out->SetBufferSize(size) || !out->SetSize(size)) return false;
  // The loop writes only the first byte of each symbol; in the wide form these zeros are the
  // second one, which `Decode` insists on.
  std::fill(out->begin(), out->end(), std::byte{0});
  std::byte* next = out->data();
  for (std::byte b : in) {
    for (auto half : {b >> 4, b & std::byte{15}}) {
      *next = static_cast<std::byte>(alphabet_[static_cast<size_t>(half)]);
      next += symbol_size_;
    }
  }
  return true;
}

bool CoderFilter::Decode(std::span<const std::byte> in, Buffer* out, uint32_t) {
  size_t pair = 2 * symbol_size_;
  if (in.empty() || in.size() % pair != 0) return Fail(kErrorFilterInput);
  auto size = static_cast<uint32_t>(in.size() / pair);
  if (!out->SetBufferSize(size) || !out->SetSize(size)) return false;
  auto value = [&](size_t at) {
    bool narrow = symbol_size_ == 1 || in[at + 1] == std::byte{0};
    return narrow ? alphabet_.find(static_cast<char>(in[at])) : std::string_view::npos;
  };
  for (uint32_t i = 0; i < size; ++i) {
    size_t high = value(i * pair), low = value(i * pair + symbol_size_);
    // Both halves must be checked before they are joined, as `npos` would otherwise be mixed into
    // the byte.
    if (high == alphabet_.npos || low == alphabet_.npos) return Fail(kErrorCoderSymbol);
    out->data()[i] = static_cast<std::byte>(high << 4 | low);
  }
  return true;
}

bool RWFilterMgr::Init(std::string_view key) { return aes_.SetKey(key); }

// The filters belong to the manager and live as long as it does. `kNoFilter` has no object and
// ends in the error case too, so unfiltered data must be handled before this call.
IRWFilter* RWFilterMgr::GetFilter(uint32_t id) {
  switch (id) {
    case kZlibFilter:
      return &zlib_;
    case kLzmaFilter:
      return &lzma_;
    case kAesFilter:
      return &aes_;
    default:
      SetLastError(kErrorNoFilter);
      return nullptr;
  }
}

}  // namespace pelmo::vfs
