// The platform's notices about a player's time: general advice, hours online, and the end of the
// permitted time.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

namespace pelmo {

struct PopupNotice {
  uint32_t position = 0;  // 0 centre, 4 bottom right
  uint32_t width = 240;
  uint32_t height = 180;
  uint32_t duration = 60;
  std::string title;
  std::string desc;  // with markup
  std::string confirm_button;
};

/// `custom_param` is JSON, and may contain a text that replaces the usual one. Nothing for an
/// unknown type.
std::optional<PopupNotice> MakePopupNotice(uint32_t window_type, const std::string& custom_param);

}  // namespace pelmo
