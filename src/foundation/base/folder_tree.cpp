#include "base/folder_tree.h"

#include <algorithm>
#include <utility>

#include "platform/error.h"

namespace pelmo {
namespace {

using platform::PathText;

bool IsLink(const platform::FileInfo& info) {
  return (info.attributes & platform::kAttributeLink) != 0;
}

/// The path behind all links. It ends with a separator, so that the path of a folder always starts
/// with the path of a folder that contains it.
std::string RealFolder(const PathText& folder) {
  std::string path = platform::RealPath(folder);
  if (!path.ends_with('\\')) path += '\\';
  return path;
}

/// Whether a link leads into a folder, even if its target there is missing, or is another link that
/// leads out.
bool LeadsInto(const PathText& link, const std::string& real_folder) {
  return platform::LinkTarget(link).starts_with(real_folder) ||
         (platform::PathExists(link) && platform::RealPath(link).starts_with(real_folder));
}

class TreeReader {
 public:
  TreeReader(const PathText& folder, const TreeChoice& choice)
      : root_(platform::SystemPath(folder) + '/'), choice_(choice), places_{RealFolder(folder)} {}

  FolderTree Read() {
    if (platform::PathExists(At("")) || !platform::GetFileInfo(At(""))) {
      ReadFolder("", false);
    } else {  // only the link itself is there
      tree_.lost_links.emplace_back();
      NoteError(platform::kPathNotFound);
    }
    return std::move(tree_);
  }

 private:
  PathText At(const std::string& path) const { return PathText::AsSpelt(root_ + path); }

  void ReadFolder(const std::string& prefix, bool is_linked) {
    auto entries = platform::ListFolder(At(prefix));
    if (!entries) {
      // Another disk may have folders that are closed to the player, such as "lost+found".
      const bool is_closed = is_linked && platform::LastError() == platform::kAccessDenied;
      if (!is_closed) NoteError(platform::LastError());
      return;
    }
    for (platform::FileInfo& info : *entries) {
      const std::string path = prefix + info.name;
      if (info.is_special || (choice_.wants && !choice_.wants(path, info))) continue;
      if (info.name.find('\\') != info.name.npos) {  // it would be read as a path
        NoteError(platform::kInvalidParameter);
      } else if (IsLink(info)) {
        FollowLink(prefix, {path, std::move(info), true});
      } else {
        Add({path, std::move(info), is_linked});
      }
    }
  }

  void Add(TreeEntry entry) {
    const bool is_folder = entry.info.is_folder(), is_linked = entry.is_linked;
    const std::string path = entry.path;
    tree_.entries.push_back(std::move(entry));
    if (is_folder) ReadFolder(path + '/', is_linked);
  }

  void FollowLink(const std::string& prefix, TreeEntry link) {
    if (!platform::PathExists(At(link.path))) {
      if (!IsInnerLink(root_, link.path)) tree_.lost_links.push_back(link.path);
      return;
    }
    if (!link.info.is_folder()) return Add(std::move(link));
    const size_t known_places = places_.size();
    places_.push_back(RealFolder(At(prefix)));
    const std::string target = RealFolder(At(link.path));
    if (IsInner(At(link.path), target)) {
      tree_.inner_links.push_back(link.path);
    } else {
      places_.push_back(target);
      Add(std::move(link));
    }
    places_.resize(known_places);
  }

  bool IsInner(const PathText& link, const std::string& target) const {
    return std::ranges::any_of(places_, [&](const std::string& place) {
      return place.starts_with(target) || (!choice_.with_inner_links && LeadsInto(link, place));
    });
  }

  void NoteError(uint32_t error) {
    if (tree_.error == 0) tree_.error = error;
  }

  const std::string root_;
  const TreeChoice& choice_;
  FolderTree tree_;
  /// The real paths of the root folder, and of each followed link's parent folder and target.
  std::vector<std::string> places_;
};

}  // namespace

FolderTree ReadFolderTree(const PathText& folder, const TreeChoice& choice) {
  return TreeReader(folder, choice).Read();
}

bool IsInnerLink(const std::string& folder, const std::string& path) {
  const PathText place = PathText::AsSpelt(folder + '/' + path);
  const auto info = platform::GetFileInfo(place);
  if (!info || !IsLink(*info)) return false;
  const PathText beside = PathText::AsSpelt(folder + '/' + path.substr(0, path.rfind('/') + 1));
  return LeadsInto(place, RealFolder(folder)) || LeadsInto(place, RealFolder(beside));
}

PathText PlaceOfFile(const std::string& folder, const std::string& path) {
  const PathText place = PathText::AsSpelt(folder + '/' + path);
  const auto info = platform::GetFileInfo(place);
  const bool stays = !info || !IsLink(*info) || IsInnerLink(folder, path);
  return stays ? place : PathText::AsSpelt(platform::RealPath(place));
}

}  // namespace pelmo
