// A save that a game has open.
//
// The first write, and every write that replaces bytes, creates a new file that then takes the
// place of the old one. So the save stays whole when the game is killed or the disk is full, and
// when two processes write the same save, one of them wins. Only writes at the end of the save
// append to the file itself.
#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>
#include <span>
#include <string>

#include "base/guarded.h"
#include "orva/storage.h"
#include "storage/storage_folder.h"
#include "tasks/task.h"

namespace pelmo {

class OrvaStorageFile final : public IOrvaFile {
 public:
  class Pimpl;

  explicit OrvaStorageFile(std::shared_ptr<Pimpl> file) : file_(std::move(file)) {}
  ~OrvaStorageFile() override;

  const OrvaBaseString& GetFilename() override;
  uint32_t Read(void* buffer, uint32_t size, OrvaResult* result) override;
  uint32_t Write(const void* buffer, uint32_t size, OrvaResult* result) override;
  OrvaResult AsyncRead(uint32_t size, const OrvaBaseString& user_data) override;
  OrvaResult AsyncWrite(const void* buffer, uint32_t size,
                        const OrvaBaseString& user_data) override;
  uint32_t GetSize() override;
  void Close() override;

 private:
  const std::shared_ptr<Pimpl> file_;
};

/// Lives until its last request is served, even if the game has released the file before.
class OrvaStorageFile::Pimpl : public std::enable_shared_from_this<Pimpl> {
 public:
  /// `name` is normalised.
  Pimpl(std::shared_ptr<StorageFolder> folder, const std::string& name);

  // These return false and set the last error when the file can't be opened or created.
  bool Open();
  bool Create();

  const OrvaBaseString& name() const { return name_; }
  /// Whether both are the same save.
  bool IsSame(const Pimpl& other) const { return path_ == other.path_; }
  bool is_closed() const;  // for the game; requests may still wait
  bool is_done() const;

  uint32_t Read(void* buffer, uint32_t size, OrvaResult* result);
  uint32_t Write(const void* buffer, uint32_t size, OrvaResult* result);
  OrvaResult AsyncRead(uint32_t size, const std::string& user_data);
  OrvaResult AsyncWrite(const void* buffer, uint32_t size, const std::string& user_data);
  uint32_t GetSize();

  /// Accepts no more requests, and closes the file after the waiting ones.
  void Close();
  /// Does the same, but the waiting requests send no events.
  void Release();
  /// Waits until all requests are served and the file is closed. A save that was created anew and
  /// never written keeps its old content.
  void Finish();
  /// Waits until all requests are served and their bytes are on the disk. The file stays open.
  void WriteOut();

 private:
  struct Requests {
    std::deque<Task> waiting;
    bool has_worker = false;
    bool closed = false;
    bool released = false;
    bool done = false;
  };

  OrvaResult Post(Task request);
  void ServeRequests();
  void AnswerRead(uint32_t size, const std::string& user_data);
  void AnswerWrite(std::span<const std::byte> bytes, const std::string& user_data);
  void Fire(std::unique_ptr<EventBase> event) const;

  // The caller holds `lock_`.
  bool OpenForCreation(const Descriptions& descriptions, bool* is_made);
  bool WriteBytes(std::span<const std::byte> bytes);
  bool HasFreshMark() const;
  bool Append(std::span<const std::byte> bytes, bool goes_on);
  bool Replace(std::span<const std::byte> bytes);
  bool CopyStart(platform::File* target);
  bool MarkModified();
  void StoreFile(bool close);

  const std::shared_ptr<StorageFolder> folder_;
  const OrvaBaseString name_;
  const std::string path_;  // empty for an invalid name

  Guarded<Requests> requests_;
  std::mutex serving_;  // held while requests are served
  uint32_t read_position_ = 0;
  uint32_t write_position_ = 0;

  std::mutex lock_;  // guards the members below
  platform::PathText place_{""};
  platform::File file_;
  /// The size of an old save that reads as empty until the first write replaces it.
  uint64_t hidden_size_ = 0;
  bool has_appended_ = false;
  std::string write_time_;                        // empty before the first write
  std::string stored_time_;                       // the time in the description
  std::chrono::steady_clock::time_point marked_;  // when the save was last seen marked as modified
};

}  // namespace pelmo
