// Pages that a game shows itself, through the engine alone.
//
//   web_pages_test FOLDER_OF_THE_ENGINE WEB [FOLDER FOR PICTURES]
#include <dlfcn.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <filesystem>
#include <functional>
#include <mutex>
#include <string>
#include <vector>

#include "codec/encoding.h"
#include "contract/web.h"
#include "pages_testing.h"

namespace {

using pelmo::Utf8ToWide;
using pelmo::WideToUtf8;

// `main` fills these from the command line before the tests run. `System()` reads `folder` when it
// is first called, and `pictures` stays empty if there was no third argument.
std::string folder, web, pictures;

// Loads the engine at the first call and keeps it: the static reference is bound once, so later
// calls skip the loading and return the same object. A test that calls `Initialize` with another
// program changes this shared object for the tests after it, and so has to put the name back.
WebRender::IWebRenderSystem& System() {
  static WebRender::IWebRenderSystem& system = [&]() -> WebRender::IWebRenderSystem& {
    void* library = dlopen((folder + "/orva_web_render.dll").c_str(), RTLD_NOW);
    auto* get = reinterpret_cast<WebRender::GetWebRenderInterfaceFunction*>(
        dlsym(library, WebRender::kGetWebRenderInterface));
    get()->Initialize(Utf8ToWide(folder).c_str(), u"hvb_browser.exe");
    return *get();
  }();
  return system;
}

constexpr uint32_t kPage = 7;

/// A game that keeps one picture of the page, and writes down all else.
class Game : public testing::Test, public WebRender::IXBlinkWebBrowserEvent {
 protected:
  // The default view holds left, top, right and bottom: 650 - 10 = 640 pixels wide and 500 - 20 =
  // 480 high. A failed assertion in here leaves just this method, not the test that called it.
  void Open(const std::string& address, WebRender::WebRect view = {10, 20, 650, 500}) {
    page_ = System().CreatePage(kPage, Utf8ToWide(address).c_str(), view, 0, 0);
    ASSERT_NE(page_, nullptr);
    page_->SetEventSink(this);
  }
  void TearDown() override {
    // Null if the page could not be created or if the test has destroyed it itself. The page has
    // to go here, while the mutex and the lists that its callbacks use still exist.
    if (page_ != nullptr) page_->Destroy(1);
  }

  bool WaitFor(const std::string& event) {
    // Looks for the exact text that a callback gave to `Note`, and an event from before counts
    // too. To wait for a second event with the same text, call `TakeEvents` first.
    return WaitUntil([&] { return std::ranges::count(events_, event) > 0; });
  }
  bool WaitUntil(const std::function<bool()>& done) {
    std::unique_lock lock(mutex_);
    // `done` runs with `mutex_` held, so it may read the fields directly but must not call
    // `Pixels` or `TakeEvents`, which would lock the same mutex again. `Note` and `Copy` wake it.
    // After 60 seconds without success the result is false.
    return changed_.wait_for(lock, std::chrono::seconds(60), done);
  }
  std::vector<std::string> TakeEvents() {
    std::lock_guard lock(mutex_);
    // Empties the list in the same locked step, so an event that comes meanwhile is either in the
    // returned list or in the next one.
    return std::exchange(events_, {});
  }
  std::vector<uint32_t> Pixels() {
    std::lock_guard lock(mutex_);
    return pixels_;
  }
  /// The page has taken and done all that came before.
  void Buy() {
    // Presses the shop's button while its field is empty, hence the empty owner in the answer.
    // Needs a listener for `buy`. The events are dropped afterwards so that the next `Buy` waits
    // for its own answer.
    Click(320, 290);
    ASSERT_TRUE(WaitFor("buy {\"owner\":\"\"}"));
    TakeEvents();
  }

