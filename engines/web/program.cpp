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
    run_ = std::make_shared<Run>(Run{++last_run_});
    thread_.Start([this, run = run_] { Serve(run); });
  }
  return run_->number;
}

void Program::Send(uint32_t run, const char* command, Json::Value values,
                   std::shared_ptr<pelmo::platform::SharedBuffer> memory) {
  constexpr size_t kMostWaiting = 10'000;
  values["command"] = command;
  std::lock_guard lock(mutex_);
  if (!run_ || run_->number != run) return;
  run_->waiting.push_back({pelmo::JsonValueToString(values), std::move(memory)});
  Flush(*run_);
  if (run_->is_ready && run_->waiting.size() > kMostWaiting) run_->partner->HangUp();
}

void Program::Flush(Run& run) {
  while (run.is_ready && !run.waiting.empty() &&
         run.partner->Send(run.waiting.front().text, run.waiting.front().memory.get())) {
    run.waiting.pop_front();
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

/// Until the program ends, or is stopped.
void Program::Listen(const std::shared_ptr<Run>& run) {
  std::string packet;
  for (;;) {
    const PartnerProgram::State state = run->partner->Receive(&packet);
    if (state == PartnerProgram::State::kEnded) return;
    Json::Value event;
    const bool is_event = state == PartnerProgram::State::kPacket &&
                          pelmo::ParseJsonString(packet, &event) && event.isObject();
    const bool is_ready = is_event && event["event"] == "ready";
    if (is_event && !is_ready) on_event_(event);

    std::unique_lock lock(mutex_);
    run->is_ready |= is_ready;
    Flush(*run);
    const bool has_more = run->is_ready && !run->waiting.empty();
    lock.unlock();
    if (state == PartnerProgram::State::kNothingYet) run->partner->Wait(has_more ? 10ms : 1h);
  }
}

}  // namespace web
