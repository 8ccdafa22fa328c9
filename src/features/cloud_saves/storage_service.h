// Requests to the storage service, which has a tree of folders and objects for each player and
// game. An object is announced with its digest, and then sent in blocks. After each block the
// service says where the next one begins.
//
// All requests block. Once the run has ended, none is sent any more, and each one fails.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <utility>

#include "cloud_saves/storage_reports.h"
#include "orva/id.h"
#include "service/server_call.h"

namespace pelmo {

/// In this folder each complete upload has an object, its label.
inline constexpr const char* kLabelFolder = "orva_storage_sign_folder";

class StorageService {
 public:
  StorageService(OrvaID player, OrvaGameID game, std::function<bool()> has_ended)
      : player_(player), game_(game), has_ended_(std::move(has_ended)) {}

  struct Object {
    std::string version;  // the beginning of the object's name, up to a "_"
    uint64_t size = 0;
    bool is_complete = false;
  };
  struct Folder {
    bool exists = false;
    std::optional<Object> newest;
  };
  /// The service's leave to send an object that was announced.
  struct Ticket {
    std::string check_key;
    std::string server_name;
    uint32_t server_port = 0;
  };

  /// Looks into a top folder, by its bare name. No answer when the request fails.
  std::optional<Folder> DoListRequest(const std::string& name) const;
  /// Looks into any folder, by its path.
  std::optional<Folder> DolistDir(const std::string& path) const;
  /// True also when it exists already.
  bool DoDirCreate(const std::string& path) const;

  /// The version of the next upload, which is a new number each time; empty when the request fails.
  std::string DoVersionRequest() const;
  /// Announces `file` as "folder/name". The folder is made when it is missing.
  std::optional<Ticket> DoFileCreate(const std::string& folder, const std::string& name,
                                     const std::string& file) const;
  bool DoUploadFile(const Ticket& ticket, const std::string& save, const std::string& file) const;
  bool DoDownloadFile(const std::string& save, const std::string& version, uint64_t size,
                      const std::string& file) const;
  void ReportDownloadStarts() const;

 private:
  /// How the single steps end, as quality reports name it.
  enum Step : uint32_t;

  template <class Request, class Response>
  bool Ask(ServerCall call, Request* request, Response* response) const;
  template <class Request, class Response>
  bool AskForBlock(const ServerCall& call, Request* request, Response* response) const;
  Step FetchRanges(const std::string& path, uint64_t size, const std::string& file) const;
  Step SendBlocks(const Ticket& ticket, const std::string& file) const;

  void Report(StorageReport report, Step result) const;
  /// For a file that was under way since the tick `start`.
  void ReportFile(StorageReport report, Step result, uint64_t start, uint64_t size,
                  const std::string& save) const;

  const OrvaID player_;
  const OrvaGameID game_;
  const std::function<bool()> has_ended_;
};

}  // namespace pelmo
