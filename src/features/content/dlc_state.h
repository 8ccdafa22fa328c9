// The state of one piece of additional content.
#pragma once

#include <algorithm>
#include <cstdint>
#include <string>
#include <vector>

#include "orva/id.h"

namespace pelmo {

struct OrvaDlcUserState {
  OrvaID player = 0;
  bool installed = false;
  std::string install_time;  // as it was read
};

struct OrvaDlcStateInfo {
  OrvaDlcID dlc_id = 0;
  OrvaGameID game_id = 0;
  uint64_t version_number = 0;
  uint64_t download_version_number = 0;
  int32_t product_id = 0;  // -1: none
  std::string version;
  std::string name;
  std::string description;
  std::string install_path;
  std::string sub_path;
  double original_price = 0;
  double discount_price = 0;
  std::vector<OrvaDlcUserState> players;
  std::string state_file;  // the file that was read last for this content; each player has one
  uint64_t finished_bytes = 0;
  uint64_t total_bytes = 0;
  bool need_download = false;

  /// The content's state for a player; null when none is known.
  const OrvaDlcUserState* FindPlayer(OrvaID player) const {
    const auto found = std::ranges::find(players, player, &OrvaDlcUserState::player);
    return found != players.end() ? &*found : nullptr;
  }
  bool IsInstalledFor(OrvaID player) const {
    const OrvaDlcUserState* state = FindPlayer(player);
    return state != nullptr && state->installed;
  }
  bool IsInstalledForAnybody() const {
    return std::ranges::any_of(players, &OrvaDlcUserState::installed);
  }
  void SetPlayer(const OrvaDlcUserState& state) {
    const auto found = std::ranges::find(players, state.player, &OrvaDlcUserState::player);
    if (found != players.end()) {
      *found = state;
    } else {
      players.push_back(state);
    }
  }
  void SetUninstalled() {
    for (OrvaDlcUserState& state : players) state.installed = false;
  }
};

}  // namespace pelmo
