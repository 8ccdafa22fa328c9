// Packages through a game pipe, against a bare loop over a SOCK_SEQPACKET socket. In both cases one
// process sends and another one counts what arrives. Then the memory that both ends hold while
// 10,000 small packages wait for a host that does not pump.
#include <sched.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <memory>
#include <numeric>
#include <random>
#include <thread>
#include <vector>

#include "compare.h"
#include "core/sdk_global.h"
#include "link/named_pipe_mgr.h"
#include "sdk/modules/orva_protocol/orva_game_message.pb.h"
#include "tasks/task.h"

namespace {

using namespace orva::orva_game_protocol;
using pelmo::NamedPipeMgr;

constexpr uint32_t kPipeId = pelmo::kLastGamePipe + 1;

/// The next job of the receiving process, which answers with a number when the job is done.
enum class Job { kPlain, kPipe, kMemory };
struct Order {
  Job job;
  int count;
  int under_way;  // packages that the sender has not heard of; 0: as many as it likes
  unsigned places = 0;
};

[[noreturn]] void Fail(const char* what) {
  std::fprintf(stderr, "link_bench: %s\n", what);
  std::exit(1);
}

/// Memory of this process that is in use, in KiB.
long ResidentKiB() {
  long size = 0, resident = 0;
  FILE* file = std::fopen("/proc/self/statm", "r");
  if (file == nullptr || std::fscanf(file, "%ld %ld", &size, &resident) != 2) Fail("no statm");
  std::fclose(file);
  return resident * sysconf(_SC_PAGESIZE) / 1024;
}

/// Gives each thread of this process a processor. Copies between some pairs of processors take four
/// times as long as between others, and threads tend to stay where they are: with new places for
/// each run, the best run of each side had good ones.
void TakePlaces(unsigned places, bool sender) {
  std::vector<int> processors(std::thread::hardware_concurrency());
  std::iota(processors.begin(), processors.end(), 0);
  std::shuffle(processors.begin(), processors.end(), std::minstd_rand(places));
  if (!sender) std::ranges::reverse(processors);
  size_t next = 0;
  for (const auto& thread : std::filesystem::directory_iterator("/proc/self/task")) {
    cpu_set_t place;
    CPU_ZERO(&place);
    CPU_SET(processors[next++ % processors.size()], &place);
    sched_setaffinity(std::stoi(thread.path().filename()), sizeof place, &place);
  }
}

struct Sockets {
  int orders[2];
  int data[2];

  Sockets() {
    if (socketpair(AF_UNIX, SOCK_SEQPACKET, 0, orders) ||
        socketpair(AF_UNIX, SOCK_SEQPACKET, 0, data)) {
      Fail("no sockets");
    }
    const int size = 1'024'000;  // as a game pipe has
    setsockopt(data[0], SOL_SOCKET, SO_SNDBUF, &size, sizeof size);
  }
};

OrvaGameMessage Package(size_t size) {
  OrvaGameMessage package;
  package.set_cmd(ORVA_GT_GAME_INITIALIZE_RESULT);
  OrvaCsProtocolRequest& request = *package.mutable_cs_protocol_request();
  request.set_game_id(2000123);
  request.set_method("Bench");
  request.set_data("");
  request.set_data(std::string(size - package.ByteSizeLong() - 4, 'x'));
  return package;
}

// The receiving process

/// Counts what arrives, and tells the sender where it waits for that.
class Counter final : public pelmo::INamedPipeListener {
 public:
  explicit Counter(int orders) : orders_(orders) {}

  void Begin(const Order& order) {
    order_ = order;
    packages_ = 0;
  }
  void Add() {
    ++packages_;
    if (order_.under_way != 0 && packages_ % (order_.under_way / 2) == 0) send(orders_, "", 1, 0);
  }
  bool IsDone() const { return packages_ == order_.count; }

  void OnReceiveGamePackage(uint32_t, const OrvaGameMessage&) override { Add(); }

