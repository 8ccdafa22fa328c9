// Pictures of a web page, from the moment when the page may draw to the game's event. The yardstick
// is another process that is asked for the same number of pixels, copies them into shared memory
// and answers.
#include <fmt/format.h>
#include <sys/mman.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstdlib>
#include <cstring>
#include <thread>
#include <vector>

#include "browser/render_browser.h"
#include "codec/encoding.h"
#include "compare.h"
#include "loopback_server.h"
#include "orva/callback_mgr.h"
#include "platform/module.h"

namespace {

using namespace pelmo;

constexpr uint32_t kWidth = 1920, kHeight = 1080, kPage = 1;
// The script colours either the whole body or only the small box, according to the name of the
// event. The box's 200 x 30 pixels are the size that kPart expects, so the two have to change
// together.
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
    // One handler takes both kinds of picture, so each of them counts in pictures_.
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

  /// The time from giving back the last picture, for which the page waits, to the next picture.
  double SecondsToNextPicture(const char* what, int64_t expected_size) {
    // Kept between calls, so that each request brings a colour unlike the one before and there is
    // something to draw. The first two are #123457 and #2468ae; the mask keeps the sum within six
    // digits.
    static int color = 0;
    // No events are delivered during these pauses. The first change makes a picture that stays
    // with the game, and the second has to wait until that one is given back.
    for (int i = 0; i < 2; ++i) {
      page_.ExecuteJavascript(what, fmt::format("#{:06x}", color = (color + 0x123457) & 0xFFFFFF));
      std::this_thread::sleep_for(std::chrono::milliseconds(150));
    }
    // The first picture to arrive is the one that already waits; the second can only be drawn
    // after it. The time therefore runs until two more have been counted.
    const int next = pictures_ + 2;
    auto wait = [&] {
      while (pictures_ < next) {
        CallbackMgr::Instance().PeekEvents();
        std::this_thread::yield();  // else the page may have to wait for this processor
      }
    };
    const double seconds = SecondsOf(wait);
    // A picture of another size isn't the one that was asked for. Its time becomes 1e9, which the
    // caller's std::min then drops.
    return size_ == expected_size ? seconds : 1e9;
  }

 private:
  void OnOrvaEvent(uint32_t id, EventBase* event) override {
    ++pictures_;
    // The other event raises the count but leaves size_ at its last value.
    if (id != kBrowserDamageRectNeedsPaintRequest) return;
    const auto& picture = static_cast<BrowserDamageRectNeedsPaintRequest&>(*event);
    size_ = int64_t{picture.damage_width} * picture.damage_height;
  }

  OrvaBrowserRender page_;
  int pictures_ = 0;
  int64_t size_ = 0;
};

/// The yardstick's other process, which ends with this one.
class Copier {
 public:
  Copier() {
    constexpr size_t kPixels = size_t{kWidth} * kHeight;
    // Mapped before the fork, so that the copies go to memory that both processes share.
    void* const shared = mmap(nullptr, kPixels * sizeof(uint32_t), PROT_READ | PROT_WRITE,
                              MAP_SHARED | MAP_ANONYMOUS, -1, 0);
    if (shared == MAP_FAILED || socketpair(AF_UNIX, SOCK_SEQPACKET, 0, ends_) != 0) std::abort();
    if (fork() != 0) {
      close(ends_[1]);
      return;
    }
    // Each process closes the end that it doesn't use. If the child kept this one, its recv would
    // never report that the parent has gone, and the child would stay behind.
    close(ends_[0]);
    const std::vector<uint32_t> picture(kPixels, 1);
    for (size_t count; recv(ends_[1], &count, sizeof count, 0) > 0;) {
      std::memcpy(shared, picture.data(), count * sizeof(uint32_t));
      send(ends_[1], &count, sizeof count, 0);
    }
    // Leaves without running the exit handlers inherited from the parent, and keeps the child from
    // returning into main.
    _exit(0);
  }

  double SecondsFor(size_t count) {
    std::this_thread::sleep_for(std::chrono::milliseconds(150));  // as the page has waited
    auto ask = [&] {
      // The answer is sent only after the copy, so the time covers the way there, the copy and the
      // way back.
      send(ends_[0], &count, sizeof count, 0);
      recv(ends_[0], &count, sizeof count, 0);
    };
    return SecondsOf(ask);
  }

 private:
  int ends_[2];
};

void ComparePictures(Game& game, Copier& copier) {
  constexpr int64_t kAll = int64_t{kWidth} * kHeight, kPart = 200 * 30;
  double all = 1e9, part = 1e9, bare_all = 1e9, bare_part = 1e9;
  // The four cases take turns, so that a slow spell of the machine doesn't fall on one of them
  // alone. The best time of each counts.
  for (int run = 0; run < 25; ++run) {
    all = std::min(all, game.SecondsToNextPicture("all", kAll));
    part = std::min(part, game.SecondsToNextPicture("part", kPart));
    bare_all = std::min(bare_all, copier.SecondsFor(kAll));
    bare_part = std::min(bare_part, copier.SecondsFor(kPart));
  }
  PrintResult("all has changed", Unit::kMilliseconds, 1, all, bare_all);
  PrintResult("200 x 30 have changed", Unit::kMilliseconds, 1, part, bare_part);
  // The subtraction removes what both sizes have in common, such as the way between the processes.
  // What remains is the cost of 2,073,600 - 6,000 = 2,067,600 pixels.
  PrintResult("what the other pixels cost", Unit::kMilliseconds, 1, all - part,
              bare_all - bare_part);
}

}  // namespace

int main(int, char** argv) {
  // Without a display the program starts itself again under xvfb-run, which provides one. The
  // return is reached only if that start fails.
  if (std::getenv("DISPLAY") == nullptr) {
    execlp("xvfb-run", "xvfb-run", "-a", argv[0], nullptr);
    return 1;
  }
  Copier copier;  // before there are threads
  const LoopbackServer server(
      {{"/page", fmt::format("HTTP/1.1 200 OK\r\nContent-Type: text/html\r\nContent-Length: "
                             "{}\r\n\r\n{}",
                             kHtml.size(), kHtml)}});
  Game game(fmt::format("http://127.0.0.1:{}/page", server.port()));
  std::this_thread::sleep_for(std::chrono::seconds(2));  // until it has come
  // Delivers what came while the page loaded, so that those pictures aren't counted in the first
  // run.
  CallbackMgr::Instance().PeekEvents();

  PrintHead("web pages, 1920 x 1080", "bare copy");
  ComparePictures(game, copier);
}
