// Pages, notices and typed text above the window of a game, with a person who clicks and types. The
// game, the platform's own program and its overlay are a process each.
//
//   above_game_test WEB [FOLDER FOR PICTURES]
//
// sandbox/local_platform.py runs this program as the game. It starts itself once more as the
// platform, and as another game.
#include <fmt/format.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <xcb/xcb.h>

#include <algorithm>
#include <cstdlib>
#include <iostream>
#include <sstream>
#include <thread>

#include "link/link_testing.h"
#include "link/named_pipe_mgr.h"
#include "orva/platform.h"
#include "orva/platform_side.h"
#include "person.h"
#include "platform_program.h"
#include "sdk/modules/orva_protocol/orva_game_message.pb.h"
#include "service/sandbox_testing.h"

namespace pelmo {
namespace {

using namespace ::orva::orva_game_protocol;

// Accounts and players run in parallel: AddGame derives the player from the account by the
// distance to these two first numbers.
constexpr uint64_t kGame = 2000123, kOtherGame = 2000124, kPlayer = 700001, kAccount = 900001;

// The path this program was started with, set first in main. The tests start further processes
// from it, and Folder takes the part before the last slash to find what lies beside it.
std::string program;
std::string Folder() { return program.substr(0, program.rfind('/')); }
// Empty until main has read the web address, so nothing may ask it for an address or a ticket
// before that.
SandboxSite servers;

/// The number that stands behind `name` in what a program has said; 0 when there is none yet.
uint32_t NumberBehind(const std::string& text, const std::string& name) {
  // The last mention counts. An overlay that is started again prints its process once more, and
  // the newer number must win. If the name is there but its digits are not, atoi gives 0, as if
  // nothing had been said.
  const size_t found = text.rfind(name);
  return found == text.npos ? 0
                            : static_cast<uint32_t>(std::atoi(text.c_str() + found + name.size()));
}

// The platform's program

class Platform final : public IOrvaPlatformSideListener {
 public:
  /// Each order is a line of the input, which is printed again when the order has been carried out.
  int Run() {
    // Number 0 starts the library as the platform; the games pass their own game number.
    if (!StartLibrary(0) || side_.Begin() != kSuccess) return 1;
    side_.SetListener(this);
    SignIn(kAccount);
    // The order is echoed only after Obey has returned, so the test that waits for the echo can
    // rely on its effects. endl also flushes, without which the line could linger in this
    // process's buffer.
    return RunUntilInputEnds([this](const std::string& order) {
      Obey(order);
      std::cout << order << std::endl;
      return true;
    });
  }

  void OnGamePackage(OrvaGameID, uint32_t process, const OrvaBaseString& bytes) override {
    GameMessage package;
    package.ParseFromString(std::string(bytes));
    // The tests see this process only through its output. Some of them wait for such a line by its
    // command number, so its wording is part of the agreement between the two processes.
    std::cout << "heard " << int{package.cmd()} << " of " << process << std::endl;
  }

 private:
  // Fetches a fresh ticket for the account from the sandbox's servers. A later call with another
  // account switches the user, which the order "account" does in the middle of a test.
  void SignIn(uint64_t account) {
    const auto ticket = servers.NewTicket<OrvaServiceTicket>("account=" + std::to_string(account));
    side_.SetTicket({.user_id = ticket.user_id,
                     .session_key = ticket.body_key,
                     .ticket_length = ticket.ticket_length,
                     .ticket = ticket.ticket},
                    "web-ticket", "shop-ticket");
  }

  void Obey(const std::string& order) {
    std::istringstream words(order);
    std::string what;
    uint64_t number = 0, process = 0, account = 0;
    // Words that are missing leave zeros. Order appends a counter: in "notice 10 #3" the 10 is
    // read, then "#3" stops the reading, so process and account stay 0. New orders must keep their
    // numbers before the counter.
    words >> what >> number >> process >> account;
    if (what == "game") AddGame(number, static_cast<uint32_t>(process), account);
    if (what == "account") SignIn(number);
    if (what == "gone") side_.RemoveGame(number, static_cast<uint32_t>(process));
    if (what == "notice") ShowNotice(static_cast<uint32_t>(number));
    if (what == "overlay") StartOverlay();
  }

  void AddGame(OrvaGameID game_id, uint32_t process, uint64_t account) {
    OrvaGameInitializeInfo info;
    info.set_orva_ip("127.0.0.1");
    info.set_orva_port(80);
    info.set_game_id(game_id);
    // Account 900002 becomes player 700002. The same process may be added again with another
    // account, which is how the tests change the player of a running game.
    info.set_orva_id(kPlayer + account - kAccount);
    info.set_hvb_id(account);
    info.set_hvb_ticket("web-ticket");
    EXPECT_EQ(side_.AddGame(game_id, process, info.SerializeAsString()), kSuccess);
  }

  void ShowNotice(uint32_t type) {
    GameMessage package;
    package.set_cmd(ORVA_GT_SHOW_POPUP_WINDOW);
    package.mutable_show_popup_window()->set_game_id(kGame);
    package.mutable_show_popup_window()->set_window_type(type);
    EXPECT_EQ(side_.SendToOverlay(package.SerializeAsString()), kSuccess);
  }

