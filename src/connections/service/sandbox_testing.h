// The platform's servers for tests.
#pragma once

#include <gtest/gtest.h>

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <thread>
#include <utility>

#include "base/common.h"
#include "codec/json.h"
#include "http/transfer.h"
#include "platform/process_testing.h"
#include "platform/shell_testing.h"
#include "service/service_invoke.h"

namespace pelmo {

/// The sandbox's servers at an address.
class SandboxSite {
 public:
  explicit SandboxSite(std::string web = {}) : web_(std::move(web)) {}

  std::string Url(const std::string& path) const { return web_ + path; }

  /// Asks a page of the sandbox, also while the library stops. With an `order` it sends a POST.
  std::string Ask(const std::string& path, const std::string& order = {}) const {
    return Transfer({.url = Url(path), .post = !order.empty(), .body = order}, std::stop_token())
        .body;
  }
  Json::Value AskJson(const std::string& path) const {
    Json::Value value;
    EXPECT_TRUE(ParseJsonString(Ask(path), &value)) << path;
    return value;
  }

  /// A list in JSON; see sandbox/service/control.py.
  void SetFaults(const std::string& faults) const { Ask("/sandbox/faults", faults); }
  /// Lets the next call of a method bring this message, in JSON.
  void AnswerNext(const std::string& method, const std::string& message) const {
    SetFaults(R"([{"do": "answer", "times": 1, "path": ")" + method + R"(", "answer": )" + message +
              "}]");
  }

  /// `user` is "account=ID", or "player=ID&game=ID".
  template <class Ticket>
  Ticket NewTicket(const std::string& user) const {
    Ticket ticket;
    const std::string record = Ask("/sandbox/ticket?" + user);
    EXPECT_EQ(record.size(), sizeof ticket);
    record.copy(reinterpret_cast<char*>(&ticket), sizeof ticket);
    return ticket;
  }

 protected:
  std::string web_;
};

/// The sandbox's servers in a process that the test starts.
class SandboxHost : public SandboxSite {
 public:
  /// The one host of the test's process. All calls go to its servers, with a ticket of player
  /// 700001 for game 2000123.
  static SandboxHost& Instance() {
    static SandboxHost host;
    return host;
  }

 private:
  SandboxHost() {
    input_ = popen(("exec /usr/bin/python3 " + platform::Quoted(ORVA_SANDBOX "/service_host.py") +
                    " --address 127.0.0.1 --until-input-ends --folder " +
                    platform::Quoted(folder_.path()) + " > " + platform::Quoted(folder_ / "where"))
                       .c_str(),
                   "w");
    Json::Value where;
    while (!ParseJsonString(Common::ReadFileToString(folder_ / "where"), &where)) {
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    setenv("SSL_CERT_FILE", where["ca_file"].asCString(), 1);  // trusted from the first transfer on
    const auto port = static_cast<uint16_t>(where["port"].asUInt());
    web_ = "http://127.0.0.1:" + std::to_string(port);
    ServiceInvoke::ServiceInit("127.0.0.1", port, "http");
    ServiceInvoke::SetGameTicket(NewTicket<OrvaServiceGameTicket>("player=700001&game=2000123"));
  }
  ~SandboxHost() { pclose(input_); }

  const platform::TestFolder folder_;
  FILE* input_;
};

}  // namespace pelmo
