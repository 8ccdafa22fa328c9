// The configuration of the windows: where scripts and layouts lie in the archive, and the numbers
// of the controls.
//
//   <UIConfig ScriptRoot="qmf_ui\lua_script\" LayoutRoot="qmf_ui\layout\"/>
//   <Name2ID><Control Name="login" ID="1001"/></Name2ID>
#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "contract/vandu.h"

namespace ui {

/// All users share one object, although the library releases it after each use.
class UIConfig final : public Vandu::IUIConfig {
 public:
  static UIConfig& Instance();

  uint32_t GetComponentID() override { return Vandu::kUIConfig; }
  void SetUIConfigFile(const char16_t* path) override;
  void SetName2IDFileRootPath(const char16_t* path) override;
  int32_t GetScriptRootPath(char16_t* buffer, int32_t size) override;

  const std::string& script_root() const { return script_root_; }
  const std::string& layout_root() const { return layout_root_; }
  /// Returns 0 for a control that the configuration doesn't list.
  uint32_t CustomIdOf(const std::string& control) const;

 private:
  std::string script_root_;
  std::string layout_root_;
  std::map<std::string, uint32_t> custom_ids_;
};

}  // namespace ui
