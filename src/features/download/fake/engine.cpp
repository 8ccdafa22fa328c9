#include "download/fake/engine.h"

#define EXPORT extern "C" __attribute__((visibility("default")))

EXPORT Vandu::IDownloadObject* CreateDownloadObject() {
  static pelmo::FakeEngine& engine = *new pelmo::FakeEngine;
  return &engine;
}

EXPORT void SetDownloadProxy(Vandu::IDownloadObject* object, const char* address,
                             const char* user_name, const char* password) {
  static_cast<pelmo::FakeEngine*>(object)->SetProxy(std::string(address) + " " + user_name + " " +
                                                    password);
}

EXPORT void GetReportedSizes(Vandu::IDownloadObject* object, std::uint64_t* downloaded,
                             std::uint64_t* total) {
  const std::uint64_t size = static_cast<pelmo::FakeEngine*>(object)->size;
  if (size != 0) *downloaded = *total = size;
}
