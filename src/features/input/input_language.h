// Numbers for what a player can write with.
#pragma once

#include <cstdint>
#include <string_view>

namespace pelmo {

/// The same on every machine; never 0. A player has one plain keyboard, whatever its layout is.
uint32_t LanguageId(std::string_view engine);

}  // namespace pelmo
