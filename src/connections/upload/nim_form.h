// Forms as browsers send them ("multipart/form-data"):
//
//   FormFields(fields) + FormEnd()
//   FormFields(fields) + FormFile() + the bytes of a file + FormEnd()
#pragma once

#include <map>
#include <string>

namespace pelmo {

std::string FormFields(const std::map<std::string, std::string>& fields);
std::string FormFile();
std::string FormEnd();
/// The header line that goes with them.
std::string FormContentType();

}  // namespace pelmo
