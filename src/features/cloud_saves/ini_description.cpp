/*
 * Reads and writes the description file and works out which saves differ between this machine and
 * the cloud. `kKeys` drives both reading and writing, so a key added there is handled in both
 * directions. `CompareDescriptions` sorts the names into lists, and `SaveDifferences::Code`
 * reduces those to one number.
 */
#include "cloud_saves/ini_description.h"

#include <algorithm>
#include <utility>

#include "orva/remote_storage.h"
#include "platform/error.h"
#include "platform/text.h"
#include "storage/storage_folder.h"

namespace pelmo {
namespace {

using File = StorageFileDescription;

// In the order in which they are written.
constexpr std::pair<const char*, std::string File::*> kKeys[] = {
    {"size", &File::Size},          {"version", &File::Version}, {"md5", &File::Md5},
    {"modify", &File::Modify},      {"remove", &File::Remove},   {"noupload", &File::NoUpload},
    {"timestamp", &File::Timestamp}};

bool IsNumber(std::string_view text) {
  return !text.empty() && text.find_first_not_of("0123456789") == text.npos;
}

/// Below 0 when `a` is the older one.
int CompareVersionNumbers(std::string_view a, std::string_view b) {
  // Numbers are compared as text, so they can have any length. Without leading zeros the longer
  // one is larger, and equal lengths compare digit by digit: "9" is older than "10", which a plain
  // text comparison would get wrong. If either isn't a number, plain text order decides.
  if (IsNumber(a) && IsNumber(b)) {
    // For "0" or "00" no other digit is found, and the minimum then removes the whole text, so
    // both count as equal.
    a.remove_prefix(std::min(a.find_first_not_of('0'), a.size()));
    b.remove_prefix(std::min(b.find_first_not_of('0'), b.size()));
    if (a.size() != b.size()) return a.size() < b.size() ? -1 : 1;
  }
  return a.compare(b);
}

}  // namespace

std::optional<Descriptions> ReadDescriptionFile(const platform::PathText& path) {
  auto sections = platform::ReadIniFile(path);
  // Has to be read right after the file, before another call can change the last error.
  const uint32_t error = platform::LastError();
  if (!sections && error != platform::kFileNotFound && error != platform::kPathNotFound) {
    return std::nullopt;
  }
  Descriptions files;
  if (!sections) return files;
  for (platform::IniSection& section : *sections) {
    File file;
    file.Filename = section.name;
    for (const auto& [key, member] : kKeys) {
      const std::string* const value = section.Find(key);
      // "0" is also what an unset mark looks like, so a missing key reads as not set.
      file.*member = value != nullptr ? *value : "0";
    }
    files[section.name] = std::move(file);
  }
  return files;
}

// Names are written as they are, so they must satisfy `IsIniName`: a "]" or a line break would end
// the section's header early.
bool WriteDescriptionFile(const platform::PathText& path, const Descriptions& files) {
  std::string text;
  for (const auto& [name, file] : files) {
    text.append("[").append(name).append("]\r\n");
    for (const auto& [key, member] : kKeys) {
      text.append(key).append("=").append(file.*member).append("\r\n");
    }
  }
  if (text.empty()) text = "\r\n";  // the servers take no empty file
  return platform::ReplaceFile(path, text);
}

bool IsIniName(std::string_view name) {
  return !name.empty() && name.find_first_of("]\r\n") == name.npos && platform::Trim(name) == name;
}

uint32_t SaveDifferences::Code() const {
  const bool has_upload = !upload.empty() || has_pending_upload;
  // A download together with an upload is a conflict. A removal that the cloud doesn't know yet
  // counts as an upload here, although it adds no name to `upload`.
  if (download.empty()) return has_upload ? uint32_t{kSDKErrorSyncNeedUpload} : 0;
  return has_upload ? kSDKErrorSyncConflict : kSDKErrorSyncNeedDownload;
}

SaveDifferences CompareDescriptions(const Descriptions& local, const Descriptions& cloud) {
  SaveDifferences differences;
  const auto add = [&](const std::string& name, bool download, bool upload) {
    if (download || upload) differences.changed.push_back(name);
    if (download) differences.download.push_back(name);
    if (upload) differences.upload.push_back(name);
  };
  for (const auto& [name, theirs] : cloud) {
    const auto found = local.find(name);
    if (found == local.end()) {
      add(name, theirs.NoUpload != "1", false);
      continue;
    }
    const File& ours = found->second;
    if (ours.is_removed()) differences.has_pending_upload = true;
    // A save removed here isn't fetched again, even if the cloud has a newer version, and one that
    // is kept to this machine is left alone.
    if (ours.is_removed() || ours.NoUpload == "1") continue;
    const int order = CompareVersionNumbers(ours.Version, theirs.Version);
    const int modify = platform::IniInt(ours.Modify, 0);
    // Different versions always ask for a download. With 10 here and 9 there the save is in both
    // lists, so `Code` reports a conflict. With 3 here and 4 there that happens only if `Modify`
    // isn't 0. With equal versions a save marked 1 is just uploaded.
    add(name, order != 0, order > 0 || (order < 0 ? modify != 0 : modify == 1));
  }
  for (const auto& [name, ours] : local) {
    if (cloud.contains(name)) continue;
    if (ours.is_removed()) {
      differences.has_forgotten = true;
    } else {
      // A save that the cloud lacks is uploaded only when it is marked as changed; otherwise it
      // appears in no list.
      add(name, false, ours.NoUpload != "1" && platform::IniInt(ours.Modify, 0) == 1);
    }
  }
  return differences;
}

std::string EscapeServerPath(std::string_view name) {
  const std::string normal = NormalizeFileName(name);
  // The separators are already backslashes at this point. Without one, a "#" stays unescaped, too.
  if (normal.find('\\') == normal.npos) return normal;
  std::string escaped;
  for (const char c : normal) {
    if (c == '#') {
      escaped += "#$";
    } else {
      escaped += c == '\\' ? '#' : c;
    }
  }
  return escaped;
}

}  // namespace pelmo