  void StartOverlay() {
    // The new program is started before the assignment lets go of the old one, so a second
    // "overlay" order has both running for a moment. One test depends on that.
    overlay_ =
        std::make_unique<Program>(platform::Quoted(ORVA_SANDBOX "/overlay.py") + " --screen " +
                                  platform::Quoted(Folder() + "/Vandu/orva-screen"));
    uint32_t process = 0;
    // The overlay prints its own process number, and the platform side can't be told of it before
    // it is known. Only then is the line printed that OverlayProcess looks for.
    EXPECT_TRUE(PumpUntil(
        [&] { return (process = NumberBehind(overlay_->Output(), "\"process\": ")) != 0; }));
    EXPECT_EQ(side_.SetOverlay(process), kSuccess);
    std::cout << "overlay process " << process << std::endl;
  }

  OrvaPlatformSide& side_ = OrvaPlatformSide::Instance();
  std::unique_ptr<Program> overlay_;
};

// Games

struct Answers final : INamedPipeListener {
  void OnReceivePlatformPackage(uint32_t, const GameMessage& package) override {
    // Kept in order of arrival. Await takes them out again by kind; whatever nobody asks for
    // stays.
    packages.push_back(package);
  }
  std::vector<GameMessage> packages;
};

// A page of 600 by 420, smaller than the game's usual window. Tests that need another size change
// the package before they send it.
GameMessage PageRequest(OrvaGameID game_id, uint32_t number, const std::string& url) {
  GameMessage package;
  package.set_cmd(ORVA_GT_CREATE_BROWSER_REQUEST);
  auto& request = *package.mutable_create_browser_request();
  request.set_game_id(game_id);
  request.set_browser_id(number);
  request.set_width(600);
  request.set_height(420);
  request.set_url(url);
  request.set_has_refresh_button(true);
  return package;
}

// Pipe 0 leads to the platform.
bool IsReachable() { return NamedPipeMgr::Instance().IsPipeAvailable(0); }

/// Another process, which opens a page and plays on until it is killed.
int RunOtherProcess(OrvaGameID game_id) {
  if (!StartLibrary(game_id)) return 1;
  // Must be printed before the waiting starts. The test reads this number and only then gives the
  // platform its "game" order, so a process that waited for a greeting first would leave both
  // sides waiting.
  std::cout << "process " << platform::CurrentProcessId() << std::endl;
  const auto answers = std::make_shared<Answers>();
  // Added before the first events are fired, so that the greeting can't arrive unheard.
  NamedPipeMgr::Instance().AddListener(answers);
  PumpUntil(IsReachable, OrvaFireEvents);
  // The platform knows whose pipe this is when it has greeted the game.
  PumpUntil([&] { return !answers->packages.empty(); }, OrvaFireEvents);
  NamedPipeMgr::Instance().SendPackage(0, PageRequest(game_id, 1, servers.Url("/web/shop.html")));
  // Has no way out: the test ends it with SIGKILL, and so sees what happens to pages whose game
  // can't say goodbye.
  for (;;) {
    OrvaFireEvents();
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
}

/// The game's window. It knows nothing of the overlay.
class GameWindow {
 public:
  // The members at the end of the class are ready before this body runs, the connection first,
  // because the window's number is generated from it. Place and size matter to the tests: the
  // middle lies at 90 + 1100 / 2 = 640, and places inside the window are shifted by 90 and 50.
  GameWindow() {
    const xcb_screen_t& screen = *xcb_setup_roots_iterator(xcb_get_setup(connection_)).data;
    // X reads the values in the order of the mask bits, from the lowest up, so the colour must
    // stand before the events.
    const uint32_t values[] = {0x30505A, XCB_EVENT_MASK_KEY_PRESS};
    xcb_create_window(connection_, XCB_COPY_FROM_PARENT, window_, screen.root, 90, 50, 1100, 700, 0,
                      XCB_WINDOW_CLASS_INPUT_OUTPUT, XCB_COPY_FROM_PARENT,
                      XCB_CW_BACK_PIXEL | XCB_CW_EVENT_MASK, values);
    xcb_map_window(connection_, window_);
    xcb_flush(connection_);
  }
  // The X server destroys a client's windows when its connection closes, so the window needs no
  // call of its own.
  ~GameWindow() { xcb_disconnect(connection_); }

  /// Whether a key has been pressed since the last call.
  bool HasHeardKey() {
    bool has_heard = false;
    // Takes all waiting events without blocking, so a key counts for one call only. Keys pressed
    // earlier stay queued, and a test may ask long after the key.
    while (xcb_generic_event_t* event = xcb_poll_for_event(connection_)) {
      // The top bit marks events that another client has sent, and is masked off so that those
      // keys count too.
      has_heard |= (event->response_type & 0x7F) == XCB_KEY_PRESS;
      std::free(event);
    }
    return has_heard;
  }

  void Place(uint32_t x, uint32_t y, uint32_t width, uint32_t height) {
    // Same order as the mask bits below: x, y, width, height.
    const uint32_t values[] = {x, y, width, height};
    xcb_configure_window(connection_, window_,
                         XCB_CONFIG_WINDOW_X | XCB_CONFIG_WINDOW_Y | XCB_CONFIG_WINDOW_WIDTH |
                             XCB_CONFIG_WINDOW_HEIGHT,
                         values);
    xcb_flush(connection_);
  }

  void Show(bool visible) {
    visible ? xcb_map_window(connection_, window_) : xcb_unmap_window(connection_, window_);
    xcb_flush(connection_);
  }

  xcb_window_t number() const { return window_; }

 private:
  xcb_connection_t* const connection_ = xcb_connect(nullptr, nullptr);
  const xcb_window_t window_ = xcb_generate_id(connection_);
};

/// Tells other programs what a window manager tells them: its windows, and which one the player is
/// in.
class WindowManager {
 public:
  // The root window's properties are the whole of this manager; it moves and decorates nothing.
  // The pointer to its check window is written last, when the list of windows and the active one
  // already stand.
  explicit WindowManager(xcb_window_t game) : game_(game) {
    xcb_create_window(connection_, XCB_COPY_FROM_PARENT, window_, root_, 0, 0, 1, 1, 0,
                      XCB_WINDOW_CLASS_INPUT_ONLY, XCB_COPY_FROM_PARENT, 0, nullptr);
    Tell(root_, "_NET_SUPPORTED", XCB_ATOM_ATOM, Atom("_NET_ACTIVE_WINDOW"));
    Tell(root_, "_NET_CLIENT_LIST", XCB_ATOM_WINDOW, game_);
    Activate(game_);
    for (const xcb_window_t window : {window_, root_}) {
      Tell(window, "_NET_SUPPORTING_WM_CHECK", XCB_ATOM_WINDOW, window_);
    }
  }
  // Takes the check window away with the connection, while the properties on the root stay behind.
  // Programs can thus tell that the manager they name is gone.
  ~WindowManager() { xcb_disconnect(connection_); }

  void ActivateGame() { Activate(game_); }
  void ActivateDesktop() { Activate(root_); }
  // 0 is no window at all, unlike the root that ActivateDesktop names.
  void ActivateNothing() { Activate(0); }

 private:
  void Activate(xcb_window_t window) { Tell(root_, "_NET_ACTIVE_WINDOW", XCB_ATOM_WINDOW, window); }

  xcb_atom_t Atom(std::string_view name) {
    // Creates the atom if the server doesn't know it yet, and waits for the answer. Without one
    // the atom is 0.
    const auto request =
        xcb_intern_atom(connection_, 0, static_cast<uint16_t>(name.size()), name.data());
    xcb_intern_atom_reply_t* reply = xcb_intern_atom_reply(connection_, request, nullptr);
    const xcb_atom_t atom = reply != nullptr ? reply->atom : 0;
    std::free(reply);
    return atom;
  }

  // Replaces the old value, so a property holds exactly one item of 32 bits. The flush matters
  // because nothing else may be sent on this connection for a while.
  void Tell(xcb_window_t window, std::string_view property, xcb_atom_t type, uint32_t value) {
    xcb_change_property(connection_, XCB_PROP_MODE_REPLACE, window, Atom(property), type, 32, 1,
                        &value);
    xcb_flush(connection_);
  }

  const xcb_window_t game_;
  xcb_connection_t* const connection_ = xcb_connect(nullptr, nullptr);
  // These two are made from the connection, so it has to stay declared above them.
  const xcb_window_t root_ = xcb_setup_roots_iterator(xcb_get_setup(connection_)).data->root;
  const xcb_window_t window_ = xcb_generate_id(connection_);
};

/// Lets a person run the command once the window with that title has been drawn.
bool Act(const std::string& title, const std::string& command, const std::string& picture = "") {
  // The library's events go on while the person acts. This process is the game itself, and the
  // answers to a click would otherwise not reach the listener.
  const Person person(title, "sleep 0.3; " + (picture.empty() ? "" : Picture(picture)) + command);
  return PumpUntil([&] { return person.is_done(); }, OrvaFireEvents);
}

/// A command that clicks at a place of the window.
std::string Click(int x, int y) {
  // $W is left for the shell that runs the person's command. The coordinates count from the
  // window's corner, so a click hits the same button wherever the window stands.
  return fmt::format("xdotool mousemove --window $W {} {} click 1", x, y);
}

size_t CountSeen(const std::string& title) {
  // Prints one line for each window, so the line feeds are the count. The anchors keep a title
  // from matching a longer one that contains it.
  FILE* search = popen(("xdotool search --onlyvisible --name '^" + title + "$' 2>&1").c_str(), "r");
  size_t lines = 0;
  for (int c; (c = std::fgetc(search)) != EOF;) lines += c == '\n';
  pclose(search);
  return lines;
}
bool IsSeen(const std::string& title) { return CountSeen(title) != 0; }

class AboveGame : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    // The game's window stands first, so pages and notices have something to appear above. The
    // listener is added before the "game" order, whose greeting is awaited at the end, and the
    // overlay is started before the game is announced.
    window_ = std::make_unique<GameWindow>();
    client_ = std::make_unique<Program>(platform::Quoted(ORVA_SANDBOX "/client.py") +
                                        " --until-input-ends --no-game-pipe");
    // Three arguments after the program's name are how main recognises a helper process; the scope
    // and the web address make it share this run's sandbox.
    platform_ = std::make_unique<Program>(
        fmt::format("--platform {} {}", getenv("ORVA_SCOPE"), servers.Url("")), program);
    NamedPipeMgr::Instance().AddListener(answers_);
    Order("overlay");
    Order(fmt::format("game {} {} {}", kGame, platform::CurrentProcessId(), kAccount));
    ASSERT_TRUE(Await(ORVA_TG_GAME_INITIALIZE_INFO));
  }
  static void TearDownTestSuite() {
    // Runs before main finalizes the library. The last test may have ended the platform already,
    // and resetting it twice does no harm.
    platform_.reset();
    client_.reset();
    window_.reset();
  }

