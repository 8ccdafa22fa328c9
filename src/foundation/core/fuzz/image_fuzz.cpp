// Feeds the picture reader and the scaler with whatever a fuzzer comes up with (see
// CMakeLists.txt). The last two bytes are the size to scale to.
#include "codec/byte_reader.h"
#include "core/image.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace pelmo;
  if (size < 2) return 0;
  const std::string_view picture = ByteView(data, size - 2).text();
  OrvaImageData image, resized;
  if (OrvaImageProcessHelper::ReadImage(picture, &image) == kSuccess) {
    OrvaImageProcessHelper::ResizeImage(image, &resized, data[size - 2], data[size - 1]);
  }
  return 0;
}
