// Windows that are never shown: processes send messages to them.
//
// A window is found by its class and title from every process of the same user, and takes
// numbered messages with two parameters. It is the socket "orva/USER/window/CLASS/TITLE"
// (docs/processes.md). Its handler runs on the thread that made it, while that thread calls
// `DispatchWindowMessages` or waits in `WindowPeer::Send`.
#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <stop_token>
#include <string>
#include <string_view>

namespace pelmo::platform {

/// Carries bytes; its first parameter is free, its second the data's tag.
inline constexpr uint32_t kCopyDataMessage = 74;

struct WindowMessage {
  uint32_t number = 0;
  uint64_t first = 0;
  uint64_t second = 0;
  std::span<const std::byte> data;  // valid during the call only
};

class MessageWindow {
 public:
  using Handler = std::function<uint64_t(const WindowMessage&)>;

  /// Null (last error) when a window of that class and title exists.
  static std::unique_ptr<MessageWindow> Create(std::string_view window_class,
                                               std::string_view title, Handler handler);
  /// On the window's own thread. From then on nobody finds it, and its handler is not called.
  ~MessageWindow();
  MessageWindow(const MessageWindow&) = delete;
  MessageWindow& operator=(const MessageWindow&) = delete;

  /// Queues a message for the window's own thread, from any thread. Parameters may be pointers.
  void Post(uint32_t number, uint64_t first, uint64_t second);

 private:
  friend void DispatchWindowMessages();
  class Impl;
  explicit MessageWindow(std::shared_ptr<Impl> impl);
  std::shared_ptr<Impl> impl_;
};

/// Handles what has arrived for the calling thread's windows. Does not wait.
void DispatchWindowMessages();

/// The window of another thread or process, to send messages to.
class WindowPeer {
 public:
  static std::optional<WindowPeer> Find(std::string_view window_class, std::string_view title);

  WindowPeer(WindowPeer&& other) noexcept;
  WindowPeer& operator=(WindowPeer&& other) noexcept;
  ~WindowPeer();

  /// The process that the window belongs to.
  uint32_t process() const;

  /// Waits until the other side has handled the message, and gives its answer. Nothing (last error)
  /// when it went away, did not answer within `limit`, or when `stop` came first; then it must be
  /// found again, so that a late answer is not taken for the next one.
  std::optional<uint64_t> Send(const WindowMessage& message, std::chrono::milliseconds limit,
                               std::stop_token stop = {});
  /// Does not wait for an answer.
  bool Post(const WindowMessage& message);

 private:
  explicit WindowPeer(int descriptor) : descriptor_(descriptor) {}
  int descriptor_ = -1;
};

}  // namespace pelmo::platform
