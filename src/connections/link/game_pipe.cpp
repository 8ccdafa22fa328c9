/*
 * Links a host and a guest over named pipes and carries protobuf messages both ways, for one
 * partner after the other. A thread of its own connects, reads until the connection ends, takes it
 * down and begins again. What it reads goes two ways: answers to relayed calls reach the listener
 * at once on that thread, while other packages and the notices of connecting and disconnecting
 * pass through `events_`, which keeps their order. Senders come on their own threads and meet the
 * reading thread at `send_lock_` and `available_`, which decide whether the writer may be used.
 */
#include "link/game_pipe.h"

#include <string_view>
#include <vector>

#include "base/log.h"
#include "link/pause.h"
#include "platform/error.h"
#include "sdk/modules/orva_protocol/orva_game_message.pb.h"

namespace pelmo {
namespace {

using platform::MessagePipe;
using platform::PipeDirection;

constexpr size_t kFrameHead = 8;  // the body's size, then a zero
// 8 + 102,392 = 102,400 bytes, so `kPipeBuffer` has the size of ten of the largest frames.
constexpr size_t kLargestFrame = kFrameHead + OrvaNamedPipe::kLargestPackage;
constexpr size_t kPipeBuffer = 1'024'000;  // in the system; further packages wait here

constexpr std::chrono::milliseconds kGuestMayTake{3000};  // between its two pipes
constexpr std::chrono::milliseconds kBeforeNextTry{100};

/// The first bytes of an answer to a relayed call: its first field holds the command, 166.
constexpr std::string_view kAnswerStart = "\x08\xA6\x01";

bool Parse(ByteView body, GameMessage* package) {
  if (package->ParseFromArray(body.data(), static_cast<int>(body.size()))) return true;
  return ORVA_FAIL(false, "[OrvaNamedPipe]ThreadProcRead, parse protocol failed");
}

}  // namespace

OrvaNamedPipe::OrvaNamedPipe(uint32_t pipe_id, PipeRole role, IOrvaPipeListener& listener)
    : pipe_id_(pipe_id), role_(role), listener_(listener) {}

bool OrvaNamedPipe::Initialize() {
  ORVA_LOG(kTrace, "[OrvaNamedPipe]Initialize{{(pipe_id_) = {}}}{{(is_host_) = {}}}", pipe_id_,
           role_ == PipeRole::kHost);
  if (pipe_id_ == 0) return ORVA_FAIL(false, "[OrvaNamedPipe]Initialize, pipe_id_ is invalid");
  // The host's pipes are made before the thread starts, so a failure reaches the caller. A guest
  // connects on the thread, where a failed try is repeated.
  if (role_ == PipeRole::kHost && !CreateAsHost()) return false;
  return read_thread_.Start([this] { ThreadProcRead(); });
}

// The first call alone does the work, so the destructor may follow an explicit call. The queue is
// closed before the join, so events still waiting are dropped. `OnNoMoreAnswers` can still come
// straight from the thread until the join is done, so the listener must live that long.
void OrvaNamedPipe::Finalize() {
  if (!stop_.request_stop()) return;
  events_->Close();
  read_thread_.Join();
  ORVA_LOG(kInfo, "[OrvaNamedPipe]Finalize{{(pipe_id_) = {}}}", pipe_id_);
}

// Connecting

bool OrvaNamedPipe::CreateAsHost() {
  auto create = [this](const char* name, PipeDirection direction) {
    return MessagePipe::Create(name + std::to_string(pipe_id_), direction, kPipeBuffer);
  };
  // Each pipe is made only if the one before it was, so a non-null `from_host_` at the end means
  // that all four exist.
  sliced_ = create("orva_pipe_", PipeDirection::kDuplex);
  if (sliced_) duplex_ = create("orva_named_pipe_", PipeDirection::kDuplex);
  if (duplex_) from_guest_ = create("orva_named_pipe_guest_", PipeDirection::kInbound);
  if (from_guest_) from_host_ = create("orva_named_pipe_host_", PipeDirection::kOutbound);
  if (from_host_) return true;
  return ORVA_FAIL(false,
                   "[OrvaNamedPipe]Initialize, create named pipe failed[{}], pipe_id_ = [{}]",
                   platform::LastError(), pipe_id_);
}

bool OrvaNamedPipe::WaitForGuest() {
  // A guest that wants a pipe for each direction opens `from_host_` first and `from_guest_` right
  // after it. So `from_guest_` stands before it here, and begins to listen earlier.
  MessagePipe* const offered[] = {sliced_.get(), duplex_.get(), from_guest_.get(),
                                  from_host_.get()};
  size_t taken = 0;
  uint32_t error = MessagePipe::WaitForAnyClient(offered, stop_.get_token(), &taken);
  // Index 2 or 3 means that the guest opened one pipe of the split pair. The wait is then for the
  // other: 3 after 2, and 2 after 3.
  if (error == 0 && taken >= 2) {
    error = offered[taken == 2 ? 3 : 2]->WaitForClient(stop_.get_token(), kGuestMayTake);
  }
  if (error != 0) {
    offered[taken]->Disconnect();
    return ORVA_FAIL(false, "[OrvaNamedPipe]ThreadProcRead, connect failed.");
  }
  SetConnected(taken == 0 ? Mode::kSliced : taken == 1 ? Mode::kDuplex : Mode::kSplit);
  return true;
}

bool OrvaNamedPipe::ConnectAsGuest() {
  auto connect = [this](const char* name, PipeDirection direction) {
    return MessagePipe::Connect(name + std::to_string(pipe_id_), direction, kPipeBuffer);
  };
  // Framed is tried first, then bare on one pipe, then the split pair. The directions of the pair
  // mirror those in `CreateAsHost`.
  if ((sliced_ = connect("orva_pipe_", PipeDirection::kDuplex))) {
    SetConnected(Mode::kSliced);
  } else if ((duplex_ = connect("orva_named_pipe_", PipeDirection::kDuplex))) {
    SetConnected(Mode::kDuplex);
  } else if ((from_host_ = connect("orva_named_pipe_host_", PipeDirection::kInbound)) &&
             (from_guest_ = connect("orva_named_pipe_guest_", PipeDirection::kOutbound))) {
    SetConnected(Mode::kSplit);
  } else {
    // `from_host_` may have connected although `from_guest_` did not. Half a pair is of no use, so
    // it is let go and the next try starts afresh.
    from_host_.reset();
    return false;
  }
  return true;
}

// Must run while `available_` is false, because it changes `framed_` and `write_pipe_` without
// holding `send_lock_`.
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
  for (const auto* pipe : {&sliced_, &duplex_, &from_host_, &from_guest_}) {
    if (*pipe && pipe->get() != read_pipe_ && pipe->get() != write_pipe_) (*pipe)->Disconnect();
  }
}

