// Translates window messages about mouse and keys into commands for a page.
#pragma once

#include <json/value.h>

#include <cstdint>
#include <optional>
#include <vector>

namespace web {

/// A command for the program that draws the page.
struct Order {
  const char* command = nullptr;
  Json::Value values;
};

class Input {
 public:
  /// Returns nothing for a message that pages don't need, or that is only complete with the next
  /// one.
  std::vector<Order> Read(uint32_t message, uint32_t first, uint32_t second);

 private:
  std::vector<Order> KeyDown(uint32_t key);
  std::vector<Order> KeyUp(uint32_t key);
  std::vector<Order> Character(uint32_t unit, bool is_whole);

  uint32_t KeyState() const;

  bool shift_ = false, control_ = false, alt_ = false;
  std::optional<uint32_t> waiting_key_;                 // pressed; its character comes next
  std::vector<std::pair<uint32_t, Json::Value>> down_;  // held keys, as they were sent to the page
  uint32_t high_surrogate_ = 0;
};

}  // namespace web
