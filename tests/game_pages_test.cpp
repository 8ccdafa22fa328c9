// A game with web pages: some that it draws itself, some in windows that its platform shows.
// sandbox/local_platform.py runs this program:
//
//   game_pages_test LIBRARY WEB [FOLDER FOR PICTURES]
#include "orva/browser.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <functional>
#include <optional>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "orva/load.h"
#include "pages_testing.h"
#include "platform/shell_testing.h"

namespace pelmo {
namespace {

// Loads the library from a path and drives its browser component as a game would, with pages drawn
// by the game and with windows shown by a platform process. The fixture is itself the event
// listener: it turns most events into short strings, which WaitFor consumes in order, and copies
// painted pixels into a picture of its own. Everything moves forward through FireEvents, which
// PumpUntil calls again and again. The paths and the scope must be set before the library is first
// used, and the test that finalizes it must stay the last.
std::string library_path, web, pictures;

const OrvaLibrary& Orva() {
  // Loaded at the first call with the path as it is then, and kept until the program ends. main
  // must therefore fill library_path first.
  static const OrvaLibrary orva(library_path.c_str());
  return orva;
}
OrvaBrowserHelper& Helper() { return *Orva().Component<OrvaBrowserHelper>(); }

class BrowserTest : public testing::Test, public IOrvaEvent {
 protected:
  // One list serves both registering and unregistering, so the library is not left with a pointer
  // to a fixture that is gone. A new event here also needs a case in OnOrvaEvent, whose default
  // takes it for a damage event.
  static constexpr uint32_t kEvents[] = {
      kCreateBrowserResult,         kReloadBrowserResult,       kCloseBrowserResult,
      kJavascriptEventResult,       kBrowserNeedsPaintRequest,  kBrowserDamageRectNeedsPaintRequest,
      kBrowserRenderNavigateResult, kBrowserRenderStateChanged, kBrowserRenderTitleChanged};

  BrowserTest() {
    for (uint32_t event : kEvents) Orva().RegisterEvent(event, this);
  }
  ~BrowserTest() override {
    for (uint32_t event : kEvents) Orva().UnregisterEvent(event, this);
  }

