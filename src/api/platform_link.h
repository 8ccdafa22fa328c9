// In a game: hands on what arrives over the link to the platform.
#pragma once

#include "api/platform_factory.h"
#include "orva/id.h"
#include "sdk/modules/orva_protocol/orva_game_message.pb.h"

namespace pelmo {

/// Tells the connector which game this is. From the first frame on, the game opens its own pipe
/// whenever the platform's client runs, and gets its settings and its player from there.
void StartPlatformLink(OrvaGameID game_id, const OrvaPlatformFactoryImpl& factory);
void StopPlatformLink();

/// Set how this process's own transfers reach the servers.
void ApplyProxy(const ::orva::orva_game_protocol::OrvaProxyInfo& info);
void ApplyCertificate(const ::orva::orva_game_protocol::OrvaCertificateInfo& info);

/// In the platform's program: what a game is told of its player, of the platform and of the way to
/// the servers is also set here, for the web pages that open above the game, for calls in the
/// game's name and for the downloads that it asks for.
void ApplyToPlatform(const ::orva::orva_game_protocol::OrvaGameInitializeInfo& info);

}  // namespace pelmo
