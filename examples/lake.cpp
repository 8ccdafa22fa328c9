/*
 * Draws a lake at night with floating lanterns in an X11 window through cairo, and turns the
 * window's events into inputs. The constructor paints sky, mountains and water once into `night_`,
 * and `Draw` copies that picture for each frame, adds the moving lanterns and lets the caller draw
 * above them. The water mirrors what is already in the picture, so it must be painted last.
 * Lengths are pixels, y grows downwards, and `kShore` is where the water begins.
 */
#include "lake.h"

#include <X11/Xlib.h>
#include <X11/Xutil.h>
#include <cairo-xlib.h>

#include <chrono>
#include <cmath>
#include <random>

namespace {

constexpr double kShore = Lake::kHeight * 0.6;

// Takes over the caller's reference to the pattern, which must not be used afterwards.
void Fill(cairo_t* to, cairo_pattern_t* pattern) {
  cairo_set_source(to, pattern);
  cairo_fill(to);
  cairo_pattern_destroy(pattern);
}

/// Fades out towards its edge.
void DrawGlow(cairo_t* to, double x, double y, double radius, Lake::Color color, double strength) {
  cairo_pattern_t* glow = cairo_pattern_create_radial(x, y, 0, x, y, radius);
  cairo_pattern_add_color_stop_rgba(glow, 0, color.red, color.green, color.blue, strength);
  cairo_pattern_add_color_stop_rgba(glow, 0.4, color.red, color.green, color.blue, strength / 4);
  cairo_pattern_add_color_stop_rgba(glow, 1, color.red, color.green, color.blue, 0);
  cairo_arc(to, x, y, radius, 0, 2 * M_PI);
  Fill(to, glow);
}

void DrawSky(cairo_t* to) {
  cairo_pattern_t* sky = cairo_pattern_create_linear(0, 0, 0, kShore);
  cairo_pattern_add_color_stop_rgb(sky, 0, 0.03, 0.04, 0.13);
  cairo_pattern_add_color_stop_rgb(sky, 0.6, 0.14, 0.13, 0.34);
  cairo_pattern_add_color_stop_rgb(sky, 1, 0.52, 0.32, 0.46);
  cairo_rectangle(to, 0, 0, Lake::kWidth, kShore);
  Fill(to, sky);

  // The fixed seed gives the same stars every time.
  std::minstd_rand random(3);
  for (int star = 0; star < 160; ++star) {
    const double x = random() % Lake::kWidth, y = random() % 230, size = 0.5 + random() % 8 / 8.0;
    // Stars fade towards the shore. With y at most 229 the opacity stays above 0.03 and never
    // turns negative.
    cairo_set_source_rgba(to, 1, 1, 1, 0.8 - y / 300);
    cairo_arc(to, x, y, size, 0, 2 * M_PI);
    cairo_fill(to);
  }
  DrawGlow(to, 210, 110, 190, {1, 0.95, 0.8}, 0.5);
  cairo_set_source_rgb(to, 1, 0.96, 0.86);
  cairo_arc(to, 210, 110, 36, 0, 2 * M_PI);
  cairo_fill(to);
}

/// Three mountain ranges, each nearer and darker than the one behind it.
void DrawMountains(cairo_t* to) {
  for (int range = 0; range < 3; ++range) {
    cairo_move_to(to, 0, kShore);
    for (int x = 0; x <= Lake::kWidth; x += 4) {
      // The waves add at most 55 either way. The nearest range has a base of 54 and could sink to
      // -1, below the shore, so the height is kept at 4 or more.
      const double height = 130 - 38 * range + 34 * std::sin(x / 90.0 + range * 2.1) +
                            16 * std::sin(x / 37.0 + range) + 5 * std::sin(x / 11.0);
      cairo_line_to(to, x, kShore - std::max(height, 4.0));
    }
    cairo_line_to(to, Lake::kWidth, kShore);
    const double light = 1 - 0.32 * range;
    cairo_set_source_rgb(to, 0.27 * light, 0.21 * light, 0.40 * light);
    cairo_fill(to);
  }
}

/// The water shows all that is above it upside down, and darker.
void DrawWater(cairo_t* to, cairo_surface_t* picture) {
  cairo_save(to);
  cairo_rectangle(to, 0, kShore, Lake::kWidth, Lake::kHeight - kShore);
  cairo_clip(to);
  // Together with the scale this maps y to 2 * kShore - y: what stands 10 pixels above the shore
  // appears 10 below it. The clip keeps the land untouched.
  cairo_translate(to, 0, 2 * kShore);
  cairo_scale(to, 1, -1);
  cairo_set_source_surface(to, picture, 0, 0);
  cairo_paint(to);
  // Ends the flip and the clip, so the gradient below runs the right way up.
  cairo_restore(to);
  cairo_pattern_t* depth = cairo_pattern_create_linear(0, kShore, 0, Lake::kHeight);
  cairo_pattern_add_color_stop_rgba(depth, 0, 0.05, 0.07, 0.20, 0.35);
  cairo_pattern_add_color_stop_rgba(depth, 1, 0.02, 0.03, 0.10, 0.9);
  cairo_rectangle(to, 0, kShore, Lake::kWidth, Lake::kHeight - kShore);
  Fill(to, depth);
}

cairo_surface_t* DrawNight() {
  cairo_surface_t* picture =
      cairo_image_surface_create(CAIRO_FORMAT_RGB24, Lake::kWidth, Lake::kHeight);
  cairo_t* to = cairo_create(picture);
  DrawSky(to);
  DrawMountains(to);
  DrawWater(to, picture);
  cairo_destroy(to);
  return picture;
}

/// A lantern of paper with a light in it, as wide at its foot as at its head.
void DrawLantern(cairo_t* to, double x, double y, double size, Lake::Color color) {
  DrawGlow(to, x, y, size * 3.2, color, 0.55);
  cairo_save(to);
  // The circle of 0.9 `size` is stretched 2.2 times in height, which makes a tall reflection below
  // the lantern.
  cairo_translate(to, x, y + size * 1.5);
  cairo_scale(to, 1, 2.2);
  DrawGlow(to, 0, 0, size * 0.9, color, 0.5);  // on the water
  cairo_restore(to);
  cairo_move_to(to, x - size * 0.42, y + size * 0.7);
  cairo_curve_to(to, x - size * 0.75, y, x - size * 0.6, y - size * 0.7, x - size * 0.36,
                 y - size * 0.7);
  cairo_line_to(to, x + size * 0.36, y - size * 0.7);
  cairo_curve_to(to, x + size * 0.6, y - size * 0.7, x + size * 0.75, y, x + size * 0.42,
                 y + size * 0.7);
  cairo_close_path(to);
  cairo_pattern_t* paper = cairo_pattern_create_linear(0, y - size * 0.7, 0, y + size * 0.7);
  cairo_pattern_add_color_stop_rgb(paper, 0, color.red * 0.8, color.green * 0.7, color.blue * 0.7);
  // The brightest band, 70 % of the way down: red 0.6 becomes 0.8 here.
  cairo_pattern_add_color_stop_rgb(paper, 0.7, (color.red + 1) / 2, (color.green + 1) / 2,
                                   (color.blue + 0.7) / 2);
  cairo_pattern_add_color_stop_rgb(paper, 1, color.red, color.green, color.blue);
  Fill(to, paper);
}

double Seconds() {
  using std::chrono::steady_clock;
  return std::chrono::duration<double>(steady_clock::now().time_since_epoch()).count();
}

}  // namespace

