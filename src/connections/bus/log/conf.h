// How a log is set up: categories, each with what it takes, how its lines look and where they go.
#pragma once

#include <cstdint>
#include <string>
#include <variant>
#include <vector>

#include "bus/log.h"

namespace pelmo::bus {

/// From the most severe priority to the least; `KLG_PRIORITY_NULL` is no bound.
struct KLGWindow {
  int PriorityHigh = KLG_PRIORITY_NULL;
  int PriorityLow = KLG_PRIORITY_NULL;

  bool Accepts(int priority) const {
    return (PriorityHigh == KLG_PRIORITY_NULL || priority >= PriorityHigh) &&
           (PriorityLow == KLG_PRIORITY_NULL || priority <= PriorityLow);
  }
};

/// Takes numbers from `Start` on, `Count` of them, and of these the ones whose rest by `Mod` is
/// from `ModStart` on, `ModCount` of them. A count or `Mod` of 0 is no condition.
struct IntFilter {
  uint32_t Start = 0;
  uint32_t Count = 0;
  uint16_t Mod = 0;
  uint16_t ModStart = 0;
  uint16_t ModCount = 0;

  bool Accepts(uint32_t value) const {
    return (Mod == 0 || ModCount == 0 ||
            (value % Mod >= ModStart && value % Mod < uint32_t{ModStart} + ModCount)) &&
           (Count == 0 || value - Start < Count);
  }
};

struct KLGFilter {
  IntFilter IDFilter;
  IntFilter ClsFilter;
};

/// A record has to pass one of them, if there are any.
using KLGFilterVec = std::vector<KLGFilter>;
bool Accepts(const KLGFilterVec& filters, uint32_t id, uint32_t cls);

/// A file, which begins anew or makes place for another one when it is full.
struct KLGDevFile {
  std::string Pattern;        // a path, with the conversions of `strftime`
  uint32_t BuffSize = 0;      // bytes that may wait for `SyncTime`
  uint32_t SizeLimit = 0;     // 0: 4,200,000,000
  uint32_t Precision = 0;     // seconds after which the pattern may give another name
  uint32_t MaxRotate = 0;     // files PATH, PATH.1, PATH.2; 0: ever more
  uint32_t SyncTime = 0;      // seconds between two flushes
  bool NoFindLatest = false;  // else goes on with the file that was written last
  bool RotateStick = false;   // the newest file is always PATH itself
  bool DropBinaryHead = false;
};

/// A stream to "tcp://HOST:PORT", or packets to "udp://HOST:PORT".
struct KLGDevNet {
  std::string Url;
  uint32_t BuffSize = 0;  // most bytes of one record; 0: 10,240,000
  uint32_t SendBuff = 0;  // of the socket
  bool AutoReconnect = false;
  uint32_t MaxRetry = 0;     // reconnections in all; 0: no limit
  uint32_t ConnTimeout = 0;  // ms
  uint32_t SendTimeout = 0;  // ms
};

/// A ring in shared memory. The next process that opens it writes its content to a file.
struct KLGDevMem {
  bool enable = true;
  std::string uri;  // "hsx-data://1/log:ring/a/b"
  uint32_t BuffSize = 0;
  std::string Pattern;     // of that file
  uint32_t SizeLimit = 0;  // of that file, at least 10,000,000
};

enum KLGStdType { KLG_TERM_STDERR = 0, KLG_TERM_STDOUT = 1 };

struct KLGDevTerm {
  KLGStdType StdType = KLG_TERM_STDERR;
};

struct KLGDevElement {
  KLGFilterVec FilterVec;
  std::variant<KLGDevFile, KLGDevNet> Device;
};

/// Several files and streams, each for the records that pass its filters.
struct KLGDevVec {
  std::vector<KLGDevElement> Elements;
};

/// Without one a category drops everything.
using KLGDevAny =
    std::variant<std::monostate, KLGDevFile, KLGDevNet, KLGDevMem, KLGDevTerm, KLGDevVec>;

struct KLGCategory {
  std::string Name;  // "a.b" is a child of "a"
  KLGWindow Window;
  KLGFilterVec Filter;
  bool LevelDispatch = false;  // records go to the parent, too
  bool MustSucc = false;       // in spite of `SuppressError`
  uint32_t MaxMsgSize = 8'192;
  std::string Format;      // of a line, see layout.h; empty: the message alone
  std::string ForwardCat;  // another category that gets all records
  KLGDevAny Device;
};

struct KLGConf {
  bool DelayInit = false;      // devices are opened with their first record
  bool SuppressError = false;  // a device that cannot be opened is tried again with each record
  std::vector<KLGCategory> CategoryList;
};

}  // namespace pelmo::bus