  /// Gives the platform's program an order, and waits until it has been carried out.
  static void Order(const std::string& order) {
    // The counter makes each echo unique, even for an order given twice. The line feed in the
    // search keeps "#1" from being found in "#12".
    platform_->Say(order + " #" + std::to_string(++orders_));
    EXPECT_TRUE(PumpUntil([&] { return platform_->Heard("#" + std::to_string(orders_) + "\n"); },
                          OrvaFireEvents));
  }
  static uint32_t OverlayProcess() { return NumberBehind(platform_->Output(), "overlay process "); }

  static void Send(const GameMessage& package) {
    EXPECT_TRUE(NamedPipeMgr::Instance().SendPackage(0, package));
  }
  static void OpenPage(uint32_t number, const std::string& path) {
    Send(PageRequest(kGame, number, servers.Url(path)));
  }
  static void Navigate(uint32_t number, const std::string& url) {
    GameMessage package;
    package.set_cmd(ORVA_GT_NAVIGATE_REQUEST);
    package.mutable_navigate_web_request()->set_game_id(kGame);
    package.mutable_navigate_web_request()->set_browser_id(number);
    package.mutable_navigate_web_request()->set_url(url);
    Send(package);
  }
  static void ClosePage(uint32_t number) {
    GameMessage package;
    package.set_cmd(ORVA_GT_CLOSE_BROWSER_REQUEST);
    package.mutable_close_browser_request()->set_game_id(kGame);
    package.mutable_close_browser_request()->set_browser_id(number);
    Send(package);
  }

