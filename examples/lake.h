// The window of a small game: lanterns on a lake at night. It knows nothing of the platform.
#pragma once

#include <cairo.h>

#include <functional>
#include <string>
#include <vector>

class Lake {
 public:
  static constexpr int kWidth = 960, kHeight = 600;

  explicit Lake(const char* title);
  ~Lake();
  Lake(const Lake&) = delete;
  Lake& operator=(const Lake&) = delete;

  struct Input {
    enum What { kMouseMoves, kButtonDown, kButtonUp, kText, kClose } what;
    int x = 0, y = 0;
    std::string text;
  };
  /// What the player has done since the last call.
  std::vector<Input> TakeInput();
  bool has_keyboard() const { return has_keyboard_; }

  struct Color {
    double red = 1, green = 0.6, blue = 0.2;
  };
  /// Sets one more lantern afloat.
  void AddLantern(Color color);

  /// One frame. `above` draws what stands above the lake.
  void Draw(const std::function<void(cairo_t*)>& above);

 private:
  struct Lantern {
    double x, y;
    Color color;
  };

  struct _XDisplay* const display_;
  const unsigned long window_;
  cairo_surface_t* const surface_;
  cairo_surface_t* const night_;
  std::vector<Lantern> lanterns_;
  bool has_keyboard_ = false;
};
