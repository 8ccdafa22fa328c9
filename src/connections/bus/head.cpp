#include "bus/head.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <concepts>
#include <type_traits>
#include <utility>

#include "bus/log.h"
#include "platform/clock.h"

namespace pelmo::bus {
namespace {

constexpr size_t kFixedSize = 26;     // up to the extension
constexpr size_t kExtensionSize = 2;  // of all commands but one, without addresses
constexpr size_t kSynV2Size = 15;
constexpr size_t kTailSize = 20;  // time stamp and `ExtendFlag`

// Numbers in an encoded head are big-endian. Each byte is written out, since the compiler turns
// that into one access, which it doesn't do for a loop.

template <std::integral T, size_t... i>
void StoreBigEndian(T value, std::byte* to, std::index_sequence<i...>) {
  ((to[i] = static_cast<std::byte>(value >> 8 * (sizeof(T) - 1 - i))), ...);
}

template <std::unsigned_integral T, size_t... i>
T LoadBigEndian(const std::byte* from, std::index_sequence<i...>) {
  return static_cast<T>(((std::to_integer<T>(from[i]) << 8 * (sizeof(T) - 1 - i)) | ...));
}

// The reader and the writer don't check their bounds with every field: callers ask for room before.

class HeadWriter {
 public:
  explicit HeadWriter(std::byte* to) : to_(to) {}

  template <std::integral T>
  void Put(T value) {
    StoreBigEndian(value, std::exchange(to_, to_ + sizeof(T)),
                   std::make_index_sequence<sizeof(T)>());
  }

 private:
  std::byte* to_;
};

class HeadReader {
 public:
  explicit HeadReader(const std::byte* from) : from_(from) {}

  template <std::integral T>
  T Take() {
    return static_cast<T>(LoadBigEndian<std::make_unsigned_t<T>>(
        std::exchange(from_, from_ + sizeof(T)), std::make_index_sequence<sizeof(T)>()));
  }

