// Requests about pages in windows. Who shows them is another process: for a game its platform, for
// the platform's own program the overlay.
#pragma once

#include <string_view>

#include "link/game_pipe.h"
#include "orva/id.h"

namespace pelmo {

/// What the log says of a request.
struct WindowRequestTexts {
  std::string_view operation;    // "[OrvaBrowser]Close"
  std::string_view by_platform;  // what has been done: "Close browser"
  std::string_view by_game;
  std::string_view channel = "cross channel";
  bool names_missing_pipe = false;
};

/// True when it is on its way: then an answer follows.
bool SendWindowRequest(const WindowRequestTexts& texts, OrvaGameID game_id,
                       const GameMessage& request);

}  // namespace pelmo
