/*
 * Runs the program that talks to the input method and mirrors what it tells. Commands go out as
 * JSON through `Send`, which starts the program when needed. `Update` is meant for every frame: it
 * drains the waiting packets into `Hear`, which fills `state_` and marks `changes_`, and hands the
 * marks over once. `windows_` outlives the program, so that a new start can capture the same
 * windows again.
 */
#include "input/input_method.h"

#include <algorithm>
#include <utility>

#include "base/log.h"
#include "base/path.h"
#include "codec/json.h"
#include "platform/clock.h"
#include "platform/process.h"
#include "platform/screen.h"
#include "tasks/stop.h"

namespace pelmo {
namespace {

// Between two starts of a program that ends at once, such as one that lacks a library. In ms.
constexpr uint64_t kShortestPause = 1'000, kLongestPause = 600'000;

std::string ReadText(const Json::Value& values, std::string_view name) {
  std::string text;
  ReadJsonString(values, name, &text);
  return text;
}

// The result points into `values`, which must outlive it. Anything but a list gives the null
// value, over which a loop runs zero times.
const Json::Value& ReadList(const Json::Value& values, std::string_view name) {
  const Json::Value* list = FindJsonMember(values, name);
  return list != nullptr && list->isArray() ? *list : Json::Value::nullSingleton();
}

InputCandidates ReadCandidates(const Json::Value& event) {
  InputCandidates candidates;
  for (const Json::Value& text : ReadList(event, "texts")) {
    // An entry gets its place before it is read, so the later ones keep the index that `cursor`
    // counts by.
    ReadJsonString(text, "", &candidates.texts.emplace_back());
  }
  uint32_t cursor = 0, page_size = 0;
  GetJsonUInt(event, "cursor", true, &cursor);
  GetJsonUInt(event, "page_size", true, &page_size);
  candidates.cursor = cursor;
  candidates.page_size = page_size;
  return candidates;
}

std::vector<InputEngine> ReadEngines(const Json::Value& event) {
  std::vector<InputEngine> engines;
  for (const Json::Value& engine : ReadList(event, "engines")) {
    engines.push_back({ReadText(engine, "name"), ReadText(engine, "title")});
  }
  return engines;
}

}  // namespace

InputMethod& InputMethod::Instance() {
  static InputMethod& method = *new InputMethod;
  return method;
}

bool InputMethod::Start() {
  if (program_) return true;
  const uint64_t now = platform::TickCount();
  if (IsStopping() || now < next_start_) return false;
  // Set before the attempt, so that a failed one counts too. From 0 the pauses are 1,000, 2,000,
  // 4,000 and so on up to 512,000, then 600,000 for good.
  pause_ = std::clamp(2 * pause_, kShortestPause, kLongestPause);
  next_start_ = now + pause_;
  program_ = platform::PartnerProgram::Start(
      Common::GetPathDirectory(platform::LibraryPath()) + "Vandu\\orva-input", {});
  if (!program_) return ORVA_FAIL(false, "[InputMethod]Start, the program does not start");
  // `Capture` comes back here through `Send`, but `program_` is set by now, so that call returns
  // at once. It also finds the window in the list and adds nothing, which would break this loop.
  for (const uint64_t window : windows_) Capture(window);  // after the program has ended by itself
  return true;
}

bool InputMethod::Send(const char* command, Json::Value values) {
  values["command"] = command;
  return Start() && program_->Send(JsonValueToString(values));
}

void InputMethod::Capture(uint64_t window) {
  Json::Value values;
  values["window"] = Json::UInt64{window};
  // Where the program can't run now, `Update` starts it later, and it then takes the keys of all.
  Send("capture", std::move(values));
  if (windows_.empty()) state_.result.clear();  // of an earlier time
  if (std::ranges::find(windows_, window) == windows_.end()) windows_.push_back(window);
}

void InputMethod::Release() {
  // Without the check, `Send` would start the program just to release nothing.
  if (program_) Send("release", Json::objectValue);
  windows_.clear();
  DropComposition();
}

bool InputMethod::HasOpenWindow() {
  // A forgotten window isn't captured again after a restart.
  std::erase_if(windows_, [](uint64_t window) { return !platform::IsScreenWindow(window); });
  return !windows_.empty();
}

bool InputMethod::Select(const std::string& engine) {
  Json::Value values;
  values["engine"] = engine;
  return Send("select", std::move(values));
}

void InputMethod::Stop() {
  program_.reset();
  // Otherwise the next `Update` would start the program again.
  windows_.clear();
}

InputChanges InputMethod::Update() {
  std::string packet;
  while (program_) {
    const auto state = program_->ReceiveInFrame(&packet);
    if (state == platform::PartnerProgram::State::kNothingYet) break;
    Json::Value event;
    if (state == platform::PartnerProgram::State::kEnded) {
      Lose();
    } else if (ParseJsonString(packet, &event)) {
      Hear(event);
    }
  }
  if (!program_ && !windows_.empty()) Start();
  return std::exchange(changes_, {});
}

void InputMethod::Hear(const Json::Value& event) {
  // Only the growth of the pause ends. `next_start_` stays: a program started at 5,000 with a
  // pause of 1,000 can't start again before 6,000, even if it spoke and ended at 5,100.
  pause_ = 0;  // the program can run
  const std::string name = ReadText(event, "event");
  if (name == "composition") {
    state_.composition = ReadText(event, "text");
    changes_.composition = true;
  } else if (name == "candidates") {
    state_.candidates = ReadCandidates(event);
    changes_.candidates = true;
  } else if (name == "result") {
    // Several results may come before one is taken. No mark tells of them; the caller looks with
    // `TakeResult`.
    state_.result += ReadText(event, "text");
    DropComposition();  // it has become this text; what follows is told anew
  } else if (name == "engine") {
    state_.engine = ReadText(event, "name");
    changes_.engine = true;
  } else if (name == "engines") {
    state_.engines = ReadEngines(event);
  } else if (name == "gone") {
    changes_.window_gone = true;
  }
}

/// The game gets all keys until the program runs again.
void InputMethod::Lose() {
  ORVA_LOG(kError, "[InputMethod]Lose, the program has ended");
  program_.reset();
  DropComposition();
  state_.engine.clear();
  // Their state has just been emptied, and the caller must hear of it. Text already written stays
  // in `result`.
  changes_ = {.composition = true, .candidates = true, .engine = true};
}

std::string InputMethod::TakeResult() { return std::exchange(state_.result, {}); }

void InputMethod::DropComposition() {
  state_.composition.clear();
  state_.candidates = {};
}

}  // namespace pelmo