 private:
  const std::byte* from_;
};

/// The check sum over a head that includes its own `CheckSum`: 0 when that is right.
int16_t CheckSumOver(const MlaneHead& head) {
  const auto fields = static_cast<uint32_t>(head.BodyLen ^ head.Dst ^ head.Src ^ head.Seq);
  const uint32_t first = head.Ver | static_cast<uint32_t>(head.HeadLen) << 8;
  return static_cast<int16_t>(first ^ fields ^ fields >> 16 ^ static_cast<uint16_t>(head.CheckSum));
}

void PutExtension(const MlaneHead& head, HeadWriter& out) {
  if (head.Cmd == MLANE_HEAD_CMD_TRANSFER_DATA) {
    const TDataHeadExt& data = head.ExtHead.DataHead;
    out.Put(data.Route);
    out.Put(data.IsDyed);
    if (data.IsDyed != 0) out.Put(data.DyedID);
    for (int i = 0; i < data.Route; ++i) out.Put(data.RouteAddr[i]);
  } else if (head.Cmd == MLANE_HEAD_CMD_HANDSHAKE_CLI_SYN_V2) {
    const TSynHeadExtV2& syn = head.ExtHead.SynHeadV2;
    out.Put(syn.SynFlag);
    out.Put(syn.Ip);
    out.Put(syn.Port);
    out.Put(syn.Reserve);
  } else {
    out.Put(head.ExtHead.SynHead.SynFlag);
    out.Put(head.ExtHead.SynHead.Reserve);
  }
}

MlaneResult FailTooManyRoutes(const MlaneHead& head) {
  return BUS_FAIL(kMlaneBadRoute, "route num({}) should not bigger than the max limit({})",
                  head.ExtHead.DataHead.Route, MLANE_FORWARD_MAX_ROUTE);
}

MlaneResult FailTooShort(size_t size, size_t needed) {
  return BUS_FAIL(kMlaneHeadNotUnpacked,
                  "net Head info length({}) too small， for at least it should be {}", size,
                  needed);
}

/// `end` receives the offset of what follows the extension.
MlaneResult TakeExtension(MlaneHead& head, HeadReader& in, size_t size, size_t* end) {
  const bool is_syn_v2 = head.Cmd == MLANE_HEAD_CMD_HANDSHAKE_CLI_SYN_V2;
  *end = kFixedSize + (is_syn_v2 ? kSynV2Size : kExtensionSize);
  if (size < *end) return FailTooShort(size, *end);

  if (is_syn_v2) {
    TSynHeadExtV2& syn = head.ExtHead.SynHeadV2;
    syn.SynFlag = in.Take<uint8_t>();
    syn.Ip = in.Take<uint32_t>();
    syn.Port = in.Take<uint16_t>();
    syn.Reserve = in.Take<uint64_t>();
    return kMlaneOk;
  }
  if (head.Cmd != MLANE_HEAD_CMD_TRANSFER_DATA) {
    head.ExtHead.SynHead.SynFlag = in.Take<uint8_t>();
    head.ExtHead.SynHead.Reserve = in.Take<uint8_t>();
    return kMlaneOk;
  }
  TDataHeadExt& data = head.ExtHead.DataHead;
  data.Route = in.Take<uint8_t>();
  data.IsDyed = in.Take<int8_t>();
  *end += (data.IsDyed != 0 ? 4 : 0) + 4 * size_t{data.Route};
  if (size < *end) {
    BUS_LOG_HEAD(KLG_PRIORITY_ERROR, head);
    return FailTooShort(size, *end);
  }
  if (data.Route > MLANE_FORWARD_MAX_ROUTE) return FailTooManyRoutes(head);
  if (data.IsDyed != 0) data.DyedID = in.Take<int32_t>();
  for (int i = 0; i < data.Route; ++i) data.RouteAddr[i] = in.Take<int32_t>();
  return kMlaneOk;
}

}  // namespace

size_t mlane_head_size(const MlaneHead& head) {
  constexpr size_t kRest = kFixedSize + kTailSize;
  if (head.Cmd == MLANE_HEAD_CMD_HANDSHAKE_CLI_SYN_V2) return kRest + kSynV2Size;
  if (head.Cmd != MLANE_HEAD_CMD_TRANSFER_DATA) return kRest + kExtensionSize;
  const TDataHeadExt& data = head.ExtHead.DataHead;
  if (data.Route > MLANE_FORWARD_MAX_ROUTE) return 0;
  return kRest + kExtensionSize + (data.IsDyed != 0 ? 4 : 0) + 4 * size_t{data.Route};
}

MlaneResult mlane_encode_head(MlaneHead& head, std::span<std::byte> buffer) {
  const size_t size = mlane_head_size(head);
  if (size == 0) return FailTooManyRoutes(head);
  if (size > buffer.size()) {
    return BUS_FAIL(kMlaneHeadNotPacked,
                    "Net buffer size({}) is too small, it should be not less than {}",
                    buffer.size(), size);
  }
  HeadWriter out(buffer.data() + 4);
  out.Put(head.BodyLen);
  out.Put(head.Dst);
  out.Put(head.Src);
  out.Put(head.Seq);
  out.Put(head.Flag);
  out.Put(head.Cmd);
  out.Put(head.RecvSeq);
  PutExtension(head, out);
  out.Put(head.TimeStamp.Sec);
  out.Put(head.TimeStamp.USec);
  out.Put(head.TimeStamp.Cumm);
  out.Put(head.ExtendFlag);

  head.Ver = MLANE_TIMESTAP_VERSION;
  head.HeadLen = static_cast<uint8_t>(size);
  head.CheckSum = 0;
  head.CheckSum = CheckSumOver(head);
  HeadWriter first(buffer.data());
  first.Put(head.Ver);
  first.Put(head.HeadLen);
  first.Put(head.CheckSum);
  BUS_LOG_HEAD(KLG_PRIORITY_TRACE, head);
  return kMlaneOk;
}

MlaneResult mlane_decode_head(MlaneHead& head, std::span<const std::byte> bytes) {
  if (bytes.size() < kFixedSize) return FailTooShort(bytes.size(), kFixedSize);
  HeadReader in(bytes.data());
  head.Ver = in.Take<uint8_t>();
  if (head.Ver == 0) {
    return BUS_FAIL(kMlaneHeadNotUnpacked,
                    "invalid head version({}) ,it should not less than min version {}", 0, 1);
  }
  head.HeadLen = in.Take<uint8_t>();
  head.CheckSum = in.Take<int16_t>();
  head.BodyLen = in.Take<int32_t>();
  head.Dst = in.Take<int32_t>();
  head.Src = in.Take<int32_t>();
  head.Seq = in.Take<int32_t>();
  head.Flag = in.Take<uint8_t>();
  head.Cmd = in.Take<uint8_t>();
  head.RecvSeq = in.Take<int32_t>();
  size_t end = 0;
  if (const MlaneResult result = TakeExtension(head, in, bytes.size(), &end)) return result;

  if (CheckSumOver(head) != 0) {
    BUS_LOG(KLG_PRIORITY_FATAL,
            "failed to check headsum,headlen:{} msglen:{} src:0x{:x} dst:0x{:x}", int{head.HeadLen},
            int{head.BodyLen}, static_cast<uint32_t>(head.Src), static_cast<uint32_t>(head.Dst));
    BUS_LOG_HEX(KLG_PRIORITY_FATAL, bytes.first(end));
    BUS_LOG_HEAD(KLG_PRIORITY_FATAL, head);
    return kMlaneBadCheckSum;
  }

  if (head.Ver < MLANE_TIMESTAP_VERSION) {
    head.Flag &= static_cast<uint8_t>(~MLANE_HEAD_FLAG_WITH_TIMESTAMP);
    head.ExtendFlag = 0;
  } else if (bytes.size() < end + kTailSize) {
    return BUS_FAIL(
        kMlaneHeadNotUnpacked,
        "net Head info length({}) too small for timestamp and heartbeat， it  at least  "
        "should be {}",
        bytes.size(), end + kTailSize);
  } else {
    MlaneTimeStampInternal time;
    time.Sec = in.Take<int64_t>();
    time.USec = in.Take<uint32_t>();
    time.Cumm = in.Take<uint32_t>();
    if ((head.Flag & MLANE_HEAD_FLAG_WITH_TIMESTAMP) != 0) head.TimeStamp = time;
    head.ExtendFlag = in.Take<int32_t>();
  }
  BUS_LOG_HEAD(KLG_PRIORITY_TRACE, head);
  return kMlaneOk;
}

std::span<const std::byte, 48> CounterfeitPackage() {
  static const std::array package = [] {
    MlaneHead head{};
    head.Flag = MLANE_HEAD_FLAG_COUNTERFEIT_DATA;
    std::array<std::byte, kMaxEncodedHead> bytes{};
    mlane_encode_head(head, bytes);
    return bytes;
  }();
  return std::span(package).first<48>();
}

void mlane_dye_pkg(MlaneHead& head, const MlaneHead* reference, int flags) {
  static std::atomic<int32_t> last_id{0};
  if ((flags & 3) == 0 || head.Cmd != MLANE_HEAD_CMD_TRANSFER_DATA) return;
  TDataHeadExt& data = head.ExtHead.DataHead;
  if ((flags & 2) == 0) {
    data.DyedID = ++last_id;
  } else if (reference != nullptr && (reference->Flag & MLANE_HEAD_FLAG_TACE) != 0 &&
             reference->Cmd == MLANE_HEAD_CMD_TRANSFER_DATA) {
    data.DyedID = reference->ExtHead.DataHead.DyedID;
  } else {
    return;
  }
  head.Flag |= MLANE_HEAD_FLAG_TACE;
  data.IsDyed = 1;
}

void mlane_log_dyedpkg(const MlaneHead& head, const char* operation) {
  if ((head.Flag & MLANE_HEAD_FLAG_TACE) == 0 || BusLogFor(KLG_PRIORITY_FATAL) == nullptr) return;
  const int64_t now = platform::UnixNanoseconds() / 1000;
  const TDataHeadExt& data = head.ExtHead.DataHead;
  const int count = head.Cmd == MLANE_HEAD_CMD_TRANSFER_DATA ? data.Route : 0;
  std::string route;  // the last ten, newest first
  for (int i = count; i-- > std::max(0, count - 10);) {
    route += mlane_addr_ntoa(data.RouteAddr[i]) + ",";
  }
  BUS_LOG(KLG_PRIORITY_FATAL, "{:<10}.{:06} {:<16} DyedMsg:\t{:<10}  {}->{} {}\n", now / 1'000'000,
          now % 1'000'000, operation == nullptr ? "" : operation,
          static_cast<uint32_t>(data.DyedID), mlane_addr_ntoa(head.Src), mlane_addr_ntoa(head.Dst),
          route);
}

std::string mlane_addr_to_text(int32_t address) {
  const auto bits = static_cast<uint32_t>(address);
  return fmt::format("{}.{}.{}.{}", bits & 0xFF, bits >> 8 & 0xFF, bits >> 16 & 0xFF, bits >> 24);
}

std::string mlane_addr_ntoa(int32_t) {
  BUS_LOG(KLG_PRIORITY_ERROR, "global bus module not inited, so cannot assign handle");
  return {};
}

}  // namespace pelmo::bus
