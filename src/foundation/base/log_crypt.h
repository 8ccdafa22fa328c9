// Compresses and enciphers the log. Only the log service can work out the key (docs/logs.md).
#pragma once

#include <zlib.h>

#include <array>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "base/log_keys.h"
#include "codec/tea_blocks.h"

namespace pelmo {

using LogPrivateKey = std::array<uint8_t, 32>;

bool EcdhMakeKey(LogPublicKey* public_key, LogPrivateKey* private_key);
/// X of the common point. False for a peer that is not on the curve.
bool EcdhSharedSecret(const LogPublicKey& peer, const LogPrivateKey& private_key,
                      std::array<uint8_t, 32>* secret);

struct LogCryptMode {
  bool encipher = true;
  bool compress = true;
};

/// Each output has an object of its own, which one thread at a time may use. When no key could be
/// agreed on, the object never gives out any bytes.
class LogCrypt {
 public:
  LogCrypt(LogCryptMode mode, const LogServiceKeys& service_keys, uint32_t key_index = 0);
  ~LogCrypt();
  LogCrypt(const LogCrypt&) = delete;
  LogCrypt& operator=(const LogCrypt&) = delete;

  /// Makes `out` the bytes that the text adds to the output. Up to 7 bytes wait for the next piece,
  /// unless this is the `final` one.
  bool Encrypt(std::string_view text, std::string* out, bool final = false);

  std::string_view header_block() const { return {header_.data(), header_.size()}; }
  std::string_view end_block() const { return {end_.data(), end_.size()}; }

 private:
  static constexpr size_t kRoom = kTeaBlock;

  bool AgreeOnKey(const LogServiceKeys& service_keys, uint32_t key_index);
  void Deflate(std::string_view text);
  size_t OutputSize(size_t text_size, bool final) const;
  /// `text` has `kRoom` bytes in front of it that may be written to, `out` takes as many bytes as
  /// `OutputSize` says.
  void EncryptTo(char* out, std::span<char> text, bool final);

  const LogCryptMode mode_;
  bool ready_ = false;
  std::array<uint8_t, 16> key_{};
  std::array<char, 150> header_{};
  std::array<char, 12> end_{};
  std::array<char, kTeaBlock> carry_{};
  size_t carry_size_ = 0;
  z_stream deflate_{};
  size_t stretch_size_ = 0;  // compressed bytes since the last header block
  std::string piece_;        // with `kRoom` free bytes in front
};

}  // namespace pelmo
