// The player uploads a picture. Then the game fetches it, as it would on another machine, and
// shares it with the other players.
//
// Levels and other additions to a game are mods (`kOrvaSpaceWorkTypeMod`). They are uploaded and
// shared like the picture, but then the platform's client asks the player to confirm that the mod
// is to be public. The client also fetches mods: `StartSync` brings no event then, and
// `GetSpaceWorkState` shows when the mod is there.
//
//   works LIBRARY
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <string>

#include "game.h"
#include "orva/space_work.h"

namespace {

/// Uploads the changes of a work, or fetches it when there are none, and shows the progress.
bool Sync(const pelmo::OrvaLibrary& orva, pelmo::IOrvaSpaceWork& work, const char* what) {
  int told = 0;
  const auto say_progress = [&] {
    pelmo::OrvaSpaceWorkSyncProgress now;
    work.GetSyncProgress(&now);
    const int percent = static_cast<int>(now.progress * 100);
    if (now.state == pelmo::kOrvaSpaceWorkSyncStateIdle || percent < told + 25) return;
    told = percent;
    Say("%s, %d %%", what, percent);
  };
  Answer<pelmo::SyncSpaceWorkResult> end(orva);
  return end.To(work.StartSync(""), say_progress) != nullptr;
}

/// The night sky, as large as a screenshot.
void DrawPicture(const std::filesystem::path& file) {
  constexpr int kWidth = 2000, kHeight = 1500;
  std::string pixels;
  for (int i = 0; i < kWidth * kHeight; ++i) {
    const int height = i / kWidth * 255 / kHeight;
    for (const int color : {height / 2, height / 3, 60 + height / 3}) {
      pixels += static_cast<char>(color);
    }
  }
  std::ofstream(file) << "P6 " << kWidth << ' ' << kHeight << " 255\n" << pixels;
}

bool Upload(const pelmo::OrvaLibrary& orva, const pelmo::UserSpaceRequiredDatas& who) {
  const auto folder =
      std::filesystem::temp_directory_path() / ("orva-works-" + std::to_string(getpid()));
  std::filesystem::create_directory(folder);
  DrawPicture(folder / "night.ppm");

  auto* works = orva.Component<pelmo::UserSpaceBaseHelper>();
  pelmo::IOrvaSpaceWork* work = works->CreateSpaceWork(who, pelmo::kOrvaSpaceWorkTypeScreenShot);
  work->SetName("Night on the lake");
  work->SetVersion("1.0");
  work->SetContentFromFolder(folder.c_str());
  const bool is_stored = Sync(orva, *work, "Uploading a picture");
  work->Release();
  std::filesystem::remove_all(folder);
  return is_stored;
}

/// The newest of the player's pictures; 0 when there is none.
pelmo::OrvaSpaceWorkID FindNewest(const pelmo::OrvaLibrary& orva,
                                  const pelmo::UserSpaceRequiredDatas& who) {
  pelmo::OrvaSpaceWorkFilter filter;
  filter.creator_ids.PushBack(who.orva_id);
  filter.types.PushBack(pelmo::kOrvaSpaceWorkTypeScreenShot);
  Answer<pelmo::AsyncQuerySpaceWorksResult> list(orva);
  const auto* found = list.To(orva.Component<pelmo::UserSpaceBaseHelper>()->AsyncQuerySpaceWorks(
      who, filter, 0, 10, pelmo::kOrvaSpaceWorkOrderByLastUpdateTime, {}, ""));
  if (found == nullptr || found->descriptors.empty()) return 0;
  Say("Your newest picture is \"%s\"", found->descriptors[0].name.text());
  return found->descriptors[0].id;
}

bool Fetch(const pelmo::OrvaLibrary& orva, pelmo::IOrvaSpaceWork& work) {
  if (!Sync(orva, work, "Fetching it")) return false;
  pelmo::OrvaBaseString place;
  work.GetWorkLocalFolder(&place);
  Say("It lies in %s", place.text());
  return true;
}

/// Shares the picture with everybody. Until then only the player sees it.
bool Share(const pelmo::OrvaLibrary& orva, pelmo::IOrvaSpaceWork& work) {
  work.SetShareLevel(pelmo::kOrvaSpaceWorkShareLevelPublic);
  if (!Sync(orva, work, "Sharing it")) return false;
  Say("The others see it as soon as the platform has reviewed it");
  return true;
}

}  // namespace

int main(int argc, char** argv) {
  if (argc != 2) return Fail("usage: works LIBRARY");
  pelmo::OrvaLibrary orva(argv[1]);
  if (!Start(orva)) return Fail("the library does not start");

  pelmo::UserSpaceRequiredDatas who;
  who.orva_id = AwaitPlayer(orva);
  who.game_id = kGameId;
  if (who.orva_id == 0) return Fail("nobody plays");
  if (!Upload(orva, who)) return Fail("the picture is not uploaded");
  pelmo::IOrvaSpaceWork* picture =
      orva.Component<pelmo::UserSpaceBaseHelper>()->OpenSpaceWork(who, FindNewest(orva, who));
  if (picture == nullptr) return Fail("the picture is not found");
  if (!Fetch(orva, *picture)) return Fail("the picture cannot be fetched");
  if (!Share(orva, *picture)) return Fail("the picture is not shared");
  picture->Release();
  orva.Finalize();
}
