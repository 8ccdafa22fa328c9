/*
 * Finds the library's service object through shared memory and wraps its log and file system.
 * Without that object, Log does nothing and ReadFile returns nothing.
 */
#include "host.h"

#include <cstring>

#include "codec/encoding.h"
#include "platform/named_memory.h"
#include "platform/process.h"

namespace ui {
namespace {

Vandu::ISetting* FindHost() {
  // Process 1234 looks for "1234QMF_Share_Mem". Its first four bytes hold the object's address;
  // when the memory is missing or too short, the address stays 0 and the result is null.
  const std::string name = std::to_string(pelmo::platform::CurrentProcessId()) + "QMF_Share_Mem";
  const auto memory = pelmo::platform::NamedMemory::Open(name);
  uint32_t address = 0;
  if (memory && memory->bytes().size() >= sizeof(address)) {
    std::memcpy(&address, memory->bytes().data(), sizeof(address));
  }
  return reinterpret_cast<Vandu::ISetting*>(static_cast<uintptr_t>(address));
}

}  // namespace

Vandu::ISetting* Host() {
  // Searches only once. A null result is kept too, so the memory must exist before the first call.
  static Vandu::ISetting* const host = FindHost();
  return host;
}

void Log(const std::string& text) {
  if (Host() != nullptr) Host()->QueryLogger()->WriteLog(pelmo::Utf8ToWide(text).c_str(), 1);
}

std::optional<std::string> ReadFile(const std::string& path) {
  constexpr uint32_t kNone = 0xFFFFFFFF;
  if (Host() == nullptr) return std::nullopt;
  Vandu::ICommonFileSys& files = *Host()->QueryFileSys();
  const uint32_t file = files.OpenFile(pelmo::Utf8ToWide(path).c_str());
  if (file == kNone) return std::nullopt;
  std::string content(files.GetFileSize(file), '\0');
  size_t read = 0;
  // One call may deliver less than was asked for, so reading goes on until the size is reached or
  // nothing more comes. A file that ends early counts as unreadable, while an empty one gives an
  // empty string.
  while (read < content.size()) {
    const uint32_t count =
        files.ReadFile(file, content.data() + read, static_cast<uint32_t>(content.size() - read));
    if (count == 0) break;
    read += count;
  }
  files.CloseFile(file);
  return read == content.size() ? std::optional(std::move(content)) : std::nullopt;
}

}  // namespace ui
