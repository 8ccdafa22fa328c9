#include "lua/lua.h"

#include <dlfcn.h>

// One place for each function, and a function of its name that jumps there with whatever arguments
// it was given, also a variable number of them.
extern "C" {
#define LUA_FUNCTION(name)                                                             \
  __attribute__((visibility("hidden"))) void* orva_##name = nullptr;                   \
  asm(".text\n.globl " #name "\n.hidden " #name "\n.type " #name ", @function\n" #name \
      ":\n  jmp *orva_" #name "(%rip)\n.size " #name ", . - " #name "\n");
#include "lua/functions.inc"
#undef LUA_FUNCTION
}

namespace pelmo {
namespace {

const struct {
  const char* name;
  void** place;
} kFunctions[] = {
#define LUA_FUNCTION(name) {#name, &orva_##name},
#include "lua/functions.inc"
#undef LUA_FUNCTION
};

bool Open() {
  int mode = RTLD_NOW | RTLD_LOCAL;
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
  mode |= RTLD_DEEPBIND;  // Lua too finds its own functions, not the game's
#endif
  void* lua = dlopen("liblua5.1.so.0", mode);
  if (lua == nullptr) return false;
  for (const auto& function : kFunctions) {
    *function.place = dlsym(lua, function.name);
    if (*function.place == nullptr) return false;
  }
  return true;
}

}  // namespace

bool OpenLua() {
  static const bool is_open = Open();
  return is_open;
}

}  // namespace pelmo
