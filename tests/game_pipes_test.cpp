// A game, the platform's own process, the platform client and a dedicated server, each a process.
// sandbox/local_platform.py runs this program as the game:
//
//   game_pipes_test ADDRESS_OF_THE_WEB_SERVER
//
// It starts the others, itself once more as the platform.
#include <gmock/gmock.h>

#include <atomic>
#include <cstdlib>
#include <future>
#include <iostream>
#include <numeric>
#include <optional>
#include <thread>

#include "core/common_info.h"
#include "core/platform_info.h"
#include "core/sdk_global.h"
#include "core/unnamed_results.h"
#include "link/cs_protocol_adaptor.h"
#include "link/link_testing.h"
#include "link/named_pipe_mgr.h"
#include "link/pelmo_connector.h"
#include "orva/platform.h"
#include "orva/query_protocol_mgr.h"
#include "orva/share/proto/cs/orva_id_message.pb.h"
#include "orva/utils.h"
#include "sdk/modules/orva_protocol/orva_game_message.pb.h"
#include "service/sandbox_testing.h"

namespace pelmo {
namespace {

using namespace ::orva::orva_game_protocol;
using ::testing::HasSubstr;
using ::testing::StartsWith;

constexpr uint64_t kGame = 2000123, kPlayer = 700001, kAccount = 900001;

std::string program;
SandboxSite servers;

bool StartLibrary() {
  OrvaArray<OrvaBaseString> arguments;
  arguments.PushBack("--orva_dev_mode");
  return OrvaInitialize(kGame, arguments);
}

/// Any package that carries a number and, when asked, much else.
OrvaGameMessage Numbered(OrvaCommands command, uint64_t number, size_t more = 0) {
  OrvaGameMessage package;
  package.set_cmd(command);
  package.mutable_game_initialize_result()->set_game_id(number);
  package.mutable_game_initialize_result()->set_result(0);
  if (more > 0) package.mutable_push_message()->set_msg(std::string(more, 'x'));
  return package;
}

// The platform's process

OrvaGameMessage InitializeInfo() {
  OrvaGameMessage package;
  package.set_cmd(ORVA_TG_GAME_INITIALIZE_INFO);
  OrvaGameInitializeInfo& info = *package.mutable_initialize_info();
  info.set_orva_ip("127.0.0.98");
  info.set_orva_port(4321);
  info.set_game_id(kGame);
  info.set_orva_id(kPlayer);
  info.set_hvb_id(kAccount);
  info.set_quota(1024);
  info.set_nick_name("Ada");
  info.set_hvb_ticket("web ticket");
  info.set_user_data_path("C:\\users\\ada");
  info.set_platfrom_install_path("C:\\platform");
  info.set_game_install_path("C:\\games\\one");
  info.set_platform_state(ORVA_PLATFORM_STATE_ONLINE);
  info.mutable_certificate_info()->set_key_file("key.pem");
  info.mutable_proxy_info()->set_host_name("proxy");
  info.mutable_platform_info()->set_platform_type(3);
  info.mutable_platform_info()->set_platform_language("en_US");
  info.set_launch_command_line("--from=platform");
  info.set_crash_detail_buffer_size(4096);
  return package;
}

/// Greets games, sends back what they number, and makes their calls.
class Platform final : public INamedPipeListener, public IOrvaEvent {
 public:
  void Update(uint32_t pipe_id) override {
    NamedPipeMgr::Instance().SendPackage(pipe_id, InitializeInfo());
    OrvaGameMessage storage;
    storage.set_cmd(ORVA_TG_CLOUD_STORAGE_ENABLE);
    storage.mutable_cloud_storage_enable_info()->set_game_id(kGame);
    storage.mutable_cloud_storage_enable_info()->set_enable_storage_for_app(0);
    storage.mutable_cloud_storage_enable_info()->set_enable_storage_for_player(1);
    NamedPipeMgr::Instance().SendPackage(pipe_id, storage);
  }

  void OnReceiveGamePackage(uint32_t pipe_id, const GameMessage& package) override {
    if (package.cmd() == ORVA_GT_GAME_INITIALIZE_RESULT) {
      GameMessage answer = package;
      answer.set_cmd(ORVA_TG_PUSH_MSG);
      NamedPipeMgr::Instance().SendPackage(pipe_id, answer);
    } else if (package.cmd() == ORVA_GT_DOWNLOAD_START_REQUEST) {
      std::cout << "download " << package.download_start_request().uuid() << std::endl;
    }
  }

