// Loads pictures for controls. The library downloads those from the web.
#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "contract/vandu.h"

namespace ui {

class Pictures final : public Vandu::IDownloadObserver {
 public:
  static Pictures& Instance();

  /// Shows a picture in a control, now or after its download. False when there will be none.
  bool Load(const std::string& path, uint32_t control);

  void OnDownloadFinished(const char16_t* cache_path, uint32_t download_id,
                          uint32_t result) override;
  void OnFileFound(const char16_t*, const pelmo::vfs::VFSFileInfo*, uint32_t) override {}

 private:
  std::map<uint32_t, uint32_t> waiting_;  // controls by download
};

}  // namespace ui