  void Click(int x, int y) {
    // The position travels in one number, y in the upper 16 bits and x in the lower: (320, 290)
    // becomes 290 * 65536 + 320 = 19005760. A negative x would overwrite y.
    const uint32_t place = static_cast<uint32_t>(y) << 16 | static_cast<uint32_t>(x);
    // The Windows messages for a mouse move, the left button going down and the left button going
    // up.
    page_->HandleWindowMessage(0x200, 0, place, 0);
    page_->HandleWindowMessage(0x201, 1, place, 0);
    page_->HandleWindowMessage(0x202, 0, place, 0);
  }
  /// As a window tells of it: the key, the character that it writes, the key again.
  void Type(char16_t key, std::u16string_view characters) {
    page_->HandleWindowMessage(0x100, key, 1, 0);
    // One message for each UTF-16 unit, so an emoji arrives as two halves that have to be joined
    // again: "你😀" makes three messages.
    for (char16_t unit : characters) page_->HandleWindowMessage(0x102, unit, 1, 0);
    page_->HandleWindowMessage(0x101, key, 1, 0);
  }
  void OnJsCallBack(uint32_t, const char16_t* function, const char16_t* parameter) override {
    Note(WideToUtf8(function) + " " + WideToUtf8(parameter));
  }
  void OnBitmapUpdate(uint32_t id, WebRender::WebBitmap picture,
                      WebRender::WebPoint place) override {
    EXPECT_EQ(id, kPage);
    EXPECT_EQ(place.x, 10);
    EXPECT_EQ(place.y, 20);
    {
      std::lock_guard lock(mutex_);
      // A whole picture sets the width by which `Copy` finds its rows, so this comes first. The
      // block ends before `Copy`, which locks the same mutex.
      width_ = picture.width;
      height_ = picture.height;
      pixels_.assign(static_cast<size_t>(width_) * height_, 0);
    }
    Copy(picture.bits, {0, 0, picture.width, picture.height});
  }
  void OnBitmapUpdatePart(uint32_t, void* bits, WebRender::WebRect,
                          WebRender::WebRect damage) override {
    // `bits` is read as a whole picture with rows of `width_` pixels, even though just `damage` is
    // taken from it. A whole picture must have come before to set that width.
    Copy(bits, damage);
  }
  void OnBeforeNavigate(uint32_t, uint32_t) override {}
  void OnNavigateComplete(uint32_t, const char16_t* url) override {
    const std::string address = WideToUtf8(url);
    Note("loaded " + address.substr(address.find("/", 8)));
  }
  void OnNavigateError(uint32_t, uint32_t, uint32_t, const char16_t*, int32_t) override {
    Note("error");
  }
  void OnTitleChange(uint32_t, const char16_t* title) override {
    Note("title " + WideToUtf8(title));
  }
  void OnCommandStateChange(uint32_t, int32_t back, int32_t forward) override {
    Note("history " + std::to_string(back) + std::to_string(forward));
  }
  void OnDocumentComplete(uint32_t, uint32_t) override {}
  void OnCrashed(uint32_t, uint32_t) override { Note("crashed"); }

  void Note(const std::string& event) {
    std::lock_guard lock(mutex_);
    events_.push_back(event);
    changed_.notify_all();
  }
  /// Only what is said to have changed: the rest must have stayed.
  void Copy(const void* bits, WebRender::WebRect area) {
    {
      std::lock_guard lock(mutex_);
      const auto* from = static_cast<const uint32_t*>(bits);
      // Right and bottom lie just outside the area, so an empty area copies nothing.
      for (int y = area.top; y < area.bottom; ++y) {
        for (int x = area.left; x < area.right; ++x) {
          pixels_[static_cast<size_t>(y) * width_ + x] = from[static_cast<size_t>(y) * width_ + x];
        }
      }
      ++frames_;
      // With `holds_` set the frame stays with the test, which then has to release it. Otherwise
      // it goes back to the engine below, once its pixels are copied.
      if (holds_) held_ = bits;
      changed_.notify_all();
    }
    if (held_ == nullptr) System().ReleaseFrame(bits);
  }

