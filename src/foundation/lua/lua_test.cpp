#include "lua/lua.h"

#include <gtest/gtest.h>

namespace pelmo {
namespace {

TEST(Lua, RunsScriptsAndTakesAnyNumberOfArguments) {
  ASSERT_TRUE(OpenLua());
  lua_State* state = luaL_newstate();
  luaL_openlibs(state);
  ASSERT_EQ(luaL_loadstring(state, "return _VERSION, jit == nil, ('x'):rep(3)"), 0);
  ASSERT_EQ(lua_pcall(state, 0, LUA_MULTRET, 0), 0);
  EXPECT_STREQ(lua_tostring(state, 1), "Lua 5.1");
  EXPECT_TRUE(lua_toboolean(state, 2));
  EXPECT_STREQ(lua_tostring(state, 3), "xxx");
  EXPECT_STREQ(lua_pushfstring(state, "%s %d %f %s", "a", 7, 0.5, "b"), "a 7 0.5 b");
  lua_close(state);
}

}  // namespace
}  // namespace pelmo
