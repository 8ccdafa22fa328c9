#include <gtest/gtest.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <thread>

#include "platform/os/socket.h"
#include "platform/os/system.h"
#include "platform/os/url.h"

namespace pelmo::platform {
namespace {

/// A socket of this test that listens, and where.
struct Server {
  Server() {
    sockaddr_in address{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
    socklen_t size = sizeof address;
    bind(socket, reinterpret_cast<sockaddr*>(&address), size);
    listen(socket, 1);
    getsockname(socket, reinterpret_cast<sockaddr*>(&address), &size);
    place = "127.0.0.1:" + std::to_string(ntohs(address.sin_port));
  }
  ~Server() { os_closesocket(socket); }

  const int socket = os_socket_tcp();
  std::string place;
};

TEST(OsUrl, IsReadInParts) {
  const std::string fits(15, 's'), too_long(16, 's'), name(32, 'n');
  const std::tuple<std::string, int, std::string, std::string, size_t> cases[] = {
      {"udp://127.0.0.1:80?a=1&b=2", 0, "udp", "127.0.0.1:80", 2},
      {"host", 0, "tcp", "host", 0},
      {fits + "://?" + name.substr(1), 0, fits, "", 1},
      {"a?b=1&&c=2", 0, "tcp", "a", 1},
      {too_long + "://a", -1, "", "", 0},
      {"a?" + name + "=1", -1, "", "", 0},
      {"a?b=" + std::string(256, 'v'), -1, "", "", 0},
      {std::string(128, 'a'), -1, "", "", 0}};
  for (const auto& [text, result, scheme, address, count] : cases) {
    OsUrl url;
    ASSERT_EQ(os_parse_url(&url, text), result) << text;
    if (result != 0) continue;
    EXPECT_EQ(url.scheme, scheme);
    EXPECT_EQ(url.address, address);
    EXPECT_EQ(url.parameters.size(), count) << text;
  }
  OsUrl url;
  os_parse_url(&url, "a?b=1=2&c");
  EXPECT_EQ(url.parameters[0], std::pair(std::string("b"), std::string("1=2")));
  EXPECT_EQ(url.parameters[1], std::pair(std::string("c"), std::string()));
}

TEST(OsSocket, ReadsAndWritesAddresses) {
  const std::tuple<std::string, int, uint32_t, uint16_t> cases[] = {
      {"10.0.0.1:80", 0, 0x0100000A, 80},    {"10.0.0.1", 0, 0x0100000A, 0},
      {"localhost:65537", 0, 0x0100007F, 1}, {"1.2.3.4.5:1", -1, 0, 0},
      {"255.255.255.255", -1, 0, 0},         {std::string(128, '1'), -1, 0, 0}};
  for (const auto& [text, result, number, port] : cases) {
    OsInetAddress address;
    ASSERT_EQ(os_parse_inet_addr(text, &address), result) << text;
    if (result != 0) continue;
    EXPECT_EQ(address.address, number) << text;
    EXPECT_EQ(address.port, port) << text;
  }
  char text[16];
  const uint32_t address = 0x0100000A;
  EXPECT_STREQ(os_inet_ntop(2, &address, text, sizeof text), "10.0.0.1");
  EXPECT_FALSE(os_inet_ntop(2, &address, text, 8));
  EXPECT_FALSE(os_inet_ntop(1, &address, text, sizeof text));
}

TEST(OsSocket, ConnectsToWhatAUrlNames) {
  const Server server;
  for (const char* scheme : {"tcp", "udp"}) {
    const int socket = os_connect_url(scheme + ("://" + server.place), 1'000);
    int type = 0;
    EXPECT_EQ(os_get_socket_type(socket, &type), 0) << scheme;
    EXPECT_EQ(type, *scheme == 't' ? kOsStream : kOsPackets);
    EXPECT_EQ(os_closesocket(socket), 0);
  }
  for (const char* scheme : {"unix", "pipe", "thttp", "TCP"}) {
    EXPECT_EQ(os_connect_url(scheme + ("://" + server.place), 1'000), -1) << scheme;
  }
  const std::string place = Server().place;  // nobody is there any more
  EXPECT_EQ(os_connect_url(place, 1'000), -1);
}

TEST(OsSocket, SendsWhatThereIsRoomFor) {
  const Server server;
  const int socket = os_connect_url(server.place, 1'000);
  const int reader = accept(server.socket, nullptr, nullptr);
  const std::string bytes(20'000'000, 'x');
  const int size = static_cast<int>(bytes.size());

  int sent = os_send_timeout(socket, bytes.data(), size, 1);
  EXPECT_GT(sent, 0);
  EXPECT_LT(sent, size) << "nobody reads";
  const int rest = size - sent;
  std::jthread drain([&] {
    std::string buffer(1 << 20, 0);
    for (int left = size; left > 0;) {
      left -= static_cast<int>(recv(reader, buffer.data(), buffer.size(), 0));
    }
    os_closesocket(reader);
  });
  EXPECT_EQ(os_send(socket, bytes.data(), rest, kOsNoLimit), rest);
  drain.join();
  while ((sent = os_send_once(socket, "x", 1, 0)) > 0) std::this_thread::yield();
  EXPECT_EQ(sent, -2) << "and no signal";
  os_closesocket(socket);
}

TEST(OsSystem, TellsTheDateOfATime) {
  std::tm parts{.tm_year = 7};
  os_localtime_r(INT64_MAX, &parts);
  EXPECT_EQ(parts.tm_year, 7);
  const std::time_t now = std::time(nullptr);
  os_localtime_r(now, &parts);
  EXPECT_EQ(std::mktime(&parts), now);
}

}  // namespace
}  // namespace pelmo::platform
