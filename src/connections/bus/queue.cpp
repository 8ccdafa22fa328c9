// A queue's memory belongs to the peer as well, who may write anything into it at any time. So
// positions and heads are copied once, checked, and then used from the copy.
#include <algorithm>
#include <array>
#include <atomic>
#include <cstring>

#include "bus/log.h"
#include "bus/transfer.h"
#include "platform/clock.h"

namespace pelmo::bus {
namespace {

constexpr size_t kFillerSize = decltype(CounterfeitPackage())::extent;

uint32_t Load(uint32_t& position) {
  return std::atomic_ref(position).load(std::memory_order_acquire);
}
void Store(uint32_t& position, uint32_t value) {
  std::atomic_ref(position).store(value, std::memory_order_release);
}

/// The room that a package takes. It is one unit more than needed when the length is a multiple of
/// the unit; both ends have to calculate it in the same way.
uint64_t PackageLength(uint64_t length, uint32_t alignment_level) {
  return ((length >> alignment_level) + 1) << alignment_level;
}

struct Package {
  uint32_t position;
  uint32_t length;

  /// Where the next one begins. No package goes around the end of the data.
  uint32_t End(std::span<const std::byte> data) const {
    const uint32_t end = position + length;
    return end < data.size() ? end : 0;
  }
};

/// A failure after which the beginnings of the other packages in the queue are unknown.
#define BUS_FAIL_LENGTH(...)                  \
  ([&] {                                      \
    BUS_LOG(KLG_PRIORITY_FATAL, __VA_ARGS__); \
    return kMlaneBadLength;                   \
  }())

/// Whether the writer has gone on at the beginning of the data.
bool IsEnd(std::span<const std::byte> data, uint32_t position, uint32_t tail) {
  const size_t room = data.size() - position;
  if (room <= kFillerSize) {
    BUS_LOG(KLG_PRIORITY_DEBUG,
            "the data taillen({}) is not bigger than the counterfeit pkglen({}),so change head "
            "pointer to zero",
            room, kFillerSize);
    return true;
  }
  if (data[position + kFlagOffset] != std::byte{MLANE_HEAD_FLAG_COUNTERFEIT_DATA}) return false;
  BUS_LOG(KLG_PRIORITY_DEBUG,
          "the pkg in the data tail(len:{}) is a counterfeit pkg, size:{}, head:{}, tail:{}", room,
          data.size(), position, tail);
  return true;
}

/// Finds the package at a position of a queue, or behind the end of its data if there is none
/// before that.
MlaneResult FindPackage(std::span<const std::byte> data, uint32_t alignment_level, uint32_t tail,
                        Package* package, MlaneHead* head) {
  const auto size = static_cast<uint32_t>(data.size());
  uint32_t& position = package->position;
  if (position == tail) return kMlaneEmpty;
  if (IsEnd(data, position, tail)) {
    if (position < tail) {  // the writer is not there yet
      return BUS_FAIL_LENGTH("invalid counterfeit pkg, size:{}, head:{}, tail:{}", size, position,
                             tail);
    }
    position = 0;
    if (tail == 0) return kMlaneEmpty;
  }

  const uint32_t waiting = position < tail ? tail - position : size - position;
  std::array<std::byte, kMaxEncodedHead> bytes;
  const size_t count = std::min<size_t>(waiting, bytes.size());
  std::memcpy(bytes.data(), &data[position], count);
  if (const MlaneResult result = mlane_decode_head(*head, std::span(bytes).first(count))) {
    return result;
  }
  const int64_t length = int64_t{head->HeadLen} + head->BodyLen;
  if (head->BodyLen < 0 || length < 1 || length > size) {
    return BUS_FAIL_LENGTH(
        "invalid pkg length({}) in queue, its should be bigger than 0 and less than "
        "queuesize({}),so clear remain data",
        length, size);
  }
  const uint64_t whole = PackageLength(static_cast<uint64_t>(length), alignment_level);
  if (whole > waiting) {
    return BUS_FAIL_LENGTH(
        "data length({}) in channel(src:0x{:08x}, dst:0x{:08x}) is less than the length({}) of "
        "mlane pkg, so clear remain data",
        waiting, static_cast<uint32_t>(head->Src), static_cast<uint32_t>(head->Dst), whole);
  }
  package->length = static_cast<uint32_t>(whole);
  return kMlaneOk;
}

/// Whether the package is for the bus itself and not for a caller.
bool IsForBus(const MlaneHead& head, MlaneHeartbeat* heartbeat) {
  if ((head.Flag & MLANE_HEAD_FLAG_TEST_MSG) != 0) {
    BUS_LOG(KLG_PRIORITY_TRACE,
            "recv a msg for mlane tested, data length<{}>, this msg will be deleted",
            int{head.BodyLen});
    return true;
  }
  if ((head.ExtendFlag & MLANE_EVENT_NOTIFY_MSG) != 0) {
    BUS_LOG(KLG_PRIORITY_TRACE, "recv a event notify msg, msg type<{}>, this msg will be deleted",
            int{head.ExtendFlag});
    return true;
  }
  if ((head.Flag & MLANE_HEAD_FLAG_HEARTBEAT) == 0) return false;
  BUS_LOG(KLG_PRIORITY_TRACE, "recv a heartbeat msg, msg type<{}>, this msg will be deleted",
          int{head.ExtendFlag});
  heartbeat->time = platform::UnixSeconds();
  heartbeat->is_peer_alive = (head.ExtendFlag & MLANE_HEARTBEAT_MSG_TYPE_QUIT) == 0;
  return true;
}

/// `package` receives where the next package for a caller lies. What stands before it is consumed.
MlaneResult Peek(MlaneChannel& channel, MlaneHead* head, Package* package) {
  const std::span<std::byte> data = channel.receiving.data;
  QueueRecord& record = *channel.receiving.record;
  const uint32_t tail = Load(record.tail);
  uint32_t read = Load(record.head);
  if (read >= data.size() || tail >= data.size()) {
    BUS_LOG(KLG_PRIORITY_FATAL,
            "queue(0x{:08x} <-- 0x{:08x}) param is invalid: size:{} head:{} tail:{} ",
            static_cast<uint32_t>(channel.local), static_cast<uint32_t>(channel.peer), data.size(),
            read, tail);
    Store(record.head, 0);
    Store(record.tail, 0);
    return kMlaneBadLength;
  }
  for (;;) {
    if (read != tail) {
      BUS_LOG(KLG_PRIORITY_TRACE, "queue(0x{:08x} <-- 0x{:08x}) size:{} head:{} tail:{} ",
              static_cast<uint32_t>(channel.local), static_cast<uint32_t>(channel.peer),
              data.size(), read, tail);
    }
    package->position = read;
    const MlaneResult result = FindPackage(data, channel.alignment_level, tail, package, head);
    if (result != kMlaneOk && result != kMlaneEmpty) {
      BUS_LOG(KLG_PRIORITY_FATAL,
              "failed to unpack mlane head from channel queue(0x{:08x} <-- 0x{:08x}), iRet {:x}, "
              "clear channel",
              static_cast<uint32_t>(channel.local), static_cast<uint32_t>(channel.peer),
              static_cast<uint32_t>(result));
      package->position = tail;  // the bounds of the others cannot be trusted either
    }
    if (package->position != read) Store(record.head, package->position);
    if (result != kMlaneOk || !IsForBus(*head, &channel.heartbeat)) return result;
    read = package->End(data);
    Store(record.head, read);
  }
}

MlaneResult FailFull(const MlaneChannel& channel, uint32_t head, uint32_t tail, uint32_t free,
                     uint64_t length) {
  return BUS_FAIL(kMlaneFull, "channel(Dst:{}) is, full head {}, tail {}, freeroom:{}, pkglen:{}",
                  mlane_addr_to_text(channel.peer), head, tail, free, length);
}

/// `tail` receives where a package of that length may be written.
MlaneResult FindRoom(const MlaneChannel& channel, uint64_t length, uint32_t* tail) {
  const std::span<std::byte> data = channel.sending.data;
  const auto size = static_cast<uint32_t>(data.size());
  // The reader may move `head` on meanwhile, which only adds room.
  const uint32_t head = Load(channel.sending.record->head);
  *tail = Load(channel.sending.record->tail);
  if (head >= size || *tail >= size) {
    return BUS_FAIL(kMlaneBadPositions,
                    "the param[dwHead:{} dwTail:{} dwSize:{}] of the channel is invalid", head,
                    *tail, size);
  }
  const uint32_t free = (head > *tail ? head - *tail : size - *tail + head) - 1;
  if (free < length) return FailFull(channel, head, *tail, free, length);
  const uint32_t room = size - *tail;
  if (room >= length) return kMlaneOk;

  // A package does not go around the end.
  if (room > kFillerSize) {
    BUS_LOG(KLG_PRIORITY_INFO,
            "the queue tail room({}) is bigger than the counterfeit pkglen({}), so push "
            "counterfeit pkg into the queue",
            room, kFillerSize);
    std::ranges::copy(CounterfeitPackage(), &data[*tail]);
  }
  BUS_LOG(KLG_PRIORITY_INFO,
          "the queue tail room({}) is less than pkg len({}), so need move tail to zero", room,
          length);
  *tail = 0;
  Store(channel.sending.record->tail, 0);
  return head - 1 < length ? FailFull(channel, head, 0, head - 1, length) : kMlaneOk;
}

}  // namespace

MlaneResult mlane_push_channel_pkgv(MlaneChannel& channel, MlaneHead& head,
                                    std::span<const ByteView> pieces) {
  const std::span<std::byte> data = channel.sending.data;
  QueueRecord& record = *channel.sending.record;
  NoteThread(channel, "send to", &channel.sending_thread);

  uint64_t body_size = 0;
  for (const ByteView& piece : pieces) body_size += piece.size();
  if (body_size > INT32_MAX) {
    return BUS_FAIL(kMlaneBadParameter, "invalid data len {}, should be within [1, {}]", body_size,
                    INT32_MAX);
  }
  const size_t head_size = mlane_head_size(head);
  if (head_size == 0) {
    return BUS_FAIL(kMlaneBadRoute, "failed to pack mlane head,iRet {:x}",
                    static_cast<uint32_t>(kMlaneBadRoute));
  }
  const uint64_t length = PackageLength(head_size + body_size, channel.alignment_level);
  uint32_t tail;
  if (const MlaneResult result = FindRoom(channel, length, &tail)) return result;

  head.BodyLen = static_cast<int32_t>(body_size);
  // The number is read only once: the reader keeps taking this cache line away from the writer.
  const uint32_t sequence = record.sequence;
  head.Seq = static_cast<int32_t>(sequence);
  head.Flag &= static_cast<uint8_t>(~MLANE_HEAD_FLAG_SYN);
  mlane_encode_head(head, data.subspan(tail));
  std::byte* to = &data[tail] + head_size;
  for (const ByteView& piece : pieces) to = std::copy_n(piece.data(), piece.size(), to);
  record.sequence = sequence + 1;
  Store(record.tail, Package{tail, static_cast<uint32_t>(length)}.End(data));
  BUS_LOG(KLG_PRIORITY_TRACE,
          "queue(0x{:08x} --> 0x{:08x}) size:{} head:{} tail:{} headlen:{} bodyLen:{} pkglen:{}",
          static_cast<uint32_t>(channel.local), static_cast<uint32_t>(channel.peer), data.size(),
          Load(record.head), tail, head_size, body_size, length);
  return kMlaneOk;
}

MlaneResult mlane_peek_channel_pkgv(MlaneChannel& channel, MlaneHead* head, ByteView* body) {
  Package package;
  const MlaneResult result = Peek(channel, head, &package);
  *body = result != kMlaneOk ? ByteView()
                             : ByteView(&channel.receiving.data[package.position + head->HeadLen],
                                        static_cast<size_t>(head->BodyLen));
  return result;
}

MlaneResult mlane_get_channel_pkgv(MlaneChannel& channel, MlaneHead* head,
                                   std::span<std::byte> buffer, size_t* length) {
  Package package;
  if (const MlaneResult result = Peek(channel, head, &package)) return result;
  const std::span<std::byte> data = channel.receiving.data;
  const auto body_size = static_cast<size_t>(head->BodyLen);
  if (buffer.size() < body_size) {
    return BUS_FAIL(kMlaneBufferTooSmall,
                    "the size({}) of buffer to recv data is less than the length({}) of data",
                    buffer.size(), body_size);
  }
  std::copy_n(&data[package.position + head->HeadLen], body_size, buffer.data());
  *length = body_size;
  Store(channel.receiving.record->head, package.End(data));
  return kMlaneOk;
}

// The peer may be reading packages that this end has sent. So the tail isn't moved back: if it came
// to stand behind the reader's position, old bytes would count as packages. Instead the packages
// are marked, and readers drop them.
void mlane_channel_clean(MlaneChannel& channel) {
  const uint32_t unread = Load(channel.receiving.record->tail);
  Store(channel.receiving.record->head, unread);

  const std::span<std::byte> data = channel.sending.data;
  const uint32_t tail = Load(channel.sending.record->tail);
  Package package{Load(channel.sending.record->head), 0};
  MlaneHead head{};
  while (package.position < data.size() && tail < data.size() &&
         FindPackage(data, channel.alignment_level, tail, &package, &head) == kMlaneOk) {
    data[package.position + kFlagOffset] |= std::byte{MLANE_HEAD_FLAG_TEST_MSG};
    package.position = package.End(data);
  }
  BUS_LOG(KLG_PRIORITY_INFO, "all pkgs in channel({} <--> {}) was cleaned", channel.local,
          channel.peer);
}

}  // namespace pelmo::bus
