// Data filters: how contents and tables of packages are compressed and enciphered.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <string_view>

#include "package/pool.h"

namespace pelmo::vfs {

enum FilterId : uint8_t { kNoFilter = 0, kZlibFilter = 1, kLzmaFilter = 2, kAesFilter = 3 };

/// Both operations refuse an empty input. A filter is used by one thread at a time.
class IRWFilter {
 public:
  virtual ~IRWFilter() = default;
  virtual bool Encode(std::span<const std::byte> in, Buffer* out) = 0;
  /// `expected_size` is the size of the decoded data, where the caller knows it.
  virtual bool Decode(std::span<const std::byte> in, Buffer* out, uint32_t expected_size) = 0;
};

class ZlibFilter : public IRWFilter {
 public:
  bool Encode(std::span<const std::byte> in, Buffer* out) override;
  bool Decode(std::span<const std::byte> in, Buffer* out, uint32_t expected_size) override;
};

/// One byte that says whether the data went through the x86 branch converter, then an ".lzma" file:
/// properties, size, stream without an end mark.
class LZMAFilter : public IRWFilter {
 public:
  bool Encode(std::span<const std::byte> in, Buffer* out) override;
  bool Decode(std::span<const std::byte> in, Buffer* out, uint32_t expected_size) override;
};

/// AES-256, each block on its own; the last byte says how many zero bytes fill the last block.
class AESFilter : public IRWFilter {
 public:
  AESFilter();
  ~AESFilter() override;

  /// 1 to 32 bytes.
  bool SetKey(std::string_view key);
  bool Encode(std::span<const std::byte> in, Buffer* out) override;
  bool Decode(std::span<const std::byte> in, Buffer* out, uint32_t expected_size) override;

 private:
  class Cipher;
  std::unique_ptr<Cipher> cipher_;
};

/// The old name coder: two symbols for each byte, of 8 or of 16 bits.
class CoderFilter : public IRWFilter {
 public:
  explicit CoderFilter(bool wide) : symbol_size_(wide ? 2 : 1) { SetSeedID(0); }

  bool SetSeedID(uint8_t seed_id);  // 0 to 4
  bool Encode(std::span<const std::byte> in, Buffer* out) override;
  bool Decode(std::span<const std::byte> in, Buffer* out, uint32_t expected_size) override;

 private:
  const uint32_t symbol_size_;
  std::string_view alphabet_;
};

/// The filters of one package, by their ids.
class RWFilterMgr {
 public:
  bool Init(std::string_view key);
  IRWFilter* GetFilter(uint32_t id);  // null (last error) when there is none
  AESFilter& aes() { return aes_; }

 private:
  ZlibFilter zlib_;
  LZMAFilter lzma_;
  AESFilter aes_;
};

}  // namespace pelmo::vfs
