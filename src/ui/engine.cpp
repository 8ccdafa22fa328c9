#include "ui/engine.h"

#include <fmt/format.h>

#include <optional>

#include "base/path.h"
#include "codec/encoding.h"
#include "platform/file.h"
#include "platform/module.h"
#include "platform/text.h"

namespace pelmo {
namespace {

constexpr std::string_view kBlank = " \t";
constexpr int kMostRedirects = 8;

/// Writes to the debug output, since the log may not run yet.
template <typename... Args>
void Report(fmt::format_string<Args...> format, Args&&... args) {
  platform::DebugOutput("[Vandu_Error] " + fmt::format(format, std::forward<Args>(args)...));
}

std::string IniValue(std::string_view ini_path, const char* section, const char* key) {
  const std::string value = platform::ReadIniText(ini_path, section, key).value_or("");
  return std::string(platform::Trim(value, kBlank));
}

bool IsAbsolute(std::string_view path) {
  return path.find(':') != path.npos || path.starts_with('\\');
}

std::string Beside(std::string_view file, std::string_view relative_path) {
  size_t end = file.rfind('\\');
  if (end == file.npos) end = file.rfind('/');
  const std::string folder = end == file.npos ? std::string(file) + "\\"  //
                                              : std::string(file.substr(0, end + 1));
  return folder + std::string(relative_path);
}

/// Returns the path of the ini file that counts: a file may refer to another one. Nothing when the
/// references form a circle.
std::optional<std::string> ResolveIniPath(std::string_view path) {
  std::string ini_path(path.empty() ? "Vandu.ini" : path);
  if (!IsAbsolute(ini_path)) ini_path = GetModulePathPart(kProcessFolder) + "\\" + ini_path;
  for (int i = 0; i <= kMostRedirects; ++i) {
    const std::string next = IniValue(ini_path, "Redirect", "Path");
    if (next.empty()) return ini_path;
    if (!IsAbsolute(next)) return Beside(ini_path, next);
    ini_path = next;
  }
  return std::nullopt;
}

platform::Module LoadFactoryLibrary(std::string_view ini_path) {
  if (const platform::Module loaded = platform::Module::FindLoaded("KesFact.dll")) return loaded;
  return platform::Module::Load(FactoryLibraryPath(ini_path));
}

Vandu::ComponentFactory* CreateComponentFactory(std::string_view ini_path) {
  const platform::Module library = LoadFactoryLibrary(ini_path);
  if (!library) {
    Report("Load KesFact.dll Fail.");
    return nullptr;
  }
  const auto create = library.Find<Vandu::CreateComponentFunction>("CreateComponent");
  Vandu::ComponentFactory* factory = nullptr;
  if (create == nullptr) {
    Report("Can't find CreateComponent().");
  } else if ((factory = create(Vandu::kComponentFactory, 0)) == nullptr) {
    Report("CreateComponent(ComponentId={}) return null.", Vandu::kComponentFactory);
  }
  if (factory == nullptr) Report("Create ComponentFactory in KesFact.dll Fail");
  return factory;
}

/// Never unloaded.
Vandu::ComponentFactory* factory = nullptr;

}  // namespace

std::string EngineIniPath() { return JoinPath(GetModuleDirectory(), "Vandu\\Vandu.ini"); }

std::string FactoryLibraryPath(std::string_view configuration_path) {
  const std::optional<std::string> ini_path = ResolveIniPath(configuration_path);
  if (!ini_path) return {};
  std::string library = IniValue(*ini_path, "361", "DLL");
  if (IsAbsolute(library)) return library;
  if (!IniValue(*ini_path, "361", "NotUseDefaultDllPath").starts_with('1')) {
    const std::string folder = IniValue(*ini_path, "DefaultValue", "DllPath");
    if (!folder.empty()) library = folder + "\\" + library;
    if (IsAbsolute(library)) return library;
  }
  return Beside(*ini_path, library);
}

std::string WhyThereIsNoEngine() {
  const std::string ini_path = EngineIniPath();
  if (!platform::FileExists(ini_path)) return ini_path + " is missing";
  const std::string library = FactoryLibraryPath(ini_path);
  if (platform::Module::Load(library)) return library + " has no windows";
  return "the windows' engine cannot be loaded: " + platform::Module::TakeLoadError();
}

Vandu::IComponent* MakeEngineComponent(uint32_t class_number, std::string_view ini_path) {
  if (factory == nullptr) factory = CreateComponentFactory(ini_path);
  if (factory == nullptr) return nullptr;
  const std::u16string path = Utf8ToWide(ini_path);
  Vandu::IComponent* component =
      factory->CreateInstance(class_number, path.empty() ? nullptr : path.c_str());
  if (component != nullptr) component->SetGlobalObject(0);
  return component;
}

void ReleaseEngineComponent(Vandu::IComponent* component) {
  if (factory->ReleaseInstance(component) == 0) component->Free(0);
}

void LoadVanduConfig() {
  const TVanduPtr<Vandu::IUIConfig> config(EngineIniPath());
  if (!config) return;
  const auto path = [](const char* file) {
    return Utf8ToWide(JoinPath(GetModuleDirectory(), std::string("Vandu\\Config\\") + file));
  };
  config->SetUIConfigFile(path("uiconfig.xml").c_str());
  config->SetName2IDFileRootPath(path("name2id.xml").c_str());
  config->SetCursorConfigFilePath(path("Cursor.xml").c_str());
}

}  // namespace pelmo
