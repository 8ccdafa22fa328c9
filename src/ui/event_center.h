// Tells Lua functions, by their names, of events and of time that has passed.
//
// The functions may come back here: what they add or remove counts from the next event on.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <set>
#include <string>
#include <utility>

namespace pelmo {

class EventCenter {
 public:
  /// How Lua functions are called. Both answer whether the call went well.
  struct Lua {
    std::function<bool(const std::string& name, uint32_t event_id, const std::string& text)> event;
    std::function<bool(const std::string& name, uint32_t user_data, int32_t time)> interval;
  };

  explicit EventCenter(Lua lua) : lua_(std::move(lua)) {}

  void AddLuaListener(uint32_t event_id, const std::string& name);
  void RemoveLuaListener(uint32_t event_id, const std::string& name);
  void ClearLuaListeners() { listeners_.clear(); }
  /// Whether anybody listens.
  bool SendToLua(uint32_t event_id, const std::string& text);

  /// Every so many milliseconds, beginning now. Adding it again begins anew.
  void AddInterval(const std::string& name, uint32_t interval, uint32_t user_data);
  void RemoveInterval(const std::string& name, uint32_t user_data);
  /// Calls what is due. The time is in milliseconds; it may start again at 0 after 2^32.
  void Update(double now);

 private:
  struct Interval {
    double last_time = 0;
    uint32_t interval = 0;
  };

  const Lua lua_;
  std::map<uint32_t, std::set<std::string>> listeners_;
  std::map<std::pair<std::string, uint32_t>, Interval> intervals_;  // by function and user data
  double now_ = 0;
};

}  // namespace pelmo
