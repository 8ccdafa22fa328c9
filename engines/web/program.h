// The connection to the program that draws the pages. Each run of the program has a number. A new
// run has none of the pages of the last one.
#pragma once

#include <json/value.h>

#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "platform/partner_program.h"
#include "platform/thread.h"

namespace web {

class Program {
 public:
  /// Both functions are called on a thread of this object, except when `Stop` ends the program.
  /// `on_end` is also called when the program can't be started.
  Program(std::function<void(const Json::Value& event)> on_event,
          std::function<void(uint32_t run)> on_end)
      : on_event_(std::move(on_event)), on_end_(std::move(on_end)) {}

  void SetPath(std::string path);
  /// Starts the program unless it is running, and returns the number of the run.
  uint32_t Start();
  /// Sends a command without waiting. Commands keep their order. Does nothing when the run has
  /// ended. `text` is sent as it is, since JSON would cost the game's thread 20 ms for each
  /// megabyte.
  void Send(uint32_t run, const char* command, Json::Value values,
            std::shared_ptr<pelmo::platform::SharedBuffer> memory = nullptr,
            std::string_view text = {});
  /// Must not be called on the thread of this object.
  void Stop();

 private:
  struct Command {
    std::string text;
    std::shared_ptr<pelmo::platform::SharedBuffer> memory;
  };
  struct Run {
    uint32_t number;
    std::unique_ptr<pelmo::platform::PartnerProgram> partner = {};
    bool is_ready = false;
    std::vector<Command> waiting = {};  // sent once the program is ready
  };

  void Serve(const std::shared_ptr<Run>& run);
  void Listen(const std::shared_ptr<Run>& run);
  void SendWaiting(Run& run);

  const std::function<void(const Json::Value&)> on_event_;
  const std::function<void(uint32_t)> on_end_;
  std::mutex mutex_;  // guards the members below, and those of a run
  std::string path_;
  std::shared_ptr<Run> run_;
  uint32_t last_run_ = 0;
  pelmo::platform::Thread thread_;
};

}  // namespace web
