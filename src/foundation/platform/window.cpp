#include "platform/window.h"

#include <cerrno>
#include <cstring>
#include <mutex>
#include <vector>

#include "platform/arrivals.h"
#include "platform/clock.h"
#include "platform/error.h"
#include "platform/socket.h"

namespace pelmo::platform {
namespace {

// These limits keep a process that connects or sends without end from taking all of the host's
// time.
constexpr int kMostCallersInOnePass = 20;
constexpr int kMostMessagesInOnePass = 100;  // of one caller

enum Kind : uint32_t { kSent = 0, kPosted = 1 };

struct PacketHead {
  uint32_t number;
  uint32_t kind;
  uint64_t first;
  uint64_t second;
};

std::string SocketName(std::string_view window_class, std::string_view title) {
  return "window/" + std::string(window_class) + "/" + std::string(title);
}

bool SendPacket(int socket, Kind kind, const WindowMessage& message) {
  PacketHead head{message.number, kind, message.first, message.second};
  std::vector<std::byte> packet(sizeof head + message.data.size());
  std::memcpy(packet.data(), &head, sizeof head);
  std::copy(message.data.begin(), message.data.end(), packet.begin() + sizeof head);
  if (send(socket, packet.data(), packet.size(), MSG_NOSIGNAL) >= 0) return true;
  SetLastError(ErrorFromErrno(errno));
  return false;
}

}  // namespace

class MessageWindow::Impl {
 public:
  Impl(Descriptor listener, Handler handler)
      : listener_(std::move(listener)), handler_(std::move(handler)) {
    Arrivals::Instance().Watch(listener_.get());
  }

  void Post(const WindowMessage& message) {
    {
      std::lock_guard lock(mutex_);
      posted_.push_back(message);
    }
    Arrivals::Instance().Add();
  }

  /// Handles what has arrived, and answers whether nothing is left. A handler may call it again,
  /// and may destroy the window meanwhile.
  bool Dispatch() {
    std::vector<WindowMessage> posted;
    {
      std::lock_guard lock(mutex_);
      posted.swap(posted_);
    }
    for (const WindowMessage& message : posted) Handle(message);

    bool all_done = LetCallersIn();
    for (const auto& caller : std::vector(callers_)) all_done &= ReceiveFrom(*caller);
    std::erase_if(callers_, [](const auto& caller) { return !*caller; });
    return all_done;
  }

  void Close() {
    closed_ = true;
    listener_.Close();
    for (const auto& caller : callers_) caller->Close();
  }

  bool closed() const { return closed_; }

  using List = std::vector<std::shared_ptr<Impl>>;
  /// Null once the thread's own variables are destroyed: an exit handler of the host may still call
  /// the library then.
  static List* OfThisThread() {
    thread_local constinit bool are_gone = false;
    struct Windows {
      ~Windows() { are_gone = true; }
      List list;
    };
    thread_local Windows windows;
    return are_gone ? nullptr : &windows.list;
  }

 private:
  uint64_t Handle(const WindowMessage& message) { return closed_ ? 0 : handler_(message); }

  bool LetCallersIn() {
    for (int i = 0; i < kMostCallersInOnePass && !closed_; ++i) {
      std::optional<Descriptor> caller = Accept(listener_);
      if (!caller) return errno == EAGAIN;
      if (!*caller) continue;
      Arrivals::Instance().Watch(caller->get());
      callers_.push_back(std::make_shared<Descriptor>(std::move(*caller)));
    }
    return closed_;
  }

  bool ReceiveFrom(Descriptor& caller) {
    for (int i = 0; i < kMostMessagesInOnePass; ++i) {
      if (closed_ || !caller || !ReceiveOneFrom(caller)) return true;
    }
    return false;
  }

  /// Receives one message. False when none has arrived, or when the caller has gone.
  bool ReceiveOneFrom(Descriptor& caller) {
    const ssize_t length = Receive(caller.get(), {}, MSG_PEEK);
    if (length < 0 && (errno == EAGAIN || errno == EWOULDBLOCK)) return false;
    PacketHead head;
    if (length < static_cast<ssize_t>(sizeof head)) {
      caller.Close();
      return false;
    }
    std::vector<std::byte> packet(static_cast<size_t>(length));
    Receive(caller.get(), packet);
    std::memcpy(&head, packet.data(), sizeof head);
    uint64_t result =
        Handle({head.number, head.first, head.second, std::span(packet).subspan(sizeof head)});
    if (head.kind == kSent && caller) send(caller.get(), &result, sizeof result, MSG_NOSIGNAL);
    return true;
  }

