// Owns the helpers that a game gets through `OrvaPlatformFactory`.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>

#include "account/login_helper.h"
#include "game/game_helper.h"
#include "orva/platform.h"
#include "utils/platform_utils.h"

namespace pelmo {

class OrvaPlatformFactoryImpl final : public IOrvaPlatformFactory {
 public:
  IOrvaLoginHelper* LoginHelper() override { return closed_ ? nullptr : login_helper_.get(); }
  IOrvaGameHelper* GameHelper() override { return closed_ ? nullptr : game_helper_.get(); }
  IOrvaPlatformUtils* PlatformUtils() override { return closed_ ? nullptr : platform_utils_.get(); }

  /// From now on games get no helpers. Existing ones are never freed, since a game may have kept
  /// one.
  void CleanUp() {
    closed_ = true;
    platform_utils_->Shutdown();
  }
  /// Called in every frame with `TickCount`.
  void Update(uint64_t tick) {
    login_helper_->Update(tick);
    platform_utils_->Update(tick);
  }

  // For the library itself.
  const std::shared_ptr<OrvaLoginHelperImpl>& login_helper() const { return login_helper_; }
  const std::shared_ptr<OrvaGameHelperImpl>& game_helper() const { return game_helper_; }
  const std::shared_ptr<OrvaPlatformUtilsImpl>& platform_utils() const { return platform_utils_; }

 private:
  std::atomic<bool> closed_ = false;
  const std::shared_ptr<OrvaLoginHelperImpl> login_helper_ =
      std::make_shared<OrvaLoginHelperImpl>();
  const std::shared_ptr<OrvaGameHelperImpl> game_helper_ = std::make_shared<OrvaGameHelperImpl>();
  const std::shared_ptr<OrvaPlatformUtilsImpl> platform_utils_ =
      std::make_shared<OrvaPlatformUtilsImpl>();
};

}  // namespace pelmo
