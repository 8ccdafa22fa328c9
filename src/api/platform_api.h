// The object behind the library's seven functions. It owns the factory; start_stop.h has everything
// that starts, is pumped and stops.
#pragma once

#include <atomic>
#include <mutex>

#include "api/platform_factory.h"
#include "orva/platform.h"

namespace pelmo {

class OrvaPlatformAPIImpl {
 public:
  static OrvaPlatformAPIImpl& Instance();

  bool OrvaInitialize(OrvaGameID game_id, const OrvaArray<OrvaBaseString>& arguments);
  void OrvaFireEvents();
  void OrvaFinalize();

  IOrvaPlatformFactory* GetPlatformFactory() { return &factory_; }

 private:
  OrvaPlatformAPIImpl() = default;
  void HookProcess();
  void OnExit();
  bool Start(OrvaGameID game_id, const OrvaArray<OrvaBaseString>& arguments);
  void Stop();
  void ReadArguments(const OrvaArray<OrvaBaseString>& arguments);

  OrvaPlatformFactoryImpl factory_;
  std::atomic<bool> finalized_ = false;
  std::atomic<bool> process_ends_ = false;

  // A thread may take its locks again: a handler that a frame calls may stop the library, and a
  // start may end the process.
  std::recursive_mutex life_lock_;   // held by a start or a stop; taken before `frame_lock_`
  std::recursive_mutex frame_lock_;  // held by a frame, and by a start or a stop
};

}  // namespace pelmo
