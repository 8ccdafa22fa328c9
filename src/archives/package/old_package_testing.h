// For tests: packages of version 1.
#pragma once

#include <gtest/gtest.h>

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "codec/byte_reader.h"
#include "package/filter.h"
#include "package/format.h"

namespace pelmo::vfs {

// Builds the bytes of a version 1 package in memory from a list of entries. The head comes first,
// then the block area and the entry table in either order. Each of the two needs to know where the
// other lies, so Write makes a draft of the table for its length and then writes it again with the
// real offsets. A block of 512 bytes has a head of 16 bytes and room for 496 bytes of content.
inline constexpr uint32_t kBlock = 512, kPayload = kBlock - 16;

struct OldEntry {
  std::string name;
  std::string stored;  // a file's content, after its filter
  uint32_t size = 0;   // before the filter
  // Parents must stand before their children, because WriteTable looks the id up among those of
  // the entries it has already passed. With -1 the id written is 0.
  int parent = -1;     // place of the parent's entry in the table
  bool is_folder = false;
};

// The numbers for compression and coding only go into the head. `stored` is written as given, and
// just `coder` changes the bytes of the entries.
struct OldPackage {
  uint8_t compress_type = 2;  // neither zlib nor LZMA
  uint8_t entry_coding = 0;
  uint8_t coder_seed_id = 0;
  uint32_t minor_version = 0;
  IRWFilter* coder = nullptr;  // of the entries
  bool table_first = false;    // the data stands behind the table, not before it
  std::vector<OldEntry> entries;

  std::string Write() const {
    // Only the length of the draft counts. When the table comes first, a coder must give the same
    // length for the draft and for the real table, or the blocks are not where the head says.
    const std::string draft = WriteTable(0, 0);
    const uint32_t blocks =
        table_first ? kHeadSize + static_cast<uint32_t>(draft.size()) : kHeadSize;
    const std::string data = WriteBlocks(blocks);
    const uint32_t table = table_first ? kHeadSize : kHeadSize + static_cast<uint32_t>(data.size());
    std::string head = ByteWriter()
                           .Bytes("vfs ")
                           .U32(0)
                           .U32(kBlock)
                           .U32(minor_version)
                           .U32(1)
                           .U32(blocks)  // the free run stands first
                           .U32(entries.empty() ? 0 : table)
                           .Take();
    // The fields so far take 28 bytes. The head has to grow to its full length before the single
    // bytes behind them can be set.
    head.resize(kHeadSize);
    head[66] = static_cast<char>(compress_type);
    head[67] = static_cast<char>(entry_coding);
    head[68] = static_cast<char>(coder_seed_id);
    const std::string entry_bytes = entries.empty() ? "" : WriteTable(table, blocks);
    return table_first ? head + entry_bytes + data : head + data + entry_bytes;
  }

 private:
  static void AddRun(std::string_view tag, uint32_t next, std::string_view bytes,
                     std::string* out) {
    // The head takes 16 bytes and zeros fill up the block. More than kPayload bytes would be cut
    // off here.
    const size_t end = out->size() + kBlock;
    *out += ByteWriter().Bytes(tag).U32(1).U32(next).U32(77).Bytes(bytes).Take();
    out->resize(end);
  }

  /// A free run, then every file in runs of one block.
  std::string WriteBlocks(uint32_t start) const {
    std::string out;
    AddRun("eerf", 0, "", &out);
    for (const OldEntry& entry : entries) {
      for (size_t at = 0; at < entry.stored.size(); at += kPayload) {
        const bool is_last = at + kPayload >= entry.stored.size();
        // `out` still ends where this block begins, so the next one lies a block further on.
        // Content of 1000 bytes takes three blocks, at 0, 496 and 992, and the last has no next.
        const uint32_t next = start + static_cast<uint32_t>(out.size()) + kBlock;
        AddRun("daeh", is_last ? 0 : next, entry.stored.substr(at, kPayload), &out);
      }
    }
    return out;
  }

  std::string WriteTable(uint32_t start, uint32_t blocks) const {
    ByteWriter out;
    out.U32(static_cast<uint32_t>(entries.size()));
    std::vector<uint32_t> ids;
    // Ids are offsets in the package, and the first entry follows the 4-byte count. The first
    // file's run follows the free run, as WriteBlocks lays them out.
    uint32_t id = start + 4, run = blocks + kBlock;
    for (const OldEntry& entry : entries) {
      const auto stored = static_cast<uint32_t>(entry.stored.size());
      const std::string plain = ByteWriter()
                                    .Bytes("daeh")
                                    .U32(static_cast<uint32_t>(entry.name.size()))
                                    .Bytes(entry.name)
                                    .U32(entry.size)
                                    .U32(stored)
                                    .U32(entry.is_folder ? 2 : 0)
                                    .U32(stored > 0 ? run : 0)
                                    .U32(entry.parent < 0 ? 0 : ids[entry.parent])
                                    .Bytes(std::string(28, '\0'))
                                    .Bytes("liat")
                                    .Take();
      ids.push_back(id);
      // Ids count plain lengths even with a coder. An entry named "a" has 61 bytes, so the ids of
      // the first two entries are start + 4 and start + 65.
      id += static_cast<uint32_t>(plain.size());
      // Must agree with WriteBlocks: 1000 bytes round up to three blocks, or 1536 bytes, and an
      // empty file takes none.
      run += (stored + kPayload - 1) / kPayload * kBlock;
      if (coder == nullptr) {
        out.Bytes(plain);
        continue;
      }
      Buffer coded;
      EXPECT_TRUE(coder->Encode(ByteView(plain), &coded));
      out.U32(coded.size()).U32(static_cast<uint32_t>(plain.size())).Bytes(coded);
    }
    return out.Take();
  }
};

}  // namespace pelmo::vfs
