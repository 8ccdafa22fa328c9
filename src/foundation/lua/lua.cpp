#include "lua/lua.h"

#include <dlfcn.h>

// For each Lua function: a pointer to the system's one, and a hidden function of the same name that
// jumps there. The jump leaves all arguments as they are, so it serves variadic functions too.
// `.popsection` goes back to the section of the variables, which the compiler doesn't name again
// without optimization.
extern "C" {
#define LUA_FUNCTION(name)                                                                \
  __attribute__((visibility("hidden"))) void* orva_##name = nullptr;                      \
  asm(".pushsection .text\n.globl " #name "\n.hidden " #name "\n.type " #name             \
      ", @function\n" #name ":\n  jmp *orva_" #name "(%rip)\n.size " #name ", . - " #name \
      "\n.popsection\n");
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

/// Whether the game or this library is built with a sanitizer that refuses `RTLD_DEEPBIND`.
bool IsSanitized() {
  return dlsym(RTLD_DEFAULT, "__asan_init") != nullptr ||
         dlsym(RTLD_DEFAULT, "__tsan_init") != nullptr;
}

bool Open() {
  int mode = RTLD_NOW | RTLD_LOCAL;
  // Otherwise Lua's own calls could land in a Lua that the game contains.
  if (!IsSanitized()) mode |= RTLD_DEEPBIND;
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
