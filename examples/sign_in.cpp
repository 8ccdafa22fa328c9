// The player signs in. Then the game knows the player's name and other games, opens the platform's
// shop, and keeps the chat clean.
//
//   sign_in LIBRARY
#include "game.h"

namespace {

/// Names the player's other games. New players have none.
bool TellGames(const pelmo::OrvaLibrary& orva) {
  pelmo::IOrvaGameHelper* games = orva.PlatformFactory()->GameHelper();
  Answer<pelmo::OrvaQueryPlayerGameListResult> list(orva);
  const auto* owned = list.To(games->AsyncQueryPlayerGameList(""));
  if (owned == nullptr) return false;
  if (owned->game_list.empty()) {
    Say("You have no other games yet");
    return true;
  }
  pelmo::OrvaArray<pelmo::OrvaGameID> ids;
  for (const pelmo::OrvaGameOwnership& game : owned->game_list) ids.PushBack(game.game_id);

  Answer<pelmo::OrvaQueryGameInfoResult> infos(orva);
  if (games->AsyncQueryGameInfo(ids, "") != pelmo::kSuccess) return false;
  const auto& described = infos.Next([] {});  // a game without a description is only left out
  for (const pelmo::OrvaGameInfo& game : described.game_infos) {
    Say("You also have \"%s\"", game.game_name.text());
  }
  return true;
}

/// An address that opens the shop in any browser, without another sign-in.
bool TellShop(const pelmo::OrvaLibrary& orva) {
  Answer<pelmo::OrvaPlatformGetAuthenticatedURLResult> address(orva);
  const auto* shop =
      address.To(orva.PlatformFactory()->PlatformUtils()->AsyncGetAuthenticatedURL(0, ""));
  if (shop == nullptr) return false;
  Say("The shop opens for you at %s", shop->authenticated_url.text());
  return true;
}

bool FilterChat(const pelmo::OrvaLibrary& orva) {
  pelmo::IOrvaPlatformUtils* platform = orva.PlatformFactory()->PlatformUtils();
  Answer<pelmo::OrvaPlatformDirtyWordsFilterSetupResult> words(orva);
  if (words.To(platform->AsyncSetupDirtyWordsFilter("")) == nullptr) return false;
  pelmo::OrvaDirtyWordsCheckResult line;
  if (platform->DirtyWordsFilter("What the H E C K is this?", true, &line) != pelmo::kSuccess) {
    return false;
  }
  Say("In the chat: %s", line.replace_string.text());
  return true;
}

}  // namespace

int main(int argc, char** argv) {
  if (argc != 2) return Fail("usage: sign_in LIBRARY");
  pelmo::OrvaLibrary orva(argv[1]);
  if (!Start(orva)) return Fail("the library does not start");

  pelmo::IOrvaLoginHelper* login = orva.PlatformFactory()->LoginHelper();
  Say("Asking the player to sign in, in a window");
  Answer<pelmo::OrvaLoginResult> sign_in(orva);
  if (sign_in.To(login->AsyncPelmoLogin(0, "")) == nullptr) return Fail("nobody signs in");
  pelmo::OrvaLoggedUserInfo player;
  if (login->GetLoggedUserInfo(&player) != pelmo::kSuccess) return Fail("the player has no name");
  Say("Hello, %s!", player.nickname.text());

  if (!TellGames(orva)) return Fail("nobody knows the player's games");
  if (!TellShop(orva)) return Fail("the shop has no address");
  if (!FilterChat(orva)) return Fail("the chat is not filtered");
  orva.Finalize();
}