  Descriptor listener_;
  const Handler handler_;
  std::vector<std::shared_ptr<Descriptor>> callers_;
  bool closed_ = false;
  std::mutex mutex_;
  std::vector<WindowMessage> posted_;
};

std::unique_ptr<MessageWindow> MessageWindow::Create(std::string_view window_class,
                                                     std::string_view title, Handler handler) {
  Impl::List* const windows = Impl::OfThisThread();
  if (windows == nullptr) return nullptr;
  Descriptor listener = Listen(SocketName(window_class, title), SOMAXCONN);
  if (!listener) return nullptr;
  auto impl = std::make_shared<Impl>(std::move(listener), std::move(handler));
  windows->push_back(impl);
  return std::unique_ptr<MessageWindow>(new MessageWindow(std::move(impl)));
}

MessageWindow::MessageWindow(std::shared_ptr<Impl> impl) : impl_(std::move(impl)) {}
MessageWindow::~MessageWindow() { impl_->Close(); }

void MessageWindow::Post(uint32_t number, uint64_t first, uint64_t second) {
  impl_->Post({number, first, second, {}});
}

void DispatchWindowMessages() {
  MessageWindow::Impl::List* const windows = MessageWindow::Impl::OfThisThread();
  if (windows == nullptr) return;
  thread_local uint64_t handled = 0;
  const uint64_t count = windows->empty() ? handled : Arrivals::Instance().Count();
  if (count == handled) return;
  bool all_done = true;
  for (const auto& window : std::vector(*windows))
    all_done &= window->closed() || window->Dispatch();
  std::erase_if(*windows, [](const auto& window) { return window->closed(); });
  if (all_done) handled = count;
}

std::optional<WindowPeer> WindowPeer::Find(std::string_view window_class, std::string_view title) {
  Descriptor socket = Connect(SocketName(window_class, title));
  if (!socket) return std::nullopt;
  return WindowPeer(socket.Release());
}

WindowPeer::WindowPeer(WindowPeer&& other) noexcept
    : descriptor_(std::exchange(other.descriptor_, -1)) {}

WindowPeer& WindowPeer::operator=(WindowPeer&& other) noexcept {
  std::swap(descriptor_, other.descriptor_);
  return *this;
}

WindowPeer::~WindowPeer() { Descriptor{descriptor_}; }

uint32_t WindowPeer::process() const {
  ucred peer{};
  socklen_t size = sizeof peer;
  getsockopt(descriptor_, SOL_SOCKET, SO_PEERCRED, &peer, &size);
  return static_cast<uint32_t>(peer.pid);
}

std::optional<uint64_t> WindowPeer::Send(const WindowMessage& message,
                                         std::chrono::milliseconds limit, std::stop_token stop) {
  if (!SendPacket(descriptor_, kSent, message)) return std::nullopt;
  // The other side may send a message to this thread before it answers: so the wait is cut into
  // short pieces, between which this thread's windows handle their messages.
  constexpr int kSlice = 10;
  const uint64_t end = TickCount() + static_cast<uint64_t>(limit.count());
  pollfd answer{descriptor_, POLLIN, 0};
  while (poll(&answer, 1, kSlice) <= 0) {
    if (stop.stop_requested() || TickCount() >= end) {
      Descriptor{std::exchange(descriptor_, -1)};
      SetLastError(stop.stop_requested() ? kOperationAborted : kTimeout);
      return std::nullopt;
    }
    DispatchWindowMessages();
  }
  uint64_t result = 0;
  if (Receive(descriptor_, std::as_writable_bytes(std::span(&result, 1))) == sizeof result) {
    return result;
  }
  SetLastError(kBrokenPipe);
  return std::nullopt;
}

bool WindowPeer::Post(const WindowMessage& message) {
  return SendPacket(descriptor_, kPosted, message);
}

}  // namespace pelmo::platform
