// Who signed the program that this process runs.
#pragma once

#include <string>

namespace pelmo {

/// The signer's display name; empty when the program isn't signed. The first call reads the whole
/// program, and other threads that call meanwhile wait for its answer: so only workers may call
/// this.
const std::string& ProgramSigner();

}  // namespace pelmo