// Each of these members needs the ones before it, and C++ initializes them in the order of their
// declaration in the class, so that order must match.
Lake::Lake(const char* title)
    : display_(XOpenDisplay(nullptr)),
      window_(XCreateSimpleWindow(display_, DefaultRootWindow(display_), 160, 100, kWidth, kHeight,
                                  0, 0, 0)),
      surface_(cairo_xlib_surface_create(
          display_, window_, DefaultVisual(display_, DefaultScreen(display_)), kWidth, kHeight)),
      night_(DrawNight()) {
  XStoreName(display_, window_, title);
  // Selected before the window is mapped, or the `MapNotify` that `TakeInput` waits for could be
  // missed.
  XSelectInput(
      display_, window_,
      KeyPressMask | ButtonPressMask | ButtonReleaseMask | PointerMotionMask | StructureNotifyMask);
  // With this protocol the window manager sends a message when the player closes the window,
  // instead of cutting the connection.
  Atom close = XInternAtom(display_, "WM_DELETE_WINDOW", False);
  XSetWMProtocols(display_, window_, &close, 1);
  XMapWindow(display_, window_);
  for (int i = 0; i < 5; ++i) AddLantern({});
}

Lake::~Lake() {
  // The surfaces go first, since the one of the window still uses the display.
  cairo_surface_destroy(night_);
  cairo_surface_destroy(surface_);
  XCloseDisplay(display_);
}

