// Pictures of a web page, from the moment when the page may draw to the game's event, beside one
// copy of a whole picture. Two processes have to wake each other for any of them, so what its
// pixels cost is the difference between a whole one and a small one.
#include <fmt/format.h>
#include <unistd.h>

#include <cstdlib>
#include <cstring>
#include <thread>

#include "browser/render_browser.h"
#include "codec/encoding.h"
#include "compare.h"
#include "loopback_server.h"
#include "orva/callback_mgr.h"
#include "platform/module.h"

namespace {

using namespace pelmo;

constexpr uint32_t kWidth = 1920, kHeight = 1080, kPage = 1;
constexpr std::string_view kHtml = R"(<!doctype html><body style="margin: 0">
<div style="width: 200px; height: 30px"></div>
<script>
  for (const [name, part] of [["all", document.body], ["part", document.querySelector("div")]]) {
    addEventListener(name, event => part.style.background = event.detail);
  }
</script>)";

class Game final : public IOrvaEvent {
 public:
  explicit Game(const std::string& url) {
    for (uint32_t event : {kBrowserNeedsPaintRequest, kBrowserDamageRectNeedsPaintRequest}) {
      CallbackMgr::Instance().AddCallback(event, this);
    }
    const auto engine = platform::Module::Load(ORVA_WEB_ENGINE "/orva_web_render.dll");
    auto* system =
        engine.Find<WebRender::GetWebRenderInterfaceFunction>(WebRender::kGetWebRenderInterface)();
    system->Initialize(Utf8ToWide(ORVA_WEB_ENGINE).c_str(), u"hvb_browser.exe");
    if (!page_.CreateBrowser(system, kPage, url, "", {0, 0, kWidth, kHeight})) std::abort();
    while (pictures_ == 0) CallbackMgr::Instance().PeekEvents();
  }
  ~Game() { page_.Close(); }

  /// Once this game has looked at the picture before, which the page has been waiting for.
  double SecondsToNextPicture(const char* what, int64_t expected_size) {
    static int color = 0;
    for (int i = 0; i < 2; ++i) {
      page_.ExecuteJavascript(what, fmt::format("#{:06x}", color = (color + 0x123457) & 0xFFFFFF));
      std::this_thread::sleep_for(std::chrono::milliseconds(150));
    }
    const int next = pictures_ + 2;
    auto wait = [&] {
      while (pictures_ < next) CallbackMgr::Instance().PeekEvents();
    };
    const double seconds = SecondsOf(wait);
    return size_ == expected_size ? seconds : 1e9;
  }

 private:
  void OnOrvaEvent(uint32_t id, EventBase* event) override {
    ++pictures_;
    if (id != kBrowserDamageRectNeedsPaintRequest) return;
    const auto& picture = static_cast<BrowserDamageRectNeedsPaintRequest&>(*event);
    size_ = int64_t{picture.damage_width} * picture.damage_height;
  }

  OrvaBrowserRender page_;
  int pictures_ = 0;
  int64_t size_ = 0;
};

void CompareWithCopy(Game& game) {
  std::vector<uint32_t> from(kWidth * kHeight, 1), to(from.size());
  auto copy = [&] { std::memcpy(to.data(), from.data(), from.size() * sizeof from[0]); };
  double whole = 1e9, part = 1e9, copied = 1e9;
  for (int run = 0; run < 25; ++run) {
    whole = std::min(whole, game.SecondsToNextPicture("all", int64_t{kWidth} * kHeight));
    part = std::min(part, game.SecondsToNextPicture("part", 200 * 30));
    copied = std::min(copied, SecondsOf(copy));
  }
  PrintResult("all has changed", Unit::kMilliseconds, 1, whole, copied);
  PrintResult("200 x 30 have changed", Unit::kMilliseconds, 1, part, copied);
  PrintResult("what the pixels cost", Unit::kMilliseconds, 1, whole - part, copied);
}

}  // namespace

int main(int, char** argv) {
  if (std::getenv("DISPLAY") == nullptr) {
    execlp("xvfb-run", "xvfb-run", "-a", argv[0], nullptr);
    return 1;
  }
  const LoopbackServer server(
      {{"/page", fmt::format("HTTP/1.1 200 OK\r\nContent-Type: text/html\r\nContent-Length: "
                             "{}\r\n\r\n{}",
                             kHtml.size(), kHtml)}});
  Game game(fmt::format("http://127.0.0.1:{}/page", server.port()));
  std::this_thread::sleep_for(std::chrono::seconds(2));  // until it has come
  CallbackMgr::Instance().PeekEvents();

  PrintHead("web pages, 1920 x 1080", "copy of all");
  CompareWithCopy(game);
}
