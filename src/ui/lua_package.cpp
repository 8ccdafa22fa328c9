#include "ui/lua_package.h"

#include <cstdlib>
#include <string>
#include <string_view>

#include "base/path.h"
#include "contract/vandu.h"
#include "platform/text.h"
#include "ui/account_switch_window.h"
#include "ui/login_window.h"
#include "ui/qmf_ui.h"
#include "ui/script/binder.h"

namespace pelmo {
namespace script {

// Names of the types in scripts

/// Types that scripts can only pass on.
#define ORVA_OPAQUE_TYPES(TYPE)                            \
  TYPE(Vandu::byte, "byte")                                \
  TYPE(Vandu::CLuaVariant, "CLuaVariant")                  \
  TYPE(Tick, "const")                                      \
  TYPE(Vandu::HIMAGELIST, "HIMAGELIST")                    \
  TYPE(Vandu::HWND, "HWND")                                \
  TYPE(Vandu::IImage, "IImage")                            \
  TYPE(Vandu::IInnerMsgDispatch, "IInnerMsgDispatch")      \
  TYPE(Vandu::IPavoLayer, "IPavoLayer")                    \
  TYPE(Vandu::IPavoRegion, "IPavoRegion")                  \
  TYPE(Vandu::IPavoScene, "IPavoScene")                    \
  TYPE(Vandu::IPavoSceneUpdate, "IPavoSceneUpdate")        \
  TYPE(Vandu::IUIAudioManager, "IUIAudioManager")          \
  TYPE(Vandu::IWebBrowser2, "IWebBrowser2")                \
  TYPE(Vandu::LOGFONT, "LOGFONT")                          \
  TYPE(Vandu::LPBYTE, "LPBYTE")                            \
  TYPE(Vandu::LPCSTR, "LPCSTR")                            \
  TYPE(Vandu::LPCTSTR, "LPCTSTR")                          \
  TYPE(Vandu::LPCWSTR, "LPCWSTR")                          \
  TYPE(Vandu::LPEXTEXTLAYERINFO, "LPEXTEXTLAYERINFO")      \
  TYPE(Vandu::LPPOINT, "LPPOINT")                          \
  TYPE(Vandu::LPSCROLLINFO, "LPSCROLLINFO")                \
  TYPE(Vandu::LPTEXTEFFECTINFO, "LPTEXTEFFECTINFO")        \
  TYPE(Vandu::LPVOID, "LPVOID")                            \
  TYPE(Vandu::LPWSTR, "LPWSTR")                            \
  TYPE(Vandu::PENINFO, "PENINFO")                          \
  TYPE(size_t, "size_t")                                   \
  TYPE(std::weak_ptr<IQmfUIObserver>, "IQmfUIObserverPtr") \
  TYPE(Vandu::ArgumentList, "va_list")                     \
  TYPE(Vandu::VARIANT, "VARIANT")                          \
  TYPE(Vandu::WCHAR, "WCHAR")

/// A time. Scripts can't create one.
struct Tick {
  double milliseconds = 0;
};

#define TYPE(type, name) \
  template <>            \
  inline constexpr const char* kTypeName<type> = name;
ORVA_OPAQUE_TYPES(TYPE)
TYPE(Vandu::RECT, "RECT")
TYPE(Vandu::POINT, "POINT")
TYPE(Vandu::SIZE, "SIZE")
TYPE(Vandu::POINTS, "POINTS")
TYPE(Vandu::ITEMINFO, "ITEMINFO")
TYPE(Vandu::TAGSELFANCHOR, "TAGSELFANCHOR")
TYPE(Vandu::EXTEXTLAYERINFO, "EXTEXTLAYERINFO")
TYPE(Vandu::TEXTEFFECTINFO, "TEXTEFFECTINFO")
TYPE(Vandu::TEXTLAYERINFO, "TEXTLAYERINFO")
TYPE(Vandu::VFSCONFIG, "Vandu::VFSCONFIG")
TYPE(Vandu::SETDRAGMODE, "Vandu::SETDRAGMODE")
TYPE(Vandu::DRAGCONFIG, "Vandu::DRAGCONFIG")
TYPE(Vandu::TABLECOLUMNINFO, "Vandu::TABLECOLUMNINFO")
TYPE(Vandu::MarqueeMsgEntry, "Vandu::MarqueeMsgEntry")
TYPE(Vandu::MarqueeMsgList, "Vandu::MarqueeMsgList")
TYPE(IQmfUIObserver, "obsu_hvb::qmf_ui::IQmfUIObserver")
TYPE(IQmf_ui, "obsu_hvb::qmf_ui::IQmf_ui")
TYPE(IOrvaLoginWindow, "orva::platform::IOrvaLoginWindow")
TYPE(IOrvaAccountSwitchWindow, "orva::platform::IOrvaAccountSwitchWindow")
#undef TYPE

#define CLASS(name, ...) \
  template <>            \
  inline constexpr const char* kTypeName<Vandu::name> = "Vandu::" #name;
#define CLASS_2 CLASS
#define OPERATION(...)
#define INHERITED(...)
#define END_CLASS()
#include "contract/vandu_classes.inc"
#undef CLASS
#undef CLASS_2
#undef OPERATION
#undef INHERITED
#undef END_CLASS

}  // namespace script

namespace {

using namespace script;

constexpr const char* kRecordTypes[] = {
#define RECORD(name) kTypeName<Vandu::name>,
#define FIELD(...)
#define ARRAY(...)
#define TEXT(...)
#define END_RECORD()
#include "contract/vandu_records.inc"
#undef RECORD
#undef FIELD
#undef ARRAY
#undef TEXT
#undef END_RECORD
    "RECT", "POINT", "SIZE", "POINTS"};

constexpr const char* kOpaqueTypes[] = {
#define TYPE(type, name) name,
    ORVA_OPAQUE_TYPES(TYPE)
#undef TYPE
};

constexpr const char* kClassTypes[] = {
#define CLASS(name, ...) kTypeName<Vandu::name>,
#define CLASS_2 CLASS
#define OPERATION(...)
#define INHERITED(...)
#define END_CLASS()
#include "contract/vandu_classes.inc"
#undef CLASS
#undef CLASS_2
#undef OPERATION
#undef INHERITED
#undef END_CLASS
    kTypeName<IQmfUIObserver>, kTypeName<IQmf_ui>, kTypeName<IOrvaLoginWindow>,
    kTypeName<IOrvaAccountSwitchWindow>};

void RegisterQmfUiLuaTypes(lua_State* lua) {
  for (const auto& types :
       {std::span<const char* const>(kClassTypes), std::span<const char* const>(kRecordTypes),
        std::span<const char* const>(kOpaqueTypes)}) {
    for (const char* type : types) tolua_usertype(lua, type);
  }
}

// The host and its windows

void UpdateHost(IQmf_ui* ui, Tick now) { ui->Update(now.milliseconds); }

std::string GetWorkPath() { return GetModuleDirectory(); }

void AddHost(lua_State* lua) {
  BeginModule(lua, "obsu_hvb");
  BeginModule(lua, "qmf_ui");
  int event_id = 0x10000;
  for (const char* name : {"QMF_UI_TICK", "QMF_UI_APP_EXIT", "QMF_UI_EXIT_HVB",
                           "QMF_UI_SEND_JSON_DATA", "QMF_UI_INIT"}) {
    tolua_constant(lua, name, event_id++);
  }

  static constexpr Operation kObserver[] = {Bind<&IQmfUIObserver::OnLuaCall>("OnLuaCall")};
  BeginClass(lua, "IQmfUIObserver", kTypeName<IQmfUIObserver>, nullptr);
  AddOperations(lua, kObserver);
  tolua_endmodule(lua);

  static constexpr Operation kHost[] = {
      Bind<&IQmf_ui::Init>("Init"),
      Bind<&IQmf_ui::Uninitialize>("Uninitialize"),
      Bind<&UpdateHost>("Update"),
      Bind<&IQmf_ui::InitUI>("InitUI"),
      Bind<&IQmf_ui::GetUILib>("GetUILib"),
      Bind<&IQmf_ui::AddLuaListener>("AddLuaListener"),
      Bind<&IQmf_ui::RemoveLuaListener>("RemoveLuaListener"),
      Bind<&IQmf_ui::DelayDeleteCtrl>("DelayDeleteCtrl"),
      Bind<&IQmf_ui::number_to_hwnd>("number_to_hwnd"),
      Bind<&IQmf_ui::AddInterval>("AddInterval", 0),
      Bind<&IQmf_ui::RemoveInterval>("RemoveInterval", 0),
      Bind<&IQmf_ui::SendToLua>("SendToLua"),
      Bind<&IQmf_ui::GetWindowsTaskbarPosition>("GetWindowsTaskbarPosition"),
      Bind<&IQmf_ui::AddObserver>("AddObserver"),
      Bind<&IQmf_ui::SendToCpp>("SendToCpp"),
      Bind<&IQmf_ui::SetControlParent>("SetControlParent"),
      Bind<&IQmf_ui::ExecuteLua>("ExecuteLua"),
  };
  BeginClass(lua, "IQmf_ui", kTypeName<IQmf_ui>, nullptr);
  AddOperations(lua, kHost);
  tolua_endmodule(lua);

  static constexpr Operation kFunctions[] = {
      Bind<&Log>("Log", 0), Bind<&Require>("Require"), Bind<&LoadDesc>("LoadDesc"),
      Bind<&GetWorkPath>("GetWorkPath"), Bind<&GetQMFUI>("GetQMFUI")};
  AddOperations(lua, kFunctions);
  tolua_endmodule(lua);
  tolua_endmodule(lua);
}

IOrvaLoginWindow* LoginWindow() { return GetLoginWindow(); }
IOrvaAccountSwitchWindow* AccountSwitchWindow() { return GetAccountSwitchWindow(); }

void AddWindows(lua_State* lua) {
  BeginModule(lua, "orva");
  BeginModule(lua, "platform");
  static constexpr Operation kLogin[] = {Bind<&IOrvaLoginWindow::SetLoginResult>("SetLoginResult")};
  BeginClass(lua, "IOrvaLoginWindow", kTypeName<IOrvaLoginWindow>, nullptr);
  AddOperations(lua, kLogin);
  tolua_endmodule(lua);
  static constexpr Operation kSwitch[] = {Bind<&IOrvaAccountSwitchWindow::SetResult>("SetResult")};
  BeginClass(lua, "IOrvaAccountSwitchWindow", kTypeName<IOrvaAccountSwitchWindow>, nullptr);
  AddOperations(lua, kSwitch);
  tolua_endmodule(lua);
  static constexpr Operation kFunctions[] = {Bind<&LoginWindow>("GetLoginWindow"),
                                             Bind<&AccountSwitchWindow>("GetAccountSwitchWindow")};
  AddOperations(lua, kFunctions);
  tolua_endmodule(lua);
  tolua_endmodule(lua);
}

// Records

/// Creates a record that lives until the script deletes it.
template <typename Record>
int NewRecord(lua_State* lua) {
  tolua_pushusertype(lua, std::calloc(1, sizeof(Record)), kTypeName<Record>);
  return 1;
}

template <typename Record>
int NewLocalRecord(lua_State* lua) {
  NewRecord<Record>(lua);
  tolua_register_gc(lua, lua_gettop(lua));
  return 1;
}

int DeleteRecord(lua_State* lua) {
  void* record = tolua_tousertype(lua, 1, nullptr);
  if (record == nullptr) return FailWithoutSelf(lua, "delete");
  std::free(record);
  return 0;
}

template <typename Record>
void AddConstructors(lua_State* lua) {
  tolua_function(lua, "new", NewRecord<Record>);
  tolua_function(lua, "new_local", NewLocalRecord<Record>);
  tolua_function(lua, ".call", NewLocalRecord<Record>);
  tolua_function(lua, "delete", DeleteRecord);
}

void AddRootRecords(lua_State* lua) {
  tolua_constant(lua, "FALSE", 0);
  tolua_constant(lua, "TRUE", 1);
#define MEMBER(record, name) BindField<&Vandu::record::name>(#name)
  static constexpr Field kRect[] = {MEMBER(RECT, left), MEMBER(RECT, top), MEMBER(RECT, right),
                                    MEMBER(RECT, bottom)};
  static constexpr Field kPoint[] = {MEMBER(POINT, x), MEMBER(POINT, y)};
  static constexpr Field kSize[] = {MEMBER(SIZE, cx), MEMBER(SIZE, cy)};
  static constexpr Field kPoints[] = {MEMBER(POINTS, x), MEMBER(POINTS, y)};
#undef MEMBER
  const std::pair<const char*, std::span<const Field>> records[] = {
      {"RECT", kRect}, {"POINT", kPoint}, {"SIZE", kSize}, {"POINTS", kPoints}};
  for (const auto& [name, fields] : records) {
    BeginClass(lua, name, name, nullptr);
    AddFields(lua, fields);
    tolua_endmodule(lua);
  }
}

void AddEngineRecords(lua_State* lua) {
#define RECORD(name)                                                                            \
  {                                                                                             \
    using Record = Vandu::name;                                                                 \
    BeginClass(lua, #name, kTypeName<Vandu::name>, nullptr);                                    \
    if constexpr (std::string_view(#name).starts_with("Marquee")) AddConstructors<Record>(lua); \
    static constexpr Field kFields[] = {
#define FIELD(type, name) BindField<&Record::name>(#name),
#define ARRAY(type, name, count) BindField<&Record::name>(#name),
#define TEXT(name, size) BindField<&Record::name>(#name),
#define END_RECORD()       \
  }                        \
  ;                        \
  AddFields(lua, kFields); \
  tolua_endmodule(lua);    \
  }
#include "contract/vandu_records.inc"
#undef RECORD
#undef FIELD
#undef ARRAY
#undef TEXT
#undef END_RECORD
}

// The engine

void AddConstants(lua_State* lua) {
  const struct {
    int64_t first;
    std::string_view names;
  } kRuns[] = {
#include "ui/lua_constants.inc"
  };
  for (auto [value, names] : kRuns) {
    for (const std::string_view name : platform::Split(names, ' ')) {
      tolua_constant(lua, std::string(name).c_str(), static_cast<lua_Number>(value++));
    }
  }
  tolua_beginmodule(lua, "IUIScriptManager");
  tolua_constant(lua, "ESL_LUA", 0);
  tolua_endmodule(lua);
  tolua_beginmodule(lua, "ITMenuItem");
  tolua_constant(lua, "EIT_STRING", 0);
  tolua_constant(lua, "EIT_SEPARATOR", 1);
  tolua_endmodule(lua);
}

/// Null for a class without a base.
template <typename Base>
constexpr const char* BaseName() {
  return std::is_same_v<Base, Vandu::None> ? nullptr : kTypeName<Base>;
}

void AddEngineClasses(lua_State* lua) {
  using namespace Vandu;
#define CLASS(name, base)                                              \
  {                                                                    \
    using Class = Vandu::name;                                         \
    BeginClass(lua, #name, kTypeName<Class>, BaseName<Vandu::base>()); \
    static constexpr Operation kOperations[] = {
#define CLASS_2(name, base, second)                                                         \
  {                                                                                         \
    using Class = Vandu::name;                                                              \
    BeginClass(lua, #name, kTypeName<Class>, BaseName<Vandu::base>());                      \
    static constexpr Field kSecond[] = {BindBase<Class, Vandu::second>("__" #second "__")}; \
    AddFields(lua, kSecond);                                                                \
    static constexpr Operation kOperations[] = {
#define OPERATION(result, name, arguments, ...) \
  Bind<static_cast<result(Class::*) arguments>(&Class::name)>(#name __VA_OPT__(, ) __VA_ARGS__),
#define INHERITED(result, name, arguments) Bind<&Class::name>(#name),
#define END_CLASS()                                                             \
  Operation {}                                                                  \
  }                                                                             \
  ;                                                                             \
  AddOperations(lua, std::span(kOperations).first(std::size(kOperations) - 1)); \
  tolua_endmodule(lua);                                                         \
  }
#include "contract/vandu_classes.inc"
}

}  // namespace

int RegisterQmfUiLuaPackage(lua_State* lua) {
  tolua_open(lua);
  RegisterQmfUiLuaTypes(lua);
  tolua_module(lua, nullptr, 0);
  tolua_beginmodule(lua, nullptr);
  AddHost(lua);
  AddWindows(lua);
  AddRootRecords(lua);
  BeginModule(lua, "Vandu");
  AddEngineRecords(lua);
  AddEngineClasses(lua);
  AddConstants(lua);
  tolua_endmodule(lua);
  tolua_endmodule(lua);
  return 1;
}

}  // namespace pelmo
