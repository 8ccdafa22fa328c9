/*
 * Keeps one current run of the partner program, with a thread that starts it, passes on its events
 * and reports its end. `Send` queues commands in the run until the program's "ready" event, then
 * `SendWaiting` hands them over. `run_` also settles who reports the end: whichever of `Stop` and
 * `Serve` clears it calls `on_end_`, and the other finds its run replaced and stays quiet.
 */
#include "program.h"

#include <chrono>
#include <utility>

#include "codec/json.h"

namespace web {

using namespace std::chrono_literals;
using pelmo::platform::PartnerProgram;

void Program::SetPath(std::string path) {
  std::lock_guard lock(mutex_);
  path_ = std::move(path);
}

uint32_t Program::Start() {
  std::lock_guard lock(mutex_);
  if (!run_) {
    // The first run is number 1. The thread holds its own reference, so the run outlives `Stop`.
    run_ = std::make_shared<Run>(Run{++last_run_});
    thread_.Start([this, run = run_] { Serve(run); });
  }
  return run_->number;
}

void Program::Send(uint32_t run, const char* command, Json::Value values,
                   std::shared_ptr<pelmo::platform::SharedBuffer> memory, std::string_view text) {
  values["command"] = command;
  std::lock_guard lock(mutex_);
  // A command for run 1 that comes after run 2 has begun is dropped here.
  if (!run_ || run_->number != run) return;
  std::string message = pelmo::JsonValueToString(values);
  if (!text.empty()) message.append("\n").append(text);
  if (run_->is_ready) {
    run_->partner->Send(std::move(message), std::move(memory));
  } else {
    run_->waiting.push_back({std::move(message), std::move(memory)});
  }
}

void Program::Stop() {
  pelmo::platform::Thread thread;
  std::shared_ptr<Run> run;
  {
    std::lock_guard lock(mutex_);
    run = std::exchange(run_, nullptr);
    if (!run) return;
    if (run->partner) run->partner->HangUp();
    thread = std::move(thread_);
  }
  thread.JoinFor(1s);
  // Called without the mutex, so the callback may use this object again.
  on_end_(run->number);
}

void Program::Serve(const std::shared_ptr<Run>& run) {
  std::unique_lock lock(mutex_);
  const std::string path = path_;
  lock.unlock();
  auto partner =
      PartnerProgram::Start(path, {"GDK_BACKEND=x11", "WEBKIT_DISABLE_COMPOSITING_MODE=1"});
  lock.lock();
  if (run != run_) return;  // stopped
  run->partner = std::move(partner);
  lock.unlock();
  if (run->partner) Listen(run);
  lock.lock();
  if (run != run_) return;
  run_.reset();
  lock.unlock();
  on_end_(run->number);
}

/// Receives events until the program ends or is stopped.
void Program::Listen(const std::shared_ptr<Run>& run) {
  std::string message;
  for (;;) {
    const PartnerProgram::State state = run->partner->Receive(&message);
    if (state == PartnerProgram::State::kEnded) return;
    if (state == PartnerProgram::State::kNothingYet) {
      run->partner->Wait();
      continue;
    }
    Json::Value event;
    // Indexing by name needs an object, so other messages are skipped.
    if (!pelmo::ParseJsonString(message, &event) || !event.isObject()) continue;
    if (event["event"] == "ready") {
      SendWaiting(*run);
    } else {
      on_event_(event);
    }
  }
}

void Program::SendWaiting(Run& run) {
  // Held for the whole loop, so that no concurrent `Send` overtakes the waiting commands.
  std::lock_guard lock(mutex_);
  run.is_ready = true;
  for (Command& command : std::exchange(run.waiting, {})) {
    run.partner->Send(std::move(command.text), std::move(command.memory));
  }
}

}  // namespace web
