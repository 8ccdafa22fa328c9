// Finds and runs the scripts of the windows.
#include <set>
#include <string>
#include <vector>

#include "base/log.h"
#include "base/path.h"
#include "base/redact.h"
#include "codec/encoding.h"
#include "platform/text.h"
#include "ui/engine.h"
#include "ui/file_sys.h"
#include "ui/qmf_ui.h"
#include "ui/script_adapter.h"
#include "vfs/facade.h"
#include "vfs/i_file_sys.h"

namespace pelmo {
namespace {

std::u16string ScriptRoot() {
  const TVanduPtr<Vandu::IUIConfig> config(EngineIniPath());
  char16_t root[260] = {};
  if (config) config->GetScriptRootPath(root, std::size(root));
  if (root[0] != 0) return root;
  return Utf8ToWide(JoinPath(GetModuleDirectory(), "\\qmf_ui\\lua_script") + "\\");
}

/// `folder` ends with a "\".
void FindDescriptions(vfs::VFS& archive, const std::u16string& folder,
                      std::vector<std::string>* found) {
  vfs::VFSFileInfo entry;
  const uint32_t listing = archive.FindFirstChild(folder.c_str(), &entry);
  if (listing == 0) return;
  do {
    if (entry.is_folder()) {
      FindDescriptions(archive, folder + entry.name + u"\\", found);
    } else if (platform::SameName(WideToUtf8(entry.name), "desc.lua")) {
      found->push_back(WideToUtf8(folder + entry.name));
    }
  } while (archive.FindNextChild(listing, &entry));
  archive.FindClose(listing);
}

}  // namespace

void Log(const char* text, bool is_error) {
  if (text != nullptr) ORVA_LOG(is_error ? kError : kTrace, "{}", Redact(text));
}

bool Require(const char* path) {
  static std::set<std::string>& required = *new std::set<std::string>;
  if (path == nullptr) return false;
  std::string name = path;
  for (char& c : name) c = platform::LowerAscii(c);
  if (!required.insert(name).second) return true;
  ORVA_LOG(kTrace, "[Require]{}", name);
  return Script_adapter::Instance().DoFile(name);
}

void LoadDesc() {
  vfs::VFS* archive = OpenUiArchive();
  if (archive == nullptr) return;
  std::vector<std::string> descriptions;
  FindDescriptions(*archive, ScriptRoot(), &descriptions);
  CloseUiArchive(archive);
  for (const std::string& description : descriptions) Require(description.c_str());
}

}  // namespace pelmo