// The thread

void OrvaNamedPipe::ThreadProcRead() {
  // After a served partner the next one is awaited without delay. The pause comes only after a
  // failed try.
  do {
    while (role_ == PipeRole::kHost ? WaitForGuest() : ConnectAsGuest()) ServePartner();
  } while (Pause(kBeforeNextTry, stop_.get_token()));
  ORVA_LOG(kTrace, "[OrvaNamedPipe]ThreadProcRead, exit current thread{{(pipe_id_) = {}}}",
           pipe_id_);
}

void OrvaNamedPipe::ServePartner() {
  writer_.Open(*write_pipe_);
  // Set after `writer_` is open and `framed_` is chosen, since another thread may send as soon as
  // it sees true.
  available_ = true;
  // Queued before the first read, so that the listener hears of the connection before it gets a
  // package.
  Notify(&IOrvaPipeListener::OnPipeConnected);
  ReadMessages();
  {
    // Waits for a send in progress to end. Later sends find `available_` false, so the writer can
    // then be closed without the lock.
    std::lock_guard lock(send_lock_);
    available_ = false;
  }
  writer_.Close();
  writer_.Clear();
  read_pipe_->Disconnect();
  write_pipe_->Disconnect();
  // Called once reading has ended, so no answer from this partner can follow it. The notice below
  // is queued instead, and comes after the packages already waiting.
  listener_.OnNoMoreAnswers(pipe_id_);
  Notify(&IOrvaPipeListener::OnPipeDisconnected);
}

void OrvaNamedPipe::Notify(void (IOrvaPipeListener::*event)(uint32_t)) {
  // The event holds the listener and the id but not `this`, as the queue can outlive the pipe. It
  // has no size, so it never waits for room.
  events_->Add([&listener = listener_, event, id = pipe_id_] { (listener.*event)(id); });
}

