// The servers' records of works, kept for an hour for the whole process: listing works, refreshing
// and uploading them ask for the same ones again and again.
//
// What is under review stands in a record of its own, and is laid over the public one for those who
// may see it. The platform's process also keeps each record in a file, which games read while the
// platform is offline (record_files.h).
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
  UpdateMetadataOptions options;  // what was asked for
  uint32_t call_error = 0;        // of the call that brought it
  int32_t retcode = 0;
  bool in_check = false;   // the data under review is in it
  bool from_file = false;  // counts only while the platform is offline
  uint32_t tick = 0;       // milliseconds: when the servers were asked
};

using SpaceWorkMetaPtr = std::shared_ptr<const SpaceWorkMeta>;

/// The servers cannot be told of an empty list: it travels as one empty element, and is empty again
/// after this.
void StripSingleDefaultElements(::orva::SpaceWorkItem* item);

/// Null when there is none that holds everything the options ask for.
SpaceWorkMetaPtr GetMetadataCache(const UpdateMetadataOptions& options, OrvaID player,
                                  OrvaSpaceWorkID work);
/// Answers the record as it is kept.
SpaceWorkMetaPtr SetMetadataCache(OrvaID player, OrvaSpaceWorkID work, SpaceWorkMeta record);
void RemoveMetadataCache(OrvaID player, OrvaSpaceWorkID work);

/// What a work is does not change: it stays known when its record has gone. Each record that is
/// kept tells it.
void NoteWorkType(OrvaSpaceWorkID work, EnumOrvaSpaceWorkType type);
std::optional<EnumOrvaSpaceWorkType> GetWorkType(OrvaSpaceWorkID work);

/// From the cache, and from the servers what is not there. A work that the servers do not know is
/// missing in `records`. Blocks.
///
/// With `only_fresh` the servers are also asked for records that are older than a minute, since
/// another machine may have uploaded the work meanwhile. The old record counts while the platform
/// is offline, and where the call fails.
OrvaResult UpdateMetadataAll(const WorkCaller& caller, const std::set<OrvaSpaceWorkID>& works,
                             const UpdateMetadataOptions& options,
                             std::map<OrvaSpaceWorkID, SpaceWorkMetaPtr>* records,
                             bool only_fresh = false);

/// Which of the works the platform checks now. Null when it does not tell.
std::optional<std::set<OrvaSpaceWorkID>> QueryWorksInCheck(const WorkCaller& caller,
                                                           const std::set<OrvaSpaceWorkID>& works,
                                                           std::string_view name_in_log);
/// The record as it is to become when the platform has checked the work's last changes. Null when
/// it does not tell, or checks none.
std::optional<::orva::SpaceWorkItem> QueryRecordInCheck(const WorkCaller& caller,
                                                        const ::orva::SpaceWorkItem& record);
/// The platform checks changes of this process to the work. They show in its record at any moment:
/// until the check has ended, the record is not kept.
void NoteCheck(OrvaID player, OrvaSpaceWorkID work);

/// The works under review, as the platform's client notes them.
std::set<OrvaSpaceWorkID> LoadInCheckQueryList(OrvaID player, OrvaGameID game);

/// Every field that is set in `source` replaces that of `target`, lists as a whole too.
void MergeMessage(const google::protobuf::Message& source, google::protobuf::Message* target);

}  // namespace pelmo
