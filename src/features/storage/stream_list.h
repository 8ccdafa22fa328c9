// Looks for stream files.
#pragma once

#include <string>

#include "orva/storage.h"
#include "storage/stream_place.h"

namespace pelmo {

/// Fills the event with those that match. "*" in the pattern stands for any text, all else is a
/// regular expression.
void DoListStreamFileImpl(const StreamPlace& place, const std::string& pattern,
                          AsyncListFileResult* event);

}  // namespace pelmo
