// The windows' scripts: offering them the library and the engine, and their calls, against the
// plain Lua interface.
#include "compare.h"
#include "contract/vandu.h"
#include "lua/lua.h"
#include "ui/lua_package.h"
#include "ui/script/binder.h"

namespace {

using namespace pelmo;

struct Clock final : Vandu::IUIClock {
  int32_t SetInterval(int32_t a, int32_t b) override { return a + b; }
};

int PlainSetInterval(lua_State* lua) {
  auto* clock = *static_cast<Clock**>(luaL_checkudata(lua, 1, "PlainClock"));
  lua_pushnumber(lua, clock->SetInterval(static_cast<int32_t>(luaL_checknumber(lua, 2)),
                                         static_cast<int32_t>(luaL_checknumber(lua, 3))));
  return 1;
}

int Nothing(lua_State*) { return 0; }

/// As many names as the package has, in one table.
void PlainTable() {
  lua_State* lua = luaL_newstate();
  lua_newtable(lua);
  for (int i = 0; i < 2650; ++i) {
    lua_pushfstring(lua, "PLAIN_NAME_%d", i);
    lua_pushcfunction(lua, Nothing);
    lua_rawset(lua, -3);
  }
  lua_close(lua);
}

void Package() {
  lua_State* lua = luaL_newstate();
  RegisterQmfUiLuaPackage(lua);
  lua_close(lua);
}

}  // namespace

int main() {
  constexpr int kCalls = 100'000;
  if (!OpenLua()) return 1;
  lua_State* lua = luaL_newstate();
  luaL_openlibs(lua);
  RegisterQmfUiLuaPackage(lua);
  Clock clock;
  tolua_pushusertype(lua, static_cast<Vandu::IUIClock*>(&clock), "Vandu::IUIClock");
  lua_setglobal(lua, "clock");
  *static_cast<Clock**>(lua_newuserdata(lua, sizeof(Clock*))) = &clock;
  luaL_newmetatable(lua, "PlainClock");
  lua_newtable(lua);
  lua_pushcfunction(lua, PlainSetInterval);
  lua_setfield(lua, -2, "SetInterval");
  lua_setfield(lua, -2, "__index");
  lua_setmetatable(lua, -2);
  lua_setglobal(lua, "plain_clock");

  PrintHead("windows' scripts", "plain Lua");
  Compare("all names into a state", Unit::kMilliseconds, 1, Package, PlainTable);
  Compare(
      "call with two numbers", Unit::kNanosecondsEach, kCalls,
      [&] { luaL_dostring(lua, "for i = 1, 100000 do clock:SetInterval(i, 1) end"); },
      [&] { luaL_dostring(lua, "for i = 1, 100000 do plain_clock:SetInterval(i, 1) end"); });
  lua_close(lua);
}
