/*
 * Keeps the values that the whole process shares in four maps, one for each kind of key. The
 * setters log and go through Store, the getters go through Find, and both work on a map only
 * inside Guarded::With. Each call stands alone: two values read one after the other may come from
 * different moments.
 */
#include "core/common_info.h"

#include <type_traits>
#include <utility>

#include "base/log.h"

namespace pelmo {
namespace {

// Copies the value while still inside With, so that no reference into the map gets out. A missing
// key gives Value(), which looks the same as a stored 0.
template <class Key, class Value>
Value Find(const Guarded<std::map<Key, Value>>& values, Key key) {
  return values.With([key](const std::map<Key, Value>& all) {
    const auto found = all.find(key);
    return found == all.end() ? Value() : found->second;
  });
}

// Value is deduced from the map alone, and the argument is converted to it. An older value is
// replaced.
template <class Key, class Value>
bool Store(Guarded<std::map<Key, Value>>* values, Key key, std::type_identity_t<Value> value) {
  values->With([&](std::map<Key, Value>& all) { all[key] = std::move(value); });
  return true;
}

unsigned Number(auto key) { return static_cast<unsigned>(key); }

// SetStringValue logs every other text in full, so a new key whose text must stay out of the log
// has to be added here.
bool IsSecret(TextKey key) { return key == TextKey::kWebTicket || key == TextKey::kBusinessTicket; }

}  // namespace

CommonInfo& CommonInfo::Instance() {
  // Made with new and not deleted, so it can still be used while other static objects are
  // destroyed at exit.
  static CommonInfo& info = *new CommonInfo;
  return info;
}

bool CommonInfo::SetIntValue(IntKey key, uint32_t value) {
  ORVA_LOG(kTrace, "[CommonInfo]SetIntValue, key = [{}], value = [{}]", Number(key), value);
  return Store(&ints_, key, value);
}

bool CommonInfo::SetLongValue(LongKey key, uint64_t value) {
  ORVA_LOG(kTrace, "[CommonInfo]SetLongValue, key = [{}], value = [{}]", Number(key), value);
  return Store(&longs_, key, value);
}

bool CommonInfo::SetStringValue(TextKey key, std::string_view value) {
  if (value.empty()) {
    return ORVA_FAIL(false, "[CommonInfo]SetStringValue, input param is invalid[{}]", Number(key));
  }
  ORVA_LOG(kTrace, "[CommonInfo]SetStringValue, key = [{}], value = [{}]", Number(key),
           IsSecret(key) ? "***" : value);
  return Store(&texts_, key, std::string(value));
}

bool CommonInfo::SetWStringValue(FolderKey key, std::string_view value) {
  if (value.empty()) {
    return ORVA_FAIL(false, "[CommonInfo]SetWStringValue, input param is invalid[{}]", Number(key));
  }
  ORVA_LOG(kTrace, "[CommonInfo]SetWStringValue, key = [{}], value = [{}]", Number(key), value);
  return Store(&folders_, key, std::string(value));
}

void CommonInfo::Clear(TextKey key) {
  ORVA_LOG(kTrace, "[CommonInfo]Clear, key = [{}]", Number(key));
  // Erasing is enough, since Find answers a missing key with an empty text.
  texts_.With([key](auto& texts) { texts.erase(key); });
}

void CommonInfo::Clear(FolderKey key) {
  ORVA_LOG(kTrace, "[CommonInfo]Clear, key = [{}]", Number(key));
  folders_.With([key](auto& folders) { folders.erase(key); });
}

uint32_t CommonInfo::GetIntValue(IntKey key) const { return Find(ints_, key); }

uint64_t CommonInfo::GetLongValue(LongKey key) const { return Find(longs_, key); }

std::string CommonInfo::GetStringValue(TextKey key) const { return Find(texts_, key); }

std::string CommonInfo::GetWStringValue(FolderKey key) const { return Find(folders_, key); }

}  // namespace pelmo
