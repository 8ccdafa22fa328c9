// For tests: packages with any numbers in their tables, enciphered with the right key.
#pragma once

#include <zlib.h>

#include <cstdint>
#include <string>
#include <vector>

#include "codec/byte_reader.h"
#include "package/filter.h"
#include "package/format.h"

namespace pelmo::vfs {

struct RawPackage {
  /// The places and sizes of the tables are filled in.
  PackageHead head{.block_size = 512, .data_offset = kHeadSize, .name_table_coding = 0};
  std::vector<std::string> records;  // in the clear
  std::string names;                 // the table as it is stored
  std::string blocks;

  void AddName(std::string_view name) {
    names += ByteWriter().U16(static_cast<uint16_t>(name.size())).Bytes(name).Take();
  }

  std::string Seal() const {
    std::string fdt;
    AESFilter cipher;
    Buffer sealed;
    cipher.SetKey(DefaultKey());
    for (const std::string& plain : records) {
      if (!cipher.Encode(ByteView(plain), &sealed)) continue;
      const auto crc = static_cast<uint32_t>(
          crc32(0, reinterpret_cast<const Bytef*>(plain.data()), static_cast<uInt>(plain.size())));
      fdt += ByteWriter().U16(static_cast<uint16_t>(sealed.size())).U32(crc).Bytes(sealed).Take();
    }
    PackageHead complete = head;
    complete.key_digest = MakeKeyDigest(DefaultKey());
    complete.fdt_offset = kHeadSize + blocks.size();
    complete.fdt_size = static_cast<uint32_t>(fdt.size());
    complete.name_table_offset = complete.fdt_offset + fdt.size();
    complete.name_table_size = static_cast<uint32_t>(names.size());
    return PackHead(complete) + blocks + fdt + names;
  }
};

}  // namespace pelmo::vfs
