// Log files that change their names with the time and make place for new ones when they are full.
#pragma once

#include <optional>
#include <string>

#include "bus/log/device.h"
#include "platform/file.h"

namespace pelmo::bus {

class FileDevice final : public KLGDevice {
 public:
  explicit FileDevice(const KLGDevFile& conf);
  ~FileDevice() override { Flush(); }

  /// Goes on with the file that is there.
  bool Open();
  bool Write(const KLGRecord& record) override;
  const std::string& path() const { return path_; }

 private:
  std::string NameOf(uint32_t index) const;
  /// The path for that time.
  std::string NextPath(int64_t now);
  void ChooseLatest();
  void TakeNextNumber();
  void ShiftFiles();
  bool OpenFile(platform::Disposition disposition);
  /// Makes sure that there is a file with room for so many bytes.
  bool Prepare(int64_t now, uint64_t size);
  bool Flush();
  void CloseFile();

  KLGDevFile conf_;
  std::optional<platform::File> file_;
  std::string base_;  // the pattern with its time
  std::string path_;
  uint32_t index_ = 0;
  uint64_t size_ = 0;
  std::string waiting_;  // for the next flush
  int64_t last_write_ = 0;
  int64_t last_flush_ = 0;
};

}  // namespace pelmo::bus
