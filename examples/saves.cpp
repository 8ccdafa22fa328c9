// The game goes on where the player has left it, here or on another machine.
//
//   saves LIBRARY
#include <string>

#include "game.h"
#include "orva/storage.h"

namespace {

constexpr const char* kName = "lake.sav";

/// Empty when there is none.
std::string Load(pelmo::IOrvaStorageHelper& saves) {
  pelmo::IOrvaFile* file = saves.OpenFile(kName, nullptr);
  if (file == nullptr) return "";
  std::string save(file->GetSize(), '\0');
  save.resize(file->Read(save.data(), file->GetSize(), nullptr));
  file->Release();
  return save;
}

/// In one piece: whatever happens meanwhile, there is always a whole save.
bool Save(pelmo::IOrvaStorageHelper& saves, const std::string& save) {
  pelmo::OrvaResult result = pelmo::kFailure;
  pelmo::IOrvaFile* file = saves.CreateFile(kName, &result);
  if (file == nullptr) return false;
  file->Write(save.data(), static_cast<std::uint32_t>(save.size()), &result);
  file->Release();
  return result == pelmo::kSuccess;
}

}  // namespace

int main(int argc, char** argv) {
  if (argc != 2) return Fail("usage: saves LIBRARY");
  pelmo::OrvaLibrary orva(argv[1]);
  if (!Start(orva)) return Fail("the library does not start");
  if (AwaitPlayer(orva) == 0) return Fail("nobody plays");  // each player has saves of his own

  auto& saves = *orva.Component<pelmo::StorageHvbHelper>();
  std::string lanterns = Load(saves);
  if (lanterns.empty()) {
    Say("A new game, on an empty lake");
  } else {
    Say("The game goes on with these lanterns: %s", lanterns.c_str());
    lanterns += ", ";
  }
  lanterns += lanterns.empty() ? "gold" : "rose";
  if (!Save(saves, lanterns)) return Fail("the game cannot be saved");
  Say("Saved, with one more lantern");
  orva.Finalize();
}
