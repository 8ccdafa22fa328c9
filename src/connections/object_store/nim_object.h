// One object of the store that outlives this machine: a file of a player's that is written at its
// end and read anywhere.
//
//   OrvaNimObject object(NimOwner::Now(storage_id), "big.bin");
//   if (object.AppendObject(bytes) != kObjectOk) ...
//
// All operations wait for the store, so they belong on workers, and answer a `NimObjectCode`.
// Several may run at a time, but for appends, which come one after the other.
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
  /// The name stands in addresses as it is. An empty one is the folder of all objects.
  OrvaNimObject(NimOwner owner, std::string_view name, bool is_folder = false);

  /// `kObjectMissing` when there is none. The next append then begins at that end: not while one
  /// is under way.
  int GetObjectSize(uint64_t* size);
  /// Replaces `bytes` with at most `size` bytes from `offset` on.
  int ReadObjectRange(uint64_t offset, uint64_t size, std::string* bytes);
  int AppendObject(std::string_view bytes);
  /// Gives it another name, which must be free.
  int CopyObject(std::string_view new_name);
  int DeleteObject();
  /// Adds what lies in this folder, also what was found before a failure.
  int ListObjects(std::vector<std::unique_ptr<OrvaNimObject>>* objects);

  /// What is under way. Changes go before reads.
  enum class Busy { kNo, kChanging, kReading };
  /// Lets no further request begin, for good.
  Busy Cancel();
  bool is_canceled() const { return is_canceled_; }

  const std::string& GetObjectPath() const { return name_; }  // begins with "/"
  bool IsFolder() const { return is_folder_; }
  uint64_t known_size() const { return known_size_; }  // 0 while nobody has asked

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
  std::optional<size_t> unanswered_append_;  // a hash of its bytes
};

}  // namespace pelmo
