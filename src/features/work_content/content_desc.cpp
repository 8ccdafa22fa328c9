/*
 * Converts the description of a version between JSON and `ContentDescription`, and keeps the rules
 * for paths of files in it. Reading goes from the version to the content, since the root folder
 * may contain the version. Each entry passes `IsContentFilePath` before `AddFile` stores it under
 * its normalized path. Writing leaves out what is empty, in a form that the reading part accepts
 * again.
 */
#include "work_content/content_desc.h"

#include <json/writer.h>

#include <algorithm>
#include <utility>

#include "base/common.h"
#include "base/log.h"
#include "codec/json.h"
#include "codec/text_number.h"
#include "platform/text.h"

namespace pelmo {
namespace {

/// Reads a text. Numbers and truth values are converted, and a missing member is an empty text.
/// False for lists and objects.
bool ReadText(const Json::Value& object, std::string_view name, std::string* text) {
  const Json::Value* member = FindJsonMember(object, name);
  if (member == nullptr || member->isNull()) {
    text->clear();
    return true;
  }
  if (!member->isConvertibleTo(Json::stringValue)) return false;
  *text = member->asString();
  return true;
}

// The path is tested last, once it has been read. A missing one has become an empty text, which
// `IsContentFilePath` refuses.
bool ReadFileEntry(const Json::Value& value, ContentFileEntry* entry) {
  return ReadText(value, "file_path", &entry->file_path) && ReadText(value, "md5", &entry->md5) &&
         ReadText(value, "sha", &entry->sha) && IsContentFilePath(entry->file_path);
}

bool ReadFiles(const Json::Value& files, ContentDescription* description) {
  for (const Json::Value& value : files) {
    if (!value.isObject()) {
      return ORVA_FAIL(false, "[SpaceWork][ParseFromJson]single_content_file is not an object");
    }
    ContentFileEntry entry;
    std::string size;
    // One of the two checksums is enough.
    if (!ReadFileEntry(value, &entry) || !ReadText(value, "file_size", &size) ||
        (entry.md5.empty() && entry.sha.empty())) {
      return ORVA_FAIL(false, "[SpaceWork][ParseFromJson]file_path or (md5 and sha) is invalid");
    }
    // A size that doesn't start with a number counts as 0 and doesn't make the entry invalid.
    const auto number = ReadLeadingNumber(size);
    entry.file_size = number ? number->value : 0;
    description->AddFile(std::move(entry));
  }
  return true;
}

bool ReadEmptyFiles(const Json::Value& files, ContentDescription* description) {
  if (!files.isArray()) {
    return ORVA_FAIL(false, "[SpaceWork][ParseFromJson]empty_files_json is not array");
  }
  for (const Json::Value& value : files) {
    // Remembers the list from which the entry came, so that `ContentToJson` can put it back there.
    // Checksums may be missing here, and no size is read.
    ContentFileEntry entry{.is_empty = true};
    if (!ReadFileEntry(value, &entry)) {
      return ORVA_FAIL(false, "[SpaceWork][ParseFromJson]empty_file's path is invalid");
    }
    description->AddFile(std::move(entry));
  }
  return true;
}

/// Whether a file is listed that must be the folder of another one.
bool HasFileAsFolder(const ContentFiles& files) {
  return std::ranges::any_of(files, [&](const auto& entry) {
    const std::string& path = entry.first;
    // For "a/b/c.txt" this looks up "a" and then "a/b". The whole path is not looked up, as it
    // would find itself.
    for (size_t end = path.find('/', 1); end != path.npos; end = path.find('/', end + 1)) {
      if (files.contains(path.substr(0, end))) return true;
    }
    return false;
  });
}

bool ParseFromJson(const Json::Value& content, ContentDescription* description) {
  if (!ReadJsonString(content, "root_dir", &description->root_dir)) {
    return ORVA_FAIL(false, "[SpaceWork][ParseFromJson]root_dir is not string");
  }
  // Needs the version, which `ParseVersionFromJson` must have read before: with version 1.2,
  // "data/{version}" becomes "data/1.2".
  Common::ReplaceAll(&description->root_dir, "{version}", description->version);
  const Json::Value* files = FindJsonMember(content, "files");
  if (files == nullptr || !files->isArray()) {
    return ORVA_FAIL(false, "[SpaceWork][ParseFromJson]files is not an array");
  }
  // This list may be missing, but "files" may not. The folders are compared after both lists are
  // read, because a file in one may be the folder of a file in the other.
  const Json::Value* empty_files = FindJsonMember(content, "empty_files");
  return ReadFiles(*files, description) &&
         (empty_files == nullptr || ReadEmptyFiles(*empty_files, description)) &&
         (!HasFileAsFolder(description->files) ||
          ORVA_FAIL(false, "[SpaceWork][ParseFromJson]a file is the folder of another one"));
}

bool ParseVersionFromJson(const Json::Value& base_info, ContentDescription* description) {
  if (!ReadJsonString(base_info, "version", &description->version)) {
    return ORVA_FAIL(false, "[SpaceWork][ParseFromJson]version is not string");
  }
  // A missing or unfit number is no failure: the description keeps the one it had.
  uint32_t number = 0;
  if (ReadJsonUInt(base_info, "internal_version", &number)) {
    description->internal_version = static_cast<int32_t>(number);
  } else {
    ORVA_LOG(kTrace, "[SpaceWork][ParseFromJson]internal_version is not uint");
  }
  // Reset first, so that a description used again doesn't keep the flag from before.
  description->is_history_version = false;
  GetJsonBool(base_info, "is_history_version", true, &description->is_history_version);
  return true;
}

Json::Value FileEntryToJson(const ContentFileEntry& entry) {
  Json::Value value;
  value["file_path"] = entry.file_path;
  if (!entry.md5.empty()) value["md5"] = entry.md5;
  if (!entry.sha.empty()) value["sha"] = entry.sha;
  // Written as text; `ReadText` takes texts and numbers alike.
  value["file_size"] = std::to_string(entry.file_size);
  return value;
}

Json::Value ContentToJson(const ContentDescription& description) {
  Json::Value content;
  content["root_dir"] = description.root_dir;
  // Set even when all files are empty ones, because `ParseFromJson` refuses a content without this
  // list.
  content["files"] = Json::arrayValue;
  for (const auto& [path, entry] : description.files) {
    content[entry.is_empty ? "empty_files" : "files"].append(FileEntryToJson(entry));
  }
  return content;
}

Json::Value VersionToJson(const ContentDescription& description) {
  Json::Value base_info;
  base_info["version"] = description.version;
  // -1 is left out. The cast undoes the one made on reading.
  if (description.internal_version != -1) {
    base_info["internal_version"] = static_cast<uint32_t>(description.internal_version);
  }
  if (description.is_history_version) base_info["is_history_version"] = true;
  return base_info;
}

// Makes one key from the different spellings of a path: "a\.\b//c.txt" becomes "a/b/c.txt". It
// doesn't resolve "..", which `IsContentFilePath` has to refuse beforehand.
std::string PlaceOf(std::string file_path) {
  std::ranges::replace(file_path, '\\', '/');
  std::string place;
  for (std::string_view name : platform::Split(file_path, '/')) {
    if (name.empty() || name == ".") continue;
    if (!place.empty()) place += '/';
    place += name;
  }
  return place;
}

}  // namespace

// Checksums are stored in small letters, so that they can be compared as plain texts. An entry
// replaces an earlier one at the same place, and as the empty files are read last, they win over
// the others.
void ContentDescription::AddFile(ContentFileEntry entry) {
  std::ranges::transform(entry.md5, entry.md5.begin(),
                         [](char c) { return platform::LowerAscii(c); });
  std::ranges::transform(entry.sha, entry.sha.begin(),
                         [](char c) { return platform::LowerAscii(c); });
  if (entry.file_path.size() > longest_file_path.size()) longest_file_path = entry.file_path;
  // Taken before the entry is moved away in the next line.
  std::string place = PlaceOf(entry.file_path);
  files.insert_or_assign(std::move(place), std::move(entry));
}

// Everything but the internal version returns to its default. The new value is complete before it
// is assigned, so the old number can still be read.
void ContentDescription::Clear() { *this = {.internal_version = internal_version}; }

// Accepts paths that stay below their folder and end in a name. "a/../b", "a/" and "a/." are
// refused, while "a..b/c" is fine. Empty names before the last one pass, since `PlaceOf` drops
// them.
bool IsContentFilePath(std::string_view file_path) {
  if (file_path.find('\0') != file_path.npos) return false;
  std::string_view last;
  // With `<=` a path that ends in a slash gets one more round, which leaves `last` empty: for
  // "a/", `begin` is 2, the size of the path.
  for (size_t begin = 0; begin <= file_path.size();) {
    const size_t end = std::min(file_path.find_first_of("/\\", begin), file_path.size());
    last = file_path.substr(begin, end - begin);
    if (last == "..") return false;
    begin = end + 1;
  }
  return !last.empty() && last != ".";
}

// `path` must be spelt like the keys, without a slash at the end. The slash is added so that "ab"
// doesn't count as lying below "a"; the first key from "a/" on tells whether there is one.
bool HasFilesAt(const ContentFiles& files, const std::string& path) {
  const auto below = files.lower_bound(path + '/');
  return files.contains(path) || (below != files.end() && below->first.starts_with(path + '/'));
}

// Puts no slash between the two, so `folder` must bring its own.
platform::PathText ContentPath(std::string_view folder, std::string_view file_path) {
  return platform::PathText::AsSpelt(std::string(folder) + std::string(file_path));
}

bool ParseDescFromJson(const Json::Value& value, ContentDescription* description) {
  const Json::Value* base_info = FindJsonMember(value, "base_info");
  if (base_info == nullptr || !base_info->isObject() ||
      !ParseVersionFromJson(*base_info, description)) {
    return false;
  }
  const Json::Value* content = FindJsonMember(value, "content");
  // A content that is missing or no object is accepted, and gives a description with a version but
  // no new files.
  if (content != nullptr && content->isObject() && !ParseFromJson(*content, description)) {
    return false;
  }
  // Reached only when everything was read, so a failure leaves the flag as it was.
  description->not_loaded = false;
  return true;
}

bool ParseDescriptionJsonFile(const std::string& path, ContentDescription* description) {
  ORVA_LOG(kTrace, "[SpaceWork]ParseDescriptionJsonFile path={}", path);
  const auto text = platform::ReadWholeFile(path);
  Json::Value value;
  // Up to here the description is untouched. Only a failure in `ParseDescFromJson` can leave it
  // half filled, which is why it is cleared after that.
  if (!text || !ParseJsonString(*text, &value)) {
    return ORVA_FAIL(false, "[SpaceWork]ParseDescriptionJsonFile desc_file can not read");
  }
  if (!value.isObject()) return false;
  if (ParseDescFromJson(value, description)) return true;
  description->Clear();
  return ORVA_FAIL(false, "[SpaceWork][ParseDescriptionJsonFile]failed");
}

Json::Value DescToJson(const ContentDescription& description) {
  Json::Value value;
  value["base_info"] = VersionToJson(description);
  // Without files the root folder isn't written either.
  if (!description.files.empty()) value["content"] = ContentToJson(description);
  return value;
}

std::string DescToText(const ContentDescription& description) {
  Json::StreamWriterBuilder writer;
  writer["commentStyle"] = "None";
  writer["indentation"] = "\t";
  // Keeps characters beyond ASCII readable in the file, instead of writing them as escapes.
  writer["emitUTF8"] = true;
  return Json::writeString(writer, DescToJson(description)) + "\n";
}

}  // namespace pelmo
