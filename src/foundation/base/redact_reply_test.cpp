#include "base/redact_reply.h"

#include <gtest/gtest.h>

namespace pelmo {
namespace {

TEST(RedactReply, HidesTheCredentialInWhateverFormAPageShowsIt) {
  const std::string credential = "CNHcKhACGM+LeiABKmB0aWNrZXQvb2YvdGhlL3BsYXllcg==";
  const std::pair<std::string, std::string> cases[] = {
      {credential, "***"},
      {"<td>" + credential + "</td>", "<td>***</td>"},
      {"[\"X-One\", \"" + credential.substr(0, 20) + "\"]", "[\"X-One\", \"***\"]"},
      {"CNHcKhACGM%2BLeiABKmB0aWNrZXQvb2Yv", "***%2B***"},
      {"CNHcKhACGM+LeiABK\r\n mB0aWNrZXQvb2Yv", "***\r\n ***"},
      {"CNHcKhA is short, and said by chance", "CNHcKhA is short, and said by chance"},
      {"token=abc", "token=***"},
      {"", ""},
  };
  for (const auto& [page, logged] : cases) EXPECT_EQ(RedactReply(page, credential), logged) << page;
  EXPECT_EQ(RedactReply("nobody called", ""), "nobody called");
}

}  // namespace
}  // namespace pelmo
