#include "package/block_area.h"

#include <algorithm>
#include <array>
#include <bit>

#include "codec/byte_reader.h"
#include "package/error.h"

namespace pelmo::vfs {
namespace {

uint64_t NextOf(const BlockRuns& runs, size_t i) {
  return i + 1 < runs.size() ? runs[i + 1].offset : 0;
}

/// Calls `step` with the place in the file of each part of the range, in order.
template <typename Part, typename Step>
bool ForEachPart(const PlacedRuns& runs, uint32_t block_size, uint64_t position,
                 std::span<Part> bytes, const Step& step) {
  auto placed = std::upper_bound(runs.begin(), runs.end(), position,
                                 [](uint64_t at, const PlacedRun& run) { return at < run.end; });
  while (!bytes.empty() && placed != runs.end()) {
    const size_t size = std::min<uint64_t>(bytes.size(), placed->end - position);
    const uint64_t start = placed->end - placed->run.payload(block_size);
    const uint64_t offset = placed->run.offset + kBlockHeadSize + (position - start);
    if (!step(offset, bytes.first(size))) return false;
    bytes = bytes.subspan(size);
    position += size;
    ++placed;
  }
  return bytes.empty() || Fail(kErrorRead);
}

}  // namespace

bool WriteFreeChain(const BlockRuns& runs, VFS_IO* io) {
  for (size_t i = 0; i < runs.size(); ++i) {
    const std::string head = PackBlockHead(runs[i].block_count, NextOf(runs, i));
    if (!io->WriteAt(runs[i].offset, ByteView(head))) return false;
  }
  return true;
}

// Reading

bool BlockArea::ReadChain(uint64_t first, uint64_t limit, BlockRuns* runs) const {
  // The last run may not be filled yet, and the file end within it.
  const uint64_t file_end = std::max(io_->size(), new_runs_end_);
  uint64_t payload = 0, marker = 0;
  for (uint64_t offset = first; offset != 0 && (limit == 0 || payload < limit);) {
    std::array<std::byte, kBlockHeadSize> head;
    if (!io_->ReadAt(offset, head)) return false;
    ByteReader in(head);
    const bool has_tag = in.Text(4) == "data";
    const BlockRun run{offset, in.U32()};
    const bool is_inside =
        offset >= kHeadSize && run.size(block_size_) <= file_end - std::min(file_end, offset);
    if (!has_tag || run.block_count == 0 || !is_inside || offset == marker) {
      return Fail(kErrorBadBlock);
    }
    runs->push_back(run);
    // A chain that leads back to itself meets the marker again, however long the loop is.
    if (std::has_single_bit(runs->size())) marker = offset;
    payload += run.payload(block_size_);
    offset = in.U64();
  }
  return true;
}

bool BlockArea::Locate(uint64_t first, uint64_t limit, PlacedRuns* placed) const {
  BlockRuns runs;
  if (!ReadChain(first, limit, &runs)) return false;
  uint64_t end = 0;
  for (const BlockRun& run : runs) {
    end += run.payload(block_size_);
    placed->push_back({end, run});
  }
  return true;
}

bool BlockArea::Read(const PlacedRuns& runs, uint64_t position, std::span<std::byte> buffer) const {
  return ForEachPart(
      runs, block_size_, position, buffer,
      [this](uint64_t at, std::span<std::byte> part) { return io_->ReadAt(at, part); });
}

// Writing

bool BlockArea::Overwrite(const PlacedRuns& runs, uint64_t position,
                          std::span<const std::byte> data) {
  return ForEachPart(
      runs, block_size_, position, data,
      [this](uint64_t at, std::span<const std::byte> part) { return io_->WriteAt(at, part); });
}

bool BlockArea::Append(OpenChain* chain, std::span<const std::byte> data) {
  const size_t into_last = std::min<uint64_t>(chain->spare, data.size());
  if (into_last > 0) {
    const uint64_t last_end = chain->last.offset + chain->last.size(block_size_);
    if (!io_->WriteAt(last_end - chain->spare, data.first(into_last))) return false;
    data = data.subspan(into_last);
  }
  if (data.empty()) {
    chain->spare -= into_last;
    return true;
  }
  const uint64_t old_end = end_;
  uint64_t capacity = 0;
  BlockRuns runs = Allocate(data.size(), &capacity);
  const uint64_t next = runs.front().offset;
  bool success = WriteRuns(runs, data);
  if (success && chain->first != 0) {
    const std::string head = PackBlockHead(chain->last.block_count, next);
    success = io_->WriteAt(chain->last.offset, ByteView(head));
  }
  if (!success) {
    if (end_ != old_end) runs.pop_back();
    end_ = old_end;  // so that the tables still have room when the disk is full
    free_runs_.insert(free_runs_.begin(), runs.begin(), runs.end());
    return false;
  }
  *chain = {.first = chain->first != 0 ? chain->first : next,
            .last = runs.back(),
            .spare = capacity - data.size()};
  return true;
}

bool BlockArea::WriteRuns(const BlockRuns& runs, std::span<const std::byte> data) {
  for (size_t i = 0; i < runs.size(); ++i) {
    const std::string head = PackBlockHead(runs[i].block_count, NextOf(runs, i));
    const size_t size = std::min<uint64_t>(runs[i].payload(block_size_), data.size());
    if (!io_->WriteAt(runs[i].offset, ByteView(head)) ||
        !io_->WriteAt(runs[i].offset + kBlockHeadSize, data.first(size))) {
      return false;
    }
    data = data.subspan(size);
  }
  return data.empty();
}

/// Free runs first, then the end of the area, which moves the tables behind it.
BlockRuns BlockArea::Allocate(uint64_t size, uint64_t* capacity) {
  BlockRuns runs;
  *capacity = AllocateFromFreeList(size, &runs);
  if (*capacity < size) {
    const uint64_t blocks = (size - *capacity + kBlockHeadSize + block_size_ - 1) / block_size_;
    runs.push_back({end_, static_cast<uint32_t>(blocks)});
    end_ += runs.back().size(block_size_);
    new_runs_end_ = end_;
    *capacity += runs.back().payload(block_size_);
  }
  return runs;
}

uint64_t BlockArea::AllocateFromFreeList(uint64_t need, BlockRuns* runs) {
  uint64_t capacity = 0;
  while (!free_runs_.empty() && capacity < need) {
    BlockRun& free = free_runs_.front();
    const uint64_t rest = need - capacity;
    if (free.payload(block_size_) < rest + block_size_) {
      runs->push_back(free);
      free_runs_.pop_front();
    } else {  // at least one block is left over
      const auto blocks =
          static_cast<uint32_t>((rest + kBlockHeadSize + block_size_ - 1) / block_size_);
      runs->push_back({free.offset, blocks});
      free.offset += runs->back().size(block_size_);
      free.block_count -= blocks;
    }
    capacity += runs->back().payload(block_size_);
  }
  return capacity;
}

// Free runs

uint64_t BlockArea::free_bytes() const {
  uint64_t bytes = 0;
  for (const BlockRun& run : free_runs_) bytes += run.payload(block_size_);
  return bytes;
}

void BlockArea::Release(const BlockRuns& runs) {
  released_runs_.insert(released_runs_.begin(), runs.begin(), runs.end());
}

/// The released runs go to the front of the free ones and keep their order. So their heads still
/// lead through the contents of the deleted files, in case a repair brings these files back.
uint64_t BlockArea::ReclaimReleased() {
  free_runs_.insert(free_runs_.begin(), released_runs_.begin(), released_runs_.end());
  released_runs_.clear();
  return free_runs_.empty() ? 0 : free_runs_.front().offset;
}

}  // namespace pelmo::vfs
