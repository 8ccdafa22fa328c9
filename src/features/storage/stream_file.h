// A stream file that a game has open.
#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>

#include "orva/storage.h"
#include "storage/stream_place.h"

namespace pelmo {

/// The object lives until all its holders have released it and its last task has ended.
class OrvaStorageStreamFile final : public IOrvaStreamFile,
                                    public std::enable_shared_from_this<OrvaStorageStreamFile> {
 public:
  /// Creates the object with its first holder.
  static std::shared_ptr<OrvaStorageStreamFile> Open(std::shared_ptr<StreamPlace> place,
                                                     const std::string& name,
                                                     const OrvaStreamFileOption& option);
  /// False when the last holder has just released the file.
  bool AddHolder();

  void Release() override;
  const OrvaBaseString& GetFilename() override { return filename_; }
  OrvaResult AsyncRead(int32_t offset, uint32_t size, const OrvaBaseString& user_data) override;
  OrvaResult AsyncWrite(const void* buffer, uint32_t size,
                        const OrvaBaseString& user_data) override;
  uint64_t GetSize() override;
  OrvaResult Close() override;
  void Cancel() override { CancelRequests(); }
  /// Must be called when the player changes. All requests fail from now on, and send their events.
  void Abandon();

  // These run on workers, never at the same time as a write.
  OrvaResult AsyncRename(const std::string& new_name);
  OrvaResult Delete();

 private:
  struct Write {
    std::unique_ptr<char[]> bytes;
    uint32_t size = 0;
    std::string user_data;
  };

  OrvaStorageStreamFile(std::shared_ptr<StreamPlace> place, const std::string& name,
                        const OrvaStreamFileOption& option);

  void DoWriteImpl();
  OrvaResult WriteBytes(std::string_view bytes, uint64_t* offset);
  void EndWrite(OrvaResult result, size_t size);
  OrvaResult PrepareFirstWrite();
  OrvaResult UseTempObject();
  void DoReadImpl(int32_t offset, uint32_t size, const std::string& user_data);
  OrvaResult CancelRequests();
  int DeleteObjects();

  /// The object in the store that requests read and write; null when the file has no holder.
  std::shared_ptr<OrvaNimObject> Object() const;

  const std::shared_ptr<StreamPlace> place_;
  const std::string name_;
  const OrvaBaseString filename_;
  const OrvaStreamFileOption option_;

  mutable std::mutex lock_;                      // guards the members below
  std::shared_ptr<OrvaStorageStreamFile> self_;  // while it has holders
  uint32_t holders_ = 1;
  std::shared_ptr<OrvaNimObject> object_;
  std::deque<Write> pending_writes_;
  uint32_t read_queue_ = 0;
  bool is_prepared_ = false;  // for writes
  OrvaResult write_error_ = kSuccess;
  uint64_t size_ = 0;
  bool is_writing_ = false;
  bool has_written_ = false;
  bool writes_to_temp_ = false;
  bool lacks_writes_ = false;  // some were cancelled, or failed and weren't repeated
};

}  // namespace pelmo
