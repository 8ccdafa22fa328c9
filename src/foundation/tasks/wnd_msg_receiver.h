// Base of components that take window messages, from this process and from others.
//
// The window is never seen. Its messages arrive on the thread that made it, when the event pump
// dispatches them.
#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <string>

#include "platform/window.h"

namespace pelmo {

class WndMsgReceiver {
 public:
  /// Makes the window. Without a title it gets one of its own, "GOSK_CORE_WND_" and the
  /// receiver's address. False when the title is taken, or when the receiver has a window.
  bool Create(std::string title = {});

  /// True when no window remains. Called while no other thread dispatches window messages.
  bool Destroy();

  /// Queues a message for this window, from any thread. The parameters may be pointers. False when
  /// there is no window: what they point to is still the caller's.
  bool Post(uint32_t message, uint64_t first, uint64_t second);

  /// Null without a window.
  platform::MessageWindow* GetHwnd() const;

 protected:
  WndMsgReceiver() = default;
  ~WndMsgReceiver() { Destroy(); }
  WndMsgReceiver(const WndMsgReceiver&) = delete;
  WndMsgReceiver& operator=(const WndMsgReceiver&) = delete;

  /// The sender of a message gets the answer 0.
  virtual void OnWndMsg(const platform::WindowMessage& message) = 0;

 private:
  mutable std::mutex mutex_;
  std::unique_ptr<platform::MessageWindow> window_;
};

}  // namespace pelmo
