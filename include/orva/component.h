// What every object has in common that the library hands to a game.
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
