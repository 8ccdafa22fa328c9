#include "platform/random.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <thread>
#include <vector>

namespace pelmo::platform {
namespace {

TEST(Random, DiffersBetweenThreadsAndCoversItsRange) {
  const auto draw = [] {
    std::vector<uint32_t> numbers(10'000);
    std::ranges::generate(numbers, SmallRandom);
    return numbers;
  };
  std::vector<uint32_t> other;
  std::thread([&] { other = draw(); }).join();
  const std::vector<uint32_t> own = draw();
  EXPECT_NE(own, other);
  const auto [least, most] = std::ranges::minmax(own);
  EXPECT_LT(least, 100u);
  EXPECT_GT(most, 32'667u);
  EXPECT_LE(most, 32'767u);

  const auto guid = NewGuid();
  EXPECT_EQ(guid[6] >> 4, 4);
  EXPECT_EQ(guid[8] >> 6, 2);
  EXPECT_NE(guid, NewGuid());
}

}  // namespace
}  // namespace pelmo::platform