std::vector<Lake::Input> Lake::TakeInput() {
  std::vector<Input> inputs;
  // `XNextEvent` would block on an empty queue, so it is called only while events are pending.
  while (XPending(display_) > 0) {
    XEvent event;
    XNextEvent(display_, &event);
    if (event.type == MotionNotify) {
      inputs.push_back({Input::kMouseMoves, event.xmotion.x, event.xmotion.y, ""});
    } else if (event.type == ButtonPress && event.xbutton.button == Button1) {
      inputs.push_back({Input::kButtonDown, event.xbutton.x, event.xbutton.y, ""});
    } else if (event.type == ButtonRelease && event.xbutton.button == Button1) {
      inputs.push_back({Input::kButtonUp, event.xbutton.x, event.xbutton.y, ""});
    } else if (event.type == KeyPress) {
      char text[8] = {};
      // `XLookupString` writes no ending zero; the last byte is kept for it. Keys without text
      // give an empty string.
      XLookupString(&event.xkey, text, sizeof text - 1, nullptr, nullptr);
      inputs.push_back({Input::kText, 0, 0, text});
    } else if (event.type == ClientMessage) {
      inputs.push_back({Input::kClose, 0, 0, ""});
    } else if (event.type == MapNotify) {  // without a window manager, nobody else does it
      // X refuses the focus to a window that isn't viewable, so this waits for the mapping.
      // `XSync` lets the server handle the request before the flag is set.
      XSetInputFocus(display_, window_, RevertToParent, CurrentTime);
      XSync(display_, False);
      has_keyboard_ = true;
    }
  }
  return inputs;
}

void Lake::AddLantern(Color color) {
  const auto count = static_cast<double>(lanterns_.size());
  // Steps of 0.618 of the range spread the lanterns without lining them up. x stays at least 80
  // from both sides, and y between 30 below the shore and 60 above the lower edge.
  const double x = std::fmod(130 + count * 0.618 * (kWidth - 160), kWidth - 160) + 80;
  lanterns_.push_back({x, kShore + 30 + std::fmod(count * 71, kHeight - kShore - 90), color});
}

void Lake::Draw(const std::function<void(cairo_t*)>& above) {
  cairo_t* to = cairo_create(surface_);
  cairo_push_group(to);  // seen when it is complete
  cairo_set_source_surface(to, night_, 0, 0);
  cairo_paint(to);
  for (const Lantern& lantern : lanterns_) {
    // A lantern 30 pixels below the shore gets size 17.3, one at 120 gets 27.3.
    const double size = 14 + (lantern.y - kShore) / 9;  // nearer ones are larger
    // Adding x shifts the phase, so the lanterns don't sway in step. One sway takes about 4.5
    // seconds.
    const double wave = std::sin(Seconds() * 1.4 + lantern.x);
    DrawLantern(to, lantern.x + 3 * wave, lantern.y + wave, size, lantern.color);
  }
  above(to);
  cairo_pop_group_to_source(to);
  cairo_paint(to);
  cairo_destroy(to);
  // Sends the buffered requests now; otherwise the frame could wait for a later X call.
  XFlush(display_);
}
