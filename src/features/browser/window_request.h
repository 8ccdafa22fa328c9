// Sends requests about pages in windows to the process that shows them: a game's go to the
// platform's client, and the client's to the overlay.
#pragma once

#include <string_view>

#include "link/game_pipe.h"
#include "orva/id.h"

namespace pelmo {

/// The texts about a request in the log.
struct WindowRequestTexts {
  std::string_view operation;    // "[OrvaBrowser]Close"
  std::string_view by_platform;  // "Close browser"
  std::string_view by_game;
  std::string_view channel = "cross channel";
  bool names_missing_pipe = false;
};

/// True when the request was sent; then an answer follows.
bool SendWindowRequest(const WindowRequestTexts& texts, OrvaGameID game_id,
                       const GameMessage& request);

}  // namespace pelmo
