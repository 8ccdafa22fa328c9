// A web page in the game's own frame. The player clicks in it, the page calls the game, and the
// game answers the page.
//
//   page LIBRARY PAGE_ADDRESS
#include <algorithm>
#include <cstring>
#include <string>

#include "game.h"
#include "lake.h"
#include "orva/browser.h"

namespace {

/// The library hands the page to the game as a picture, which the game can draw anywhere.
class Panel final : public pelmo::IOrvaEvent {
 public:
  static constexpr int kLeft = 604, kTop = 90, kWidth = 340, kHeight = 400;

  Panel(const pelmo::OrvaLibrary& orva, Lake& lake) : orva_(orva), lake_(lake) {
    for (std::uint32_t event : kEvents) orva_.RegisterEvent(event, this);
  }
  ~Panel() {
    for (std::uint32_t event : kEvents) orva_.UnregisterEvent(event, this);
    if (page_ != nullptr) page_->Close();
    if (page_ != nullptr) page_->Release();
    cairo_surface_destroy(picture_);
  }
  Panel(const Panel&) = delete;
  Panel& operator=(const Panel&) = delete;

  bool Open(const char* address) {
    const pelmo::BrowserRenderOptions place = {kLeft, kTop, kWidth, kHeight, false};
    page_ = orva_.Component<pelmo::OrvaBrowserHelper>()->CreateCustomerDrawBrowser(address, kName,
                                                                                   &place, nullptr);
    return page_ != nullptr && page_->AddJavascriptEventListener("light") &&
           page_->AddJavascriptEventListener("back");
  }
  /// Whether the player has gone back to the game, or the page has failed.
  bool has_ended() const { return has_ended_; }
  bool has_failed() const { return has_failed_; }

  /// Passes the mouse to the page. Keys can be passed in the same way, with `KeyDown`, `KeyChar`
  /// and `KeyUp`.
  void Take(const Lake::Input& input) {
    const std::uint32_t action = input.what == Lake::Input::kMouseMoves   ? 10
                                 : input.what == Lake::Input::kButtonDown ? 1
                                 : input.what == Lake::Input::kButtonUp   ? 2
                                                                          : 0;
    const int x = input.x - kLeft, y = input.y - kTop;
    if (action == 0 || x < 0 || y < 0 || x >= kWidth || y >= kHeight) return;
    page_->DispatchMouseMessage(action, action == 1 ? 1 : 0, static_cast<std::uint32_t>(x),
                                static_cast<std::uint32_t>(y));
  }

  void Draw(cairo_t* to) const {
    if (!has_picture_) return;
    cairo_set_source_rgba(to, 0, 0, 0, 0.35);  // its shadow
    AddOutline(to, kLeft + 6, kTop + 10);
    cairo_fill(to);
    cairo_set_source_surface(to, picture_, kLeft, kTop);
    AddOutline(to, kLeft, kTop);
    cairo_fill(to);
  }

 private:
  static constexpr const char* kName = "lanterns";
  static constexpr std::uint32_t kEvents[] = {
      pelmo::kBrowserNeedsPaintRequest, pelmo::kBrowserDamageRectNeedsPaintRequest,
      pelmo::kBrowserRenderNavigateResult, pelmo::kJavascriptEventResult};

  static void AddOutline(cairo_t* to, double left, double top) {
    constexpr double kRound = 18, kQuarter = 1.5707963;
    const double right = left + kWidth - kRound, bottom = top + kHeight - kRound;
    cairo_new_path(to);
    cairo_arc(to, right, top + kRound, kRound, -kQuarter, 0);
    cairo_arc(to, right, bottom, kRound, 0, kQuarter);
    cairo_arc(to, left + kRound, bottom, kRound, kQuarter, 2 * kQuarter);
    cairo_arc(to, left + kRound, top + kRound, kRound, 2 * kQuarter, 3 * kQuarter);
    cairo_close_path(to);
  }

  void OnOrvaEvent(std::uint32_t id, pelmo::EventBase* event) override {
    if (event->user_data != kName) return;  // another page's
    if (id == pelmo::kBrowserNeedsPaintRequest) {
      const auto& whole = static_cast<const pelmo::BrowserNeedsPaintRequest&>(*event);
      Copy(whole.pixel_buffer, whole.image_width, {0, 0, whole.image_width, whole.image_height});
    } else if (id == pelmo::kBrowserDamageRectNeedsPaintRequest) {
      const auto& part = static_cast<const pelmo::BrowserDamageRectNeedsPaintRequest&>(*event);
      Copy(part.pixel_buffer, part.image_width,
           {part.damage_left, part.damage_top, part.damage_width, part.damage_height});
    } else if (id == pelmo::kBrowserRenderNavigateResult) {
      has_ended_ = has_failed_ = event->result != pelmo::kSuccess;
    } else {
      const auto& call = static_cast<const pelmo::JavascriptEventResult&>(*event);
      if (call.event_name == "light") Light(call.event_value.text());
      if (call.event_name == "back") has_ended_ = true;
    }
  }

  /// Copies the page's pixels, which are valid only while the event is being handled.
  void Copy(const void* pixels, int width, const cairo_rectangle_int_t& part) {
    constexpr int kPixel = 4;
    cairo_surface_flush(picture_);
    unsigned char* const target = cairo_image_surface_get_data(picture_);
    const int stride = cairo_image_surface_get_stride(picture_);
    const int columns = std::min(part.width, kWidth - part.x);
    for (int y = part.y; y < std::min(part.y + part.height, kHeight); ++y) {
      std::memcpy(target + y * stride + part.x * kPixel,
                  static_cast<const char*>(pixels) + (y * width + part.x) * kPixel,
                  static_cast<std::size_t>(columns) * kPixel);
    }
    cairo_surface_mark_dirty(picture_);
    has_picture_ = true;
  }

  void Light(const std::string& color) {
    Say("The player lights a lantern: %s", color.c_str());
    lake_.AddLantern(color == "rose"   ? Lake::Color{1, 0.35, 0.5}
                     : color == "jade" ? Lake::Color{0.25, 0.85, 0.6}
                                       : Lake::Color{});
    page_->ExecuteJavascript("lit", "Your " + color + " lantern is on the lake.");
  }

  const pelmo::OrvaLibrary& orva_;
  Lake& lake_;
  pelmo::IOrvaBrowserRender* page_ = nullptr;
  cairo_surface_t* const picture_ = cairo_image_surface_create(CAIRO_FORMAT_RGB24, kWidth, kHeight);
  bool has_picture_ = false, has_ended_ = false, has_failed_ = false;
};

}  // namespace

int main(int argc, char** argv) {
  if (argc != 3) return Fail("usage: page LIBRARY PAGE_ADDRESS");
  pelmo::OrvaLibrary orva(argv[1]);
  if (!Start(orva)) return Fail("the library does not start");

  Lake lake("Lanterns");
  {
    Panel panel(orva, lake);
    if (!panel.Open(argv[2])) return Fail("the page is refused");
    Say("Showing a page in the game: click on a lantern, then on \"Back to the game\"");
    PlayUntil(orva, [&] {
      for (const Lake::Input& input : lake.TakeInput()) {
        if (input.what == Lake::Input::kClose) return true;
        panel.Take(input);
      }
      lake.Draw([&](cairo_t* to) { panel.Draw(to); });
      return panel.has_ended();
    });
    if (panel.has_failed()) return Fail("the page does not come");
  }
  orva.Finalize();
}
