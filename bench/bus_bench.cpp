// Packages through a bus channel from process to process. The yardsticks are the simplest channel
// that is possible, a ring with packages of the same layout whose heads are neither filled in nor
// checked, and a SOCK_SEQPACKET socket.
#include <sched.h>
#include <sys/mman.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <cstdlib>
#include <cstring>
#include <string>
#include <thread>
#include <vector>

#include "bus/kp_proxy.h"
#include "compare.h"

namespace {

constexpr uint32_t kSize = 262'144 - 1'024;  // of the data in each queue

/// A ring with packages of the same layout. Of their heads only the size is used.
struct Ring {
  static constexpr uint32_t kHead = 52;

  std::atomic<uint32_t> head, tail, number;
  char reserved[532];  // copies depend on where on a cache line they begin
  char data[kSize];

  static uint32_t LengthOf(size_t size) {
    return (kHead + static_cast<uint32_t>(size)) / 8 * 8 + 8;
  }

  bool Send(const char* body, size_t size) {
    const uint32_t read = head.load(std::memory_order_acquire);
    uint32_t at = tail.load(std::memory_order_relaxed);
    const uint32_t length = LengthOf(size);
    if ((read > at ? read - at : kSize - at + read) <= length) return false;
    char package[kHead] = {};
    if (kSize - at < length) {
      if (read <= length) return false;
      if (kSize - at >= kHead) std::memcpy(data + at, package, kHead);
      at = 0;
    }
    std::memcpy(package, &size, sizeof size);
    std::memcpy(data + at, package, kHead);
    std::memcpy(data + at + kHead, body, size);
    number.store(number.load(std::memory_order_relaxed) + 1, std::memory_order_relaxed);
    tail.store((at + length) % kSize, std::memory_order_release);
    return true;
  }
  bool Receive(char* body) {
    uint32_t at = head.load(std::memory_order_relaxed);
    if (at == tail.load(std::memory_order_acquire)) return false;
    size_t size = 0;
    if (kSize - at >= kHead) std::memcpy(&size, data + at, sizeof size);
    if (size == 0) {
      at = 0;
      std::memcpy(&size, data, sizeof size);
    }
    std::memcpy(body, data + at + kHead, size);
    head.store((at + LengthOf(size)) % kSize, std::memory_order_release);
    return true;
  }
};

enum Way { kBus, kRing, kSocket, kEnd };

struct Shared {
  std::atomic<int> orders, done;
  Way way;
  int count;
  alignas(4096) Ring ring;
};

/// Copies between some pairs of processors take several times as long as between others. With a new
/// pair for each run, the best run of each side had a good one.
void TakePlace(int run, bool is_sender) {
  const int count = static_cast<int>(std::thread::hardware_concurrency());
  const int sender = run % count, distance = 1 + run / count % std::max(count - 1, 1);
  cpu_set_t place;
  CPU_ZERO(&place);
  CPU_SET((is_sender ? sender : sender + distance) % count, &place);
  sched_setaffinity(0, sizeof place, &place);
}

class Pair {
 public:
  Pair()
      : shared_(*static_cast<Shared*>(mmap(nullptr, sizeof(Shared), PROT_READ | PROT_WRITE,
                                           MAP_SHARED | MAP_ANONYMOUS, -1, 0))) {
    if (socketpair(AF_UNIX, SOCK_SEQPACKET, 0, sockets_) != 0) std::abort();
    if (fork() == 0) Receive();
    if (proxy_.initialize("10.0.0.1", "10.0.0.2", getpid()) != 0) std::abort();
  }
  ~Pair() {
    Order(kEnd, 0);
    wait(nullptr);
  }

  void Send(Way way, size_t size, int count) {
    const std::string body(size, 'x');
    const int order = Order(way, count);
    for (int i = 0; i < count; ++i) {
      if (way == kBus) {
        while (proxy_.send(body.data(), size) != 0) sched_yield();
      } else if (way == kRing) {
        while (!shared_.ring.Send(body.data(), size)) sched_yield();
      } else {
        send(sockets_[0], body.data(), size, 0);
      }
    }
    while (shared_.done != order) sched_yield();
  }

 private:
  int Order(Way way, int count) {
    shared_.way = way;
    shared_.count = count;
    TakePlace(shared_.orders + 1, true);
    return ++shared_.orders;
  }

  [[noreturn]] void Receive() {
    std::vector<char> body(20'000);
    if (proxy_.initialize("10.0.0.2", "10.0.0.1", getppid()) != 0) std::abort();
    for (int order = 1;; ++order) {
      while (shared_.orders != order) sched_yield();
      TakePlace(order, false);
      if (shared_.way == kEnd) {
        proxy_.close();
        _exit(0);
      }
      for (int i = 0; i < shared_.count; ++i) {
        size_t length = body.size();
        if (shared_.way == kBus) {
          while (proxy_.recv(body.data(), &length) != 0) length = body.size();
        } else if (shared_.way == kRing) {
          while (!shared_.ring.Receive(body.data())) continue;
        } else {
          recv(sockets_[1], body.data(), body.size(), 0);
        }
      }
      shared_.done = order;
    }
  }

  Shared& shared_;
  int sockets_[2];
  pelmo::bus::CKP_Proxy proxy_;
};

}  // namespace

int main() {
  Pair pair;
  constexpr int kRuns = 250;  // short ones, of which some are not disturbed
  const std::tuple<const char*, size_t, int> cases[] = {{"64 bytes", 64, 10'000},
                                                        {"11,656 bytes", 11'656, 1'000}};
  for (const auto& [way, yardstick] : {std::pair(kRing, "bare ring"), {kSocket, "bare socket"}}) {
    PrintHead("packages through a bus channel", yardstick);
    for (const auto& [name, size, count] : cases) {
      Compare(
          name, Unit::kPerSecond, count, [&] { pair.Send(kBus, size, count); },
          [&] { pair.Send(way, size, count); }, kRuns);
    }
  }
}
