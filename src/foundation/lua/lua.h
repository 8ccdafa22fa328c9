// Lua 5.1 for the library's own scripts.
//
// A game may contain a Lua of its own, and the dynamic linker would then bind the library's calls
// to that one. So the library isn't linked against Lua: `OpenLua` opens the system's Lua privately,
// and hidden functions with the names of "lua.h" jump there.
#pragma once

extern "C" {
#include <lauxlib.h>
#include <lua.h>
#include <lualib.h>
}

namespace pelmo {

/// Must be called before any Lua function. False where the system has no Lua.
bool OpenLua();

}  // namespace pelmo
