#include "input/ime_input.h"

#include <algorithm>
#include <memory>
#include <utility>

#include "base/log.h"
#include "codec/json.h"
#include "core/settings.h"
#include "input/input_language.h"
#include "input/text_input.h"
#include "orva/callback_mgr.h"
#include "orva/text_input.h"
#include "platform/clock.h"
#include "platform/screen.h"

namespace pelmo {
namespace {

enum CompositionState : uint32_t { kBegins = 1, kHasChanged = 2, kHasEnded = 3 };

/// The given window if it is one of this process, else the one that is taller or wider than all
/// before it: a game may have given that of another program, or of a part of its own.
uint64_t FindGameWindow(uint64_t window) {
  platform::OwnWindow best;
  for (const platform::OwnWindow& candidate : platform::OwnWindows()) {
    ORVA_LOG(kTrace, "[OrvaImeInput][EnumFunc]hwnd:{}, origin_hwnd:{}, width:{},height:{}",
             candidate.number, window, candidate.width, candidate.height);
    if (candidate.number == window) return window;
    if (candidate.width > best.width || candidate.height > best.height) best = candidate;
  }
  ORVA_LOG(kTrace, "[OrvaImeInput][EnableImeInput] main_wnd_ == NULL use guess");
  return best.number;
}

}  // namespace

bool IsOlderSystem() {
  static const bool is_older = [] {
    int major = 10, minor = 0;
    std::sscanf(SettingText(Setting::kSystemVersion).c_str(), "%d.%d", &major, &minor);
    return std::pair(major, minor) < std::pair(6, 2);
  }();
  return is_older;
}

OrvaImeInput& OrvaImeInput::Instance() {
  static OrvaImeInput& input = *new OrvaImeInput;
  return input;
}

bool OrvaImeInput::EnableImeInput(bool enable, uint64_t window) {
  ORVA_LOG(kTrace, "[OrvaImeInput][EnableImeInput]called, enabled:{},enable_:{}", enable,
           is_enabled());
  if (!enable) {
    End();
    return true;
  }
  EndWithWindows();  // a game that makes a new one does not wait for a frame
  if (!is_enabled() && !platform::IsScreenWindow(window)) {
    return ORVA_FAIL(false, "[OrvaImeInput][EnableImeInput]IsWindow false,wnd_handler:{}", window);
  }
  const uint64_t found = FindGameWindow(window);
  if (found == 0 && is_enabled()) return true;
  if (found == 0) return ORVA_FAIL(false, "[OrvaImeInput][EnableImeInput] main_wnd_ == NULL");
  InputMethod::Instance().Capture(found);
  ORVA_LOG(kTrace, "[OrvaImeInput][EnableImeInput] enabled:1");
  return true;
}

void OrvaImeInput::End() {
  if (!is_enabled()) return;
  InputMethod::Instance().Release();
  is_composing_ = false;
}

void OrvaImeInput::EndWithWindows() {
  if (is_enabled() && !InputMethod::Instance().HasOpenWindow()) End();
}

uint32_t OrvaImeInput::GetCurrentLanguageId() const {
  const std::string& engine = InputMethod::Instance().state().engine;
  return engine.empty() ? 0 : LanguageId(engine);
}

uint32_t OrvaImeInput::GetConversionMode() const {
  const std::string& engine = InputMethod::Instance().state().engine;
  return !engine.empty() && IsIme(engine) ? 1 : 0;
}

void OrvaImeInput::Update() {
  const InputChanges changes = InputMethod::Instance().Update();
  if (!is_enabled()) return;
  if (changes.engine) {
    OrvaIMEHelperImpl::Instance().SyncGameInputLanguageStateToPlatForm(GetCurrentLanguageId(),
                                                                       GetConversionMode());
  }
  Report(changes);
  if (changes.window_gone) EndWithWindows();  // unless there is another one by now
}

/// The parts of a frame come in any order; the game hears of them in one that makes sense.
void OrvaImeInput::Report(const InputChanges& changes) {
  const InputState& state = InputMethod::Instance().state();
  const bool has_written = ReportResult();
  const bool was_composing = is_composing_;
  is_composing_ = is_older_ ? !state.composition.empty() : !state.candidates.texts.empty();
  if (is_composing_ && !was_composing) FireCompositionStateEvent(kBegins);
  // Older systems tell of candidates only. Here these may come a frame before what they are for.
  const bool shows_composition =
      !is_older_ || state.composition.empty() || !state.candidates.texts.empty();
  if (has_written || changes.candidates || (changes.composition && shows_composition)) {
    ReportCandidates();
  }
  if (was_composing && !is_composing_) FireCompositionStateEvent(kHasEnded);
}

/// The receiver takes two texts within 50 milliseconds for the same one. So later ones
/// wait, and come as one.
bool OrvaImeInput::ReportResult() {
  constexpr uint64_t kPause = 50;  // ms
  if (InputMethod::Instance().state().result.empty()) return false;
  const uint64_t now = platform::TickCount();
  if (now - last_result_ <= kPause) return false;
  last_result_ = now;
  OrvaIMEHelperImpl::Instance().SyncGameInputLanguageSelectResultToPlatForm(
      GetCurrentLanguageId(), InputMethod::Instance().TakeResult());
  return true;
}

void OrvaImeInput::ReportCandidates() {
  OrvaIMEHelperImpl::Instance().SyncGameInputLanguageCandidateListToPlatForm(
      GetCurrentLanguageId(), GetCandidateListJason());
}

/// One page, since nobody shows more.
Json::Value OrvaImeInput::GetCandidateListJason() const {
  constexpr size_t kLongestPage = 20;
  const InputState& state = InputMethod::Instance().state();
  const auto& [texts, cursor, page_size] = state.candidates;
  Json::Value document;
  document["message_type"] = "candidate_list";
  document["composition_text"] = state.composition;
  Json::Value& list = document["candidate_list"];
  if (page_size == 0 || (is_older_ && state.composition.empty())) return document;
  const size_t begin = cursor / page_size * page_size;
  const size_t length = is_older_ ? page_size : std::min(page_size, kLongestPage);
  for (size_t i = begin; i < texts.size() && i - begin < length; ++i) {
    list.append(Json::objectValue)["candidate"] = texts[i];
  }
  return document;
}

void OrvaImeInput::OnLanguageIdChanged() {
  if (is_older_) return;
  ORVA_LOG(kTrace, "[OrvaImeInput][OnLanguageIdChanged]Clear CompositionText");
  InputMethod::Instance().DropComposition();
  ReportCandidates();
}

void OrvaImeInput::FireCompositionStateEvent(uint32_t state, const Json::Value& document) {
  auto event = std::make_unique<OrvaIMEHelperTextInputCompositionState>();
  if (state == kHasChanged) {
    Json::Value info;
    info["composition_text"] = document["composition_text"];
    Json::Value& list = info["candidate_list"];
    for (const Json::Value& candidate : document["candidate_list"]) {
      list.append(Json::objectValue)["candidate_text"] = candidate["candidate"];
    }
    if (list.empty() && info["composition_text"].asString().empty()) return;
    event->composition_info = JsonValueToString(info);
  }
  ORVA_LOG(kTrace, "[OrvaImeInput][FireCompositionStateEvent] state:{}", state);
  event->result = kSuccess;
  event->composition_state = state;
  CallbackMgr::Instance().FireEvent(std::move(event));
}

}  // namespace pelmo
