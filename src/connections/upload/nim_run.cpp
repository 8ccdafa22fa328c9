/*
 * Records why an upload failed in the `NimFailure` that the run refers to, which is how const
 * methods can write it and callers can return their false directly.
 */
#include "upload/nim_run.h"

#include "base/log.h"

namespace pelmo {

bool NimRun::IsCanceled(std::string_view where) const {
  if (!stop.stop_requested()) return false;
  ORVA_LOG(kTrace, "[NimUploader]{}", where);
  SetErrorCode(NimError::kCanceled);
  return true;
}

void NimRun::SetErrorCode(NimError code) const {
  // A cancel stays the code, though `SetError` still replaces the message.
  if (failure.code != NimError::kCanceled) failure.code = code;
}

bool NimRun::SetError(std::string_view message) const {
  ORVA_LOG(kError, "[NimUploader]{}", message);
  failure.message = message;
  return false;
}

bool NimRun::Fail(NimError code, std::string_view message) const {
  SetErrorCode(code);
  return SetError(message);
}

}  // namespace pelmo
