// Texts between Lua's form and the engine's, for scripts.
#pragma once

struct lua_State;

namespace pelmo {

/// Eight global functions, such as `U8toCUIStr`.
void RegisterTextFunctions(lua_State* lua);

}  // namespace pelmo
