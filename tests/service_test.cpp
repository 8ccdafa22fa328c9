// Calls to the platform's servers from end to end. sandbox/local_platform.py runs this program
// beside a platform whose own address is dead: the carriers' addresses answer.
//
//   service_calls_test ADDRESS_OF_THE_WEB_SERVER
#include <gmock/gmock.h>

#include <chrono>
#include <thread>

#include "codec/digest.h"
#include "core/operation.h"
#include "orva/platform.h"
#include "orva/share/proto/cs/orva_id_message.pb.h"
#include "orva/share/proto/cs/storage_message.pb.h"
#include "service/sandbox_testing.h"
#include "service/session_stamp.h"
#include "tasks/task_testing.h"

namespace pelmo {
namespace {

using ::testing::AnyOf;
using ::testing::ElementsAre;
using ::testing::EndsWith;
using ::testing::HasSubstr;
using ::testing::StartsWith;
using Clock = std::chrono::steady_clock;

// main and the ticket test spell these numbers out again inside their ticket texts
// ("player=700001&game=2000123", "account=900001"), so a change here has to be made there as well.
constexpr uint64_t kGame = 2000123, kPlayer = 700001, kAccount = 900001;
const std::string kGetHvbid = "OrvaIDServer.GetHvbid";

// Empty until main assigns the real site, so nothing may use it during static initialization. Its
// faults outlast a test: a test that sets some puts "[]" back before the next one runs, except for
// the last test.
SandboxSite servers;

/// Asks for the account of a player.
InvokeResult GetHvbid(uint64_t* account, ServiceInvoke::CallOptions options) {
  ::orva::GetHvbidRequest request;
  ::orva::GetHvbidResponse response;
  request.set_openid(kPlayer);
  request.set_game_id(kGame);
  // The account is copied whatever the result is. A response that was not filled gives protobuf's
  // default of 0, and the tests of failures compare with that.
  const InvokeResult result = ServiceInvoke::InvokeWithQos(kGetHvbid, request, &response, options);
  *account = response.hvb_id();
  return result;
}

/// Asks the platform's web site, in JSON.
InvokeResult GetGame(std::string* reply) {
  return ServiceInvoke::InvokeBufferWithQos(
      "/web/data_filter/game_info/by_game_id",
      R"({"game_ids": ["2000124"], "stamp": {"agent_client_language": "zh_CN"}, "response_format": 0})",
      reply);
}

// Carries the outcome of a call from the worker to the game's thread. The worker fills it before
// it fires it, so the two threads need no shared variable or lock.
struct AccountEvent : OrvaEvent<900'000> {
  uint64_t account = 0;
  InvokeResult call;
};

// Casts without a look at the id, so it may be registered for AccountEvent only. It copies what it
// needs out of the event and notes the thread, by which the test proves where events are
// delivered.
struct AccountHandler final : IOrvaEvent {
  void OnOrvaEvent(uint32_t, EventBase* event) override {
    account = static_cast<AccountEvent*>(event)->account;
    call = static_cast<AccountEvent*>(event)->call;
    thread = std::this_thread::get_id();
  }
  uint64_t account = 0;
  InvokeResult call;
  std::thread::id thread;
};

/// The quality record of the last call, once it has arrived.
Json::Value LastReport(size_t number) {
  Json::Value reports;
  // The whole list is fetched anew in each round and kept in `reports`, because a report may reach
  // the sandbox after its call has returned. `number` counts from 1, so 1 reads index 0.
  PumpUntil([&] { return (reports = servers.AskJson("/sandbox/reports")).size() >= number; },
            OrvaFireEvents);
  return reports[static_cast<Json::ArrayIndex>(number - 1)];
}

// Has to stay the first test, as it reads request 0 and report 1 of all that the sandbox has
// recorded. GoogleTest runs the tests of a suite in the order of their definition unless it is
// told to shuffle them.
TEST(Service, CarriesACallFromAWorkerOverTheSecondAddressBackToTheGame) {
  AccountHandler handler;
  OrvaRegisterEvent(AccountEvent().GetEventId(), &handler);
  // The call blocks, so it runs on a worker. The event then waits until OrvaFireEvents runs in the
  // loop below, which is why the handler sees this thread and not the worker's.
  PostAsyncTask([] {
    auto event = NewEvent<AccountEvent>();
    event->call = GetHvbid(&event->account, {});
    CallbackMgr::Instance().FireEvent(std::move(event));
  });
  ASSERT_TRUE(PumpUntil([&] { return handler.account != 0; }, OrvaFireEvents));
  OrvaUnregisterEvent(AccountEvent().GetEventId(), &handler);

  EXPECT_EQ(handler.account, kAccount);
  EXPECT_EQ(handler.thread, std::this_thread::get_id());
  EXPECT_TRUE(handler.call.ok);
  EXPECT_EQ(handler.call.error, 0u);
  // An attempt reads address*error*status. The dead address fails with error 7 and has no status,
  // then a carrier's address answers with error 0 and status 200.
  EXPECT_THAT(handler.call.attempts, ElementsAre("127.0.0.99*7*0", StartsWith("127.0.0.")));

  const Json::Value request = servers.AskJson("/sandbox/requests")[0];
  // The request still names the platform's own host although it went to a carrier's address.
  EXPECT_EQ(request["host"], "127.0.0.99");
  EXPECT_THAT(request["address"].asString(), AnyOf("127.0.0.2", "127.0.0.3"));
  const Json::Value report = LastReport(1);
  EXPECT_EQ(report["kind"], 20005);
  EXPECT_EQ(report["texts"][4], kGetHvbid);
  // The report holds the same attempts in one text, joined by '#'.
  EXPECT_EQ(report["texts"][6], "127.0.0.99*7*0#" + request["address"].asString() + "*0*200");
}

TEST(Service, NamesWhatBecameOfACall) {
  const std::string path = "/api/api_orva/rpc/orva." + kGetHvbid;
  // `ok` and `error` are separate answers. An error told by the platform, such as 2010001, comes
  // with ok and a filled response, while a call that fails on its way or in decoding has ok false
  // and leaves the account 0.
  const struct {
    std::string fault;
    bool ok;
    uint32_t error;
  } cases[] = {
      {R"("do": "refuse")", false, 52},
      {R"("do": "delay", "seconds": 5)", false, 28},
      {R"("do": "cut")", false, 18},
      {R"("do": "status", "status": 500)", false, 500},
      {R"("do": "show_header")", false, 502},  // and no log may show it
      {R"("do": "redirect", "times": 1, "to": ")" + path + "\"", true, 0},
      {R"("do": "redirect", "to": ")" + servers.Url(path) + "\"", false, 9},  // to another host
      {R"("do": "error", "code": 2010001)", true, 2010001},
      {R"("do": "no_error_header")", true, 1030007},
      {R"("do": "other_key")", false, 1030004},
  };
  for (const auto& [fault, ok, error] : cases) {
    servers.SetFaults(R"([{"address": "127.0.0.2", )" + fault + R"(}, {"address": "127.0.0.3", )" +
                      fault + "}]");
    uint64_t account = 0;
    // Only the case that expects 28 gets one second, less than its delay of five. The others have
    // 15, so that a slow machine does not turn their error into a timeout.
    const uint32_t timeout = error == 28 ? 1 : 15;
    const InvokeResult result = GetHvbid(&account, {.timeout = timeout, .retries = 0});
    EXPECT_EQ(result.ok, ok) << fault;
    EXPECT_EQ(result.error, error) << fault;
    EXPECT_EQ(account, ok ? kAccount : 0) << fault;
  }
  servers.SetFaults("[]");
}

