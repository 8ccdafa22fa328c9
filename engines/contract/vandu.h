// The interface between the library and the UI engine. Both are shared objects of one process that
// may be built at different times: so the order of the operations in each class must never change.
//
// Every operation of the engine answers zero unless a class of the engine says otherwise. Wide
// texts are UTF-16. All operations are called on the thread that calls `OrvaFireEvents`.
#pragma once

#include <cstdarg>
#include <cstddef>
#include <cstdint>

struct lua_State;

namespace pelmo::vfs {
struct VFSFileInfo;
}

namespace Vandu {

using i32 = std::int32_t;
using u32 = std::uint32_t;
using f32 = float;
using u8 = std::uint8_t;
using WCHAR = char16_t;
using LPCWSTR = const char16_t*;
using LPWSTR = char16_t*;

/// The number of an X11 window that the engine has made; 0 for none.
enum class HWND : std::uint64_t {};

// Values that scripts pass on without looking into them. Each is a type of its own in the scripts.
struct LPCTSTR {
  const char16_t* text = nullptr;
};
struct LPCSTR {
  LPCSTR(const char* value = nullptr) : text(value) {}
  const char* text;
};
struct LPBYTE {
  const u8* bytes = nullptr;
};
struct LPVOID {
  void* value = nullptr;
};
struct HIMAGELIST {
  void* value = nullptr;
};

struct RECT {
  i32 left = 0, top = 0, right = 0, bottom = 0;
};
struct POINT {
  i32 x = 0, y = 0;
};
struct SIZE {
  i32 cx = 0, cy = 0;
};
struct POINTS {
  std::int16_t x = 0, y = 0;
};
struct LPPOINT {
  POINT* point = nullptr;
};

// Types that only the engine defines.
struct byte;
struct CLuaVariant;
struct IImage;
struct IInnerMsgDispatch;
struct IPavoLayer;
struct IPavoRegion;
struct IPavoScene;
struct IPavoSceneUpdate;
struct IUIAudioManager;
struct IWebBrowser2;
struct LOGFONT;
struct PENINFO;
struct VARIANT;
struct LPSCROLLINFO {
  void* value = nullptr;
};
struct ArgumentList {
  std::va_list values;
};

struct EXTEXTLAYERINFO;
struct TEXTEFFECTINFO;
using LPEXTEXTLAYERINFO = EXTEXTLAYERINFO*;
using LPTEXTEFFECTINFO = TEXTEFFECTINFO*;

#define RECORD(name) struct name {
#define FIELD(type, name) type name{};
#define ARRAY(type, name, count) type name[count]{};
#define TEXT(name, size) char name[size]{};
#define END_RECORD() \
  }                  \
  ;
#include "contract/vandu_records.inc"
#undef RECORD
#undef FIELD
#undef ARRAY
#undef TEXT
#undef END_RECORD

// The engine's classes

template <typename Result>
Result Nothing() {
  return Result();
}

#define CLASS(name, base) class name;
#define CLASS_2(name, base, second) class name;
#define OPERATION(...)
#define INHERITED(...)
#define END_CLASS()
#include "contract/vandu_classes.inc"
#undef CLASS
#undef CLASS_2
#undef OPERATION
#undef END_CLASS

/// Stands for the base of a class that has none.
class None {};

