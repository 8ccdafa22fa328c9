#include "base/application.h"

#include <gtest/gtest.h>

namespace pelmo {
namespace {

TEST(Application, FileVersionIsOneNumber) {
  EXPECT_EQ(Application::FileVersion(), 0x0002'0003'0028'0005u) << "common_test.cpp sets 2.3.40.5";
}

}  // namespace
}  // namespace pelmo
