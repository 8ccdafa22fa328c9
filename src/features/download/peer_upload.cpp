#include "download/peer_upload.h"

#include "base/log.h"

namespace pelmo {
namespace {

constexpr uint64_t kMinute = 60'000;
constexpr uint64_t kOpenMinutes = 180;  // the upload ends after being on for this long in all
constexpr uint64_t kKeyIdleMinutes = 10;

}  // namespace

void PeerUploadPolicy::Update(uint64_t now) {
  now_ = now;
  if (key_idle_start_ == 0) key_idle_start_ = now;
  key_idle_ = key_idle_ || now > key_idle_start_ + kKeyIdleMinutes * kMinute;
}

bool PeerUploadPolicy::IsTimeUsedUp() const { return OpenTime() >= kOpenMinutes * kMinute; }

bool PeerUploadPolicy::ShouldEnable() const {
  return svr_cfg_open_ && !IsTimeUsedUp() && (force_open_flag_ > 0 || key_idle_);
}

void PeerUploadPolicy::Enable(bool on) {
  ORVA_LOG(kTrace,
           "[Download_mgr]EnabledP2PUpload, enable: {:d}, force_close_flag: {:d}, force_open_flag: "
           "{}, key_idle: {:d}, network_idle: 1, key_idle_check_enable: 1, svr_cfg_open: {:d}, "
           "svr_cfg_open_time(min): {}, enable_p2p_when_game_running: {:d}, is_netbar_env: 0, "
           "cur_total_open_time(min) {}",
           on, !svr_cfg_open_, force_open_flag_, key_idle_, svr_cfg_open_, kOpenMinutes,
           svr_cfg_open_, OpenTime() / kMinute);
  if (on == is_on_) return;
  total_open_time_ = OpenTime();
  on_since_ = now_;
  is_on_ = on;
}

}  // namespace pelmo
