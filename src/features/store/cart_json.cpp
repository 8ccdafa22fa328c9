#include "store/cart_json.h"

#include <google/protobuf/descriptor.h>
#include <google/protobuf/message.h>

#include <charconv>
#include <map>
#include <vector>

#include "codec/json.h"
#include "platform/text.h"

namespace pelmo {
namespace {

using google::protobuf::FieldDescriptor;
using google::protobuf::Message;
using google::protobuf::Reflection;

/// The fields of a message that games get.
const std::vector<const char*>& FieldsOf(const std::string& message) {
  static const auto& fields = *new std::map<std::string, std::vector<const char*>>{
      {"GiftInfo",
       {"gift", "gift_type", "expire_time", "limit_game_id", "limit_product_id", "limit_used_times",
        "limit_buy_money", "max_gift_value", "min_gift_value", "desc", "used_times", "used_game_id",
        "used_state", "used_state_change_time", "generate_gift_value"}},
      {"CommodityPurchasingInfo",
       {"game_id", "product_id", "num", "original_price_for_corra", "final_price_for_corra",
        "original_price", "final_price", "currency", "product_name", "product_desc", "product_url",
        "product_category", "activity_info", "use_gift_list"}},
      {"TotalPurchasingInfo",
       {"original_price_for_corra", "final_price_for_corra", "original_price", "final_price",
        "currency", "use_gift_list"}},
      {"ActivityInfo",
       {"activity_id", "audit_info", "old_price", "cur_price", "begin_time", "end_time",
        "discount_type"}},
      {"UseGiftInfo", {"gift", "audit_info", "old_price", "cur_price", "used_state"}},
      {"AuditInfo", {"sponsor", "value"}}};
  return fields.at(message);
}

Json::Value FieldToJson(const Message& message, const FieldDescriptor* field) {
  const Reflection& values = *message.GetReflection();
  switch (field->cpp_type()) {
    case FieldDescriptor::CPPTYPE_INT32:
      return values.GetInt32(message, field);
    case FieldDescriptor::CPPTYPE_ENUM:
      return values.GetEnumValue(message, field);
    case FieldDescriptor::CPPTYPE_UINT32:
      return values.GetUInt32(message, field);
    case FieldDescriptor::CPPTYPE_FLOAT:
      return static_cast<double>(values.GetFloat(message, field));
    case FieldDescriptor::CPPTYPE_STRING:
      return values.GetString(message, field);
    case FieldDescriptor::CPPTYPE_UINT64: {
      const uint64_t number = values.GetUInt64(message, field);
      if (field->name().ends_with("game_id")) return static_cast<uint32_t>(number);
      return std::to_string(number);
    }
    case FieldDescriptor::CPPTYPE_MESSAGE:
      return CartMessageToJson(values.GetMessage(message, field));
    default:
      return {};
  }
}

void Hide(Json::Value* value, bool is_gift) {
  if (value->isObject()) {
    for (const std::string& name : value->getMemberNames()) {
      Hide(&(*value)[name], name == "gift" || name == "use_gift_list" || name == "total_info");
    }
  } else if (value->isArray()) {
    for (Json::Value& element : *value) Hide(&element, is_gift);
  } else if (is_gift) {
    *value = "***";
  }
}

}  // namespace

int32_t CartNumber(const Json::Value& object, const char* name) {
  const Json::Value* const member = FindJsonMember(object, name);
  if (member == nullptr) return 0;
  if (member->isBool()) return member->asBool();
  if (member->isString()) {
    const std::string text(platform::Trim(member->asString()));
    int32_t number = 0;
    std::from_chars(text.data(), text.data() + text.size(), number);
    return number;
  }
  const bool fits = member->isNumeric() && member->asDouble() > INT32_MIN - 1.0 &&
                    member->asDouble() < INT32_MAX + 1.0;
  return fits ? static_cast<int32_t>(member->asDouble()) : 0;
}

std::string CartText(const Json::Value& value) {
  return value.isArray() || value.isObject() ? std::string() : value.asString();
}

const Json::Value& CartList(const Json::Value& object, const char* name) {
  static const Json::Value& none = *new Json::Value(Json::arrayValue);
  const Json::Value* const member = FindJsonMember(object, name);
  return member != nullptr && member->isArray() ? *member : none;
}

Json::Value CartMessageToJson(const Message& message) {
  const Reflection& values = *message.GetReflection();
  Json::Value json(Json::objectValue);
  for (const char* const name : FieldsOf(message.GetDescriptor()->name())) {
    const FieldDescriptor* const field = message.GetDescriptor()->FindFieldByName(name);
    const char* const known_as =
        std::string_view(name) == "limit_product_id" ? "limit_goods_id" : name;
    if (field->is_repeated()) {
      for (int i = 0; i < values.FieldSize(message, field); ++i) {
        json[known_as].append(CartMessageToJson(values.GetRepeatedMessage(message, field, i)));
      }
    } else if (values.HasField(message, field)) {
      json[known_as] = FieldToJson(message, field);
    }
  }
  return json;
}

std::string HideGifts(std::string_view json) {
  Json::Value value;
  if (!ParseJsonString(json, &value)) return "***";
  Hide(&value, false);
  return JsonValueToString(value);
}

}  // namespace pelmo
