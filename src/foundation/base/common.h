// Everyday functions: files and folders, versions, small texts. One include for all of `Common`.
//
// Paths come with either separator. Failures that have a system error leave it in
// `platform::LastError`.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/path.h"
#include "codec/encoding.h"
#include "codec/url.h"
#include "platform/file.h"
#include "platform/text.h"

namespace pelmo::Common {

using platform::PathText;

using platform::DirectoryExists;
using platform::FileExists;
using platform::PathExists;

/// True when the folder exists afterwards.
bool CreateDirectoryRecursively(const PathText& folder);
/// Makes the folder in which `file` is to lie.
bool CreateParentFolder(const PathText& file);

/// Copies a file and its time. An old target is replaced in one step, after the copy has been
/// synced.
bool CopyFile(const PathText& from, const PathText& to);
/// Moves a file, over an old target if there is one. Makes the target's folder, and copies the file
/// when that folder lies on another disk.
bool MoveFile(const PathText& from, const PathText& to);
/// Copies a file, a folder or a pattern ("X:\a\*") into a folder, which is made when missing.
/// Overwrites. Links are followed on both sides, see `FolderTree`.
bool CopyDir(const PathText& from, const PathText& to);
/// Whether a file's name is one that `CopyFile` and `CopyDir` give to copies that are not complete
/// yet. A process that is killed leaves such files behind.
bool IsUnfinishedCopy(std::string_view name);
/// Empties a folder, and removes it when `remove_folder` is set; else its sub-folders stay too,
/// empty. Links are removed, never followed. A missing folder is a success.
bool DeleteDirAndFile(const PathText& folder, bool remove_folder, bool go_on_after_errors);

/// The whole content; empty when it cannot be read.
std::string ReadFileToString(const PathText& path);
bool ReadFileW(const PathText& path, std::string* content);
bool QueryFileSize(const PathText& path, uint64_t* size);
uint64_t GetFileSize(const PathText& path);  // 0 when there is no such file

/// The MD5 of the content in lower-case hex, with the file's own extension.
bool GenerateMd5Filename(const std::string& path, std::string* name);

/// "1.2.3.4", as the build stored it in the file.
bool GetFileVersion(const PathText& path, std::string* version);
bool GetCurrentModuleVersion(std::string* version);
/// Packs the first four numbers of a version into 16 bits each. False, and `number` stays as it
/// was, when there are fewer than four.
bool VersionStringToU64(std::string_view version, uint64_t* number);

/// Whether the log is to be enciphered: yes, unless "log.info" beside the library says no.
bool IsLogCryptEnabled();

using platform::Trim;
/// True when something was replaced and the text is not empty now.
bool ReplaceFirst(std::string* text, std::string_view from, std::string_view to);
void ReplaceAll(std::string* text, std::string_view from, std::string_view to);
/// False when the text is null or begins with "orva" in any case.
bool HasNoOrvaPrefix(const char* text);

/// Decimal, with its terminator. False, buffer untouched, when it does not fit.
bool FormatU64(char* buffer, size_t capacity, uint64_t number);
/// Reads a text that is one decimal number, with white space around it at most. "-5" gives 2^64 -
/// 5.
bool StringToU64(std::string_view text, uint64_t* number);

/// 100 ns units since 1601 to seconds since 1970.
int64_t FileTimeToUnixTime(int64_t file_time);

/// A new GUID: "%08X-%04X-%04x-%02X%02X-" and twelve more upper-case digits.
bool GetGuidString(std::string* guid);

}  // namespace pelmo::Common
