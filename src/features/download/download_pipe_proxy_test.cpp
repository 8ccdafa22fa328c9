#include "download/download_pipe_proxy.h"

#include "download/download_testing.h"
#include "orva/result.h"
#include "sdk/modules/orva_protocol/orva_game_message.pb.h"

namespace pelmo {
namespace {

using namespace ::orva::orva_game_protocol;

struct Asker final : INamedPipeListener {
  void OnReceivePlatformPackage(uint32_t pipe_id, const GameMessage& package) override {
    EXPECT_NE(pipe_id, 0u);
    packages.push_back(package);
  }
  std::vector<GameMessage> packages;
};

class DownloadPipeProxyTest : public DownloadTest {
 protected:
  GameMessage Start(const std::string& url) const {
    GameMessage package;
    package.set_cmd(ORVA_GT_DOWNLOAD_START_REQUEST);
    OrvaDownloadStartRequest& request = *package.mutable_download_start_request();
    request.set_game_id(7);
    request.set_uuid("one");
    request.set_remote_url(url);
    request.set_local_path(folder_ + "/file");
    return package;
  }
  bool WaitForPackages(size_t count) {
    return PumpUntil([&] { return asker_->packages.size() >= count; });
  }

  DownloadPipeProxy& proxy_ = DownloadPipeProxy::Instance();
  const std::shared_ptr<Asker> asker_ = std::make_shared<Asker>();
};

TEST_F(DownloadPipeProxyTest, ServesPartsOfThisLibraryWithoutAPipe) {
  EXPECT_TRUE(proxy_.OnReceiveGamePackage(Start(""), asker_));
  ASSERT_EQ(asker_->packages.size(), 1u) << "answered at once";
  const OrvaDownloadStartResponse& refused = asker_->packages[0].download_start_response();
  EXPECT_EQ(refused.result(), uint32_t{kFailure});
  EXPECT_EQ(refused.uuid(), "one");
  EXPECT_FALSE(refused.has_task_id());

  EXPECT_TRUE(proxy_.OnReceiveGamePackage(Start("http://h/1"), asker_));
  const uint32_t task = asker_->packages.at(1).download_start_response().task_id();
  ASSERT_TRUE(WaitForCall("start 1"));
  const Vandu::DownloadProgress progress{3, 5, 1};
  engine_.call_back->OnDownloadTaskProgress(1, Vandu::kDownloadRunning, &progress);
  Finish(1, 5);
  ASSERT_TRUE(WaitForPackages(4));
  EXPECT_EQ(asker_->packages[2].download_progress().downloaded_bytes(), 3u);
  const OrvaDownloadResult& result = asker_->packages[3].download_result();
  EXPECT_EQ(result.task_id(), task);
  EXPECT_EQ(result.result(), 0u);
  EXPECT_EQ(result.total_bytes(), 5u);
  EXPECT_EQ(result.game_id(), 0u) << "it is for nobody's pipe";

  GameMessage other;
  other.set_cmd(ORVA_GT_UNINSTALL_DLC);
  EXPECT_FALSE(proxy_.OnReceiveGamePackage(other, asker_));
}

TEST_F(DownloadPipeProxyTest, CancelsForAPipeOnlyWhatTheSamePipeHasBegun) {
  EXPECT_TRUE(proxy_.OnReceiveGamePackage(Start("http://h/1"), asker_));  // task 0
  proxy_.OnReceiveGamePackage(8, Start("http://h/2"));                    // task 1
  ASSERT_TRUE(WaitForCall("start 2"));

  GameMessage cancel;
  cancel.set_cmd(ORVA_GT_DOWNLOAD_CANCEL_REQUEST);
  for (const auto& [pipe, task] : {std::pair{8u, 0u}, {9u, 1u}}) {
    cancel.mutable_download_cancel_request()->set_task_id(task);
    proxy_.OnReceiveGamePackage(pipe, cancel);
  }
  EXPECT_EQ(engine_.Count("stop"), 0);
  proxy_.OnReceiveGamePackage(8, cancel);
  EXPECT_TRUE(engine_.Was("stop 2"));

  proxy_.OnReceiveGamePackage(8, Start("http://h/3"));
  ASSERT_TRUE(WaitForCall("start 3"));
  proxy_.OnPipeEnded(8);
  EXPECT_TRUE(engine_.Was("stop 3") && engine_.Was("delete 3")) << "nobody waits for it any more";
  EXPECT_FALSE(engine_.Was("stop 1"));
}

}  // namespace
}  // namespace pelmo