  void OnOrvaEvent(uint32_t, EventBase* event) override {
    const auto& task = static_cast<const OrvaCsProtocolQueryTask&>(*event);
    std::cout << "call " << task.method.text() << std::endl;
    TransferRequest request{.url = servers.Url("/api/api_orva/rpc/orva.") + task.method.text(),
                            .post = true,
                            .body = task.data};
    for (const OrvaBaseString& head : task.heads) request.headers.push_back(head.text());
    OrvaQueryUniversalProtoResult reply;
    reply.event_tag = task.event_tag;
    reply.data = Transfer(request).body;
    QueryProtocolMgr::Instance().OnCsProtocolQueryTaskResponse(reply);
  }
};

int RunPlatform(uint32_t game_process) {
  if (!StartLibrary()) return 1;
  OrvaSDKGlobal::Instance().SetOrvaSDKType(kPlatformSide);
  OrvaSDKGlobal::Instance().SetGameProcess(kGame, {game_process});
  CsProtocolAdaptor::Instance().Initialize();
  const auto platform = std::make_shared<Platform>();
  NamedPipeMgr::Instance().AddListener(platform);
  OrvaRegisterEvent(kOrvaCsProtocolQueryTask, platform.get());

  std::atomic<bool> ends = false;
  std::thread input([&] {
    while (std::cin.get() != EOF) {
    }
    ends = true;
  });
  bool connected = false;
  while (!ends) {
    connected = connected ||
                NamedPipeMgr::Instance().AddPipe(game_process + kFirstGamePipe, PipeRole::kGuest);
    OrvaFireEvents();
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  input.join();
  OrvaFinalize();
  return 0;
}

// The game

struct Numbers final : INamedPipeListener {
  void OnReceivePlatformPackage(uint32_t, const GameMessage& package) override {
    if (package.cmd() == ORVA_TG_PUSH_MSG)
      numbers.push_back(package.game_initialize_result().game_id());
  }
  std::vector<uint64_t> numbers;
};

class GamePipes : public testing::Test {
 protected:
  static std::string Address() {
    return "--platform " + std::string(getenv("ORVA_SCOPE")) + " " + servers.Url("") + " " +
           std::to_string(platform::CurrentProcessId());
  }
  static void StartOthers() {
    client_ =
        std::make_unique<Program>("'" ORVA_SANDBOX "/client.py' --until-input-ends --no-game-pipe");
    platform_ = std::make_unique<Program>(Address(), program);
  }
  static void SetUpTestSuite() { StartOthers(); }
  static void TearDownTestSuite() {
    platform_.reset();
    client_.reset();
  }

  void SetUp() override {
    ASSERT_TRUE(PumpUntil([] { return IsLinked(); }));
  }
  static bool IsLinked() {
    return NamedPipeMgr::Instance().IsPipeAvailable(0) &&
           CommonInfo::Instance().GetLongValue(LongKey::kPlayer) == kPlayer;
  }

  static inline std::unique_ptr<Program> client_, platform_;
};

TEST_F(GamePipes, TellAGameWhoAndWhereItIs) {
  const CommonInfo& common = CommonInfo::Instance();
  ASSERT_TRUE(
      PumpUntil([] { return OrvaSDKGlobal::Instance().GetStorageSwitches(kGame).for_player; }));
  EXPECT_FALSE(OrvaSDKGlobal::Instance().GetStorageSwitches(kGame).for_game);

  const std::pair<LongKey, uint64_t> numbers[] = {
      {LongKey::kGame, kGame}, {LongKey::kAccount, kAccount}, {LongKey::kStorageQuota, 1024}};
  for (const auto& [key, value] : numbers) EXPECT_EQ(common.GetLongValue(key), value);
  EXPECT_EQ(common.GetIntValue(IntKey::kServicePort), 4321u);
  const std::pair<TextKey, std::string> texts[] = {{TextKey::kServiceHost, "127.0.0.98"},
                                                   {TextKey::kPlayerName, "Ada"},
                                                   {TextKey::kWebTicket, "web ticket"}};
  for (const auto& [key, value] : texts) EXPECT_EQ(common.GetStringValue(key), value);
  const std::pair<FolderKey, std::string> folders[] = {
      {FolderKey::kUserDataFolder, "C:\\users\\ada"},
      {FolderKey::kCloudRootFolder, "C:\\users\\ada"},
      {FolderKey::kPlatformFolder, "C:\\platform"},
      {FolderKey::kGameFolder, "C:\\games\\one"}};
  for (const auto& [key, value] : folders) EXPECT_EQ(common.GetWStringValue(key), value);

  OrvaSDKGlobal& global = OrvaSDKGlobal::Instance();
  EXPECT_EQ(global.GetCertificateInfo().key_file, "key.pem");
  EXPECT_EQ(global.GetProxyInfo()->host, "proxy");
  global.SetProxyInfo({});  // there is none
  EXPECT_EQ(OrvaPlatformInfo::Instance().GetPlatformClientType(), 3u);
  EXPECT_EQ(OrvaPlatformInfo::Instance().GetPlatformClientRegion(), 1u) << "was not told";

  OrvaUtils& utils = OrvaUtils::Instance();
  OrvaBaseString text;
  EXPECT_EQ(utils.GetPlatformLanguageCode(&text), kSuccess);
  EXPECT_STREQ(text.text(), "en_US");
  EXPECT_EQ(utils.GetLaunchAppParameters(1, &text), kSuccess);
  EXPECT_STREQ(text.text(), "--from=platform");
  EXPECT_NE(utils.RegisterCrashCallback([](auto...) {}), kCrashCallbackOffResult);
}

TEST_F(GamePipes, CarryAllPackagesInOrder) {
  constexpr uint64_t kCount = 20'000;
  const auto echo = std::make_shared<Numbers>();
  NamedPipeMgr::Instance().AddListener(echo);
  for (uint64_t i = 0; i < kCount; ++i) {
    ASSERT_TRUE(NamedPipeMgr::Instance().SendPackage(
        kGame + kFirstGamePipe,
        Numbered(ORVA_GT_GAME_INITIALIZE_RESULT, i, i % 50 == 0 ? 100'000 : 0)));
  }
  EXPECT_TRUE(PumpUntil([&] { return echo->numbers.size() == kCount; })) << echo->numbers.size();
  std::vector<uint64_t> expected(kCount);
  std::iota(expected.begin(), expected.end(), 0);
  EXPECT_TRUE(echo->numbers == expected);
}

TEST_F(GamePipes, BringCallsToTheServersWhereNoOtherWayLeads) {
  ServiceInvoke::SetGameTicket(
      servers.NewTicket<OrvaServiceGameTicket>("player=700001&game=2000123"));

  ::orva::GetHvbidRequest request;
  request.set_openid(kPlayer);
  request.set_game_id(kGame);
  ::orva::GetHvbidResponse response;
  ServiceInvoke::InvokeWithQos("OrvaIDServer.GetHvbid", request,
                               &response);  // the host's thread waits
  EXPECT_EQ(response.hvb_id(), kAccount);
  EXPECT_TRUE(platform_->Heard("call OrvaIDServer.GetHvbid"));
}

/// As the game would start it.
class DedicatedServer {
 public:
  DedicatedServer() {
    OrvaBaseString switches;
    EXPECT_EQ(OrvaUtils::Instance().GetLaunchAppParameters(2, &switches), kSuccess);
    EXPECT_THAT(switches.text(),
                StartsWith("--orva_platform_type=1 --orva_app_type=2 --orva_channel_id="));
    server_.emplace("'" ORVA_SANDBOX "/dedicated_server.py' " + std::string(switches.text()));
  }
  void Say(const std::string& line) { server_->Say(line); }
  bool Says(const std::string& text) {
    return PumpUntil([&] { return server_->Heard(text); });
  }

 private:
  std::optional<Program> server_;
};

TEST_F(GamePipes, LeadADedicatedServerThroughTheGameToThePlatform) {
  DedicatedServer server;
  EXPECT_TRUE(server.Says(R"("path": "C:\\games\\one\\orva_sdk_hvb_platform.dll")"));
  EXPECT_TRUE(server.Says(
      R"("orva_ip": "127.0.0.98", "orva_port": 4321, "game_id": 2000123, "hvb_id": 900001)"));
  EXPECT_TRUE(PumpUntil([] { return platform_->Heard("download map-1"); }));
}

TEST_F(GamePipes, CutOffWhoSendsTooMuchAndPassOverGarbage) {
  DedicatedServer server;
  ASSERT_TRUE(server.Says(R"("event": "info")"));
  OrvaGameMessage foreign = InitializeInfo();
  foreign.mutable_initialize_info()->set_orva_id(1);
  const std::string body = foreign.SerializeAsString();
  const std::string frame = ByteWriter().U64(body.size()).Bytes(body).Take();
  for (const std::string& bytes : {std::string("x"), std::string("\xFF\xFF\xFF\xFF\0\0\0\0", 8),
                                   std::string(102'400, 'x'), frame, std::string(102'401, 'x')}) {
    server.Say("\"" + BytesToHexString(bytes) + "\"");
  }
  EXPECT_TRUE(server.Says(R"("event": "closed")")) << "after what is too long";
  EXPECT_EQ(CommonInfo::Instance().GetLongValue(LongKey::kPlayer), kPlayer)
      << "a server cannot say who plays";
  EXPECT_TRUE(NamedPipeMgr::Instance().IsPipeAvailable(0));
}

TEST_F(GamePipes, OpenAgainWhenThePlatformComesBack) {
  platform_.reset();
  client_.reset();
  EXPECT_TRUE(PumpUntil([] {
    return !NamedPipeMgr::Instance().IsPipeAvailable(0) &&
           !PelmoConnector::Instance().IsConnected();
  }));
  CommonInfo::Instance().SetLongValue(LongKey::kPlayer, 0);
  StartOthers();
  EXPECT_TRUE(PumpUntil([] { return IsLinked(); }));
}

}  // namespace
}  // namespace pelmo

int main(int argc, char** argv) {
  testing::InitGoogleTest(&argc, argv);
  pelmo::program = argv[0];
  if (argc == 5) {  // --platform SCOPE WEB GAME_PROCESS
    setenv("ORVA_SCOPE", argv[2], 1);
    pelmo::servers = pelmo::SandboxSite(argv[3]);
    return pelmo::RunPlatform(static_cast<uint32_t>(std::atoi(argv[4])));
  }
  pelmo::servers = pelmo::SandboxSite(argv[1]);
  if (!pelmo::StartLibrary()) return 1;
  const int result = RUN_ALL_TESTS();
  OrvaFinalize();
  return result;
}
