// The component for players' works, with operations for the cloud storage.
#pragma once

#include <vector>

#include "orva/space_work.h"
#include "works/space_work.h"

namespace pelmo {

class UserSpaceBaseHelperImpl final : public UserSpaceBaseHelper {
 public:
  static UserSpaceBaseHelperImpl& Instance();

  IOrvaSpaceWork* OpenSpaceWork(const UserSpaceRequiredDatas& who, OrvaSpaceWorkID work) override {
    return OpenSpaceWork(who, work, kOrvaSpaceWorkTypeMod);
  }
  IOrvaSpaceWork* CreateSpaceWork(const UserSpaceRequiredDatas& who,
                                  EnumOrvaSpaceWorkType type) override;
  OrvaResult AsyncQuerySpaceWorks(const UserSpaceRequiredDatas& who,
                                  const OrvaSpaceWorkFilter& filter, uint32_t offset,
                                  uint32_t max_works, EnumOrvaSpaceWorkOrderBy order,
                                  const OrvaQueryWorkFileOptions& options,
                                  const OrvaBaseString& user_data) override;
  OrvaBaseString GetSpaceWorkUrl(OrvaGameID game_id, OrvaSpaceWorkID work) override;

  /// For callers that know the type. Otherwise the object gets it with the first refresh.
  SpaceWork* OpenSpaceWork(const UserSpaceRequiredDatas& who, OrvaSpaceWorkID work,
                           EnumOrvaSpaceWorkType type);
};

/// Lists the versions of a work on the servers. Blocks.
OrvaResult SyncQuerySpaceWorkVersions(const WorkCaller& caller, OrvaSpaceWorkID work,
                                      std::vector<SpaceWorkVersionInfo>* versions);

}  // namespace pelmo
