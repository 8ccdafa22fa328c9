// A game, the platform's own process, the platform client and a dedicated server, each a process.
// sandbox/local_platform.py runs this program as the game:
//
//   game_pipes_test ADDRESS_OF_THE_WEB_SERVER
//
// It starts the others, itself once more as the platform.
#include <fmt/format.h>
#include <gmock/gmock.h>

#include <chrono>
#include <cstdlib>
#include <iostream>
#include <numeric>
#include <optional>

#include "account/player.h"
#include "account_ticket.h"
#include "core/common_info.h"
#include "core/platform_info.h"
#include "core/sdk_global.h"
#include "http/transfer_settings.h"
#include "link/link_testing.h"
#include "link/named_pipe_mgr.h"
#include "orva/login_account_mgr.h"
#include "orva/platform.h"
#include "orva/platform_side.h"
#include "orva/query_protocol_mgr.h"
#include "orva/share/proto/cs/orva_id_message.pb.h"
#include "orva/space_work.h"
#include "orva/storage.h"
#include "orva/utils.h"
#include "platform_program.h"
#include "sdk/modules/orva_protocol/orva_game_message.pb.h"
#include "service/sandbox_testing.h"
#include "storage/storage_helper.h"

namespace pelmo {
namespace {

using namespace ::orva::orva_game_protocol;
using ::testing::EndsWith;
using ::testing::StartsWith;
using namespace std::string_literals;

constexpr uint64_t kGame = 2000123, kPlayer = 700001, kAccount = 900001;
constexpr std::string_view kLongReply = "Test.LongReply";  // no pipe carries it
constexpr std::string_view kLateReply = "Test.LateReply";  // comes with the next call

std::string program;
SandboxSite servers;

/// Any package that carries a number and, when asked, much else.
OrvaGameMessage Numbered(OrvaCommands command, uint64_t number, size_t more = 0) {
  OrvaGameMessage package;
  package.set_cmd(command);
  package.mutable_game_initialize_result()->set_game_id(number);
  package.mutable_game_initialize_result()->set_result(0);
  if (more > 0) package.mutable_push_message()->set_msg(std::string(more, 'x'));
  return package;
}

/// Installs a mod: a work whose type isn't known yet counts as one.
OrvaResult InstallMod(OrvaSpaceWorkID id) {
  UserSpaceRequiredDatas who;
  who.orva_id = kPlayer;
  who.game_id = kGame;
  IOrvaSpaceWork* mod = UserSpaceBaseHelper::Instance().OpenSpaceWork(who, id);
  const OrvaResult result = mod->StartSync("");
  mod->Release();
  return result;
}

// The platform's process

OrvaGameInitializeInfo InitializeInfo(OrvaID player) {
  OrvaGameInitializeInfo info;
  info.set_orva_ip("127.0.0.98");
  info.set_orva_port(4321);
  info.set_game_id(kGame);
  info.set_orva_id(player);
  info.set_hvb_id(player - kPlayer + kAccount);
  info.set_quota(1024);
  info.set_nick_name(player == kPlayer ? "Ada" : "Bo");
  info.set_hvb_ticket("web ticket");
  info.set_user_data_path("C:\\users\\ada");
  info.set_platfrom_install_path("C:\\platform");
  info.set_game_install_path("C:\\games\\one");
  info.set_platform_state(ORVA_PLATFORM_STATE_ONLINE);
  info.mutable_certificate_info()->set_key_file("key.pem");
  info.mutable_proxy_info()->set_scheme(1);
  info.mutable_proxy_info()->set_host_name("proxy");
  info.mutable_platform_info()->set_platform_type(3);
  info.mutable_platform_info()->set_platform_language("en_US");
  info.set_launch_command_line("--from=platform");
  info.set_crash_detail_buffer_size(4096);
  return info;
}

/// The player's game ticket, issued by the sandbox.
OrvaGameAuthorityInfo Ticket(OrvaID player) {
  const auto ticket =
      servers.NewTicket<OrvaServiceGameTicket>(fmt::format("player={}&game={}", player, kGame));
  OrvaGameAuthorityInfo authority;
  authority.set_game_id(kGame);
  authority.set_orva_id(player);
  OrvaGameCredentialInfo& credential = *authority.mutable_game_credential();
  credential.set_game_id(kGame);
  credential.set_orva_id(player);
  credential.set_key_id(ticket.key_id);
  credential.set_session_key(ticket.body_key.data(), ticket.body_key.size());
  credential.set_encrypted_game_ticket(std::string(TicketBytes(ticket)));
  credential.set_agent_client_type(4);
  credential.set_personal_home_region("CN");
  credential.set_login_account_type(5);
  credential.set_client_type(6);
  return authority;
}

::orva::GetHvbidRequest AskForAccount(OrvaID player) {
  ::orva::GetHvbidRequest request;
  request.set_openid(player);
  request.set_game_id(kGame);
  return request;
}

/// The platform's program: sends numbered packages back to games, and makes their calls.
class Platform final : public IOrvaPlatformSideListener, public IOrvaEvent, public IOrvaCallResult {
 public:
  void OnGamePackage(OrvaGameID game_id, uint32_t process, const OrvaBaseString& bytes) override {
    OrvaGameMessage package;
    package.ParseFromString(std::string(bytes));
    if (package.cmd() == ORVA_GT_GAME_INITIALIZE_RESULT) {
      package.set_cmd(ORVA_TG_PUSH_MSG);
      OrvaPlatformSide::Instance().SendToGame(game_id, package.SerializeAsString());
    } else if (package.cmd() == ORVA_GT_USERSPACE) {
      std::cout << "process " << process << " wants mod "
                << package.user_space_message().download_item().sw_ids(0) << std::endl;
    }
  }

