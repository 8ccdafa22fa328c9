/*
 * Runs one end of a message pipe with a reading thread of its own. `Start` moves the state from
 * idle to connecting, makes the pipe if this end is the server, and starts the thread, which waits
 * for a peer, opens the writer, reads packages until the connection fails and closes the writer
 * again. A client's thread ends after one connection, while a server's goes round for the next
 * peer until it is stopped or none comes in time. Senders only hand packages to the writer, and
 * signals go through the host's queue. The stop source is never renewed.
 */
#include "link/base_named_pipe.h"

#include <array>
#include <vector>

#include "base/log.h"
#include "link/pause.h"
#include "platform/error.h"

namespace pelmo {
namespace {

constexpr size_t kPipeBuffer = 1'310'720;
constexpr std::chrono::milliseconds kPause{100};
constexpr uint32_t kNoSuchPackage = 1364;

// Both ends must arrive at the same full name: `test` becomes `\\.\pipe\orva_base_pipetest`.
std::string PipeName(const std::string& name) { return "\\\\.\\pipe\\orva_base_pipe" + name; }

/// Tries for a moment when the name is taken: a program that the host is just starting inherits a
/// copy of an earlier pipe, and so holds its name until the system has closed that copy.
std::unique_ptr<platform::MessagePipe> CreatePipe(const std::string& name, std::stop_token stop) {
  constexpr int kTries = 50;
  constexpr std::chrono::milliseconds kBeforeNextTry{2};
  for (int tries = 1;; ++tries) {
    auto pipe = platform::MessagePipe::Create(PipeName(name), platform::PipeDirection::kDuplex,
                                              kPipeBuffer);
    const bool is_taken = !pipe && platform::LastError() == platform::kAlreadyExists;
    // If the name stays taken, 50 tries with 49 pauses of 2 ms between them last at least 98 ms.
    // Another error or a stop ends the tries at once, and the null pipe is returned.
    if (!is_taken || tries == kTries || !Pause(kBeforeNextTry, stop)) return pipe;
  }
}

}  // namespace

std::shared_ptr<BaseNamedPipe> BaseNamedPipe::Create(std::string name, bool is_server,
                                                     PackageTransform transform,
                                                     bool length_prefixed) {
  // An empty name is only logged here: the object is made all the same, and `Start` refuses it.
  if (name.empty()) ORVA_LOG(kError, "pipe_name is invalid");
  // The constructor is private, so `make_shared` can't be used.
  return std::shared_ptr<BaseNamedPipe>(
      new BaseNamedPipe(std::move(name), is_server, transform, length_prefixed));
}

BaseNamedPipe::BaseNamedPipe(std::string name, bool is_server, PackageTransform transform,
                             bool length_prefixed)
    : name_(std::move(name)),
      is_server_(is_server),
      transform_(transform),
      length_prefixed_(length_prefixed) {}

bool BaseNamedPipe::Start(std::chrono::milliseconds timeout, bool wait) {
  PipeState idle = kPipeIdle;
  // Only one caller can move the state away from idle, so a second `Start` fails, even after the
  // pipe has closed. Only a start that fails below puts the state back to idle.
  if (name_.empty() || !state_.compare_exchange_strong(idle, kPipeConnecting)) return false;
  ORVA_LOG(kTrace, "{} Pipe:{}", is_server_ ? "Create" : "Connect", name_);
  // Must be set before the thread starts, since the thread reads it without a lock.
  timeout_ = timeout;
  if (is_server_) {
    // Made here and not on the thread, so that the caller learns of a failure from `Start`, and a
    // client can find the pipe once `Start` has returned.
    pipe_ = CreatePipe(name_, stop_.get_token());
    if (!pipe_) ORVA_LOG(kError, "Create pipe {} failed", name_);
  }
  if ((is_server_ && !pipe_) || !read_thread_.Start([this] { ReadThread(); })) {
    state_ = kPipeIdle;
    return false;
  }
  if (!wait) return true;
  std::unique_lock lock(mutex_);
  changed_.wait(lock, stop_.get_token(), [this] { return state_ != kPipeConnecting; });
  return state_ == kPipeConnected;
}

void BaseNamedPipe::Stop() {
  // The stop must come first: the thread may be waiting without a time limit for a peer or a
  // package, and `Join` would wait with it.
  stop_.request_stop();
  read_thread_.Join();
}

bool BaseNamedPipe::SendData(std::string package, bool to_front) {
  if (package.empty()) return false;
  if (package.size() > kLargestPackage) {
    return ORVA_FAIL(false, "SendData error, data size too large{{(buffer.size()) = {}}}",
                     package.size());
  }
  ORVA_LOG(kTrace, "SendData {} size={}", name_, package.size());
  if (transform_) package = transform_(ByteView(package), true);
  // The prefix counts the bytes after the transform, which are those that travel. A braced list is
  // evaluated from left to right, so the size is taken before the package is moved away.
  std::string messages[] = {ByteWriter().U32(static_cast<uint32_t>(package.size())).Take(),
                            std::move(package)};
  // Without a prefix the span starts at the second message, so the length is left out. With it,
  // the writer gets both messages as a pair in one call.
  writer_.Write(std::span(messages).subspan(length_prefixed_ ? 0 : 1), to_front);
  return true;
}

// The thread

void BaseNamedPipe::ReadThread() {
  ORVA_LOG(kNotice, "{} enter read thread", name_);
  while (WaitConnect()) {
    if (is_server_) Pause(kPause, stop_.get_token());  // the peer may still be setting up its end
    // The writer has the pipe only between a connect and the `Disconnect` below; outside that time
    // it keeps what is sent.
    writer_.Open(*pipe_);
    const uint32_t error = ReadPackages();
    writer_.Close();
    pipe_->Disconnect();
    // Set before the signal is queued, so that a handler doesn't find the old connection still
    // marked as up.
    state_ = kPipeClosed;
    // An abort comes from a stop or from a queue that refused a signal, and isn't reported as a
    // break.
    if (error != platform::kOperationAborted) Notify(&BaseNamedPipe::broken_, error);
    if (!is_server_ || stop_.stop_requested()) break;
  }
  pipe_.reset();  // so that the pipe's name is free again
  ORVA_LOG(kNotice, "{} exit read thread", name_);
}

bool BaseNamedPipe::WaitConnect() {
  state_ = kPipeConnecting;
  if (!is_server_) return ConnectAsClient();
  uint32_t error = pipe_->WaitForClient(stop_.get_token(), timeout_);
  if (error == 0) {
    ORVA_LOG(kTrace, "{} connected", name_);
  } else if (error == platform::kTimeout) {
    ORVA_LOG(kError, "{} connected timeout", name_);
  } else if (error == platform::kOperationAborted) {
    // Handlers see a stop as a timeout, but the log gets no error for it.
    error = platform::kTimeout;
  } else {
    ORVA_LOG(kError, "{} connected failed{{(last_error) = {}}}", name_, error);
  }
  NotifyConnected(error);
  return error == 0;
}

// Tries every 100 ms, since the client may be started before the server. The time is checked only
// after a failed try and its pause, so even a limit of 1 ms allows one try and ends after about
// 100 ms.
bool BaseNamedPipe::ConnectAsClient() {
  const auto start = std::chrono::steady_clock::now();
  for (;;) {
    pipe_ = platform::MessagePipe::Connect(PipeName(name_), platform::PipeDirection::kDuplex,
                                           kPipeBuffer);
    if (pipe_) {
      ORVA_LOG(kTrace, "{} connected", name_);
      NotifyConnected(0);
      return true;
    }
    // No signal is given here and the state stays at connecting; a `Start` that waits is released
    // by the stop token instead.
    if (!Pause(kPause, stop_.get_token())) return ORVA_FAIL(false, "{} connect canceled", name_);
    if (timeout_ != kForever && std::chrono::steady_clock::now() - start >= timeout_) {
      ORVA_LOG(kError, "{} connect timeout", name_);
      NotifyConnected(platform::kTimeout);
      return false;
    }
  }
}

// Reads one message. One that is longer than `buffer` fails with `kMoreData`, so the caller sets
// the limit by the length of the span.
uint32_t BaseNamedPipe::ReadMessage(std::span<std::byte> buffer, size_t* size) {
  platform::MessagePipe::ReadResult result = pipe_->Read(buffer, stop_.get_token());
  *size = result.size;
  switch (result.error) {
    case 0:
      break;
    case platform::kOperationAborted:
      ORVA_LOG(kNotice, "stoped");
      break;
    case platform::kBrokenPipe:
      ORVA_LOG(kNotice, "pipe broken");
      break;
    case platform::kMoreData:
      ORVA_LOG(kError, "package too big");
      break;
    default:
      ORVA_LOG(kError, "read failed{{(last_error) = {}}}", result.error);
  }
  return result.error;
}

uint32_t BaseNamedPipe::ReadPackages() {
  std::vector<std::byte> buffer(kLargestPackage);
  uint32_t number = 0;
  for (;;) {
    size_t size = 0;
    uint32_t expected = kLargestPackage;
    if (length_prefixed_) {
      std::array<std::byte, 4> length{};
      if (uint32_t error = ReadMessage(length, &size)) return error;
      expected = ByteReader(length).U32();
      // Must be checked before `expected` cuts the buffer below, because `first` has no defined
      // result beyond the buffer's end. Four bytes of 1 announce 16'843'009 bytes and are refused
      // here; a length message of five bytes has already failed in `ReadMessage`.
      if (size != length.size() || expected > kLargestPackage) {
        ORVA_LOG(kError, "ERROR_NO_SUCH_PACKAGE");
        return kNoSuchPackage;
      }
    }
    if (expected == 0) {  // nothing follows: there are no empty messages
      ORVA_LOG(kError, "read error{{(pkg_size) = 0}}");
      continue;
    }
    // `expected` is an upper bound: a shorter message is passed on with the size that it really
    // has, a longer one ends the connection.
    if (uint32_t error = ReadMessage(std::span(buffer).first(expected), &size)) return error;
    ORVA_LOG(kInfo, "recv size={}", size);
    ORVA_LOG(kTrace, "sequence read{{(read_seq_) = {}}}{{(pkg_size) = {}}}", number, size);
    ++number;
    ByteView bytes(buffer.data(), size);
    std::string package = transform_ ? transform_(bytes, false) : std::string(bytes.text());
    if (!Notify(&BaseNamedPipe::data_, std::move(package), size)) {
      return platform::kOperationAborted;
    }
  }
}

void BaseNamedPipe::NotifyConnected(uint32_t result) {
  {
    // The lock is needed although the state is atomic: without it the change could fall between
    // the check and the sleep of a waiting `Start`, which would then miss the wakeup.
    std::lock_guard lock(mutex_);
    state_ = result == 0 ? kPipeConnected : kPipeConnectFailed;
  }
  changed_.notify_all();
  Notify(&BaseNamedPipe::connected_, result);
}

template <typename Value>
bool BaseNamedPipe::Notify(Signal<BaseNamedPipe&, const Value&> BaseNamedPipe::*signal, Value value,
                           size_t size) {
  // The queued call holds the pipe weakly, so a waiting signal doesn't keep it alive. The pointer
  // locked inside keeps it alive while the handlers run.
  auto emit = [weak = weak_from_this(), signal, value = std::move(value)] {
    if (auto pipe = weak.lock()) (pipe.get()->*signal).Emit(*pipe, value);
  };
  return events_->Add(std::move(emit), size, stop_.get_token());
}

}  // namespace pelmo
