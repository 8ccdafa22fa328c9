// Loads a picture for a game, from a file or from the web.
#pragma once

#include <cstdint>
#include <string>

#include "orva/result.h"

namespace pelmo {

struct ImageRequest {
  std::string path;  // of a file, or a web address
  bool from_web = false;
  uint32_t width = 0;  // 0: as it is
  uint32_t height = 0;
  std::string user_data;
};

/// Waits until the picture is loaded, and fires an `OrvaGetImageDataResult`.
void DoGetImageData(const ImageRequest& request);

}  // namespace pelmo
