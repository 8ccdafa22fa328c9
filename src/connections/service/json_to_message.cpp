#include "service/json_to_message.h"

#include <google/protobuf/descriptor.h>
#include <google/protobuf/message.h>

#include <algorithm>
#include <vector>

#include "base/common.h"

namespace pelmo {
namespace {

using google::protobuf::Descriptor;
using google::protobuf::FieldDescriptor;
using google::protobuf::Message;
using google::protobuf::Reflection;

/// Known extensions first, by number, then the message's own fields.
std::vector<const FieldDescriptor*> FieldsOf(const Descriptor* type) {
  std::vector<const FieldDescriptor*> fields;
  if (type->extension_range_count() > 0) {
    type->file()->pool()->FindAllExtensions(type, &fields);
    std::ranges::sort(fields, {}, &FieldDescriptor::number);
  }
  for (int i = 0; i < type->field_count(); ++i) fields.push_back(type->field(i));
  return fields;
}

class Converter {
 public:
  Converter(std::string* error, bool decode_strings)
      : error_(error), decode_strings_(decode_strings) {}

  bool Fill(const Json::Value& json, Message* message) {
    if (!json.isObject()) return Fail("type of json_value is not object.");
    return std::ranges::all_of(
        FieldsOf(message->GetDescriptor()),
        [&](const FieldDescriptor* field) { return FillField(json, field, message); });
  }

 private:
  /// One value of a field: a repeated field gets it added, another one set.
  struct Slot {
    Message* message;
    const FieldDescriptor* field;

    template <typename T>
    using Setter = void (Reflection::*)(Message*, const FieldDescriptor*, T) const;

    template <typename T>
    bool Store(T value, Setter<T> set, Setter<T> add) const {
      const Reflection* reflection = message->GetReflection();
      (reflection->*(field->is_repeated() ? add : set))(message, field, std::move(value));
      return true;
    }

    Message* Nested() const {
      const Reflection* reflection = message->GetReflection();
      return field->is_repeated() ? reflection->AddMessage(message, field)
                                  : reflection->MutableMessage(message, field);
    }
  };

  bool FillField(const Json::Value& json, const FieldDescriptor* field, Message* message) {
    const std::string& name = field->name();
    const Json::Value* member = json.find(name.data(), name.data() + name.size());
    if (!member || member->isNull()) {
      return !field->is_required() || Fail("missed required field ", field);
    }
    const Slot slot{message, field};
    if (!field->is_repeated()) return FillValue(*member, slot);
    if (!member->isArray()) return Fail("invalid type for array field ", field);
    return std::ranges::all_of(
        *member, [&](const Json::Value& element) { return FillValue(element, slot); });
  }

  bool FillValue(const Json::Value& json, const Slot& slot) {
    const FieldDescriptor* field = slot.field;
    const auto wrong_type = [&] { return Fail("invalid type for field ", field); };
    switch (field->cpp_type()) {
      case FieldDescriptor::CPPTYPE_INT32:
        if (!json.isInt()) return wrong_type();
        return slot.Store<int32_t>(json.asInt(), &Reflection::SetInt32, &Reflection::AddInt32);
      case FieldDescriptor::CPPTYPE_UINT32:
        if (!json.isUInt()) return wrong_type();
        return slot.Store<uint32_t>(json.asUInt(), &Reflection::SetUInt32, &Reflection::AddUInt32);
      case FieldDescriptor::CPPTYPE_INT64:
      case FieldDescriptor::CPPTYPE_UINT64:
        return FillNumberText(json, slot);
      case FieldDescriptor::CPPTYPE_DOUBLE:
        if (!json.isNumeric()) return wrong_type();
        return slot.Store(json.asDouble(), &Reflection::SetDouble, &Reflection::AddDouble);
      case FieldDescriptor::CPPTYPE_FLOAT:
        if (!json.isNumeric()) return wrong_type();
        return slot.Store(json.asFloat(), &Reflection::SetFloat, &Reflection::AddFloat);
      case FieldDescriptor::CPPTYPE_BOOL:
        if (!json.isBool()) return wrong_type();
        return slot.Store(json.asBool(), &Reflection::SetBool, &Reflection::AddBool);
      case FieldDescriptor::CPPTYPE_ENUM: {
        if (!json.isInt()) return wrong_type();
        const auto* value = field->enum_type()->FindValueByNumber(json.asInt());
        if (!value) return Fail("invalid value for enum field ", field);
        return slot.Store(value, &Reflection::SetEnum, &Reflection::AddEnum);
      }
      case FieldDescriptor::CPPTYPE_STRING:
        return FillText(json, slot);
      case FieldDescriptor::CPPTYPE_MESSAGE:
        if (field->is_repeated() && !json.isObject()) return wrong_type();
        return Fill(json, slot.Nested());
    }
    return wrong_type();
  }

  /// JSON numbers lose digits beyond 53 bits, so these come as text. A signed field takes the bits.
  bool FillNumberText(const Json::Value& json, const Slot& slot) {
    const FieldDescriptor* field = slot.field;
    if (!json.isString()) {
      return Fail(field->is_repeated() ? "invalid type field " : "invalid type for field ", field);
    }
    uint64_t value = 0;
    if (!Common::StringToU64(json.asString(), &value)) {
      return Fail("invalid type for field ", field);
    }
    if (field->cpp_type() == FieldDescriptor::CPPTYPE_UINT64) {
      return slot.Store(value, &Reflection::SetUInt64, &Reflection::AddUInt64);
    }
    return slot.Store(static_cast<int64_t>(value), &Reflection::SetInt64, &Reflection::AddInt64);
  }

  bool FillText(const Json::Value& json, const Slot& slot) {
    const FieldDescriptor* field = slot.field;
    if (!json.isString()) return Fail("invalid type for field ", field);
    std::string text = json.asString();
    const bool decode = decode_strings_ || field->type() == FieldDescriptor::TYPE_BYTES;
    if (decode && !PercentDecode(&text)) return Fail("percent decode for string field ", field);
    return slot.Store(std::move(text), &Reflection::SetString, &Reflection::AddString);
  }

  bool Fail(std::string text) {
    if (error_) *error_ = std::move(text);
    return false;
  }
  bool Fail(const char* text, const FieldDescriptor* field) {
    return Fail(text + field->name() + '.');
  }

  std::string* error_;
  bool decode_strings_;
};

}  // namespace

bool JsonToMessage(const Json::Value& json, Message* message, std::string* error,
                   bool decode_strings) {
  return Converter(error, decode_strings).Fill(json, message);
}

}  // namespace pelmo
