// The storage service, with the requests that saves need: a tree of folders and objects for each
// player and game. An object is announced with its digest, and then sent in blocks, from where the
// service wants them.
//
// All of this blocks. Once the run has ended, nothing more is asked, and everything fails.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "orva/id.h"
#include "service/server_call.h"

namespace pelmo {

/// Holds an object for each upload that is complete.
inline constexpr const char* kLabelFolder = "orva_storage_sign_folder";

class StorageService {
 public:
  StorageService(OrvaID player, OrvaGameID game, std::function<bool()> has_ended)
      : player_(player), game_(game), has_ended_(std::move(has_ended)) {}

  struct Object {
    std::string version;  // what its name begins with, up to a "_"
    uint64_t size = 0;
    bool is_complete = false;
  };
  struct Folder {
    bool exists = false;
    std::optional<Object> newest;
  };
  /// What an announced object is sent with.
  struct Ticket {
    std::string check_key;
    std::string server_name;
    uint32_t server_port = 0;
  };

  /// A top folder by its bare name. No answer when it cannot be found out.
  std::optional<Folder> DoListRequest(const std::string& name) const;
  /// Any folder by its path.
  std::optional<Folder> DolistDir(const std::string& path) const;
  /// True also when it exists already.
  bool DoDirCreate(const std::string& path) const;

  /// A new number for what is uploaded next; empty when there is none.
  std::string DoVersionRequest() const;
  /// Announces `file` as "folder/name". The folder is made when it is missing.
  std::optional<Ticket> DoFileCreate(const std::string& folder, const std::string& name,
                                     const std::string& file) const;
  bool DoUploadFile(const Ticket& ticket, const std::string& save, const std::string& file) const;
  bool DoDownloadFile(const std::string& save, const std::string& version, uint64_t size,
                      const std::string& file) const;
  void ReportDownloadStarted() const { Report({4, 0}); }

 private:
  /// Results of the single steps, as quality reports name them.
  enum Step : int32_t;

  template <class Request, class Response>
  bool Ask(ServerCall call, Request* request, Response* response) const;
  template <class Request, class Response>
  bool AskForBlock(const ServerCall& call, Request* request, Response* response) const;
  Step FetchRanges(const std::string& path, uint64_t size, const std::string& file) const;
  Step SendBlocks(const Ticket& ticket, const std::string& file) const;

  void Report(std::vector<int32_t> integers, const std::string& save = {}) const;

  const OrvaID player_;
  const OrvaGameID game_;
  const std::function<bool()> has_ended_;
};

}  // namespace pelmo
