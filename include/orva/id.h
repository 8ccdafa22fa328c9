// Identifiers. 0 means "none". A person has one account on the platform (`hvb_id`), and another
// player number in each game (`orva_id`, `open_id`).
#pragma once

#include <cstdint>

namespace pelmo {

using OrvaID = std::uint64_t;      // a player
using OrvaGameID = std::uint64_t;  // a game
using OrvaDlcID = std::uint64_t;   // a game's additional content

}  // namespace pelmo
