#include "api/platform_api.h"

#include <chrono>
#include <mutex>
#include <thread>

#include "api/start_stop.h"
#include "base/exit_hook.h"
#include "base/log.h"
#include "core/sdk_global.h"
#include "http/transfer.h"
#include "platform/process.h"

namespace pelmo {
namespace {

constexpr std::chrono::milliseconds kStartMayTake{5000};
// The handler that a frame calls may be waiting for the thread that starts or stops the library.
constexpr std::chrono::milliseconds kFrameMayTake{1000};

/// The answer holds the lock, unless another thread has kept it for longer than `limit`.
std::unique_lock<std::recursive_mutex> LockWithin(std::recursive_mutex& mutex,
                                                  std::chrono::milliseconds limit) {
  std::unique_lock lock(mutex, std::defer_lock);
  const auto end = std::chrono::steady_clock::now() + limit;
  while (!lock.try_lock() && std::chrono::steady_clock::now() < end) {
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  return lock;
}

}  // namespace

OrvaPlatformAPIImpl& OrvaPlatformAPIImpl::Instance() {
  static OrvaPlatformAPIImpl& api = *new OrvaPlatformAPIImpl;
  return api;
}

/// Start and stop take turns, whichever threads they are called on.
bool OrvaPlatformAPIImpl::OrvaInitialize(OrvaGameID game_id,
                                         const OrvaArray<OrvaBaseString>& arguments) {
  if (finalized_) return false;
  std::lock_guard turn(life_lock_);
  HookProcess();
  if (finalized_ || process_ends_) return false;
  const auto no_frame = LockWithin(frame_lock_, kFrameMayTake);
  return Start(game_id, arguments);
}

void OrvaPlatformAPIImpl::HookProcess() {
  static std::once_flag hook;
  std::call_once(hook, [] {
    // A copy of the process that `fork` makes has none of the library's threads, and may have
    // inherited locks that these threads held. So the library counts as finalized there, and the
    // exit of the copy waits for nobody.
    platform::InForkedChild([] { Instance().finalized_ = Instance().process_ends_ = true; });
    if (!HoldExit([] { Instance().OnExit(); })) Instance().process_ends_ = true;
    AtLibraryExit(ExitStep::kEndStart, [] { Instance().OnExit(); });
    AtLibraryExit(ExitStep::kCloseServices, EndTransfers);
  });
  OwnLibraryExit();
}

/// Lets a start, a stop and a frame on other threads end before the process does. The waits have
/// limits, since such a thread may itself be waiting for the thread that ends the process.
void OrvaPlatformAPIImpl::OnExit() {
  if (process_ends_) return;
  const auto turn = LockWithin(life_lock_, kStartMayTake);
  process_ends_ = true;
  const auto no_frame = LockWithin(frame_lock_, kFrameMayTake);
}

bool OrvaPlatformAPIImpl::Start(OrvaGameID game_id, const OrvaArray<OrvaBaseString>& arguments) {
  platform::OpenStandardStreams();
  StartLog();
  ORVA_LOG(kTrace, "[OrvaPlatformAPIImpl]OrvaInitialize, game_id = {}", game_id);
  if (!StartWindows()) return false;
  ReadArguments(arguments);
  StartServices(game_id, factory_);
  return true;
}

void OrvaPlatformAPIImpl::ReadArguments(const OrvaArray<OrvaBaseString>& arguments) {
  OrvaSDKGlobal& global = OrvaSDKGlobal::Instance();
  bool dev_mode = false, moc_mode = global.IsMocMode();
  for (const OrvaBaseString& argument : arguments) {
    if (argument == "--orva_dev_mode" || argument == "--orva_debug_mode") {
      ORVA_LOG(kTrace, "[OrvaPlatformAPIImpl]OrvaInitialize, is dev mode");
      dev_mode = true;
    } else if (argument == "--orva_moc_mode") {
      ORVA_LOG(kTrace, "[OrvaPlatformAPIImpl]OrvaInitialize, is moc mode");
      moc_mode = true;
    }
  }
  global.SetModes(dev_mode, moc_mode);
}

/// Leaves the frame out while another thread starts or stops the library, or runs a frame.
void OrvaPlatformAPIImpl::OrvaFireEvents() {
  if (finalized_) return;
  const std::unique_lock frame(frame_lock_, std::try_to_lock);
  if (frame && !process_ends_) Pump(factory_);
}

void OrvaPlatformAPIImpl::OrvaFinalize() {
  if (finalized_) return;
  std::lock_guard turn(life_lock_);
  if (finalized_.exchange(true) || process_ends_) return;
  const auto no_frame = LockWithin(frame_lock_, kFrameMayTake);
  Stop();
}

void OrvaPlatformAPIImpl::Stop() {
  StopWindows();
  factory_.CleanUp();
  StopServices();
  StopLog();
}

}  // namespace pelmo
