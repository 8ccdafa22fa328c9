// The program that shows what there is to see (engines/screen). It is started with the first
// window, and again after it has ended; it holds nothing that the engine does not know.
#pragma once

#include <json/value.h>

#include <functional>
#include <memory>

#include "platform/partner_program.h"

namespace ui {

class Screen {
 public:
  static Screen& Instance();

  /// Whether the program runs or can be started. It may still find no screen: that comes as its
  /// end.
  bool Start();
  void Send(const char* command, Json::Value values);

  /// Hands on all that has happened since the last call. `on_end` is called when the program has
  /// ended, and with it all windows.
  void Receive(const std::function<void(const Json::Value& event)>& on_event,
               const std::function<void()>& on_end);
  void Stop() { program_.reset(); }

 private:
  std::unique_ptr<pelmo::platform::PartnerProgram> program_;
};

}  // namespace ui
