// The download library, which is found, loaded and started when it is first needed.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "download/download_engine.h"

namespace pelmo {

class Vandudl_module final : public IDownloadEngine {
 public:
  /// `handler` is called on the library's own threads.
  explicit Vandudl_module(std::shared_ptr<Vandu::IDownloadCallBack> handler)
      : handler_(std::move(handler)) {}
  ~Vandudl_module() { uninit(); }

  // These load the library if need be. While it can't be loaded, each call looks for it again.
  bool IsLoaded() override { return GetDownloader() != nullptr; }
  uint32_t CreateTask(const std::string& url, const std::string& local_path) override;
  bool StartTask(uint32_t task) override;
  bool StopTask(uint32_t task) override;
  bool DeleteTask(uint32_t task) override;
  bool SetPeerUpload(bool on);
  /// Limits all tasks together, in bytes a second. The limit stays when the library is started
  /// again.
  bool SetSpeedLimit(uint32_t limit);
  bool SetTaskSpeedLimit(uint32_t task, uint32_t limit);

  /// Stops the library and all its transfers. It is started again when it is next needed.
  void uninit();
  bool is_running() const { return downloader_ != nullptr; }

  // These count from the library's next start on.
  void SetInitValue(uint32_t value) { init_value_ = value; }
  void SetVanduDlPath(std::string_view path);

 private:
  struct Releaser {
    void operator()(Vandu::IDownloadObject* object) const { object->Release(); }
  };
  using Downloader = std::unique_ptr<Vandu::IDownloadObject, Releaser>;

  Vandu::IDownloadObject* GetDownloader();
  Downloader Start() const;
  std::string FirstPath() const;

  const std::shared_ptr<Vandu::IDownloadCallBack> handler_;
  Downloader downloader_;
  uint32_t init_value_ = 0;
  uint32_t speed_limit_ = 0;
  std::string explicit_path_;
};

}  // namespace pelmo
