// Prints records whose fields are described by metadata, one line for each field.
//
//   [MlaneHead version="2"]:
//       Ver=0x2
//       TimeStamp
//           Sec=0
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <span>
#include <string>
#include <string_view>

#include "codec/byte_reader.h"

namespace pelmo::bus {

enum class VpkType {
  kUnion = 0,
  kStruct = 1,
  kInt8 = 2,
  kUint8 = 3,
  kByte = 4,
  kInt16 = 5,
  kUint16 = 6,
  kInt32 = 7,
  kUint32 = 8,
  kInt = 9,
  kUint = 10,
  kInt64 = 11,
  kUint64 = 12,
  kDate = 13,      // year (2 bytes), month, day
  kTime = 14,      // hour (2 bytes), minute, second
  kDateTime = 15,  // a date, then a time
  kFloat = 17,
  kDouble = 18,
  kIp = 19,  // the first number in the first byte
  kWideChar = 20,
  kString = 21,
  kWideString = 22,
};

struct VpkMacro {
  std::string_view name;
  int64_t value;
  std::string_view description = {};
};

/// Names for the values of a field. The group's own name in front of them is not printed.
struct VpkMacroGroup {
  std::string_view name;
  std::span<const VpkMacro> macros;
};

/// An integer in the same record that says something about another field. None when 0 bytes wide.
struct VpkPlace {
  size_t offset = 0;
  size_t width = 0;
};

struct VpkMeta;

struct VpkEntry {
  std::string_view name;
  int version;
  VpkType type;
  size_t offset;
  size_t unit_size;               // of one element; 0: a string up to the end of the record
  int count = 1;                  // 0: only `refer` knows
  const VpkMeta* meta = nullptr;  // of structs and unions
  VpkPlace refer = {};            // how many elements there are
  VpkPlace selector = {};         // of unions
  int64_t min_select = 0;         // of a union's member
  int64_t max_select = 0;
  const VpkMacroGroup* macros = nullptr;
  bool is_hidden = false;
  bool is_pointer = false;  // the record holds the address of the field
};

struct VpkMeta {
  std::string_view name;
  int base_version;
  int version;
  std::span<const VpkEntry> entries;
};

/// The records of one family.
struct VpkLibrary {
  std::string_view name;
  std::span<const VpkMeta* const> metas;
  std::span<const VpkMacro> macros;
};

/// Null when there is none of that name.
const VpkMeta* vpk_get_meta_by_name(const VpkLibrary& library, std::string_view name);

enum VpkResult : int32_t {
  kVpkOk = 0,
  kVpkOldVersion = static_cast<int32_t>(0x82010401),
  kVpkBadRefer = static_cast<int32_t>(0x82010403),
  kVpkTooDeep = static_cast<int32_t>(0x82010404),
  kVpkNoTerminator = static_cast<int32_t>(0x82010406),
  kVpkTooShort = static_cast<int32_t>(0x82010407),
  kVpkFull = static_cast<int32_t>(0x82010440),
  kVpkNotWritten = static_cast<int32_t>(0x82010445),
};

struct VpkOptions {
  std::string_view separator = "\n";  // in front of each line but the first one
  char indent = ' ';                  // four of them for each level
  bool has_names = true;              // else there are only values
  bool has_version = false;           // "V2" behind the head line
};

/// What could be printed, also where something could not.
struct VpkPrinted {
  VpkResult result = kVpkOk;
  std::string text;
  std::string error;
};
/// `room` limits the text. Fields that are newer than the version are left out; 0 is the current
/// one.
VpkPrinted vpk_print_record(const VpkMeta& meta, ByteView record, size_t room,
                            int cut_off_version = 0, const VpkOptions& options = {});
/// The same to an open stream; no text comes back.
VpkPrinted vpk_print_record(const VpkMeta& meta, ByteView record, std::FILE* stream,
                            int cut_off_version = 0, const VpkOptions& options = {});
/// Of one element that is neither a struct nor a union. `bytes` hold all of it.
std::string vpk_value_text(const VpkEntry& entry, ByteView bytes);

/// Empty when the group has no name for the value.
std::string_view vpk_find_macro_name(const VpkMacroGroup& group, int64_t value);

}  // namespace pelmo::bus
