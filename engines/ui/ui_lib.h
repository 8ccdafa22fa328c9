// All controls of the process, and the clock that drives them.
#pragma once

#include <cstdint>
#include <map>
#include <memory>

#include "contract/vandu.h"
#include "controls.h"

namespace ui {

class UILib final : public Vandu::IUILib {
 public:
  static UILib& Instance();

  uint32_t GetComponentID() override { return Vandu::kUILib; }
  /// Makes a dialog and all that is in it; answers its number, 0 when it cannot be shown.
  int32_t RestoreFromXMLFile(const char16_t* file, int32_t) override;
  void ClearAll() override;
  int32_t DeleteControl(int32_t id) override;
  /// By name: of the newest dialog that has it.
  uint32_t GetControlID(const char16_t* name, int32_t) override;
  uint32_t GetControlIDbyCustomID(uint32_t custom_id) override;
  Vandu::IControl* GetControlPtr(int32_t id) override;
  Vandu::IUIClock* GetUIClock(int32_t) override;

  /// Tells controls of all that has happened on the screen.
  void Step();

 private:
  template <typename Condition>
  uint32_t FindLast(Condition condition) const;
  void Tell(uint32_t id, const Json::Value& event);

  std::map<uint32_t, std::unique_ptr<Control>> controls_;
  uint32_t last_id_ = 1;  // the root, which is nothing to see
};

}  // namespace ui
