/*
 * Copies a name into its fixed field, cut to 511 characters, and zeroes the rest.
 */
#include "vfs/i_file_sys.h"

#include <algorithm>
#include <iterator>

namespace pelmo::vfs {

void VFSFileInfo::SetName(std::u16string_view text) {
  text = text.substr(0, std::size(name) - 1);
  std::fill(std::copy(text.begin(), text.end(), name), std::end(name), u'\0');
}

}  // namespace pelmo::vfs
