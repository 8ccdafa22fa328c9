#include "ui/host_services.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>

#include "base/exit_hook.h"
#include "base/log.h"
#include "base/redact.h"
#include "codec/encoding.h"
#include "platform/error.h"
#include "platform/low_memory.h"
#include "platform/named_memory.h"
#include "platform/process.h"
#include "platform/screen.h"
#include "ui/engine.h"

namespace pelmo {
namespace {

class QMFUILoger final : public Vandu::ILogger {
 public:
  void SetLevel(uint32_t level) override { level_ = level; }
  uint32_t GetLevel() override { return level_; }
  void WriteLog(const char16_t* text, int32_t level) override {
    if (text != nullptr && level < 2) ORVA_LOG(kTrace, "{}", Redact(WideToUtf8(text)));
  }

 private:
  std::atomic<uint32_t> level_ = 0;  // only kept for the engine
};

class CDefaultAllocImpl final : public Vandu::IAlloc {
 public:
  void* Alloc(const size_t& size) override { return std::malloc(size); }
  void Dealloc(void* block, size_t) override { std::free(block); }
};

class CDefaultSysAPIManager final : public Vandu::ISystemApiManager {
 public:
  int32_t ClipCursor(const Vandu::RECT* area) override {
    if (area == nullptr) return platform::FreeCursor();
    return platform::ClipCursor({area->left, area->top, area->right, area->bottom});
  }
  /// Does nothing: another program shows the windows and their cursors.
  uint64_t SetCursor(uint64_t, uint32_t) override { return 0; }
};

class CDefaultAudioPlayer final : public Vandu::IAudioPlayer {
 public:
  int32_t Operation1(uintptr_t) override { return 0; }
  int32_t Operation2(uintptr_t) override { return 0; }
  void Operation3(uintptr_t) override {}
};

template <typename Service>
Service* TheOne() {
  static Service& service = *new Service;
  return &service;
}

/// Publishes the address of the services for the engine. The address takes four bytes, so the
/// services must lie in the lowest 4 GB of memory.
class PublishedSetting {
 public:
  PublishedSetting() {
    const std::string name = std::to_string(platform::CurrentProcessId()) + "QMF_Share_Mem";
    memory_ = platform::NamedMemory::Create(name, sizeof(uint32_t));
    if (!memory_) {
      error_ = platform::LastError();
      std::printf("Could not open file mapping object (%u).\n", error_);
      return;
    }
    void* place = platform::AllocateLowMemory(sizeof(QMFUISetting));
    if (place == nullptr) {
      error_ = platform::LastError();
      std::printf("Could not map view of file (%u).\n", error_);
      memory_.reset();
      return;
    }
    setting_ = new (place) QMFUISetting;
    Write(static_cast<uint32_t>(reinterpret_cast<uintptr_t>(place)));
    AtLibraryExit(ExitStep::kCloseServices, [this] { memory_.reset(); });
  }

  QMFUISetting* setting() const { return setting_; }
  uint32_t error() const { return error_; }

  /// The only object of the process.
  static const PublishedSetting& Instance() {
    static PublishedSetting& published = *new PublishedSetting;
    return published;
  }

 private:
  void Write(uint32_t address) { std::memcpy(memory_->bytes().data(), &address, sizeof(address)); }

  std::unique_ptr<platform::NamedMemory> memory_;
  QMFUISetting* setting_ = nullptr;
  uint32_t error_ = 0;
};

}  // namespace

QMFUISetting* QMFUISetting::Instance() { return PublishedSetting::Instance().setting(); }
uint32_t QMFUISetting::PublishError() { return PublishedSetting::Instance().error(); }

Vandu::ILogger* QMFUISetting::QueryLogger() { return TheOne<QMFUILoger>(); }
Vandu::IAlloc* QMFUISetting::QueryAlloc() { return TheOne<CDefaultAllocImpl>(); }
Vandu::IAudioPlayer* QMFUISetting::QueryAudioPlayer() { return TheOne<CDefaultAudioPlayer>(); }
Vandu::ISystemApiManager* QMFUISetting::QuerySystemApiManager() {
  return TheOne<CDefaultSysAPIManager>();
}

Vandu::IUIScriptManager* QMFUISetting::QueryScriptManager() {
  ScopedCriticalSection lock(lock_);
  // The engine never deletes its only script manager, even after a release.
  if (script_manager_ == nullptr) {
    script_manager_ = TVanduPtr<Vandu::IUILuaScriptManager>().get();
  }
  return script_manager_;
}

Vandu::ICommonFileSys* QMFUISetting::QueryFileSys() { return TheOne<QMFUIFileSys>(); }
void QMFUISetting::ReleaseArchive() { TheOne<QMFUIFileSys>()->ReleaseArchive(); }

}  // namespace pelmo
