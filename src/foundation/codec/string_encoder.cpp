#include "codec/string_encoder.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <optional>

#include "codec/tea.h"

namespace pelmo {
namespace {

constexpr std::string_view kDefaultKeyText =
    "7.060606080808202020404040171717393939515151737373959595262626";

using Key = std::array<uint8_t, 16>;

constexpr Key KeyOf(std::string_view text) {
  Key key{};
  std::copy_n(text.begin(), std::min(text.size(), key.size()), key.begin());
  return key;
}

Key encoder_key = KeyOf(kDefaultKeyText);

}  // namespace

void SetStringEncoderKey(std::string_view key_text) { encoder_key = KeyOf(key_text); }

bool EncryptString(std::string* text) {
  if (text->empty()) return false;
  *text = TeaEncrypt(*text, encoder_key);
  return true;
}

bool DecryptString(std::string* text) {
  std::optional<std::string> plain = TeaDecrypt(*text, encoder_key);
  if (!plain) return false;
  *text = *std::move(plain);
  return true;
}

}  // namespace pelmo
