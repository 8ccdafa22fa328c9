/*
 * Packs bytes with raw LZMA behind a head of 14 bytes, and unpacks them again. Encoding runs
 * twice, once on the data as it is and once through the x86 converter, and the shorter result
 * wins. Decoding takes the converter, the properties and the size from the head, checks them, and
 * builds its filter chain from them. Both directions share Chain and NeededDictionary, so the
 * filters that read a stream match those that wrote it.
 */
#include <lzma.h>

#include <algorithm>
#include <cstring>

#include "codec/byte_reader.h"
#include "package/error.h"
#include "package/filter.h"

namespace pelmo::vfs {
namespace {

constexpr uint32_t kHeadSize = 14;  // converter, properties, dictionary, size
constexpr uint32_t kDictionary = 16 << 20;

enum Converter : uint8_t { kNone = 0, kX86 = 1 };

/// The filter chain of a stream that ends with its `size`, not with a mark.
struct Chain {
  // The LZMA filter points at this object's own `lzma` member, so a Chain must not be copied or
  // moved: the copy's filters would still use the options of the first object.
  Chain(lzma_options_lzma options, uint64_t size, bool convert) : lzma(options) {
    lzma.ext_flags = 0;
    lzma.ext_size_low = static_cast<uint32_t>(size);
    lzma.ext_size_high = static_cast<uint32_t>(size >> 32);
    lzma_filter* next = filters;
    // The converter must stand before LZMA, which liblzma accepts only as the last filter of a
    // chain. When decoding, liblzma runs the chain backwards by itself, so one order serves both
    // directions.
    if (convert) *next++ = {LZMA_FILTER_X86, nullptr};
    *next++ = {LZMA_FILTER_LZMA1EXT, &lzma};
    *next = {LZMA_VLI_UNKNOWN, nullptr};
  }

  lzma_options_lzma lzma;
  lzma_filter filters[3];
};

const uint8_t* Bytes(const std::byte* bytes) { return reinterpret_cast<const uint8_t*>(bytes); }
uint8_t* Bytes(std::byte* bytes) { return reinterpret_cast<uint8_t*>(bytes); }

/// Nothing refers further back than the data is long. The tables for a whole dictionary would take
/// far more memory than most files do.
uint32_t NeededDictionary(uint32_t dictionary, uint64_t size) {
  // With a dictionary of 16 MiB, 100 bytes get the minimum of 4 KiB, 1 MiB gets 1 MiB, and 100 MiB
  // get 16 MiB. `dictionary` must not be below LZMA_DICT_SIZE_MIN, or the clamp has no valid
  // range.
  return static_cast<uint32_t>(std::clamp<uint64_t>(size, LZMA_DICT_SIZE_MIN, dictionary));
}

lzma_options_lzma EncoderOptions(uint64_t size) {
  lzma_options_lzma options;
  lzma_lzma_preset(&options, 5);
  options.dict_size = NeededDictionary(kDictionary, size);
  return options;
}

bool EncodeWith(Converter converter, std::span<const std::byte> in, Buffer* out) {
  // Data that does not compress grows a little, so there is room for 5 percent and 64 KiB more:
  // 100 bytes give 105 + 65536 = 65641.
  uint64_t bound = in.size() / 20 * 21 + 65536;
  if (bound > UINT32_MAX) return Fail(kErrorLzmaEncode);
  if (!out->SetBufferSize(static_cast<uint32_t>(bound))) return false;
  Chain chain(EncoderOptions(in.size()), in.size(), converter == kX86);
  // Encoding starts behind the place of the head, which is filled in afterwards. The final `size`
  // therefore counts the head too.
  size_t size = kHeadSize;
  if (lzma_raw_buffer_encode(chain.filters, nullptr, Bytes(in.data()), in.size(),
                             Bytes(out->data()), &size, out->capacity()) != LZMA_OK) {
    return Fail(kErrorLzmaEncode);
  }
  const lzma_options_lzma& lzma = chain.lzma;
  // The properties share one byte: lc 3, lp 0 and pb 2 give (2 * 5 + 0) * 9 + 3 = 93. The
  // dictionary field holds the full 16 MiB even if a smaller one was used, since Decode limits it
  // by the size again.
  std::string head = ByteWriter()
                         .U8(converter)
                         .U8(static_cast<uint8_t>((lzma.pb * 5 + lzma.lp) * 9 + lzma.lc))
                         .U32(kDictionary)
                         .U64(in.size())
                         .Take();
  std::memcpy(out->data(), head.data(), head.size());
  return out->SetSize(static_cast<uint32_t>(size));
}

}  // namespace

bool LZMAFilter::Encode(std::span<const std::byte> in, Buffer* out) {
  if (in.empty()) return Fail(kErrorFilterInput);
  Buffer converted;
  if (!EncodeWith(kNone, in, out) || !EncodeWith(kX86, in, &converted)) return false;
  if (converted.size() < out->size()) *out = std::move(converted);
  return true;
}

bool LZMAFilter::Decode(std::span<const std::byte> in, Buffer* out, uint32_t expected_size) {
  if (in.empty()) return Fail(kErrorFilterInput);
  if (expected_size == 0) return Fail(kErrorNoExpectedSize);
  ByteReader head(in);
  uint8_t converter = head.U8(), properties = head.U8();
  uint32_t dictionary = head.U32();
  uint64_t size = head.U64();
  if (!head.ok() || size == 0) return Fail(kErrorLzmaHead);
  // This also makes the casts to 32 bits below lossless, because `expected_size` has 32 bits
  // itself.
  if (size > expected_size) return Fail(kErrorLzmaTooLarge);
  // The largest valid properties are 4 * 45 + 4 * 9 + 8 = 224. Decode takes them apart again: 93
  // gives lc 3, lp 0 and pb 2.
  if (converter > kX86 || properties >= 9 * 5 * 5) return Fail(kErrorLzmaDecode);
  if (!out->SetBufferSize(static_cast<uint32_t>(size))) return false;

  lzma_options_lzma options{};
  options.lc = properties % 9;
  options.lp = properties / 9 % 5;
  options.pb = properties / 45;
  options.dict_size = NeededDictionary(std::max(dictionary, LZMA_DICT_SIZE_MIN), size);
  Chain chain(options, size, converter == kX86);
  size_t in_position = kHeadSize, out_position = 0;
  lzma_ret result = lzma_raw_buffer_decode(chain.filters, nullptr, Bytes(in.data()), &in_position,
                                           in.size(), Bytes(out->data()), &out_position, size);
  if (result != LZMA_OK || out_position != size) return Fail(kErrorLzmaDecode);
  return out->SetSize(static_cast<uint32_t>(size));
}

}  // namespace pelmo::vfs
