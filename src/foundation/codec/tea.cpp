#include "codec/tea.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "platform/random.h"

namespace pelmo {
namespace {

constexpr uint32_t kDelta = 0x9E3779B9;
constexpr uint32_t kCycles = 16;
constexpr size_t kBlock = 8;
constexpr size_t kRandomBytes = 2;
constexpr size_t kZeroBytes = 7;

uint32_t ReadBigEndian(const void* bytes) {
  uint32_t value;
  std::memcpy(&value, bytes, sizeof value);
  return __builtin_bswap32(value);
}

void WriteBigEndian(uint32_t value, char* bytes) {
  value = __builtin_bswap32(value);
  std::memcpy(bytes, &value, sizeof value);
}

struct Block {
  uint32_t y = 0, z = 0;

  static Block Read(const char* bytes) { return {ReadBigEndian(bytes), ReadBigEndian(bytes + 4)}; }
  void Write(char* bytes) const {
    WriteBigEndian(y, bytes);
    WriteBigEndian(z, bytes + 4);
  }
  Block operator^(Block other) const { return {y ^ other.y, z ^ other.z}; }
};

class Cipher {
 public:
  explicit Cipher(TeaKey key) {
    for (size_t i = 0; i < 4; ++i) k_[i] = ReadBigEndian(&key[4 * i]);
  }

  Block Encipher(Block b) const {
    for (uint32_t i = 1, sum = kDelta; i <= kCycles; ++i, sum += kDelta) {
      b.y += ((b.z << 4) + k_[0]) ^ (b.z + sum) ^ ((b.z >> 5) + k_[1]);
      b.z += ((b.y << 4) + k_[2]) ^ (b.y + sum) ^ ((b.y >> 5) + k_[3]);
    }
    return b;
  }

  Block Decipher(Block b) const {
    for (uint32_t sum = kDelta * kCycles; sum != 0; sum -= kDelta) {
      b.z -= ((b.y << 4) + k_[2]) ^ (b.y + sum) ^ ((b.y >> 5) + k_[3]);
      b.y -= ((b.z << 4) + k_[0]) ^ (b.z + sum) ^ ((b.z >> 5) + k_[1]);
    }
    return b;
  }

 private:
  std::array<uint32_t, 4> k_;
};

}  // namespace

std::string TeaEncrypt(std::string_view text, TeaKey key) {
  const size_t used = 1 + kRandomBytes + text.size() + kZeroBytes;
  const size_t fill = (kBlock - used % kBlock) % kBlock;
  const size_t begin = 1 + fill + kRandomBytes;

  std::string bytes(used + fill, '\0');
  std::generate_n(bytes.begin(), begin, platform::SmallRandom);
  bytes[0] = static_cast<char>((bytes[0] & 0xF8) | fill);
  std::copy(text.begin(), text.end(), bytes.begin() + begin);

  const Cipher cipher(key);
  Block enciphered, before_cipher;
  for (char* at = bytes.data(); at != bytes.data() + bytes.size(); at += kBlock) {
    const Block next = Block::Read(at) ^ enciphered;
    enciphered = cipher.Encipher(next) ^ before_cipher;
    before_cipher = next;
    enciphered.Write(at);
  }
  return bytes;
}

std::optional<std::string> TeaDecrypt(std::string_view bytes, TeaKey key) {
  if (bytes.size() % kBlock != 0 || bytes.size() < 2 * kBlock) return std::nullopt;

  std::string plain(bytes.size(), '\0');
  const Cipher cipher(key);
  Block enciphered, before_cipher;
  for (size_t at = 0; at != bytes.size(); at += kBlock) {
    const Block next = Block::Read(&bytes[at]);
    before_cipher = cipher.Decipher(next ^ before_cipher);
    (before_cipher ^ enciphered).Write(&plain[at]);
    enciphered = next;
  }

  const size_t begin = 1 + (plain[0] & 7) + kRandomBytes;
  if (begin + kZeroBytes > plain.size()) return std::nullopt;
  const size_t end = plain.size() - kZeroBytes;
  if (plain.find_first_not_of('\0', end) != std::string::npos) return std::nullopt;
  plain.resize(end);
  plain.erase(0, begin);
  return plain;
}

}  // namespace pelmo
