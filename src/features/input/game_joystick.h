// Game controllers: what is known of those that are attached, and the range of their axes.
//
// Nothing uses this yet. Code that reads controllers would list them with `DIEnumDevicesCallback`,
// open them into `devices`, and list the parts of each with `EnumObjectsCallback`.
#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

namespace pelmo {

/// An opened controller; closed with this object.
class IGameController {
 public:
  virtual ~IGameController() = default;
  /// Lets other programs use the controller.
  virtual void Unacquire() = 0;
  /// False (last error) when the controller refuses.
  virtual bool SetAxisRange(uint32_t axis, int32_t minimum, int32_t maximum) = 0;
};

struct ControllerInstance {
  struct Id {
    uint32_t first = 0;
    uint16_t second = 0, third = 0;
    std::array<uint8_t, 8> rest{};
  };
  Id instance;
  uint32_t product = 0;  // its number in the upper half, its vendor's in the lower
  std::string instance_name, product_name;
  uint32_t type = 0;
};

struct ControllerObject {
  uint32_t id = 0;
  bool is_axis = false;
};

enum class ControllerKind : uint32_t { kOther = 0, kPlayStation = 1, kXbox = 2 };

struct OrvaGameJoyStick {
  struct Record {
    ControllerInstance::Id instance;
    uint32_t product = 0;
    ControllerKind kind = ControllerKind::kOther;
  };

  ~OrvaGameJoyStick() { ReleaseDevices(); }
  void ReleaseDevices();

  std::vector<std::unique_ptr<IGameController>> devices;
  std::vector<Record> records;
  std::vector<uint32_t> products;
  int32_t axis_maximum = 0, axis_minimum = 0;
  int32_t current_device = -1;  // the device whose parts are being listed
};

/// Both answer whether the listing should go on.
bool DIEnumDevicesCallback(const ControllerInstance& instance, OrvaGameJoyStick* joystick);
bool EnumObjectsCallback(const ControllerObject& object, OrvaGameJoyStick* joystick);

class OrvaGameKeyEventMgr {
 public:
  virtual ~OrvaGameKeyEventMgr() = default;

 private:
  OrvaGameJoyStick joystick_;
};

/// The names of keys and the actions that they stand for.
class OrvaGameKeySetMgr {
 public:
  virtual ~OrvaGameKeySetMgr() = default;

 private:
  struct KeySet {
    std::string name;
    std::map<uint32_t, uint32_t> keys;
  };
  std::map<uint32_t, std::vector<KeySet>> key_sets_;
  std::u16string name_;
};

}  // namespace pelmo
