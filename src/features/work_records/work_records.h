// The servers' records of works. They are cached for an hour for the whole process, since listing,
// refreshing and uploading works need the same records.
//
// Changes under review are in a second record. For players who may see them, they are merged into
// the public record. The platform's process also writes each record to a file, which games read
// while the platform is offline (record_files.h).
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string_view>

#include "orva/share/proto/cs/user_space_message.pb.h"
#include "orva/space_work.h"
#include "work_records/work_caller.h"

namespace pelmo {

struct SpaceWorkMeta {
  ::orva::SpaceWorkItem item;
  UpdateMetadataOptions options;  // of the request
  uint32_t call_error = 0;        // of the request
  int32_t retcode = 0;
  bool in_check = false;          // includes changes under review
  uint32_t accepted_version = 0;  // the version ID without those changes
  bool from_file = false;         // only valid while the platform is offline
  uint32_t tick = 0;              // time of the request in milliseconds
  uint64_t removals = 0;          // the number of removals from the cache before the request
};

using SpaceWorkMetaPtr = std::shared_ptr<const SpaceWorkMeta>;

/// Clears lists with a single empty element. The protocol uses that for empty lists, which it can't
/// distinguish from unchanged ones.
void StripSingleDefaultElements(::orva::SpaceWorkItem* item);

/// Returns a cached record, or null when there is none with everything that the options require.
SpaceWorkMetaPtr GetMetadataCache(const UpdateMetadataOptions& options, OrvaID player,
                                  OrvaSpaceWorkID work);
/// Stores a record in the cache, unless it was requested before its last removal. Returns it.
SpaceWorkMetaPtr SetMetadataCache(OrvaID player, OrvaSpaceWorkID work, SpaceWorkMeta record);
void RemoveMetadataCache(OrvaID player, OrvaSpaceWorkID work);

/// Remembers the type of a work, which never changes, even when its record leaves the cache.
/// Caching a record does this, too.
void NoteWorkType(OrvaSpaceWorkID work, EnumOrvaSpaceWorkType type);
std::optional<EnumOrvaSpaceWorkType> GetWorkType(OrvaSpaceWorkID work);

/// Gets records from the cache, and missing ones from the servers. `records` lacks works that the
/// servers don't know. Blocks.
///
/// With `only_fresh`, records that are older than a minute are requested, too, since another
/// machine may have uploaded the work meanwhile. The old record is used while the platform is
/// offline, and when the request fails. `call_error` gets the error of the request.
OrvaResult UpdateMetadataAll(const WorkCaller& caller, const std::set<OrvaSpaceWorkID>& works,
                             const UpdateMetadataOptions& options,
                             std::map<OrvaSpaceWorkID, SpaceWorkMetaPtr>* records,
                             bool only_fresh = false, uint32_t* call_error = nullptr);

/// Returns those of the works that are under review; nothing when the request fails.
std::optional<std::set<OrvaSpaceWorkID>> QueryWorksInCheck(const WorkCaller& caller,
                                                           const std::set<OrvaSpaceWorkID>& works,
                                                           std::string_view name_in_log);
/// Returns the record with the changes under review; nothing when the request fails, or there are
/// no such changes.
std::optional<::orva::SpaceWorkItem> QueryRecordInCheck(const WorkCaller& caller,
                                                        const ::orva::SpaceWorkItem& record);
/// Must be called when changes of this process to a work are under review. The record may change at
/// any moment then, so it isn't cached until the review has ended.
void NoteCheck(OrvaID player, OrvaSpaceWorkID work);
/// Whether that was called, and nobody has heard of the end of the review yet.
bool IsCheckNoted(OrvaSpaceWorkID work);

/// Returns the works under review that the platform's client has listed.
std::set<OrvaSpaceWorkID> LoadInCheckQueryList(OrvaID player, OrvaGameID game);

/// Copies all fields that are set in `source` to `target`. Lists are replaced as a whole.
void MergeMessage(const google::protobuf::Message& source, google::protobuf::Message* target);

}  // namespace pelmo
