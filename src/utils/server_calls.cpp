#include "utils/utils.h"

namespace pelmo {
OrvaResult OrvaUtilsImpl::DirtyWordsFilter(const OrvaBaseString&, bool, OrvaDirtyWordsResult*) {
  return kErrorUnimplemented;
}
OrvaResult OrvaUtilsImpl::GetLaunchAppParameters(std::uint32_t, OrvaBaseString*) {
  return kErrorUnimplemented;
}
OrvaResult OrvaUtilsImpl::GetCountryCodeOfCurrentLoggedInIP(OrvaBaseString*) {
  return kErrorUnimplemented;
}
}  // namespace pelmo
