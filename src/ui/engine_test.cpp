#include "ui/engine.h"

#include <gtest/gtest.h>

#include <fstream>
#include <string>

#include "platform/file.h"
#include "platform/process_testing.h"

namespace pelmo {
namespace {

class EngineIni : public platform::FolderTest {
 protected:
  void Write(const std::string& name, const std::string& text) {
    std::ofstream(Path(name)) << text;
  }
};

TEST_F(EngineIni, NamesTheFactoryLibrary) {
  const std::string folder = platform::PortablePath(folder_);
  const std::pair<std::string, std::string> cases[] = {
      {"[361]\nDLL=KesFact.dll\nNotUseDefaultDllPath=1\n[DefaultValue]\nDllPath=D:\\Engine\n",
       folder + "\\KesFact.dll"},
      {"[361]\nDLL= my engine.dll\n", folder + "\\my engine.dll"},
      {"[361]\nDLL=C:\\x\\KesFact.dll\n", "C:\\x\\KesFact.dll"},
      {"[361]\nDLL=KesFact.dll\n[DefaultValue]\nDllPath=D:\\Engine\n", "D:\\Engine\\KesFact.dll"},
      {"[361]\nDLL=KesFact.dll\n[DefaultValue]\nDllPath=..\\bin\n",
       folder + "\\..\\bin\\KesFact.dll"},
      {"[Redirect]\nPath=other.ini\n[361]\nDLL=wrong.dll\n", folder + "\\right.dll"},
  };
  Write("other.ini", "[Redirect]\nPath=nowhere.ini\n[361]\nDLL=right.dll\n");
  for (const auto& [ini, library] : cases) {
    Write("Vandu.ini", ini);
    EXPECT_EQ(FactoryLibraryPath(folder + "\\Vandu.ini"), library) << ini;
  }
}

TEST_F(EngineIni, MayLeadInACircle) {
  const std::string path = platform::PortablePath(Path("Vandu.ini"));
  Write("Vandu.ini", "[Redirect]\nPath=" + path + "\n");
  EXPECT_EQ(FactoryLibraryPath(path), "");
}

}  // namespace
}  // namespace pelmo
