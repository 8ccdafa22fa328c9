// The component for players' works, with operations for the cloud storage.
#pragma once

#include <string>
#include <vector>

#include "orva/space_work.h"
#include "works/space_work.h"

namespace pelmo {

class UserSpaceBaseHelperImpl final : public UserSpaceBaseHelper {
 public:
  static UserSpaceBaseHelperImpl& Instance();

  IOrvaSpaceWork* OpenSpaceWork(const UserSpaceRequiredDatas& who, OrvaSpaceWorkID work) override;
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

/// Lets a worker complete what killed runs have left incomplete, so that the game doesn't wait for
/// it when it asks for a work. Must be called when the folder with a player's works is known. Only
/// the first call for a folder counts.
void FinishReplacementsBelow(const std::string& user_data_path);

/// Lists the versions of a work on the servers. Blocks.
OrvaResult SyncQuerySpaceWorkVersions(const WorkCaller& caller, OrvaSpaceWorkID work,
                                      std::vector<SpaceWorkVersionInfo>* versions);

}  // namespace pelmo
