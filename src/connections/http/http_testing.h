// A web server for tests.
#pragma once

#include <gtest/gtest.h>

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <string>
#include <string_view>
#include <thread>

#include "base/common.h"
#include "http/curl_library.h"
#include "platform/process_testing.h"
#include "platform/shell_testing.h"

namespace pelmo {

/// Starts http_test_server.py. Transfers trust its certificate, unless one was made before this
/// object: the trusted certificates are read once.
class HttpTestServer {
 public:
  /// On one port of all these addresses.
  explicit HttpTestServer(const std::string& addresses = "127.0.0.1") {
    setenv("SSL_CERT_FILE", certificate().c_str(), 1);
    const std::string program =
        platform::Quoted(ORVA_SANDBOX "/../src/connections/http/http_test_server.py");
    input_ = popen(("exec /usr/bin/python3 " + program + " " + platform::Quoted(folder_.path()) +
                    " " + addresses)
                       .c_str(),
                   "w");
    while (!std::filesystem::exists(folder_ / "port")) {
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    port_ = Common::ReadFileToString(folder_ / "port");
    Curl();  // the first call on a worker thread would look like a leak
  }
  ~HttpTestServer() { pclose(input_); }
  HttpTestServer(const HttpTestServer&) = delete;
  HttpTestServer& operator=(const HttpTestServer&) = delete;

  const std::string& port() const { return port_; }
  std::string certificate() const { return folder_ / "certificate.pem"; }
  std::string key() const { return folder_ / "key.pem"; }

  std::string Url(const std::string& path) const { return "http://127.0.0.1:" + port_ + path; }
  /// An address at which the server sends exactly `reply`.
  std::string Saying(std::string_view reply) const {
    return Url("/say?" + Common::UrlEncode(reply));
  }

 private:
  const platform::TestFolder folder_;
  std::string port_;
  FILE* input_;
};

}  // namespace pelmo
