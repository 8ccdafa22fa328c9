#include "ui/script/text_functions.h"

// Scripts keep texts as UTF-8, the engine takes wide ones: an object of a script holds the address
// of a wide text. Both lie in one piece of memory, which goes when Lua has no more use for it.
#include <cstdio>
#include <cstdlib>
#include <string>

#include "codec/encoding.h"
#include "ui/script/binder.h"

namespace pelmo {
namespace {
// A script's error leaves no room for destructors: texts live only where none can occur.

enum class Kind { kText, kNumber, kWide, kReadOnlyWide };

void CheckArgument(lua_State* lua, const char* function, Kind kind) {
  tolua_Error error;
  const bool fits = kind == Kind::kNumber ? tolua_isnumber(lua, 1, 0, &error)
                    : kind == Kind::kText ? tolua_isstring(lua, 1, 0, &error)
                    : kind == Kind::kWide ? tolua_isusertype(lua, 1, "LPWSTR", 0, &error)
                                          : tolua_isusertype(lua, 1, "LPCWSTR", 0, &error);
  if (fits) return;
  char message[100];
  std::snprintf(message, sizeof(message), "#ferror in function '%s'.", function);
  tolua_error(lua, message, &error);
}

const char* TextArgument(lua_State* lua, const char* function) {
  CheckArgument(lua, function, Kind::kText);
  const char* text = tolua_tostring(lua, 1, nullptr);
  if (text == nullptr) luaL_error(lua, "error in function '%s'. tolua_tostring is null.", function);
  return text;
}

const char16_t* WideArgument(lua_State* lua, const char* function, Kind kind) {
  CheckArgument(lua, function, kind);
  auto* place = static_cast<const char16_t**>(tolua_tousertype(lua, 1, nullptr));
  if (place == nullptr || *place == nullptr) {
    luaL_error(lua, "error in function '%s'. tolua_tousertype is null.", function);
  }
  return *place;
}

int SizeArgument(lua_State* lua, const char* function) {
  CheckArgument(lua, function, Kind::kNumber);
  const auto size = script::ToNumber<int32_t>(lua_tonumber(lua, 1));
  if (size <= 0) luaL_error(lua, "error in function '%s'. size(%d)<=0", function, size);
  return size;
}

using Convert = bool (*)(std::string_view text, std::string* converted);

int PushConverted(lua_State* lua, const char* text, Convert convert) {
  std::string converted;
  convert(text, &converted);
  lua_pushlstring(lua, converted.data(), converted.size());
  return 1;
}

int PushUtf8(lua_State* lua, const char16_t* wide) {
  std::string text;
  TryWideToUtf8(wide, &text);
  lua_pushlstring(lua, text.data(), text.size());
  return 1;
}

/// Room for `size` units, all zero. Null when there is none.
char16_t* PushBuffer(lua_State* lua, size_t size, const char* type) {
  auto* place =
      static_cast<char16_t**>(std::calloc(1, sizeof(char16_t*) + size * sizeof(char16_t)));
  if (place == nullptr) return nullptr;
  *place = reinterpret_cast<char16_t*>(place + 1);
  tolua_pushusertype_and_takeownership(lua, place, type);
  lua_pushvalue(lua, -1);  // scripts take two results
  return *place;
}

int PushWide(lua_State* lua, const char* text, const char* type) {
  std::u16string wide;
  TryUtf8ToWide(text, &wide);
  if (char16_t* buffer = PushBuffer(lua, wide.size() + 2, type)) {
    wide.copy(buffer, wide.size());
    return 2;
  }
  return 0;
}

int NewStr(lua_State* lua) {
  const int size = SizeArgument(lua, "NewStr");
  luaL_Buffer text;
  luaL_buffinit(lua, &text);
  for (int i = 1; i < size; ++i) luaL_addchar(&text, '\xFF');
  luaL_pushresult(&text);
  return 1;
}

int NewUIStr(lua_State* lua) {
  const int size = SizeArgument(lua, "NewUIStr");
  if (PushBuffer(lua, static_cast<size_t>(size), "LPWSTR") != nullptr) return 2;
  return luaL_error(lua, "error in function 'NewUIStr'. size(%d) is too large", size);
}

int LoctoU8(lua_State* lua) {
  return PushConverted(lua, TextArgument(lua, "LoctoU8"), TryAnsiToUtf8);
}
int U8toLoc(lua_State* lua) {
  return PushConverted(lua, TextArgument(lua, "U8toLoc"), TryUtf8ToAnsi);
}
int UIStrtoU8(lua_State* lua) { return PushUtf8(lua, WideArgument(lua, "UIStrtoU8", Kind::kWide)); }
int CUIStrtoU8(lua_State* lua) {
  return PushUtf8(lua, WideArgument(lua, "CUIStrtoU8", Kind::kReadOnlyWide));
}
int U8toUIStr(lua_State* lua) { return PushWide(lua, TextArgument(lua, "U8toUIStr"), "LPWSTR"); }
int U8toCUIStr(lua_State* lua) { return PushWide(lua, TextArgument(lua, "U8toCUIStr"), "LPCWSTR"); }

}  // namespace

void RegisterTextFunctions(lua_State* lua) {
  if (lua == nullptr) return;
  lua_register(lua, "U8toCUIStr", U8toCUIStr);
  lua_register(lua, "U8toUIStr", U8toUIStr);
  lua_register(lua, "U8toLoc", U8toLoc);
  lua_register(lua, "CUIStrtoU8", CUIStrtoU8);
  lua_register(lua, "UIStrtoU8", UIStrtoU8);
  lua_register(lua, "LoctoU8", LoctoU8);
  lua_register(lua, "NewUIStr", NewUIStr);
  lua_register(lua, "NewStr", NewStr);
}

}  // namespace pelmo
