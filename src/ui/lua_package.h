// The Lua package with everything that scripts can call: the host, the windows, and the engine's
// classes.
#pragma once

struct lua_State;

namespace pelmo {

/// Registers the package as a tree of tables. Always returns 1.
int RegisterQmfUiLuaPackage(lua_State* lua);

}  // namespace pelmo
