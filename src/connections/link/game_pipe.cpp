#include "link/game_pipe.h"

#include <cstring>
#include <string_view>
#include <utility>

#include "base/catch_all.h"
#include "base/log.h"
#include "platform/error.h"
#include "sdk/modules/orva_protocol/orva_game_message.pb.h"
#include "tasks/task.h"

namespace pelmo {
namespace {

using platform::MessagePipe;
using platform::PipeDirection;

constexpr size_t kFrameHead = 8;  // the body's size, then a zero

constexpr size_t kPipeBuffer = 1'024'000;  // in the system's hands; the rest waits here

/// How an answer to a relayed call begins: with its command, 166, in the first field.
constexpr std::string_view kAnswerStart = "\x08\xA6\x01";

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
  if (finalized_.exchange(true)) return;
  available_ = false;
  stop_.request_stop();
  read_thread_.Join();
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

// Reading

void OrvaNamedPipe::ThreadProcRead() {
  if (role_ == PipeRole::kHost && !WaitForGuest()) return;
  if (write_thread_.Start([this] { ThreadProcWrite(); })) {
    Async_task_mgr::Instance().PostMainThreadTask(
        [self = shared_from_this()] { self->owner_.on_connected(); });
    // A partner that has closed its end may still read what waits for it. Any other is cut off.
    if (ReadMessages() != platform::kBrokenPipe) stop_.request_stop();
  }
  {
    std::lock_guard lock(send_lock_);
    available_ = false;
  }
  to_send_.Close();
  write_thread_.Join();
  read_pipe_->Disconnect();
  write_pipe_->Disconnect();
  Async_task_mgr::Instance().PostMainThreadTask(
      [self = shared_from_this()] { self->owner_.on_ended(); });
  ORVA_LOG(kTrace, "[OrvaNamedPipe]ThreadProcRead, exit current thread{{(pipe_id_) = {}}}",
           pipe_id_);
}

/// Until the pipe ends; answers why.
uint32_t OrvaNamedPipe::ReadMessages() {
  for (;;) {
    const std::span<std::byte> buffer = received_.buffer();
    const MessagePipe::ReadResult read = read_pipe_->Read(buffer, stop_.get_token());
    if (read.error == platform::kBrokenPipe) {
      ORVA_LOG(kNotice, "[OrvaNamedPipe]ThreadProcRead, pipe broken");
      return read.error;
    }
    if (read.error != 0) {
      ORVA_LOG(kError, "[OrvaNamedPipe]ThreadProcRead, read failed{{(last_error) = {}}}",
               read.error);
      return read.error;
    }
    const ByteView message(buffer.data(), read.size);
    if (IsAnswer(message)) {
      Deliver(message);
    } else if (gate_.Enter(read.size, stop_.get_token()) && received_.Add(read.size)) {
      Async_task_mgr::Instance().PostMainThreadTask(
          [self = shared_from_this()] { self->DeliverReceived(); });
    }
  }
}

/// And nothing else.
bool OrvaNamedPipe::IsAnswer(ByteView message) const {
  ByteReader in(message);
  if (framed_ && in.U64() != message.size() - kFrameHead) return false;
  return in.Text(kAnswerStart.size()) == kAnswerStart;
}

void OrvaNamedPipe::DeliverReceived() {
  received_.Take();
  for (ByteView message; !(message = received_.Next()).empty();) {
    gate_.Leave(message.size());
    Deliver(message);
  }
}

void OrvaNamedPipe::Deliver(ByteView message) {
  // All are parsed first: a listener that pumps ends the message's life.
  for (const auto& package : Parse(message)) {
    CatchAll("[OrvaNamedPipe]", [&] { owner_.on_package(*package); });
  }
}

/// What cannot be read is dropped with the rest of its message.
OrvaNamedPipe::Packages OrvaNamedPipe::Parse(ByteView message) {
  Packages packages;
  if (!framed_) {
    ORVA_LOG(kTrace, "[OrvaNamedPipe]ThreadProcRead{{(pipe_id_) = {}}}{{(pkg_size) = {}}}",
             pipe_id_, message.size());
    ParsePackage(message, &packages);
    return packages;
  }
  for (ByteReader in(message); in.left() > 0;) {
    ORVA_LOG(kTrace, "[OrvaNamedPipe]ThreadProcRead, sequence read {}:{}", pipe_id_,
             ++frames_read_);
    const uint32_t size = in.U32(), zero = in.U32();
    const ByteView body = in.Bytes(size);
    if (!in.ok()) {
      ORVA_LOG(kError, "[OrvaNamedPipe]ThreadProcRead, head error:{}", message.size());
    } else if (zero != 0) {
      ORVA_LOG(kError, "[OrvaNamedPipe]ThreadProcRead, unrecognized header");
    } else if (!ParsePackage(body, &packages)) {
      break;
    }
  }
  return packages;
}

bool OrvaNamedPipe::ParsePackage(ByteView body, Packages* packages) {
  auto package = std::make_unique<GameMessage>();
  if (!package->ParseFromArray(body.data(), static_cast<int>(body.size()))) {
    ORVA_LOG(kError, "[OrvaNamedPipe]ThreadProcRead, parse protocol failed");
    return false;
  }
  packages->push_back(std::move(package));
  return true;
}

// Writing

bool OrvaNamedPipe::SendPackage(const GameMessage& message) {
  const size_t size = message.ByteSizeLong();
  if (size == 0) {
    ORVA_LOG(kError, "[OrvaNamedPipe]SendPackage, empty size");
    return false;
  }
  if (!message.IsInitialized() || kFrameHead + size > MessageQueue::kLargestMessage) {
    ORVA_LOG(kError, "[OrvaNamedPipe]SendPackage, input param is invalid");
    return false;
  }
  std::lock_guard lock(send_lock_);
  if (!available_) {
    ORVA_LOG(kTrace, "[OrvaNamedPipe]SendPackage, pipe is not available{{(pipe_id_) = {}}}",
             pipe_id_);
    return false;
  }
  const std::string head = framed_ ? ByteWriter().U64(size).Take() : std::string();
  std::byte* frame = to_send_.buffer().data();
  std::memcpy(frame, head.data(), head.size());
  message.SerializeWithCachedSizesToArray(reinterpret_cast<uint8_t*>(frame + head.size()));
  return Send(head.size() + size);
}

/// What lies in the queue's buffer. While the partner keeps up there is no need for another thread.
bool OrvaNamedPipe::Send(size_t size) {
  ORVA_LOG(kTrace, "[OrvaNamedPipe]SendData{{(pipe_id_) = {}}}{{(data_size) = {}}}", pipe_id_,
           size);
  if (framed_) {
    ORVA_LOG(kTrace, "[OrvaNamedPipe]ThreadProcWrite, sequence send {}:{}", pipe_id_,
             ++frames_sent_);
  } else {
    ORVA_LOG(kTrace, "[OrvaNamedPipe]ThreadProcWrite{{(pipe_id_) = {}}}{{(data_size) = {}}}",
             pipe_id_, size);
  }
  const uint32_t error = to_send_.IsIdle() ? write_pipe_->TryWrite(to_send_.buffer().first(size))
                                           : platform::kPipeBusy;
  if (error == platform::kPipeBusy) {
    to_send_.Add(size);
    return true;
  }
  if (error != 0) ORVA_LOG(kError, "[OrvaNamedPipe]SendPackage, send pipe data failed");
  return error == 0;
}

void OrvaNamedPipe::ThreadProcWrite() {
  while (to_send_.WaitAndTake(stop_.get_token())) {
    const uint32_t error = WriteWaiting();
    if (error == platform::kBrokenPipe) {
      ORVA_LOG(kNotice, "[OrvaNamedPipe]ThreadProcWrite, pipe broken");
    } else if (error != 0) {
      ORVA_LOG(kError, "[OrvaNamedPipe]ThreadProcWrite, write failed{{(last_error) = {}}}", error);
    }
  }
  ORVA_LOG(kTrace, "[OrvaNamedPipe]ThreadProcWrite quit");
}

/// What follows a failure is dropped.
uint32_t OrvaNamedPipe::WriteWaiting() {
  uint32_t error = 0;
  for (ByteView message; !(message = to_send_.Next()).empty();) {
    if (error == 0) error = write_pipe_->Write(message, stop_.get_token());
  }
  return error;
}

}  // namespace pelmo
