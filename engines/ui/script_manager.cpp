#include "script_manager.h"

#include <tolua++.h>

#include <optional>

#include "codec/encoding.h"
#include "config.h"
#include "host.h"
#include "platform/text.h"

namespace ui {
namespace {

std::string ScriptPath(const std::string& path) {
  const std::string& root = UIConfig::Instance().script_root();
  const bool complete = path.starts_with('\\') || path.find(':') != path.npos ||
                        pelmo::platform::SameName(path.substr(0, root.size()), root);
  return complete ? path : root + path;
}

}  // namespace

ScriptManager& ScriptManager::Instance() {
  static ScriptManager& manager = *new ScriptManager;
  return manager;
}

int32_t ScriptManager::Initialize() {
  if (lua_ != nullptr) return 1;
  if (has_ended_ || !pelmo::OpenLua()) return 0;
  lua_ = luaL_newstate();
  if (lua_ == nullptr) return 0;
  luaL_openlibs(lua_);
  return 1;
}

void ScriptManager::UnInitialize() {
  has_ended_ = true;
  if (running_ > 0 || lua_ == nullptr) return;
  lua_close(lua_);
  lua_ = nullptr;
}

int32_t ScriptManager::LoadScriptFile(const char16_t* path) {
  if (lua_ == nullptr || has_ended_ || path == nullptr) return 0;
  const std::string file = ScriptPath(pelmo::WideToUtf8(path));
  const std::optional<std::string> script = ReadFile(file);
  if (!script) {
    Log("[UI engine]there is no script " + file);
    return 0;
  }
  if (luaL_loadbuffer(lua_, script->data(), script->size(), ("@" + file).c_str()) != 0) {
    Log("[UI engine]" + std::string(lua_tostring(lua_, -1)));
    lua_pop(lua_, 1);
    return 0;
  }
  return Run(0);
}

/// Pushes a global function; "a.b" is the member b of the global table a.
bool ScriptManager::PushFunction(const char* name) {
  if (lua_ == nullptr || has_ended_ || name == nullptr) return false;
  lua_pushvalue(lua_, LUA_GLOBALSINDEX);
  for (const std::string_view part : pelmo::platform::Split(name, '.')) {
    if (!lua_istable(lua_, -1)) break;
    lua_pushlstring(lua_, part.data(), part.size());
    lua_rawget(lua_, -2);
    lua_remove(lua_, -2);
  }
  if (lua_isfunction(lua_, -1)) return true;
  lua_pop(lua_, 1);
  Log("[UI engine]scripts have no function " + std::string(name));
  return false;
}

/// Calls the function that is on the stack with its arguments, and removes them.
int32_t ScriptManager::Run(int argument_count) {
  ++running_;
  const int error = lua_pcall(lua_, argument_count, 0, 0);
  if (error != 0) {
    const char* text = lua_tostring(lua_, -1);
    Log("[UI engine]" + std::string(text != nullptr ? text : "an error without a text"));
    lua_pop(lua_, 1);
  }
  if (--running_ == 0 && has_ended_) UnInitialize();
  return error == 0;
}

int32_t ScriptManager::ExecuteFunction(Vandu::LPCSTR name, Vandu::LPCSTR signature, ...) {
  Vandu::ArgumentList arguments;
  va_start(arguments.values, signature);
  const int32_t result = ExecuteFunction(name, signature, arguments);
  va_end(arguments.values);
  return result;
}

int32_t ScriptManager::ExecuteFunction(Vandu::LPCSTR name, Vandu::LPCSTR signature,
                                       Vandu::ArgumentList& arguments) {
  const std::string_view kinds = signature.text != nullptr ? signature.text : "";
  if (kinds.find_first_not_of("is") != kinds.npos || !PushFunction(name.text)) return 0;
  luaL_checkstack(lua_, static_cast<int>(kinds.size()), "arguments");
  for (const char kind : kinds) {
    if (kind == 'i') {
      lua_pushnumber(lua_, va_arg(arguments.values, int));
    } else {
      lua_pushstring(lua_, va_arg(arguments.values, const char*));
    }
  }
  return Run(static_cast<int>(kinds.size()));
}

void ScriptManager::TellOfEvent(const std::string& function, uint32_t control,
                                Vandu::IVariableParam& event) {
  if (!PushFunction(function.c_str())) return;
  lua_pushnumber(lua_, control);
  tolua_pushusertype(lua_, &event, "Vandu::IVariableParam");
  Run(2);
  Forget(&event);
}

void ScriptManager::Forget(const Vandu::IComponent* object) {
  if (lua_ == nullptr) return;
  const int top = lua_gettop(lua_);
  luaL_getmetatable(lua_, "Vandu::IComponent");
  if (lua_istable(lua_, -1)) {
    // tolua++ keeps the objects of a class and of all that derive from it in one table.
    lua_pushliteral(lua_, "tolua_ubox");
    lua_rawget(lua_, -2);
    lua_pushlightuserdata(lua_, const_cast<Vandu::IComponent*>(object));
    lua_rawget(lua_, -2);
    if (void* known = lua_touserdata(lua_, -1)) *static_cast<void**>(known) = nullptr;
    lua_pushlightuserdata(lua_, const_cast<Vandu::IComponent*>(object));
    lua_pushnil(lua_);
    lua_rawset(lua_, -4);
  }
  lua_settop(lua_, top);
}

}  // namespace ui
