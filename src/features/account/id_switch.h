// Players who are shown under another identifier than their real one.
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

  /// `display_id` itself when nobody is shown under it.
  OrvaID GetRealOrvaID(OrvaID display_id) const;
  /// 0 for somebody unknown. An identifier that is shown already comes back as it is.
  OrvaID GetOrvaDisplayID(OrvaID real_id) const;

 private:
  OrvaIDSwitch() = default;

  Guarded<std::map<OrvaID, OrvaID>> id_map_;  // from real ones to those that are shown
};

}  // namespace pelmo
