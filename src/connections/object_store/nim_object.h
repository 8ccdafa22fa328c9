// One object of the store in the cloud: a player's file, to which bytes are appended and from which
// any part can be read.
//
//   OrvaNimObject object(NimOwner::Now(storage_id), "big.bin");
//   if (object.AppendObject(bytes) != kObjectOk) ...
//
// All operations wait for the store, so they belong on workers, and answer a `NimObjectCode`.
// Several may run at a time, but only one append.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "object_store/nim_codes.h"
#include "object_store/nim_request.h"
#include "object_store/nim_tickets.h"

namespace pelmo {

class OrvaNimObject {
 public:
  /// `name` is used in addresses as it is. An empty one stands for the folder of all objects.
  OrvaNimObject(NimOwner owner, std::string_view name, bool is_folder = false);

  /// `kObjectMissing` when there is no such object. The next append begins at the size that this
  /// has found, so it must not be called while an append is under way.
  int GetObjectSize(uint64_t* size);
  /// Replaces `bytes` with at most `size` bytes from `offset` on.
  int ReadObjectRange(uint64_t offset, uint64_t size, std::string* bytes);
  int AppendObject(std::string_view bytes);
  /// Copies the object to another name, which must be free.
  int CopyObject(std::string_view new_name);
  int DeleteObject();
  /// Adds the objects in this folder to `objects`. After a failure those are there that were listed
  /// before it.
  int ListObjects(std::vector<std::unique_ptr<OrvaNimObject>>* objects);

  /// Whether operations are under way; `kChanging` also when there are reads beside the change.
  enum class Busy { kNo, kChanging, kReading };
  /// From now on no request begins, and the object can't be used again. Answers what is under way.
  Busy Cancel();
  bool is_canceled() const { return is_canceled_; }

  const std::string& GetObjectPath() const { return name_; }  // begins with "/"
  bool IsFolder() const { return is_folder_; }
  uint64_t known_size() const { return known_size_; }  // 0 until the store has told it

 private:
  class Running;

  int RequestWithTicket(const std::string& path, NimTicketKind kind, NimObjRequestContext request,
                        NimObjReply* reply) const;
  int HeadObject(const std::string& path, uint64_t* size) const;
  int ReadList(const Json::Value& reply, std::string* context, bool* is_last,
               std::vector<std::unique_ptr<OrvaNimObject>>* objects) const;
  bool HasArrived(std::string_view bytes, const NimObjReply& reply) const;

  const NimOwner owner_;
  const std::string name_;
  const std::string path_;
  const bool is_folder_;
  std::atomic<bool> is_canceled_ = false;
  std::atomic<int> changes_ = 0, reads_ = 0;  // under way
  std::atomic<uint64_t> known_size_ = 0;
  std::optional<uint64_t> next_append_position_;
  std::optional<size_t> unanswered_append_;  // a hash of the bytes whose append got no answer
};

}  // namespace pelmo
