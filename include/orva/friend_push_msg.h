// Short messages of a game's own, from the player who is signed in to others.
//
//   FriendPushMsg& messages = FriendPushMsg::Instance();
//   messages.SendMessage(game_id, friend_account, kMyInvitation, text, length, false);
//
// A message is a number and any bytes, of which there must be one. The platform delivers it; the
// result only says whether it has taken it: `kSuccess`, what the server has against it, or
//
//   1061001  the message is empty
//   1061003  there are no receivers
//   1061004  it was taken for none of the receivers
//
// Everything here asks the servers and takes as long as they do: do not call it on the thread that
// draws.
#pragma once

#include <cstdint>

#include "orva/array.h"
#include "orva/export.h"
#include "orva/id.h"
#include "orva/result.h"

namespace pelmo {

class IFriendPushMsg {
 public:
  virtual ~IFriendPushMsg() = default;

  /// To one friend, by his account. The servers get `is_need_orva_id` as it is.
  virtual OrvaResult SendMessage(OrvaGameID game_id, std::uint64_t hvb_id, std::uint32_t cmd_id,
                                 const void* message, std::uint32_t size, bool is_need_orva_id) = 0;
  virtual OrvaResult SendMessageToAllFriends(OrvaGameID game_id, std::uint32_t cmd_id,
                                             const void* message, std::uint32_t size,
                                             bool is_need_orva_id) = 0;
  /// To any players. With more than 50 of them it takes a pause of up to a second after each 50.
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
