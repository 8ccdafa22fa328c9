// A game whose player has works on the platform.
//
//   works_test LIBRARY FOLDER_OF_THE_PLATFORM
#include <gtest/gtest.h>

#include <chrono>
#include <functional>
#include <string>
#include <thread>

#include "orva/load.h"
#include "orva/query_protocol_mgr.h"
#include "orva/space_work.h"

namespace pelmo {
namespace {

constexpr OrvaGameID kGame = 2000123;

std::string library_path, platform_folder;

// Protocol buffers, as far as it takes to ask for a new work.

std::string Varint(std::uint64_t value) {
  std::string bytes;
  for (; value >= 0x80; value >>= 7) bytes += static_cast<char>(value | 0x80);
  return bytes + static_cast<char>(value);
}
std::string Field(unsigned number, std::uint64_t value) {
  return Varint(number << 3) + Varint(value);
}
std::string Field(unsigned number, const std::string& bytes) {
  return Varint(number << 3 | 2) + Varint(bytes.size()) + bytes;
}

class WorksTest : public testing::Test, public IOrvaEvent, public IOrvaCallResult {
 protected:
  bool PumpUntil(const std::function<bool()>& done) {
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(60);
    while (!done()) {
      if (std::chrono::steady_clock::now() > end) return false;
      orva_.FireEvents();
      std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    return true;
  }

  void OnOrvaEvent(std::uint32_t, EventBase* event) override {
    list_ = static_cast<AsyncQuerySpaceWorksResult&>(*event);
    ++events_;
  }
  void OnOrvaCallResult(std::uint32_t, void* result, std::uint32_t) override {
    EXPECT_EQ(static_cast<OrvaQueryUniversalProtoResult*>(result)->result, 0);
    ++events_;
  }

  void MakeWork(OrvaID player, const std::string& name) {
    const std::string credential = Field(1, player) + Field(2, 2) + Field(3, kGame);
    const std::string stamp = Field(1, credential) + Field(2, Field(1, "GUID of " + name));
    const std::string item = Field(1, 0) + Field(2, kOrvaSpaceWorkTypeScreenShot) + Field(3, name) +
                             Field(4, player) + Field(5, kGame);
    const std::string request = Field(1, stamp) + Field(2, item);
    const std::uint32_t tag = orva_.Component<QueryProtocolMgr>()->QueryUniversal(
        "UserSpaceServer.CreateSpaceWork", request.data(),
        static_cast<std::uint32_t>(request.size()), 0);
    orva_.Component<CallbackMgr>()->AddCallResult(kOrvaQueryUniversalProtoResult, this, tag);
    ASSERT_TRUE(PumpUntil([this, before = events_] { return events_ > before; }));
  }

  const OrvaLibrary orva_{library_path.c_str()};
  int events_ = 0;
  AsyncQuerySpaceWorksResult list_;
};

TEST_F(WorksTest, AGameListsThePlayersWorks) {
  ASSERT_TRUE(orva_) << dlerror();
  orva_.RegisterEvent(kAsyncQuerySpaceWorksResult, this);
  OrvaArray<OrvaBaseString> arguments;
  arguments.PushBack("--orva_dev_mode");  // until the program is signed
  ASSERT_TRUE(orva_.Initialize(kGame, arguments));
  OrvaLoggedUserInfo player;
  ASSERT_TRUE(PumpUntil([&] {
    return orva_.PlatformFactory()->LoginHelper()->GetLoggedUserInfo(&player) == kSuccess;
  }));
  MakeWork(player.orva_id, "At the lake");

  auto* service = orva_.Component<UserSpaceBaseHelper>();
  ASSERT_NE(service, nullptr);
  UserSpaceRequiredDatas who;
  who.orva_id = player.orva_id;
  who.game_id = kGame;
  OrvaSpaceWorkFilter filter;
  filter.creator_ids.PushBack(player.orva_id);
  OrvaQueryWorkFileOptions options;
  options.with_url = true;
  ASSERT_EQ(service->AsyncQuerySpaceWorks(who, filter, 0, 10, kOrvaSpaceWorkOrderByCreateTime,
                                          options, "mine"),
            kSuccess);
  ASSERT_TRUE(PumpUntil([this, before = events_] { return events_ > before; }));
  EXPECT_EQ(list_.result, kSuccess);
  EXPECT_EQ(list_.user_data, "mine");
  ASSERT_EQ(list_.descriptors.count(), 1u);
  const OrvaSpaceWorkDescriptor& lake = list_.descriptors[0];
  EXPECT_EQ(lake.name, "At the lake");
  EXPECT_EQ(lake.url, "https://works.test/2000123/" + std::to_string(lake.id));

  // The client has said where the player's things are.
  const std::string folder = platform_folder + "/user/" + std::to_string(player.orva_id) + "/" +
                             std::to_string(kGame) + "/user_space/" + std::to_string(lake.id) +
                             "/formal/content/";
  EXPECT_TRUE(PumpUntil([&] {
    IOrvaSpaceWork* work = service->OpenSpaceWork(who, lake.id);
    OrvaBaseString own_folder;
    work->GetWorkLocalFolder(&own_folder);
    work->Release();
    return own_folder == folder;
  }));
  orva_.Finalize();
}

}  // namespace
}  // namespace pelmo

int main(int argc, char** argv) {
  testing::InitGoogleTest(&argc, argv);
  if (argc != 3) return 2;
  pelmo::library_path = argv[1];
  pelmo::platform_folder = argv[2];
  return RUN_ALL_TESTS();
}
