#include "input.h"

#include <algorithm>
#include <utility>

namespace web {
namespace {

// Window messages
enum : uint32_t {
  kSetFocus = 0x7,
  kKillFocus = 0x8,
  kKeyDown = 0x100,
  kKeyUp = 0x101,
  kCharacter = 0x102,
  kWholeCharacter = 0x109,
  kMouseMove = 0x200,
  kMouseWheel = 0x20A
};

// The bits of held buttons and keys in commands
constexpr uint32_t kShift = 1, kControl = 4, kAlt = 8, kLeft = 256, kMiddle = 512, kRight = 1024;

struct Button {
  uint32_t message;
  int button;
  int clicks;  // 0 for a release
};
constexpr Button kButtons[] = {{0x201, 1, 1}, {0x202, 1, 0}, {0x203, 1, 2},
                               {0x204, 3, 1}, {0x205, 3, 0}, {0x206, 3, 2},
                               {0x207, 2, 1}, {0x208, 2, 0}, {0x209, 2, 2}};

struct NamedKey {
  uint32_t key;
  const char* name;
};
constexpr NamedKey kNamedKeys[] = {
    {0x08, "BackSpace"}, {0x09, "Tab"},         {0x0C, "Clear"},   {0x0D, "Return"},
    {0x10, "Shift_L"},   {0x11, "Control_L"},   {0x12, "Alt_L"},   {0x13, "Pause"},
    {0x14, "Caps_Lock"}, {0x1B, "Escape"},      {0x21, "Page_Up"}, {0x22, "Page_Down"},
    {0x23, "End"},       {0x24, "Home"},        {0x25, "Left"},    {0x26, "Up"},
    {0x27, "Right"},     {0x28, "Down"},        {0x2C, "Print"},   {0x2D, "Insert"},
    {0x2E, "Delete"},    {0x5B, "Super_L"},     {0x5C, "Super_R"}, {0x5D, "Menu"},
    {0x70, "F1"},        {0x71, "F2"},          {0x72, "F3"},      {0x73, "F4"},
    {0x74, "F5"},        {0x75, "F6"},          {0x76, "F7"},      {0x77, "F8"},
    {0x78, "F9"},        {0x79, "F10"},         {0x7A, "F11"},     {0x7B, "F12"},
    {0x90, "Num_Lock"},  {0x91, "Scroll_Lock"}, {0xA0, "Shift_L"}, {0xA1, "Shift_R"},
    {0xA2, "Control_L"}, {0xA3, "Control_R"},   {0xA4, "Alt_L"},   {0xA5, "Alt_R"}};

/// The characters of other keys on a US keyboard.
constexpr std::pair<uint32_t, char> kSigns[] = {
    {0x20, ' '}, {0x6A, '*'}, {0x6B, '+'},  {0x6D, '-'}, {0x6E, '.'},  {0x6F, '/'},
    {0xBA, ';'}, {0xBB, '='}, {0xBC, ','},  {0xBD, '-'}, {0xBE, '.'},  {0xBF, '/'},
    {0xC0, '`'}, {0xDB, '['}, {0xDC, '\\'}, {0xDD, ']'}, {0xDE, '\''}, {0xE2, '\\'}};

/// Returns 0 for a key without a character.
char SignOf(uint32_t key) {
  if (key >= '0' && key <= '9') return static_cast<char>(key);
  if (key >= 'A' && key <= 'Z') return static_cast<char>(key - 'A' + 'a');
  if (key >= 0x60 && key <= 0x69) return static_cast<char>(key - 0x60 + '0');  // number pad
  const auto* found = std::ranges::find(kSigns, key, &std::pair<uint32_t, char>::first);
  return found != std::end(kSigns) ? found->second : '\0';
}

const char* NameOf(uint32_t key) {
  const auto* found = std::ranges::find(kNamedKeys, key, &NamedKey::key);
  return found != std::end(kNamedKeys) ? found->name : nullptr;
}

Order Key(Json::Value key, bool is_down, uint32_t state) {
  key["down"] = is_down;
  key["state"] = state;
  return {"key", std::move(key)};
}

Json::Value Named(const char* name) {
  Json::Value key;
  key["key"] = name;
  return key;
}

Json::Value Written(uint32_t character) {
  Json::Value key;
  key["character"] = character;
  return key;
}

/// Converts the held buttons and keys in the low half of `flags`.
uint32_t Held(uint32_t flags) {
  constexpr std::pair<uint32_t, uint32_t> kFlags[] = {
      {0x1, kLeft}, {0x2, kRight}, {0x4, kShift}, {0x8, kControl}, {0x10, kMiddle}};
  uint32_t state = 0;
  for (const auto& [flag, held] : kFlags) state |= (flags & flag) != 0 ? held : 0;
  return state;
}

Json::Value Place(uint32_t place, uint32_t flags) {
  Json::Value values;
  values["x"] = static_cast<int16_t>(place);
  values["y"] = static_cast<int16_t>(place >> 16);
  values["state"] = Held(flags);
  return values;
}

}  // namespace

std::vector<Order> Input::Read(uint32_t message, uint32_t first, uint32_t second) {
  switch (message) {
    case kSetFocus:
    case kKillFocus: {
      *this = {};  // the keys are released while another window has the keyboard
      Json::Value values;
      values["focus"] = message == kSetFocus;
      return {{"focus", std::move(values)}};
    }
    case kKeyDown:
      return KeyDown(first);
    case kKeyUp:
      return KeyUp(first);
    case kCharacter:
    case kWholeCharacter:
      return Character(first, message == kWholeCharacter);
    case kMouseWheel: {
      Json::Value values = Place(second, first);
      values["steps"] = -static_cast<int16_t>(first >> 16) / 120.0;  // messages count upwards
      return {{"wheel", std::move(values)}};
    }
    default:
      break;
  }
  Json::Value values = Place(second, first);
  if (message != kMouseMove) {
    const auto* found = std::ranges::find(kButtons, message, &Button::message);
    if (found == std::end(kButtons)) return {};
    values["button"] = found->button;
    values["clicks"] = found->clicks;
  }
  return {{"mouse", std::move(values)}};
}

uint32_t Input::KeyState() const {
  return (shift_ ? kShift : 0) | (control_ ? kControl : 0) | (alt_ ? kAlt : 0);
}

std::vector<Order> Input::KeyDown(uint32_t key) {
  waiting_key_.reset();
  const char* name = NameOf(key);
  const char sign = SignOf(key);
  // With Control or Alt a key is a command. With both it writes the third character of a key.
  if (sign != 0 && control_ == alt_) {
    waiting_key_ = key;
    return {};
  }
  if (name == nullptr && sign == 0) return {};
  Json::Value seen = sign != 0 ? Written(static_cast<uint32_t>(sign)) : Named(name);
  std::erase_if(down_, [=](const auto& entry) { return entry.first == key; });  // may repeat
  down_.emplace_back(key, seen);
  const uint32_t state = KeyState();
  if (key == 0x10 || key == 0xA0 || key == 0xA1) shift_ = true;
  if (key == 0x11 || key == 0xA2 || key == 0xA3) control_ = true;
  if (key == 0x12 || key == 0xA4 || key == 0xA5) alt_ = true;
  return {Key(std::move(seen), true, state)};
}

std::vector<Order> Input::KeyUp(uint32_t key) {
  if (key == 0x10 || key == 0xA0 || key == 0xA1) shift_ = false;
  if (key == 0x11 || key == 0xA2 || key == 0xA3) control_ = false;
  if (key == 0x12 || key == 0xA4 || key == 0xA5) alt_ = false;
  const auto found = std::ranges::find(down_, key, [](const auto& entry) { return entry.first; });
  if (found == down_.end()) return {};  // the page never got the key
  Json::Value seen = std::move(found->second);
  down_.erase(found);
  return {Key(std::move(seen), false, KeyState())};
}

std::vector<Order> Input::Character(uint32_t unit, bool is_whole) {
  if (!is_whole && unit >= 0xD800 && unit < 0xDC00) {
    high_surrogate_ = unit;
    return {};
  }
  if (!is_whole && unit >= 0xDC00 && unit < 0xE000) {
    if (high_surrogate_ == 0) return {};
    unit = 0x10000 + ((std::exchange(high_surrogate_, 0) - 0xD800) << 10) + (unit - 0xDC00);
  }
  // Return, Tab and the like are sent as keys.
  if (unit < 0x20 || unit == 0x7F || unit > 0x10FFFF) return {};
  const uint32_t state = KeyState() & kShift;
  if (waiting_key_) {
    const uint32_t key = *std::exchange(waiting_key_, std::nullopt);
    std::erase_if(down_, [=](const auto& entry) { return entry.first == key; });
    down_.emplace_back(key, Written(unit));
    return {Key(Written(unit), true, state)};
  }
  return {Key(Written(unit), true, state), Key(Written(unit), false, state)};
}

}  // namespace web
