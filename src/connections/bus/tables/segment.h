// Segments: shared memory that outlives its processes, in files of the folder HSX_DATA_PATH. Some
// have a key, under which others find them.
//
// Callers that create or find segments must hold the `SegmentLock`.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>

#include "platform/file.h"
#include "platform/shared_file.h"

namespace pelmo::bus {

/// One process at a time, for two seconds at most; then it is not held.
class SegmentLock {
 public:
  SegmentLock();
  bool is_held() const { return file_.has_value(); }

 private:
  std::optional<platform::File> file_;
};

/// An attached segment.
class Segment {
 public:
  using Fill = std::function<void(uint32_t id, std::span<std::byte> bytes)>;

  static constexpr int32_t kPrivate = -1;

  /// The number of a new segment, which nobody sees before `fill` has returned.
  static std::optional<uint32_t> Make(int32_t key, uint32_t size, const Fill& fill);
  static std::optional<uint32_t> Find(int32_t key);
  static std::unique_ptr<Segment> Attach(uint32_t id);
  /// The last attached process deletes the files.
  ~Segment();
  Segment(const Segment&) = delete;
  Segment& operator=(const Segment&) = delete;

  std::span<std::byte> bytes() const;
  /// Gives up what keeps a segment that nobody is attached to.
  void Remove();

 private:
  Segment(uint32_t id, std::unique_ptr<platform::SharedFile> file);

  const uint32_t id_;
  std::unique_ptr<platform::SharedFile> file_;
};

}  // namespace pelmo::bus
