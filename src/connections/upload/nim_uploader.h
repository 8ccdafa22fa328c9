// Puts files and texts into the platform's object store (Nim).
//
// Content below 1 MiB is sent in one request. For larger content the store is first told the
// digests of all slices, and then gets only the slices that it doesn't hold yet: so an upload that
// broke off goes on where it stopped, also when another process or machine starts it again.
//
//   NimUploader uploader;  // one for each upload
//   const uint64_t stored = uploader.UploadFile({.source_path = path, .ticket = sign, .url = url},
//                                               listener, stop.get_token());
//   if (stored == 0) return MapUploaderError(uploader.GetErrorCode());
#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <stop_token>
#include <string>

namespace pelmo {

/// Who may use an object. Another value is refused with `kBadAuthority`.
enum class NimAuthority : uint32_t {
  kUnchanged = 0,
  kPrivate = 1,     // the owner reads and writes
  kPublicRead = 2,  // everybody reads, without a signature
};

struct NimUploadRequest {
  std::string source_path;  // a file; without one `content` counts
  std::string content;
  std::string ticket;  // the signature for writing
  std::string url;     // of the object, without a signature
  NimAuthority authority = NimAuthority::kUnchanged;
  void* context = nullptr;  // handed back with every call to the listener
};

/// Is told how an upload goes, on the thread that uploads.
class NimListener {
 public:
  virtual ~NimListener() = default;
  /// The store holds `stored` bytes of `total`. Only content that goes up in slices has progress.
  virtual void OnProgress(uint64_t /*total*/, uint64_t /*stored*/, void* /*context*/) {}
  /// The last call of every upload; `reserved` is 0.
  virtual void OnUploadFinished(bool /*success*/, uint32_t /*reserved*/, void* /*context*/) {}
  /// Called when the ticket has expired. Puts a new one into `ticket`, or answers false.
  virtual bool GetNewTicket(std::string* ticket, void* context) = 0;
};

/// Why an upload failed.
enum class NimError : uint32_t {
  kNone = 0,
  kCanceled = 1,  // by the caller, or because the library stops
  kNoUrl = 11,
  kEmpty = 12,          // there is nothing to upload
  kReadFailed = 13,     // the file cannot be read, or has changed meanwhile
  kTooLarge = 14,       // beyond what the store can count
  kRequestFailed = 15,  // no connection, or the store refuses
  kTimeout = 16,        // the store went silent
  kNoTicket = 17,       // the ticket has expired, and there is no new one
  kBadSliceList = 18,   // the store does not say which slices it holds
  kNoTransfer = 19,     // libcurl is missing or has no memory
  kStatus = 22,         // broken off after an HTTP status, or a slice was refused
  kBadAuthority = 23,
};

struct NimFailure {
  NimError code = NimError::kNone;
  std::string message;     // which step failed
  std::string last_reply;  // of the store
  std::string last_url;    // the address that sent this reply
};

/// How long a transfer may stand still before it is tried again.
struct NimPatience {
  std::chrono::seconds request{60};
  std::chrono::seconds slice{20};
};

class NimUploader {
 public:
  explicit NimUploader(NimPatience patience = {}) : patience_(patience) {}

  /// Waits until the content is in the store, and answers its size; 0 when the upload has failed.
  /// Returns at once when `cancel` or the library's stop is requested.
  uint64_t UploadFile(const NimUploadRequest& request, std::weak_ptr<NimListener> listener = {},
                      std::stop_token cancel = {});

  // After a failure. The code is a `NimError`.
  uint32_t GetErrorCode() const { return static_cast<uint32_t>(failure_.code); }
  const std::string& GetErrorText1() const { return failure_.message; }
  const std::string& GetErrorText2() const { return failure_.last_reply; }
  const std::string& GetErrorText3() const { return failure_.last_url; }

 private:
  const NimPatience patience_;
  NimFailure failure_;
};

}  // namespace pelmo
