/*
 * Loads and starts libcurl once, on the first call of Curl, and cleans it up at most once, only if
 * it had started.
 */
#include "http/curl_library.h"

#include <atomic>

#include "base/log.h"
#include "http/easy_transfer.h"
#include "tasks/stop.h"

namespace pelmo {
namespace {

std::atomic<bool> is_open = false;

CurlLibrary Open() {
  const CountTransfer opening;  // the end of the process waits for it
  // The empty table is kept for good, since Curl opens only once.
  if (IsStopping()) return {};
  const CurlLibrary curl = LoadCurl();
  if (!curl.curl_global_init_mem) return ORVA_FAIL(curl, "[Curl]Open, there is no libcurl");
  is_open = StartCurl(curl) == CURLE_OK;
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
