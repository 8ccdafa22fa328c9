/*
 * Writes records to a file whose name comes from a time pattern and a number. Write first lets
 * Prepare choose and open the file, then collects the bytes in a buffer that Flush empties by time
 * or by size. A full file or a new time period closes the current file, and the next one is opened
 * under the name that NextPath or ShiftFiles leaves in path_. The size that is tested includes
 * bytes still waiting, so the limit holds without asking the file.
 */
#include "bus/log/file_device.h"

#include <algorithm>
#include <ctime>

#include "base/common.h"
#include "base/log.h"
#include "platform/clock.h"
#include "platform/os/system.h"

namespace pelmo::bus {
namespace {

constexpr uint32_t kMaxSize = 4'200'000'000;
constexpr size_t kMaxPath = 1'024;
constexpr size_t kLeastBuffer = 4'096;
constexpr std::string_view kScheme = "file://";

std::string ExpandTime(const std::string& pattern, int64_t seconds) {
  std::tm parts{};
  platform::os_localtime_r(seconds, &parts);
  char text[kMaxPath];
  // strftime returns 0 when the text does not fit, which gives an empty name.
  return std::string(text, std::strftime(text, sizeof text, pattern.c_str(), &parts));
}

}  // namespace

FileDevice::FileDevice(const KLGDevFile& conf) : conf_(conf) {
  if (conf_.SizeLimit == 0) conf_.SizeLimit = kMaxSize;
  conf_.SizeLimit = std::min(conf_.SizeLimit, kMaxSize);
  if (conf_.Pattern.starts_with(kScheme)) conf_.Pattern.erase(0, kScheme.size());
}

std::string FileDevice::NameOf(uint32_t index) const {
  return index == 0 ? base_ : base_ + "." + std::to_string(index);
}

std::string FileDevice::NextPath(int64_t now) {
  const int64_t precision = std::max<int64_t>(conf_.Precision, 1);
  // The time is rounded down to its period, so names change only at its borders: with a precision
  // of 3600, second 7300 is named as 7200.
  const std::string base = ExpandTime(conf_.Pattern, now / precision * precision);
  if (base != base_) {
    // Numbering starts over with a new base. Without MaxRotate it goes on to the last number of
    // the unbroken row of files that exist.
    base_ = base;
    index_ = 0;
    while (conf_.MaxRotate == 0 && platform::FileExists(NameOf(index_ + 1))) ++index_;
  }
  return NameOf(index_);
}

void FileDevice::ChooseLatest() {
  int64_t latest = 0;
  for (uint32_t i = 0; i < conf_.MaxRotate; ++i) {
    const auto info = platform::GetFileInfo(NameOf(i));
    // On equal times the higher number wins.
    if (!info || info->write_time < latest) continue;
    latest = info->write_time;
    index_ = i;
  }
}

bool FileDevice::Open() {
  last_write_ = platform::UnixSeconds();
  path_ = NextPath(last_write_);
  // With RotateStick the current file is PATH itself, so there is nothing to choose.
  if (!conf_.NoFindLatest && !conf_.RotateStick) {
    ChooseLatest();
    path_ = NameOf(index_);
  }
  return OpenFile(platform::Disposition::kOpenAlways);
}

bool FileDevice::OpenFile(platform::Disposition disposition) {
  using namespace platform;
  Common::CreateParentFolder(path_);
  file_ = File::Open(path_, Access::kWrite, Share::kSameUser, disposition);
  if (!file_) return false;
  size_ = file_->Size().value_or(0);
  // Appends behind what the file already holds; those bytes count towards the limit.
  file_->Seek(size_);
  return true;
}

void FileDevice::CloseFile() {
  // Must come before the reset: without a file, Flush drops what is waiting.
  Flush();
  file_.reset();
}

void FileDevice::TakeNextNumber() {
  if (conf_.MaxRotate > 0) {
    // With MaxRotate 3 the numbers run 0, 1, 2, 0, and the oldest file is reused.
    index_ = (index_ + 1) % conf_.MaxRotate;
  } else {
    do {
      ++index_;
    } while (platform::FileExists(NameOf(index_)));
  }
}

/// PATH becomes PATH.1, that PATH.2 and so on. The last one goes.
void FileDevice::ShiftFiles() {
  // From the top down, so that no file is overwritten before it has moved: with 3 files PATH.1
  // goes to PATH.2 first, then PATH to PATH.1.
  for (uint32_t i = conf_.MaxRotate - 1; i > 0; --i) platform::MoveFile(NameOf(i - 1), NameOf(i));
  index_ = 0;
  path_ = base_;
}

bool FileDevice::Prepare(int64_t now, uint64_t size) {
  if (file_ && size_ + size > conf_.SizeLimit) {
    CloseFile();
    TakeNextNumber();
  }
  const int64_t last = std::exchange(last_write_, now);
  // The usual way out: within one period the name cannot change, so the pattern is not expanded
  // again.
  if (file_ && (conf_.Precision == 0 || now / conf_.Precision == last / conf_.Precision)) {
    return true;
  }
  const std::string path = NextPath(now);
  // With MaxRotate 1 the number stays 0 and the path is the same; the file was closed above and
  // begins anew below.
  if (path != path_) {
    CloseFile();
    path_ = path;
    if (conf_.RotateStick && index_ > 0 && conf_.MaxRotate > 1) ShiftFiles();
  }
  return file_ || OpenFile(platform::Disposition::kCreateAlways);
}

bool FileDevice::Write(const KLGRecord& record) {
  const int64_t now = record.event.seconds;
  if (record.size() > kMaxSize || !Prepare(now, record.size())) return false;
  for (const std::string_view piece : {record.before, record.message, record.after}) {
    waiting_ += piece;
  }
  size_ += record.size();
  const bool is_time = now - last_flush_ >= conf_.SyncTime;
  if (is_time) last_flush_ = now;
  // True while the record only waits; a later flush that fails is reported to the record that
  // caused it.
  return (!is_time && waiting_.size() < std::max<size_t>(conf_.BuffSize, kLeastBuffer)) || Flush();
}

bool FileDevice::Flush() {
  const bool is_written = waiting_.empty() || (file_ && file_->Write(waiting_));
  // Cleared even after a failed write, so the buffer cannot grow without end; those bytes are
  // lost.
  waiting_.clear();
  return is_written;
}

int32_t OpenFileDevice(const KLGDevFile& conf, std::unique_ptr<KLGDevice>* device) {
  auto file = std::make_unique<FileDevice>(conf);
  if (!file->Open()) return ORVA_FAIL(kKlgNoFile, "open log file {} fail", file->path());
  *device = std::move(file);
  return kKlgOk;
}

}  // namespace pelmo::bus
