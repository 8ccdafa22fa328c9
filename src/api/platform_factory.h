// Owns the helpers that a game gets through `OrvaPlatformFactory`.
#pragma once

#include <memory>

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

  IOrvaLoginHelper* LoginHelper() override { return login_helper_.get(); }
  IOrvaGameHelper* GameHelper() override { return game_helper_.get(); }
  IOrvaPlatformUtils* PlatformUtils() override { return platform_utils_.get(); }

  /// From then on there are no helpers. Workers that still use one hold a reference of their own.
  void CleanUp() {
    login_helper_.reset();
    game_helper_.reset();
    platform_utils_.reset();
  }

 private:
  std::shared_ptr<OrvaLoginHelperImpl> login_helper_;
  std::shared_ptr<OrvaGameHelperImpl> game_helper_;
  std::shared_ptr<OrvaPlatformUtilsImpl> platform_utils_;
};

}  // namespace pelmo
