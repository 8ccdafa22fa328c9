#include "input/game_joystick.h"

#include <gmock/gmock.h>

namespace pelmo {
namespace {

using ::testing::ElementsAre;

struct Controller final : IGameController {
  explicit Controller(std::vector<std::string>* notes) : calls(notes) {}
  ~Controller() override { calls->push_back("closed"); }
  void Unacquire() override { calls->push_back("let go"); }
  bool SetAxisRange(uint32_t axis, int32_t minimum, int32_t maximum) override {
    calls->push_back(std::to_string(axis) + ": " + std::to_string(minimum) + " to " +
                     std::to_string(maximum));
    return axis != 13;
  }
  std::vector<std::string>* const calls;
};

TEST(GameJoystick, KnowsItsControllersByTheirNumbers) {
  OrvaGameJoyStick joystick;
  for (const uint32_t product : {0x02EA045Eu, 0x09CC054Cu, 0x045E02EAu}) {
    EXPECT_TRUE(DIEnumDevicesCallback({.product = product}, &joystick));
  }
  EXPECT_TRUE(DIEnumDevicesCallback({}, nullptr));
  EXPECT_THAT(joystick.products, ElementsAre(0x02EA045E, 0x09CC054C, 0x045E02EA));
  std::vector<ControllerKind> kinds;
  for (const auto& record : joystick.records) kinds.push_back(record.kind);
  EXPECT_THAT(kinds, ElementsAre(ControllerKind::kXbox, ControllerKind::kPlayStation,
                                 ControllerKind::kOther));
}

TEST(GameJoystick, GivesTheAxesOfTheCurrentDeviceTheirRangeAndClosesIt) {
  std::vector<std::string> calls;
  {
    OrvaGameJoyStick joystick{.axis_maximum = 100, .axis_minimum = -100};
    joystick.devices.push_back(std::make_unique<Controller>(&calls));
    joystick.devices.push_back(nullptr);
    for (const int32_t without : {-1, 1, 2}) {
      joystick.current_device = without;
      EXPECT_TRUE(EnumObjectsCallback({.id = 1, .is_axis = true}, &joystick));
    }
    joystick.current_device = 0;
    EXPECT_TRUE(EnumObjectsCallback({.id = 2, .is_axis = false}, &joystick));
    EXPECT_TRUE(EnumObjectsCallback({.id = 3, .is_axis = true}, &joystick));
    EXPECT_FALSE(EnumObjectsCallback({.id = 13, .is_axis = true}, &joystick));
  }
  EXPECT_THAT(calls, ElementsAre("3: -100 to 100", "13: -100 to 100", "let go", "closed"));
}

}  // namespace
}  // namespace pelmo
