// Calls Lua functions by name, when an event is sent and at regular intervals.
//
// The functions may add and remove listeners and intervals; this takes effect with the next event.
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
  /// Functions that call a Lua function. They return whether the call succeeded.
  struct Lua {
    std::function<bool(const std::string& name, uint32_t event_id, const std::string& text)> event;
    std::function<bool(const std::string& name, uint32_t user_data, int32_t time)> interval;
  };

  explicit EventCenter(Lua lua) : lua_(std::move(lua)) {}

  void AddLuaListener(uint32_t event_id, const std::string& name);
  void RemoveLuaListener(uint32_t event_id, const std::string& name);
  void ClearLuaListeners() { listeners_.clear(); }
  /// False when nobody listens to the event.
  bool SendToLua(uint32_t event_id, const std::string& text);

  /// Calls a function every `interval` milliseconds from now on. Adding it again restarts the
  /// interval.
  void AddInterval(const std::string& name, uint32_t interval, uint32_t user_data);
  void RemoveInterval(const std::string& name, uint32_t user_data);
  /// Calls the functions whose time has come. `now` is in milliseconds, and may start again at 0
  /// after 2^32.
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
