// The host of the library's own windows, which the UI engine and its scripts show.
//
// The scripts lie in the archive "Vandu\qmf_ui.vfs" beside the library. Everything here runs on the
// thread that drives the library, and scripts call back on it. After `Uninitialize` every operation
// does nothing.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "contract/vandu.h"

namespace pelmo {

/// Gets the calls that scripts make with `SendToCpp`.
class IQmfUIObserver {
 public:
  virtual void OnLuaCall(uint32_t number, std::string& text) = 0;

 protected:
  ~IQmfUIObserver() = default;
};

/// The part of the host that scripts can use. Scripts rely on the names and their order.
class IQmf_ui {
 public:
  /// Starts the host, once in a process. False when there is no engine, or the scripts can't run.
  /// Without shared memory this returns true, but no window can be shown.
  virtual bool Init() = 0;
  virtual void Uninitialize() = 0;
  /// Runs one step. `now` is in milliseconds.
  virtual void Update(double now) = 0;
  /// Runs the start-up scripts once more.
  virtual void InitUI() = 0;
  virtual Vandu::IUILib* GetUILib() = 0;
  virtual void AddLuaListener(uint32_t event_id, const char* function) = 0;
  virtual void RemoveLuaListener(uint32_t event_id, const char* function) = 0;
  /// Deletes a control with the next step, since a script may be using it now.
  virtual void DelayDeleteCtrl(uint32_t control_id) = 0;
  virtual Vandu::HWND number_to_hwnd(int64_t number) = 0;
  virtual void AddInterval(const char* function, uint32_t interval, uint32_t user_data) = 0;
  virtual void RemoveInterval(const char* function, uint32_t user_data) = 0;
  virtual bool SendToLua(uint32_t event_id, const char* text) = 0;
  virtual Vandu::RECT GetWindowsTaskbarPosition() = 0;
  virtual void AddObserver(std::weak_ptr<IQmfUIObserver> observer) = 0;
  virtual void SendToCpp(uint32_t number, const char* text) = 0;
  virtual void SetControlParent(uint32_t custom_id, Vandu::HWND parent, Vandu::RECT area) = 0;
  /// Calls a global Lua function, such as "utility.open_browser", with one text.
  virtual bool ExecuteLua(const std::string& function, const std::string& text) = 0;

 protected:
  ~IQmf_ui() = default;
};

class Qmf_ui final : public IQmf_ui {
 public:
  Qmf_ui();
  Qmf_ui(const Qmf_ui&) = delete;
  Qmf_ui& operator=(const Qmf_ui&) = delete;

  bool Init() override;
  void Uninitialize() override;
  void Update(double now) override;
  void InitUI() override;
  Vandu::IUILib* GetUILib() override;
  void AddLuaListener(uint32_t event_id, const char* function) override;
  void RemoveLuaListener(uint32_t event_id, const char* function) override;
  void DelayDeleteCtrl(uint32_t control_id) override;
  Vandu::HWND number_to_hwnd(int64_t number) override;
  void AddInterval(const char* function, uint32_t interval, uint32_t user_data) override;
  void RemoveInterval(const char* function, uint32_t user_data) override;
  bool SendToLua(uint32_t event_id, const char* text) override;
  Vandu::RECT GetWindowsTaskbarPosition() override;
  void AddObserver(std::weak_ptr<IQmfUIObserver> observer) override;
  void SendToCpp(uint32_t number, const char* text) override;
  void SetControlParent(uint32_t custom_id, Vandu::HWND parent, Vandu::RECT area) override;
  bool ExecuteLua(const std::string& function, const std::string& text) override;

 private:
  struct Pimpl;

  bool LoadScriptFile();

  /// Each operation holds a reference, since a script may call `Uninitialize` meanwhile.
  std::shared_ptr<Pimpl> pimpl_;
};

/// The only host of the process. The first call creates it, and must come from the thread that
/// drives the library.
IQmf_ui* GetQMFUI();

// Functions of the scripts

void Log(const char* text, bool is_error);
/// Runs a script, once in a process. Also returns true for a script that has failed before.
bool Require(const char* path);
/// Runs every "desc.lua" below the scripts' root folder.
void LoadDesc();

}  // namespace pelmo
