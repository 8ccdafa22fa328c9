// Brings what the engines report on their threads to the host's thread.
#pragma once

#include <cstdint>
#include <map>
#include <memory>

#include "base/guarded.h"
#include "download/download_engine.h"

namespace pelmo {

struct EngineProgress {
  uint64_t downloaded = 0;
  uint64_t total = 0;
  uint32_t speed = 0;
};

/// Called on the host's thread, in the order in which things happened.
class IEngineReports {
 public:
  virtual void OnEngineProgress(EngineTask task, const EngineProgress& progress) = 0;
  virtual void OnEngineResult(EngineTask task, uint32_t result, uint64_t total) = 0;

 protected:
  ~IEngineReports() = default;
};

/// Brings the engines' reports to the host's thread, with at most one report of progress for each
/// task in a frame.
class Download_event_handler final : public Vandu::IDownloadCallBack,
                                     public IDLEvent,
                                     public std::enable_shared_from_this<Download_event_handler> {
 public:
  /// `reports` must outlive this object.
  explicit Download_event_handler(IEngineReports& reports) : reports_(reports) {}

  /// Tells this object with which engine it works. `get_sizes` is null where the engine has no such
  /// function. Must be called before the engine starts.
  void SetEngine(Vandu::IDownloadObject* engine, Vandu::GetReportedSizesFunction* get_sizes) {
    engine_ = engine;
    get_sizes_ = get_sizes;
  }

  void OnDownloadTaskProgress(uint32_t task, uint32_t status,
                              const Vandu::DownloadProgress* progress) override;
  void OnDownloadFail(uint32_t task, uint32_t error) override;
  void OnDownloadSwitch(uint32_t value) override;

  void OnProgress(uint32_t task, uint64_t downloaded, uint64_t total, uint32_t speed) override;
  void OnResult(uint32_t task, int32_t result, uint64_t bytes) override;

 private:
  void PostProgress(EngineTask task, const EngineProgress& progress);
  void PostResult(EngineTask task, uint32_t result, uint64_t total);

  IEngineReports& reports_;
  Vandu::IDownloadObject* engine_ = nullptr;
  Vandu::GetReportedSizesFunction* get_sizes_ = nullptr;
  Guarded<std::map<EngineTask, EngineProgress>> unhandled_;  // each task's latest progress
};

}  // namespace pelmo
