// A player's part of the object store, for tests.
#pragma once

#include <gtest/gtest.h>

#include <cstdint>
#include <map>
#include <string>

#include "orva/share/proto/cs/user_space_message.pb.h"
#include "service/sandbox_testing.h"
#include "service/server_call.h"
#include "service/session_stamp.h"

namespace pelmo {

/// Makes a new work on the sandbox's servers, and answers its number, which is the number of its
/// storage too. `SandboxHost` has told the servers the player's ticket.
inline uint64_t NewStorage(OrvaID player, OrvaGameID game) {
  ::orva::CreateSpaceWorkRequest request;
  ::orva::SpaceWorkItem& item = *request.mutable_item();
  item.set_sw_id(0);
  item.set_name("saves");
  item.set_type(::orva::SPACE_WORK_TYPE_GAME_SAVE);
  item.set_game_id(game);
  item.add_creator_orva_ids(player);
  FillSessionStamp(&request, player, game);
  ::orva::CreateSpaceWorkResponse response;
  constexpr ServerCall kCall{.name = "[Test]", .method = "UserSpaceServer.CreateSpaceWork"};
  EXPECT_EQ(kCall.Ask(request, &response), kSuccess);
  return response.item().sw_id();
}

/// The sizes of all objects, by the paths that follow the storage's number.
inline std::map<std::string, uint64_t> StoredObjects(const SandboxSite& site, uint64_t storage_id) {
  const std::string folder = "/streams/" + std::to_string(storage_id) + "/StreamFile/";
  std::map<std::string, uint64_t> objects;
  const Json::Value all = site.AskJson("/sandbox/streams");
  for (const std::string& path : all.getMemberNames()) {
    if (path.starts_with(folder)) objects[path.substr(folder.size())] = all[path].asUInt64();
  }
  return objects;
}

}  // namespace pelmo
