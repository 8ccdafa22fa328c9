// One channel of the bus as an object, for components that talk to another process.
//
//   CKP_Proxy proxy;
//   proxy.initialize("10.0.0.1", "10.0.0.2", 4242);  // the other end: "10.0.0.2", "10.0.0.1"
//   proxy.send(package.data(), package.size());
//
// Either end may come first, end, crash and come back. Packages that it had not read still wait for
// it then, as long as the other end stays. One thread may send while another one receives.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>

namespace pelmo::bus {

struct MlaneChannel;

class IKP_proxy {
 public:
  /// `buffer_size` is for each direction; 0 means 262,144. Closes a channel that is open.
  virtual int32_t initialize(const char* local, const char* remote, int32_t key,
                             uint32_t buffer_size) = 0;
  /// Drops the packages that wait in both directions. The last process that uses the file deletes
  /// it; the answer is not 0 when this was the last one.
  virtual int32_t close() = 0;
  virtual int32_t send(const void* data, size_t length) = 0;
  /// `length` is the buffer's size, and then the package's.
  virtual int32_t recv(void* buffer, size_t* length) = 0;
  virtual bool error_string(char* text, size_t size, int32_t result) = 0;

 protected:
  ~IKP_proxy() = default;
};

/// Results are -1 for bad arguments and without a channel, else those of bus/error.h.
class CKP_Proxy final : public IKP_proxy {
 public:
  CKP_Proxy();
  ~CKP_Proxy();
  CKP_Proxy(const CKP_Proxy&) = delete;
  CKP_Proxy& operator=(const CKP_Proxy&) = delete;

  int32_t initialize(const char* local, const char* remote, int32_t key,
                     uint32_t buffer_size = 0) override;
  int32_t close() override;
  int32_t send(const void* data, size_t length) override;
  int32_t recv(void* buffer, size_t* length) override;
  bool error_string(char* text, size_t size, int32_t result) override;

 private:
  std::unique_ptr<MlaneChannel> channel_;
  std::string path_;
};

}  // namespace pelmo::bus