#define CLASS(name, base)    \
  class name : public base { \
   protected:                \
    ~name() = default;       \
                             \
   public:
#define CLASS_2(name, base, second)         \
  class name : public base, public second { \
   protected:                               \
    ~name() = default;                      \
                                            \
   public:
#define OPERATION(result, name, arguments, ...) \
  virtual result name arguments { return Nothing<result>(); }
#define END_CLASS() \
  }                 \
  ;
#include "contract/vandu_classes.inc"
#undef CLASS
#undef CLASS_2
#undef OPERATION
#undef INHERITED
#undef END_CLASS

/// Runs the scripts. There is one in a process.
class IUILuaScriptManager : public IComponent, public IUIScriptManager {
 public:
  /// Null before `Initialize`, and after `UnInitialize`.
  virtual lua_State* GetLuaState() { return nullptr; }

 protected:
  ~IUILuaScriptManager() = default;
};

// How the library gets the engine's objects. The engine exports, under its plain name,
//
//   ComponentFactory* CreateComponent(std::uint32_t component, std::uint32_t);

class ComponentFactory {
 public:
  /// Null for a class that the engine does not have. The path may be null.
  virtual IComponent* CreateInstance(u32 class_number, LPCWSTR configuration_path) = 0;
  /// Zero: the caller calls `Free`(0).
  virtual i32 ReleaseInstance(IComponent* component) = 0;

 protected:
  ~ComponentFactory() = default;
};

inline constexpr u32 kComponentFactory = 361;
inline constexpr u32 kUILib = 186;               // IUILib
inline constexpr u32 kUIConfig = 771;            // IUIConfig
inline constexpr u32 kUILuaScriptManager = 785;  // IUILuaScriptManager

using CreateComponentFunction = ComponentFactory*(u32 component, u32 zero);

// The services that the library offers to the engine. The engine finds the `ISetting` through a
// named memory, whose name is the process's number followed by "QMF_Share_Mem". Its four bytes are
// the address of the `ISetting`.

class ILogger {
 public:
  virtual void SetLevel(u32 level) = 0;
  virtual u32 GetLevel() = 0;
  /// Levels from 2 on are dropped.
  virtual void WriteLog(LPCWSTR text, i32 level) = 0;

 protected:
  ~ILogger() = default;
};

/// The engine implements this to be told of its downloads.
class IDownloadObserver {
 public:
  virtual void Reserved() {}
  /// `result` 0: the file is at `cache_path`.
  virtual void OnDownloadFinished(LPCWSTR cache_path, u32 download_id, u32 result) = 0;
  virtual void OnFileFound(LPCWSTR folder, const pelmo::vfs::VFSFileInfo* file, u32 zero) = 0;

 protected:
  ~IDownloadObserver() = default;
};

class ICommonFileSys {
 public:
  virtual u32 OpenFile(LPCWSTR path) = 0;  // 0xFFFFFFFF: there is none
  virtual u32 ReadFile(u32 file, void* buffer, u32 size) = 0;
  virtual u32 GetFileSize(u32 file) = 0;
  virtual void CloseFile(u32 file) = 0;
  virtual void AddDownloadObserver(IDownloadObserver* observer) = 0;
  virtual void RemoveDownloadObserver(IDownloadObserver* observer) = 0;
  virtual bool DownloadFile(LPCWSTR url, u32* download_id, u32* flag) = 0;
  virtual u32 FindFiles(LPCWSTR folder, LPCWSTR extension, bool recursive) = 0;

 protected:
  ~ICommonFileSys() = default;
};

class IAlloc {
 public:
  virtual void* Alloc(const std::size_t& size) = 0;
  virtual void Dealloc(void* block, std::size_t size) = 0;

 protected:
  ~IAlloc() = default;
};

class ISystemApiManager {
 public:
  virtual ~ISystemApiManager() = default;
  virtual i32 ClipCursor(const RECT* area) = 0;  // null: anywhere
  virtual std::uint64_t SetCursor(std::uint64_t cursor, u32 number) = 0;
};

class IAudioPlayer {
 public:
  virtual i32 Operation1(std::uintptr_t value) = 0;
  virtual i32 Operation2(std::uintptr_t value) = 0;
  virtual void Operation3(std::uintptr_t value) = 0;

 protected:
  ~IAudioPlayer() = default;
};

/// Each operation answers the same object every time.
class ISetting {
 public:
  virtual ILogger* QueryLogger() = 0;
  virtual IUIScriptManager* QueryScriptManager() = 0;
  virtual ICommonFileSys* QueryFileSys() = 0;
  virtual IAlloc* QueryAlloc() = 0;
  virtual ISystemApiManager* QuerySystemApiManager() = 0;
  virtual IAudioPlayer* QueryAudioPlayer() = 0;

 protected:
  ~ISetting() = default;
};

}  // namespace Vandu
