// Bytes of files, pipes and replies: a view that every holder of bytes converts to, a reader that
// knows where they end, and the writer that fits it. Numbers are little-endian.
#pragma once

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <ranges>
#include <span>
#include <string>
#include <string_view>
#include <utility>

namespace pelmo {

template <typename T>
concept TextLike = std::convertible_to<const T&, std::string_view>;

template <typename T>
concept ByteRange = !TextLike<T> && std::ranges::contiguous_range<const T> &&
                    sizeof(std::ranges::range_value_t<const T>) == 1;

/// Takes a text (without its terminator) or any array, vector or span of bytes.
class ByteView : public std::span<const std::byte> {
 public:
  ByteView() = default;
  template <TextLike T>
  ByteView(const T& text) : span(std::as_bytes(std::span(std::string_view(text)))) {}
  template <ByteRange T>
  ByteView(const T& bytes) : span(std::as_bytes(std::span(bytes))) {}
  ByteView(const void* bytes, size_t size) : span(static_cast<const std::byte*>(bytes), size) {}

  std::string_view text() const { return {reinterpret_cast<const char*>(data()), size()}; }
};

/// Reads one value after the other. A read beyond the end gives zero or nothing, and from then on
/// `ok` is false: read a whole record first, then ask once.
class ByteReader {
 public:
  explicit ByteReader(ByteView bytes) : left_(bytes) {}

  uint8_t U8() { return Number<uint8_t>(); }
  uint16_t U16() { return Number<uint16_t>(); }
  uint32_t U32() { return Number<uint32_t>(); }
  uint64_t U64() { return Number<uint64_t>(); }

  ByteView Bytes(uint64_t count) {
    if (!ok_ || count > left_.size()) {
      ok_ = false;
      return {};
    }
    ByteView taken = left_.first(static_cast<size_t>(count));
    left_ = left_.subspan(taken.size());
    return taken;
  }
  std::string_view Text(uint64_t count) { return Bytes(count).text(); }
  void Skip(uint64_t count) { Bytes(count); }

  bool ok() const { return ok_; }
  size_t left() const { return ok_ ? left_.size() : 0; }

 private:
  template <std::unsigned_integral T>
  T Number() {
    T value = 0;
    int shift = 0;
    for (std::byte b : Bytes(sizeof(T))) {
      value = static_cast<T>(value | static_cast<T>(static_cast<T>(b) << shift));
      shift += 8;
    }
    return value;
  }

  std::span<const std::byte> left_;
  bool ok_ = true;
};

class ByteWriter {
 public:
  ByteWriter& U8(uint8_t value) { return Number(value); }
  ByteWriter& U16(uint16_t value) { return Number(value); }
  ByteWriter& U32(uint32_t value) { return Number(value); }
  ByteWriter& U64(uint64_t value) { return Number(value); }
  ByteWriter& Bytes(ByteView bytes) {
    out_.append(bytes.text());
    return *this;
  }

  const std::string& bytes() const { return out_; }
  std::string Take() { return std::exchange(out_, {}); }

 private:
  template <std::unsigned_integral T>
  ByteWriter& Number(T value) {
    for (size_t i = 0; i < sizeof(T); ++i) out_ += static_cast<char>(value >> (8 * i));
    return *this;
  }

  std::string out_;
};

}  // namespace pelmo
