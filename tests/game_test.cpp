// A game's whole time with the library, from loading it to reading its log.
// sandbox/local_platform.py runs this program beside a platform.
//
//   game_test LIBRARY ADDRESS_OF_THE_WEB_SERVER LOG_READER [plain]
//
// With "plain" the library is told not to encipher its log.
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <functional>
#include <thread>

#include "orva/dlc.h"
#include "orva/download.h"
#include "orva/friend_push_msg.h"
#include "orva/load.h"
#include "orva/login_account_mgr.h"
#include "orva/payment.h"
#include "orva/query_protocol_mgr.h"
#include "orva/utils.h"
#include "platform/shell_testing.h"

namespace pelmo {
namespace {

using std::chrono::seconds;
using Clock = std::chrono::steady_clock;

constexpr OrvaGameID kGame = 2000123;

std::filesystem::path library_path;
std::string web, log_reader, command_line;
bool plain_log = false;

bool PumpUntil(const OrvaLibrary& orva, const std::function<bool()>& done) {
  const auto end = Clock::now() + seconds(20);
  while (!done()) {
    if (Clock::now() > end) return false;
    orva.FireEvents();
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
  return true;
}

class PictureHandler final : public IOrvaEvent {
 public:
  void OnOrvaEvent(std::uint32_t, EventBase* event) override {
    picture = static_cast<OrvaGetImageDataResult&>(*event);
    thread = std::this_thread::get_id();
    ++count;
  }

  OrvaGetImageDataResult picture;
  std::thread::id thread;
  int count = 0;
};

class PaymentHandler final : public IOrvaCallResult {
 public:
  void OnOrvaCallResult(uint32_t event_id, void* result, uint32_t) override {
    answer = event_id == kBuyShoppingCartResponseInfo
                 ? static_cast<BuyShoppingCartResponseInfo*>(result)->json.text()
                 : static_cast<OrvaPayProductResult*>(result)->result_json;
  }

  std::string answer;
};

class DownloadHandler final : public IDownload_mgr_event {
 public:
  void OnDownloadTaskRunning(uint32_t, OrvaGameID, uint32_t) override { is_running = true; }
  void OnDownloadResult(uint32_t, OrvaGameID, const OrvaBaseString&, const OrvaBaseString&,
                        uint32_t download_result, bool, uint64_t, uint64_t) override {
    result = download_result;
    has_ended = true;
  }

  uint32_t result = 0;
  bool is_running = false, has_ended = false;
};

/// Begins a download to the library's folder. False when the download is refused or doesn't start.
bool BeginDownload(const OrvaLibrary& orva, const std::string& path, const std::string& name,
                   const std::shared_ptr<DownloadHandler>& handler) {
  auto* downloads = orva.Component<Download_mgr>();
  downloads->RegisterEventHandler(handler);
  const std::string file = library_path.parent_path() / name;
  return downloads->download((web + path).c_str(), file.c_str(), kGame, 0, 0) != kNoDownloadTask &&
         PumpUntil(orva, [&] { return handler->is_running; });
}

class ContentHandler final : public IOrvaEvent {
 public:
  explicit ContentHandler(const OrvaLibrary& orva) : orva_(orva) {
    for (const std::uint32_t event_id : kEvents) orva_.RegisterEvent(event_id, this);
  }
  ~ContentHandler() {
    for (const std::uint32_t event_id : kEvents) orva_.UnregisterEvent(event_id, this);
  }

  void OnOrvaEvent(std::uint32_t event_id, EventBase* event) override {
    if (event_id == kDlcInstallFinished) result_ = static_cast<DlcInstallFinished*>(event)->result;
    if (event_id == kDlcUninstallFinished) {
      result_ = static_cast<DlcUninstallFinished*>(event)->result;
    }
    last_event_ = event_id;
  }

  bool Succeeds(std::uint32_t event_id) {
    return PumpUntil(orva_, [&] { return last_event_ == event_id; }) && result_ == kSuccess;
  }

 private:
  static constexpr std::uint32_t kEvents[] = {kDlcInstallFinished, kDlcUninstallFinished,
                                              kCheckAllDlcsStateReadyResult};
  const OrvaLibrary& orva_;
  std::uint32_t last_event_ = 0;
  OrvaResult result_ = kSuccess;
};

/// Installs and removes a map that the platform sells.
void TryAdditionalContent(const OrvaLibrary& orva) {
  constexpr OrvaDlcID kCastle = 1001;
  ContentHandler handler(orva);
  auto* content = orva.Component<OrvaDlcHelper>();
  OrvaDlcInitInfo init;
  init.game_id = kGame;
  content->Initialize(&init);
  content->AsyncCheckAllDlcsStateReady("");
  ASSERT_TRUE(handler.Succeeds(kCheckAllDlcsStateReadyResult));
  EXPECT_EQ(content->GetDlcCount(), 2u);

  OrvaBaseString path;
  ASSERT_TRUE(content->AsyncInstallDlc(kCastle, ""));
  ASSERT_TRUE(handler.Succeeds(kDlcInstallFinished));
  EXPECT_TRUE(content->IsDlcInstalled(kCastle, &path));
  const std::filesystem::path map = std::string(path.text()) + "/map";
  EXPECT_TRUE(std::filesystem::exists(map));

  ASSERT_TRUE(content->AsyncRemoveDlc(kCastle, ""));
  ASSERT_TRUE(handler.Succeeds(kDlcUninstallFinished));
  EXPECT_FALSE(content->IsDlcInstalled(kCastle, nullptr));
  EXPECT_FALSE(std::filesystem::exists(map));
}

std::string Pixel(const OrvaGetImageDataResult& picture, int x, int y) {
  const unsigned char* pixel = picture.pixels.data() + y * picture.row_bytes + x * 4;
  return {pixel, pixel + 4};
}

std::string ReadAll(FILE* file) {
  std::string text;
  for (int next; (next = std::fgetc(file)) != EOF;) text += static_cast<char>(next);
  return text;
}

/// The latest log file, as text.
std::string ReadLog() {
  std::string path;
  for (const auto& entry :
       std::filesystem::directory_iterator(library_path.parent_path() / "log")) {
    if (entry.is_regular_file()) path = std::max(path, entry.path().string());  // they hold times
  }
  if (plain_log) {
    FILE* file = std::fopen(path.c_str(), "rb");
    const std::string bytes = ReadAll(file);
    std::fclose(file);
    return bytes;
  }
  FILE* reader =
      popen(("exec /usr/bin/python3 " + platform::Quoted(log_reader) + " " + platform::Quoted(path))
                .c_str(),
            "r");
  const std::string text = ReadAll(reader);
  EXPECT_EQ(pclose(reader), 0);
  return text;
}

/// Puts "log.info" with the enciphered text "is_crypt=0" beside the library.
void AskForPlainLog() {
  constexpr unsigned char kSwitch[] = {0xc6, 0x9d, 0xa3, 0xea, 0x14, 0xcd, 0x59, 0x29,
                                       0x4d, 0x77, 0x04, 0xb4, 0x10, 0x6f, 0xd9, 0x35,
                                       0x4f, 0xb1, 0x80, 0xc0, 0x09, 0xe4, 0x57, 0xa2};
  std::ofstream(library_path.parent_path() / "log.info", std::ios::binary)
      .write(reinterpret_cast<const char*>(kSwitch), sizeof kSwitch);
}

/// Whether a copy of the process that `fork` made can stop the library and exit. The copy has none
/// of the library's threads.
bool EndsInAForkedCopy(const OrvaLibrary& orva) {
  const pid_t copy = fork();
  if (copy == 0) {
    alarm(5);
    orva.FireEvents();
    orva.Finalize();
    _exit(0);
  }
  int status = 1;
  return waitpid(copy, &status, 0) == copy && status == 0;
}

TEST(Game, LivesWithThePlatformFromLoadingTheLibraryToItsLastLogLine) {
  const std::filesystem::path logs = library_path.parent_path() / "log";
  const std::filesystem::path old_log = logs / "orva.game.20200608-140327-123456.log";
  std::filesystem::create_directory(logs);
  std::ofstream(old_log) << "old";
  std::filesystem::last_write_time(
      old_log, std::filesystem::file_time_type::clock::now() - std::chrono::hours(24 * 30));

  if (plain_log) AskForPlainLog();

  const OrvaLibrary orva(library_path.c_str());
  ASSERT_TRUE(orva) << dlerror();
  OrvaBaseString version;
  OrvaBaseString description("something");
  orva.GetSdkVersion(&version, &description);
  unsigned part = 0;
  EXPECT_EQ(std::sscanf(version.text(), "%u.%u.%u.%u", &part, &part, &part, &part), 4);
  EXPECT_TRUE(description.empty());
  IOrvaPlatformFactory* factory = orva.PlatformFactory();
  IOrvaLoginHelper* login = factory->LoginHelper();
  ASSERT_NE(login, nullptr);
  EXPECT_EQ(orva.PlatformFactory()->LoginHelper(), login);

  PictureHandler handler;
  orva.RegisterEvent(kOrvaGetImageDataResult, &handler);
  OrvaArray<OrvaBaseString> arguments;
  arguments.PushBack("--orva_dev_mode");
  ASSERT_TRUE(orva.Initialize(kGame, arguments));
  EXPECT_FALSE(std::filesystem::exists(old_log));
  EXPECT_EQ(std::filesystem::exists(logs / "mlane.log"), plain_log) << "as the setting says";

  OrvaLoggedUserInfo player;
  EXPECT_TRUE(PumpUntil(orva, [&] { return login->GetLoggedUserInfo(&player) == kSuccess; }));
  EXPECT_STREQ(player.nickname.text(), "Ada");

  EXPECT_NE(orva.Component<FriendPushMsg>(), nullptr);
  EXPECT_NE(orva.Component<OrvaLoginAccountMgr>(), nullptr);

  PaymentHandler payment;
  uint32_t tag = orva.Component<QueryProtocolMgr>()->PayProductRequest(
      R"({"game_id":2000123,"product_id":1001,"product_num":1,"refer_price":5})");
  orva.Component<CallbackMgr>()->AddCallResult(kOrvaPayProductResult, &payment, tag);
  EXPECT_TRUE(PumpUntil(orva, [&] { return !payment.answer.empty(); }));
  EXPECT_NE(payment.answer.find("token_id="), std::string::npos) << payment.answer;
  payment.answer.clear();
  tag = orva.Component<OrvaPayment>()->BuyShoppingCart(
      R"({"product_info_list":[{"game_id":2000123,"product_id":1002,"product_num":2}]})");
  orva.Component<CallbackMgr>()->AddCallResult(kBuyShoppingCartResponseInfo, &payment, tag);
  EXPECT_TRUE(PumpUntil(orva, [&] { return !payment.answer.empty(); }));
  EXPECT_NE(payment.answer.find("goods=1002x2"), std::string::npos) << payment.answer;

  TryAdditionalContent(orva);

  auto* utils = orva.Component<OrvaUtils>();
  EXPECT_EQ(utils->AsyncGetImageData(web + "/pictures/title.png", 0, 0, "title"), kSuccess);
  ASSERT_TRUE(PumpUntil(orva, [&] { return handler.count == 1; }));
  const OrvaGetImageDataResult& picture = handler.picture;
  EXPECT_EQ(handler.thread, std::this_thread::get_id());
  EXPECT_EQ(picture.result, kSuccess);
  EXPECT_STREQ(picture.user_data.text(), "title");
  EXPECT_EQ(picture.game, kGame);
  EXPECT_EQ(picture.player, player.orva_id);
  ASSERT_EQ(picture.pixels.count(), 320u * 240 * 4);
  EXPECT_EQ(Pixel(picture, 70, 9), "\x46\x09\x80\xFF");

  utils->AsyncGetImageData(web + "/status/404", 0, 0, "missing");
  ASSERT_TRUE(PumpUntil(orva, [&] { return handler.count == 2; }));
  EXPECT_NE(picture.result, kSuccess);
  EXPECT_STREQ(picture.user_data.text(), "missing");

  const auto download = std::make_shared<DownloadHandler>();
  ASSERT_TRUE(BeginDownload(orva, "/files/5000/map", "map", download));
  EXPECT_TRUE(PumpUntil(orva, [&] { return download->has_ended; }));
  EXPECT_EQ(download->result, 0u);
  EXPECT_EQ(std::filesystem::file_size(library_path.parent_path() / "map"), 5000u);

  const auto endless = std::make_shared<DownloadHandler>();
  EXPECT_TRUE(BeginDownload(orva, "/hang", "endless", endless));
  utils->AsyncGetImageData(web + "/hang", 0, 0, "");
  std::this_thread::sleep_for(std::chrono::milliseconds(200));
  EXPECT_TRUE(EndsInAForkedCopy(orva));
  const auto before = Clock::now();
  orva.Finalize();
  EXPECT_LT(Clock::now() - before, seconds(2));
  orva.FireEvents();
  orva.Finalize();
  EXPECT_EQ(orva.PlatformFactory(), factory);
  EXPECT_EQ(factory->LoginHelper(), nullptr);
  EXPECT_EQ(login->GetLoggedUserID(&player.orva_id), kFailure) << "nobody plays any more";
  EXPECT_EQ(utils->AsyncGetImageData(web + "/pictures/title.png", 0, 0, ""), kFailure);
  EXPECT_FALSE(orva.Initialize(kGame, arguments));

  const std::string log = ReadLog();
  const size_t start = log.find("[OrvaPlatformAPIImpl]OrvaInitialize, game_id = 2000123");
  const size_t request = log.find("/pictures/title.png");
  const size_t end = log.find("log shutdown at: ");
  EXPECT_LT(start, request);
  EXPECT_LT(request, end);
  EXPECT_NE(end, std::string::npos);
}

// The games below run this program again, since a process can start the library only once.

class Stopper final : public IOrvaEvent {
 public:
  explicit Stopper(const OrvaLibrary& orva) : orva_(orva) {}
  void OnOrvaEvent(std::uint32_t, EventBase*) override {
    ++count;
    orva_.Finalize();
  }
  int count = 0;

 private:
  const OrvaLibrary& orva_;
};

int StopInAHandler() {
  const OrvaLibrary orva(library_path.c_str());
  Stopper stoppers[] = {Stopper(orva), Stopper(orva)};
  for (Stopper& stopper : stoppers) orva.RegisterEvent(kOrvaGameLaunchNotice, &stopper);
  if (!orva.Initialize(kGame, {})) return 1;
  auto* events = orva.Component<CallbackMgr>();
  for (int i = 0; i < 2; ++i) events->FireEvent(std::make_unique<OrvaGameLaunchNotice>());
  orva.FireEvents();
  orva.FireEvents();
  return stoppers[0].count + stoppers[1].count == 1 ? 0 : 2;
}

int ExitDuringATransfer() {
  const OrvaLibrary orva(library_path.c_str());
  if (!orva.Initialize(kGame, {})) return 1;
  if (!BeginDownload(orva, "/hang", "endless", std::make_shared<DownloadHandler>())) return 2;
  orva.Component<OrvaUtils>()->AsyncGetImageData(web + "/hang", 0, 0, "");
  std::this_thread::sleep_for(std::chrono::milliseconds(200));
  return 0;
}

int RunGame(const char* game) {
  return std::system(("ORVA_TEST_GAME=" + std::string(game) + " exec " + command_line).c_str());
}

TEST(CarelessGame, IsNotCalledAnyMoreWhenAHandlerHasStoppedTheLibrary) {
  EXPECT_EQ(RunGame("stops_in_a_handler"), 0);
}

TEST(CarelessGame, ExitsInTimeAndWithAWholeLogWithoutFinalize) {
  const auto before = Clock::now();
  EXPECT_EQ(RunGame("exits_during_a_transfer"), 0);
  EXPECT_LT(Clock::now() - before, seconds(5));
  EXPECT_NE(ReadLog().find("log shutdown at: "), std::string::npos);
}

}  // namespace
}  // namespace pelmo

int main(int argc, char** argv) {
  for (int i = 0; i < argc; ++i) pelmo::command_line += pelmo::platform::Quoted(argv[i]) + " ";
  testing::InitGoogleTest(&argc, argv);
  if (argc < 4) return 2;
  pelmo::library_path = argv[1];
  pelmo::web = argv[2];
  pelmo::log_reader = argv[3];
  pelmo::plain_log = argc == 5;

  const std::string game = std::getenv("ORVA_TEST_GAME") ? std::getenv("ORVA_TEST_GAME") : "";
  if (game == "stops_in_a_handler") return pelmo::StopInAHandler();
  if (game == "exits_during_a_transfer") return pelmo::ExitDuringATransfer();
  return RUN_ALL_TESTS();
}
