#include "game_window.h"

#include <X11/Xlib.h>
#include <X11/Xutil.h>

struct GameWindow::Screen {
  Display* const display = XOpenDisplay(nullptr);
  const Window window =
      XCreateSimpleWindow(display, DefaultRootWindow(display), 50, 50, 400, 300, 0, 0, 0);
};

GameWindow::GameWindow() : screen_(new Screen) {
  XSelectInput(screen_->display, screen_->window,
               KeyPressMask | KeyReleaseMask | StructureNotifyMask);
  XMapWindow(screen_->display, screen_->window);
}

GameWindow::~GameWindow() {
  XDestroyWindow(screen_->display, screen_->window);
  XCloseDisplay(screen_->display);
  delete screen_;
}

void GameWindow::TakeKeyboard() {
  XSetInputFocus(screen_->display, screen_->window, RevertToParent, CurrentTime);
  XSync(screen_->display, False);
  has_keyboard_ = true;
}

void GameWindow::Pump() {
  while (XPending(screen_->display) > 0) {
    XEvent event;
    XNextEvent(screen_->display, &event);
    if (event.type == MapNotify) {
      TakeKeyboard();
    } else if (event.type == KeyPress || event.type == KeyRelease) {
      char text[8] = {};
      XLookupString(&event.xkey, text, sizeof text - 1, nullptr, nullptr);
      keys_ += (event.type == KeyPress ? '+' : '-') + std::string(text);
    }
  }
}
