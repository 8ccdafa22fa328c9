// Who signed a program.
#pragma once

#include <stop_token>
#include <string>
#include <string_view>

#include "platform/file.h"

namespace pelmo {

/// The display name of the signer of a file whose signature fits it. With an `expected` name the
/// two must be equal, case included. `name` may be null. The whole file is read, unless `stop`
/// comes first: then there is no signer.
bool Verifycert_info(const platform::PathText& path, std::string_view expected, std::string* name,
                     std::stop_token stop = {});
bool GetFileSignerSubject(const platform::PathText& path, std::string* name,
                          std::stop_token stop = {});

}  // namespace pelmo
