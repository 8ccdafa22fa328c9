/*
 * Add puts requests in a queue, and a thread in Run reads the front one part by part through the
 * callback, into a buffer whose content it ignores. One mutex guards the queue, the set of queued
 * paths and both flags; it is released during a read, so callers can add or pause meanwhile.
 */
#include "vfs/file_loader.h"

#include <algorithm>
#include <vector>

#include "package/error.h"
#include "platform/text.h"

namespace pelmo::vfs {
namespace {

// The pause and stop flags are looked at between parts, so this bounds how much is still read
// after either is set.
constexpr uint32_t kPartSize = 1 << 20;

}  // namespace

bool FileLoader::Start() {
  is_stopping_ = false;
  thread_.emplace();
  if (thread_->Start([this] { Run(); })) return true;
  thread_.reset();
  return false;
}

void FileLoader::Stop() {
  if (thread_) {
    {
      std::lock_guard guard(lock_);
      is_stopping_ = true;
    }
    wake_.notify_one();
    thread_->Join();
    thread_.reset();
  }
  // Only after the join may the queue be cleared, because Run keeps a reference to its front while
  // the lock is released.
  std::lock_guard guard(lock_);
  queue_.clear();
  queued_.clear();
  is_paused_ = false;
}

void FileLoader::Add(std::u16string_view path, uint32_t size) {
  {
    std::lock_guard guard(lock_);
    if (!queued_.emplace(path).second) return;
    queue_.push_back({.path = std::u16string(path), .size = size});
  }
  wake_.notify_one();
}

void FileLoader::Pause() {
  std::lock_guard guard(lock_);
  is_paused_ = true;
}

void FileLoader::Resume() {
  std::lock_guard guard(lock_);
  is_paused_ = false;
  if (!queue_.empty()) wake_.notify_one();
}

void FileLoader::Run() {
  UseOwnLastError();
  std::vector<std::byte> buffer;  // made for the first file: many never read ahead
  std::unique_lock lock(lock_);
  while (true) {
    wake_.wait(lock, [&] { return is_stopping_ || (!is_paused_ && !queue_.empty()); });
    if (is_stopping_) return;

    // The reference survives the unlocked read: push_back on a deque moves no elements, and only
    // this thread removes any.
    Request& request = queue_.front();
    const uint32_t size = std::min(request.size - request.loaded, kPartSize);
    lock.unlock();
    buffer.resize(kPartSize);
    const auto read = read_(request.path, request.loaded, std::span(buffer).first(size));
    if (!read) VFS_LogError("预加载文件{}失败", platform::WideToUtf8(request.path));
    lock.lock();

    request.loaded += read.value_or(0);
    // A file may have become shorter than it was when it was queued.
    if (read.value_or(0) == 0 || request.loaded >= request.size) {
      // The path must leave the set first, as pop_front destroys the request that holds it.
      queued_.erase(request.path);
      queue_.pop_front();
    }
  }
}

}  // namespace pelmo::vfs