TEST(Service, GoesOnOverHttpsWhereHttpIsRefused) {
  // The fault names no address, so it holds for both carriers, but for http alone. Hence both
  // attempts with 52 were made over http, and the last one, with status 200, over https.
  servers.SetFaults(R"([{"do": "refuse", "scheme": "http"}])");
  uint64_t account = 0;
  const InvokeResult result = GetHvbid(&account, {});
  servers.SetFaults("[]");
  EXPECT_EQ(account, kAccount);
  EXPECT_TRUE(result.https);
  // The address that worked last goes first.
  EXPECT_THAT(result.attempts, ElementsAre(EndsWith("*52*0"), "127.0.0.99*7*0", EndsWith("*52*0"),
                                           "127.0.0.99*7*0", EndsWith("*0*200")));
}

/// Asks the storage service for the player.
template <class Response, class Request>
Response AskStorage(const std::string& method, Request request) {
  Response response;
  // The request came by value, so the stamp goes into this copy and the caller's message stays as
  // it was.
  FillSessionStamp(&request, kPlayer, kGame);
  EXPECT_EQ(ServiceInvoke::InvokeWithQos("StorageServer." + method, request, &response).error, 0u);
  return response;
}

TEST(Service, SendsBlocksOfFilesInTheClearAndProven) {
  const std::string data(512'000, 'x');
  const auto sha = Sha1Digest(data);
  const auto md5 = Md5Digest(data);
  ::orva::DirCreateRequest root;
  // The folder has to exist before a file is created in it, so this call comes first.
  root.set_path("/");
  AskStorage<::orva::DirCreateResponse>("CreateDir", root);
  ::orva::FileCreateRequest file;
  file.set_path("/save.dat");
  file.set_sha({sha.begin(), sha.end()});
  file.set_file_size(data.size());
  const auto ticket = AskStorage<::orva::FileCreateResponse>("CreateFile", file);

  ::orva::UploadFileRequest upload;
  // The key and the server's name come from the reply to CreateFile, so the upload can't be built
  // before that call has returned.
  upload.set_check_key(ticket.check_key());
  upload.set_server_name(ticket.server_name());
  upload.set_sha(file.sha());
  upload.set_file_size(data.size());
  upload.set_data(data);
  upload.set_data_len(data.size());
  upload.set_md5({md5.begin(), md5.end()});
  EXPECT_EQ(AskStorage<::orva::UploadFileResponse>("UploadFile", upload).flag(), 1);

  ::orva::DownLoadFileRequest download;
  download.set_path("/save.dat");
  // Both ends of an HTTP range count: 1 to 99 are 99 bytes, and byte 0 is left out.
  download.set_range("bytes=1-99");
  EXPECT_EQ(AskStorage<::orva::DownLoadFileResponse>("DownLoadFile", download).data(),
            std::string(99, 'x'));
}

TEST(Service, ComesThroughThePlatformClientWhenNoAddressAnswers) {
  // The way through the client exists only once this is set, which takes some frames after the
  // start. A call made earlier would have no way left.
  ASSERT_TRUE(
      PumpUntil([] { return ServiceInvoke::GetCsProtocolMessage() != nullptr; }, OrvaFireEvents));
  servers.SetFaults(
      R"([{"do": "refuse", "address": "127.0.0.2"}, {"do": "refuse", "address": "127.0.0.3"}])");
  uint64_t account = 0;
  const InvokeResult result = GetHvbid(&account, {});
  std::string games;
  const InvokeResult query = GetGame(&games);
  servers.SetFaults("[]");
  EXPECT_EQ(account, kAccount);
  // The account has arrived all the same: this is the code that "no_error_header" gives above,
  // with ok true.
  EXPECT_EQ(result.error, 1030007u);  // such replies have no headers
  EXPECT_EQ(query.error, 0u);
  EXPECT_THAT(games, HasSubstr("Harbour Lights"));
}

TEST(Service, CallsForTheAccountWhereNoGameHasATicket) {
  // Kept so that it can be put back at the end, since the tests after this one call with the
  // game's ticket.
  const auto game_ticket = ServiceInvoke::GetGameTicket();
  ServiceInvoke::SetGameTicket({});
  uint64_t account = 0;
  // With neither ticket the call ends in an error of its own; the account's ticket alone is enough
  // for it to succeed.
  EXPECT_EQ(GetHvbid(&account, {}).error, 1030002u);
  ServiceInvoke::SetOrvaTicket(servers.NewTicket<OrvaServiceTicket>("account=900001"));
  EXPECT_EQ(GetHvbid(&account, {}).error, 0u);
  EXPECT_EQ(account, kAccount);
  ServiceInvoke::SetGameTicket(*game_ticket);
}

TEST(Service, IsRefusedWithWhatIsNotInItsTicket) {
  // The changes are made to copies, and these go along with single calls through the options, so
  // the ticket that the other tests use is untouched.
  const OrvaServiceGameTicket own = *ServiceInvoke::GetGameTicket();
  OrvaServiceGameTicket other_user = own, other_key = own;
  other_user.user_id += 1;
  // One flipped bit is enough: the key no longer fits the rest of the ticket.
  other_key.body_key[0] ^= 1;
  for (const OrvaServiceGameTicket& ticket : {other_user, other_key}) {
    uint64_t account = 0;
    EXPECT_EQ(GetHvbid(&account, {.game_ticket = &ticket, .retries = 0}).error, 400u);
  }
}

TEST(Service, AsksTheWebSiteInJson) {
  std::string reply;
  EXPECT_EQ(GetGame(&reply).error, 0u);
  EXPECT_THAT(reply, HasSubstr("Harbour Lights"));
}

/// This test must be the last one, since it stops the library.
TEST(Service, StopsAtOnceWhileACallHangs) {
  servers.SetFaults(R"([{"do": "delay", "seconds": 60}])");  // quality reports hang too
  // The number of requests so far. Once it has grown, the worker's call is known to have reached a
  // server and to hang there; without that wait the library might stop before the call had begun.
  const Json::ArrayIndex before = servers.AskJson("/sandbox/requests").size();
  PostAsyncTask([] {
    uint64_t account = 0;
    GetHvbid(&account, {});
  });
  ASSERT_TRUE(PumpUntil([&] { return servers.AskJson("/sandbox/requests").size() > before; },
                        OrvaFireEvents));
  const auto start = Clock::now();
  OrvaFinalize();
  EXPECT_LT(Clock::now() - start, std::chrono::seconds(2));  // the call alone would take 45

  uint64_t account = 0;
  EXPECT_EQ(GetHvbid(&account, {}).error, 42u) << "nothing succeeds from then on";
}

}  // namespace
}  // namespace pelmo

int main(int argc, char** argv) {
  testing::InitGoogleTest(&argc, argv);
  // InitGoogleTest has taken its own flags out of argv by now, so the address is the first
  // argument left.
  pelmo::servers = pelmo::SandboxSite(argv[1]);
  pelmo::OrvaArray<pelmo::OrvaBaseString> arguments;
  arguments.PushBack("--orva_dev_mode");
  if (!OrvaInitialize(pelmo::kGame, arguments)) return 1;
  // The tests call with this ticket unless they pass or set another, so it is set before they run.
  pelmo::ServiceInvoke::SetGameTicket(
      pelmo::servers.NewTicket<pelmo::OrvaServiceGameTicket>("player=700001&game=2000123"));
  return RUN_ALL_TESTS();
}
