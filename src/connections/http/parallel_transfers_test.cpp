/*
 * Exercises transfers against the local test server: several at once under a stop token, and
 * single ones whose body is read from a source while it is sent. The second kind compares what the
 * server received with digits computed from their offsets.
 */
#include "http/parallel_transfers.h"

#include <curl/curl.h>
#include <gtest/gtest.h>

#include <algorithm>

#include "http/http_testing.h"

namespace pelmo {
namespace {

TEST(ParallelTransfers, RunSideBySideUntilTheStop) {
  const HttpTestServer server;
  std::stop_source stop;
  {
    ParallelTransfers transfers(stop.get_token());
    EXPECT_FALSE(transfers.Next());
    // Stays under way to the end, so each later Next must pick out the other transfer that ended.
    transfers.Start(1, {.url = server.Url("/hang")});
    for (size_t id : {2, 3}) {
      transfers.Start(id, {.url = server.Url("/page")});
      const auto ended = transfers.Next();
      ASSERT_TRUE(ended);
      EXPECT_EQ(ended->id, id);
      EXPECT_EQ(ended->result.status, 200);
      // Transfer 2 opens a connection because the hanging one occupies its own; transfer 3 then
      // reuses that of 2.
      EXPECT_EQ(ended->result.kept_connection, id == 3);
    }
    transfers.Start(4, {.url = "http://127.0.0.1:1/"});
    const auto failed = transfers.Next();
    ASSERT_TRUE(failed);
    EXPECT_EQ(failed->result.code, CURLE_COULDNT_CONNECT);
    EXPECT_TRUE(IsTransferring());
    stop.request_stop();
    // Transfer 1 is still under way here, so only the stop can make this empty.
    EXPECT_FALSE(transfers.Next());
  }
  EXPECT_FALSE(IsTransferring());
}

class Numbers final : public BodySource {
 public:
  explicit Numbers(uint64_t end) : end_(end) {}
  uint64_t size() const override { return 1 << 20; }
  size_t Read(uint64_t offset, std::span<char> place) override {
    // At `end_` this gives 0. The offset must not lie beyond it, as the difference is unsigned.
    const uint64_t count = std::min<uint64_t>(place.size(), end_ - offset);
    // The digit depends on the offset alone, so reading again after a restart gives the same
    // bytes: offset 12 is '2'.
    for (size_t i = 0; i < count; ++i) place[i] = static_cast<char>('0' + (offset + i) % 10);
    return count;
  }

 private:
  const uint64_t end_;
};

TEST(Transfer, ReadsALongBodyAsItIsSent) {
  const HttpTestServer server;
  Numbers whole(1 << 20), half(1 << 19);
  std::string expected(1 << 20, '\0');
  whole.Read(0, expected);
  Transfer({.url = server.Url("/trap")});  // breaks the connection, so that all is sent again
  const TransferResult sent = Transfer(
      {.url = server.Url("/page"), .post = true, .source = &whole, .headers = {"Expect:"}});
  EXPECT_TRUE(sent.body.ends_with("\r\n\r\n" + expected));
  // The source announces 1,048,576 bytes but runs dry after 524,288, which has to end the transfer
  // with an error.
  const TransferResult broken =
      Transfer({.url = server.Url("/page"), .post = true, .source = &half});
  EXPECT_EQ(broken.code, CURLE_ABORTED_BY_CALLBACK);
}

}  // namespace
}  // namespace pelmo
