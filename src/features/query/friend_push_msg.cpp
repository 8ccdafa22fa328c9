#include "orva/friend_push_msg.h"

#include <algorithm>
#include <mutex>
#include <string>

#include "base/log.h"
#include "core/common_info.h"
#include "orva/share/proto/cs/friends_message.pb.h"
#include "query/batch.h"
#include "service/server_call.h"
#include "service/session_stamp.h"
#include "tasks/stop.h"

namespace pelmo {
namespace {

/// A message from the player who is signed in now.
template <class Request>
Request NewMessage(OrvaGameID game_id, uint32_t cmd_id, const void* message, uint32_t size) {
  Request request;
  request.set_game_id(game_id);
  request.set_from_hvb_id(CurrentAccount());
  request.set_message_type(cmd_id);
  request.set_message(std::string(static_cast<const char*>(message), size));
  return request;
}

/// Sends a message. The answer is the server's result for it, or the failure of the call.
template <class Response>
OrvaResult Push(const ServerCall& call, const google::protobuf::Message& request) {
  Response response;
  const InvokeResult result = call.Invoke(request, &response);
  return result.ok ? static_cast<OrvaResult>(response.result()) : result.Result();
}

class FriendPushMsgImpl final : public FriendPushMsg {
 public:
  OrvaResult SendMessage(OrvaGameID game_id, uint64_t hvb_id, uint32_t cmd_id, const void* message,
                         uint32_t size, bool is_need_orva_id) override {
    constexpr ServerCall kCall{.name = "[PushMsg]SendMessage",
                               .method = "FriendsServer.PushMessageToOneFriend",
                               .request = "",
                               .response = " success"};
    const uint64_t sender = CurrentAccount();
    std::lock_guard one_at_a_time(lock_);
    ORVA_LOG(kTrace, "[PushMsg]SendMessage, cmd_id = {}", cmd_id);
    if (message == nullptr || size == 0) {
      return ORVA_FAIL(kErrorEmptyMessage, "[PushMsg]SendMessage, size = [{}]", size);
    }
    if (CurrentAccount() != sender)
      return kErrorMessageNotSent;  // another player has signed in since
    auto request =
        NewMessage<::orva::PushMessageToOneFriendRequest>(game_id, cmd_id, message, size);
    request.set_to_hvb_id(hvb_id);
    request.set_is_need_orva_id(is_need_orva_id);
    return Push<::orva::PushMessageToOneFriendResponse>(kCall, request);
  }

  OrvaResult SendMessageToAllFriends(OrvaGameID game_id, uint32_t cmd_id, const void* message,
                                     uint32_t size, bool is_need_orva_id) override {
    constexpr ServerCall kCall{.name = "[PushMsg]SendMessageToAllFriends",
                               .method = "FriendsServer.PushMessageToAllFriends",
                               .request = "",
                               .response = ""};
    ORVA_LOG(kTrace, "[PushMsg]SendMessageToAllFriends");
    if (message == nullptr || size == 0) return kErrorEmptyMessage;
    auto request =
        NewMessage<::orva::PushMessageToAllFriendsRequest>(game_id, cmd_id, message, size);
    request.set_is_need_orva_id(is_need_orva_id);
    return Push<::orva::PushMessageToAllFriendsResponse>(kCall, request);
  }

  OrvaResult SendMessageToUsers(OrvaGameID game_id, const OrvaArray<uint64_t>& hvb_ids,
                                uint32_t cmd_id, const void* message, uint32_t size) override {
    constexpr ServerCall kCall{.name = "[PushMsg]SendMessageToUsers",
                               .method = "FriendsServer.PushMessageToBatchUser",
                               .request = "",
                               .response = "",
                               .failure = ""};
    if (message == nullptr || size == 0) return kErrorEmptyMessage;
    if (hvb_ids.empty()) return kErrorNoReceivers;
    ORVA_LOG(kTrace,
             "[PushMsg]SendMessageToUsers, game_id=[{}], user hvb id count=[{}],cmd_id = [{}]",
             game_id, hvb_ids.count(), cmd_id);
    const uint64_t sender = CurrentAccount();
    uint32_t accepted = 0;
    for (uint32_t first = 0; first < hvb_ids.count() && !IsStopping(); first += kBatch) {
      if (CurrentAccount() != sender) break;  // another player has signed in since
      const uint32_t end = std::min(first + kBatch, hvb_ids.count());
      auto request =
          NewMessage<::orva::PushMessageToBatchUserRequest>(game_id, cmd_id, message, size);
      FillSessionStamp(&request);
      request.mutable_to_hvb_id_list()->Add(hvb_ids.begin() + first, hvb_ids.begin() + end);
      ORVA_LOG(kTrace, "[PushMsg]SendMessageToUsers, request iter[{}], guid=[{}]", first / kBatch,
               request.stamp().session_id().guid());
      if (Push<::orva::PushMessageToBatchUserResponse>(kCall, request) == kSuccess) ++accepted;
      if (end < hvb_ids.count()) PauseBetweenBatches();
    }
    ORVA_LOG(kTrace, "[PushMsg]SendMessageToUsers, success count={}", accepted);
    return accepted != 0 ? kSuccess : kErrorMessageNotSent;
  }

  uint32_t NoOperation(uint64_t) override { return 0; }

 private:
  std::mutex lock_;
};

}  // namespace

FriendPushMsg& FriendPushMsg::Instance() {
  static FriendPushMsg& messages = *new FriendPushMsgImpl;
  return messages;
}

}  // namespace pelmo
