// MD5, SHA-1 and SHA-256 of texts, buffers, files and streams.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <istream>
#include <map>
#include <optional>
#include <stop_token>
#include <string>

#include "codec/byte_reader.h"
#include "platform/file.h"

namespace pelmo {

std::array<uint8_t, 16> Md5Digest(ByteView bytes);
std::array<uint8_t, 20> Sha1Digest(ByteView bytes);
/// 32 raw bytes, not hex.
std::string Sha256OfString(ByteView bytes);

/// 32 lower-case digits.
std::string Md5HexOfString(ByteView bytes);
/// The same; empty when the file cannot be read to its end, or when `stop` comes first.
std::string Md5HexOfFile(const platform::PathText& path, const std::stop_token& stop = {});
/// 40 upper-case digits; empty in the same cases, and when the file is empty.
std::string Sha1HexOfFile(const platform::PathText& path, const std::stop_token& stop = {});
/// Nothing when the file cannot be read to its end.
std::optional<std::array<uint8_t, 20>> Sha1DigestOfFile(const platform::PathText& path);

struct SliceSha1 {
  uint64_t offset = 0;
  uint32_t size = 0;
  std::string sha1;
};

/// What an object store asks for with an upload in parts: for each slice, by its offset, the state
/// of the running SHA-1 behind it, and for the last slice the digest of the whole stream. That
/// digest (40 lower-case digits) is also the result; empty when nothing could be read.
/// `slice_size` is a multiple of 64.
std::string ComputeSliceSha1List(
    std::istream& stream, uint32_t slice_size, std::map<uint64_t, SliceSha1>* slices,
    const std::function<void(uint64_t total, uint64_t done)>& progress = nullptr);

}  // namespace pelmo
