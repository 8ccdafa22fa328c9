/*
 * Describes the bus head and its nested records as constant tables, so that the record printer can
 * show a head field by field. The small templates derive type, offset and size from the structs
 * themselves, and the entries that need more than that are written out by hand. The tables build
 * on each other from the inside out: time stamp and extensions first, then the union of
 * extensions, then the head. At the end they are joined with the named constants into one library.
 * A change to the structs in bus/head.h has to be followed here when fields are added, renamed or
 * removed.
 */
#include "bus/log/head_meta.h"

#include <concepts>
#include <cstddef>

#include "bus/head.h"

namespace pelmo::bus {
namespace {

// Picks the type by size and sign, so a field that changes its width in the struct changes here
// without an edit. A size other than 1, 2 or 4 is taken for 64 bits.
template <std::integral T>
constexpr VpkType TypeOf() {
  constexpr bool kIsSigned = std::signed_integral<T>;
  switch (sizeof(T)) {
    case 1:
      return kIsSigned ? VpkType::kInt8 : VpkType::kUint8;
    case 2:
      return kIsSigned ? VpkType::kInt16 : VpkType::kUint16;
    case 4:
      return kIsSigned ? VpkType::kInt32 : VpkType::kUint32;
    default:
      return kIsSigned ? VpkType::kInt64 : VpkType::kUint64;
  }
}

template <typename T>
constexpr VpkEntry Field(std::string_view name, size_t offset, int version = 0) {
  return {name, version, TypeOf<T>(), offset, sizeof(T)};
}
// Name, type and offset come from the one field name and cannot drift apart. The optional argument
// is the version; __VA_OPT__ drops the comma when there is none.
#define FIELD(record, name, ...) \
  Field<decltype(record::name)>(#name, offsetof(record, name) __VA_OPT__(, ) __VA_ARGS__)

// A member of a union: the offset is 0 for each of them, and the selector's value decides which
// one is shown, from first to last with both included.
template <typename T>
constexpr VpkEntry Member(std::string_view name, const VpkMeta& meta, int first, int last) {
  return {.name = name,
          .version = 0,
          .type = VpkType::kStruct,
          .offset = 0,
          .unit_size = sizeof(T),
          .meta = &meta,
          .min_select = first,
          .max_select = last};
}

constexpr VpkEntry kTimeFields[] = {FIELD(MlaneTimeStampInternal, Sec),
                                    FIELD(MlaneTimeStampInternal, USec),
                                    FIELD(MlaneTimeStampInternal, Cumm)};
constexpr VpkMeta kTime{"MlaneTimeStampInternal", 0, 2, kTimeFields};

// RouteAddr is written out because TypeOf takes integers, not arrays. MLANE_FORWARD_MAX_ROUTE is
// its room, and refer points to Route, which tells how many entries are in use: the head with
// Route 1 in log_test.cpp prints one address.
constexpr VpkEntry kDataFields[] = {FIELD(TDataHeadExt, Route),
                                    FIELD(TDataHeadExt, IsDyed),
                                    FIELD(TDataHeadExt, DyedID),
                                    {.name = "RouteAddr",
                                     .version = 0,
                                     .type = VpkType::kInt32,
                                     .offset = offsetof(TDataHeadExt, RouteAddr),
                                     .unit_size = sizeof(int32_t),
                                     .count = MLANE_FORWARD_MAX_ROUTE,
                                     .refer = {offsetof(TDataHeadExt, Route), 1}}};
constexpr VpkMeta kData{"TDataHeadExt", 0, 2, kDataFields};

constexpr VpkEntry kSynFields[] = {FIELD(TSynHeadExt, SynFlag), FIELD(TSynHeadExt, Reserve)};
constexpr VpkMeta kSyn{"TSynHeadExt", 0, 2, kSynFields};

constexpr VpkEntry kSynV2Fields[] = {FIELD(TSynHeadExtV2, SynFlag), FIELD(TSynHeadExtV2, Ip),
                                     FIELD(TSynHeadExtV2, Port), FIELD(TSynHeadExtV2, Reserve)};
constexpr VpkMeta kSynV2{"TSynHeadExtV2", 0, 2, kSynV2Fields};

// The ranges do not overlap: command 0 selects DataHead, 1 to 99 SynHead and 100 SynHeadV2.
constexpr VpkEntry kExtensions[] = {
    Member<TSynHeadExt>("SynHead", kSyn, 1, 99),  // and for all other commands
    Member<TDataHeadExt>("DataHead", kData, 0, 0),
    Member<TSynHeadExtV2>("SynHeadV2", kSynV2, 100, 100)};
constexpr VpkMeta kExtension{"TheadExt", 0, 2, kExtensions};

// The order here is the order of the printed lines. ExtHead takes its selector from Cmd, whose
// offset counts from the start of the head and not of the union. RecvSeq carries version 1,
// TimeStamp and ExtendFlag version 2; the others have 0.
constexpr VpkEntry kHeadFields[] = {FIELD(MlaneHead, Ver),
                                    FIELD(MlaneHead, HeadLen),
                                    FIELD(MlaneHead, CheckSum),
                                    FIELD(MlaneHead, BodyLen),
                                    FIELD(MlaneHead, Dst),
                                    FIELD(MlaneHead, Src),
                                    FIELD(MlaneHead, Seq),
                                    FIELD(MlaneHead, Flag),
                                    FIELD(MlaneHead, Cmd),
                                    FIELD(MlaneHead, RecvSeq, 1),
                                    {.name = "ExtHead",
                                     .version = 0,
                                     .type = VpkType::kUnion,
                                     .offset = offsetof(MlaneHead, ExtHead),
                                     .unit_size = sizeof(TheadExt),
                                     .meta = &kExtension,
                                     .selector = {offsetof(MlaneHead, Cmd), 1}},
                                    {.name = "TimeStamp",
                                     .version = 2,
                                     .type = VpkType::kStruct,
                                     .offset = offsetof(MlaneHead, TimeStamp),
                                     .unit_size = sizeof(MlaneTimeStampInternal),
                                     .meta = &kTime},
                                    FIELD(MlaneHead, ExtendFlag, 2)};

constexpr VpkMeta kHead{"MlaneHead", 0, 2, kHeadFields};

// Holds addresses, which is fine because the tables are constants that last as long as the
// program.
constexpr const VpkMeta* kMetas[] = {&kHead, &kTime, &kExtension, &kData, &kSyn, &kSynV2};

// Each entry of the included list becomes one row, with the constant's name as text beside its
// value. The macro has to be defined before the include and is removed after it.
#define MLANE_MACRO(name, value, description) {#name, value, description},
constexpr VpkMacro kMacros[] = {
#include "bus/head_macros.inc"
};
#undef MLANE_MACRO

}  // namespace

// A const object would be private to this file; the extern declaration in the header makes it
// visible to others.
const VpkLibrary kMlaneHeadLibrary{kHead.name, kMetas, kMacros};

}  // namespace pelmo::bus
