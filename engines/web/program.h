// The program that holds the pages. It is started with the first order, and again after it has
// ended.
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
  /// Both on a thread of this object's. After `on_end` the program holds no page any more; so it is
  /// also when it could not be started.
  Program(std::function<void(const Json::Value& event)> on_event, std::function<void()> on_end)
      : on_event_(std::move(on_event)), on_end_(std::move(on_end)) {}

  void SetPath(std::string path);
  /// Does not wait; in their order. What cannot be sent any more is the program's end.
  void Send(const char* command, Json::Value values,
            std::shared_ptr<pelmo::platform::SharedBuffer> memory = nullptr);
  /// It is started again when it is needed. Not to be called on its thread.
  void Stop();

 private:
  struct Packet {
    std::string text;
    std::shared_ptr<pelmo::platform::SharedBuffer> memory;
  };
  struct Run {
    std::unique_ptr<pelmo::platform::PartnerProgram> partner;
    bool is_ready = false;
    std::deque<Packet> waiting;
  };

  void Serve(const std::shared_ptr<Run>& run);
  void Listen(const std::shared_ptr<Run>& run);
  void Flush(Run& run);

  const std::function<void(const Json::Value&)> on_event_;
  const std::function<void()> on_end_;
  std::mutex mutex_;  // over all below, and over what a run holds
  std::string path_;
  std::shared_ptr<Run> run_;
  pelmo::platform::Thread thread_;
};

}  // namespace web
