#include "core/common_info.h"

#include "base/log.h"

namespace pelmo {
namespace {

template <class Map, class Key>
typename Map::mapped_type ValueOr(const Map& values, Key key, typename Map::mapped_type missing) {
  auto found = values.find(key);
  return found == values.end() ? missing : found->second;
}

unsigned Number(auto key) { return static_cast<unsigned>(key); }

bool IsSecret(TextKey key) { return key == TextKey::kWebTicket || key == TextKey::kBusinessTicket; }

}  // namespace

CommonInfo& CommonInfo::Instance() {
  static CommonInfo& info = *new CommonInfo;
  return info;
}

bool CommonInfo::SetIntValue(IntKey key, uint32_t value) {
  ORVA_LOG(kTrace, "[CommonInfo]SetIntValue, key = [{}], value = [{}]", Number(key), value);
  std::lock_guard guard(lock_);
  ints_[key] = value;
  return true;
}

bool CommonInfo::SetLongValue(LongKey key, uint64_t value) {
  ORVA_LOG(kTrace, "[CommonInfo]SetLongValue, key = [{}], value = [{}]", Number(key), value);
  std::lock_guard guard(lock_);
  longs_[key] = value;
  return true;
}

bool CommonInfo::SetStringValue(TextKey key, std::string_view value) {
  if (value.empty()) {
    ORVA_LOG(kError, "[CommonInfo]SetStringValue, input param is invalid[{}]", Number(key));
    return false;
  }
  ORVA_LOG(kTrace, "[CommonInfo]SetStringValue, key = [{}], value = [{}]", Number(key),
           IsSecret(key) ? "***" : value);
  std::lock_guard guard(lock_);
  texts_[key] = value;
  return true;
}

bool CommonInfo::SetWStringValue(FolderKey key, std::string_view value) {
  if (value.empty()) {
    ORVA_LOG(kError, "[CommonInfo]SetWStringValue, input param is invalid[{}]", Number(key));
    return false;
  }
  ORVA_LOG(kTrace, "[CommonInfo]SetWStringValue, key = [{}], value = [{}]", Number(key), value);
  std::lock_guard guard(lock_);
  folders_[key] = value;
  return true;
}

void CommonInfo::Clear(TextKey key) {
  ORVA_LOG(kTrace, "[CommonInfo]Clear, key = [{}]", Number(key));
  std::lock_guard guard(lock_);
  texts_.erase(key);
}

uint32_t CommonInfo::GetIntValue(IntKey key) const {
  std::lock_guard guard(lock_);
  return ValueOr(ints_, key, 0);
}

uint64_t CommonInfo::GetLongValue(LongKey key) const {
  std::lock_guard guard(lock_);
  return ValueOr(longs_, key, 0);
}

std::string CommonInfo::GetStringValue(TextKey key) const {
  std::lock_guard guard(lock_);
  return ValueOr(texts_, key, {});
}

std::string CommonInfo::GetWStringValue(FolderKey key) const {
  std::lock_guard guard(lock_);
  return ValueOr(folders_, key, {});
}

}  // namespace pelmo
