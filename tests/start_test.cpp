// Games that start the library beside more or less than belongs there.
//
//   start_test FOLDER    what a game ships
//
// This program is such a game, and carries a Lua of its own.
#include <gtest/gtest.h>
#include <openssl/crypto.h>
#include <openssl/evp.h>
#include <stdlib.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdio>
#include <filesystem>
#include <fstream>
#include <functional>

#include "orva/load.h"
#include "platform/process_testing.h"
#include "platform/shell_testing.h"

namespace fs = std::filesystem;

// Functions of the game with Lua's names. The process ends if the library calls one of them. Under
// the sanitizers the library can't keep itself from finding them, so they are left out there.
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
#define GAMES_OWN(name) \
  extern "C" __attribute__((visibility("default"))) void name() { abort(); }
GAMES_OWN(luaL_newstate)
GAMES_OWN(luaL_openlibs)
GAMES_OWN(lua_pcall)
GAMES_OWN(lua_gettop)
GAMES_OWN(lua_settop)
GAMES_OWN(lua_pushstring)
GAMES_OWN(luaL_loadbuffer)
#endif

namespace pelmo {
namespace {

fs::path shipped;
std::string last_log;

std::string ReadLog(const fs::path& folder) {
  std::string text;
  FILE* reader = popen((platform::Quoted(ORVA_SANDBOX "/log_reader.py") + " " +
                        platform::Quoted(folder) + "/orva.*.log")
                           .c_str(),
                       "r");
  for (int c; (c = std::fgetc(reader)) != EOF;) text += static_cast<char>(c);
  pclose(reader);
  return text;
}

/// Whether the library starts in a new process, in a folder that `change` has modified.
bool Starts(const std::function<void(const fs::path& vandu)>& change,
            const std::string& folder_name = "game") {
  char name[] = "/tmp/orva_start_XXXXXX";
  const fs::path folder = mkdtemp(name) / fs::path(folder_name);
  fs::copy(shipped, folder, fs::copy_options::recursive);
  fs::remove_all(folder / "log");  // somebody may have played there
  change(folder / "Vandu");
  platform::ChildProcess game([&](const auto&) {
    OrvaLibrary orva((folder / "liborva.so").c_str());
    if (!orva) return 2;
    orva.FireEvents();  // its frames may begin earlier
    const bool started = orva.Initialize(2000123, {});
    if (started) orva.FireEvents();
    orva.Finalize();
    return started ? 0 : 1;
  });
  const int status = game.Wait();
  EXPECT_LE(status, 1);
  EXPECT_GE(status, 0);
  last_log = ReadLog(folder / "log");
  fs::remove_all(name);
  return status == 0;
}

void PackScript(const fs::path& vandu, const std::string& script, const std::string& key = "") {
  const fs::path files = vandu / "files";
  fs::create_directories(files / "lua_script");
  std::ofstream(files / "lua_script/init.lua") << script;
  const std::string command = platform::Quoted(ORVA_VFS) + " pack " + platform::Quoted(files) +
                              " " + platform::Quoted(vandu / "qmf_ui.vfs") + " --key " +
                              platform::Quoted(key) + " > /dev/null";
  ASSERT_EQ(std::system(command.c_str()), 0);
}

TEST(Start, NeedsTheWindowsAndNoScreen) {
  unsetenv("DISPLAY");
  EXPECT_TRUE(Starts([](const fs::path&) {}));
  EXPECT_TRUE(Starts([](const fs::path& vandu) { fs::remove(vandu / "orva-screen"); }));
  for (const std::string part : {"Vandu.ini", "KesFact.dll", "qmf_ui.vfs"}) {
    EXPECT_FALSE(Starts([&](const fs::path& vandu) { fs::remove(vandu / part); }));
    EXPECT_NE(last_log.find(part), last_log.npos) << last_log;
  }
}

TEST(Start, NeedsScriptsThatRun) {
  const std::pair<std::string, bool> cases[] = {
      {"function add_cpath(pattern) assert(pattern:find('Vandu')) end", true},
      {"", false},
      {"add_cpath = print error('no')", false},
      {"this is no Lua", false},
      {"function add_cpath() error('no') end", false},
      {"function add_cpath() end obsu_hvb.qmf_ui.GetQMFUI():Uninitialize()", false}};
  for (const auto& [script, starts] : cases) {
    EXPECT_EQ(Starts([&](const fs::path& vandu) { PackScript(vandu, script); }), starts) << script;
  }
}

TEST(Start, MayBeMissingWhenTheProcessEnds) {
  platform::ChildProcess game([](const auto&) {
    OrvaLibrary orva((shipped / "liborva.so").c_str());
    EVP_MD_free(EVP_MD_fetch(nullptr, "SHA256", nullptr));
    OPENSSL_cleanup();  // as for a game that uses OpenSSL itself, before its global objects go
    orva.FireEvents();
    orva.Finalize();
    return 0;
  });
  EXPECT_EQ(game.Wait(), 0);
}

TEST(Start, KeepsWhatTheGamePrintsOutOfItsSockets) {
  platform::ChildProcess game([](const auto&) {
    for (const int stream : {0, 1, 2}) close(stream);
    OrvaLibrary orva((shipped / "liborva.so").c_str());
    if (!orva.Initialize(2000123, {})) return 1;
    struct stat null, stream;
    stat("/dev/null", &null);
    for (const int number : {0, 1, 2}) {
      if (fstat(number, &stream) != 0 || stream.st_rdev != null.st_rdev) return 2;
    }
    orva.Finalize();
    return 0;
  });
  EXPECT_EQ(game.Wait(), 0);
}

TEST(Start, ReadsWindowsThatArePackedWithAnotherKey) {
  EXPECT_TRUE(Starts([](const fs::path& vandu) {
    PackScript(vandu, "function add_cpath() end", "a key");
    std::ofstream(vandu.parent_path() / "orva.cfg") << "[keys]\narchive = a key\n";
  }));
}

TEST(Start, WorksInAFolderWhoseNameIsNoUtf8) {
  EXPECT_TRUE(Starts([](const fs::path&) {}, "\xD3\xCE\xCF\xB7"));  // of an old Chinese archive
}

}  // namespace
}  // namespace pelmo

int main(int argc, char** argv) {
  testing::InitGoogleTest(&argc, argv);
  pelmo::shipped = argv[1];
  return RUN_ALL_TESTS();
}
