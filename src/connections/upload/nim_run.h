// What the steps of one upload share.
#pragma once

#include <memory>
#include <stop_token>
#include <string_view>

#include "upload/nim_uploader.h"

namespace pelmo {

struct NimRun {
  const NimUploadRequest& request;
  const std::weak_ptr<NimListener> listener;
  const NimPatience patience;
  const std::stop_token stop;  // the caller's, or the library's
  NimFailure& failure;

  /// Notes it, and says where.
  bool IsCanceled(std::string_view where) const;
  /// That the upload was cancelled stays its reason.
  void SetErrorCode(NimError code) const;
  // Both answer false.
  bool SetError(std::string_view message) const;
  bool Fail(NimError code, std::string_view message) const;
};

}  // namespace pelmo
