// Packages for the overlay. All have the same size, and their fields have fixed places; numbers are
// little-endian.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <string_view>

#include "link/game_pipe.h"
#include "orva/id.h"

namespace pelmo {

inline constexpr size_t kOverlayPackageSize = 11'656;

class OverlayPackage {
 public:
  void Put(size_t offset, uint64_t value, size_t size = 4);
  /// Ends with a zero within `size` bytes: what is longer loses its last characters.
  void PutText(size_t offset, size_t size, std::string_view text);
  /// The same for a text that would be wrong without its end: false, and nothing, when it does not
  /// fit.
  bool PutWholeText(size_t offset, size_t size, std::string_view text);

  const std::byte* data() const { return bytes_.data(); }

 private:
  std::array<std::byte, kOverlayPackageSize> bytes_{};
};

/// A command with which a game's request is sent to the overlay.
struct OverlayCommand {
  int game_command;
  uint32_t command;
  std::string_view name;     // of the step that makes the package, in the log
  std::string_view request;  // the envelope's field
  bool needs_request;        // else a missing one stands for its defaults
};

/// Null when the game's command is not meant for the overlay.
const OverlayCommand* FindOverlayCommand(int game_command);

/// The game that a request names; 0 when there is no request in the envelope.
OrvaGameID RequestedGame(const OverlayCommand& command, const GameMessage& envelope);

/// Fills a new package with the fields of a request. False when the request can't be shown.
bool FillOverlayPackage(const OverlayCommand& command, const GameMessage& envelope,
                        OverlayPackage* package);

}  // namespace pelmo
