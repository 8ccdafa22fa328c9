// Lists all files and folders below a folder, so that it can be copied, compared, uploaded or
// replaced.
//
// Players move a part of a folder to another disk and leave a link in its place. So links are
// followed, except those whose target is missing and those that would lead in circles. Sockets,
// pipes and devices are left out.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "platform/file.h"

namespace pelmo {

struct TreeEntry {
  std::string path;         // below the folder, with "/" between names
  platform::FileInfo info;  // of a link: that of its target, and `kAttributeLink`
  bool is_linked = false;   // is a link, or lies behind one
};

struct FolderTree {
  std::vector<TreeEntry> entries;  // each folder before what is in it
  /// Links whose targets are missing, except inner ones, see `IsInnerLink`: their disk may not be
  /// plugged in. "" is the folder itself.
  std::vector<std::string> lost_links;
  /// Links to folders that contain the link, or that are listed under another path anyway. Writing
  /// behind such a link would change other files of the tree.
  std::vector<std::string> inner_links;
  uint32_t error = 0;  // the first reason why the list is incomplete; 0 when it is complete
};

struct TreeChoice {
  /// Whether an entry belongs to the tree, with all that is in it.
  std::function<bool(const std::string& path, const platform::FileInfo& info)> wants = nullptr;
  /// Also follow links to other folders of the tree, unless these contain the link. Only for a tree
  /// that is read and not written.
  bool with_inner_links = false;
};

FolderTree ReadFolderTree(const platform::PathText& folder, const TreeChoice& choice = {});

/// Whether a path below the folder is a link to another place in the folder, or to one beside the
/// link. When nothing is there any more, it was deleted.
bool IsInnerLink(const std::string& folder, const std::string& path);

/// The file to replace when a file below the folder gets new content. For a link this is its
/// target, so that the link stays; but the link itself when it is an inner one.
platform::PathText PlaceOfFile(const std::string& folder, const std::string& path);

}  // namespace pelmo
