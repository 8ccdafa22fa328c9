/*
 * Opens and creates works for a player in a game, and asks the servers for lists of works and for
 * the versions of one. Lists are queried in the background and come back as an event, while the
 * versions are requested on the caller's thread. Opening a work through the public interface also
 * starts a search of the user data folder for replacements of content that were left unfinished,
 * once per folder in a process.
 */
#include "works/user_space.h"

#include <set>
#include <utility>

#include "base/catch_all.h"
#include "base/guarded.h"
#include "base/log.h"
#include "codec/text_number.h"
#include "core/operation.h"
#include "core/sdk_global.h"
#include "orva/callback_mgr.h"
#include "platform/file.h"
#include "service/url_config.h"
#include "tasks/stop.h"
#include "tasks/task.h"
#include "work_content/installed_content.h"
#include "works/work_list.h"

namespace pelmo {
namespace {

// The user data path isn't part of the check, so a work can be opened without one.
bool IsValid(const UserSpaceRequiredDatas& who) { return who.orva_id != 0 && who.game_id != 0; }

// An ID of 0 stands for a work that the servers don't have yet; its first upload creates it there.
SpaceWork* MakeWork(const UserSpaceRequiredDatas& who, OrvaSpaceWorkID work,
                    EnumOrvaSpaceWorkType type) {
  return SpaceWork::Make({.user_data_path = who.userdata_path.text(),
                          .orva_id = who.orva_id,
                          .game_id = who.game_id,
                          .space_work_id = work,
                          .type = type,
                          .preview_url_suffix = who.preview_url_suffix.text()});
}

SpaceWorkVersionInfo ToInfo(const ::orva::SpaceWorkVersion& version) {
  return {.sw_id = version.sw_id(),
          .file_size = version.file_size(),
          .version_id = version.version_id(),
          .last_update_time = version.last_update_time(),
          .game_launched_time = version.game_launched_time(),
          .version = version.version(),
          .bucket_name = version.bucket_name(),
          .computer_name = version.computer_name()};
}

}  // namespace

void FinishReplacementsBelow(const std::string& user_data_path) {
  // Never destroyed, so a call during the end of the process still finds it.
  static auto& known = *new Guarded<std::set<std::string>>;
  // Looking and inserting are one step, so of two threads with the same path only one goes on.
  // Paths are compared as text: the same folder with and without a final separator counts as two.
  if (!known.With([&](auto& folders) { return folders.insert(user_data_path).second; })) return;
  // The task has its own copy of the path, since the caller's string may be gone when it runs.
  PostAsyncTask([user_data_path] {
    const auto works = platform::ListFolder(user_data_path + "\\user_space");
    // A folder that can't be listed counts as empty; a player without works may not have one.
    for (const platform::FileInfo& folder : works.value_or(std::vector<platform::FileInfo>())) {
      const auto work = ReadLeadingNumber(folder.name);
      // Names that don't begin with a work's ID belong to something else, and 0 is no ID. Once the
      // library stops, the remaining folders are passed over.
      if (!work || work->value == 0 || IsStopping()) continue;
      // The path is built from the ID and not from the name that was found, so a name with more
      // text after the number still leads to the work's own folder.
      FinishReplacementIfUnclaimed(work->value, GenerateLocalPath(user_data_path, work->value, ""));
    }
  });
}

// Blocks until the servers have answered. The versions are appended to what the list already has,
// and after a failure the list is unchanged.
OrvaResult SyncQuerySpaceWorkVersions(const WorkCaller& caller, OrvaSpaceWorkID work,
                                      std::vector<SpaceWorkVersionInfo>* versions) {
  ::orva::QuerySpaceWorkVersionsRequest request;
  request.set_game_id(caller.game_id);
  request.set_orva_id(caller.orva_id);
  request.set_sw_id(work);
  ::orva::QuerySpaceWorkVersionsResponse response;
  const InvokeResult call = caller.Invoke({.name = "[UserSpaceBaseHelper]QuerySpaceWorkVersions",
                                           .method = "UserSpaceServer.QuerySpaceWorkVersions",
                                           .request = " request\n {}",
                                           .response = " response\n {}",
                                           .failure = ""},
                                          &request, &response);
  // Both must be checked: a call that fails leaves the response empty, and its retcode is then 0,
  // like that of a success. The caller gets kFailure either way; the codes are only in the log.
  if (!call.ok || response.retcode() != 0) {
    return ORVA_FAIL(
        kFailure, "[UserSpaceBaseHelper]QuerySpaceWorkVersions failed with code = {} retcode = {}",
        call.ResultCode(), response.retcode());
  }
  for (const auto& version : response.versions()) versions->push_back(ToInfo(version));
  return kSuccess;
}

UserSpaceBaseHelper& UserSpaceBaseHelper::Instance() { return UserSpaceBaseHelperImpl::Instance(); }

UserSpaceBaseHelperImpl& UserSpaceBaseHelperImpl::Instance() {
  static UserSpaceBaseHelperImpl& service = *new UserSpaceBaseHelperImpl;
  return service;
}

IOrvaSpaceWork* UserSpaceBaseHelperImpl::OpenSpaceWork(const UserSpaceRequiredDatas& who,
                                                       OrvaSpaceWorkID work) {
  // Starts before the IDs are checked, as it depends on the path alone. The overload with a type
  // doesn't do this.
  if (!who.userdata_path.empty()) FinishReplacementsBelow(who.userdata_path.text());
  return OpenSpaceWork(who, work, kOrvaSpaceWorkTypeMod);
}

SpaceWork* UserSpaceBaseHelperImpl::OpenSpaceWork(const UserSpaceRequiredDatas& who,
                                                  OrvaSpaceWorkID work,
                                                  EnumOrvaSpaceWorkType type) {
  ORVA_LOG(kTrace, "[UserSpaceBaseHelper][OpenSpaceWork]id={}", work);
  // 0 is refused here because it would make a new work instead of opening one. The caller gets a
  // null pointer.
  if (!IsValid(who) || work == 0) {
    return ORVA_FAIL(
        nullptr,
        "[UserSpaceBaseHelper][OpenSpaceWork]orva_id or game_id or spaceworkid is invalid");
  }
  return MakeWork(who, work, type);
}

IOrvaSpaceWork* UserSpaceBaseHelperImpl::CreateSpaceWork(const UserSpaceRequiredDatas& who,
                                                         EnumOrvaSpaceWorkType type) {
  ORVA_LOG(kTrace, "[UserSpaceBaseHelper][CreateSpaceWork]type={}", type);
  return MakeWork(who, 0, type);
}

OrvaResult UserSpaceBaseHelperImpl::AsyncQuerySpaceWorks(const UserSpaceRequiredDatas& who,
                                                         const OrvaSpaceWorkFilter& filter,
                                                         uint32_t offset, uint32_t max_works,
                                                         EnumOrvaSpaceWorkOrderBy order,
                                                         const OrvaQueryWorkFileOptions& options,
                                                         const OrvaBaseString& user_data) {
  // When offline, the return value is the whole answer: no task is posted and no event follows.
  if (OrvaSDKGlobal::Instance().IsPlatformOffline()) {
    ORVA_LOG(kTrace, "[UserSpaceBaseHelper][AsyncQuerySpaceWorks]offline");
    return kErrorPlatformOffline;
  }
  ORVA_LOG(kTrace,
           "[UserSpaceBaseHelper][AsyncQuerySpaceWorks]offset={}, max_works={}, order={}, "
           "subscribed_ids_size={}, creator_ids_size={}, favorite_ids_size={}, type_size={}, "
           "with_url={}, with_desc={}",
           offset, max_works, order, filter.subscribed_ids.count(), filter.creator_ids.count(),
           filter.favorite_ids.count(), filter.types.count(), options.with_url, options.with_desc);
  // Built before the IDs are checked, because the report of a refused query needs it too.
  const WorkListQuery query{.caller = WorkCaller::Now(who.orva_id, who.game_id),
                            .filter = filter,
                            .offset = offset,
                            .max_works = max_works,
                            .order = order,
                            .options = options};
  if (!IsValid(who)) {
    ReportRefusedQuery(query, kErrorUserSpaceIDorUserdataPathInvalid);
    return ORVA_FAIL(kErrorUserSpaceIDorUserdataPathInvalid,
                     "[UserSpaceBaseHelper][QuerySpaceWorks]orva_id or game_id or userdata path or "
                     "ticket is invalid.");
  }
  // Query and user data are captured by value, as the parameters are gone when the operation runs.
  return PostOperation([query, user_data] {
    auto event = NewEvent<AsyncQuerySpaceWorksResult>(user_data);
    // Player and game are set before the query, so that the event names them even when the query
    // fails.
    event->player = query.caller.orva_id;
    event->game = query.caller.game_id;
    CatchAll("[UserSpaceBaseHelper][SyncQuerySpaceWorks]",
             [&] { event->result = SyncQuerySpaceWorks(query, event.get()); });
    // Stands outside CatchAll, so that the caller gets its event even if the query throws.
    CallbackMgr::Instance().FireEvent(std::move(event));
  });
}

OrvaBaseString UserSpaceBaseHelperImpl::GetSpaceWorkUrl(OrvaGameID game_id, OrvaSpaceWorkID work) {
  constexpr uint32_t kUserSpacePage = 43;
  OrvaBaseString address;
  // Without a configured address the result is an empty string.
  if (OrvaURLConfig::Instance().GetConfiguredURL(kUserSpacePage, &address) != kSuccess) return {};
  return FillWorkUrl(address, game_id, work);
}

}  // namespace pelmo
