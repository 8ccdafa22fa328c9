// The program that holds the pages. Each run of it has a number, and forgets what another one held.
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
  /// Both on a thread of this object's, but for an end that `Stop` brings. After `on_end` that run
  /// holds no page any more; so it is also when the program could not be started.
  Program(std::function<void(const Json::Value& event)> on_event,
          std::function<void(uint32_t run)> on_end)
      : on_event_(std::move(on_event)), on_end_(std::move(on_end)) {}

  void SetPath(std::string path);
  /// The run that goes on, or a new one.
  uint32_t Start();
  /// Does not wait; in their order. A run that has ended takes nothing. `text` goes as it is: JSON
  /// would cost the game's thread 20 ms for each megabyte.
  void Send(uint32_t run, const char* command, Json::Value values,
            std::shared_ptr<pelmo::platform::SharedBuffer> memory = nullptr,
            std::string_view text = {});
  /// Not to be called on its thread.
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
    std::vector<Command> waiting = {};  // until it is ready
  };

  void Serve(const std::shared_ptr<Run>& run);
  void Listen(const std::shared_ptr<Run>& run);
  void SendWaiting(Run& run);

  const std::function<void(const Json::Value&)> on_event_;
  const std::function<void(uint32_t)> on_end_;
  std::mutex mutex_;  // over all below, and over what a run holds
  std::string path_;
  std::shared_ptr<Run> run_;
  uint32_t last_run_ = 0;
  pelmo::platform::Thread thread_;
};

}  // namespace web
