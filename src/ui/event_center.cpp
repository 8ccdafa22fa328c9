#include "ui/event_center.h"

#include <vector>

#include "base/log.h"
#include "base/redact.h"

namespace pelmo {
namespace {

const char* Outcome(bool success) { return success ? "success" : "failed"; }

}  // namespace

void EventCenter::AddLuaListener(uint32_t event_id, const std::string& name) {
  if (name.empty()) return;
  listeners_[event_id].insert(name);
  ORVA_LOG(kTrace, "[EventCenter] AddLuaListener: event_id={}, callback={}", event_id, name);
}

void EventCenter::RemoveLuaListener(uint32_t event_id, const std::string& name) {
  auto found = listeners_.find(event_id);
  if (found == listeners_.end()) return;
  found->second.erase(name);
  if (found->second.empty()) listeners_.erase(found);
  ORVA_LOG(kTrace, "[EventCenter] RemoveLuaListener: event_id={}, callback={}", event_id, name);
}

bool EventCenter::SendToLua(uint32_t event_id, const std::string& text) {
  const auto found = listeners_.find(event_id);
  if (found == listeners_.end()) {
    ORVA_LOG(kTrace, "[EventCenter] SendToLua: event({}) has no ui listener.", event_id);
    return false;
  }
  const std::set<std::string> names = found->second;
  for (const std::string& name : names) {
    const bool success = lua_.event(name, event_id, text);
    ORVA_LOG(kTrace, "[EventCenter] SendToLua: event_id={}, func={}, param={}, ret={}", event_id,
             name, Redact(text), Outcome(success));
  }
  return true;
}

void EventCenter::AddInterval(const std::string& name, uint32_t interval, uint32_t user_data) {
  if (name.empty()) {
    ORVA_LOG(kError, "[EventCenter] AddInterval Failed: callback_func len=0");
    return;
  }
  intervals_[{name, user_data}] = {now_, interval};
  ORVA_LOG(kTrace, "[EventCenter] AddInterval: callback={}, interval={}, user_data={}", name,
           interval, user_data);
}

void EventCenter::RemoveInterval(const std::string& name, uint32_t user_data) {
  if (intervals_.erase({name, user_data}) == 0) return;
  ORVA_LOG(kTrace, "[EventCenter] RemoveInterval: callback={}, user_data={}", name, user_data);
}

void EventCenter::Update(double now) {
  constexpr double kWrap = 4'294'967'296;
  const bool has_wrapped = now < now_ - kWrap / 2;
  now_ = now;
  std::vector<std::pair<std::string, uint32_t>> due;
  for (auto& [key, interval] : intervals_) {
    if (has_wrapped) interval.last_time -= kWrap;
    if (now < interval.last_time + interval.interval) continue;
    interval.last_time = now;
    due.push_back(key);
  }
  const auto time = static_cast<int32_t>(static_cast<uint32_t>(static_cast<uint64_t>(now)));
  for (const auto& [name, user_data] : due) {
    const bool success = lua_.interval(name, user_data, time);
    ORVA_LOG(kTrace, "[EventCenter] OnInterval: func={}, udata={}, app_elapsed_time={}, ret={}",
             name, user_data, time, Outcome(success));
  }
}

}  // namespace pelmo
