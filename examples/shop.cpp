// The player buys goods that the platform sells for the game, and installs additional content. Then
// the game downloads a file.
//
//   shop LIBRARY MUSIC_ADDRESS
#include <memory>
#include <string>

#include "game.h"
#include "orva/dlc.h"
#include "orva/download.h"
#include "orva/payment.h"

namespace {

/// Places an order and waits for its answer, which comes to the handler of the request's tag.
class Order final : public pelmo::IOrvaCallResult {
 public:
  /// Answers the parameters of the page where the goods are paid; empty when the order fails.
  std::string Place(const pelmo::OrvaLibrary& orva, std::uint32_t goods, std::int32_t count) {
    pelmo::OrvaPayProductRequest request;
    request.game_id = kGameId;
    request.goods_id = goods;
    request.goods_num = count;
    const std::uint32_t tag = orva.Component<pelmo::OrvaPayment>()->SendPayGoodsRequest(request);
    if (tag == 0) return "";
    orva.Component<pelmo::CallbackMgr>()->AddCallResult(pelmo::kOrvaPayProductResponse, this, tag);
    PlayUntil(orva, [this] { return has_come_; });
    return response_.result == 0 ? response_.url_params.text() : "";
  }

 private:
  void OnOrvaCallResult(std::uint32_t, void* response, std::uint32_t) override {
    response_ = *static_cast<pelmo::OrvaPayProductResponse*>(response);
    has_come_ = true;
  }

  pelmo::OrvaPayProductResponse response_;
  bool has_come_ = false;
};

/// Installs the first map that the platform sells, and answers its folder; empty when that fails.
std::string InstallMap(const pelmo::OrvaLibrary& orva) {
  auto* content = orva.Component<pelmo::OrvaDlcHelper>();
  pelmo::OrvaDlcInitInfo init;
  init.game_id = kGameId;
  content->Initialize(&init);
  Answer<pelmo::CheckAllDlcsStateReadyResult> list(orva);
  pelmo::OrvaDlcInfo map;
  if (list.To(content->AsyncCheckAllDlcsStateReady("")) == nullptr ||
      !content->GetDlcInfo(0, &map)) {
    return "";
  }
  Answer<pelmo::DlcInstallFinished> installation(orva);
  const bool asked = content->AsyncInstallDlc(map.dlc_id, "");
  pelmo::OrvaBaseString folder;
  if (installation.To(asked ? pelmo::kSuccess : pelmo::kFailure) == nullptr ||
      !content->IsDlcInstalled(map.dlc_id, &folder)) {
    return "";
  }
  Say("Installed the map \"%s\"", map.name.text());
  return folder.text();
}

class Download final : public pelmo::IDownload_mgr_event {
 public:
  static bool Fetch(const pelmo::OrvaLibrary& orva, const char* address, const std::string& file) {
    const auto download = std::make_shared<Download>();  // the library holds it only weakly
    auto* downloads = orva.Component<pelmo::Download_mgr>();
    downloads->RegisterEventHandler(download);
    download->task_ = downloads->download(address, file.c_str(), kGameId, 0, 0);
    if (download->task_ == pelmo::kNoDownloadTask) return false;
    PlayUntil(orva, [&] { return download->has_ended_; });
    return download->is_here_;
  }

 private:
  void OnDownloadResult(std::uint32_t task, pelmo::OrvaGameID, const pelmo::OrvaBaseString&,
                        const pelmo::OrvaBaseString&, std::uint32_t result, bool, std::uint64_t,
                        std::uint64_t total_bytes) override {
    if (task != task_) return;
    has_ended_ = true;
    is_here_ = result == 0;
    if (is_here_) Say("Downloaded its music, %.0f MB", static_cast<double>(total_bytes) / 1e6);
  }

  std::uint32_t task_ = pelmo::kNoDownloadTask;
  bool has_ended_ = false, is_here_ = false;
};

}  // namespace

int main(int argc, char** argv) {
  if (argc != 3) return Fail("usage: shop LIBRARY MUSIC_ADDRESS");
  pelmo::OrvaLibrary orva(argv[1]);
  if (!Start(orva)) return Fail("the library does not start");
  if (AwaitPlayer(orva) == 0) return Fail("nobody plays");

  const std::string payment = Order().Place(orva, 1002, 2);
  if (payment.empty()) return Fail("nobody sells lanterns");
  Say("Ordered two lanterns, to be paid with %s", payment.c_str());
  const std::string map_folder = InstallMap(orva);
  if (map_folder.empty()) return Fail("no map can be installed");
  if (!Download::Fetch(orva, argv[2], map_folder + "/music")) return Fail("no music came");
  orva.Finalize();
}
