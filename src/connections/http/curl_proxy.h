// Puts proxies on libcurl's transfers: the one that the library was given, or the machine's own.
#pragma once

#include <curl/curl.h>

#include <string>

namespace pelmo {

/// The proxy of the transfer settings. False when there is none, or when libcurl refuses it.
bool SetCurlProxy(CURL* easy, const std::string& url);

/// The machine's proxy for the address, if any. Finding it may take ten seconds the first time.
void SetSystemProxy(CURL* easy, const std::string& url);

}  // namespace pelmo