  /// The next answer of that kind.
  static std::optional<GameMessage> Await(OrvaCommands command) {
    // Finds the oldest package of this kind and leaves the others, so a test may collect answers
    // of different kinds in any order. The search is repeated after the wait instead of keeping an
    // iterator, because packages that arrive can move the vector's contents.
    auto& packages = answers_->packages;
    const auto find = [&] { return std::ranges::find(packages, command, &GameMessage::cmd); };
    if (!PumpUntil([&] { return find() != packages.end(); }, OrvaFireEvents)) return std::nullopt;
    GameMessage package = *find();
    packages.erase(find());
    return package;
  }
  static uint32_t Created() {
    const auto answer = Await(ORVA_TG_CREATE_BROWSER_RESPONSE);
    // 1 is returned when no answer has come in time, so that the empty optional isn't read.
    // Navigated and Closed do the same.
    return answer ? answer->create_browser_response().result() : 1;
  }
  static uint32_t Navigated() {
    const auto answer = Await(ORVA_TG_NAVIGATE_RESPONSE);
    return answer ? answer->navigate_web_response().result() : 1;
  }
  static uint32_t Closed() {
    const auto answer = Await(ORVA_TG_CLOSE_BROWSER_RESPONSE);
    return answer ? answer->close_browser_response().result() : 1;
  }
  /// Waits for the player's answer to a notice of that type.
  static int Answered(uint32_t type) {
    const auto answer = Await(ORVA_TG_POPUP_WINDOW_RESPONSE);
    // -1 covers both a missing answer and one for another type. The latter has been taken out all
    // the same and can't be awaited again.
    if (!answer || answer->popup_window_response().window_type() != type) return -1;
    return answer->popup_window_response().response();
  }
  static std::string Called() {
    // The event's name and its parameter with a space between, or an empty string when no page has
    // called.
    const auto answer = Await(ORVA_TG_SEND_WEB_EVENT);
    return answer ? answer->browser_web_event().event_name() + " " +
                        answer->browser_web_event().event_param()
                  : "";
  }

