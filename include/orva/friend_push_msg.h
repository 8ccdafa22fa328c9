// Short messages with any content, from the player who is signed in to other players of the game.
//
//   FriendPushMsg& messages = FriendPushMsg::Instance();
//   messages.SendMessage(game_id, friend_account, kMyInvitation, text, length, false);
//
// A message consists of a number and at least one byte. The platform delivers it. The result only
// says whether the platform has accepted the message: `kSuccess`, `kErrorEmptyMessage`,
// `kErrorNoReceivers`, `kErrorMessageNotSent`, or an error of the server.
//
// All operations wait for the servers: don't call them on the thread that draws.
#pragma once

#include <cstdint>

#include "orva/array.h"
#include "orva/export.h"
#include "orva/id.h"
#include "orva/result.h"

namespace pelmo {

class IFriendPushMsg {
 public:
  // Games call these operations by position: a new one comes last.

  virtual ~IFriendPushMsg() = default;

  /// Sends to one friend, who is named by the account. `is_need_orva_id` is passed on to the
  /// servers.
  virtual OrvaResult SendMessage(OrvaGameID game_id, std::uint64_t hvb_id, std::uint32_t cmd_id,
                                 const void* message, std::uint32_t size, bool is_need_orva_id) = 0;
  virtual OrvaResult SendMessageToAllFriends(OrvaGameID game_id, std::uint32_t cmd_id,
                                             const void* message, std::uint32_t size,
                                             bool is_need_orva_id) = 0;
  /// Sends to any players. After each 50 of them there is a pause of up to a second.
  virtual OrvaResult SendMessageToUsers(OrvaGameID game_id, const OrvaArray<std::uint64_t>& hvb_ids,
                                        std::uint32_t cmd_id, const void* message,
                                        std::uint32_t size) = 0;

  /// Always 0.
  virtual std::uint32_t NoOperation(std::uint64_t value) = 0;
};

class FriendPushMsg : public IFriendPushMsg {
 public:
  ORVA_API static FriendPushMsg& Instance();
};

}  // namespace pelmo
