// The service for players' works, with what the cloud storage needs of it.
#pragma once

#include <functional>
#include <memory>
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

  /// For who knows the type: others learn it with the first refresh.
  SpaceWork* OpenSpaceWork(const UserSpaceRequiredDatas& who, OrvaSpaceWorkID work,
                           EnumOrvaSpaceWorkType type);

  using Versions = std::shared_ptr<std::vector<SpaceWorkVersionInfo>>;
  using VersionsCallback = std::function<void(OrvaResult, const Versions&)>;
  /// The versions that the servers have of a work. False when one of the numbers is 0; else the
  /// callback is called on the host's thread.
  bool AsyncQuerySpaceWorkVersions(OrvaGameID game_id, OrvaID player, OrvaSpaceWorkID work,
                                   VersionsCallback callback);
};

/// Blocks.
OrvaResult SyncQuerySpaceWorkVersions(const WorkCaller& caller, OrvaSpaceWorkID work,
                                      std::vector<SpaceWorkVersionInfo>* versions);

}  // namespace pelmo
