// A way to store saves in the cloud. Most games keep them in a work, one in the storage service.
#pragma once

#include <cstdint>

#include "orva/remote_storage.h"

namespace pelmo {

class SavesRoute {
 public:
  virtual ~SavesRoute() = default;

  // The runs. Only one of them is called at a time, on a worker that it blocks until it has filled
  // in the result. They return false when the run was cancelled; then no event follows.
  virtual bool CheckStatus(StorageBeginSyncResult* result) = 0;
  virtual bool Download(StorageDownloadResult* result) = 0;
  virtual bool Upload(StorageUploadResult* result) = 0;

  /// The number of bytes that count against the player's quota. May be called on any thread.
  virtual uint64_t GetUsedSize() const = 0;
};

}  // namespace pelmo
