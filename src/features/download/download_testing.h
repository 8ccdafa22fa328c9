// Downloads for tests, on an engine that transfers nothing.
#pragma once

#include <gtest/gtest.h>

#include <string>

#include "codec/encoding.h"
#include "download/fake/engine.h"
#include "orva/download.h"
#include "platform/module.h"
#include "tasks/task_testing.h"

namespace pelmo {

class DownloadTest : public testing::Test {
 protected:
  DownloadTest() { downloads_.SetVanduDlPath(Utf8ToWide(ORVA_FAKE_ENGINE).c_str()); }

  static FakeEngine& LoadFakeEngine() {
    const auto create =
        platform::Module::Load(ORVA_FAKE_ENGINE)
            .Find<Vandu::CreateDownloadObjectFunction>(Vandu::kCreateDownloadObject);
    return static_cast<FakeEngine&>(*create());
  }

  void Finish(uint32_t engine_task, uint32_t bytes) {
    const Vandu::DownloadProgress whole{bytes, bytes, 0};
    engine_.call_back->OnDownloadTaskProgress(engine_task, Vandu::kDownloadFinished, &whole);
  }
  bool WaitForCall(const std::string& call) {
    return PumpUntil([&] { return engine_.Was(call); });
  }

  const std::string folder_ = testing::TempDir();
  Download_mgr& downloads_ = Download_mgr::Instance();
  FakeEngine& engine_ = LoadFakeEngine();
};

}  // namespace pelmo
