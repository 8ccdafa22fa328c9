// A program of the library's own that does what this process should not, such as showing web pages.
//
// It gets a socket as its standard input, over which both send messages, and ends when that closes:
// with this object, and with this process, however that ends.
//
// A message is one packet. A longer one comes in several: "+" stands before each piece of it, and
// "=" before the last one. No other message begins with these signs.
#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>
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

  /// Does not wait: what the program does not take for now follows later, in its order. False when
  /// the program has gone. One that takes nothing for long is ended. It gets the memory as a
  /// descriptor.
  bool Send(std::string message, std::shared_ptr<SharedBuffer> memory = nullptr);

  enum class State { kMessage, kNothingYet, kEnded };
  /// Does not wait either. Both ways to receive also send what waits.
  State Receive(std::string* message);
  /// The same for who asks in every frame: costs next to nothing while nothing arrives.
  State ReceiveInFrame(std::string* message);
  /// Until there is something to receive. Sends what waits.
  void Wait();
  /// From now on all is at an end, also for who waits on another thread.
  void HangUp();

 private:
  struct Message {
    std::string text;
    std::shared_ptr<SharedBuffer> memory;
    size_t sent = 0;
  };

  PartnerProgram(int socket, int wake, int process)
      : socket_(socket), wake_(wake), process_(process) {}

  /// Sends what the program takes now.
  bool HasMoreToSend();
  bool SendWaiting();
  /// False when the program takes nothing for now, or has gone (`errno`).
  bool SendPiece(Message& message);

  const int socket_;
  const int wake_;  // ends a wait of another thread
  const int process_;

  std::mutex mutex_;  // over what waits to be sent
  std::deque<Message> waiting_;

  std::string begun_;  // the pieces that have come of a long message
  bool is_watched_ = false;
  uint64_t handled_arrivals_ = UINT64_MAX;
};

}  // namespace pelmo::platform
