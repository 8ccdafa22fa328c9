/*
 * Carries requests for pages, text windows and notices from games to the overlay, and its answers
 * back. `TakeRequest` and `Send` lead to `Ask`, which notes who waits for what; `Update` receives
 * the answers, and `TakeAnswer` uses those notes to find the right pipe and page number. When a
 * pipe, a game or the overlay ends, `OnPipeEnded`, `RemoveGame` and `EndOverlay` bring the notes
 * up to date. `Update` must be called regularly, because time limits and repeated attempts to
 * close windows depend on it.
 */
#include "api/overlay_link.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "api/platform_side.h"
#include "base/exit_hook.h"
#include "base/log.h"
#include "link/named_pipe_mgr.h"
#include "orva/result.h"
#include "overlay/cross_mgr.h"
#include "platform/clock.h"
#include "sdk/modules/orva_protocol/orva_cross_message.pb.h"
#include "sdk/modules/orva_protocol/orva_game_message.pb.h"

namespace pelmo {
namespace {

using namespace ::orva::orva_game_protocol;
using ::orva::orva_cross_protocol::OrvaCrossMessage;

// Must differ from 0, with which `OnPipeEnded` marks pages that have lost their game.
constexpr uint32_t kNoPipe = 1;  // for pages that the platform's own program opens

/// Calls `act` with the record of a message about a page. False for other messages.
template <class Act>
bool WithPageRecord(GameMessage& message, Act&& act) {
  switch (message.cmd()) {
    case ORVA_GT_CREATE_BROWSER_REQUEST:
      // The comma drops whatever `act` returns, so true means just that the message was about a
      // page.
      return act(*message.mutable_create_browser_request()), true;
    case ORVA_GT_NAVIGATE_REQUEST:
      return act(*message.mutable_navigate_web_request()), true;
    case ORVA_GT_CLOSE_BROWSER_REQUEST:
      return act(*message.mutable_close_browser_request()), true;
    case ORVA_TG_CREATE_BROWSER_RESPONSE:
      return act(*message.mutable_create_browser_response()), true;
    case ORVA_TG_NAVIGATE_RESPONSE:
      return act(*message.mutable_navigate_web_response()), true;
    case ORVA_TG_SEND_WEB_EVENT:
      return act(*message.mutable_browser_web_event()), true;
    case ORVA_TG_CLOSE_BROWSER_RESPONSE:
      return act(*message.mutable_close_browser_response()), true;
    default:
      return false;
  }
}

/// How a game hears that its request cannot be met; no command where it waits for nothing.
GameMessage Refusal(const GameMessage& request) {
  const auto refuse = [](const auto& refused, auto* answer) {
    answer->set_game_id(refused.game_id());
    answer->set_browser_id(refused.browser_id());
    answer->set_result(kFailure);
  };
  GameMessage answer;
  if (request.cmd() == ORVA_GT_CREATE_BROWSER_REQUEST) {
    answer.set_cmd(ORVA_TG_CREATE_BROWSER_RESPONSE);
    refuse(request.create_browser_request(), answer.mutable_create_browser_response());
  } else if (request.cmd() == ORVA_GT_NAVIGATE_REQUEST) {
    answer.set_cmd(ORVA_TG_NAVIGATE_RESPONSE);
    refuse(request.navigate_web_request(), answer.mutable_navigate_web_response());
  } else if (request.cmd() == ORVA_GT_CLOSE_BROWSER_REQUEST) {
    answer.set_cmd(ORVA_TG_CLOSE_BROWSER_RESPONSE);
    refuse(request.close_browser_request(), answer.mutable_close_browser_response());
  }
  return answer;
}

GameMessage CreateRequest(OrvaGameID game_id, uint32_t browser_id) {
  GameMessage request;
  request.set_cmd(ORVA_GT_CREATE_BROWSER_REQUEST);
  request.mutable_create_browser_request()->set_game_id(game_id);
  request.mutable_create_browser_request()->set_browser_id(browser_id);
  return request;
}

GameMessage CloseRequest(OrvaGameID game_id, uint32_t browser_id) {
  GameMessage request;
  request.set_cmd(ORVA_GT_CLOSE_BROWSER_REQUEST);
  request.mutable_close_browser_request()->set_game_id(game_id);
  request.mutable_close_browser_request()->set_browser_id(browser_id);
  return request;
}

/// Channels know games by 32 bits. Others must not come out above the game that has the same ones.
bool Forward(OrvaGameID game_id, const GameMessage& request) {
  // Game 4,294,967,301 has the same low 32 bits as game 5; without this test its page could come
  // out above game 5.
  return game_id <= UINT32_MAX &&
         OrvaCrossMgr::Instance().ForwardPackageSendFromGame(OverlayChannelOf(game_id), &request);
}

/// What the overlay says, as games know it. Without a command when it is not for them.
GameMessage Translate(const OrvaCrossMessage& answer) {
  using namespace ::orva::orva_cross_protocol;
  GameMessage package;
  // The records are copied as they are. A page's number is therefore still the overlay's own until
  // `TakePageAnswer` changes it back.
  if (answer.cmd() == ORVA_CT_CREATE_BROWSER_RESPONSE) {
    package.set_cmd(ORVA_TG_CREATE_BROWSER_RESPONSE);
    *package.mutable_create_browser_response() = answer.create_browser_response();
  } else if (answer.cmd() == ORVA_CT_NAVIGATE_RESPONSE) {
    package.set_cmd(ORVA_TG_NAVIGATE_RESPONSE);
    *package.mutable_navigate_web_response() = answer.navigate_web_response();
  } else if (answer.cmd() == ORVA_CT_SEND_WEB_EVENT) {
    package.set_cmd(ORVA_TG_SEND_WEB_EVENT);
    *package.mutable_browser_web_event() = answer.browser_web_event();
  } else if (answer.cmd() == ORVA_CT_CLOSE_BROWSER_RESPONSE) {
    package.set_cmd(ORVA_TG_CLOSE_BROWSER_RESPONSE);
    *package.mutable_close_browser_response() = answer.close_browser_response();
  } else if (answer.cmd() == ORVA_CT_POPUP_WINDOW_RESPONSE) {
    package.set_cmd(ORVA_TG_POPUP_WINDOW_RESPONSE);
    *package.mutable_popup_window_response() = answer.popup_window_response();
  }
  return package;
}

/// Both kinds of messages begin with their command, and no command is in both.
GameMessage ReadAnswer(std::string_view bytes) {
  const int size = static_cast<int>(bytes.size());
  OrvaCrossMessage answer;
  // Partial parsing accepts messages whose required fields are missing. `TakeAnswer` checks for
  // completeness later. A message without a command of the overlay's protocol falls through to the
  // second reading.
  if (answer.ParsePartialFromArray(bytes.data(), size) && answer.has_cmd()) {
    return Translate(answer);
  }
  GameMessage package;
  const bool is_for_games = package.ParsePartialFromArray(bytes.data(), size) &&
                            (package.cmd() == ORVA_TG_CROSS_SHOW_SOFT_KEYBOARD_RESULT ||
                             package.cmd() == ORVA_TG_CROSS_SOFT_KEYBOARD_INPUT_RESULT ||
                             package.cmd() == ORVA_TG_GAME_CHANGE_INPUT_LANGUAGE);
  return is_for_games ? package : GameMessage();
}

/// Of what is not about a page.
OrvaGameID GameOf(const GameMessage& answer) {
  switch (answer.cmd()) {
    case ORVA_TG_POPUP_WINDOW_RESPONSE:
      return answer.popup_window_response().game_id();
    case ORVA_TG_CROSS_SHOW_SOFT_KEYBOARD_RESULT:
      return answer.show_soft_keyboard_response().game_id();
    case ORVA_TG_CROSS_SOFT_KEYBOARD_INPUT_RESULT:
      return answer.soft_keyboard_input_result().game_id();
    default:
      // The change of input language is what remains here: `ReadAnswer` lets no other commands
      // through, and `TakeAnswer` deals with pages before it comes here.
      return answer.input_language_change().game_id();
  }
}

GameMessage HideTextWindow(OrvaGameID game_id) {
  GameMessage request;
  request.set_cmd(ORVA_GT_SHOW_SOFT_KEYBOARD);
  request.mutable_show_soft_keyboard()->set_game_id(game_id);
  request.mutable_show_soft_keyboard()->set_is_show(0);
  return request;
}

GameMessage TextWindowGone(OrvaGameID game_id) {
  GameMessage answer;
  // This is the command that also brings the written text, so a game that waits for the text stops
  // waiting.
  answer.set_cmd(ORVA_TG_CROSS_SOFT_KEYBOARD_INPUT_RESULT);
  answer.mutable_soft_keyboard_input_result()->set_game_id(game_id);
  answer.mutable_soft_keyboard_input_result()->set_result(kFailure);
  return answer;
}

/// The game hears of a call that is too long for its pipe as of one that cannot be read.
void DropLongValue(GameMessage* answer) {
  if (answer->cmd() != ORVA_TG_SEND_WEB_EVENT) return;
  const size_t size = answer->ByteSizeLong();
  if (size <= OrvaNamedPipe::kLargestPackage) return;
  ORVA_LOG(kError, "[OverlayLink]TakePageAnswer, a page's call of {} bytes is too long", size);
  // Just the parameter is emptied. The page's number and the rest of the event still reach the
  // game.
  answer->mutable_browser_web_event()->set_event_param("");
}

}  // namespace

OverlayLink& OverlayLink::Instance() {
  // Created with `new` and not deleted, so no static destructor runs while other parts of the
  // library are already gone. `Stop` clears the state at the exit step instead.
  static OverlayLink& link = *new OverlayLink;
  return link;
}

OverlayLink::OverlayLink() {
  AtLibraryExit(ExitStep::kStopTasks, [this] { Stop(); });
}

bool OverlayLink::SetOverlay(uint32_t process) {
  ORVA_LOG(kTrace, "[OverlayLink]SetOverlay, process = [{}]", process);
  // The old overlay is settled first, so the games hear of their lost pages before channels for
  // the new one are opened. Process 0 stops after this. If the new process can't be watched, no
  // overlay is left either.
  if (overlay_) EndOverlay();
  if (process == 0) return true;
  overlay_ = platform::ProcessWatch::Start(process);
  if (!overlay_) return ORVA_FAIL(false, "[OverlayLink]SetOverlay, no such process[{}]", process);
  for (uint32_t game : games_) OrvaCrossMgr::Instance().AddChannel(game);
  return true;
}

void OverlayLink::EndOverlay() {
  ORVA_LOG(kNotice, "[OverlayLink]EndOverlay, {} pages were open", pages_.size());
  overlay_.reset();
  OrvaCrossMgr::Instance().RemoveAllChannels();
  // `std::exchange` empties the map before the first message goes out, so the loop runs over its
  // own copy. An open page ends with a failed close response, one still being created with a
  // failed create response, both under the number that the game chose.
  for (const auto& [key, page] : std::exchange(pages_, {})) {
    NamedPipeMgr::Instance().SendToOne(
        page.pipe_id, Refusal(page.is_open ? CloseRequest(key.first, page.number)
                                           : CreateRequest(key.first, page.number)));
  }
  // These windows went with the overlay, so there is nothing left to close.
  left_text_windows_.clear();
  for (const auto& [game_id, pipe_id] : std::exchange(text_windows_, {})) {
    NamedPipeMgr::Instance().SendToGame(game_id, TextWindowGone(game_id));
  }
}

// Games

void OverlayLink::AddGame(uint32_t process) {
  // Kept even while there is no overlay, because `SetOverlay` opens the channels from this set.
  games_.insert(process);
  if (overlay_) OrvaCrossMgr::Instance().AddChannel(process);
}

void OverlayLink::RemoveGame(uint32_t process) {
  // Must come before the channel is removed below, since the requests to close the game's windows
  // go out through it.
  OnPipeEnded(process + kFirstGamePipe);
  const OrvaGameID game_id = FindGameAtPipe(process + kFirstGamePipe).game_id;
  std::vector<uint32_t> processes;
  NamedPipeMgr::Instance().GetGameProcess(game_id, &processes);
  // The process that is leaving may still be in the list, hence 1 and not 0.
  if (processes.size() <= 1) {  // nobody is left to bring what the overlay says of their end
    // Pipe 0 marks pages whose own pipe has ended. Pages that belong to other processes of the
    // same game stay.
    std::erase_if(pages_, [=](const auto& entry) {
      return entry.first.first == game_id && entry.second.pipe_id == 0;
    });
    left_text_windows_.erase(game_id);
  }
  games_.erase(process);
  OrvaCrossMgr::Instance().RemoveChannel(process);
}

bool OverlayLink::TakeRequest(uint32_t pipe_id, const GameMessage& package) {
  const OverlayCommand* command = FindOverlayCommand(package.cmd());
  const OrvaGameID game_id = FindGameAtPipe(pipe_id).game_id;
  if (command == nullptr || game_id == 0) return false;
  if (RequestedGame(*command, package) != game_id) {
    return ORVA_FAIL(true, "[OverlayLink]TakeRequest, cmd[{}] of game[{}] is for another game",
                     int{package.cmd()}, game_id);
  }
  // The overlay is tried first. If it can't take the request, a text window is offered to the
  // platform's program, and a request about a page is refused under the game's own number.
  if (Ask(pipe_id, game_id, package)) return true;
  if (package.cmd() == ORVA_GT_SHOW_SOFT_KEYBOARD) {
    AskProgramForText(pipe_id, game_id, package);
    return true;
  }
  const GameMessage refusal = Refusal(package);
  if (!refusal.has_cmd()) return false;  // the platform's program may know what to do
  NamedPipeMgr::Instance().SendToOne(pipe_id, refusal);
  return true;
}

/// False when there is nobody to show it, or no such page.
bool OverlayLink::Ask(uint32_t pipe_id, OrvaGameID game_id, GameMessage request) {
  // `request` is a copy, because `AskForPage` writes another page number into it while
  // `TakeRequest` still needs the original for a refusal.
  uint32_t number = 0;
  if (WithPageRecord(request, [&](const auto& record) { number = record.browser_id(); })) {
    return AskForPage(pipe_id, game_id, number, request);
  }
  if (request.cmd() == ORVA_GT_SHOW_SOFT_KEYBOARD) return AskForText(pipe_id, game_id, request);
  return Forward(game_id, request);
}

bool OverlayLink::AskForText(uint32_t pipe_id, OrvaGameID game_id, const GameMessage& request) {
  const bool is_sent = Forward(game_id, request);
  // The newer request replaces one that still waits for the platform's program, so its time limit
  // must not run out later and report a failure.
  text_requests_.erase(game_id);
  const bool is_show = request.show_soft_keyboard().is_show() != 0;
  if (is_show && is_sent) {  // the new window takes the place of an older one
    text_windows_[game_id] = pipe_id;
    left_text_windows_.erase(game_id);
    return true;
  }
  // If a new window can't be requested, the older one is noted for closing and false sends the
  // request on to the platform's program. Hiding a window that the overlay had counts as done even
  // when the message didn't go out, as `CloseLeftWindows` tries again.
  const bool was_there = text_windows_.erase(game_id) != 0;
  if (was_there && !is_sent) left_text_windows_.insert(game_id);
  return was_there && !is_show;  // else the platform's program has the window, or may open it
}

bool OverlayLink::AskForPage(uint32_t pipe_id, OrvaGameID game_id, uint32_t number,
                             GameMessage& request) {
  // The search goes by pipe and by the number that the game knows; the key holds the number that
  // the overlay knows. The two can differ.
  const auto page = std::ranges::find_if(pages_, [=](const auto& entry) {
    return entry.first.first == game_id && entry.second.pipe_id == pipe_id &&
           entry.second.number == number;
  });
  const bool is_known = page != pages_.end();
  if (!is_known && request.cmd() != ORVA_GT_CREATE_BROWSER_REQUEST) return false;
  // Two processes of one game may choose the same number. If game 7 already has keys 1 and 2 and
  // another process opens its page 1, the overlay gets number 3, while `number` stays 1 for the
  // answers.
  PageKey key = is_known ? page->first : PageKey(game_id, number);
  while (!is_known && pages_.contains(key)) ++key.second;

  WithPageRecord(request, [&](auto& record) { record.set_browser_id(key.second); });
  if (!Forward(game_id, request)) {
    if (request.cmd() != ORVA_GT_CLOSE_BROWSER_REQUEST) return false;
    // `page` is valid here: an unknown page gets this far with a create request alone, and that
    // has returned just above.
    page->second.must_close = true;  // the game hears of the end when the window has closed
    return true;
  }
  // Entered after the request has gone out, so a failed creation leaves no entry behind. `is_open`
  // is set later, by the overlay's answer.
  if (!is_known) pages_[key] = {.pipe_id = pipe_id, .number = number};
  return true;
}

/// The platform's program may have a text window of its own. It tells the game when it shows that;
/// a program that doesn't know such requests says nothing, and the game would wait for ever.
void OverlayLink::AskProgramForText(uint32_t pipe_id, OrvaGameID game_id,
                                    const GameMessage& request) {
  constexpr uint64_t kLimit = 5'000;  // ms
  const uint64_t now = platform::TickCount();
  const bool is_show = request.show_soft_keyboard().is_show() != 0;
  // Entered before the program is told, because its answer may come during that call and erase the
  // entry in `OnProgramAnswer`. Entered afterwards, it would stay, and the game would hear of a
  // failure after five seconds.
  if (is_show) text_requests_[game_id] = {.pipe_id = pipe_id, .end = now + kLimit};
  const bool is_told = TellPlatformProgram(pipe_id, request);  // it may answer at once
  // A limit of `now` has already run out, so the next `Update` refuses the request in the same way
  // as a late one.
  if (is_show && !is_told) text_requests_[game_id].end = now;
}

void OverlayLink::OnProgramAnswer(OrvaGameID game_id, const GameMessage& package) {
  if (package.cmd() == ORVA_TG_CROSS_SHOW_SOFT_KEYBOARD_RESULT ||
      package.cmd() == ORVA_TG_CROSS_SOFT_KEYBOARD_INPUT_RESULT) {
    // Either answer shows that the program has dealt with the request, so the time limit no longer
    // applies.
    text_requests_.erase(game_id);
  }
}

void OverlayLink::RefuseOldTextRequests() {
  if (text_requests_.empty()) return;
  std::erase_if(text_requests_, [now = platform::TickCount()](const auto& entry) {
    const auto& [game_id, request] = entry;
    // A request made at tick 1,000 ends at 6,000: it still stands at 5,999 and is refused at
    // 6,000.
    if (now < request.end) return false;
    ORVA_LOG(kError, "[OverlayLink]nobody shows the text window of game[{}]", game_id);
    NamedPipeMgr::Instance().SendToOne(request.pipe_id, TextWindowGone(game_id));
    return true;
  });
}

bool OverlayLink::Send(const GameMessage& package) {
  const OverlayCommand* command = FindOverlayCommand(package.cmd());
  // No pipe waits for a refusal here, so the caller learns of a failure from the returned value.
  return command != nullptr && Ask(kNoPipe, RequestedGame(*command, package), package);
}

void OverlayLink::OnPipeEnded(uint32_t pipe_id) {
  for (auto& [key, page] : pages_) {
    if (page.pipe_id != pipe_id) continue;
    // The entry stays because the window may still be open in the overlay. Its key thus remains
    // taken, and no new page gets the same number before the close response erases it.
    page.pipe_id = 0;
    // Set when the request could not be sent; `CloseLeftWindows` then repeats it.
    page.must_close = !Forward(key.first, CloseRequest(key.first, key.second));
  }
  std::erase_if(text_requests_,
                [=](const auto& request) { return request.second.pipe_id == pipe_id; });
  std::erase_if(text_windows_, [=, this](const auto& window) {
    if (window.second != pipe_id) return false;
    if (!Forward(window.first, HideTextWindow(window.first))) {
      left_text_windows_.insert(window.first);
    }
    return true;
  });
}

// The overlay

void OverlayLink::Update() {
  // Comes before the test for an overlay, since these requests wait for the platform's program and
  // must run out without one too.
  RefuseOldTextRequests();
  if (!overlay_) return;
  // Asked before the answers are read. If it were asked afterwards, an overlay could write an
  // answer and end between the two steps, and `EndOverlay` would drop that answer unread.
  const bool has_ended = overlay_->HasEnded();
  OrvaCrossMgr::Instance().Receive([this](std::string_view answer) { TakeAnswer(answer); });
  if (has_ended) return EndOverlay();  // after its last words
  CloseLeftWindows();
}

/// Tries again to close windows that are still open because the overlay's channel was full.
void OverlayLink::CloseLeftWindows() {
  constexpr uint64_t kPause = 500;  // ms
  const auto must_close = [](const auto& entry) { return entry.second.must_close; };
  if (left_text_windows_.empty() && std::ranges::none_of(pages_, must_close)) return;
  const uint64_t now = platform::TickCount();
  // After a round at tick 10,000 the next one comes at 10,500 at the earliest, however often
  // `Update` is called.
  if (now < next_closing_) return;
  next_closing_ = now + kPause;
  for (auto& [key, page] : pages_) {
    if (page.must_close) {
      // Once the request is out, the mark goes but the entry stays until the overlay confirms the
      // end.
      page.must_close = !Forward(key.first, CloseRequest(key.first, key.second));
    }
  }
  // Games whose request went out leave the set; the others wait for the next round.
  std::erase_if(left_text_windows_,
                [](OrvaGameID game_id) { return Forward(game_id, HideTextWindow(game_id)); });
}

void OverlayLink::TakeAnswer(std::string_view bytes) {
  GameMessage answer = ReadAnswer(bytes);
  // Incomplete messages stop here, before their game or page number is used.
  if (!answer.IsInitialized()) {
    ORVA_LOG(kNotice, "[OverlayLink]TakeAnswer, {} bytes are not for games", bytes.size());
    return;
  }
  PageKey key;
  if (WithPageRecord(answer, [&](const auto& record) {
        key = {record.game_id(), record.browser_id()};
      })) {
    return TakePageAnswer(key, std::move(answer));
  }
  const OrvaGameID game_id = GameOf(answer);
  // The input is over, so the window no longer counts as open and `EndOverlay` won't report its
  // loss a second time.
  if (answer.cmd() == ORVA_TG_CROSS_SOFT_KEYBOARD_INPUT_RESULT) text_windows_.erase(game_id);
  NamedPipeMgr::Instance().SendToGame(game_id, answer);
  if (answer.cmd() == ORVA_TG_POPUP_WINDOW_RESPONSE) TellOfNotice(game_id, answer);
}

/// Nobody waits for more from a page that has ended.
void OverlayLink::TakePageAnswer(const PageKey& key, GameMessage answer) {
  const auto page = pages_.find(key);
  if (page == pages_.end()) return;
  // Puts back the number that the game chose; the one in the answer is known to the overlay and to
  // the key.
  WithPageRecord(answer, [&](auto& record) { record.set_browser_id(page->second.number); });
  // Measured after the number is changed, because that can alter the encoded length.
  DropLongValue(&answer);
  NamedPipeMgr::Instance().SendToOne(page->second.pipe_id, answer);
  if (answer.cmd() == ORVA_TG_CREATE_BROWSER_RESPONSE &&
      answer.create_browser_response().result() == kSuccess) {
    page->second.is_open = true;
  } else if (answer.cmd() == ORVA_TG_CREATE_BROWSER_RESPONSE ||
             answer.cmd() == ORVA_TG_CLOSE_BROWSER_RESPONSE) {
    // A failed creation and a close response, whatever its result, both end the page and free its
    // key. This comes last because the pipe was read from the entry.
    pages_.erase(page);
  }
}

void OverlayLink::Stop() {
  // Unlike `EndOverlay`, this sends the games nothing: it just drops the state when the library
  // exits.
  overlay_.reset();
  pages_.clear();
  text_windows_.clear();
  left_text_windows_.clear();
  text_requests_.clear();
  OrvaCrossMgr::Instance().RemoveAllChannels();
}

}  // namespace pelmo
