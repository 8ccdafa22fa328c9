/*
 * Wraps one channel of the bus in an object that owns the channel and its share of the bus's
 * global state. A successful initialize leaves one mlane_global_init open, which close balances; a
 * failed one balances it itself. Between the two, send and recv pass packages straight to the
 * channel, and without a channel they answer -1.
 */
#include "bus/kp_proxy.h"

#include <algorithm>

#include "base/log.h"
#include "bus/log.h"
#include "bus/transfer.h"
#include "platform/error.h"
#include "platform/file.h"

namespace pelmo::bus {
namespace {

constexpr uint32_t kDefaultSize = 262'144;

}  // namespace

CKP_Proxy::CKP_Proxy() = default;

CKP_Proxy::~CKP_Proxy() { close(); }

int32_t CKP_Proxy::initialize(const char* local, const char* remote, int32_t key,
                              uint32_t buffer_size) {
  if (local == nullptr || remote == nullptr) return -1;
  close();
  const uint32_t size = buffer_size == 0 ? kDefaultSize : buffer_size;
  path_ = mlane_generate_path(key);
  platform::DeleteFile(path_);  // only if unused: killed processes may have left it
  mlane_global_init();
  const MlaneResult result =
      mlane_channel_open_by_str(&channel_, local, remote, key, static_cast<int32_t>(size));
  if (result == kMlaneOk) {
    mlane_set_log_priority(KLG_PRIORITY_TRACE);
    return kMlaneOk;
  }
  // Read before the cleanup and the logging, which could replace the system's last error.
  const uint32_t error = platform::LastError();
  mlane_global_fini();
  return ORVA_FAIL(int32_t{result},
                   "[CKP_Proxy::initialize]mlane_open_channel_by_str {} -> {} key : {}  buffer : "
                   "{} fail, error : {}, {} , GetLastError = {}",
                   local, remote, key, size, int32_t{result}, mlane_error_string(result), error);
}

int32_t CKP_Proxy::close() {
  if (!channel_) return 0;
  mlane_channel_clean(*channel_);
  // The channel must be released before the file is deleted, since this end would otherwise still
  // count as a user of it.
  channel_.reset();
  mlane_global_fini();
  return platform::DeleteFile(path_) ? 1 : 0;
}

int32_t CKP_Proxy::send(const void* data, size_t length) {
  if (!channel_) return -1;
  const MlaneResult result =
      data == nullptr ? kMlaneBadParameter : mlane_channel_send(*channel_, ByteView(data, length));
  if (result == kMlaneOk) return kMlaneOk;
  return ORVA_FAIL(int32_t{result},
                   "[CKP_Proxy::send]mlane_channel_send buffer: {} fail, error: {}, {} ", length,
                   int32_t{result}, mlane_error_string(result));
}

int32_t CKP_Proxy::recv(void* buffer, size_t* length) {
  if (!channel_) return -1;
  if (buffer == nullptr || length == nullptr) return kMlaneBadParameter;
  // After a success *length holds the package's size, so a caller sets it to the buffer's size
  // again before the next call. Failures aren't logged here, as kMlaneEmpty is the normal answer
  // to polling.
  return mlane_channel_recv(*channel_, std::span(static_cast<std::byte*>(buffer), *length), length);
}

bool CKP_Proxy::error_string(char* text, size_t size, int32_t result) {
  if (text == nullptr || size == 0 || result == 0) return false;
  // -1 comes from this class and not from the bus, whose own table calls it an unknown error.
  const std::string_view message = result == -1 ? "参数非法" : mlane_error_string(result);
  // One byte is kept for the final zero: with a size of 1 the text is empty and the answer still
  // true.
  const size_t count = std::min(message.size(), size - 1);
  *std::copy_n(message.data(), count, text) = 0;
  return true;
}

}  // namespace pelmo::bus
