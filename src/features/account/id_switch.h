// Translates between the real identifiers of players and those under which they are shown.
#pragma once

#include <map>

#include "base/guarded.h"
#include "orva/id.h"

namespace pelmo {

class OrvaIDSwitch {
 public:
  static OrvaIDSwitch& Instance();

  void AddPair(OrvaID real_id, OrvaID display_id);
  bool HasPairs() const;

  /// `display_id` itself when no player is shown under it.
  OrvaID GetRealOrvaID(OrvaID display_id) const;
  /// 0 for an unknown player. When `real_id` is a shown identifier already, it is answered as it
  /// is.
  OrvaID GetOrvaDisplayID(OrvaID real_id) const;

 private:
  OrvaIDSwitch() = default;

  Guarded<std::map<OrvaID, OrvaID>> id_map_;  // from real identifiers to shown ones
};

}  // namespace pelmo
