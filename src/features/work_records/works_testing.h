// Works on the platform's servers, for tests.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <string>

#include "orva/share/proto/cs/user_space_message.pb.h"
#include "service/sandbox_testing.h"
#include "work_records/work_caller.h"

namespace pelmo {

constexpr OrvaID kAda = 700001;
constexpr OrvaGameID kExample = 2000123;

/// Signs Ada in, and returns a caller for her.
inline WorkCaller AdaCalls() {
  SandboxHost::Instance();
  return WorkCaller::Now(kAda, kExample);
}

/// Calls a method of the user-space servers. The response may contain an error.
template <class Response, class Request>
Response AskUserSpace(const std::string& method, Request request) {
  Response response;
  EXPECT_TRUE(
      AdaCalls()
          .Invoke({.name = "[Test]", .method = "UserSpaceServer." + method}, &request, &response)
          .ok)
      << method;
  return response;
}

/// Creates a work of Ada's, and returns its record.
inline ::orva::SpaceWorkItem NewWork(
    const std::string& name, ::orva::SpaceWorkType type = ::orva::SPACE_WORK_TYPE_SCREEN_SHOT) {
  ::orva::CreateSpaceWorkRequest request;
  ::orva::SpaceWorkItem& item = *request.mutable_item();
  item.set_sw_id(0);
  item.set_name(name);
  item.set_type(type);
  item.set_game_id(kExample);
  item.add_creator_orva_ids(kAda);
  auto response = AskUserSpace<::orva::CreateSpaceWorkResponse>("CreateSpaceWork", request);
  EXPECT_EQ(response.retcode(), 0) << response.retmsg();
  return response.item();
}

/// The number of calls of a method so far.
inline auto CallsOf(const std::string& method) {
  const Json::Value requests = SandboxHost::Instance().AskJson("/sandbox/requests");
  return std::count_if(requests.begin(), requests.end(), [&](const Json::Value& request) {
    return request["path"].asString().ends_with("." + method);
  });
}

}  // namespace pelmo
