#include "platform/ownership.h"

#include <grp.h>
#include <pwd.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <array>
#include <filesystem>
#include <string_view>

namespace pelmo::platform {
namespace {

namespace fs = std::filesystem;

/// Whether a group is the one that many systems make for each user: it has the user's name, and no
/// other members.
bool IsOwnGroup(gid_t id) {
  std::array<char, 16384> user_texts, group_texts;
  passwd user, *found_user = nullptr;
  group group, *found_group = nullptr;
  getpwuid_r(geteuid(), &user, user_texts.data(), user_texts.size(), &found_user);
  getgrgid_r(id, &group, group_texts.data(), group_texts.size(), &found_group);
  if (found_user == nullptr || found_group == nullptr) return false;
  const std::string_view name = user.pw_name;
  for (char** member = group.gr_mem; *member != nullptr; ++member) {
    if (*member != name) return false;
  }
  return group.gr_name == name;
}

/// Whether only this user and root can change one file or link, or replace what a folder holds.
bool IsOnlyOurs(const fs::path& path, const struct stat& status) {
  if (status.st_uid != geteuid() && status.st_uid != 0) return false;
  if (S_ISLNK(status.st_mode)) return true;  // nobody can write a link itself
  // In a folder such as /tmp all may make files, but nobody can replace another user's.
  if (S_ISDIR(status.st_mode) && (status.st_mode & S_ISVTX) != 0) return true;
  if ((status.st_mode & S_IWOTH) != 0) return false;
  if ((status.st_mode & S_IWGRP) == 0) return true;
  // Where a file has a list of further users with rights, these count as its group's rights.
  const bool has_list = getxattr(path.c_str(), "system.posix_acl_access", nullptr, 0) > 0;
  return !has_list && IsOwnGroup(status.st_gid);
}

bool IsSafe(const fs::path& path, int* links_left) {
  if (path.has_relative_path() && !IsSafe(path.parent_path(), links_left)) return false;
  struct stat status;
  if (lstat(path.c_str(), &status) != 0 || !IsOnlyOurs(path, status)) return false;
  if (!S_ISLNK(status.st_mode)) return true;
  std::error_code error;
  const fs::path target = fs::read_symlink(path, error);
  return !error && --*links_left > 0 && IsSafe(path.parent_path() / target, links_left);
}

}  // namespace

bool IsSafeFromOthers(const PathText& path) {
  std::error_code error;
  int links_left = 40;  // as many as the system follows
  return IsSafe(fs::absolute(SystemPath(path), error), &links_left);
}

}  // namespace pelmo::platform
