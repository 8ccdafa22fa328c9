#include "input/game_joystick.h"

#include "base/log.h"
#include "platform/error.h"

namespace pelmo {
namespace {

ControllerKind KindOf(uint32_t product) {
  switch (product) {
    case 0x02EA045E:
      return ControllerKind::kXbox;
    case 0x09CC054C:
      return ControllerKind::kPlayStation;
    default:
      return ControllerKind::kOther;
  }
}

}  // namespace

void OrvaGameJoyStick::ReleaseDevices() {
  for (const auto& device : devices) {
    if (device) device->Unacquire();
  }
  devices.clear();
  records.clear();
  products.clear();
}

bool DIEnumDevicesCallback(const ControllerInstance& instance, OrvaGameJoyStick* joystick) {
  if (joystick != nullptr) {
    joystick->records.push_back({instance.instance, instance.product, KindOf(instance.product)});
    joystick->products.push_back(instance.product);
  }
  ORVA_LOG(kTrace,
           "[OrvaGameJoyStick][DIEnumDevicesCallback]Call,name:{}, product : {}, GUID : {:04x} - "
           "{:02x} - {:02x}, type : {:x}",
           instance.instance_name, instance.product_name, instance.instance.first,
           instance.instance.second, instance.instance.third, instance.type);
  return true;
}

bool EnumObjectsCallback(const ControllerObject& object, OrvaGameJoyStick* joystick) {
  if (!object.is_axis || joystick == nullptr || joystick->current_device < 0) return true;
  const auto current = static_cast<size_t>(joystick->current_device);
  if (current >= joystick->devices.size() || !joystick->devices[current]) return true;
  if (joystick->devices[current]->SetAxisRange(object.id, joystick->axis_minimum,
                                               joystick->axis_maximum)) {
    return true;
  }
  return ORVA_FAIL(
      false, "[OrvaGameJoyStick][EnumObjectsCallback],dxinput_device->SetProperty Failed Error:{}",
      platform::LastError());
}

}  // namespace pelmo
