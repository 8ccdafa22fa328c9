#include "link/game_pipe.h"

#include <fmt/format.h>

#include <vector>

#include "base/log.h"
#include "platform/error.h"
#include "sdk/modules/orva_protocol/orva_game_message.pb.h"

namespace pelmo {
namespace {

using platform::MessagePipe;
using platform::PipeDirection;

constexpr size_t kLargestFrame = 102'400;
constexpr size_t kFrameHead = 8;  // the body's size, then a zero
constexpr size_t kPipeBuffer = 1'024'000;

}  // namespace

OrvaNamedPipe::OrvaNamedPipe(uint32_t pipe_id, PipeRole role, Owner owner)
    : pipe_id_(pipe_id), role_(role), owner_(std::move(owner)) {}

OrvaNamedPipe::~OrvaNamedPipe() { Finalize(); }

bool OrvaNamedPipe::Initialize() {
  ORVA_LOG(kTrace, "[OrvaNamedPipe]Initialize{{(pipe_id_) = {}}}{{(is_host_) = {}}}", pipe_id_,
           role_ == PipeRole::kHost);
  if (pipe_id_ == 0) {
    ORVA_LOG(kError, "[OrvaNamedPipe]Initialize, pipe_id_ is invalid");
    return false;
  }
  if (!(role_ == PipeRole::kHost ? CreateAsHost() : ConnectAsGuest())) return false;
  return read_thread_.Start([this] { ThreadProcRead(); });
}

void OrvaNamedPipe::Finalize() {
  if (!stop_.request_stop()) return;
  available_ = false;
  read_thread_.Join();
  write_thread_.Join();
  ORVA_LOG(kInfo, "[OrvaNamedPipe]Finalize{{(pipe_id_) = {}}}", pipe_id_);
}

// Connecting

bool OrvaNamedPipe::CreateAsHost() {
  auto create = [this](const char* name, PipeDirection direction) {
    return MessagePipe::Create(name + std::to_string(pipe_id_), direction, kPipeBuffer);
  };
  sliced_ = create("orva_pipe_", PipeDirection::kDuplex);
  if (sliced_) duplex_ = create("orva_named_pipe_", PipeDirection::kDuplex);
  if (duplex_) from_host_ = create("orva_named_pipe_host_", PipeDirection::kOutbound);
  if (from_host_) from_guest_ = create("orva_named_pipe_guest_", PipeDirection::kInbound);
  if (from_guest_) return true;
  ORVA_LOG(kError, "[OrvaNamedPipe]Initialize, create named pipe failed[{}], pipe_id_ = [{}]",
           platform::LastError(), pipe_id_);
  sliced_.reset();
  duplex_.reset();
  from_host_.reset();
  return false;
}

bool OrvaNamedPipe::ConnectAsGuest() {
  auto connect = [this](const char* name, PipeDirection direction) {
    return MessagePipe::Connect(name + std::to_string(pipe_id_), direction, kPipeBuffer);
  };
  Mode mode = Mode::kSliced;
  sliced_ = connect("orva_pipe_", PipeDirection::kDuplex);
  if (!sliced_) {
    mode = Mode::kDuplex;
    duplex_ = connect("orva_named_pipe_", PipeDirection::kDuplex);
  }
  if (!sliced_ && !duplex_) {
    mode = Mode::kSplit;
    from_host_ = connect("orva_named_pipe_host_", PipeDirection::kInbound);
    if (from_host_) from_guest_ = connect("orva_named_pipe_guest_", PipeDirection::kOutbound);
    if (!from_guest_) {
      ORVA_LOG(kError, "[OrvaNamedPipe]Initialize, create file failed[{}], pipe_id_ = [{}]",
               platform::LastError(), pipe_id_);
      return false;
    }
  }
  SetConnected(mode);
  return true;
}

bool OrvaNamedPipe::WaitForGuest() {
  MessagePipe* const offered[] = {sliced_.get(), duplex_.get(), from_guest_.get()};
  constexpr Mode kModes[] = {Mode::kSliced, Mode::kDuplex, Mode::kSplit};
  size_t taken = 0;
  uint32_t error = MessagePipe::WaitForAnyClient(offered, stop_.get_token(), &taken);
  // Of two pipes for two directions, the guest opens the host's first.
  if (error == 0 && kModes[taken] == Mode::kSplit) {
    error = from_host_->WaitForClient(stop_.get_token());
  }
  if (error != 0) {
    ORVA_LOG(kError, "[OrvaNamedPipe]ThreadProcRead, connect failed.");
    return false;
  }
  SetConnected(kModes[taken]);
  return true;
}

void OrvaNamedPipe::SetConnected(Mode mode) {
  const bool host = role_ == PipeRole::kHost;
  framed_ = mode == Mode::kSliced;
  switch (mode) {
    case Mode::kSliced:
      read_pipe_ = write_pipe_ = sliced_.get();
      ORVA_LOG(kTrace, "[OrvaNamedPipe]ThreadProcRead, connected sliced{{(pipe_id_) = {}}}",
               pipe_id_);
      break;
    case Mode::kDuplex:
      read_pipe_ = write_pipe_ = duplex_.get();
      ORVA_LOG(kTrace, "[OrvaNamedPipe]ThreadProcRead, connected duplex{{(pipe_id_) = {}}}",
               pipe_id_);
      break;
    case Mode::kSplit:
      read_pipe_ = host ? from_guest_.get() : from_host_.get();
      write_pipe_ = host ? from_host_.get() : from_guest_.get();
      ORVA_LOG(kTrace, "[OrvaNamedPipe]ThreadProcRead, connected{{(pipe_id_) = {}}}", pipe_id_);
  }
  if (mode != Mode::kSliced) sliced_.reset();
  if (mode != Mode::kDuplex) duplex_.reset();
  if (mode != Mode::kSplit) {
    from_host_.reset();
    from_guest_.reset();
  }
  available_ = true;
}

/// Also wakes the other thread: without one of them the pipe is of no use.
void OrvaNamedPipe::SetDisconnected() {
  {
    std::lock_guard lock(mutex_);
    available_ = false;
  }
  changed_.notify_all();
}

// Reading

void OrvaNamedPipe::ThreadProcRead() {
  if (role_ == PipeRole::kHost && !WaitForGuest()) return;
  if (!write_thread_.Start([this] { ThreadProcWrite(); })) return SetDisconnected();
  owner_.on_connected();

  std::vector<std::byte> buffer(kLargestFrame);
  for (bool open = true; open;) {
    MessagePipe::ReadResult read = read_pipe_->Read(buffer, stop_.get_token());
    if (read.error == platform::kBrokenPipe) {
      ORVA_LOG(kNotice, "[OrvaNamedPipe]ThreadProcRead, pipe broken");
      break;
    }
    if (read.error != 0) {
      ORVA_LOG(kError, "[OrvaNamedPipe]ThreadProcRead, read failed{{(last_error) = {}}}",
               read.error);
      break;
    }
    ByteView bytes(buffer.data(), read.size);
    open = framed_ ? TakeFrames(bytes) : TakeBare(bytes);
  }
  SetDisconnected();
  ORVA_LOG(kTrace, "[OrvaNamedPipe]ThreadProcRead, exit current thread{{(pipe_id_) = {}}}",
           pipe_id_);
}

/// False when the pipe is to end. What cannot be read is dropped with the rest of its message.
bool OrvaNamedPipe::TakeFrames(ByteView bytes) {
  for (ByteReader in(bytes); in.left() > 0;) {
    uint32_t size = in.U32(), zero = in.U32();
    ByteView body = in.Bytes(size);
    if (!in.ok()) {
      ORVA_LOG(kError, "[OrvaNamedPipe]ThreadProcRead, head error:{}", bytes.size());
      return true;
    }
    if (zero != 0) {
      ORVA_LOG(kError, "[OrvaNamedPipe]ThreadProcRead, unrecognized header");
      continue;
    }
    auto package = std::make_unique<GameMessage>();
    if (!package->ParseFromArray(body.data(), static_cast<int>(body.size()))) {
      ORVA_LOG(kError, "[OrvaNamedPipe]ThreadProcRead, parse protocol failed");
      return true;
    }
    if (!Deliver(std::move(package), body.size())) return false;
  }
  return true;
}

bool OrvaNamedPipe::TakeBare(ByteView bytes) {
  auto package = std::make_unique<GameMessage>();
  if (!package->ParseFromArray(bytes.data(), static_cast<int>(bytes.size()))) {
    ORVA_LOG(kError, "[OrvaNamedPipe]ThreadProcRead, parse protocol failed");
    return true;
  }
  return Deliver(std::move(package), bytes.size());
}

bool OrvaNamedPipe::Deliver(std::unique_ptr<GameMessage> package, size_t size) {
  if (!gate_.Enter(size, stop_.get_token())) return false;
  owner_.on_package(std::move(package), size);
  return true;
}

// Writing

bool OrvaNamedPipe::SendPackage(const GameMessage& message) {
  const size_t size = message.ByteSizeLong();
  if (size == 0) {
    ORVA_LOG(kError, "[OrvaNamedPipe]SendPackage, empty size");
    return false;
  }
  if (!message.IsInitialized() || size + kFrameHead > kLargestFrame) {
    ORVA_LOG(kError, "[OrvaNamedPipe]SendPackage, input param is invalid");
    return false;
  }
  if (!available_) {
    ORVA_LOG(kTrace, "[OrvaNamedPipe]SendPackage, pipe is not available{{(pipe_id_) = {}}}",
             pipe_id_);
    return false;
  }
  std::string frame = ByteWriter().U32(static_cast<uint32_t>(size)).U32(0).Take();
  frame.reserve(kFrameHead + size);
  message.AppendToString(&frame);
  {
    std::lock_guard lock(mutex_);
    queue_.push_back(std::move(frame));
  }
  changed_.notify_one();
  return true;
}

void OrvaNamedPipe::ThreadProcWrite() {
  std::deque<std::string> batch;
  uint32_t error = 0;
  while (error == 0) {
    {
      std::unique_lock lock(mutex_);
      changed_.wait(lock, stop_.get_token(), [this] { return !queue_.empty() || !available_; });
      if (stop_.stop_requested() || (queue_.empty() && !available_)) break;
      batch.swap(queue_);
    }
    for (; error == 0 && !batch.empty(); batch.pop_front()) {
      ByteView bytes(batch.front());
      if (!framed_) bytes = ByteView(bytes.data() + kFrameHead, bytes.size() - kFrameHead);
      error = write_pipe_->Write(bytes, stop_.get_token());
    }
  }
  if (error == platform::kBrokenPipe) {
    ORVA_LOG(kNotice, "[OrvaNamedPipe]ThreadProcWrite, pipe broken");
  } else if (error != 0) {
    ORVA_LOG(kError, "[OrvaNamedPipe]ThreadProcWrite, write failed{{(last_error) = {}}}", error);
  }
  SetDisconnected();
  ORVA_LOG(kTrace, "[OrvaNamedPipe]ThreadProcWrite quit");
}

}  // namespace pelmo
