/*
 * Checks both directions on the one shared instance, which has to be empty at the start.
 */
#include "account/id_switch.h"

#include <gtest/gtest.h>

namespace pelmo {
namespace {

TEST(IDSwitch, TranslatesBothWays) {
  OrvaIDSwitch& ids = OrvaIDSwitch::Instance();
  EXPECT_FALSE(ids.HasPairs());
  EXPECT_EQ(ids.GetRealOrvaID(12), 12u);
  EXPECT_EQ(ids.GetOrvaDisplayID(12), 0u);
  ids.AddPair(700002, 12);
  ids.AddPair(700001, 13);
  // Shares 12 with 700002, which is still the answer for 12 because its number is smaller.
  ids.AddPair(700003, 12);
  EXPECT_TRUE(ids.HasPairs());
  const struct {
    OrvaID id, real_id, display_id;
  } cases[] = {{700001, 700001, 13}, {13, 700001, 13}, {12, 700002, 12}, {7, 7, 0}, {0, 0, 0}};
  for (const auto& [id, real_id, display_id] : cases) {
    EXPECT_EQ(ids.GetRealOrvaID(id), real_id) << id;
    EXPECT_EQ(ids.GetOrvaDisplayID(id), display_id) << id;
  }
}

}  // namespace
}  // namespace pelmo
