#include "bus/channel.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <optional>

#include "base/common.h"
#include "bus/log.h"
#include "platform/clock.h"
#include "platform/error.h"
#include "platform/os/socket.h"
#include "platform/text.h"
#include "platform/thread.h"

namespace pelmo::bus {
namespace {

constexpr uint32_t kMagic = 0x4D4C4E45;
constexpr uint32_t kVersion = 2;
constexpr uint32_t kControlSize = 1'024;  // reserved at the end of each queue, and not used yet
constexpr uint32_t kAlignmentLevel = 3;
constexpr uint32_t kMaxAlignmentLevel = 12;
constexpr size_t kDataStart = 544;  // the control area, aligned
constexpr size_t kMaxPath = 1'023;

constexpr uint64_t RoundUp(uint64_t size, uint64_t unit) { return (size + unit - 1) / unit * unit; }

std::atomic<int> users{0};

/// The values in which both ends of a channel have to agree.
struct Description {
  int32_t addresses[2];  // the smaller one first
  uint32_t sizes[2];     // of the queues to the first and to the second address

  size_t memory_size() const { return kDataStart + sizes[0] + sizes[1]; }
  std::string text() const {
    return mlane_addr_to_text(addresses[0]) + " <--> " + mlane_addr_to_text(addresses[1]);
  }
};

std::optional<Description> Describe(int32_t local, int32_t peer, int32_t send_size,
                                    int32_t recv_size) {
  const uint64_t send = RoundUp(static_cast<uint64_t>(std::max(send_size, 0)), 8);
  const uint64_t recv = RoundUp(static_cast<uint64_t>(std::max(recv_size, 0)), 8);
  if (std::min(send, recv) <= kControlSize || kDataStart + send + recv > INT32_MAX) {
    return std::nullopt;
  }
  Description channel{{local, peer}, {static_cast<uint32_t>(recv), static_cast<uint32_t>(send)}};
  if (local > peer) {
    std::swap(channel.addresses[0], channel.addresses[1]);
    std::swap(channel.sizes[0], channel.sizes[1]);
  }
  return channel;
}

void InitializeMemory(const Description& channel, std::span<std::byte> memory) {
  ControlArea area{};
  area.first_address = channel.addresses[0];
  area.second_address = channel.addresses[1];
  area.alignment_level = kAlignmentLevel;
  area.magic = kMagic;
  area.version = kVersion;
  for (int i = 0; i < 2; ++i) {
    QueueRecord& queue = area.queues[i];
    queue.data_size = channel.sizes[i] - kControlSize;
    queue.control_size = kControlSize;
    queue.all_bits = UINT32_MAX;
    queue.creation_time[0] = static_cast<uint32_t>(platform::UnixSeconds());
  }
  std::memcpy(memory.data(), &area, sizeof area);
}

MlaneResult CheckQueues(const Description& channel, const ControlArea& area) {
  const struct {
    const QueueRecord& queue;
    const char* name;
    uint32_t size;
  } queues[] = {{area.queues[0], "recv", channel.sizes[0]},
                {area.queues[1], "send", channel.sizes[1]}};
  const uint32_t reserve = area.version >= 2 ? kControlSize : 0;
  for (const auto& [queue, name, size] : queues) {
    if (queue.data_size == 0 || uint64_t{queue.data_size} + reserve != size) {
      return BUS_FAIL(kMlaneOtherSize,
                      "the {}size({}) of the channel({}) is different to the size({}) configured, "
                      "head_{}_size({})",
                      name, queue.data_size + reserve, channel.text(), size, name, queue.data_size);
    }
  }
  for (const QueueRecord& queue : area.queues) {
    if (std::max(queue.head, queue.tail) >= queue.data_size) {
      return BUS_FAIL(kMlaneBadPositions,
                      "the param[dwHead:{} dwTail:{} dwSize:{}] of the channel({}) is invalid",
                      queue.head, queue.tail, queue.data_size, channel.text());
    }
  }
  if (area.version < 2) return kMlaneOk;
  for (const auto& [queue, name, size] : queues) {
    if (queue.control_size != kControlSize) {
      return BUS_FAIL(kMlaneBadPositions,
                      "the ctrl channel {}size({}) of the channel({}) is different to the size({}) "
                      "expected",
                      name, queue.control_size, channel.text(), kControlSize);
    }
  }
  for (const QueueRecord& queue : area.queues) {
    if (std::max(queue.control_head, queue.control_tail) >= kControlSize) {
      return BUS_FAIL(kMlaneBadPositions,
                      "the ctrl param[dwCtrlChnnlHead:{} dwCtrlChnnlTail:{} dwCtrlChnnlSize:{}] of "
                      "the channel({}) is invalid",
                      queue.control_head, queue.control_tail, queue.control_size, channel.text());
    }
  }
  return kMlaneOk;
}

/// Whether the memory that was there is the channel that is asked for.
MlaneResult CheckMemory(const Description& channel, const ControlArea& area, size_t real_size) {
  if (area.first_address != channel.addresses[0] || area.second_address != channel.addresses[1]) {
    return BUS_FAIL(
        kMlaneOtherAddresses,
        "Channel config ERROR!\naddress1 in Channel Shm : {}   address2 in Channel Shm : "
        "{}\naddress1 in GCIM : {}   address2 in GCIM : {}",
        mlane_addr_to_text(area.first_address), mlane_addr_to_text(area.second_address),
        mlane_addr_to_text(channel.addresses[0]), mlane_addr_to_text(channel.addresses[1]));
  }
  if (area.version == kVersion && area.magic != kMagic) {
    return BUS_FAIL(kMlaneOtherMagic,
                    "Magic({:x}) of the shm channel({}) is not equal to Mlane Magic({:x})",
                    area.magic, channel.text(), kMagic);
  }
  if (area.alignment_level == 0) return kMlaneBadAlignment;
  if (area.alignment_level > kMaxAlignmentLevel) return kMlaneBadParameter;

  const uint64_t needed = RoundUp(sizeof(ControlArea), uint64_t{1} << area.alignment_level) +
                          channel.sizes[0] + channel.sizes[1];
  if (real_size < needed) {
    return BUS_FAIL(kMlaneMemoryTooSmall,
                    "the size({}) of the channel({}) needed is less than the  real size({}) of "
                    "share memory ",
                    needed, channel.text(), real_size);
  }
  return CheckQueues(channel, area);
}

/// Null when the file can be neither opened nor made, or is too short for the channel.
std::unique_ptr<platform::SharedFile> OpenMemory(int32_t key, const Description& channel) {
  const std::string path = mlane_generate_path(key);
  if (path.empty()) return nullptr;
  for (;;) {
    auto memory = platform::SharedFile::Open(path);
    if (!memory && platform::LastError() == platform::kFileNotFound) {
      memory = platform::SharedFile::Create(
          path, channel.memory_size(),
          [&](std::span<std::byte> bytes) { InitializeMemory(channel, bytes); });
      if (!memory && platform::LastError() == platform::kAlreadyExists) continue;
    }
    if (memory && memory->bytes().size() >= channel.memory_size()) return memory;
    return BUS_FAIL(nullptr, "failed to get mmap id by file({}), name({}), size({})", path,
                    os_mmap_name_from_path(path), channel.memory_size());
  }
}

}  // namespace

void mlane_global_init() { ++users; }

void mlane_global_fini() { --users; }

std::string mlane_generate_path(int32_t key) {
  const std::string root = platform::SystemFolder();
  const std::string path = root + "\\mlane_" + std::to_string(key);
  if (root.empty() || path.size() > kMaxPath) {
    return BUS_FAIL(std::string(), "failed to write mmap filepath,  iwrite({}) sizeofBuff:{}",
                    path.size(), kMaxPath + 1);
  }
  Common::CreateDirectoryRecursively(root);
  return path;
}

std::string os_mmap_name_from_path(std::string path) {
  std::ranges::transform(path, path.begin(),
                         [](char c) { return c == '\\' ? '_' : platform::LowerAscii(c); });
  return "rvmap:" + path;
}

MlaneResult mlane_channel_open_ex(std::unique_ptr<MlaneChannel>* channel, int32_t local,
                                  int32_t peer, int32_t key, int32_t send_size, int32_t recv_size) {
  const auto description = Describe(local, peer, send_size, recv_size);
  if (!description) {
    return BUS_FAIL(kMlaneBadParameter, "invalid param: a_iSendSize:{} a_iRecvSize:{}", send_size,
                    recv_size);
  }
  if (users <= 0) return kMlaneNotInitialized;

  auto memory = OpenMemory(key, *description);
  if (!memory) return kMlaneNoMemory;
  ControlArea area;  // a copy: the peer may write into the memory at any time
  std::memcpy(&area, memory->bytes().data(), sizeof area);
  if (const MlaneResult result = CheckMemory(*description, area, memory->bytes().size())) {
    return BUS_FAIL(result, "failed to check the param of the channel on shm:{}",
                    mlane_error_string(result));
  }

  auto opened = std::make_unique<MlaneChannel>();
  opened->local = local;
  opened->peer = peer;
  opened->alignment_level = area.alignment_level;
  auto* const shared = reinterpret_cast<ControlArea*>(memory->bytes().data());
  const auto queue = [&](int index) {
    const size_t start = kDataStart + (index == 0 ? 0 : description->sizes[0]);
    return ChannelQueue{&shared->queues[index],
                        memory->bytes().subspan(start, area.queues[index].data_size)};
  };
  const int receiving = local == description->addresses[0] ? 0 : 1;
  opened->receiving = queue(receiving);
  opened->sending = queue(1 - receiving);
  opened->memory = std::move(memory);
  *channel = std::move(opened);
  return kMlaneOk;
}

MlaneResult mlane_channel_open(std::unique_ptr<MlaneChannel>* channel, int32_t local, int32_t peer,
                               int32_t key, int32_t size) {
  return mlane_channel_open_ex(channel, local, peer, key, size, size);
}

MlaneResult mlane_channel_open_by_str(std::unique_ptr<MlaneChannel>* channel,
                                      const std::string& local, const std::string& peer,
                                      int32_t key, int32_t size) {
  uint32_t local_address, peer_address;
  if (size < 1) return BUS_FAIL(kMlaneBadParameter, "invalid param: a_iSize:{}", size);
  if (platform::os_inet_aton(local, &local_address) == 0 ||
      platform::os_inet_aton(peer, &peer_address) == 0) {
    return kMlaneBadAddress;
  }
  return mlane_channel_open(channel, static_cast<int32_t>(local_address),
                            static_cast<int32_t>(peer_address), key, size);
}

void NoteThread(const MlaneChannel& channel, const char* what, uint32_t* last) {
  const uint32_t current = platform::CurrentThreadId();
  if (*last != 0 && *last != current) {
    BUS_LOG(KLG_PRIORITY_DEBUG,
            "multi-thread try to {} the same channel({}:{}, {}:{}), previous thread-id:{}, current "
            "thread-id:{}",
            what, channel.local, mlane_addr_to_text(channel.local), channel.peer,
            mlane_addr_to_text(channel.peer), *last, current);
  }
  *last = current;
}

}  // namespace pelmo::bus
