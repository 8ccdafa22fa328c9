// The stamp that requests to the platform's servers carry.
#pragma once

#include <cstdint>
#include <string>

#include "base/common.h"
#include "orva/share/proto/orva_common_message.pb.h"

namespace pelmo {

inline std::string NewGuidText() {
  std::string guid;
  Common::GetGuidString(&guid);
  return guid;
}

/// Gives a request an identifier of its own. For all requests that have a member `stamp`.
template <typename Request>
void FillSessionStamp(Request* request) {
  request->mutable_stamp()->mutable_session_id()->set_guid(NewGuidText());
}

/// Adds the player and the game as well.
template <typename Request>
bool FillSessionStamp(Request* request, uint64_t user_id, uint64_t game_id) {
  FillSessionStamp(request);
  ::orva::Credential& credential = *request->mutable_stamp()->mutable_credential();
  credential.set_gameid(game_id);
  credential.set_userid(user_id);
  credential.set_userid_type(::orva::EnumUserIdTypeOrvaId);
  return true;
}

}  // namespace pelmo
