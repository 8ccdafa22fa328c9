// Reads and writes the entries of "InstallFile.conf", in which the platform's program records the
// installed content:
//
//   {"dlc_install_list":[{"dlc_id":"1001","download_versionnum":"0","finished_bytes":"0",
//   "install_list":[{"install_time":"...","is_installed":true,"user_id":"700001"}],
//   "install_path":"C:\\content\\1001","need_download":false,"product_id":7,"sub_path":"",
//   "total_bytes":"0","version":"1.0.0.1","version_num":"281474976710657"}]}
#pragma once

#include <json/value.h>

#include <optional>

#include "content/dlc_state.h"

namespace pelmo {

Json::Value WriteInstallEntry(const OrvaDlcStateInfo& dlc);
/// Members that are missing or null keep their default. Nothing when a member has the wrong type.
std::optional<OrvaDlcStateInfo> ReadInstallEntry(const Json::Value& json);

}  // namespace pelmo
