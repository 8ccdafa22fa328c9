// The connection to the program that shows the windows (engines/screen). The program is started
// with the first window, and again with the next one when it has ended meanwhile.
#pragma once

#include <json/value.h>

#include <functional>
#include <memory>

#include "platform/partner_program.h"

namespace ui {

class Screen {
 public:
  static Screen& Instance();

  /// False when the program doesn't run and can't be started. A program that finds no screen ends
  /// by itself soon after.
  bool Start();
  void Send(const char* command, Json::Value values);

  /// Calls `on_event` for all events since the last call, and `on_end` when the program has ended,
  /// which closes all windows.
  void Receive(const std::function<void(const Json::Value& event)>& on_event,
               const std::function<void()>& on_end);
  void Stop() { program_.reset(); }

 private:
  std::unique_ptr<pelmo::platform::PartnerProgram> program_;
};

}  // namespace ui
