/*
 * Manages the lifetime of a work and derives its local paths. `Make` lets the object own itself,
 * and `Release` ends the sync and gives up this ownership. Paths are computed anew on each call
 * from the guarded fields, so they follow a changed ID or preview.
 */
#include "works/space_work.h"

#include <utility>

#include "base/common.h"
#include "base/log.h"
#include "platform/clock.h"
#include "work_records/record_files.h"

namespace pelmo {
namespace {

std::string ProgramFolder() {
  std::string folder;
  Common::GetProcessDirectory(&folder);
  return folder;
}

}  // namespace

SpaceWork* SpaceWork::Make(const SpaceWorkInitParams& params) {
  auto work = std::make_shared<SpaceWork>(params);
  ORVA_LOG(kTrace, "[SpaceWork][SpaceWork]this = {}, id = {}", static_cast<const void*>(work.get()),
           params.space_work_id);
  // Without this reference the object would be deleted on return, and the caller would get a
  // dangling pointer.
  work->self_ = work;
  return work.get();
}

SpaceWork::SpaceWork(const SpaceWorkInitParams& params)
    : orva_id_(params.orva_id),
      game_id_(params.game_id),
      user_data_path_(params.user_data_path),
      preview_url_suffix_(params.preview_url_suffix),
      type_(params.type),
      last_progress_tick_(static_cast<uint32_t>(platform::TickCount())) {
  // 0 means that the work has no ID yet, so the field stays unset.
  if (params.space_work_id != 0) space_work_id_.Set(params.space_work_id);
}

void SpaceWork::Release() {
  ORVA_LOG(kTrace, "[Spacework][Release]this = {} id = {}", static_cast<const void*>(this),
           GetSpaceWorkID());
  EndSync();
  // `self_` is already empty when the old reference goes, so the destructor finds nothing left to
  // release. No member may be used after this.
  std::exchange(self_, nullptr);  // may delete the object at the end of this line
}

void SpaceWork::Close() { EndSync(); }

::orva::SpaceWorkItem SpaceWork::GetItem() const {
  return record_.With([](const SpaceWorkRecord& record) { return record.item; });
}

std::string SpaceWork::GetUserDataPath() const {
  // The path is kept once the platform has named it, since the next player has another one.
  const std::string user_data_path = user_data_path_.With([this](std::string& path) {
    // An empty answer isn't kept, so the next call asks again. The program's folder below is only
    // a substitute and isn't stored either.
    if (path.empty()) path = GetGameFolder(game_id_);
    return path;
  });
  return user_data_path.empty() ? ProgramFolder() : user_data_path;
}

WorkPaths SpaceWork::GetPaths() const {
  WorkPaths paths =
      GenerateLocalPath(GetUserDataPath(), space_work_id_.Get(), fixed_content_dir_.Get());
  GeneratePreviewLocalPath(GetItem().preview_url(), &paths);
  return paths;
}

void SpaceWork::NoteProgress() {
  last_progress_tick_ = static_cast<uint32_t>(platform::TickCount());
}

}  // namespace pelmo
