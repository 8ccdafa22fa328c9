#include "browser/render_browser.h"

#include <gmock/gmock.h>

#include <array>
#include <vector>

#include "orva/callback_mgr.h"

namespace pelmo {
namespace {

using testing::ElementsAre;

/// An engine with one page that records the calls.
class FakeEngine final : public WebRender::IWebRenderSystem, public WebRender::IXBlinkWebBrowser {
 public:
  void Initialize(const char16_t*, const char16_t*) override {}
  IXBlinkWebBrowser* CreatePage(uint32_t, const char16_t*, WebRender::WebRect view, uint32_t,
                                uint32_t) override {
    area = {view.left, view.top, view.right, view.bottom};
    return this;
  }
  void ReleaseFrame(const void* bits) override { released.push_back(bits); }

  void Destroy(uint32_t) override { calls.emplace_back("destroy"); }
  void CloseCall1() override {}
  void SetEventSink(WebRender::IXBlinkWebBrowserEvent*) override {}
  void CloseCall2() override {}
  void ExecuteScriptEvent(const char16_t*, const char16_t*) override { calls.emplace_back("run"); }
  bool Navigate(const char16_t*) override {
    calls.emplace_back("navigate");
    return false;
  }
  void CloseCall3() override {}
  void StopLoad() override {}
  void Refresh() override { calls.emplace_back("refresh"); }
  void SetViewRect(const WebRender::WebRect*) override {}
  void GoBack() override {}
  void GoForward() override {}
  uint32_t HandleWindowMessage(uint32_t message, uint32_t first, uint32_t second,
                               uint32_t) override {
    messages.push_back({message, first, second});
    return 1;
  }
  void SetActive(bool) override {}
  bool AddJsEventListener(const char16_t*) override { return true; }
  bool RemoveAllJsEventListeners() override { return true; }
  void SetZoomLevel(double) override {}

  std::array<int32_t, 4> area{};
  std::vector<std::string> calls;
  std::vector<std::array<uint32_t, 3>> messages;
  std::vector<const void*> released;
};

class RenderBrowser : public testing::Test, public IOrvaEvent {
 protected:
  RenderBrowser() {
    CallbackMgr::Instance().AddCallback(kBrowserDamageRectNeedsPaintRequest, this);
    EXPECT_TRUE(page_.CreateBrowser(&engine_, kPage, "http://a/", "user", {10, 20, 640, 480}));
  }
  ~RenderBrowser() override {
    CallbackMgr::Instance().RemoveCallback(kBrowserDamageRectNeedsPaintRequest, this);
  }
  void OnOrvaEvent(uint32_t, EventBase* event) override {
    const auto& picture = static_cast<BrowserDamageRectNeedsPaintRequest&>(*event);
    EXPECT_TRUE(engine_.released.empty()) << "while it is looked at";
    pictures_.push_back({picture.dest_left, picture.dest_top, picture.image_width,
                         picture.image_height, picture.damage_left, picture.damage_top,
                         picture.damage_width, picture.damage_height});
  }

  static constexpr uint32_t kPage = 3;
  FakeEngine engine_;
  OrvaBrowserRender page_;
  std::vector<std::array<int32_t, 8>> pictures_;
};

TEST_F(RenderBrowser, SendsInputAsAWindowGetsIt) {
  page_.DispatchMouseMessage(10, 1, 300, 200);
  page_.DispatchMouseMessage(9, 0, 0x10005, 6);
  page_.MouseWheel(-120, 0, 5, 6);
  page_.SetFocus(false);
  page_.KeyChar('a', false);
  page_.KeyChar(0x1F600, true);
  const std::vector<std::array<uint32_t, 3>> expected = {
      {0x200, 1, 0x00C8012C}, {0x209, 0, 0x00060005}, {0x20A, 0xFF880000, 0x00060005}, {0x8, 0, 0},
      {0x102, 'a', 1},        {0x109, 0x1F600, 1}};
  EXPECT_EQ(engine_.messages, expected);
  page_.DispatchMouseMessage(0, 0, 0, 0);
  page_.DispatchMouseMessage(11, 0, 0, 0);
  page_.DispatchWindowsMessage(0x20, 1, 1);
  EXPECT_EQ(engine_.messages, expected) << "there are no such actions, and pointers have no shape";
}

TEST_F(RenderBrowser, LendsPicturesUntilTheirEventHasGone) {
  EXPECT_THAT(engine_.area, ElementsAre(10, 20, 650, 500));
  int bits = 0;
  page_.OnBitmapUpdatePart(kPage, &bits, {10, 20, 110, 70}, {30, 40, 50, 60});
  CallbackMgr::Instance().PeekEvents();
  EXPECT_THAT(pictures_, ElementsAre(std::array{10, 20, 100, 50, 30, 40, 20, 20}));
  EXPECT_THAT(engine_.released, ElementsAre(&bits));

  page_.OnBitmapUpdatePart(kPage + 1, &bits, {}, {});
  page_.Close();
  page_.OnBitmapUpdatePart(kPage, &bits, {}, {});
  CallbackMgr::Instance().PeekEvents();
  EXPECT_EQ(pictures_.size(), 1u) << "of another page, and of one that is closed";
  EXPECT_EQ(engine_.released.size(), 3u);
}

TEST_F(RenderBrowser, KeepsItsAddressAndRefusesWhatItMustNot) {
  OrvaBaseString url;
  EXPECT_FALSE(page_.ReloadWithUrl("http://b/"));
  EXPECT_TRUE(page_.GetCurrentUrl(&url));
  EXPECT_EQ(url, "http://b/");
  page_.OnNavigateError(kPage, 0, 0, u"http://c/", 404);
  EXPECT_TRUE(page_.GetCurrentUrl(&url));
  EXPECT_EQ(url, "http://b/");
  page_.OnNavigateComplete(kPage, u"http://d/");
  EXPECT_TRUE(page_.ReloadWithUrl(""));
  EXPECT_TRUE(page_.GetCurrentUrl(&url));
  EXPECT_EQ(url, "http://d/");
  EXPECT_FALSE(page_.GetCurrentUrl(nullptr));

  page_.AllowNavigateNewPage(false);
  EXPECT_FALSE(page_.ReloadWithUrl(""));
  EXPECT_FALSE(page_.ExecuteJavascript("name", ""));
  page_.Close();
  page_.Close();
  page_.SetFocus(true);
  EXPECT_FALSE(page_.ExecuteJavascript("name", "value"));
  EXPECT_THAT(engine_.calls, ElementsAre("navigate", "refresh", "destroy"));
  EXPECT_TRUE(engine_.messages.empty());
}

}  // namespace
}  // namespace pelmo
