// Timers of the host's thread.
//
//   base_timer tick_;
//   tick_.Start(30, base_timer::kForever, [this] { OnTick(); });
//
// The event pump runs them: they are as punctual as the host's frames, and exact to 10 ms.
#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <list>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

namespace pelmo {

class base_timer;

/// A timing wheel: five levels of slots. A slot of the lowest one is a tick of 10 ms, a slot of
/// any other one a whole turn of the level below.
class base_timer_mgr {
 public:
  using Clock = std::function<uint64_t()>;  // milliseconds, never going back

  static base_timer_mgr& Instance();
  explicit base_timer_mgr(Clock clock);

  /// Runs what has become due. The event pump calls it, on the host's thread; callbacks may pump
  /// again.
  void Update();

 private:
  friend class base_timer;
  struct timer_node;
  using Slot = std::list<timer_node>;
  struct timer_node {
    uint64_t expiry;
    base_timer* timer;
    Slot* slot;  // where the node is now
  };
  struct Level {
    std::vector<Slot> slots;
    size_t current = 0;
  };
  using Callback = std::shared_ptr<const std::function<void()>>;

  Slot::iterator AddTimer(uint32_t delay, base_timer* timer);
  void CancelTimer(Slot::iterator node);
  void CheckThread() const;

  void Advance();
  void SkipTo(uint64_t now);
  void Cascade(size_t level);
  void Insert(Slot& from, uint64_t ticks);
  Callback TakeDue();

  const Clock clock_;
  std::atomic<uint32_t> tid_ = 0;  // the thread that updates
  std::mutex mutex_;               // guards the wheel and its timers; free while a callback runs
  std::array<Level, 5> levels_;
  uint64_t last_tick_;
  Slot due_;
};

class base_timer {
 public:
  static constexpr int32_t kForever = -1;

  explicit base_timer(base_timer_mgr& manager = base_timer_mgr::Instance()) : manager_(manager) {}
  ~base_timer() { Stop(); }
  base_timer(const base_timer&) = delete;
  base_timer& operator=(const base_timer&) = delete;

  /// Calls `callback` every `interval` milliseconds, `runs` times; a timer that runs already
  /// starts anew. False, and the timer stands still, for 0 runs or an empty callback.
  bool Start(uint32_t interval, int32_t runs, std::function<void()> callback);

  /// On the host's thread, nothing is called any more from here on. On another one, a call may
  /// just be under way.
  void Stop();

 private:
  friend class base_timer_mgr;
  void Schedule();
  base_timer_mgr::Callback OnTimeout();

  base_timer_mgr& manager_;
  uint32_t interval_ = 0;
  int32_t runs_left_ = 0;
  std::optional<base_timer_mgr::Slot::iterator> node_;
  base_timer_mgr::Callback callback_;
};

}  // namespace pelmo
