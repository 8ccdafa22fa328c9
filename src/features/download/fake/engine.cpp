#include "download/fake/engine.h"

extern "C" __attribute__((visibility("default"))) Vandu::IDownloadObject* CreateDownloadObject() {
  static pelmo::FakeEngine& engine = *new pelmo::FakeEngine;
  return &engine;
}
