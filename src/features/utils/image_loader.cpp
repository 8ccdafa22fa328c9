#include "utils/image_loader.h"

#include "base/catch_all.h"
#include "base/log.h"
#include "core/image.h"
#include "core/operation.h"
#include "http/http_client.h"
#include "orva/callback_mgr.h"
#include "orva/utils.h"
#include "platform/file.h"

namespace pelmo {
namespace {

OrvaResult ReadFromWeb(const std::string& url, std::string* bytes) {
  HttpClientRequest request;
  request.type = HttpClientRequest::kGet;
  request.url = url;
  HttpClientResponse response;
  if (!OrvaHttpClient::Instance().PerformHttpRequest(request, &response) || !response.IsSuccess()) {
    return ORVA_FAIL(kErrorUtilsImageDownloadFail, "[OrvaUtils]DoGetImageData, error code = [{}]",
                     response.code);
  }
  *bytes = std::move(response.body);
  return kSuccess;
}

OrvaResult ReadFromFile(const std::string& path, std::string* bytes) {
  std::optional<std::string> content = platform::ReadWholeFile(path, INT32_MAX);
  if (!content) {
    return ORVA_FAIL(kErrorUtilsImageOpenLocalFail, "[OrvaUtils]DoGetImageData, open file fail");
  }
  if (content->empty()) {
    return ORVA_FAIL(kErrorUtilsImageOpenLocalFail, "[OrvaUtils]DoGetImageData, error file size");
  }
  *bytes = std::move(*content);
  return kSuccess;
}

bool CanResize(const OrvaImageData& image, const ImageRequest& request) {
  double width = request.width != 0 ? request.width : image.width;
  double height = request.height != 0 ? request.height : image.height;
  return height <= INT32_MAX && 4 * width <= INT32_MAX && 4 * width * height <= INT32_MAX;
}

OrvaResult Resize(const ImageRequest& request, OrvaImageData* image) {
  if (!CanResize(*image, request)) {
    return ORVA_FAIL(kErrorUtilsImageResizeParameterInvalid,
                     "[OrvaUtils]DoGetImageData, resize image parameter invalid");
  }
  bool same_width = request.width == 0 || request.width == image->width;
  bool same_height = request.height == 0 || request.height == image->height;
  if (same_width && same_height) return kSuccess;

  OrvaImageData resized;
  OrvaResult result =
      OrvaImageProcessHelper::ResizeImage(*image, &resized, request.width, request.height);
  if (result != kSuccess) {
    return ORVA_FAIL(result, "[OrvaUtils]DoGetImageData, resize image fail");
  }
  *image = std::move(resized);
  return kSuccess;
}

OrvaResult Load(const ImageRequest& request, OrvaImageData* image) {
  std::string bytes;
  OrvaResult result =
      request.from_web ? ReadFromWeb(request.path, &bytes) : ReadFromFile(request.path, &bytes);
  if (result != kSuccess) {
    return ORVA_FAIL(result, "[OrvaUtils]DoGetImageData, read image buffer fail");
  }
  result = OrvaImageProcessHelper::ReadImage(bytes, image);
  if (result != kSuccess) {
    return ORVA_FAIL(result, "[OrvaUtils]DoGetImageData, parse image information fail");
  }
  return Resize(request, image);
}

bool CopyTo(OrvaGetImageDataResult* event, const OrvaImageData& image) {
  if (!event->pixels.Assign(reinterpret_cast<const unsigned char*>(image.pixels.data()),
                            static_cast<uint32_t>(image.pixels.size()))) {
    return false;
  }
  event->width = image.width;
  event->height = image.height;
  event->row_bytes = image.row_bytes;
  event->bit_depth = image.bit_depth;
  event->format = image.format;
  return true;
}

}  // namespace

void DoGetImageData(const ImageRequest& request) {
  auto event = NewEvent<OrvaGetImageDataResult>(request.user_data);
  event->result = kErrorUtilsImageBufferAllocateFail;  // unless there is memory for the picture
  CatchAll("[OrvaUtils]DoGetImageData", [&] {
    OrvaImageData image;
    const OrvaResult result = Load(request, &image);
    if (result != kSuccess || CopyTo(event.get(), image)) event->result = result;
  });
  CallbackMgr::Instance().FireEvent(std::move(event));
}

}  // namespace pelmo
