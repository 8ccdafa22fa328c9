// Sets an enumeration field to any number. A number for which this library's schema has no name is
// sent to the server as well.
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
