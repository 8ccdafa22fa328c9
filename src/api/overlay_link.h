// On the platform's side: what games ask the overlay for, on its way there, and the answers back. A
// game hears of the end of each request and of each page, also when its overlay has gone.
//
// Each process of a game numbers its pages from 1 on. The overlay, which knows games only, gets
// numbers that differ.
//
// Lives on the host's thread.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <set>
#include <string_view>
#include <utility>

#include "link/game_pipe.h"
#include "orva/id.h"
#include "platform/process_watch.h"

namespace pelmo {

class OverlayLink {
 public:
  static OverlayLink& Instance();

  /// False when there is no such process. 0 takes the overlay away.
  bool SetOverlay(uint32_t process);

  // Processes of games
  void AddGame(uint32_t process);
  void RemoveGame(uint32_t process);

  /// False when the package is not for the overlay.
  bool TakeRequest(uint32_t pipe_id, const GameMessage& package);
  /// The same from the platform's program itself. False when it cannot be shown.
  bool Send(const GameMessage& package);
  /// Closes the pages and the text window of the last player.
  void OnPipeEnded(uint32_t pipe_id);
  /// The platform's program has sent the game a package, which may answer a request for text.
  void OnProgramAnswer(OrvaGameID game_id, const GameMessage& package);

  /// Each frame: hands on what the overlay says, and notices its end.
  void Update();
  void Stop();

 private:
  struct Page {
    uint32_t pipe_id = 0;  // 0 when the process that asked for it has ended
    uint32_t number = 0;   // there
    bool is_open = false;  // as the overlay has said
    /// The overlay's channel was full when the page was to close.
    bool must_close = false;
  };
  /// A text window that the platform's program has been asked for, and has not shown yet.
  struct TextRequest {
    uint32_t pipe_id = 0;  // of the process that has asked
    uint64_t end = 0;      // tick from which on nobody is expected to show it
  };
  using PageKey = std::pair<OrvaGameID, uint32_t>;  // game, and number at the overlay

  OverlayLink();
  void EndOverlay();
  bool Ask(uint32_t pipe_id, OrvaGameID game_id, GameMessage request);
  bool AskForPage(uint32_t pipe_id, OrvaGameID game_id, uint32_t number, GameMessage& request);
  bool AskForText(uint32_t pipe_id, OrvaGameID game_id, const GameMessage& request);
  void AskProgramForText(uint32_t pipe_id, OrvaGameID game_id, const GameMessage& request);
  void RefuseOldTextRequests();
  void CloseLeftWindows();
  void TakeAnswer(std::string_view bytes);
  void TakePageAnswer(const PageKey& key, GameMessage answer);

  std::unique_ptr<platform::ProcessWatch> overlay_;
  std::set<uint32_t> games_;
  std::map<PageKey, Page> pages_;
  std::map<OrvaGameID, uint32_t> text_windows_;  // one above a game, and the pipe of who asked
  std::set<OrvaGameID> left_text_windows_;       // they must close, like pages that must
  uint64_t next_closing_ = 0;                    // tick, for both
  std::map<OrvaGameID, TextRequest> text_requests_;
};

}  // namespace pelmo
