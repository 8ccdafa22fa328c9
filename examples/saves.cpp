// The game goes on where the player has stopped, on this machine or on another one.
//
//   saves LIBRARY
#include <string>

#include "game.h"
#include "orva/storage.h"

namespace {

constexpr const char* kName = "lake.sav";

/// Reads the save, which stays empty when there is none, as at the first start. False when the save
/// can't be read: a new game must not replace it.
bool Load(pelmo::IOrvaStorageHelper& saves, std::string* save) {
  pelmo::OrvaResult result = pelmo::kFailure;
  pelmo::IOrvaFile* file = saves.OpenFile(kName, &result);
  if (file == nullptr) {  // without any saves there isn't even a folder for them
    return result == pelmo::kErrorFileNotFound || result == pelmo::kErrorFolderNotFound;
  }
  save->resize(file->GetSize());
  const std::uint32_t size = file->Read(save->data(), file->GetSize(), nullptr);
  file->Release();
  return size == save->size();
}

/// Writes the save in one call: so there is always a complete save, the old one or the new one,
/// even if the game crashes meanwhile.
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
  std::string lanterns;
  if (!Load(saves, &lanterns)) return Fail("the save cannot be read");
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