  static bool PumpUntil(const std::function<bool()>& done) {
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(60);
    // The condition is checked before the time, so something that came true in the last round
    // still counts. After 60 seconds the wait gives up and returns false.
    while (!done()) {
      if (std::chrono::steady_clock::now() > end) return false;
      Orva().FireEvents();
      std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
    return true;
  }
  /// For the next event that reads so, after those that were waited for before.
  bool WaitFor(const std::string& event) {
    return PumpUntil([&] {
      while (seen_ < events_.size()) {
        // Events that do not match are used up too. After "a" and "b", waiting for "b" moves seen_
        // to 2, and a later wait for "a" needs a new one. Tests must therefore wait in the order
        // in which events come.
        if (events_[seen_++] == event) return true;
      }
      return false;
    });
  }

  void OnOrvaEvent(uint32_t id, EventBase* event) override {
    const std::string result = event->result == kSuccess ? "" : " failed";
    // user_data carries the name given when the page was created, which tells the pages of one
    // test apart.
    const std::string who = std::string(event->user_data) + ": ";
    switch (id) {
      case kCreateBrowserResult:
        return events_.push_back(who + "created" + result);
      case kReloadBrowserResult:
        return events_.push_back(who + "reloaded" + result);
      case kCloseBrowserResult:
        return events_.push_back(who + "closed" + result);
      case kJavascriptEventResult: {
        const auto& call = static_cast<const JavascriptEventResult&>(*event);
        // The space before the value stays when the value is empty, so a failed call reads "shop:
        // buy  failed" with two spaces.
        return events_.push_back(who + call.event_name.text() + " " + call.event_value.text() +
                                 result);
      }
      case kBrowserRenderNavigateResult: {
        const auto& page = static_cast<const BrowserRenderNavigateResult&>(*event);
        return events_.push_back(who + page.url.text() + result);
      }
      case kBrowserRenderStateChanged: {
        const auto& state = static_cast<const BrowserRenderStateChanged&>(*event);
        // Kept as a state and not added to events_, so it disturbs neither WaitFor nor the counts
        // of events.
        can_go_back_ = state.can_go_back;
        return;
      }
      case kBrowserRenderTitleChanged:
        return events_.push_back(
            who + static_cast<const BrowserRenderTitleChanged&>(*event).title.text());
      case kBrowserNeedsPaintRequest:
        return Draw(static_cast<const BrowserNeedsPaintRequest&>(*event));
      // The one event of kEvents that is left: a part of the picture has changed.
      default:
        return Draw(static_cast<const BrowserDamageRectNeedsPaintRequest&>(*event));
    }
  }

  void Draw(const BrowserNeedsPaintRequest& picture) {
    width_ = picture.image_width;
    height_ = picture.image_height;
    // A whole picture sets the size and replaces the old pixels. The buffer must have its new size
    // before Copy writes into it.
    pixels_.assign(static_cast<size_t>(width_) * height_, 0);
    Copy(picture.pixel_buffer, 0, 0, width_, height_);
  }
  void Draw(const BrowserDamageRectNeedsPaintRequest& picture) {
    // A part makes sense only on top of a whole picture of the same size: Copy uses width_ as the
    // length of a row for both buffers.
    if (picture.image_width != width_ || picture.image_height != height_) {
      ADD_FAILURE() << "a part of a picture that never came";
      return;
    }
    // Widened before multiplying, so that the area cannot overflow an int.
    const int64_t size = int64_t{picture.damage_width} * picture.damage_height;
    smallest_damage_ = std::min(smallest_damage_, size);
    Copy(picture.pixel_buffer, picture.damage_left, picture.damage_top, picture.damage_width,
         picture.damage_height);
  }
  // The source is laid out as the whole picture even for a part, so both sides use the same
  // offset. With a width of 640, left 10 and top 2, the first pixel is 2 * 640 + 10 = 1290. The
  // rectangle must lie within the picture.
  void Copy(const void* buffer, int left, int top, int width, int height) {
    const auto* from = static_cast<const uint32_t*>(buffer);
    for (int y = top; y < top + height; ++y) {
      std::copy_n(from + static_cast<size_t>(y) * width_ + left, width,
                  pixels_.begin() + static_cast<ptrdiff_t>(y) * width_ + left);
    }
    // Counts whole pictures and parts alike.
    ++frames_;
  }
  std::vector<std::string> events_;
  size_t seen_ = 0;
  bool can_go_back_ = false;
  int width_ = 0, height_ = 0, frames_ = 0;
  int64_t smallest_damage_ = INT64_MAX;
  std::vector<uint32_t> pixels_;
};

void Click(IOrvaBrowserRender* page, uint32_t x, uint32_t y) {
  page->DispatchMouseMessage(10, 0, x, y);
  page->DispatchMouseMessage(1, 1, x, y);
  page->DispatchMouseMessage(2, 0, x, y);
}

// Key and character are passed separately because they can differ: the test sends key 0xE5 with
// character 0x5251.
void Type(IOrvaBrowserRender* page, uint32_t key, uint32_t character) {
  page->KeyDown(key);
  page->KeyChar(character, true);
  page->KeyUp(key);
}

TEST_F(BrowserTest, AGameDrawsAPageThatIsUsedLikeAnyOther) {
  const std::string shop = web + "/web/shop.html", nowhere = "http://127.0.0.99/";
  // Drops the first four letters, "http", and puts "https" in their place, so web must begin with
  // "http:".
  const std::string safe = "https" + web.substr(4) + "/web/index.html";
  const BrowserRenderOptions options = {30, 40, 640, 480, true};
  OrvaResult result = kFailure;
  IOrvaBrowserRender* page = Helper().CreateCustomerDrawBrowser(shop, "page", &options, &result);
  ASSERT_NE(page, nullptr);
  EXPECT_EQ(result, kSuccess);
  EXPECT_TRUE(page->AddJavascriptEventListener("buy"));
  EXPECT_TRUE(page->AddJavascriptEventListener("scrolled"));
  EXPECT_TRUE(page->AddJavascriptEventListener("writes"));
  ASSERT_TRUE(WaitFor("page: " + shop));
  // The page has loaded, but its picture may come later, so the size is waited for separately.
  EXPECT_TRUE(PumpUntil([&] { return width_ == 640 && height_ == 480; }));

  // The focus is set before any key is sent, and the click picks the place on the page that gets
  // the text.
  page->SetFocus(true);
  Click(page, 320, 235);
  Type(page, 'A', 'A');
  Type(page, 0xE5, 0x5251);  // 剑
  Type(page, 0x0D, '\r');
  ASSERT_TRUE(WaitFor("page: buy {\"owner\":\"A剑\"}"));
  // A quarter of the page is 76800 pixels. smallest_damage_ starts at INT64_MAX, so this also
  // fails if no part ever comes.
  EXPECT_TRUE(PumpUntil([&] { return smallest_damage_ < 640 * 480 / 4; }))
      << "a letter changes little";
  // A copy, since later paint events overwrite pixels_ in place.
  const std::vector<uint32_t> before = pixels_;
  // The quotation marks in the value must survive the way into the page's script.
  EXPECT_TRUE(page->ExecuteJavascript("bought", "It is \"yours\"!"));
  EXPECT_TRUE(PumpUntil([&] { return pixels_ != before; }));
  EXPECT_TRUE(KeepPicture(pictures, "page-of-a-game", pixels_, width_));

  page->UpdateCustomDrawWindowPos(30, 40, 500, 150);
  EXPECT_TRUE(PumpUntil([&] { return width_ == 500 && height_ == 150; }));
  // The pointer is in the middle of the page, which is now 500 by 150.
  page->MouseWheel(-120, 0, 250, 75);
  EXPECT_TRUE(WaitFor("page: scrolled down"));

  EXPECT_TRUE(page->ReloadWithUrl(nowhere));
  EXPECT_TRUE(WaitFor("page: " + nowhere + " failed"));
  EXPECT_TRUE(page->ReloadWithUrl(safe));
  ASSERT_TRUE(WaitFor("page: " + safe));
  // Going back is possible once the state event has said so, and that event may come after the one
  // for the page.
  EXPECT_TRUE(PumpUntil([&] { return can_go_back_; }));
  page->GoBack();
  // seen_ is already past the first visit to the shop, so this needs a new event for the same
  // address.
  ASSERT_TRUE(WaitFor("page: " + shop));
  OrvaBaseString url;
  EXPECT_TRUE(page->GetCurrentUrl(&url));
  EXPECT_EQ(url, shop);

  // Kills the process that renders the page. The game must hear of it as a failure of the current
  // address, and the page object must remain usable.
  ASSERT_TRUE(KillOwnPrograms("WebKitWebProces"));
  ASSERT_TRUE(WaitFor("page: " + shop + " failed"));
  // Taken after the failure, so that a higher count proves that the reloaded page is painted
  // again.
  const int frames = frames_;
  // An empty address loads the current one again.
  EXPECT_TRUE(page->ReloadWithUrl(""));
  ASSERT_TRUE(WaitFor("page: " + shop));
  EXPECT_TRUE(PumpUntil([&] { return frames_ > frames; }));

  page->Close();
  Orva().FireEvents();  // what had happened before
  const size_t events = events_.size();
  // After Close the object still exists but refuses to load, ignores keys and reports nothing
  // more, not even for a second Close. It can be used like this until Release.
  EXPECT_FALSE(page->ReloadWithUrl(shop));
  page->KeyDown('A');
  page->Close();
  Orva().FireEvents();
  EXPECT_EQ(events_.size(), events);
  page->Release();
}

TEST_F(BrowserTest, EachAddressIsAnswered) {
  const std::string shop = web + "/web/shop.html";
  const BrowserRenderOptions options = {0, 0, 640, 480, false};
  IOrvaBrowserRender* page = Helper().CreateCustomerDrawBrowser(shop, "page", &options, nullptr);
  ASSERT_NE(page, nullptr);
  page->StopLoad();
  // The first load was stopped before it finished, yet the empty address still stands for the one
  // given at creation.
  EXPECT_TRUE(page->ReloadWithUrl(""));
  EXPECT_TRUE(WaitFor("page: " + shop)) << "which had not come";
  // Moving to a fragment of the page that is already loaded must bring an event as well.
  EXPECT_TRUE(page->ReloadWithUrl(shop + "#offers"));
  EXPECT_TRUE(WaitFor("page: " + shop + "#offers")) << "which is there already";
  page->Release();
}

TEST_F(BrowserTest, PagesAreRefusedWithAReason) {
  // no_size keeps the default values, which the third case expects to be refused.
  const BrowserRenderOptions options = {0, 0, 640, 480, false}, no_size;
  const struct {
    std::string url;
    const BrowserRenderOptions* options;
    OrvaResult result;
  } kCases[] = {{"", &options, kErrorInvalidParam},
                {web, nullptr, kErrorInvalidParam},
                {web, &no_size, kFailure},
                {"file:///etc/passwd", &options, kFailure}};
  for (const auto& [url, chosen, expected] : kCases) {
    // Starts as a success, so a refusal that forgot to set the result would be noticed.
    OrvaResult result = kSuccess;
    EXPECT_EQ(Helper().CreateCustomerDrawBrowser(url, "", chosen, &result), nullptr) << url;
    EXPECT_EQ(result, expected) << url;
  }
  OrvaResult result = kSuccess;
  EXPECT_EQ(Helper().AsyncCreateBrowser(web, 640, 0, "", {}, &result), nullptr);
  EXPECT_EQ(result, kErrorInvalidParam);
}

/// Another program, which ends with its input.
class Program {
 public:
  explicit Program(const std::string& arguments)
      : input_(popen(("exec /usr/bin/python3 " + arguments + " > /dev/null").c_str(), "w")) {}
  // Closes the program's input, which is its signal to end, and then waits until it has.
  ~Program() { pclose(input_); }
  // A copy would close the same stream a second time.
  Program(const Program&) = delete;
  Program& operator=(const Program&) = delete;

