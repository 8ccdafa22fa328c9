// What the windows' scripts can call: the host, the windows, and the engine's own classes.
#pragma once

struct lua_State;

namespace pelmo {

/// As a tree of tables. The result is always 1.
int RegisterQmfUiLuaPackage(lua_State* lua);

}  // namespace pelmo