  // Shared by all tests of the suite, like the processes behind them. An answer that one test
  // leaves in the list is found by the next that awaits its kind, so tests should collect their
  // own.
  static inline int orders_ = 0;
  static inline const std::shared_ptr<Answers> answers_ = std::make_shared<Answers>();
  static inline std::unique_ptr<GameWindow> window_;
  static inline std::unique_ptr<Program> client_, platform_;
};

constexpr const char* kInvite = "key Tab Return";

TEST_F(AboveGame, PagesOpenWithThePlayerSignedInAndCallTheGame) {
  OpenPage(1, "/web/friends.html");
  EXPECT_EQ(Created(), kSuccess);
  ASSERT_TRUE(Act("Friends", Keys(kInvite), "overlay-page"));
  EXPECT_EQ(Called(), R"(invite {"data": {"by":"900001","friend":"Bo"}})");

  // A new account is signed in and the running game announced again under it. The next invitation
  // must then name 900002 as the sender, without the page having been opened anew.
  Order(fmt::format("account {}", kAccount + 1));
  Order(fmt::format("game {} {} {}", kGame, platform::CurrentProcessId(), kAccount + 1));
  Navigate(1, servers.Url("/web/friends.html?again"));
  EXPECT_EQ(Navigated(), kSuccess);
  ASSERT_TRUE(Act("Friends", Keys(kInvite)));
  EXPECT_EQ(Called(), R"(invite {"data": {"by":"900002","friend":"Bo"}})");
  Navigate(1, "http://127.0.0.1:1/");
  EXPECT_EQ(Navigated(), kFailure);

  // The keys typed into the page must not have reached the game. The call also empties the queue,
  // so the key found at the end can only be a later one.
  EXPECT_FALSE(window_->HasHeardKey());
  ASSERT_TRUE(Act("Friends", Keys("key Escape")));
  EXPECT_EQ(Closed(), kSuccess);
  EXPECT_TRUE(PumpUntil([] { return !IsSeen("Friends"); }, OrvaFireEvents));
  // Names no window, so the key goes to whichever has the keyboard.
  EXPECT_EQ(std::system("xdotool key g"), 0);
  EXPECT_TRUE(PumpUntil([] { return window_->HasHeardKey(); }, OrvaFireEvents))
      << "the game has the keyboard again";
}

TEST_F(AboveGame, PagesLeaveTheKeyboardToALargerDialogOfTheGame) {
  // Makes the game's window smaller than the dialog below, which opens at 1100 by 700. Both belong
  // to this process, so the page has two windows to choose from.
  window_->Place(90, 50, 400, 300);
  OpenPage(1, "/web/shop.html");
  EXPECT_EQ(Created(), kSuccess);
  ASSERT_TRUE(Act("Shop", Keys("sleep 0")));
  GameWindow dialog;
  // A page looks for its game's window twice a second.
  const std::string type =
      fmt::format("xdotool windowfocus --sync {} sleep 1.2 key g", dialog.number());
  EXPECT_EQ(std::system(type.c_str()), 0);
  EXPECT_TRUE(PumpUntil([&] { return dialog.HasHeardKey(); }, OrvaFireEvents));
  ASSERT_TRUE(Act("Shop", "xdotool windowfocus --sync $W"));
  ClosePage(1);  // returns the keyboard to the window above which it was opened
  EXPECT_EQ(Closed(), kSuccess);
  // The window is shared, and later tests calculate with its usual place.
  window_->Place(90, 50, 1100, 700);
}

TEST_F(AboveGame, PagesComeBackWithAWindowThatTheGameHasHidden) {
  // A second window of the game, so that the page still has one to stand above while the first is
  // hidden.
  GameWindow chat;
  chat.Place(90, 50, 700, 500);
  OpenPage(1, "/web/shop.html");
  EXPECT_EQ(Created(), kSuccess);
  ASSERT_TRUE(Act("Shop", "true"));
  window_->Show(false);
  // A page looks for its game's window twice a second.
  ASSERT_TRUE(Act("Shop", "sleep 1.2"));
  window_->Show(true);
  // Raising the game's window puts it over the page. Unless the page comes back on top within the
  // pause, the click falls into the game and the event awaited below never comes.
  const std::string raise = fmt::format("xdotool windowraise {}; sleep 1.2; ", window_->number());
  ASSERT_TRUE(Act("Shop", raise + Click(300, 230)));
  EXPECT_EQ(Called(), R"(writes {"data": "a name"})");
  ClosePage(1);
  EXPECT_EQ(Closed(), kSuccess);
}

TEST_F(AboveGame, APageThatSaysTooMuchIsNotLostWithoutAWord) {
  // Name and data share a limit of 100,000 characters. "goods" takes 5 of them, which leaves
  // 99,995 for the data. One letter more gives a RangeError, which the page reports in place of
  // its goods.
  constexpr size_t kMost = 100'000 - std::string_view("goods").size();
  const struct {
    std::string letter;
    size_t count;
    std::string heard;
  } kCases[] = {{"x", kMost, R"(goods {"data": ")" + std::string(kMost, 'x') + R"("})"},
                {"x", kMost + 1, R"(goods {"data": "RangeError"})"},
                {"%22", kMost, "goods "}};  // no JSON, and twice as long as such
  for (const auto& [letter, count, heard] : kCases) {
    OpenPage(1, fmt::format("/web/greedy.html?letter={}&letters={}", letter, count));
    EXPECT_EQ(Created(), kSuccess);
    // Compared inside EXPECT_TRUE, so that a mismatch prints the case and not two texts of 100,000
    // characters.
    EXPECT_TRUE(Called() == heard) << letter << count;
    ClosePage(1);
    EXPECT_EQ(Closed(), kSuccess);
  }
}

TEST_F(AboveGame, EveryRequestIsAnswered) {
  ClosePage(5);
  EXPECT_EQ(Closed(), kFailure);
  Navigate(5, servers.Url("/web/shop.html"));
  EXPECT_EQ(Navigated(), kFailure);
  Send(PageRequest(kGame, 5, "file:///etc/passwd"));
  EXPECT_EQ(Created(), kFailure);
  // The 2,048 letters come on top of the site's own address, so the whole is longer than that.
  Send(PageRequest(kGame, 5, servers.Url("/?") + std::string(2048, 'x')));
  EXPECT_EQ(Created(), kFailure) << "its address cannot be passed on";
  // Names a game that this process isn't, and no answer is awaited. Had one come, Created below
  // would take it first, since it picks the oldest.
  Send(PageRequest(kOtherGame, 6, servers.Url("/web/shop.html")));
  GameMessage tall = PageRequest(kGame, 5, servers.Url("/web/lanterns.html"));
  // 3,000 is far taller than the screen. The command below lets xdotool print the geometry as
  // shell variables and checks that the page begins at 0 or lower down and ends by 800.
  tall.mutable_create_browser_request()->set_height(3000);
  Send(tall);
  EXPECT_EQ(Created(), kSuccess) << "and nothing for the page above another game";
  EXPECT_TRUE(Act("Lanterns",
                  "eval $(xdotool getwindowgeometry --shell $W) && "
                  "[ $Y -ge 0 ] && [ $((Y + HEIGHT)) -le 800 ]"))
      << "all of it on the screen";
  ClosePage(5);
  EXPECT_EQ(Closed(), kSuccess);
}

TEST_F(AboveGame, NoticesLeaveTheKeyboardToTheGame) {
  using namespace ::orva::orva_common_protocol;
  Order("notice 10");
  // The key is pressed while the notice is on the screen and must go to the game. It waits in the
  // window's queue until HasHeardKey is asked near the end.
  ASSERT_TRUE(Act("温馨提示", "xdotool key g; " + Click(120, 160), "overlay-notice"));
  EXPECT_EQ(Answered(10), ORVA_POPUP_WINDOW_RESPONSE_CONFIRM);
  // Nobody clicks this one, so it has to close by itself.
  Order("notice 7");
  ASSERT_TRUE(Act("Notice", "true", "overlay-advice"));
  EXPECT_EQ(Answered(7), ORVA_POPUP_WINDOW_RESPONSE_TIMEOUT) << "after six seconds";
  EXPECT_TRUE(PumpUntil([] { return window_->HasHeardKey(); }, OrvaFireEvents));
  EXPECT_TRUE(PumpUntil([] { return platform_->Heard("heard 118 of 0"); }, OrvaFireEvents));
}

TEST_F(AboveGame, NoticesAreSeenInTheGameWhileThePlayerIsThere) {
  // Waits until the notice's horizontal middle meets the condition, then asks once more for the
  // result. The notice should be centred on the game: 90 + 1100 / 2 = 640, and after the move 20 +
  // 800 / 2 = 420.
  const auto has_middle = [](const std::string& x) {
    const std::string ask =
        "eval $(xdotool getwindowgeometry --shell $W) && [ $((X + WIDTH / 2)) " + x + " ]";
    return Act("温馨提示", Until(ask) + ask);
  };
  Order("notice 10");
  ASSERT_TRUE(has_middle("= 640"));
  window_->Place(20, 30, 800, 500);
  ASSERT_TRUE(has_middle("= 420"));
  {
    // From here on something tells which window is active. Before, the notice followed the game's
    // window alone, and it must do so again once this object is gone.
    WindowManager manager(window_->number());
    manager.ActivateDesktop();
    ASSERT_TRUE(has_middle("-gt 1280")) << "off the screen";
    manager.ActivateGame();
    ASSERT_TRUE(has_middle("= 420"));
    manager.ActivateNothing();
    window_->Show(false);
    ASSERT_TRUE(has_middle("-gt 1280")) << "the player is on another, empty desktop";
    window_->Show(true);
    ASSERT_TRUE(has_middle("= 420"));
    // Sends the notice away once more, so that its return after the block can only come from the
    // end of the manager.
    manager.ActivateDesktop();
    ASSERT_TRUE(has_middle("-gt 1280"));
  }
  ASSERT_TRUE(has_middle("= 420")) << "nobody tells any more where the player is";
  ASSERT_TRUE(Act("温馨提示", Click(120, 160)));
  EXPECT_NE(Answered(10), -1) << "it still takes clicks";
  window_->Place(90, 50, 1100, 700);
}

// A complete request to show the window, with a text already in it. Tests change single fields:
// is_show 0 hides the window again, and a long original text makes the request too large for the
// overlay.
GameMessage TextRequest() {
  GameMessage package;
  package.set_cmd(ORVA_GT_SHOW_SOFT_KEYBOARD);
  auto& request = *package.mutable_show_soft_keyboard();
  request.set_game_id(kGame);
  request.set_is_password(0);
  request.set_is_show(1);
  request.set_tips_text("What shall your horse be called?");
  request.set_original_text("Bucephalus");
  request.mutable_language_state()->set_game_id(kGame);
  request.mutable_language_state()->set_language_id(0);
  request.mutable_language_state()->set_state(0);
  request.set_show_text_language(3);
  return package;
}

TEST_F(AboveGame, TextIsTypedIntoAWindowOfItsOwn) {
  for (const std::string name : {"Rocinante", "Babieca"}) {
    Send(TextRequest());
    const auto shown = Await(ORVA_TG_CROSS_SHOW_SOFT_KEYBOARD_RESULT);
    ASSERT_TRUE(shown);
    EXPECT_NE(shown->show_soft_keyboard_response().wnd_handler(), 0u);
    // Each takes the keyboard from the game, which got it back from the last one.
    ASSERT_TRUE(Act("Enter text", Keys("type '" + name + "'; xdotool key Return"), "overlay-text"));
    const auto typed = Await(ORVA_TG_CROSS_SOFT_KEYBOARD_INPUT_RESULT);
    ASSERT_TRUE(typed);
    // Equal to the typed name alone: "Bucephalus", which the request put into the window, has been
    // replaced, not continued.
    EXPECT_EQ(typed->soft_keyboard_input_result().input_text(), name);
  }
}

TEST_F(AboveGame, TextWindowsGoWithTheGameThatHasAskedForThem) {
  Send(TextRequest());
  ASSERT_TRUE(Await(ORVA_TG_CROSS_SHOW_SOFT_KEYBOARD_RESULT));
  // Drops any earlier greeting, which Await would otherwise take for the one that the new pipe
  // brings.
  answers_->packages.clear();
  // A game's pipe is numbered by its process, so the same number must be free again before AddPipe
  // can take it. The text window was never told to hide; losing the pipe has to be enough.
  const uint32_t pipe_id = platform::CurrentProcessId() + kFirstGamePipe;
  NamedPipeMgr::Instance().RemovePipe(pipe_id);  // it starts again in the same process
  ASSERT_TRUE(NamedPipeMgr::Instance().AddPipe(pipe_id));
  EXPECT_TRUE(Await(ORVA_TG_GAME_INITIALIZE_INFO));
  EXPECT_TRUE(PumpUntil([] { return !IsSeen("Enter text"); }, OrvaFireEvents));
}

TEST_F(AboveGame, TextsTooLongForTheOverlayGoToThePlatformsProgram) {
  GameMessage shows = TextRequest(), hides = TextRequest();
  shows.mutable_show_soft_keyboard()->set_original_text(std::string(2048, 'x'));
  // Short enough for the overlay, but the window it should hide was asked of the platform's
  // program, so the request has to follow it there.
  hides.mutable_show_soft_keyboard()->set_is_show(0);
  for (const GameMessage& request : {shows, hides}) {
    // Remembers how much had been printed, so that the second round can't be satisfied by the line
    // of the first.
    const size_t before = platform_->Output().size();
    Send(request);
    EXPECT_TRUE(PumpUntil(
        [&] { return platform_->Output().find("heard 1026", before) != std::string::npos; },
        OrvaFireEvents));
  }
}

TEST_F(AboveGame, CandidatesStandWhereTheGameWantsThem) {
  GameMessage place;
  place.set_cmd(ORVA_GT_SET_CANDIDATELIST_WINDOW_POSITION);
  auto& position = *place.mutable_candidate_list_window_position();
  position.set_game_id(kGame);
  position.set_orva_id(kPlayer);
  // Counted from the game's window, which stands at 90, 50. On the screen that makes 390, 450, the
  // position the command below looks for.
  position.set_position_left(300);
  position.set_position_top(400);
  Send(place);
  GameMessage list;
  list.set_cmd(ORVA_GT_INPUT_LANGUAGE_CANDIDATELIST_CHANGED);
  auto& candidates = *list.mutable_input_language_candidate_list();
  candidates.set_game_id(kGame);
  candidates.set_language_id(0x0804);
  candidates.set_candidate_list_json(
      R"({"candidate_list":[{"candidate":"你好"},{"candidate":"拟好"},{"candidate":"你"}],)"
      R"("composition_text":"ni hao","message_type":"candidate_list"})");
  Send(list);
  ASSERT_TRUE(Act("Candidates", "xdotool getwindowgeometry $W | grep -q 'Position: 390,450'",
                  "overlay-candidates"));
  // With no candidates left, the window must go.
  candidates.set_candidate_list_json(
      R"({"candidate_list":null,"composition_text":"","message_type":"candidate_list"})");
  Send(list);
  EXPECT_TRUE(PumpUntil([] { return !IsSeen("Candidates"); }, OrvaFireEvents));
}

TEST_F(AboveGame, PagesGoWithTheProcessThatHasOpenedThem) {
  std::vector<std::unique_ptr<Program>> games;
  std::vector<uint32_t> processes;
  // Starts this program as another game, waits for its process number and only then announces it.
  // Numbers and programs are stored in the order of the starts, and `end` uses that index.
  const auto start = [&](OrvaGameID game_id = kOtherGame) {
    games.push_back(std::make_unique<Program>(
        fmt::format("{} {} {}", game_id, getenv("ORVA_SCOPE"), servers.Url("")), program));
    uint32_t process = 0;
    ASSERT_TRUE(
        PumpUntil([&] { return (process = NumberBehind(games.back()->Output(), "process ")) != 0; },
                  OrvaFireEvents));
    processes.push_back(process);
    Order(fmt::format("game {} {} {}", game_id, process, kAccount));
  };
  const auto see = [](size_t pages) {
    return PumpUntil([=] { return CountSeen("Shop") == pages; }, OrvaFireEvents);
  };
  const auto end = [&](size_t game, OrvaGameID game_id = kOtherGame) {
    // A killed process closes nothing itself. The "gone" order tells the platform, which has to
    // take the pages away.
    kill(static_cast<pid_t>(processes[game]), SIGKILL);
    Order(fmt::format("gone {} {}", game_id, processes[game]));
  };
  start();
  start();  // both have a page 1
  ASSERT_TRUE(see(2));
  end(0);
  // Closing the first game's page 1 must spare the other game's page with the same number, so
  // pages are told apart by process too.
  EXPECT_TRUE(see(1));
  end(1);
  EXPECT_TRUE(see(0));
  start();
  EXPECT_TRUE(see(1));
  end(2);
  EXPECT_TRUE(see(0));

  // Now the other process has the same game number as this one, which leaves only the process to
  // tell their pages apart.
  start(kGame);
  EXPECT_TRUE(see(1));
  end(3, kGame);
  OpenPage(1, "/web/shop.html");  // while the other process's page 1 closes
  EXPECT_EQ(Created(), kSuccess);
  ClosePage(1);
  EXPECT_EQ(Closed(), kSuccess);
  EXPECT_TRUE(see(0));
}

TEST_F(AboveGame, WindowsCloseWhenAnOverlayThatStoodStillIsBack) {
  OpenPage(1, "/web/shop.html");
  EXPECT_EQ(Created(), kSuccess);
  ASSERT_TRUE(PumpUntil([] { return IsSeen("Shop"); }, OrvaFireEvents));
  GameMessage text = TextRequest();
  Send(text);
  ASSERT_TRUE(Await(ORVA_TG_CROSS_SHOW_SOFT_KEYBOARD_RESULT));
  // Stopped, the overlay still exists but reads nothing, so messages to it pile up. The
  // navigations fill the queue before the two closing requests are sent, and those must not get
  // lost.
  kill(static_cast<pid_t>(OverlayProcess()), SIGSTOP);
  for (int i = 0; i < 30; ++i) Navigate(1, servers.Url("/web/shop.html"));  // it has room for 22
  text.mutable_show_soft_keyboard()->set_is_show(0);
  Send(text);
  ClosePage(1);
  ClosePage(99);
  // Page 1 was closed first, but its answer needs the overlay. The one for page 99 doesn't, and so
  // it comes while the overlay stands still. The answers to the navigations are left in the list;
  // no later test asks for them.
  const auto answer = Await(ORVA_TG_CLOSE_BROWSER_RESPONSE);
  ASSERT_TRUE(answer);
  EXPECT_EQ(answer->close_browser_response().browser_id(), 99u) << "there is no such page";
  kill(static_cast<pid_t>(OverlayProcess()), SIGCONT);
  EXPECT_EQ(Closed(), kSuccess);
  EXPECT_TRUE(PumpUntil([] { return !IsSeen("Shop") && !IsSeen("Enter text"); }, OrvaFireEvents));
}

// Has to stay the last test: it kills the overlay that the others share and finally ends the
// platform. GoogleTest runs the tests of a suite in the order of their definition unless told to
// shuffle.
TEST_F(AboveGame, TheGameHearsOfTheEndOfTheOverlay) {
  OpenPage(7, "/web/shop.html");
  EXPECT_EQ(Created(), kSuccess);
  Send(TextRequest());
  ASSERT_TRUE(Await(ORVA_TG_CROSS_SHOW_SOFT_KEYBOARD_RESULT));
  kill(static_cast<pid_t>(OverlayProcess()), SIGKILL);
  // Nobody asked for page 7 to be closed. The game gets this answer, and a result for the text
  // window, so that it doesn't wait for windows that are gone.
  EXPECT_EQ(Closed(), kFailure);
  EXPECT_TRUE(Await(ORVA_TG_CROSS_SOFT_KEYBOARD_INPUT_RESULT));
  EXPECT_TRUE(PumpUntil([] { return !IsSeen("Shop"); }, OrvaFireEvents));
  OpenPage(8, "/web/shop.html");
  EXPECT_EQ(Created(), kFailure) << "at once";
  Send(TextRequest());
  EXPECT_TRUE(Await(ORVA_TG_CROSS_SOFT_KEYBOARD_INPUT_RESULT))
      << "the platform's program doesn't show one either";

  Order("overlay");
  OpenPage(9, "/web/shop.html");
  EXPECT_EQ(Created(), kSuccess);
  // The new overlay takes the place of the running one, whose page 9 is reported closed as after a
  // crash.
  Order("overlay");  // while the other one runs
  EXPECT_EQ(Closed(), kFailure);
  OpenPage(10, "/web/shop.html");
  EXPECT_EQ(Created(), kSuccess);
  platform_.reset();
  EXPECT_TRUE(PumpUntil([] { return !IsSeen("Shop"); }, OrvaFireEvents))
      << "ends with the platform";
}

}  // namespace
}  // namespace pelmo