  WebRender::IXBlinkWebBrowser* page_ = nullptr;
  std::mutex mutex_;
  std::condition_variable changed_;
  std::vector<std::string> events_;
  std::vector<uint32_t> pixels_;
  // `frames_` counts whole and partial pictures alike.
  int width_ = 0, height_ = 0, frames_ = 0;
  bool holds_ = false;
  // The engine's own memory, not a copy. Null while no frame is held back.
  const void* held_ = nullptr;
};

TEST_F(Game, ShowsAPageThatIsClickedAndTypedInto) {
  Open(web + "/web/shop.html");
  EXPECT_TRUE(page_->AddJsEventListener(u"buy"));
  EXPECT_TRUE(page_->AddJsEventListener(u"rings"));
  ASSERT_TRUE(WaitFor("loaded /web/shop.html"));
  EXPECT_TRUE(WaitFor("title Shop"));
  ASSERT_TRUE(WaitUntil([&] { return frames_ > 0 && width_ == 640 && height_ == 480; }));

  // WM_SETFOCUS: tells the page that it has the keyboard, before keys are sent to it.
  page_->HandleWindowMessage(0x7, 0, 0, 0);
  Click(320, 235);
  // These keys leave "A你😀" in the field: Shift writes nothing, the backspace takes the x back, and
  // Enter sends the form. 0xE5 is the key that Windows reports for text from an input method.
  Type(0x10, u"");  // Shift, alone
  Type(u'A', u"A");
  Type(u'X', u"x");
  Type(0x08, u"\b");
  Type(0xE5, u"你😀");
  Type(0x0D, u"\r");
  ASSERT_TRUE(WaitFor("buy {\"owner\":\"A你😀\"}"));
  EXPECT_TRUE(WaitFor("rings once")) << "no film or sound plays";
  // The quotation marks would end a string early if the value were put into a script as it is.
  page_->ExecuteScriptEvent(u"bought", u"It is \"yours\"!");
  const std::vector<uint32_t> before = Pixels();
  EXPECT_TRUE(WaitUntil([&] { return pixels_ != before; })) << "the page thanks";
  EXPECT_TRUE(KeepPicture(pictures, "page-in-a-game", Pixels(), 640));
}

TEST_F(Game, HasItsOrdersObeyedInTheirOrder) {
  Open(web + "/web/shop.html");
  page_->AddJsEventListener(u"buy");
  ASSERT_TRUE(WaitFor("loaded /web/shop.html"));
  page_->HandleWindowMessage(0x7, 0, 0, 0);
  std::string name;
  // A round is 12 messages, the loop 312. If one overtook another, an x would get into the name or
  // a letter would miss the field, so the owner must be exactly A to Z.
  for (char16_t letter = u'A'; letter <= u'Z'; ++letter) {
    Click(320, 235);  // the field
    Type(letter, std::u16string(1, letter));
    Click(320, 20);  // beside it
    Type(u'X', u"x");
    name += static_cast<char>(letter);
  }
  Click(320, 235);
  Type(0x0D, u"\r");
  EXPECT_TRUE(WaitFor("buy {\"owner\":\"" + name + "\"}")) << testing::PrintToString(events_);
}

TEST_F(Game, IsHeardByEachPageThatFollows) {
  Open(web + "/web/shop.html");
  page_->AddJsEventListener(u"buy");
  std::string other = web;
  other.replace(other.find("127.0.0.1"), 9, "localhost");  // has a process of its own
  ASSERT_TRUE(WaitFor("loaded /web/shop.html"));
  TakeEvents();
  // The first page came from `web`, so each step changes the site. The listener was added once,
  // and `Buy` at the end shows that it still works after three changes.
  for (const std::string& site : {other, web, other}) {
    page_->Navigate(Utf8ToWide(site + "/web/shop.html").c_str());
    for (int i = 0; i < 20; ++i) Click(320, 235);
    ASSERT_TRUE(WaitFor("loaded /web/shop.html"));
    // Both sites give the same text, so an old event would end the next wait at once.
    TakeEvents();
  }
  ASSERT_TRUE(WaitUntil([&] { return frames_ > 0; }));
  Buy();
}

TEST_F(Game, IsNotStoppedByAPageThatAsksThePlayer) {
  Open(web + "/web/shop.html");
  page_->AddJsEventListener(u"answered");
  ASSERT_TRUE(WaitFor("loaded /web/shop.html"));
  // The question has to be answered with no in the player's place. An engine that waited for a
  // person would let the 60 seconds of `WaitFor` pass.
  page_->ExecuteScriptEvent(u"ask", u"Really?");
  EXPECT_TRUE(WaitFor("answered false"));
  page_->AddJsEventListener(u"pays");
  Click(600, 22);
  EXPECT_TRUE(WaitFor("pays silver")) << "without a list on the player's screen";
  page_->Navigate(Utf8ToWide(web + "/status/401").c_str());
  EXPECT_TRUE(WaitFor("loaded /status/401")) << "without a password";
}

TEST_F(Game, RefusesWhatAPageMayNotHave) {
  Open(web + "/web/greedy.html?window");
  for (const char16_t* wish : {u"window", u"place", u"camera", u"mouse", u"screen", u"drag"}) {
    page_->AddJsEventListener(wish);
  }
  ASSERT_TRUE(WaitFor("loaded /web/greedy.html?window"));
  EXPECT_TRUE(WaitFor("window refused"));
  page_->HandleWindowMessage(0x7, 0, 0, 0);
  // `Home::TearDown` looks for the downloaded file after the last test.
  Click(40, 115);  // which also begins a download
  for (const char* wish : {"place", "camera", "mouse", "screen"}) {
    EXPECT_TRUE(WaitFor(std::string(wish) + " refused")) << testing::PrintToString(events_);
  }
  // Packed as in `Click`: from x 60, y 35 to x 400, y 300.
  constexpr uint32_t kLink = 35 << 16 | 60, kBesideIt = 300 << 16 | 400;
  page_->HandleWindowMessage(0x201, 1, kLink, 0);
  page_->HandleWindowMessage(0x200, 1, kBesideIt, 0);
  EXPECT_TRUE(WaitFor("drag refused"));
  // The button stays down until the refusal has come, because letting go would end the drag.
  page_->HandleWindowMessage(0x202, 0, kBesideIt, 0);
}

TEST_F(Game, ShowsInPlaceOfThePageWhatItOpensInANewWindow) {
  Open(web + "/web/greedy.html");
  page_->AddJsEventListener(u"goods");
  ASSERT_TRUE(WaitFor("loaded /web/greedy.html"));
  Click(60, 275);
  ASSERT_TRUE(WaitFor("loaded /web/shop.html?owner=Anna"));
  const auto changes = [&](const char16_t* event, const char16_t* value) {
    // Taken before the event is sent, so that a quick answer still counts as a change.
    const std::vector<uint32_t> before = Pixels();
    page_->ExecuteScriptEvent(event, value);
    return WaitUntil([&] { return !std::equal(before.begin(), before.end(), pixels_.begin()); });
  };
  EXPECT_TRUE(changes(u"bought", u"Thanks!")) << "the new window is not drawn";
  page_->ExecuteScriptEvent(u"goods", u"a hat");
  EXPECT_TRUE(WaitFor("goods a hat")) << "the first page doesn't hear the game";
  TakeEvents();
  page_->ExecuteScriptEvent(u"go", u"http://127.0.0.99/");
  EXPECT_TRUE(WaitFor("error"));
  // After the failed address it is the shop page that must load again. Its first `loaded` was
  // dropped above, since the text is the same.
  page_->Refresh();
  EXPECT_TRUE(WaitFor("loaded /web/shop.html?owner=Anna"));
  TakeEvents();
  EXPECT_TRUE(changes(u"paid", u"a sword")) << "the first page is not drawn again";
  EXPECT_TRUE(WaitFor("goods a sword"));
  EXPECT_TRUE(WaitFor("loaded /web/greedy.html"));
}

TEST_F(Game, LeavesAPageWhoseScriptNeverEnds) {
  const std::u16string shop = Utf8ToWide(web + "/web/shop.html");
  Open(web + "/web/shop.html");
  for (const bool goes_back : {true, false}) {
    ASSERT_TRUE(WaitFor("loaded /web/shop.html"));
    page_->Navigate(Utf8ToWide(web + "/web/greedy.html").c_str());
    ASSERT_TRUE(WaitFor("loaded /web/greedy.html"));
    page_->ExecuteScriptEvent(u"time", goes_back ? u"all" : u"when it is left");
    // Comes after the script has been given its order and before the page is left, so that the
    // next wait needs a new `loaded`.
    TakeEvents();
    // `GoBack` returns nothing, so the result of `Navigate` is cast away to give both arms the
    // same type.
    goes_back ? page_->GoBack() : static_cast<void>(page_->Navigate(shop.c_str()));
  }
  EXPECT_TRUE(WaitFor("loaded /web/shop.html"));
  const std::vector<std::string> events = TakeEvents();
  EXPECT_EQ(std::ranges::count(events, "error") + std::ranges::count(events, "crashed"), 0);
}

TEST_F(Game, GivesAndGetsValuesOfAnyLength) {
  Open(web + "/web/greedy.html");
  page_->AddJsEventListener(u"goods");
  ASSERT_TRUE(WaitFor("loaded /web/greedy.html"));
  std::string goods;
  for (int i = 0; goods.size() < 1'000'000; ++i) goods += "{\"剑\": " + std::to_string(i) + "}";
  page_->ExecuteScriptEvent(u"goods", Utf8ToWide(goods).c_str());
  // A short value as a marker: once it is heard, the long one before it must have come too, once
  // and in one piece.
  page_->ExecuteScriptEvent(u"goods", u"more");
  ASSERT_TRUE(WaitFor("goods more"));
  EXPECT_EQ(std::ranges::count(TakeEvents(), "goods " + goods), 1);
  // 15 + 200,000 characters. A browser does not send the part after # to the server, so the server
  // has no say in the length.
  const std::string address = "/web/shop.html#" + std::string(200'000, 'x');
  page_->Navigate(Utf8ToWide(web + address).c_str());
  EXPECT_TRUE(WaitFor("loaded " + address));
}

TEST_F(Game, HasOnePictureAtATimeForAsLongAsItLikes) {
  Open(web + "/web/shop.html");
  page_->AddJsEventListener(u"buy");
  ASSERT_TRUE(WaitFor("loaded /web/shop.html"));
  Buy();
  holds_ = true;
  page_->ExecuteScriptEvent(u"bought", u"Thanks!");
  ASSERT_TRUE(WaitUntil([&] { return held_ != nullptr; }));
  const auto look = [&] {
    const auto* pixels = static_cast<const uint32_t*>(held_);
    return std::vector<uint32_t>(pixels, pixels + 640 * 480);
  };
  const std::vector<uint32_t> first = look();
  const int frames = frames_;
  // Five changes, and `Buy` proves after each that the page has handled it. Still no frame may
  // come while one is held, and the held one must not change.
  for (int i = 0; i < 5; ++i) {
    page_->ExecuteScriptEvent(u"bought", Utf8ToWide("Thanks, " + std::to_string(i)).c_str());
    Buy();
  }
  EXPECT_EQ(frames_, frames);
  EXPECT_TRUE(look() == first);
  // `held_` is emptied before the release, not after it: the next frame may come right away and
  // set it, and a late null would lose that frame.
  System().ReleaseFrame(std::exchange(held_, nullptr));
  ASSERT_TRUE(WaitUntil([&] { return held_ != nullptr; })) << "what has changed since";
  const std::vector<uint32_t> second = look();
  EXPECT_FALSE(second == first);

  // Null keeps `TearDown` from destroying the page again. The held frame must stay readable
  // without its page until it is released.
  std::exchange(page_, nullptr)->Destroy(1);
  EXPECT_TRUE(look() == second);
  System().ReleaseFrame(held_);
}

TEST_F(Game, GetsAWholePictureOfEachSize) {
  Open(web + "/web/shop.html");
  ASSERT_TRUE(WaitFor("loaded /web/shop.html"));
  for (const auto& [width, height] : {std::pair(900, 300), std::pair(200, 700)}) {
    const WebRender::WebRect view = {10, 20, 10 + width, 20 + height};
    page_->SetViewRect(&view);
    EXPECT_TRUE(WaitUntil([&, width = width, height = height] {
      // Black would be the zeros that `OnBitmapUpdate` starts with, so both corners must have been
      // drawn, and the last one with something other than white. The mask leaves out the top byte.
      return width_ == width && height_ == height && (pixels_.front() & 0xFFFFFF) != 0 &&
             (pixels_.back() & 0xFFFFFF) != 0 && (pixels_.back() & 0xFFFFFF) != 0xFFFFFF;
    })) << width;
  }
}

TEST_F(Game, HearsOnceThatItsPageIsLostAndCanLoadItAgain) {
  Open(web + "/web/shop.html");
  // Linux keeps 15 characters of a program's name, so WebKitWebProcess lacks its last letter here,
  // while the other name just fits.
  for (const char* program : {"WebKitWebProces", "hvb_browser.exe"}) {
    ASSERT_TRUE(WaitFor("loaded /web/shop.html"));
    TakeEvents();
    ASSERT_TRUE(KillOwnPrograms(program)) << program;
    ASSERT_TRUE(WaitFor("error"));
    // The temporary guard lives until the end of the whole expression, so `frames_` is read under
    // the lock.
    const int frames = (std::lock_guard(mutex_), frames_);
    page_->Refresh();
    ASSERT_TRUE(WaitFor("loaded /web/shop.html"));
    EXPECT_TRUE(WaitUntil([&] { return frames_ > frames; })) << program;
    std::lock_guard lock(mutex_);
    EXPECT_EQ(std::ranges::count(events_, "crashed"), 1) << program;
    EXPECT_EQ(std::ranges::count(events_, "error"), 1) << program;
  }
}

TEST_F(Game, HearsThatThereIsNobodyToShowItsPage) {
  System().Initialize(Utf8ToWide(folder).c_str(), u"missing.exe");
  Open(web + "/web/shop.html");
  EXPECT_TRUE(WaitFor("error"));
  TakeEvents();
  WebRender::IXBlinkWebBrowser* lost = page_;
  Open(web + "/web/shop.html");
  EXPECT_TRUE(WaitFor("error"));
  // Needed for the `Refresh` below and for later tests, which share this system.
  System().Initialize(Utf8ToWide(folder).c_str(), u"hvb_browser.exe");
  page_->Refresh();
  EXPECT_TRUE(WaitFor("loaded /web/shop.html"));
  lost->Destroy(1);
  const std::vector<std::string> events = TakeEvents();
  // Both pages report to this object. The one error since `TakeEvents` belongs to the second page,
  // so destroying the first must add none.
  EXPECT_EQ(std::ranges::count(events, "error"), 1) << "and nothing more of the first page";
}

TEST_F(Game, HearsOnceOfEachAddressThatLeadsNowhere) {
  EXPECT_EQ(System().CreatePage(kPage, u"file:///etc/passwd", {0, 0, 9, 9}, 0, 0), nullptr);
  Open("http://127.0.0.99/");
  ASSERT_TRUE(WaitFor("error"));
  for (const char16_t* address : {u"http://127.0.0.1:1/", u"http://"}) {
    TakeEvents();
    // True means that the attempt has begun, and its failure comes as an event. A refused kind of
    // address, as below, gives false and no event.
    EXPECT_TRUE(page_->Navigate(address));
    ASSERT_TRUE(WaitFor("error")) << WideToUtf8(address);
  }
  EXPECT_FALSE(page_->Navigate(u"file:///etc/passwd"));
  EXPECT_TRUE(page_->Navigate(Utf8ToWide(web + "/web/shop.html").c_str()));
  ASSERT_TRUE(WaitFor("loaded /web/shop.html"));
  std::lock_guard lock(mutex_);
  EXPECT_EQ(std::ranges::count(events_, "error"), 1);
  EXPECT_EQ(std::ranges::count(events_, "loaded /web/shop.html"), 1);
}

/// Where pages would leave their downloads.
class Home final : public testing::Environment {
 public:
  // Runs before the first test and so before `System()` loads the engine, which then finds this
  // folder as its home.
  void SetUp() override { setenv("HOME", folder_.c_str(), 1); }
  void TearDown() override {
    EXPECT_FALSE(std::filesystem::exists(folder_ / "gift.txt"));
    std::filesystem::remove_all(folder_);
  }

 private:
  const std::filesystem::path folder_ = [] {
    // `mkdtemp` writes the final name over the six X's, so it needs a string that may be changed.
    std::string name = std::filesystem::temp_directory_path() / "orva-home-XXXXXX";
    return std::filesystem::path(mkdtemp(name.data()));
  }();
};

}  // namespace

int main(int argc, char** argv) {
  // Takes GoogleTest's own flags out of `argv` first, so that the folder and the web address are
  // at 1 and 2.
  testing::InitGoogleTest(&argc, argv);
  if (argc < 3) return 2;
  // GoogleTest takes ownership of the environment and deletes it.
  testing::AddGlobalTestEnvironment(new Home);
  folder = argv[1];
  web = argv[2];
  if (argc > 3) pictures = argv[3];
  return RUN_ALL_TESTS();
}
