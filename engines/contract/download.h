// The interface between the library and the download engine. Both are shared objects of one process
// that may be built at different times: so the order of the operations in each class must never
// change.
//
// Addresses and paths are UTF-8. No operation waits for a transfer. The engine reports on threads
// of its own, and never after `Release`.
#pragma once

#include <cstddef>
#include <cstdint>

namespace Vandu {

constexpr std::uint32_t kNoDownload = 0xFFFFFFFF;

/// The argument of `Init`.
struct VanduDlInitBlock {
  std::uint32_t version = 2098;
  std::uint32_t kind = 1;
  std::uint8_t unused[820] = {};
  std::uint32_t init_value = 0;
};
static_assert(sizeof(VanduDlInitBlock) == 832 && offsetof(VanduDlInitBlock, init_value) == 828);

enum DownloadStatus : std::uint32_t { kDownloadRunning = 3, kDownloadFinished = 4 };

enum DownloadOption : std::uint32_t {
  kTotalSpeedLimit = 0,  // for all tasks together, in bytes a second; 0 means none
  kPeerUpload = 1,       // 1 on, 0 off
};

struct DownloadProgress {
  std::uint32_t downloaded = 0;
  std::uint32_t total = 0;
  std::uint32_t speed = 0;  // bytes a second
};

/// Errors from here to 19999 are those of a file, with the system's number added.
constexpr std::uint32_t kFileErrors = 10'000;

class IDownloadCallBack {
 public:
  virtual void OnDownloadTaskProgress(std::uint32_t task, std::uint32_t status,
                                      const DownloadProgress* progress) = 0;
  /// libcurl's number (60: the server's certificate is not trusted), the HTTP status, or one of
  /// `kFileErrors`. Never 0, nor 2000 to 2008, which are the library's.
  virtual void OnDownloadFail(std::uint32_t task, std::uint32_t error) = 0;
  virtual void OnDownloadSwitch(std::uint32_t value) = 0;

 protected:
  ~IDownloadCallBack() = default;
};

/// All operations but `CreateTask` answer 1 for success and 0 for a refusal.
class IDownloadObject {
 public:
  virtual std::uint32_t Init(const VanduDlInitBlock* block) = 0;
  virtual void SetCallBack(IDownloadCallBack* call_back) = 0;  // before `Init`
  virtual std::uint32_t Unused2() = 0;
  /// `kNoDownload` on failure. The task waits for `StartTask`.
  virtual std::uint32_t CreateTask(const char* url, const char* local_path) = 0;
  /// Starts a new task, continues one that was stopped, or begins again with one that has ended.
  virtual std::uint32_t StartTask(std::uint32_t task) = 0;
  virtual std::uint32_t StopTask(std::uint32_t task) = 0;
  /// Returns when nothing writes to the task's file any more. Of a task that has not ended, even of
  /// one that was never started, no part of the file stays.
  virtual std::uint32_t DeleteTask(std::uint32_t task) = 0;
  virtual void Setting7(std::uint32_t value) = 0;
  virtual std::uint32_t SetOption(std::uint32_t option, std::uint32_t value) = 0;
  virtual std::uint32_t Unused9() = 0;
  virtual void Uninit() = 0;
  virtual void Release() = 0;  // destroys the object
  virtual std::uint32_t SetConcurrency(std::uint32_t most_tasks) = 0;
  virtual std::uint32_t Unused13() = 0;
  virtual std::uint32_t Unused14() = 0;
  virtual void Setting15(std::uint32_t value) = 0;
  virtual std::uint32_t Unused16() = 0;
  virtual std::uint32_t Unused17() = 0;
  virtual std::uint32_t SetTaskSpeedLimit(std::uint32_t task, std::uint32_t bytes_a_second) = 0;

 protected:
  ~IDownloadObject() = default;
};

/// The function that the engine exports. It answers null when no object can be made.
constexpr char kCreateDownloadObject[] = "CreateDownloadObject";
using CreateDownloadObjectFunction = IDownloadObject*();

// Functions that an engine may export besides. The library looks for each of them by its name, and
// goes without it where it is missing. `object` is one that the engine has made.

/// Sets the proxy of all requests from the next one on: "http://proxy.example:3128", or an empty
/// address for none. A proxy that wants no login has an empty name and password.
constexpr char kSetDownloadProxy[] = "SetDownloadProxy";
using SetDownloadProxyFunction = void(IDownloadObject* object, const char* address,
                                      const char* user_name, const char* password);

/// Called during `OnDownloadTaskProgress`, on its thread: tells the real sizes of that report,
/// since those in `DownloadProgress` end at 4 GB.
constexpr char kGetReportedSizes[] = "GetReportedSizes";
using GetReportedSizesFunction = void(IDownloadObject* object, std::uint64_t* downloaded,
                                      std::uint64_t* total);

}  // namespace Vandu
