#include "base/path.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "platform/file.h"
#include "platform/process_testing.h"
#include "platform/shell_testing.h"

namespace pelmo {
namespace {

TEST(Path, IsNormalized) {
  struct {
    std::string_view path, result;
    bool inside;
  } cases[] = {
      {"", "", true},
      {".", ".", true},
      {R"(a\..)", "", false},
      {R"(..\a)", R"(..\a)", false},
      {R"(a\..\..\b)", R"(..\b)", false},
      {"X:", R"(X:\)", true},
      {R"(X:\a\..)", R"(X:\)", true},
      {R"(X:\a\..\..\b)", R"(X:\..\b)", false},
      {"a/b/", R"(a\b\)", true},
      {R"(\\server\.\share)", R"(\server\share)", true},
      {R"(\)", R"(\)", true},
      {R"(\a\..)", R"(\)", true},
      {R"(\..\a)", R"(\..\a)", false},
      {"..a/.b/...", R"(..a\.b\...)", true},
  };
  for (const auto& c : cases) {
    bool inside = !c.inside;
    EXPECT_EQ(NormalizePath(c.path, &inside), c.result) << c.path;
    EXPECT_EQ(inside, c.inside) << c.path;
  }
}

TEST(Path, IsJoined) {
  bool inside = false;
  EXPECT_EQ(JoinPath(R"(X:\a)", "b"), R"(X:\a\b)");
  EXPECT_EQ(JoinPath(R"(X:\a)", R"(\b)"), R"(X:\a\b)");
  EXPECT_EQ(JoinPath(R"(X:\a)", ""), R"(X:\a)");
  EXPECT_EQ(JoinPath(R"(X:\a\b)", "..", &inside), R"(X:\a)");
  EXPECT_TRUE(inside);
  EXPECT_EQ(JoinPath4("X:\\a", "", "b/c", "d.txt"), "X:\\a\\b\\c\\d.txt");
}

TEST(Path, IsCutAtItsFolder) {
  struct {
    std::string_view path, parent, folder, directory;
  } cases[] = {
      {R"(X:\a\b\)", R"(X:\a)", R"(X:\a\b)", R"(X:\a\b\)"},
      {R"(X:\a/b)", R"(X:\a)", R"(X:\a)", R"(X:\a/)"},
      {R"(X:\)", R"(X:\)", "X:", R"(X:\)"},
      {R"(\a)", R"(\)", "", R"(\)"},
      {"a", "a", "", "a"},
      {"", "", "", ""},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(Common::GetParentFolder(c.path), c.parent) << c.path;
    EXPECT_EQ(Common::GetFolderOfPath(c.path), c.folder) << c.path;
    EXPECT_EQ(Common::GetPathDirectory(c.path), c.directory) << c.path;
  }
}

TEST(ModulePath, NamesThisProgram) {
  const std::string program = GetModulePathPart(kProcessFile);
  std::string system_path = program;
  std::ranges::replace(system_path, '\\', '/');
  EXPECT_TRUE(std::filesystem::equivalent(system_path, "/proc/self/exe"));
  EXPECT_EQ(GetModulePathPart(kProcessFolder) + "\\base_test", program);
  EXPECT_EQ(GetModuleDirectory(), GetModulePathPart(kProcessFolder)) << "linked into the test";

  std::string folder, name;
  EXPECT_TRUE(Common::GetProcessDirectory(&folder));
  EXPECT_EQ(folder, GetModulePathPart(kProcessFolder));
  EXPECT_FALSE(Common::GetProcessName(&name)) << "no \".exe\"";
  EXPECT_EQ(name, "base_test");

  bool known = true;
  EXPECT_EQ(GetModulePathPart(4, &known), "");
  EXPECT_FALSE(known);
}

using LibraryFiles = platform::FolderTest;

TEST_F(LibraryFiles, LieInAnyOfItsFolders) {
  EXPECT_EQ(GetOrvaModulePath("base_test", {}), GetModulePathPart(kProcessFile));
  EXPECT_EQ(GetOrvaModulePath("", {}), "");
  EXPECT_EQ(GetOrvaModulePath("etc", {""}), "") << "a folder that is not known is not the root";

  std::ofstream(Path("part.so")) << "x";
  const std::string game = platform::PortablePath(folder_);
  EXPECT_EQ(GetOrvaModulePath("part.so", {"", game}), game + "\\part.so");
}

using ProgramFolder = platform::FolderTest;

TEST_F(ProgramFolder, MayHoldAGameThatEndsInExe) {
  if (GetModulePathPart(kProcessFile).ends_with("game.exe")) {  // this is the copy
    std::string name;
    EXPECT_TRUE(Common::GetProcessName(&name));
    EXPECT_EQ(name, "game");
    return;
  }
  std::filesystem::copy_file("/proc/self/exe", Path("game.exe"));
  const std::string command =
      platform::Quoted(Path("game.exe")) + " --gtest_filter='ProgramFolder.*' >/dev/null";
  EXPECT_EQ(std::system(command.c_str()), 0);
}

}  // namespace
}  // namespace pelmo
