#include "upload/nim_form.h"

#include "codec/encoding.h"
#include "platform/random.h"

namespace pelmo {
namespace {

/// Stands between the parts. It is random, so no content holds it.
const std::string& Boundary() {
  static const auto& boundary = *new std::string(BytesToLowerHexString(platform::NewGuid()));
  return boundary;
}

std::string PartBegin(const std::string& name) {
  return "--" + Boundary() + "\r\nContent-Disposition: form-data; name=\"" + name + "\"";
}

}  // namespace

std::string FormFields(const std::map<std::string, std::string>& fields) {
  std::string form;
  for (const auto& [name, value] : fields) {
    if (!form.empty()) form += "\r\n";
    form += PartBegin(name) + "\r\n\r\n" + value;
  }
  return form;
}

std::string FormFile() {
  return "\r\n" + PartBegin("filecontent") +
         "; filename=\"data\"\r\nContent-Type: application/octet-stream\r\n\r\n";
}

std::string FormEnd() { return "\r\n--" + Boundary() + "--\r\n"; }

std::string FormContentType() {
  return "Content-Type: multipart/form-data; boundary=" + Boundary();
}

}  // namespace pelmo
