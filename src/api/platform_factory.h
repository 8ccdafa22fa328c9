// Owns the helpers that a game gets through `OrvaPlatformFactory`.
#pragma once

#include <memory>
#include <mutex>

#include "account/login_helper.h"
#include "orva/platform.h"

namespace pelmo {

class OrvaGameHelperImpl final : public IOrvaGameHelper {};
class OrvaPlatformUtilsImpl final : public IOrvaPlatformUtils {};

class OrvaPlatformFactoryImpl final : public IOrvaPlatformFactory {
 public:
  OrvaPlatformFactoryImpl()
      : login_helper_(std::make_shared<OrvaLoginHelperImpl>()),
        game_helper_(std::make_shared<OrvaGameHelperImpl>()),
        platform_utils_(std::make_shared<OrvaPlatformUtilsImpl>()) {}

  IOrvaLoginHelper* LoginHelper() override { return Get(login_helper_); }
  IOrvaGameHelper* GameHelper() override { return Get(game_helper_); }
  IOrvaPlatformUtils* PlatformUtils() override { return Get(platform_utils_); }

  /// From then on there are no helpers. Workers that still use one hold a reference of their own.
  void CleanUp() {
    Drop(login_helper_);
    Drop(game_helper_);
    Drop(platform_utils_);
  }

 private:
  template <class Helper>
  Helper* Get(const std::shared_ptr<Helper>& helper) {
    std::lock_guard lock(lock_);
    return helper.get();
  }
  template <class Helper>
  void Drop(std::shared_ptr<Helper>& helper) {
    std::shared_ptr<Helper> dropped;  // goes when the lock is free again
    std::lock_guard lock(lock_);
    dropped.swap(helper);
  }

  std::mutex lock_;  // the game may ask on one thread while it stops on another
  std::shared_ptr<OrvaLoginHelperImpl> login_helper_;
  std::shared_ptr<OrvaGameHelperImpl> game_helper_;
  std::shared_ptr<OrvaPlatformUtilsImpl> platform_utils_;
};

}  // namespace pelmo
