// A channel: memory that two processes share, with a queue of packages in each direction.
// docs/bus.md describes the memory for those who write the other end.
//
// Each queue has one writer and one reader, which share nothing but its positions. So within a
// process one thread may send while another one receives, and no more.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <string>

#include "bus/error.h"
#include "bus/head.h"
#include "platform/shared_file.h"

namespace pelmo::bus {

/// A queue's record as it lies in the shared memory. The writer moves `tail` and counts `sequence`,
/// the reader moves `head`.
struct QueueRecord {
  uint32_t data_size;
  uint32_t head;
  uint32_t tail;
  uint32_t sequence;
  uint32_t reserved[3];
  uint32_t control_size;
  uint32_t control_head;
  uint32_t control_tail;
  uint32_t reserved_2[2];
  uint32_t all_bits;
  uint32_t creation_time[2];  // 64 bits at an odd place
  uint32_t reserved_3[49];
};
static_assert(sizeof(QueueRecord) == 256);

struct ControlArea {
  int32_t first_address;
  int32_t second_address;
  QueueRecord queues[2];
  uint32_t alignment_level;
  uint32_t reserved;
  uint32_t magic;
  uint32_t version;
  uint32_t reserved_2;
};
static_assert(sizeof(ControlArea) == 540);

/// One end of a queue. The values that were checked when the channel was opened are kept here,
/// where the other process can't change them.
struct ChannelQueue {
  QueueRecord* record = nullptr;
  std::span<std::byte> data;
};

struct MlaneHeartbeat {
  int64_t time = 0;  // of the last heartbeat, in seconds since 1970
  bool is_peer_alive = false;
};

/// An open channel. It is closed with its object.
struct MlaneChannel {
  std::unique_ptr<platform::SharedFile> memory;
  int32_t local = 0;
  int32_t peer = 0;
  uint32_t alignment_level = 0;
  ChannelQueue receiving;
  ChannelQueue sending;
  MlaneHeartbeat heartbeat;
  MlaneHead last_head{};  // of the last package received
  uint32_t receiving_thread = 0;
  uint32_t sending_thread = 0;
};

/// Must be called before the first channel is opened, and `mlane_global_fini` after the last one is
/// closed: once by each part of the process that uses channels.
void mlane_global_init();
void mlane_global_fini();

/// The file of a channel's memory, "ROOT\mlane_KEY". Makes its folder. Empty when it is too long.
std::string mlane_generate_path(int32_t key);
/// The name by which log messages call the memory of such a file.
std::string os_mmap_name_from_path(std::string path);

/// Joins the channel `key`, or makes it when its file is missing. The `send_size` of one end must
/// be the `recv_size` of the other. Sizes include 1,024 bytes that are not used.
MlaneResult mlane_channel_open_ex(std::unique_ptr<MlaneChannel>* channel, int32_t local,
                                  int32_t peer, int32_t key, int32_t send_size, int32_t recv_size);
/// The same with both sizes alike.
MlaneResult mlane_channel_open(std::unique_ptr<MlaneChannel>* channel, int32_t local, int32_t peer,
                               int32_t key, int32_t size);
/// The same with the addresses as texts, such as "10.0.0.1".
MlaneResult mlane_channel_open_by_str(std::unique_ptr<MlaneChannel>* channel,
                                      const std::string& local, const std::string& peer,
                                      int32_t key, int32_t size);

/// Tells the log when another thread than the last one sends or receives.
void NoteThread(const MlaneChannel& channel, const char* what, uint32_t* last);

}  // namespace pelmo::bus
