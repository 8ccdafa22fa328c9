// The download library, which is found, loaded and started when it is first needed.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "download/event_handler.h"
#include "http/transfer_settings.h"
#include "platform/module.h"

namespace pelmo {

class Vandudl_module final : public IDownloadEngine {
 public:
  /// `handler` is called on the library's own threads.
  explicit Vandudl_module(std::shared_ptr<Download_event_handler> handler)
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
  /// Tells a running library which proxy to use, if that has changed. Must be called regularly.
  void UpdateProxy();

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
  Downloader Start();
  platform::Module Load() const;
  std::string NamedPath() const;

  const std::shared_ptr<Download_event_handler> handler_;
  Downloader downloader_;
  Vandu::SetDownloadProxyFunction* set_proxy_ = nullptr;  // null where the library has none
  std::optional<ProxyInfo> proxy_;                        // as the library knows it
  uint32_t init_value_ = 0;
  uint32_t speed_limit_ = 0;
  std::string explicit_path_;
};

}  // namespace pelmo
