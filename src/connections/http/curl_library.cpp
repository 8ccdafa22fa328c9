#include "http/curl_library.h"

#include <atomic>

#include "base/log.h"
#include "http/easy_transfer.h"
#include "platform/module.h"
#include "tasks/stop.h"

namespace pelmo {
namespace {

std::atomic<bool> is_open = false;

CurlLibrary Open() {
  const CountTransfer opening;  // the end of the process waits for it
  if (IsStopping()) return {};
  const platform::Module module = platform::Module::Load("libcurl.so.4");
  if (!module) return ORVA_FAIL(CurlLibrary(), "[Curl]Open, there is no libcurl");
  CurlLibrary curl;
#define CURL_FUNCTION(name) curl.name = module.Find<decltype(::name)>(#name);
#include "http/curl_functions.inc"
#undef CURL_FUNCTION
  is_open = curl.curl_global_init(CURL_GLOBAL_ALL) == CURLE_OK;
  return curl;
}

}  // namespace

const CurlLibrary& Curl() {
  static const CurlLibrary curl = Open();
  return curl;
}

void CleanUpCurl() {
  if (is_open.exchange(false)) Curl().curl_global_cleanup();
}

}  // namespace pelmo
