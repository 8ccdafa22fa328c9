// The base of objects that the library hands to a game. Games call operations by their place in the
// interface, and other interfaces continue where this one ends: so it never gets a new operation.
#pragma once

#include <cstdint>

namespace pelmo {

class IOrvaComponent {
 public:
  virtual std::uint64_t GetComponentVersion() { return 0; }
  /// Gives the object back; it must not be used any more. Never use `delete`.
  virtual void Release() { delete this; }
  virtual ~IOrvaComponent() = default;
};

}  // namespace pelmo
