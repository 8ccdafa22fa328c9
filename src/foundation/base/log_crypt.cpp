/*
 * Turns log text into an output's bytes by deflating it and then enciphering it in blocks; the
 * mode can switch off either step. The constructor agrees on a key with the log service over
 * secp256k1 and fills the header and end blocks once. `Encrypt` must get the text in order, since
 * the deflate stream and the carried bytes pass from one call to the next. The caller writes the
 * first header block and the last end block; `Encrypt` adds the pair between two stretches.
 */
#include "base/log_crypt.h"

#include <openssl/ec.h>
#include <openssl/obj_mac.h>

#include <algorithm>
#include <cstring>
#include <memory>

#include "codec/tea_blocks.h"
#include "platform/clock.h"
#include "platform/free_with.h"
#include "platform/keep_ssl_errors.h"
#include "platform/random.h"

namespace pelmo {
namespace {

// Checked after a piece has been added, so a stretch runs past this by up to one piece.
constexpr size_t kStretchSize = 10'485'760;
constexpr uint32_t kFormatVersion = 101;
constexpr int kMaxDraws = 64;

using Number = std::unique_ptr<BIGNUM, FreeWith<BN_clear_free>>;
using Point = std::unique_ptr<EC_POINT, FreeWith<EC_POINT_clear_free>>;

const EC_GROUP* Curve() {
  static const EC_GROUP* const curve = EC_GROUP_new_by_curve_name(NID_secp256k1);
  return curve;
}

Number ReadNumber(std::span<const uint8_t> bytes) {
  return Number(BN_bin2bn(bytes.data(), static_cast<int>(bytes.size()), nullptr));
}

/// False for the point at infinity.
bool WritePoint(const Point& point, LogPublicKey* bytes) {
  // Padding keeps a coordinate with leading zero bytes at 32 bytes, so Y always starts at offset
  // 32.
  const Number x(BN_new()), y(BN_new());
  return EC_POINT_get_affine_coordinates(Curve(), point.get(), x.get(), y.get(), nullptr) == 1 &&
         BN_bn2binpad(x.get(), bytes->data(), 32) == 32 &&
         BN_bn2binpad(y.get(), bytes->data() + 32, 32) == 32;
}

template <typename T, size_t kSize>
void Put(std::array<char, kSize>* block, size_t offset, T value) {
  // Copied bytewise, as an offset needn't suit T: the end block has its 32-bit time at offset 2.
  std::memcpy(block->data() + offset, &value, sizeof value);
}

}  // namespace

bool EcdhMakeKey(LogPublicKey* public_key, LogPrivateKey* private_key) {
  for (int draw = 0; draw < kMaxDraws; ++draw) {
    if (!platform::SecureRandom(std::as_writable_bytes(std::span(*private_key)))) return false;
    const Number number = ReadNumber(*private_key);
    // A private number must lie between 1 and the order less one. The order is close below 2^256,
    // so a second draw is very rare.
    if (BN_is_zero(number.get()) || BN_cmp(number.get(), EC_GROUP_get0_order(Curve())) >= 0)
      continue;

    const Point point(EC_POINT_new(Curve()));
    return EC_POINT_mul(Curve(), point.get(), number.get(), nullptr, nullptr, nullptr) == 1 &&
           WritePoint(point, public_key);
  }
  return false;
}

bool EcdhSharedSecret(const LogPublicKey& peer, const LogPrivateKey& private_key,
                      std::array<uint8_t, 32>* secret) {
  // A peer off the curve makes OpenSSL queue an error, which the host must not find in its
  // thread's queue.
  const platform::KeepSslErrors keep;
  const Number x = ReadNumber(std::span(peer).first<32>());
  const Number y = ReadNumber(std::span(peer).last<32>());
  const Number number = ReadNumber(private_key);
  const Point theirs(EC_POINT_new(Curve())), product(EC_POINT_new(Curve()));
  LogPublicKey common;
  if (EC_POINT_set_affine_coordinates(Curve(), theirs.get(), x.get(), y.get(), nullptr) != 1 ||
      EC_POINT_mul(Curve(), product.get(), nullptr, theirs.get(), number.get(), nullptr) != 1 ||
      !WritePoint(product, &common)) {
    return false;
  }
  std::memcpy(secret->data(), common.data(), secret->size());
  return true;
}

LogCrypt::LogCrypt(LogCryptMode mode, const LogServiceKeys& service_keys, uint32_t key_index)
    : mode_(mode) {
  const auto now = static_cast<uint32_t>(platform::UnixSeconds());
  Put<uint16_t>(&header_, 0, 0x9686);
  Put<uint8_t>(&header_, 2, mode.encipher);
  Put<uint8_t>(&header_, 3, mode.compress);
  Put<uint32_t>(&header_, 4, now);
  Put<uint32_t>(&header_, 12, kFormatVersion);
  Put<uint32_t>(&header_, 16, key_index);
  Put<uint16_t>(&header_, 148, 0xB6A6);
  Put<uint16_t>(&end_, 0, 0x9888);
  Put<uint32_t>(&end_, 2, now);
  Put<uint16_t>(&end_, 10, 0xB8A8);

  // Returning early leaves `ready_` false, and `Encrypt` then gives out nothing.
  if (mode.encipher && !AgreeOnKey(service_keys, key_index)) return;
  if (mode.compress && deflateInit(&deflate_, Z_DEFAULT_COMPRESSION) != Z_OK) return;
  ready_ = true;
}

// Without compression `deflate_` is still all zeros, for which deflateEnd only returns an error.
LogCrypt::~LogCrypt() { deflateEnd(&deflate_); }

bool LogCrypt::AgreeOnKey(const LogServiceKeys& service_keys, uint32_t key_index) {
  LogPublicKey public_key;
  LogPrivateKey private_key;
  std::array<uint8_t, 32> secret;
  if (key_index >= service_keys.size() || !EcdhMakeKey(&public_key, &private_key) ||
      !EcdhSharedSecret(service_keys[key_index], private_key, &secret)) {
    return false;
  }
  // Bytes 20 to 83 of the header: with this public half and its own private key the service gets
  // the same secret.
  std::memcpy(header_.data() + 20, public_key.data(), public_key.size());
  std::memcpy(key_.data(), secret.data(), key_.size());
  return true;
}

bool LogCrypt::Encrypt(std::string_view text, std::string* out, bool final) {
  if (!ready_) return false;

  piece_.resize(kRoom);
  if (mode_.compress) {
    Deflate(text);
  } else {
    piece_.append(text);
  }
  const bool stretch_ends = stretch_size_ > kStretchSize;
  // The last block of a stretch is filled up too, since carried bytes would otherwise end up
  // behind the next header block.
  const bool whole = final || stretch_ends;
  const std::span<char> piece = std::span(piece_).subspan(kRoom);
  out->resize(OutputSize(piece.size(), whole));
  EncryptTo(out->data(), piece, whole);

  if (stretch_ends) {
    out->append(end_block()).append(header_block());
    // Text behind the new header block must not refer back to text before it, so the compressor
    // starts afresh. The key stays the same.
    ready_ = deflateReset(&deflate_) == Z_OK;
    stretch_size_ = 0;
  }
  return true;
}

size_t LogCrypt::OutputSize(size_t text_size, bool final) const {
  if (!mode_.encipher) return text_size;
  // With 5 bytes carried and blocks of 8, 3 more bytes give 8 / 8 * 8 = 8; a final call without
  // text gives (5 + 0 + 7) / 8 * 8 = 8.
  return (carry_size_ + text_size + (final ? kTeaBlock - 1 : 0)) / kTeaBlock * kTeaBlock;
}

void LogCrypt::EncryptTo(char* out, std::span<char> text, bool final) {
  if (!mode_.encipher) {
    std::copy(text.begin(), text.end(), out);
    return;
  }
  // The carried bytes go into the free room right in front of the text, so the text needn't be
  // copied. Less than a block is ever carried, so they fit.
  char* const begin = text.data() - carry_size_;
  const size_t filled = carry_size_ + text.size();
  const size_t whole = filled / kTeaBlock * kTeaBlock;
  std::memcpy(begin, carry_.data(), carry_size_);
  EncipherTeaBlocks(begin, out, whole, key_);

  // The zeros fill up the block if this is the final piece.
  carry_ = {};
  carry_size_ = filled - whole;
  std::memcpy(carry_.data(), begin + whole, carry_size_);
  if (final && carry_size_ > 0) {
    EncipherTeaBlocks(carry_.data(), out + whole, kTeaBlock, key_);
    carry_size_ = 0;
  }
}

/// Appends the compressed text to the piece. The sync flush lets a reader decompress all of it
/// before anything follows.
void LogCrypt::Deflate(std::string_view text) {
  deflate_.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(text.data()));
  deflate_.avail_in = static_cast<uInt>(text.size());
  size_t used = piece_.size();
  do {
    // Growing the string may move it, so `next_out` is set anew in each round. A buffer that was
    // filled to its end may mean that more output waits.
    piece_.resize(used + deflateBound(&deflate_, deflate_.avail_in) + 16);
    deflate_.next_out = reinterpret_cast<Bytef*>(piece_.data() + used);
    deflate_.avail_out = static_cast<uInt>(piece_.size() - used);
    deflate(&deflate_, Z_SYNC_FLUSH);
    used = piece_.size() - deflate_.avail_out;
  } while (deflate_.avail_out == 0);
  piece_.resize(used);
  stretch_size_ += used - kRoom;
}

}  // namespace pelmo
