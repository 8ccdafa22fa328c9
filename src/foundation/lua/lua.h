// Lua 5.1 for the library's own scripts.
//
// A game may carry a Lua of its own, which the system would bind these names to. So nothing here is
// linked against Lua: `OpenLua` opens the system's, privately, and the functions of "lua.h" stand
// in this program part as hidden ones that lead there.
#pragma once

extern "C" {
#include <lauxlib.h>
#include <lua.h>
#include <lualib.h>
}

namespace pelmo {

/// Before the first call of any Lua function. False where the system has no Lua.
bool OpenLua();

}  // namespace pelmo
