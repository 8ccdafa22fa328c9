// Connects the platform's messages about a player's saves to the storage helper.
#pragma once

#include <cstdint>
#include <set>
#include <string>

#include "account/player.h"
#include "orva/id.h"
#include "sdk/modules/orva_protocol/orva_game_message.pb.h"

namespace pelmo {

/// Gives the storage helper the functions of the cloud features.
void StartStorageLink();

/// Gives the game the saves of the next player. Called between two players.
void ChangePlayerOfSaves(OrvaID leaving, const Player& next);

/// Whether the client's message is about this player. A client that doesn't know the player's
/// number names the account alone; one without a player names neither, and its message is about
/// nobody.
bool IsAbout(const ::orva::orva_game_protocol::OrvaGameInitializeInfo& info, OrvaID player,
             uint64_t account);

/// Applies the folder and the quota to the player who is signed in or just signing in.
void ApplyToPlayer(const ::orva::orva_game_protocol::OrvaGameInitializeInfo& info);
/// Adds the number of the saves to the last message when that named the same account without its
/// player. The player who signs in next gets the place of the saves from the last message. So this
/// comes before the player signs in, and `ApplyStorage` after it.
void CompleteStorageID(const ::orva::orva_game_protocol::OrvaGameInitializeInfo& info);
/// Takes the folder and the quota of the player who is signed in to the platform's client. They are
/// applied when this player is signed in to the game: now, or later.
void ApplyStorage(const ::orva::orva_game_protocol::OrvaGameInitializeInfo& info);
/// The last message that `ApplyStorage` got, whoever is signed in to the game.
::orva::orva_game_protocol::OrvaGameInitializeInfo LastClientInfo();
void ApplyStorageSwitches(const ::orva::orva_game_protocol::OrvaCloudStorageEnableInfo& info);

/// In the platform's program: fills in the members about saves that the program has left out of a
/// game's greeting.
void FillStorage(::orva::orva_game_protocol::OrvaGameInitializeInfo* info);

/// Called when the processes of a game have changed, and before a new one learns where its saves
/// are. `players` are all who have played in them.
void NotePlayers(OrvaGameID game_id, std::set<OrvaID> players);
/// Whether the game must not learn yet where its saves are: they are being moved or replaced, or
/// such a move was cut off.
bool AreSavesMoving(const ::orva::orva_game_protocol::OrvaGameInitializeInfo& info);
/// Waits for the end of a move, and ends one that was cut off. Must be called on a worker.
void AwaitSaves(const ::orva::orva_game_protocol::OrvaGameInitializeInfo& info);

/// Called when a game has ended. After a crash the player is asked, before the next
/// synchronisation, whether to keep the saves.
void NoteGameEnd(OrvaGameID game_id, const std::string& user_data_path, bool crashed);

}  // namespace pelmo
