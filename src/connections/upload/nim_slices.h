// Sends the slices that the object store does not hold yet, two at a time.
#pragma once

#include <cstdint>
#include <istream>
#include <string>
#include <vector>

#include "upload/nim_run.h"
#include "upload/nim_sha_cache.h"

namespace pelmo {

struct NimSlice {
  uint64_t offset = 0;
  uint32_t size = 0;
};

struct NimSliceProgress {
  std::string session;
  std::string sha;  // of the whole content
  std::vector<NimSlice> slices;
  uint64_t total = 0;
  uint64_t stored = 0;  // bytes that the store holds
};

/// `file` is the state in which the digests were taken: once it has changed, nothing more is sent.
bool SendFileSlice(const NimRun& run, std::istream& stream, const NimFileState& file,
                   NimSliceProgress* progress);

}  // namespace pelmo
