#include "service/json_to_message.h"

#include <google/protobuf/descriptor.pb.h>
#include <google/protobuf/dynamic_message.h>
#include <google/protobuf/text_format.h>
#include <gtest/gtest.h>

#include <memory>

#include "codec/json.h"

namespace pelmo {
namespace {

using google::protobuf::Message;

/// A message with a field of each kind, in the text form of its own description.
constexpr char kSchema[] = R"(
  name: "sample.proto"
  enum_type { name: "Color" value { name: "RED" number: 1 } value { name: "BLUE" number: 5 } }
  message_type {
    name: "Sample"
    field { name: "i32" number: 1 label: LABEL_OPTIONAL type: TYPE_INT32 }
    field { name: "u32" number: 2 label: LABEL_OPTIONAL type: TYPE_FIXED32 }
    field { name: "i64" number: 3 label: LABEL_OPTIONAL type: TYPE_SINT64 }
    field { name: "u64" number: 4 label: LABEL_OPTIONAL type: TYPE_UINT64 }
    field { name: "real" number: 5 label: LABEL_OPTIONAL type: TYPE_DOUBLE }
    field { name: "single" number: 6 label: LABEL_OPTIONAL type: TYPE_FLOAT }
    field { name: "flag" number: 7 label: LABEL_OPTIONAL type: TYPE_BOOL }
    field { name: "color" number: 8 label: LABEL_OPTIONAL type: TYPE_ENUM type_name: "Color" }
    field { name: "text" number: 9 label: LABEL_OPTIONAL type: TYPE_STRING }
    field { name: "data" number: 10 label: LABEL_OPTIONAL type: TYPE_BYTES }
    field { name: "numbers" number: 11 label: LABEL_REPEATED type: TYPE_UINT64 }
    field { name: "texts" number: 12 label: LABEL_REPEATED type: TYPE_STRING }
    field { name: "one" number: 13 label: LABEL_OPTIONAL type: TYPE_MESSAGE type_name: "Strict" }
    field { name: "many" number: 14 label: LABEL_REPEATED type: TYPE_MESSAGE type_name: "Strict" }
    extension_range { start: 100 end: 536870912 }
  }
  message_type {
    name: "Strict"
    field { name: "must" number: 1 label: LABEL_REQUIRED type: TYPE_INT32 }
  }
  extension {
    name: "extra" number: 100000 label: LABEL_OPTIONAL type: TYPE_INT32 extendee: "Sample"
  }
)";

class JsonToMessageTest : public testing::Test {
 protected:
  JsonToMessageTest() {
    google::protobuf::FileDescriptorProto file;
    EXPECT_TRUE(google::protobuf::TextFormat::ParseFromString(kSchema, &file));
    pool_.BuildFile(file);
    message_.reset(factory_.GetPrototype(pool_.FindMessageTypeByName("Sample"))->New());
  }

  /// The message in short text form, or the error.
  std::string Convert(std::string_view json, bool decode_strings = false) {
    Json::Value value;
    EXPECT_TRUE(ParseJsonString(json, &value)) << json;
    message_->Clear();
    std::string error;
    const bool done = JsonToMessage(value, message_.get(), &error, decode_strings);
    return done ? message_->ShortDebugString() : error;
  }

  google::protobuf::DescriptorPool pool_;
  google::protobuf::DynamicMessageFactory factory_;
  std::unique_ptr<Message> message_;
};

TEST_F(JsonToMessageTest, TakesEachTypeStrictly) {
  const std::pair<std::string_view, std::string_view> cases[] = {
      {R"({"i32": 2.0, "unknown": []})", "i32: 2"},
      {R"({"i32": 2.5})", "invalid type for field i32."},
      {R"({"i32": 2147483648})", "invalid type for field i32."},
      {R"({"i32": true})", "invalid type for field i32."},
      {R"({"u32": 4294967295})", "u32: 4294967295"},
      {R"({"u32": -1})", "invalid type for field u32."},
      {R"({"u64": "18446744073709551615"})", "u64: 18446744073709551615"},
      {R"({"u64": 5})", "invalid type for field u64."},
      {R"({"u64": "5x"})", "invalid type for field u64."},
      {R"({"i64": "-5"})", "i64: -5"},
      {R"({"i64": "18446744073709551611"})", "i64: -5"},
      {R"({"real": 1, "single": 0.5})", "real: 1 single: 0.5"},
      {R"({"real": true})", "invalid type for field real."},
      {R"({"flag": true})", "flag: true"},
      {R"({"flag": 1})", "invalid type for field flag."},
      {R"({"color": 5})", "color: BLUE"},
      {R"({"color": 2})", "invalid value for enum field color."},
      {R"({"color": "BLUE"})", "invalid type for field color."},
      {R"({"text": "a%2Bb+c", "data": "a%2Bb+c"})", R"(text: "a%2Bb+c" data: "a+b c")"},
      {R"({"text": 1})", "invalid type for field text."},
      {R"({"data": "a%2"})", "percent decode for string field data."},
      {R"({"extra": 7})", "[extra]: 7"},
      {R"({"i32": null})", ""},
      {"[]", "type of json_value is not object."},
      {"\"text\"", "type of json_value is not object."},
  };
  for (const auto& [json, expected] : cases) EXPECT_EQ(Convert(json), expected) << json;
  EXPECT_EQ(Convert(R"({"text": "a%2Bb+c"})", true), R"(text: "a+b c")");
  EXPECT_EQ(Convert(R"({"text": "%G1"})", true), "percent decode for string field text.");
}

TEST_F(JsonToMessageTest, TakesListsAndNestedMessages) {
  const std::pair<std::string_view, std::string_view> cases[] = {
      {R"({"numbers": ["1", "2"], "texts": ["a"]})", R"(numbers: 1 numbers: 2 texts: "a")"},
      {R"({"numbers": [1]})", "invalid type field numbers."},
      {R"({"numbers": ["x"]})", "invalid type for field numbers."},
      {R"({"numbers": "1"})", "invalid type for array field numbers."},
      {R"({"one": {"must": 1}, "many": [{"must": 2}, {"must": 3}]})",
       "one { must: 1 } many { must: 2 } many { must: 3 }"},
      {R"({"one": {}})", "missed required field must."},
      {R"({"many": [{"must": null}]})", "missed required field must."},
      {R"({"one": 1})", "type of json_value is not object."},
      {R"({"many": [1]})", "invalid type for field many."},
  };
  for (const auto& [json, expected] : cases) EXPECT_EQ(Convert(json), expected) << json;
}

TEST_F(JsonToMessageTest, AddsToWhatListsHold) {
  Convert(R"({"texts": ["a"], "i32": 1})");
  Json::Value value;
  ParseJsonString(R"({"texts": ["b"], "i32": 2})", &value);
  EXPECT_TRUE(JsonToMessage(value, message_.get(), nullptr, false));
  EXPECT_EQ(message_->ShortDebugString(), R"(i32: 2 texts: "a" texts: "b")");
}

}  // namespace
}  // namespace pelmo
