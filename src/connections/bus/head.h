// Addresses of the bus, and the head that every package begins with. docs/bus.md has the formats.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>

#include "bus/error.h"

namespace pelmo::bus {

#define MLANE_MACRO(name, value, description) inline constexpr int32_t name = value;
#include "bus/head_macros.inc"
#undef MLANE_MACRO

#pragma pack(push, 1)

struct MlaneTimeStampInternal {
  int64_t Sec;
  uint32_t USec;
  uint32_t Cumm;
};

struct TDataHeadExt {
  uint8_t Route;
  int8_t IsDyed;
  int32_t DyedID;
  int32_t RouteAddr[MLANE_FORWARD_MAX_ROUTE];
};

struct TSynHeadExt {
  uint8_t SynFlag;
  uint8_t Reserve;
};

struct TSynHeadExtV2 {
  uint8_t SynFlag;
  uint32_t Ip;
  uint16_t Port;
  uint64_t Reserve;
};

/// `Cmd` selects the member.
union TheadExt {
  TDataHeadExt DataHead;    // MLANE_HEAD_CMD_TRANSFER_DATA
  TSynHeadExtV2 SynHeadV2;  // MLANE_HEAD_CMD_HANDSHAKE_CLI_SYN_V2
  TSynHeadExt SynHead;      // all others
};

struct MlaneHead {
  uint8_t Ver;
  uint8_t HeadLen;
  int16_t CheckSum;
  int32_t BodyLen;
  int32_t Dst;
  int32_t Src;
  int32_t Seq;
  uint8_t Flag;
  uint8_t Cmd;
  int32_t RecvSeq;
  TheadExt ExtHead;
  MlaneTimeStampInternal TimeStamp;
  int32_t ExtendFlag;
};

#pragma pack(pop)

inline constexpr size_t kMaxEncodedHead = 180;
/// Where the head of a package has its flags, by which a reader recognises a filler.
inline constexpr size_t kFlagOffset = 20;

/// The size of the encoded head; 0 when it has more addresses than a head can carry.
size_t mlane_head_size(const MlaneHead& head);
/// Also fills the head's own `Ver`, `HeadLen` and `CheckSum`.
MlaneResult mlane_encode_head(MlaneHead& head, std::span<std::byte> buffer);
/// Reads a head from the beginning of `bytes`. On failure some of its fields are filled.
MlaneResult mlane_decode_head(MlaneHead& head, std::span<const std::byte> bytes);

/// The package that fills the end of a queue when the next real one doesn't fit there.
std::span<const std::byte, 48> CounterfeitPackage();

/// With bit 0 of `flags` the package gets a number under which the log follows it; with bit 1 it
/// takes over the number of the package `reference`.
void mlane_dye_pkg(MlaneHead& head, const MlaneHead* reference, int flags);
/// Tells the log where such a package has passed.
void mlane_log_dyedpkg(const MlaneHead& head, const char* operation);

std::string mlane_addr_to_text(int32_t address);
/// The name of an address. Nothing defines names for addresses, so this answers an empty text and
/// logs that.
std::string mlane_addr_ntoa(int32_t address);

}  // namespace pelmo::bus
