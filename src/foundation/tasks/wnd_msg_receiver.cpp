#include "tasks/wnd_msg_receiver.h"

#include <fmt/format.h>

#include "base/catch_all.h"

namespace pelmo {

bool WndMsgReceiver::Create(std::string title) {
  if (title.empty()) {
    title = fmt::format("GOSK_CORE_WND_{:016X}", reinterpret_cast<uintptr_t>(this));
  }
  std::lock_guard lock(mutex_);
  if (window_) return false;
  window_ = platform::MessageWindow::Create(
      "static", title, [this](const platform::WindowMessage& message) -> uint64_t {
        CatchAll("[WndMsgReceiver]", [&] { OnWndMsg(message); });
        return 0;
      });
  return window_ != nullptr;
}

bool WndMsgReceiver::Destroy() {
  std::unique_ptr<platform::MessageWindow> window;
  std::lock_guard lock(mutex_);
  window.swap(window_);
  return true;
}

bool WndMsgReceiver::Post(uint32_t message, uint64_t first, uint64_t second) {
  std::lock_guard lock(mutex_);
  if (window_) window_->Post(message, first, second);
  return window_ != nullptr;
}

platform::MessageWindow* WndMsgReceiver::GetHwnd() const {
  std::lock_guard lock(mutex_);
  return window_.get();
}

}  // namespace pelmo