void OrvaNamedPipe::ReadMessages() {
  std::vector<std::byte> buffer(kLargestFrame);
  MessagePipe::ReadResult read;
  do {
    read = read_pipe_->Read(buffer, stop_.get_token());
  } while (read.error == 0 && Receive(ByteView(buffer.data(), read.size)));
  // Reading also ends when `Receive` returns false, and the error logged is then 0.
  if (read.error == platform::kBrokenPipe) {
    ORVA_LOG(kNotice, "[OrvaNamedPipe]ThreadProcRead, pipe broken");
  } else {
    ORVA_LOG(kError, "[OrvaNamedPipe]ThreadProcRead, read failed{{(last_error) = {}}}", read.error);
  }
}

/// Handles a message. One that can't be read is dropped. False when the pipe has been finalized.
bool OrvaNamedPipe::Receive(ByteView message) {
  if (!framed_) {
    ORVA_LOG(kTrace, "[OrvaNamedPipe]ThreadProcRead{{(pipe_id_) = {}}}{{(pkg_size) = {}}}",
             pipe_id_, message.size());
    return ReceivePackage(message);
  }
  // One pipe message may hold several frames, one behind the other. A frame with a nonzero second
  // number is skipped, and the loop goes on behind its body.
  for (ByteReader in(message); in.left() > 0;) {
    ORVA_LOG(kTrace, "[OrvaNamedPipe]ThreadProcRead, sequence read {}:{}", pipe_id_,
             ++frames_read_);
    const uint32_t size = in.U32(), zero = in.U32();
    const ByteView body = in.Bytes(size);
    if (!in.ok()) {
      ORVA_LOG(kError, "[OrvaNamedPipe]ThreadProcRead, head error:{}", message.size());
    } else if (zero != 0) {
      ORVA_LOG(kError, "[OrvaNamedPipe]ThreadProcRead, unrecognized header");
    } else if (!ReceivePackage(body)) {
      return false;
    }
  }
  return true;
}

bool OrvaNamedPipe::ReceivePackage(ByteView body) {
  // Protobuf writes field 1 as a varint with the tag 0x08. 0xA6 gives 38 and 0x01 gives 128,
  // together 166. Such an answer overtakes packages still in the queue.
  if (body.text().starts_with(kAnswerStart)) {
    GameMessage answer;
    if (Parse(body, &answer)) listener_.OnAnswer(pipe_id_, answer);
    return true;
  }
  // The body is copied because the next read reuses the buffer. Parsing is left to the event, so a
  // package that can't be parsed is dropped there.
  auto deliver = [&listener = listener_, id = pipe_id_, body = std::string(body.text())] {
    GameMessage package;
    if (Parse(ByteView(body), &package)) listener.OnPackage(id, package);
  };
  // Waits while the queue is full, which stops the reading and so holds the partner back. False,
  // after a stop or `Close`, ends the reading.
  return events_->Add(std::move(deliver), body.size(), stop_.get_token());
}

// Sending

bool OrvaNamedPipe::SendPackage(const GameMessage& message) {
  const size_t size = message.ByteSizeLong();
  if (size == 0) return ORVA_FAIL(false, "[OrvaNamedPipe]SendPackage, empty size");
  if (!message.IsInitialized() || size > kLargestPackage) {
    return ORVA_FAIL(false, "[OrvaNamedPipe]SendPackage, input param is invalid");
  }
  std::lock_guard lock(send_lock_);
  if (!available_) {
    ORVA_LOG(kTrace, "[OrvaNamedPipe]SendPackage, pipe is not available{{(pipe_id_) = {}}}",
             pipe_id_);
    return false;
  }
  frame_.clear();
  // `Receive` takes these 8 bytes as two 32-bit numbers, the size first: 300 must read back as 300
  // and 0. The size limit above keeps the second one zero.
  if (framed_) frame_ += ByteWriter().U64(size).Take();
  message.AppendToString(&frame_);
  ORVA_LOG(kTrace, "[OrvaNamedPipe]SendData{{(pipe_id_) = {}}}{{(data_size) = {}}}", pipe_id_,
           frame_.size());
  if (framed_) {
    ORVA_LOG(kTrace, "[OrvaNamedPipe]ThreadProcWrite, sequence send {}:{}", pipe_id_,
             ++frames_sent_);
  } else {
    ORVA_LOG(kTrace, "[OrvaNamedPipe]ThreadProcWrite{{(pipe_id_) = {}}}{{(data_size) = {}}}",
             pipe_id_, frame_.size());
  }
  if (writer_.Write(std::span(&frame_, 1)) == 0) return true;
  return ORVA_FAIL(false, "[OrvaNamedPipe]SendPackage, send pipe data failed");
}

}  // namespace pelmo
