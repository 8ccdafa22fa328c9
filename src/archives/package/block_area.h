// Where a package keeps its contents: in runs of blocks, each with a head that names the next run
// of its chain. The free runs form a chain of their own.
#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <span>
#include <vector>

#include "package/byte_stream.h"
#include "package/format.h"

namespace pelmo::vfs {

/// The runs of one chain, in its order. Runs are added and taken at the front.
using BlockRuns = std::deque<BlockRun>;

/// A run of a chain, and where its bytes end within the content that the chain holds.
struct PlacedRun {
  uint64_t end;
  BlockRun run;
};
using PlacedRuns = std::vector<PlacedRun>;

/// A chain that is being written.
struct OpenChain {
  uint64_t first = 0;  // 0 while there is no run
  BlockRun last;
  uint64_t spare = 0;  // bytes free at the end of the last run
};

bool WriteFreeChain(const BlockRuns& runs, VFS_IO* io);

/// Operations that fail set the last error of the archives.
class BlockArea {
 public:
  BlockArea() = default;
  /// The area grows at its `end`, where the tables begin.
  BlockArea(VFS_IO* io, uint32_t block_size, uint64_t end)
      : io_(io), block_size_(block_size), end_(end) {}

  /// The runs that hold the first `limit` bytes of a chain; all runs when that is 0.
  bool ReadChain(uint64_t first, uint64_t limit, BlockRuns* runs) const;
  bool Locate(uint64_t first, uint64_t limit, PlacedRuns* runs) const;
  bool Read(const PlacedRuns& runs, uint64_t position, std::span<std::byte> buffer) const;

  bool Overwrite(const PlacedRuns& runs, uint64_t position, std::span<const std::byte> data);
  /// Adds `data` to the end of a chain. Free runs are filled first. After a failure the chain and
  /// the free runs are as before.
  bool Append(OpenChain* chain, std::span<const std::byte> data);

  bool ReadFreeRuns(uint64_t first) { return ReadChain(first, 0, &free_runs_); }
  const BlockRuns& free_runs() const { return free_runs_; }
  uint64_t free_bytes() const;
  /// Gives up runs. They are not filled again before the package is closed, since a repair may need
  /// their old bytes.
  void Release(const BlockRuns& runs);
  /// Makes the released runs free, when the package is being closed. Answers the place of the first
  /// free run, or 0.
  uint64_t ReclaimReleased();

  uint64_t end() const { return end_; }
  void MoveEnd(uint64_t end) { end_ = end; }

 private:
  uint64_t AllocateFromFreeList(uint64_t need, BlockRuns* runs);
  BlockRuns Allocate(uint64_t size, uint64_t* capacity);
  bool WriteRuns(const BlockRuns& runs, std::span<const std::byte> data);

  VFS_IO* io_ = nullptr;
  uint32_t block_size_ = 0;
  uint64_t end_ = 0;
  uint64_t new_runs_end_ = 0;  // where the runs end that were added since the package was loaded
  BlockRuns free_runs_;
  BlockRuns released_runs_;
};

}  // namespace pelmo::vfs
