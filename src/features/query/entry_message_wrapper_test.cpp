#include "query/entry_message_wrapper.h"

#include <gmock/gmock.h>

#include "http/http_text.h"
#include "orva/share/proto/cs/orva_id_message.pb.h"
#include "orva/share/proto/cs/storage_message.pb.h"
#include "query/query_testing.h"
#include "service/appstore_info.h"
#include "service/sandbox_testing.h"
#include "service/session_stamp.h"

namespace pelmo {
namespace {

using testing::ElementsAre;
using testing::StartsWith;

constexpr OrvaGameID kGame = 2000123, kOtherGame = 2000124;
constexpr OrvaID kPlayer = 700001;
constexpr uint64_t kAccount = 900001;
const std::string kGetHvbid = "OrvaIDServer.GetHvbid";

std::string AskForAccount() {
  ::orva::GetHvbidRequest request;
  request.set_openid(kPlayer);
  request.set_game_id(kGame);
  return request.SerializeAsString();
}

uint64_t AccountIn(std::string_view response) {
  ::orva::GetHvbidResponse message;
  EXPECT_TRUE(message.ParseFromArray(response.data(), static_cast<int>(response.size())));
  return message.hvb_id();
}

/// Gives the player a ticket for the other game as well.
void TakeTicketForOtherGame() {
  const auto record = SandboxHost::Instance().NewTicket<OrvaServiceGameTicket>(
      "player=700001&game=" + std::to_string(kOtherGame));
  GameTicketInfo ticket{.game_id = record.game_id, .orva_id = record.user_id};
  ticket.credential.key_id = record.key_id;
  std::ranges::copy(record.body_key, ticket.credential.session_key.begin());
  ticket.credential.ticket_length = record.ticket_length;
  ticket.credential.ticket = record.ticket;
  AppstoreInfo::Instance().UpdateGameTicket(ticket);
}

struct Reply {
  OrvaArray<OrvaBaseString> headers;
  OrvaBaseString body;
};

/// Sends a packed call as a game would. Header names of the reply are put into small letters, as
/// some servers write them.
Reply Send(const std::string& path, IOrvaEntryMessageWrapper& wrapper) {
  std::vector<std::string> headers;
  for (const OrvaBaseString& line : wrapper.GetHeaders()) headers.emplace_back(line);
  const TransferResult result = Transfer({.url = SandboxHost::Instance().Url(path),
                                          .post = true,
                                          .body = wrapper.GetBody(),
                                          .headers = headers});
  EXPECT_EQ(result.status, 200) << result.body;
  Reply reply{.body = result.body};
  for (std::string line : result.header_lines) {
    line.resize(line.find("\r\n"));
    const size_t name_end = std::min(line.find(':'), line.size());
    reply.headers.PushBack(LowerCase(line.substr(0, name_end)) + line.substr(name_end));
  }
  return reply;
}

TEST(EntryMessageWrapper, PacksAndUnpacksWhatOthersSend) {
  SandboxHost::Instance();
  TakeTicketForOtherGame();
  ::orva::UploadFileRequest upload;
  upload.mutable_stamp();
  upload.set_check_key("file");
  upload.set_data("data");
  const struct {
    std::string path, method, body;
    OrvaGameID game_id;
    uint32_t code;  // 99: untouched
  } cases[] = {
      {"/api/api_orva/rpc/orva.", kGetHvbid, AskForAccount(), 0, 99},
      {"/api/api_orva/rpc/orva.", kGetHvbid, AskForAccount(), kOtherGame, 99},
      {"/api/api_orva/rpc/orva.", "StorageServer.UploadFile", upload.SerializeAsString(), 0, 0},
      {"/api/api_orva", "/web/data_filter/game_info/by_platform",
       R"({"platform_game_id": "2000123", "response_format": 0, )"
       R"("stamp": {"agent_client_language": "zh_CN"}})",
       0, 0},
  };
  for (const auto& [path, method, body, game_id, expected_code] : cases) {
    IOrvaEntryMessageWrapper* wrapper =
        QueryProtocolMgr::Instance().CreateEntryMessageWrapper(method, body, game_id);
    ASSERT_TRUE(wrapper->IsValid()) << method << " " << wrapper->GetErrorCode();
    EXPECT_EQ(wrapper->GetHeaders()[2],
              "Content-Length: " + std::to_string(wrapper->GetBody().length()));
    const Reply reply = Send(path + method, *wrapper);
    OrvaBaseString plain;
    uint32_t code = 99;
    EXPECT_TRUE(wrapper->UnpackResponse(reply.headers, reply.body, &plain, &code)) << method;
    EXPECT_EQ(code, expected_code) << method;
    EXPECT_FALSE(plain.empty()) << method;
    if (method == kGetHvbid) {
      EXPECT_EQ(AccountIn(plain), kAccount);
    }
    wrapper->Release();
  }
}

TEST(EntryMessageWrapper, TakesOnlyTheReplyToItsRequest) {
  SandboxHost::Instance();
  OrvaBaseString plain;
  OrvaEntryMessageWrapper first(kGetHvbid, AskForAccount(), 0);
  Reply reply = Send("/api/api_orva/rpc/orva." + kGetHvbid, first);
  TakeTicketForOtherGame();
  OrvaEntryMessageWrapper under_other_key(kGetHvbid, AskForAccount(), 0);
  EXPECT_FALSE(under_other_key.UnpackResponse(reply.headers, reply.body, &plain, nullptr));
  EXPECT_FALSE(first.UnpackResponse(reply.headers, reply.body, nullptr, nullptr));
  EXPECT_TRUE(first.UnpackResponse(reply.headers, reply.body, &reply.body, nullptr));
  EXPECT_EQ(AccountIn(reply.body), kAccount) << "in place";

  ::orva::DownLoadFileRequest download;
  FillSessionStamp(&download, kPlayer, kOtherGame);
  download.set_path("none");
  OrvaEntryMessageWrapper storage("StorageServer.DownLoadFile", download.SerializeAsString(), 0);
  reply = Send("/api/api_orva/rpc/orva.StorageServer.DownLoadFile", storage);
  EXPECT_TRUE(storage.UnpackResponse(reply.headers, reply.body, &plain, nullptr));
  EXPECT_FALSE(storage.UnpackResponse({}, reply.body, &plain, nullptr));
  EXPECT_FALSE(storage.UnpackResponse(reply.headers, "another length", &plain, nullptr));
}

TEST(EntryMessageWrapper, SaysWhyItCannotPack) {
  const struct {
    OrvaGameID game_id;
    uint32_t error;
  } cases[] = {{0, 1030002}, {kGame, 1030023}};
  for (const auto& [game_id, error] : cases) {
    OrvaEntryMessageWrapper wrapper(kGetHvbid, AskForAccount(), game_id);
    EXPECT_FALSE(wrapper.IsValid());
    EXPECT_EQ(wrapper.GetErrorCode(), error);
    EXPECT_TRUE(wrapper.GetHeaders().empty());
    EXPECT_TRUE(wrapper.GetBody().empty());
    OrvaBaseString plain;
    EXPECT_FALSE(wrapper.UnpackResponse({}, "reply", &plain, nullptr));
  }
}

TEST(UniversalQuery, CallsAnyMethodForAGame) {
  const SandboxHost& host = SandboxHost::Instance();
  QueryProtocolMgr& queries = QueryProtocolMgr::Instance();
  const std::string body = AskForAccount();
  auto ask = [&](const std::string& method, OrvaGameID game_id) {
    const uint32_t tag = queries.QueryUniversal(method.c_str(), body.data(),
                                                static_cast<uint32_t>(body.size()), game_id);
    return Receive<OrvaQueryUniversalProtoResult>(kOrvaQueryUniversalProtoResult, tag);
  };
  EXPECT_EQ(AccountIn(ask(kGetHvbid, 0).data), kAccount);
  const auto requests = host.AskJson("/sandbox/requests").size();
  EXPECT_EQ(ask(kGetHvbid, kOtherGame).result, 1030002) << "there is no ticket";
  EXPECT_EQ(ask("../web/x HTTP/1.1", 0).result, 1030020);
  EXPECT_EQ(ask("", 0).result, 1030020);
  EXPECT_EQ(host.AskJson("/sandbox/requests").size(), requests);
  TakeTicketForOtherGame();
  EXPECT_EQ(AccountIn(ask(kGetHvbid, kOtherGame).data), kAccount);

  EXPECT_EQ(queries.QueryUniversal(nullptr, body.data(), 1, 0), 0u);
  EXPECT_EQ(queries.QueryUniversal("A.B", nullptr, 1, 0), 0u);
  EXPECT_EQ(queries.QueryUniversal("A.B", body.data(), 0, 0), 0u);
}

TEST(RelayedCalls, AreAnsweredThroughTheManager) {
  std::string answer;
  QueryProtocolMgrImpl::Instance().SetPartners(
      {.answer_relayed_call = [&](uint32_t tag, const std::string& data, uint32_t result) {
        answer = std::to_string(tag) + " " + std::to_string(result) + " " + data;
      }});
  OrvaQueryUniversalProtoResult response;
  response.event_tag = 7;
  response.result = 5;
  response.data = "reply";
  QueryProtocolMgr::Instance().OnCsProtocolQueryTaskResponse(response);
  EXPECT_EQ(answer, "7 5 reply");
}

}  // namespace
}  // namespace pelmo
