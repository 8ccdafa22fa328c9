// What the platform says of a player's saves, on its way to the storage helper and back.
#pragma once

#include <string>

#include "orva/id.h"
#include "sdk/modules/orva_protocol/orva_game_message.pb.h"

namespace pelmo {

/// Lets the saves change with the player.
void StartStorageLink();

/// Where the files of the client's player are, and how much room he has. It counts when he plays:
/// now, or from the moment on when he takes over.
void ApplyStorage(const ::orva::orva_game_protocol::OrvaGameInitializeInfo& info);
/// The last that came there, whoever plays.
::orva::orva_game_protocol::OrvaGameInitializeInfo LastClientInfo();
void ApplyStorageSwitches(const ::orva::orva_game_protocol::OrvaCloudStorageEnableInfo& info);

/// On the platform's side: what the program leaves out of a game's greeting is said as it is known
/// here.
void FillStorage(::orva::orva_game_protocol::OrvaGameInitializeInfo* info);

/// A game's process can find its saves from now on.
void NoteGameStart(OrvaGameID game_id);

/// After a crash, whoever carries the saves of this game's player next asks him whether he wants to
/// keep them.
void NoteGameEnd(OrvaGameID game_id, const std::string& user_data_path, bool crashed);

}  // namespace pelmo
