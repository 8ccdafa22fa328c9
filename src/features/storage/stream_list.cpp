#if defined(__GNUC__) && !defined(__clang__)
#pragma GCC diagnostic ignored "-Wmaybe-uninitialized"  // in <regex>, under a sanitizer
#endif

#include "storage/stream_list.h"

#include <algorithm>
#include <condition_variable>
#include <locale>
#include <memory>
#include <mutex>
#include <optional>
#include <regex>
#include <utility>
#include <vector>

#include "base/common.h"
#include "base/log.h"
#include "tasks/stop.h"
#include "tasks/task.h"

namespace pelmo {
namespace {

using Objects = std::vector<std::unique_ptr<OrvaNimObject>>;

std::string NameOf(const OrvaNimObject& object) { return object.GetObjectPath().substr(1); }

/// Lists all objects. Those in folders follow the others.
int ListAll(const StreamPlace& place, Objects* objects) {
  int code = place.Object("")->ListObjects(objects);
  for (size_t i = 0; i < objects->size() && code == kObjectOk; ++i) {
    if ((*objects)[i]->IsFolder()) code = (*objects)[i]->ListObjects(objects);
  }
  return code;
}

/// The standard library parses an expression recursively, and matches recursively, too: a long
/// text would exhaust the stack.
constexpr size_t kLongestText = 1024;

/// Returns nothing for an invalid pattern.
std::optional<std::regex> ToExpression(std::string pattern) {
  if (pattern.size() > kLongestText) return std::nullopt;
  Common::ReplaceAll(&pattern, "*", ".*");
  try {
    // The expression brings its `std::ctype` along: it may not find that of the global locale in a
    // game that has opened the library with `RTLD_DEEPBIND`.
    std::regex expression;
    expression.imbue({std::locale::classic(), new std::ctype<char>});
    return expression.assign(pattern);
  } catch (const std::regex_error&) {
    return std::nullopt;
  }
}

/// Whether the object's name or the name that the game has given matches.
bool Matches(const std::string& name, const std::regex& expression) {
  if (name.size() > kLongestText) return false;
  try {
    return std::regex_match(name, expression) ||
           std::regex_match(PlainStreamFileName(name), expression);
  } catch (const std::regex_error&) {
    return false;
  }
}

/// Asks the store for the sizes of files, with several requests at a time.
class SizeQuery : public std::enable_shared_from_this<SizeQuery> {
 public:
  explicit SizeQuery(Objects files) : files_(std::move(files)), sizes_(files_.size()) {}

  /// Returns the sizes in the order of the files; 0 for those that the store doesn't tell.
  std::vector<uint64_t> Run() {
    for (size_t i = 1; i < std::min(kAtOnce, files_.size()); ++i) {
      PostAsyncTask([self = shared_from_this()] { self->AskForSizes(); });
    }
    AskForSizes();
    const WaitsForOthers mark;
    std::unique_lock lock(lock_);
    answered_.wait(lock, LibraryStop(), [this] { return answers_ == files_.size(); });
    return sizes_;
  }
  const Objects& files() const { return files_; }

 private:
  static constexpr size_t kAtOnce = 8;

  void AskForSizes() {
    std::unique_lock lock(lock_);
    while (next_ < files_.size()) {
      const size_t file = next_++;
      lock.unlock();
      uint64_t size = 0;
      files_[file]->GetObjectSize(&size);
      lock.lock();
      sizes_[file] = size;
      ++answers_;
    }
    answered_.notify_one();
  }

  const Objects files_;
  std::mutex lock_;  // guards the members below
  std::condition_variable_any answered_;
  std::vector<uint64_t> sizes_;
  size_t next_ = 0, answers_ = 0;
};

}  // namespace

void DoListStreamFileImpl(const StreamPlace& place, const std::string& pattern,
                          AsyncListFileResult* event) {
  for (const std::string& name : place.FilesWithoutName()) place.FinishClose(name);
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
  Objects wanted;
  for (auto& object : objects) {
    const std::string name = NameOf(*object);
    if (object->IsFolder() || IsTempObject(name) || !Matches(name, *expression)) continue;
    const uint32_t index = event->all_file_num++;
    if (index < event->start_index || index - event->start_index >= event->num_files) continue;
    wanted.push_back(std::move(object));
  }
  const auto query = std::make_shared<SizeQuery>(std::move(wanted));
  const std::vector<uint64_t> sizes = query->Run();
  for (size_t i = 0; i < sizes.size(); ++i) {
    event->file_list.PushBack({.filename = NameOf(*query->files()[i]), .file_size = sizes[i]});
  }
}

}  // namespace pelmo
