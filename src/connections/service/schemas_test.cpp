#include <google/protobuf/descriptor.h>
#include <gtest/gtest.h>

namespace pelmo {
namespace {

TEST(Schemas, AreAllRegisteredThoughNobodyRefersToThem) {
  const auto* pool = google::protobuf::DescriptorPool::generated_pool();
  for (const char* file :
       {"orva/share/proto/cs/room_message.proto", "orva/share/proto/orva_client_error_code.proto",
        "sdk/modules/orva_protocol/orva_cache_data_message.proto"}) {
    EXPECT_NE(pool->FindFileByName(file), nullptr) << file;
  }
}

}  // namespace
}  // namespace pelmo