 private:
  FILE* const input_;
};

class WindowTest : public BrowserTest {
 protected:
  IOrvaBrowser* Open(const std::string& url, const std::string& name) {
    IOrvaBrowser* browser = nullptr;
    EXPECT_TRUE(PumpUntil([&] {
      // Returns null as long as no platform is connected, so it is tried again on each round. The
      // loop stops at the first success, and one window is opened.
      browser = Helper().AsyncCreateBrowser(url, 800, 600, name, {}, nullptr);
      return browser != nullptr;  // as soon as there is a platform
    }));
    return browser;
  }

  // Members are built in this order and destroyed in reverse, so the client is there before the
  // platform and goes after it.
  const Program client_{platform::Quoted(ORVA_SANDBOX "/client.py") +
                        " --until-input-ends --no-game-pipe"};
  // Optional, so that a test can end the platform early. It is built in place because a Program
  // can be neither copied nor moved.
  std::optional<Program> platform_{
      std::in_place, platform::Quoted(ORVA_TESTS "/window_platform.py") + " " +
                         platform::Quoted(ORVA_SANDBOX) + " " + std::to_string(getpid())};
};

TEST_F(WindowTest, ThePlatformShowsPagesAndEachEndsWithItsEvent) {
  IOrvaBrowser* shop = Open(web + "/shop", "shop");
  ASSERT_TRUE(WaitFor("shop: created"));
  EXPECT_TRUE(shop->AddJavascriptEventListener("buy"));
  EXPECT_TRUE(shop->ReloadWithUrl(web + "/call"));
  EXPECT_TRUE(WaitFor("shop: reloaded"));
  EXPECT_TRUE(WaitFor("shop: buy {\"item\":7,\"名\":\"剑\"}"));
  EXPECT_TRUE(WaitFor("shop: buy  failed")) << "what it said cannot be read";
  EXPECT_EQ(Helper().NavigateWebPage(web, true), kSuccess);

  IOrvaBrowser* news = Open(web + "/news", "news");
  ASSERT_TRUE(WaitFor("news: created"));
  news->Close();
  EXPECT_TRUE(WaitFor("news: closed"));
  news->Close();
  // Closed before the window could be created: both requests are still answered, the creation as
  // failed and the closing as done.
  Open(web + "/slow", "brief")->Close();
  EXPECT_TRUE(WaitFor("brief: created failed"));
  EXPECT_TRUE(WaitFor("brief: closed"));
  // This creation and the reload below are still open when the platform ends, so each has to be
  // answered with a failure.
  Open(web + "/slow", "slow");
  EXPECT_TRUE(shop->ReloadWithUrl(web + "/slow"));

  // Destroying the Program ends the platform and waits for it. The failures are then expected in
  // this order, as WaitFor does not look back.
  platform_.reset();
  EXPECT_TRUE(WaitFor("shop: reloaded failed"));
  EXPECT_TRUE(WaitFor("shop: closed failed"));
  EXPECT_TRUE(WaitFor("slow: created failed"));
  OrvaResult result = kSuccess;
  // Calls the library directly, because Open would keep trying until its time is up.
  EXPECT_EQ(Helper().AsyncCreateBrowser(web, 800, 600, "late", {}, &result), nullptr);
  EXPECT_EQ(result, kFailure);
  shop->Release();
  news->Release();
  Orva().FireEvents();
  // Equal when the last event waited for was also the last to arrive, so nothing came unasked, not
  // even after the releases.
  EXPECT_EQ(events_.size(), seen_) << events_.back();
  // The second Close of news must not have brought another event.
  EXPECT_EQ(std::ranges::count(events_, "news: closed"), 1);
}

/// The last test.
TEST_F(WindowTest, PagesMayBeReleasedAfterTheLibraryHasStopped) {
  IOrvaBrowser* window = Open(web, "window");
  const BrowserRenderOptions options = {0, 0, 640, 480, false};
  auto* page =
      Helper().CreateCustomerDrawBrowser(web + "/web/shop.html", "page", &options, nullptr);
  ASSERT_NE(page, nullptr);
  // A painted frame proves that the web process is running, without which the check for its end
  // would mean little.
  ASSERT_TRUE(PumpUntil([&] { return frames_ > 0; }));
  Orva().Finalize();
  EXPECT_FALSE(page->ReloadWithUrl(web));
  // The web processes must end with the library, although the page has not been released yet.
  EXPECT_TRUE(PumpUntil([] { return OwnPrograms("WebKitWebProces").empty(); }));
  EXPECT_EQ(Helper().CreateCustomerDrawBrowser(web, "", &options, nullptr), nullptr);
  // Both objects were created before Finalize and must still accept Release after it.
  page->Release();
  window->Release();
}

}  // namespace
}  // namespace pelmo

int main(int argc, char** argv) {
  testing::InitGoogleTest(&argc, argv);
  // Google Test has taken out its own flags, so the library and the web address must be what is
  // left; the folder for pictures is optional.
  if (argc < 3) return 2;
  pelmo::library_path = argv[1];
  pelmo::web = argv[2];
  if (argc > 3) pelmo::pictures = argv[3];
  // The platform's client of this test is its own: the other one would take the game's pipe.
  setenv("ORVA_SCOPE", ("orva-browser-" + std::to_string(getpid())).c_str(), 1);
  pelmo::OrvaArray<pelmo::OrvaBaseString> arguments;
  arguments.PushBack("--orva_dev_mode");
  // The first call of Orva loads the library, so the paths and the scope have to be in place by
  // now. A library that did not load is caught before Initialize is called on it.
  if (!pelmo::Orva() || !pelmo::Orva().Initialize(2000123, arguments)) return 1;
  return RUN_ALL_TESTS();
}