int main(int argc, char** argv) {
  // Takes GoogleTest's own flags out of the arguments first, so that the count below sees only
  // those of this program.
  testing::InitGoogleTest(&argc, argv);
  pelmo::program = argv[0];
  // Needs `program`, and has to precede StartLibrary and the start of other processes, which
  // inherit it.
  setenv("SystemRoot", (pelmo::Folder() + "/bus").c_str(), 1);
  // The tests themselves get a web address and perhaps a folder, so their count stays at 2 or 3.
  if (argc == 4) {  // --platform or a game, SCOPE WEB
    setenv("ORVA_SCOPE", argv[2], 1);
    pelmo::servers = pelmo::SandboxSite(argv[3]);
    if (argv[1] == std::string("--platform")) return pelmo::Platform().Run();
    return pelmo::RunOtherProcess(std::stoull(argv[1]));
  }
  pelmo::servers = pelmo::SandboxSite(argv[1]);
  if (argc > 2) pictures = argv[2];
  // The library must run before the tests, whose setup already uses its pipes. It is finalized
  // after RUN_ALL_TESTS, when the suite has let go of its window and processes.
  if (!pelmo::StartLibrary(pelmo::kGame)) return 1;
  const int result = RUN_ALL_TESTS();
  OrvaFinalize();
  return result;
}