  void OnOrvaEvent(uint32_t event_id, EventBase* event) override {
    if (event_id == kOrvaUsersInfoData) {
      for (const auto& player : static_cast<OrvaUsersInfoData*>(event)->user_info_list) {
        std::cout << player.orva_id << " is " << player.nick_name.text() << std::endl;
      }
      return;
    }
    const auto& task = static_cast<const OrvaCsProtocolQueryTask&>(*event);
    std::cout << "call " << task.method.text() << std::endl;
    if (task.method.text() == kLateReply) {
      late_tag_ = task.event_tag;
      return;
    }
    if (late_tag_ != 0) Reply(std::exchange(late_tag_, 0), "late");
    TransferRequest request{.url = servers.Url("/api/api_orva/rpc/orva.") + task.method.text(),
                            .post = true,
                            .body = task.data};
    for (const OrvaBaseString& head : task.heads) request.headers.push_back(head.text());
    Reply(task.event_tag,
          task.method.text() == kLongReply ? std::string(102'400, 'x') : Transfer(request).body);
  }

  void OnOrvaCallResult(uint32_t event_id, void* result, uint32_t) override {
    if (event_id == kOrvaQueryUniversalProtoResult) {
      ::orva::GetHvbidResponse answer;
      answer.ParseFromString(
          std::string(static_cast<OrvaQueryUniversalProtoResult*>(result)->data));
      std::cout << "account " << answer.hvb_id() << std::endl;
      return;
    }
    std::cout << "player " << static_cast<OrvaQueryOrvaIDResult*>(result)->orva_id << std::endl;
  }

 private:
  static void Reply(uint32_t tag, const std::string& data) {
    OrvaQueryUniversalProtoResult reply;
    reply.event_tag = tag;
    reply.data = data;
    QueryProtocolMgr::Instance().OnCsProtocolQueryTaskResponse(reply);
  }

  uint32_t late_tag_ = 0;
};

/// Whether the platform's program uses a proxy that it names before its first game, and then the
/// proxy and the certificate that it names to a game.
bool TakesProxies() {
  OrvaProxyInfo proxy;  // the sandbox's web server, since "nowhere.test" has no address
  proxy.set_scheme(1);
  proxy.set_scheme_name("http");
  proxy.set_host_name("127.0.0.1");
  proxy.set_port(servers.Url("").substr(servers.Url("").rfind(':') + 1));
  OrvaPlatformSide& side = OrvaPlatformSide::Instance();
  if (side.SetNetwork(proxy.SerializeAsString()) != kSuccess) return false;
  if (Transfer({.url = "http://nowhere.test/"}).status == 0) return false;

  OrvaGameInitializeInfo info = InitializeInfo(kPlayer);
  info.set_platform_state(ORVA_PLATFORM_STATE_OFFLINE);  // which only `SetOnline` says here
  return side.AddGame(kGame, 1, info.SerializeAsString()) == kSuccess &&
         GetProxyInfo()->host == "proxy" && GetCertificateInfo().key_file == "key.pem" &&
         !OrvaSDKGlobal::Instance().IsPlatformOffline();
}

/// Each line of its input is a package for the game, in base64, or an order: "mod", or "no calls".
int RunPlatform(uint32_t game_process, OrvaID player) {
  OrvaPlatformSide& side = OrvaPlatformSide::Instance();
  if (!StartLibrary(0) || side.Begin() != kSuccess) return 1;
  Platform platform;
  side.SetListener(&platform);
  OrvaRegisterEvent(kOrvaCsProtocolQueryTask, &platform);

  if (!TakesProxies()) return 1;
  side.RemoveGame(kGame, 1);
  const uint64_t account = player - kPlayer + kAccount;
  if (side.SetTicket(AccountTicket(servers, account)) != kSuccess) return 1;
  OrvaTicketInfo refused = AccountTicket(servers, account + 1);  // and changes nothing
  refused.status = 1;
  if (side.SetTicket(refused) != kErrorInvalidParam) return 1;
  OrvaGameInitializeInfo left = InitializeInfo(player + 1);  // he has left his game open
  left.set_game_id(kGame + 1);
  if (side.AddGame(kGame + 1, 1, left.SerializeAsString()) != kSuccess) return 1;
  CallbackMgr::Instance().AddCallResult(
      kOrvaQueryOrvaIDResult, &platform,
      QueryProtocolMgr::Instance().AsyncQueryOrvaID(account, kGame));
  OrvaRegisterEvent(kOrvaUsersInfoData, &platform);
  OrvaArray<OrvaID> shown;
  shown.PushBack(12);
  side.SetDisplayID(player, shown[0]);
  QueryProtocolMgr::Instance().AsyncGetPlayersInfo(kGame, player, account, false, shown, "");

  OrvaGameInitializeInfo info = InitializeInfo(player);
  *info.mutable_game_authority_info() = Ticket(player);
  if (side.AddGame(kGame, game_process, info.SerializeAsString()) != kSuccess) return 1;
  const std::string question = AskForAccount(player).SerializeAsString();
  CallbackMgr::Instance().AddCallResult(
      kOrvaQueryUniversalProtoResult, &platform,
      QueryProtocolMgr::Instance().QueryUniversal("OrvaIDServer.GetHvbid", question.data(),
                                                  static_cast<uint32_t>(question.size()), kGame));
  info.set_installed_game_info(std::string(102'400, 'x'));
  if (side.AddGame(kGame, game_process, info.SerializeAsString()) != kErrorInvalidParam) return 1;

  return RunUntilInputEnds([&](const std::string& line) {
    if (line == "mod") return InstallMod(42) == kSuccess;
    if (line == "no calls") {
      OrvaUnregisterEvent(kOrvaCsProtocolQueryTask, &platform);
      return true;
    }
    return side.SendToGame(kGame, Common::Base64Decode(line)) == kSuccess;
  });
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
  static void StartOthers(OrvaID player = kPlayer) {
    client_ = std::make_unique<Program>(platform::Quoted(ORVA_SANDBOX "/client.py") +
                                        " --until-input-ends --no-game-pipe");
    platform_ = std::make_unique<Program>(
        fmt::format("--platform {} {} {} {}", getenv("ORVA_SCOPE"), servers.Url(""),
                    platform::CurrentProcessId(), player),
        program);
  }
  static void StopOthers() {
    platform_.reset();
    client_.reset();
  }
  static void SetUpTestSuite() { StartOthers(); }
  static void TearDownTestSuite() { StopOthers(); }

  void SetUp() override {
    ASSERT_TRUE(PumpUntil([] { return IsReachable() && CurrentPlayer() == kPlayer; }));
  }
  static bool IsReachable() { return NamedPipeMgr::Instance().IsPipeAvailable(0); }

  /// Lets the platform send a package, and waits for it.
  static void Receive(OrvaGameMessage package) {
    const auto end = std::make_shared<Numbers>();
    NamedPipeMgr::Instance().AddListener(end);
    for (const OrvaGameMessage& next : {std::move(package), Numbered(ORVA_TG_PUSH_MSG, 1)}) {
      platform_->Say(Common::Base64Encode(next.SerializeAsString()));
    }
    EXPECT_TRUE(PumpUntil([&] { return !end->numbers.empty(); }));
  }

  /// The host's thread waits, as a game's may.
  static uint64_t AskForAccount() {
    ::orva::GetHvbidResponse response;
    ServiceInvoke::InvokeWithQos("OrvaIDServer.GetHvbid", pelmo::AskForAccount(kPlayer), &response);
    return response.hvb_id();
  }

  static inline std::unique_ptr<Program> client_, platform_;
};

TEST_F(GamePipes, TellAGameWhoAndWhereItIs) {
  const CommonInfo& common = CommonInfo::Instance();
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

  EXPECT_EQ(GetCertificateInfo().key_file, "key.pem");
  EXPECT_EQ(GetProxyInfo()->host, "proxy");
  EXPECT_EQ(OrvaPlatformInfo::Instance().GetPlatformClientType(), 3u);
  EXPECT_EQ(OrvaPlatformInfo::Instance().GetPlatformClientRegion(), 1u) << "was not told";

  OrvaUtils& utils = OrvaUtils::Instance();
  OrvaBaseString text;
  EXPECT_EQ(utils.GetPlatformLanguageCode(&text), kSuccess);
  EXPECT_STREQ(text.text(), "en_US");
  EXPECT_EQ(utils.GetLaunchAppParameters(1, &text), kSuccess);
  EXPECT_STREQ(text.text(), "--from=platform");
  EXPECT_NE(utils.RegisterCrashCallback([](auto...) {}), kErrorCrashCallbackOff);
}

TEST_F(GamePipes, BringWhatChangesLater) {
  OrvaGameMessage state;
  state.set_cmd(ORVA_TG_UPDATE_PLATFORM_STATE);
  state.mutable_update_platform_state()->set_game_id(kGame);
  state.mutable_update_platform_state()->set_state(ORVA_PLATFORM_STATE_OFFLINE);
  Receive(state);
  EXPECT_TRUE(OrvaSDKGlobal::Instance().IsPlatformOffline());

  OrvaGameMessage ticket;
  ticket.set_cmd(ORVA_TG_UPDATE_TICKET_INFO);
  ticket.mutable_update_ticket_info()->set_hvb_ticket("new web ticket");
  Receive(ticket);
  EXPECT_EQ(CommonInfo::Instance().GetStringValue(TextKey::kWebTicket), "new web ticket");

  OrvaGameMessage storage;
  storage.set_cmd(ORVA_TG_CLOUD_STORAGE_ENABLE);
  storage.mutable_cloud_storage_enable_info()->set_game_id(kGame);
  storage.mutable_cloud_storage_enable_info()->set_enable_storage_for_app(0);
  storage.mutable_cloud_storage_enable_info()->set_enable_storage_for_player(1);
  Receive(storage);
  EXPECT_FALSE(StorageHvbHelper::Instance().IsCloudStorageEnabledForApp());
  EXPECT_TRUE(StorageHvbHelper::Instance().IsCloudStorageEnabledForPlayer());

  OrvaGameMessage start;
  start.set_cmd(ORVA_TG_GAME_INITIALIZE_INFO);
  *start.mutable_initialize_info() = InitializeInfo(kPlayer);
  start.mutable_initialize_info()->mutable_proxy_info()->set_scheme(0);
  start.mutable_initialize_info()->clear_launch_command_line();
  start.mutable_initialize_info()->set_orva_port(0);
  Receive(start);
  EXPECT_FALSE(GetProxyInfo()) << "it was switched off";
  OrvaBaseString command_line;
  EXPECT_EQ(OrvaUtils::Instance().GetLaunchAppParameters(1, &command_line), kSuccess);
  EXPECT_STREQ(command_line.text(), "--from=platform") << "not told anew";
  EXPECT_EQ(CommonInfo::Instance().GetIntValue(IntKey::kServicePort), 4321u);
  start.mutable_initialize_info()->set_game_id(kGame + 1);
  start.mutable_initialize_info()->set_quota(1);
  Receive(start);
  EXPECT_EQ(CurrentGame(), kGame);
  EXPECT_EQ(CommonInfo::Instance().GetLongValue(LongKey::kStorageQuota), 1024u);
}

TEST_F(GamePipes, CarryAllPackagesInOrder) {
  constexpr uint64_t kCount = 8'000;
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
  EXPECT_EQ(AskForAccount(), kAccount) << "with the ticket that the platform has brought";
  EXPECT_TRUE(platform_->Heard("call OrvaIDServer.GetHvbid"));
  EXPECT_TRUE(PumpUntil([] { return platform_->Heard("player 700001"); }))
      << "the platform's own call, with the account's ticket";
  EXPECT_TRUE(PumpUntil([] { return platform_->Heard("12 is Ada"); }));
  EXPECT_TRUE(PumpUntil([] { return platform_->Heard("account 900001"); }))
      << "asked with the game's ticket";

  const auto start = std::chrono::steady_clock::now();
  std::string reply;
  ServiceInvoke::InvokeBuffer(std::string(kLongReply), "x", &reply, nullptr);
  EXPECT_TRUE(platform_->Heard("call Test.LongReply"));
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(5))
      << "nobody waits for what cannot come";
}

TEST_F(GamePipes, BringNoAnswersForAGameThatHadTheSameProcessNumber) {
  OrvaGameMessage package;
  package.set_cmd(ORVA_GT_CS_PROTOCOL_REQUEST);
  OrvaCsProtocolRequest& request = *package.mutable_cs_protocol_request();
  request.set_game_id(kGame);
  request.set_method(std::string(kLateReply));
  request.set_data("");
  request.set_user_data(std::to_string(CallbackMgr::Instance().NextTag() + 1));  // of the next call
  ASSERT_TRUE(NamedPipeMgr::Instance().SendToGame(kGame, package));
  ASSERT_TRUE(PumpUntil([] { return platform_->Heard("call Test.LateReply"); }));

  const uint32_t pipe_id = platform::CurrentProcessId() + kFirstGamePipe;
  NamedPipeMgr::Instance().RemovePipe(pipe_id);
  ASSERT_TRUE(NamedPipeMgr::Instance().AddPipe(pipe_id));
  ASSERT_TRUE(PumpUntil([] { return IsReachable(); }));
  EXPECT_EQ(AskForAccount(), kAccount);
}

TEST_F(GamePipes, BringMessagesAboutModsToThePlatformsProgram) {
  EXPECT_EQ(InstallMod(41), kSuccess);
  platform_->Say("mod");
  const std::string here = std::to_string(platform::CurrentProcessId());
  for (const std::string& text : {"process " + here + " wants mod 41", "process 0 wants mod 42"s}) {
    EXPECT_TRUE(PumpUntil([&] { return platform_->Heard(text); })) << text;
  }
}

/// A dedicated server, started as a game starts it.
class DedicatedServer {
 public:
  DedicatedServer() {
    OrvaBaseString switches;
    EXPECT_EQ(OrvaUtils::Instance().GetLaunchAppParameters(2, &switches), kSuccess);
    EXPECT_THAT(switches.text(),
                StartsWith("--orva_platform_type=1 --orva_app_type=2 --orva_channel_id="));
    server_.emplace(platform::Quoted(ORVA_SANDBOX "/dedicated_server.py") + " " +
                    std::string(switches.text()));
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
  EXPECT_TRUE(server.Says(R"("agent_client_type": 4, "personal_home_region": "CN", )"
                          R"("login_account_type": 5, "client_type": 6)"))
      << "how the player has signed in";
  EXPECT_TRUE(server.Says(R"("uuid": "map-1", "result": 0)")) << "the platform has answered";
}

TEST_F(GamePipes, CutOffWhoSendsTooMuchAndPassOverGarbage) {
  DedicatedServer server;
  ASSERT_TRUE(server.Says(R"("event": "info")"));
  OrvaGameMessage foreign;
  foreign.set_cmd(ORVA_TG_GAME_INITIALIZE_INFO);
  *foreign.mutable_initialize_info() = InitializeInfo(kPlayer);
  foreign.mutable_initialize_info()->set_quota(1);
  const std::string body = foreign.SerializeAsString();
  const std::string frame = ByteWriter().U64(body.size()).Bytes(body).Take();
  for (const std::string& bytes : {std::string("x"), std::string("\xFF\xFF\xFF\xFF\0\0\0\0", 8),
                                   std::string(102'400, 'x'), frame, std::string(102'401, 'x')}) {
    server.Say("\"" + BytesToHexString(bytes) + "\"");
  }
  EXPECT_TRUE(server.Says(R"("event": "closed")")) << "after what is too long";
  EXPECT_EQ(CommonInfo::Instance().GetLongValue(LongKey::kStorageQuota), 1024u)
      << "a server cannot say who plays, and what he has";
  EXPECT_TRUE(IsReachable());
}

TEST_F(GamePipes, NameAFolderForItsPlayerOnly) {
  const auto tell = [](uint64_t account, const std::string& folder) {
    OrvaGameMessage start;
    start.set_cmd(ORVA_TG_GAME_INITIALIZE_INFO);
    OrvaGameInitializeInfo& info = *start.mutable_initialize_info() = InitializeInfo(0);
    info.set_hvb_id(account);
    info.set_user_data_path(folder);
    Receive(start);
  };
  const auto saves = &StorageHvbHelperImpl::PlayerFolder;
  SetPlayer({});
  tell(0, "C:\\nobody");
  for (const OrvaID player : {11, 12}) {
    SetPlayer({.id = player, .account = player + 100});
    EXPECT_THAT(saves(), EndsWith("\\" + std::to_string(player)));
  }
  // The client knows the account, and not the player's number.
  tell(113, "C:\\users\\13");
  EXPECT_THAT(saves(), EndsWith("\\12"));
  SetPlayer({.id = 13, .account = 113});
  EXPECT_EQ(saves(), "C:\\users\\13");
  SetPlayer({.id = 14, .account = 114});
  tell(114, "C:\\users\\14");
  EXPECT_EQ(saves(), "C:\\users\\14");
  SetPlayer({.id = kPlayer, .account = kAccount});
}

TEST_F(GamePipes, KeepPlayersApartAndGiveThemBackWhatIsTheirs) {
  const auto what_is_his = [] {
    const CommonInfo& common = CommonInfo::Instance();
    OrvaYXAccountLoginInfo login;
    OrvaLoginAccountMgr::Instance().GetYXAccountLoginInfo(&login);
    return fmt::format("{} {} {} {} {}", common.GetWStringValue(FolderKey::kUserDataFolder),
                       common.GetWStringValue(FolderKey::kCloudRootFolder),
                       StorageHvbHelper::Instance().GetStorageID(kGame),
                       common.GetLongValue(LongKey::kStorageQuota), login.skey.text());
  };
  const auto tell = [](OrvaID player, const std::string& folder) {
    OrvaGameMessage start;
    start.set_cmd(ORVA_TG_GAME_INITIALIZE_INFO);
    OrvaGameInitializeInfo& info = *start.mutable_initialize_info() = InitializeInfo(player);
    info.set_user_data_path(folder);
    info.set_storage_id(player);
    info.set_skey("key of " + info.nick_name());
    *info.mutable_game_authority_info() = Ticket(player);
    Receive(start);
  };
  tell(kPlayer, "C:\\users\\ada");
  const std::string adas = what_is_his();
  EXPECT_THAT(adas, EndsWith("1024 key of Ada"));
  SetPlayer({.id = kPlayer + 1});
  EXPECT_EQ(what_is_his(), "  0 0 ");
  tell(kPlayer + 1, "C:\\users\\bo");
  EXPECT_EQ(what_is_his(), "C:\\users\\bo C:\\users\\bo 700002 1024 key of Bo");
  SetPlayer({.id = kPlayer, .account = kAccount, .name = "Ada"});
  EXPECT_EQ(what_is_his() + "key of Ada", adas) << "the client has Bo now";
  tell(kPlayer, "C:\\users\\ada");
  EXPECT_EQ(what_is_his(), adas);
}

TEST_F(GamePipes, FailCallsAtOnceWhenThePlatformsProgramMakesNone) {
  platform_->Say("no calls");
  Receive(Numbered(ORVA_TG_PUSH_MSG, 0));
  const auto start = std::chrono::steady_clock::now();
  EXPECT_EQ(AskForAccount(), 0u);
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(5));
}

/// The last test: another player's platform stays.
TEST_F(GamePipes, OpenAgainWhenThePlatformComesBackAndKeepWhoPlays) {
  OrvaSDKGlobal::Instance().SetPlatformSystemState(kPlatformOffline);
  StopOthers();
  EXPECT_TRUE(PumpUntil([] { return !OrvaSDKGlobal::Instance().IsPlatformOffline(); }))
      << "nobody says so any more";
  const auto start = std::chrono::steady_clock::now();
  EXPECT_EQ(AskForAccount(), 0u);
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(5))
      << "nothing waits for the platform";

  StartOthers(kPlayer + 1);
  ASSERT_TRUE(PumpUntil([] { return IsReachable(); }));
  Receive(Numbered(ORVA_TG_PUSH_MSG, 0));  // which comes after the platform's greeting
  EXPECT_EQ(CurrentPlayer(), kPlayer);
  EXPECT_EQ(CommonInfo::Instance().GetStringValue(TextKey::kPlayerName), "Ada");
  EXPECT_EQ(uint64_t{ServiceInvoke::GetGameTicket()->user_id}, kPlayer);
  EXPECT_EQ(AskForAccount(), kAccount);
}

}  // namespace
}  // namespace pelmo

int main(int argc, char** argv) {
  testing::InitGoogleTest(&argc, argv);
  pelmo::program = argv[0];
  if (argc == 6) {  // --platform SCOPE WEB GAME_PROCESS PLAYER
    setenv("ORVA_SCOPE", argv[2], 1);
    pelmo::servers = pelmo::SandboxSite(argv[3]);
    return pelmo::RunPlatform(static_cast<uint32_t>(std::atoi(argv[4])),
                              static_cast<uint64_t>(std::atoll(argv[5])));
  }
  pelmo::servers = pelmo::SandboxSite(argv[1]);
  if (!pelmo::StartLibrary(pelmo::kGame)) return 1;
  const int result = RUN_ALL_TESTS();
  OrvaFinalize();
  return result;
}
