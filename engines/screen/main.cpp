// Shows windows and web pages for a program that holds neither.
//
// That program starts this one with a socket as its standard input, and this one ends with it.
#include <glib-unix.h>
#include <gtk/gtk.h>
#include <json/reader.h>
#include <json/writer.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstring>
#include <functional>
#include <string>
#include <string_view>

#include "channel.h"
#include "window.h"

namespace screen {
namespace {

constexpr int kSocket = 0;
constexpr size_t kLongestPacket = 128 * 1024;

/// -1 at the end. `memory` receives the descriptor that came along, or -1.
ssize_t Receive(std::string* packet, int* memory) {
  iovec data = {packet->data(), packet->size()};
  alignas(cmsghdr) char attached[CMSG_SPACE(sizeof(int))];
  msghdr message = {};
  message.msg_iov = &data;
  message.msg_iovlen = 1;
  message.msg_control = attached;
  message.msg_controllen = sizeof attached;
  const ssize_t size = recvmsg(kSocket, &message, MSG_CMSG_CLOEXEC);
  const cmsghdr* head = size > 0 ? CMSG_FIRSTHDR(&message) : nullptr;
  *memory = -1;
  if (head != nullptr && head->cmsg_type == SCM_RIGHTS) {
    std::memcpy(memory, CMSG_DATA(head), sizeof *memory);
  }
  return size > 0 ? size : -1;
}

void RunPacket(std::string_view packet, int memory) {
  Json::Value command;
  if (!ReadJson(packet, &command) || !command.isObject()) return;
  command["memory"] = memory;
  try {
    Run(command);
  } catch (const Json::Exception& error) {
    g_warning("a command that cannot be read: %s", error.what());
  }
}

gboolean OnPacket(gint, GIOCondition, gpointer) {
  static std::string packet(kLongestPacket, '\0');
  int memory;
  const ssize_t size = Receive(&packet, &memory);
  if (size < 0) {
    gtk_main_quit();
    return G_SOURCE_REMOVE;
  }
  RunPacket({packet.data(), static_cast<size_t>(size)}, memory);
  if (memory >= 0) close(memory);
  return G_SOURCE_CONTINUE;
}

}  // namespace

void Send(const Json::Value& event) {
  static const Json::StreamWriterBuilder& writer = [] {
    auto& compact = *new Json::StreamWriterBuilder;
    compact["indentation"] = "";
    return std::ref(compact);
  }();
  const std::string packet = Json::writeString(writer, event);
  if (packet.size() > kLongestPacket) return;
  send(kSocket, packet.data(), packet.size(), MSG_NOSIGNAL);
}

bool ReadJson(std::string_view text, Json::Value* value) {
  static Json::CharReader& reader = *Json::CharReaderBuilder().newCharReader();
  try {
    return reader.parse(text.data(), text.data() + text.size(), value, nullptr);
  } catch (const Json::Exception&) {
    return false;  // nested too deep
  }
}

}  // namespace screen

int main(int argc, char** argv) {
  if (!gtk_init_check(&argc, &argv)) {
    g_printerr("orva-screen: there is no screen\n");
    return 1;
  }
  Json::Value ready;
  ready["event"] = "ready";
  screen::Send(ready);
  g_unix_fd_add(screen::kSocket, static_cast<GIOCondition>(G_IO_IN | G_IO_HUP), screen::OnPacket,
                nullptr);
  gtk_main();
}
