// Decides when other machines may fetch parts of finished downloads from this one.
#pragma once

#include <cstdint>

namespace pelmo {

/// All times are those of `TickCount`.
class PeerUploadPolicy {
 public:
  /// Without `svr_cfg_open` the upload is never on. With it, the upload is on also while games run.
  explicit PeerUploadPolicy(bool svr_cfg_open) : svr_cfg_open_(svr_cfg_open) {}

  void IncForceOpenFlag() { ++force_open_flag_; }
  uint32_t DecForceOpenFlag() { return force_open_flag_ > 0 ? --force_open_flag_ : 0; }

  void Update(uint64_t now);
  bool ShouldEnable() const;
  /// Whether the upload doesn't need the download library any more.
  bool CanRelease() const { return !svr_cfg_open_ || IsTimeUsedUp(); }

  bool is_on() const { return is_on_; }
  void Enable(bool on);
  /// For how many milliseconds the upload has been on.
  uint64_t OpenTime() const { return total_open_time_ + (is_on_ ? now_ - on_since_ : 0); }

 private:
  bool IsTimeUsedUp() const;

  const bool svr_cfg_open_;
  uint32_t force_open_flag_ = 0;
  uint64_t now_ = 0;
  uint64_t key_idle_start_ = 0;
  bool key_idle_ = false;
  bool is_on_ = false;
  uint64_t on_since_ = 0;
  uint64_t total_open_time_ = 0;
};

}  // namespace pelmo
