// Numbers in fields of an enumeration. The server gets also one that this library has no name for.
#pragma once

#include <google/protobuf/descriptor.h>
#include <google/protobuf/message.h>

#include <cstdint>

namespace pelmo {

inline void SetEnum(google::protobuf::Message* message, int field_number, int32_t value) {
  message->GetReflection()->SetEnumValue(
      message, message->GetDescriptor()->FindFieldByNumber(field_number), value);
}

inline void AddEnum(google::protobuf::Message* message, int field_number, int32_t value) {
  message->GetReflection()->AddEnumValue(
      message, message->GetDescriptor()->FindFieldByNumber(field_number), value);
}

}  // namespace pelmo