 private:
  const int orders_;
  Order order_{};
  int packages_ = 0;
};

void PumpUntilDone(const Counter& counter) {
  while (!counter.IsDone()) {
    pelmo::Async_task_mgr::Instance().RunMainThreadTasks();
    std::this_thread::yield();
  }
}

int Receive(const Sockets& sockets) {
  auto counter = std::make_shared<Counter>(sockets.orders[1]);
  NamedPipeMgr::Instance().AddListener(counter);
  std::vector<char> buffer(102'400);
  for (Order order; recv(sockets.orders[1], &order, sizeof order, 0) == sizeof order;) {
    long answer = 0;
    const long before = ResidentKiB();
    TakePlaces(order.places, false);
    counter->Begin(order);
    if (!NamedPipeMgr::Instance().AddPipe(kPipeId, pelmo::PipeRole::kGuest)) Fail("no pipe");
    if (order.job == Job::kPlain) {
      for (; !counter->IsDone(); counter->Add()) {
        recv(sockets.data[1], buffer.data(), buffer.size(), 0);
      }
    }
    if (order.job == Job::kMemory) {
      std::this_thread::sleep_for(std::chrono::seconds(1));  // a host that does not pump
      answer = ResidentKiB() - before;
    }
    PumpUntilDone(*counter);
    send(sockets.orders[1], &answer, sizeof answer, 0);
  }
  return 0;
}

// The sending process

class Sender {
 public:
  explicit Sender(const Sockets& sockets) : sockets_(sockets) {}

  void CompareAt(const char* name, size_t size, int count, int under_way = 0) {
    constexpr int kRuns = 25;  // so that both sides have good places once
    const OrvaGameMessage package = Package(size);
    const std::string bytes = package.SerializeAsString();
    Compare(
        name, Unit::kPerSecond, count,
        [&] {
          Begin({Job::kPipe, count, under_way});
          SendPackages(package);
          End();
        },
        [&] {
          Begin({Job::kPlain, count, under_way});
          for (int i = 0; i < count; ++i) {
            WaitForReceiver(i);
            send(sockets_.data[0], bytes.data(), bytes.size(), 0);
          }
          End();
        },
        kRuns);
  }

  void PrintMemory(int count) {
    Begin({Job::kMemory, count, 0});
    const long before = ResidentKiB();
    SendPackages(Package(200));
    const long here = ResidentKiB() - before;
    const long there = End();
    fmt::print(
        "\n{} packages of 200 bytes wait: {} KiB more at the sender, {} KiB at the receiver\n",
        count, here, there);
  }

 private:
  void Begin(const Order& order) {
    order_ = order;
    order_.places = ++places_;
    TakePlaces(places_, true);
    send(sockets_.orders[0], &order_, sizeof order_, 0);
  }
  void WaitForReceiver(int sent) {
    const int step = order_.under_way / 2;
    char byte;
    if (step != 0 && sent % step == 0 && sent > step) recv(sockets_.orders[0], &byte, 1, 0);
  }
  long End() {
    long answer = 0;
    ssize_t size;
    do {
      size = recv(sockets_.orders[0], &answer, sizeof answer, 0);
    } while (size == 1);  // the last packages
    if (size != sizeof answer) Fail("no receiver");
    return answer;
  }
  void SendPackages(const OrvaGameMessage& package) {
    NamedPipeMgr& pipes = NamedPipeMgr::Instance();
    while (!pipes.IsPipeAvailable(kPipeId)) std::this_thread::yield();
    for (int i = 0; i < order_.count; ++i) {
      WaitForReceiver(i);
      if (!pipes.SendPackage(kPipeId, package)) Fail("a package is refused");
    }
  }

  const Sockets& sockets_;
  Order order_{};
  unsigned places_ = 0;
};

}  // namespace

int main() {
  setenv("ORVA_SCOPE", ("orva-bench-" + std::to_string(getpid())).c_str(), 1);
  const Sockets sockets;
  const pid_t receiver = fork();
  if (receiver == 0) {
    close(sockets.orders[0]);
    return Receive(sockets);
  }
  close(sockets.orders[1]);
  if (!NamedPipeMgr::Instance().AddPipe(kPipeId)) Fail("no pipe");

  Sender sender(sockets);
  sender.PrintMemory(10'000);
  PrintHead("packages from process to process", "bare socket");
  sender.CompareAt("200 bytes", 200, 100'000);
  sender.CompareAt("100 KB, 20 under way", 100'000, 5'000, 20);
  close(sockets.orders[0]);
  waitpid(receiver, nullptr, 0);
}
