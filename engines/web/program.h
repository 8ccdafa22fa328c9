// The program that holds the pages. Each run of it has a number, and forgets what another one held.
#pragma once

#include <json/value.h>

#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <string>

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
  /// Does not wait; in their order. A run that has ended takes nothing, and one that takes nothing
  /// is ended.
  void Send(uint32_t run, const char* command, Json::Value values,
            std::shared_ptr<pelmo::platform::SharedBuffer> memory = nullptr);
  /// Not to be called on its thread.
  void Stop();

 private:
  struct Packet {
    std::string text;
    std::shared_ptr<pelmo::platform::SharedBuffer> memory;
  };
  struct Run {
    uint32_t number;
    std::unique_ptr<pelmo::platform::PartnerProgram> partner = {};
    bool is_ready = false;
    std::deque<Packet> waiting = {};
  };

  void Serve(const std::shared_ptr<Run>& run);
  void Listen(const std::shared_ptr<Run>& run);
  void Flush(Run& run);

  const std::function<void(const Json::Value&)> on_event_;
  const std::function<void(uint32_t)> on_end_;
  std::mutex mutex_;  // over all below, and over what a run holds
  std::string path_;
  std::shared_ptr<Run> run_;
  uint32_t last_run_ = 0;
  pelmo::platform::Thread thread_;
};

}  // namespace web
