// A program of the library's own that does what this process should not, such as showing web pages.
//
// It gets a socket as its standard input, over which both send packets, and ends when that closes:
// with this object, and with this process, however that ends.
#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "platform/file.h"
#include "platform/shared_buffer.h"

namespace pelmo::platform {

class PartnerProgram {
 public:
  /// `variables` ("NAME=value") go before those of this process. Null (last error) when the program
  /// cannot be started; what is wrong later shows as its end.
  static std::unique_ptr<PartnerProgram> Start(const PathText& path,
                                               const std::vector<std::string>& variables);
  ~PartnerProgram();
  PartnerProgram(const PartnerProgram&) = delete;
  PartnerProgram& operator=(const PartnerProgram&) = delete;

  /// Does not wait. False when the program has gone, or takes nothing for now. The program gets the
  /// memory as a descriptor.
  bool Send(std::string_view packet, const SharedBuffer* memory = nullptr);

  enum class State { kPacket, kNothingYet, kEnded };
  /// Does not wait either.
  State Receive(std::string* packet);
  /// The same for who asks in every frame: costs next to nothing while nothing arrives.
  State ReceiveInFrame(std::string* packet);
  /// Until there is something to receive, at most `limit`.
  void Wait(std::chrono::milliseconds limit);
  /// From now on all is at an end, also for who waits on another thread.
  void HangUp();

  static constexpr size_t kLongestPacket = 128 * 1024;

 private:
  PartnerProgram(int socket, int process) : socket_(socket), process_(process) {}

  const int socket_;
  const int process_;
  bool is_watched_ = false;
  uint64_t handled_arrivals_ = UINT64_MAX;
};

}  // namespace pelmo::platform
