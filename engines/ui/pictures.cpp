/*
 * Passes pictures to the screen program by path. Local ones go at once; web pictures wait in a map
 * from download to control until the library reports the end.
 */
#include "pictures.h"

#include <json/value.h>

#include "codec/encoding.h"
#include "host.h"
#include "platform/file.h"
#include "screen.h"

namespace ui {
namespace {

/// Does nothing when the control was deleted meanwhile.
void Show(const std::string& path, uint32_t control) {
  Json::Value values;
  values["control"] = control;
  values["file"] = pelmo::platform::SystemPath(path);
  Screen::Instance().Send("picture", values);
}

}  // namespace

Pictures& Pictures::Instance() {
  static Pictures& pictures = *new Pictures;
  // The static variable makes the registration happen once. The comma expression supplies the
  // value, whatever AddDownloadObserver returns.
  [[maybe_unused]] static const bool observes =
      (Host() != nullptr && (Host()->QueryFileSys()->AddDownloadObserver(&pictures), true));
  return pictures;
}

bool Pictures::Load(const std::string& path, uint32_t control) {
  if (!path.starts_with("http://") && !path.starts_with("https://")) {
    Show(path, control);
    return true;
  }
  uint32_t download = 0, flag = 0;
  if (Host() == nullptr ||
      !Host()->QueryFileSys()->DownloadFile(pelmo::Utf8ToWide(path).c_str(), &download, &flag)) {
    return false;
  }
  waiting_[download] = control;
  return true;
}

void Pictures::OnDownloadFinished(const char16_t* cache_path, uint32_t download_id,
                                  uint32_t result) {
  // Takes the entry out even when the download failed, so none is left behind. An unknown number
  // gives an empty handle and is ignored.
  const auto waiting = waiting_.extract(download_id);
  if (waiting && result == 0) Show(pelmo::WideToUtf8(cache_path), waiting.mapped());
}

}  // namespace ui
