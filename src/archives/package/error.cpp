/*
 * Keeps the last error behind a per-thread pointer, which leads to one process-wide value until a
 * thread switches to its own, and sends log lines to the debug output.
 */
#include "package/error.h"

#include <atomic>
#include <string>

#include "platform/text.h"

namespace pelmo::vfs {
namespace {

std::atomic<uint32_t> shared_error = kErrorNone;
thread_local std::atomic<uint32_t>* last_error = &shared_error;

}  // namespace

uint32_t GetLastError() { return *last_error; }
void SetLastError(uint32_t code) { *last_error = code; }

void UseOwnLastError() {
  thread_local std::atomic<uint32_t> own_error = kErrorNone;
  last_error = &own_error;
}

void WriteErrorLine(std::string_view text) {
  constexpr size_t kLongest = 1024;
  std::u16string line = u"[VFS][ERROR]" + platform::Utf8ToWide(text);
  // The limit counts UTF-16 units, prefix included.
  if (line.size() > kLongest) line.resize(kLongest);
  platform::DebugOutput(platform::WideToUtf8(line));
}

}  // namespace pelmo::vfs
