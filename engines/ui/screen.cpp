/*
 * Starts the partner program and exchanges JSON messages with it. Start must succeed before Send
 * has any effect; events wait until Receive is called.
 */
#include "screen.h"

#include <string>

#include "codec/json.h"
#include "platform/process.h"

namespace ui {
namespace {

using pelmo::platform::PartnerProgram;

std::string Beside(const std::string& name) {
  const std::string& engine = pelmo::platform::LibraryPath();
  return engine.substr(0, engine.rfind('\\') + 1) + name;
}

}  // namespace

Screen& Screen::Instance() {
  static Screen& screen = *new Screen;
  return screen;
}

bool Screen::Start() {
  if (program_) return true;
  program_ = PartnerProgram::Start(Beside("orva-screen"),
                                   {"GDK_BACKEND=x11", "WEBKIT_DISABLE_COMPOSITING_MODE=1"});
  return program_ != nullptr;
}

void Screen::Send(const char* command, Json::Value values) {
  values["command"] = command;
  if (program_) program_->Send(pelmo::JsonValueToString(values));
}

void Screen::Receive(const std::function<void(const Json::Value&)>& on_event,
                     const std::function<void()>& on_end) {
  std::string message;
  // Checks program_ in each round, because a callback may call Stop.
  while (program_) {
    const PartnerProgram::State state = program_->Receive(&message);
    if (state == PartnerProgram::State::kMessage) {
      Json::Value event;
      if (pelmo::ParseJsonString(message, &event) && event.isObject()) on_event(event);
    } else if (state == PartnerProgram::State::kEnded) {
      // Reset comes before on_end, so that on_end can already start the program anew; the loop
      // then goes on with the new one.
      program_.reset();
      on_end();
    } else {
      return;
    }
  }
}

}  // namespace ui
