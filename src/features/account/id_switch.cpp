/*
 * Looks players up in a map from real to shown identifiers. The map is searched by key in one
 * direction and by value in the other, and both lookups also accept an identifier that is already
 * of the wanted kind.
 */
#include "account/id_switch.h"

#include <algorithm>

#include "base/log.h"

namespace pelmo {
namespace {

using IdMap = std::map<OrvaID, OrvaID>;

// Goes through the whole map in the order of the real identifiers, so when several players share a
// shown one, the smallest real one wins, whatever the order of adding.
IdMap::const_iterator FindShown(const IdMap& ids, OrvaID display_id) {
  return std::ranges::find(ids, display_id, &IdMap::value_type::second);
}

OrvaID FindRealID(const IdMap& ids, OrvaID id) {
  const auto found = FindShown(ids, id);
  if (found != ids.end()) return found->first;
  // An identifier that is a real one already is returned without a warning, and so is 0.
  if (id != 0 && !ids.contains(id)) {
    ORVA_LOG(kWarning, "[OrvaIDSwitch]GetRealOrvaID, real_orva_id = [0]");
  }
  return id;
}

OrvaID FindDisplayID(const IdMap& ids, OrvaID id) {
  const auto found = ids.find(id);
  if (found != ids.end()) return found->second;
  return FindShown(ids, id) != ids.end() ? id : 0;
}

}  // namespace

OrvaIDSwitch& OrvaIDSwitch::Instance() {
  // Never destroyed, so it can still be used while other static objects are being destroyed at
  // exit.
  static OrvaIDSwitch& ids = *new OrvaIDSwitch;
  return ids;
}

void OrvaIDSwitch::AddPair(OrvaID real_id, OrvaID display_id) {
  // A second pair for the same player replaces the first.
  id_map_.With([=](IdMap& ids) { ids[real_id] = display_id; });
}

bool OrvaIDSwitch::HasPairs() const {
  return id_map_.With([](const IdMap& ids) { return !ids.empty(); });
}

OrvaID OrvaIDSwitch::GetRealOrvaID(OrvaID display_id) const {
  const OrvaID real_id =
      id_map_.With([=](const IdMap& ids) { return FindRealID(ids, display_id); });
  ORVA_LOG(kTrace, "[OrvaIDSwitch]GetRealOrvaID, input_id = [{}], output_id = [{}]", display_id,
           real_id);
  return real_id;
}

OrvaID OrvaIDSwitch::GetOrvaDisplayID(OrvaID real_id) const {
  const OrvaID display_id =
      id_map_.With([=](const IdMap& ids) { return FindDisplayID(ids, real_id); });
  ORVA_LOG(kTrace, "[OrvaIDSwitch]GetOrvaDisplayID, input_id = [{}], output_id = [{}]", real_id,
           display_id);
  return display_id;
}

}  // namespace pelmo
