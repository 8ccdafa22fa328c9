// Finds stream files by a pattern.
#pragma once

#include <string>

#include "orva/storage.h"
#include "storage/stream_place.h"

namespace pelmo {

/// Adds the matching files to the event. The pattern is a regular expression in which "*" stands
/// for any text.
void DoListStreamFileImpl(const StreamPlace& place, const std::string& pattern,
                          AsyncListFileResult* event);

}  // namespace pelmo
