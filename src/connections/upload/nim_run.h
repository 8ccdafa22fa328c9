// The state that the steps of one upload share: its stop signal and its failure.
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

  /// Whether the upload has been cancelled. Records the cancel as the failure's reason, with the
  /// step `where` that noticed it.
  bool IsCanceled(std::string_view where) const;
  /// Sets the reason of the failure, unless the upload was cancelled: that stays the reason.
  void SetErrorCode(NimError code) const;
  // Both answer false.
  bool SetError(std::string_view message) const;
  bool Fail(NimError code, std::string_view message) const;
};

}  // namespace pelmo
