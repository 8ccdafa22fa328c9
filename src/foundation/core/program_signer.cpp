#include "core/program_signer.h"

#include "base/signer.h"
#include "platform/process.h"
#include "tasks/stop.h"
#include "tasks/task.h"

namespace pelmo {

const std::string& ProgramSigner() {
  const WaitsForOthers mark;
  static const std::string& signer = *[] {
    auto* name = new std::string;
    GetFileSignerSubject(platform::ExecutablePath(), name, LibraryStop());
    return name;
  }();
  return signer;
}

}  // namespace pelmo
