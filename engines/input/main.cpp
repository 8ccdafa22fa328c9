// Shows the keys of a game's window to the input method.
//
// The library starts this program with a socket as its standard input. The program ends when the
// socket is closed.
#include <X11/Xlib.h>
#include <glib-unix.h>
#include <ibus.h>
#include <json/reader.h>
#include <json/writer.h>
#include <sys/socket.h>

#include <cerrno>
#include <csignal>
#include <deque>
#include <memory>
#include <string>

#include "channel.h"
#include "keys.h"

namespace input {
namespace {

constexpr int kSocket = 0;

std::deque<std::string>& Waiting() {
  static std::deque<std::string>& packets = *new std::deque<std::string>;
  return packets;
}

/// False while the other side's buffer is full.
bool SendWaiting() {
  std::deque<std::string>& packets = Waiting();
  while (!packets.empty()) {
    const std::string& packet = packets.front();
    if (send(kSocket, packet.data(), packet.size(), MSG_NOSIGNAL | MSG_DONTWAIT) < 0 &&
        errno == EAGAIN) {
      return false;
    }
    packets.pop_front();
  }
  return true;
}

gboolean OnWritable(gint, GIOCondition, gpointer) {
  return SendWaiting() ? G_SOURCE_REMOVE : G_SOURCE_CONTINUE;
}

void Run(Keys& keys, const Json::Value& command) {
  const std::string name = command["command"].asString();
  if (name == "capture") keys.Capture(command["window"].asUInt());
  if (name == "release") keys.Release();
  if (name == "select") keys.Select(command["engine"].asString());
}

gboolean OnPacket(gint, GIOCondition, gpointer keys) {
  char packet[4096];
  const ssize_t size = recv(kSocket, packet, sizeof packet, 0);
  if (size <= 0) {
    ibus_quit();
    return G_SOURCE_REMOVE;
  }
  try {
    Json::Value command;
    const std::unique_ptr<Json::CharReader> reader(Json::CharReaderBuilder().newCharReader());
    if (reader->parse(packet, packet + size, &command, nullptr) && command.isObject()) {
      Run(*static_cast<Keys*>(keys), command);
    }
  } catch (const Json::Exception& error) {
    g_warning("a command that cannot be read: %s", error.what());
  }
  return G_SOURCE_CONTINUE;
}

/// Brings events of the X server into GLib's main loop. Xlib may already have read an event from
/// the socket, together with the answer to another call: so it isn't enough to wait for the socket.
struct DisplaySource {
  GSource source;
  Display* display;
  Keys* keys;

  static void Add(Display* display, Keys* keys) {
    static GSourceFuncs functions = {
        .prepare =
            [](GSource* source, gint* limit) {
              *limit = -1;
              return HasEvents(source);
            },
        .check = HasEvents,
        .dispatch = [](GSource* source, GSourceFunc, gpointer) -> gboolean {
          reinterpret_cast<DisplaySource*>(source)->keys->Dispatch();
          return G_SOURCE_CONTINUE;
        }};
    GSource* source = g_source_new(&functions, sizeof(DisplaySource));
    reinterpret_cast<DisplaySource*>(source)->display = display;
    reinterpret_cast<DisplaySource*>(source)->keys = keys;
    g_source_add_unix_fd(source, ConnectionNumber(display), G_IO_IN);
    g_source_attach(source, nullptr);
  }

  /// `XPending` also sends the requests that Xlib has queued.
  static gboolean HasEvents(GSource* source) {
    return XPending(reinterpret_cast<DisplaySource*>(source)->display) > 0;
  }
};

}  // namespace

void Send(const char* event, Json::Value values) {
  static const Json::StreamWriterBuilder& writer = [] {
    auto& compact = *new Json::StreamWriterBuilder;
    compact["indentation"] = "";
    compact["emitUTF8"] = true;
    return std::ref(compact);
  }();
  values["event"] = event;
  const bool was_empty = Waiting().empty();
  Waiting().push_back(Json::writeString(writer, values));
  if (was_empty && !SendWaiting()) g_unix_fd_add(kSocket, G_IO_OUT, OnWritable, nullptr);
}

bool IsBehind() { return !Waiting().empty(); }

}  // namespace input

int main() {
  // What ends the game's group of processes, such as Ctrl+C in a terminal, comes here too. This
  // program ends a moment after the game: the player first gets back his own input method.
  for (const int number : {SIGHUP, SIGINT, SIGTERM}) std::signal(number, SIG_IGN);
  Display* display = XOpenDisplay(nullptr);
  if (display == nullptr) {
    g_printerr("orva-input: there is no screen\n");
    return 1;
  }
  XSetErrorHandler([](Display*, XErrorEvent*) { return 0; });  // a window may be gone at any time
  ibus_init();
  input::Keys keys(display);
  constexpr auto kReadable = static_cast<GIOCondition>(G_IO_IN | G_IO_HUP);
  g_unix_fd_add(input::kSocket, kReadable, input::OnPacket, &keys);
  input::DisplaySource::Add(display, &keys);
  ibus_main();
  keys.Release();  // a game that was killed hasn't asked for that
  while (keys.IsSelecting()) g_main_context_iteration(nullptr, TRUE);
}
