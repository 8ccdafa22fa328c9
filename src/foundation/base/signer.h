// Who signed a program.
#pragma once

#include <string>
#include <string_view>

#include "platform/file.h"

namespace pelmo {

/// The display name of the signer of a file whose signature fits it. With an `expected` name the
/// two must be equal, case included. `name` may be null.
bool Verifycert_info(const platform::PathText& path, std::string_view expected, std::string* name);
bool GetFileSignerSubject(const platform::PathText& path, std::string* name);

}  // namespace pelmo
