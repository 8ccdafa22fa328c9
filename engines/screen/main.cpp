// Shows windows and web pages for another program.
//
// The other program starts this one with a socket as its standard input. This program ends when the
// socket is closed.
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
#include <utility>

#include "channel.h"
#include "window.h"

namespace screen {
namespace {

constexpr int kSocket = 0;
constexpr size_t kLongestPacket = 128 * 1024;
constexpr char kPiece = '+', kLastPiece = '=';  // first byte of packets with a part of a message

/// Receives a packet. Returns -1 when the socket is closed. `memory` is set to the descriptor that
/// came with the packet, or -1.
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

void RunMessage(std::string_view message, int memory) {
  Json::Value command;
  const size_t end = message.find('\n');
  if (!ReadJson(message.substr(0, end), &command) || !command.isObject()) return;
  command["memory"] = memory;
  if (end != message.npos) command["text"] = std::string(message.substr(end + 1));
  try {
    Run(command);
  } catch (const Json::Exception& error) {
    g_warning("a command that cannot be read: %s", error.what());
  }
}

void TakePacket(std::string_view packet, int memory) {
  static std::string begun;
  if (packet.front() != kPiece && packet.front() != kLastPiece) return RunMessage(packet, memory);
  begun += packet.substr(1);
  if (packet.front() == kLastPiece) RunMessage(std::exchange(begun, {}), memory);
}

gboolean OnPacket(gint, GIOCondition, gpointer) {
  static std::string packet(kLongestPacket, '\0');
  int memory;
  const ssize_t size = Receive(&packet, &memory);
  if (size < 0) exit(0);  // `gtk_main_quit` would wait for the player to close a dialog
  TakePacket({packet.data(), static_cast<size_t>(size)}, memory);
  if (memory >= 0) close(memory);
  return G_SOURCE_CONTINUE;
}

void SendPacket(std::string_view packet) {
  send(kSocket, packet.data(), packet.size(), MSG_NOSIGNAL);
}

}  // namespace

std::string WriteJson(const Json::Value& value) {
  static const Json::StreamWriterBuilder& writer = [] {
    auto& compact = *new Json::StreamWriterBuilder;
    compact["indentation"] = "";
    return std::ref(compact);
  }();
  return Json::writeString(writer, value);
}

void Send(const Json::Value& event) {
  const std::string message = WriteJson(event);
  if (message.size() <= kLongestPacket) return SendPacket(message);
  constexpr size_t kPieceSize = kLongestPacket - 1;
  for (size_t sent = 0; sent < message.size(); sent += kPieceSize) {
    const char sign = message.size() - sent > kPieceSize ? kPiece : kLastPiece;
    SendPacket(sign + message.substr(sent, kPieceSize));
  }
}

bool ReadJson(std::string_view text, Json::Value* value) {
  static Json::CharReader& reader = *Json::CharReaderBuilder().newCharReader();
  try {
    return reader.parse(text.data(), text.data() + text.size(), value, nullptr);
  } catch (const Json::Exception&) {
    return false;  // nested too deeply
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
