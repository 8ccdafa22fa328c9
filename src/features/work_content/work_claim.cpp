/*
 * Keeps the claims of this process in one list, in order of arrival, under one mutex. The oldest
 * claim to a work is the one that may use the folder; later ones wait until the destructors of
 * those before them have removed them and woken the waiters. Against other processes a folder lock
 * is held, which is passed on by sharing it.
 */
#include "work_content/work_claim.h"

#include <algorithm>
#include <condition_variable>
#include <mutex>
#include <vector>

#include "base/common.h"
#include "platform/error.h"
#include "tasks/stop.h"
#include "tasks/task.h"

namespace pelmo {

/// The claims of this process, oldest first.
struct WorkClaim::Claims {
  std::mutex lock;
  std::condition_variable_any changed;
  std::vector<const WorkClaim*> all;

  static Claims& Instance() {
    static auto& claims = *new Claims;
    return claims;
  }

  // This and `Find` expect the caller to hold `lock`. `Find` returns the oldest claim, as new ones
  // are appended.
  bool Has(OrvaSpaceWorkID work, Holder holder) const {
    return std::ranges::any_of(all, [&](const WorkClaim* claim) {
      return claim->work_ == work && claim->holder_ == holder;
    });
  }
  const WorkClaim* Find(OrvaSpaceWorkID work) const {
    const auto found = std::ranges::find(all, work, &WorkClaim::work_);
    return found != all.end() ? *found : nullptr;
  }

  /// False when the library stops before the condition holds.
  template <typename Condition>
  bool Wait(std::unique_lock<std::mutex>& held, const Condition& condition) {
    if (condition()) return true;
    const WaitsForOthers mark;
    return changed.wait(held, LibraryStop(), condition);
  }
};

std::unique_ptr<WorkClaim> WorkClaim::Take(OrvaSpaceWorkID work, const std::string& work_folder) {
  Claims& claims = Claims::Instance();
  std::lock_guard lock(claims.lock);
  // Only `kRun` refuses. Behind an ending run or a short task the new claim is queued, and being a
  // `kRun` itself, it keeps further runs away while it waits.
  return claims.Has(work, Holder::kRun) ? nullptr : Make(work, work_folder, Holder::kRun);
}

std::unique_ptr<WorkClaim> WorkClaim::TakeBriefly(OrvaSpaceWorkID work,
                                                  const std::string& work_folder) {
  Claims& claims = Claims::Instance();
  std::unique_lock lock(claims.lock);
  const auto has_no_short_task = [&] { return !claims.Has(work, Holder::kShortTask); };
  // Once no short task is left, any claim found belongs to a run, even one that is ending or
  // waiting, and the task gives way.
  if (!claims.Wait(lock, has_no_short_task) || claims.Find(work) != nullptr) return nullptr;
  return Make(work, work_folder, Holder::kShortTask);
}

std::unique_ptr<WorkClaim> WorkClaim::Make(OrvaSpaceWorkID work, const std::string& folder,
                                           Holder holder) {
  Claims& claims = Claims::Instance();
  std::shared_ptr<platform::FolderLock> lock;
  const WorkClaim* earlier = claims.Find(work);
  // The lock is shared because taking it a second time would fail while the earlier claim has it.
  if (earlier != nullptr && earlier->folder_ == folder) {
    lock = earlier->lock_;
  } else if (!folder.empty() && Common::CreateDirectoryRecursively(folder)) {
    lock = platform::FolderLock::Take(folder);
    // Only a folder that somebody else holds refuses the claim. After other failures it goes on
    // without a lock.
    if (!lock && platform::LastError() == platform::kSharingViolation) return nullptr;
  }
  std::unique_ptr<WorkClaim> claim(new WorkClaim(work, folder, holder, std::move(lock)));
  claims.all.push_back(claim.get());
  return claim;
}

WorkClaim::~WorkClaim() {
  Claims& claims = Claims::Instance();
  std::lock_guard lock(claims.lock);
  // Released while the mutex is held. Otherwise a `Take` could find the list free and still meet
  // the old folder lock.
  lock_.reset();
  std::erase(claims.all, this);
  claims.changed.notify_all();
}

void WorkClaim::SetHolder(Holder holder) {
  std::lock_guard lock(Claims::Instance().lock);
  // Nobody has to be woken, since no awaited condition can become true through a later kind.
  holder_ = std::max(holder_, holder);
}

bool WorkClaim::IsWaiting() const {
  Claims& claims = Claims::Instance();
  std::lock_guard lock(claims.lock);
  return claims.Find(work_) != this;
}

bool WorkClaim::Await() const {
  Claims& claims = Claims::Instance();
  std::unique_lock lock(claims.lock);
  return claims.Wait(lock, [&] { return claims.Find(work_) == this; });
}

}  // namespace pelmo
