#include "download/vandudl_module.h"

#include "base/log.h"
#include "base/path.h"
#include "core/common_info.h"
#include "platform/ownership.h"

namespace pelmo {
namespace {

constexpr uint32_t kMostTasks = 10;
constexpr std::string_view kBesideProgram = "/VanduDL/VanduDL.dll";
constexpr std::string_view kInPlatform = "/gosk/Vandu/VanduDL/VanduDL.dll";

std::string In(int folder, std::string_view path) { return GetModulePathPart(folder).append(path); }

auto* FindCreate(const platform::Module& module) {
  return module.Find<Vandu::CreateDownloadObjectFunction>(Vandu::kCreateDownloadObject);
}

/// Answers none also for a file that is no download library.
platform::Module LoadEngine(const std::string& path) {
  const platform::Module module = platform::Module::Load(path);
  return FindCreate(module) != nullptr ? module : platform::Module();
}

}  // namespace

/// The path that the game has named, or the platform's client with its folder. Empty when neither
/// has.
std::string Vandudl_module::NamedPath() const {
  if (!explicit_path_.empty()) return explicit_path_;
  const std::string platform = CommonInfo::Instance().GetWStringValue(FolderKey::kPlatformFolder);
  return platform.empty() ? platform : platform + std::string(kInPlatform);
}

/// Loads the download library: the one that was named, else that of a platform around the game,
/// else the one that most games have beside themselves or beside this library.
platform::Module Vandudl_module::Load() const {
  const std::string named = NamedPath();
  const std::string path = named.empty() ? In(kProcessFolder, "/../..").append(kInPlatform) : named;
  ORVA_LOG(kError, "[Vandudl_module::init] vandudl path: {}", path);
  platform::Module module;
  if (!named.empty()) {
    module = platform::Module::Load(path);
  } else if (platform::IsSafeFromOthers(path)) {  // a game may lie below a folder of many users
    module = LoadEngine(path);
  }
  if (module) return module;

  ORVA_LOG(kError, "cannot load vandudl.dll! Try current path");
  for (int folder : {kProcessFolder, kLibraryFolder}) {
    const std::string other_path = In(folder, kBesideProgram);
    ORVA_LOG(kTrace, "[Vandudl_module::init] vandudl path: {}", other_path);
    module = LoadEngine(other_path);
    if (module) return module;
  }
  return ORVA_FAIL(module, "[Vandudl_module::init] cannot load vandudl.dll!!!!");
}

Vandu::IDownloadObject* Vandudl_module::GetDownloader() {
  if (!downloader_) {
    downloader_ = Start();
    proxy_.reset();
    UpdateProxy();
  }
  return downloader_.get();
}

Vandudl_module::Downloader Vandudl_module::Start() {
  const platform::Module module = Load();
  if (!module) return nullptr;

  const auto create = FindCreate(module);
  Downloader downloader(create != nullptr ? create() : nullptr);
  if (!downloader) {
    return ORVA_FAIL(nullptr, "[Vandudl_module::init] cannot create download object");
  }
  set_proxy_ = module.Find<Vandu::SetDownloadProxyFunction>(Vandu::kSetDownloadProxy);
  handler_->SetEngine(downloader.get(),
                      module.Find<Vandu::GetReportedSizesFunction>(Vandu::kGetReportedSizes));
  downloader->SetCallBack(handler_.get());
  const Vandu::VanduDlInitBlock block{.init_value = init_value_};
  if (downloader->Init(&block) == 0) return ORVA_FAIL(nullptr, "cannot init vandudl");
  if (downloader->SetConcurrency(kMostTasks) == 0) {
    downloader->Uninit();
    return ORVA_FAIL(nullptr, "[Vandudl_module::init] cannot set concurrent of vandudl.");
  }
  downloader->Setting7(2);
  downloader->Setting15(1);
  downloader->SetOption(Vandu::kPeerUpload, 0);
  if (speed_limit_ != 0) downloader->SetOption(Vandu::kTotalSpeedLimit, speed_limit_);
  ORVA_LOG(kError, "[Vandudl_module::init] vandudl init success");
  return downloader;
}

void Vandudl_module::uninit() {
  if (!downloader_) return;
  ORVA_LOG(kTrace, "[Vandudl_module::uninit]");
  downloader_->Uninit();
  downloader_.reset();
}

void Vandudl_module::SetVanduDlPath(std::string_view path) {
  ORVA_LOG(kError, "[Vandudl_module::SetVanduDlPath] vandudl path: {}", path);
  explicit_path_ = path;
}

uint32_t Vandudl_module::CreateTask(const std::string& url, const std::string& local_path) {
  return IsLoaded() ? downloader_->CreateTask(url.c_str(), local_path.c_str()) : kNoDownload;
}

bool Vandudl_module::StartTask(uint32_t task) {
  return IsLoaded() && downloader_->StartTask(task) != 0;
}

bool Vandudl_module::StopTask(uint32_t task) {
  return IsLoaded() && downloader_->StopTask(task) != 0;
}

bool Vandudl_module::DeleteTask(uint32_t task) {
  return IsLoaded() && downloader_->DeleteTask(task) != 0;
}

bool Vandudl_module::SetPeerUpload(bool on) {
  return IsLoaded() && downloader_->SetOption(Vandu::kPeerUpload, on ? 1 : 0) == 1;
}

bool Vandudl_module::SetSpeedLimit(uint32_t limit) {
  if (!IsLoaded() || downloader_->SetOption(Vandu::kTotalSpeedLimit, limit) != 1) return false;
  speed_limit_ = limit;
  return true;
}

bool Vandudl_module::SetTaskSpeedLimit(uint32_t task, uint32_t limit) {
  return IsLoaded() && downloader_->SetTaskSpeedLimit(task, limit) == 1;
}

void Vandudl_module::UpdateProxy() {
  const std::optional<ProxyInfo> info = GetProxyInfo();
  if (!downloader_ || set_proxy_ == nullptr || info == proxy_) return;
  proxy_ = info;
  const ProxyInfo proxy = info.value_or(ProxyInfo());
  set_proxy_(downloader_.get(), proxy.Address().c_str(), proxy.user_name.c_str(),
             proxy.password.c_str());
}

}  // namespace pelmo
