#if defined(__GNUC__) && !defined(__clang__)
#pragma GCC diagnostic ignored "-Wmaybe-uninitialized"  // in <regex>, under a sanitizer
#endif

#include "storage/stream_list.h"

#include <memory>
#include <optional>
#include <regex>
#include <utility>
#include <vector>

#include "base/common.h"
#include "base/log.h"

namespace pelmo {
namespace {

using Objects = std::vector<std::unique_ptr<OrvaNimObject>>;

/// Those in folders come behind the others.
int ListAll(const StreamPlace& place, Objects* objects) {
  int code = place.Object("")->ListObjects(objects);
  for (size_t i = 0; i < objects->size() && code == kObjectOk; ++i) {
    if ((*objects)[i]->IsFolder()) code = (*objects)[i]->ListObjects(objects);
  }
  return code;
}

/// Nothing for a pattern that is none.
std::optional<std::regex> ToExpression(std::string pattern) {
  Common::ReplaceAll(&pattern, "*", ".*");
  try {
    return std::regex(pattern);
  } catch (const std::regex_error&) {
    return std::nullopt;
  }
}

/// Under the name that the store knows, or under the one that the game gave.
bool Matches(const std::string& name, const std::regex& expression) {
  constexpr size_t kLongestName = 1024;  // matching goes as deep as the name is long
  if (name.size() > kLongestName) return false;
  try {
    return std::regex_match(name, expression) ||
           std::regex_match(PlainStreamFileName(name), expression);
  } catch (const std::regex_error&) {
    return false;
  }
}

}  // namespace

void DoListStreamFileImpl(const StreamPlace& place, const std::string& pattern,
                          AsyncListFileResult* event) {
  place.FinishAllCloses();
  Objects objects;
  if (const int code = ListAll(place, &objects); code != kObjectOk) {
    ORVA_LOG(kError,
             "[OrvaRemoteStorage][StorageHvbHelper::DoListStreamFileImpl] List File "
             "Failed.error:{}",
             code);
    return;
  }
  event->result = kSuccess;
  const auto expression = ToExpression(pattern);
  if (!expression) {
    ORVA_LOG(kError,
             "[OrvaRemoteStorage][StorageHvbHelper::DoListStreamFileImpl] List File Failedmatch "
             "failed.pattern:{}",
             pattern);
    return;
  }
  for (const auto& object : objects) {
    const std::string name = object->GetObjectPath().substr(1);
    if (object->IsFolder() || IsTempObject(name) || !Matches(name, *expression)) continue;
    const uint32_t index = event->all_file_num++;
    if (index < event->start_index || index - event->start_index >= event->num_files) continue;
    OrvaStreamFileInfo file{.filename = name};
    object->GetObjectSize(&file.file_size);
    event->file_list.PushBack(std::move(file));
  }
}

}  // namespace pelmo
