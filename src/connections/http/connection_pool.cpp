#include "http/connection_pool.h"

#include <utility>

#include "http/curl_library.h"
#include "platform/thread.h"

namespace pelmo {
namespace {

using Pool = std::shared_ptr<ConnectionPool>;

Guarded<Pool>& CurrentPool() {
  static auto& pool = *new Guarded<Pool>(std::make_shared<ConnectionPool>());
  return pool;
}

}  // namespace

void CloseConnections::operator()(CURLM* multi) const {
  platform::BlockPipeSignal block;  // closing a TLS connection writes to it
  curl_multi_cleanup(multi);
}

Pool ConnectionPool::Current() {
  return CurrentPool().With([](Pool& pool) {
    if (pool->process_ != platform::CurrentProcessId()) {
      // This process is a copy that `fork` made, and the connections belong to the original. So the
      // old pool is never destroyed: closing a TLS connection here would end the original's one.
      new Pool(std::exchange(pool, std::make_shared<ConnectionPool>()));
    }
    return pool;
  });
}

Connections ConnectionPool::Take() {
  Connections connections = kept_.With([](std::vector<Connections>& kept) {
    if (kept.empty()) return Connections();
    Connections last = std::move(kept.back());
    kept.pop_back();
    return last;
  });
  return connections ? std::move(connections) : Connections(curl_multi_init());
}

void ConnectionPool::Keep(Connections connections) {
  constexpr size_t kMostKept = 8;  // one for each worker
  kept_.With([&](std::vector<Connections>& kept) {
    if (kept.size() < kMostKept) kept.push_back(std::move(connections));
  });
}

void CloseKeptConnections() {
  const Pool old = ConnectionPool::Current();
  CurrentPool().Set(std::make_shared<ConnectionPool>());
  old->kept_.Set({});
}

}  // namespace pelmo
