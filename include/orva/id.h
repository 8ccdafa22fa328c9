// Identifiers. 0 means "none".
#pragma once

#include <cstdint>

namespace pelmo {

using OrvaID = std::uint64_t;      // a player
using OrvaGameID = std::uint64_t;  // a game
using OrvaDlcID = std::uint64_t;   // a game's additional content

}  // namespace pelmo
