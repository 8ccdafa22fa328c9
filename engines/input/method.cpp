#include "method.h"

#include <algorithm>
#include <memory>
#include <string_view>
#include <utility>
#include <vector>

#include "channel.h"

namespace input {
namespace {

constexpr int kAnswerLimit = 1000;   // ms
constexpr int kStartLimit = 10'000;  // some have to be started first

bool IsLayout(std::string_view engine) { return engine.substr(0, 4) == "xkb:"; }

/// The input methods and layouts that the player has chosen in IBus's settings; none for a new
/// user.
std::vector<std::string> PreloadedEngines() {
  constexpr const char* kSchema = "org.freedesktop.ibus.general";
  std::vector<std::string> names;
  GSettingsSchemaSource* source = g_settings_schema_source_get_default();
  GSettingsSchema* schema =
      source != nullptr ? g_settings_schema_source_lookup(source, kSchema, TRUE) : nullptr;
  if (schema == nullptr) return names;
  g_settings_schema_unref(schema);
  GSettings* settings = g_settings_new(kSchema);
  gchar** engines = g_settings_get_strv(settings, "preload-engines");
  for (gchar** engine = engines; *engine != nullptr; ++engine) names.emplace_back(*engine);
  g_strfreev(engines);
  g_object_unref(settings);
  return names;
}

std::string PreloadedLayout() {
  const std::vector<std::string> preloaded = PreloadedEngines();
  const auto layout = std::find_if(preloaded.begin(), preloaded.end(), IsLayout);
  return layout != preloaded.end() ? *layout : "xkb:us::eng";
}

/// Tells the library which engines a game can offer: Chinese input methods, and the player's own
/// keyboard layout.
void TellEngines(IBusBus* bus, const std::string& layout) {
  const std::vector<std::string> preloaded = PreloadedEngines();
  const auto is_offered = [&](const char* name, std::string_view language) {
    if (name == layout) return true;
    return !IsLayout(name) && language.substr(0, 2) == "zh" &&
           (preloaded.empty() ||
            std::find(preloaded.begin(), preloaded.end(), name) != preloaded.end());
  };
  Json::Value values;
  values["engines"] = Json::arrayValue;
  GList* engines = ibus_bus_list_engines(bus);
  for (GList* item = engines; item != nullptr; item = item->next) {
    auto* engine = static_cast<IBusEngineDesc*>(item->data);
    const char* name = ibus_engine_desc_get_name(engine);
    if (is_offered(name, ibus_engine_desc_get_language(engine))) {
      Json::Value& offered = values["engines"].append(Json::objectValue);
      offered["name"] = name;
      offered["title"] = ibus_engine_desc_get_longname(engine);
    }
  }
  g_list_free_full(engines, g_object_unref);
  Send("engines", std::move(values));
}

void TellText(const char* event, const std::string& text) {
  Json::Value values;
  values["text"] = text;
  Send(event, std::move(values));
}

/// Input methods show with a sign of their own where the cursor stands among the letters.
std::string WithoutCursor(std::string text) {
  for (const std::string_view sign : {"|", "\u2038"}) {
    if (const size_t found = text.find(sign); found != text.npos) text.erase(found, sign.size());
  }
  text.erase(text.find_last_not_of(' ') + 1);
  return text;
}

void OnCandidates(IBusInputContext*, IBusLookupTable* table, gboolean visible) {
  Json::Value values;
  values["texts"] = Json::arrayValue;
  const guint count = visible ? ibus_lookup_table_get_number_of_candidates(table) : 0;
  for (guint i = 0; i < count; ++i) {
    values["texts"].append(ibus_text_get_text(ibus_lookup_table_get_candidate(table, i)));
  }
  values["cursor"] = ibus_lookup_table_get_cursor_pos(table);
  values["page_size"] = ibus_lookup_table_get_page_size(table);
  Send("candidates", std::move(values));
}

void OnHideCandidates(IBusInputContext*) { Send("candidates", Json::objectValue); }

}  // namespace

Method::Method(std::function<void()> on_change)
    : on_change_(std::move(on_change)), bus_(ibus_bus_new()) {
  ibus_bus_set_watch_ibus_signal(bus_, TRUE);
  const auto connect = +[](IBusBus*, Method* self) { self->Connect(); };
  const auto disconnect = +[](IBusBus*, Method* self) { self->Disconnect(); };
  const auto change = +[](IBusBus*, gchar* name, Method* self) { self->SetEngine(name); };
  g_signal_connect(bus_, "connected", G_CALLBACK(connect), this);
  g_signal_connect(bus_, "disconnected", G_CALLBACK(disconnect), this);
  g_signal_connect(bus_, "global-engine-changed", G_CALLBACK(change), this);
  if (ibus_bus_is_connected(bus_)) Connect();
}

void Method::Connect() {
  if (context_ != nullptr) return;
  CreateContext();
  if (context_ == nullptr) return;
  layout_ = PreloadedLayout();
  const auto on_engine = +[](GObject* bus, GAsyncResult* result, gpointer data) {
    auto* self = static_cast<Method*>(data);
    IBusEngineDesc* engine =
        ibus_bus_get_global_engine_async_finish(IBUS_BUS(bus), result, nullptr);
    // Until the player has chosen something, there is only the keyboard.
    const std::string name = engine != nullptr ? ibus_engine_desc_get_name(engine) : self->layout_;
    if (engine != nullptr) g_object_unref(engine);
    if (self->context_ == nullptr) return;
    if (self->engine_.empty())
      self->SetEngine(name.c_str());  // else a signal was faster, and newer
    TellEngines(self->bus_, self->layout_);
  };
  ibus_bus_get_global_engine_async(bus_, kStartLimit, nullptr, on_engine, this);
}

void Method::CreateContext() {
  context_ = ibus_bus_create_input_context(bus_, "orva");
  if (context_ == nullptr) return;
  // What isn't named here, the input method's own panel shows, in a corner of the screen.
  ibus_input_context_set_capabilities(context_, IBUS_CAP_PREEDIT_TEXT | IBUS_CAP_AUXILIARY_TEXT |
                                                    IBUS_CAP_LOOKUP_TABLE | IBUS_CAP_FOCUS);
  const auto on_commit =
      +[](IBusInputContext*, IBusText* text, Method* self) { self->OnCommit(text); };
  const auto on_composition = +[](IBusInputContext*, IBusText* text, guint, gboolean is_visible,
                                  Method* self) { self->OnComposition(text, is_visible); };
  const auto on_letters = +[](IBusInputContext*, IBusText* text, gboolean is_visible,
                              Method* self) { self->OnLetters(text, is_visible); };
  const auto hide_composition =
      +[](IBusInputContext*, Method* self) { self->OnComposition(nullptr, false); };
  const auto hide_letters =
      +[](IBusInputContext*, Method* self) { self->OnLetters(nullptr, false); };
  const std::pair<const char*, GCallback> signals[] = {
      {"commit-text", G_CALLBACK(on_commit)},
      {"update-preedit-text", G_CALLBACK(on_composition)},
      {"hide-preedit-text", G_CALLBACK(hide_composition)},
      {"update-auxiliary-text", G_CALLBACK(on_letters)},
      {"hide-auxiliary-text", G_CALLBACK(hide_letters)},
      {"update-lookup-table", G_CALLBACK(OnCandidates)},
      {"hide-lookup-table", G_CALLBACK(OnHideCandidates)}};
  for (const auto& [name, handler] : signals) g_signal_connect(context_, name, handler, this);
  if (has_focus_) ibus_input_context_focus_in(context_);
}

void Method::Disconnect() {
  if (context_ == nullptr) return;
  late_keys_ = 0;
  g_object_unref(std::exchange(context_, nullptr));
  DropComposition();
  given_.clear();  // the next IBus begins with what the player has set up
  SetEngine("");
}

void Method::SetEngine(const char* name) {
  if (engine_ == name) return;
  engine_ = name;
  if (IsLayout(engine_)) layout_ = engine_;
  TellEngine();
  on_change_();
}

void Method::TellEngine() const {
  Json::Value values;
  values["name"] = engine_;
  Send("engine", std::move(values));
}

bool Method::IsActive() const {
  return context_ != nullptr && !engine_.empty() && !IsLayout(engine_);
}

void Method::SetFocus(bool has_focus) {
  if (has_focus_ == has_focus) return;
  has_focus_ = has_focus;
  if (context_ == nullptr) return;
  has_focus ? ibus_input_context_focus_in(context_) : ibus_input_context_focus_out(context_);
}

// Composition

/// The composition of some input methods is the typed letters, that of others a guess at the text.
/// The latter send the letters as well, as a text of their own (`OnLetters`).
void Method::OnComposition(IBusText* text, bool is_visible) {
  if (!is_visible && composition_.empty() && letters_.empty()) return;
  composition_ = is_visible ? ibus_text_get_text(text) : "";
  if (!is_visible) letters_.clear();  // where some are left, they are sent after this
  OnNewText();
}

void Method::OnLetters(IBusText* text, bool is_visible) {
  if (!is_visible && letters_.empty()) return;
  letters_ = is_visible ? WithoutCursor(ibus_text_get_text(text)) : "";
  OnNewText();
}

/// Tells the library what is being written, after a pause: the letters come a moment later than the
/// guess that belongs to them, which would be shown in their place until then.
void Method::OnNewText() {
  constexpr guint kPause = 5;  // ms
  if (is_telling_) return;
  is_telling_ = true;
  const auto tell = +[](gpointer data) -> gboolean {
    auto* self = static_cast<Method*>(data);
    self->is_telling_ = false;
    TellText("composition", self->letters_.empty() ? self->composition_ : self->letters_);
    return G_SOURCE_REMOVE;
  };
  g_timeout_add(kPause, tell, this);
}

void Method::OnCommit(IBusText* text) {
  composition_.clear();  // it has become this text
  letters_.clear();
  TellText("result", ibus_text_get_text(text));
}

void Method::DropComposition() {
  composition_.clear();
  letters_.clear();
  OnNewText();
  Send("candidates", Json::objectValue);
}

// Keys

/// A key that the input method looks at.
struct Method::Question {
  Method* method;
  IBusInputContext* context;
  std::function<void(bool)> answer;
  guint limit = 0;  // 0 when nobody waits any more
};

void Method::Show(const Key& key, std::function<void(bool)> answer) {
  if (context_ == nullptr || late_keys_ > 0 || IsBehind()) return answer(false);
  auto* question = new Question{this, context_, std::move(answer)};
  const auto on_limit = +[](gpointer data) -> gboolean {
    auto* asked = static_cast<Question*>(data);
    asked->limit = 0;
    asked->method->BeginToIgnore(asked->context);
    asked->answer(false);
    return G_SOURCE_REMOVE;
  };
  question->limit = g_timeout_add(kAnswerLimit, on_limit, question);
  const auto on_answer = +[](GObject* context, GAsyncResult* result, gpointer data) {
    const std::unique_ptr<Question> asked(static_cast<Question*>(data));
    const bool is_taken = ibus_input_context_process_key_event_async_finish(
        IBUS_INPUT_CONTEXT(context), result, nullptr);
    if (asked->limit == 0) return asked->method->EndToIgnore(asked->context);
    g_source_remove(asked->limit);
    asked->answer(is_taken);
  };
  ibus_input_context_process_key_event_async(context_, key.value, key.code, key.state, G_MAXINT,
                                             nullptr, on_answer, question);
}

/// Called when the input method is late with a key. The game gets the key, which must not count
/// twice: so all signals of the input method are ignored until it has dealt with the key.
void Method::BeginToIgnore(IBusInputContext* context) {
  if (context != context_ || late_keys_++ > 0) return;
  g_signal_handlers_block_matched(context_, G_SIGNAL_MATCH_DATA, 0, 0, nullptr, nullptr, this);
  DropComposition();
}

void Method::EndToIgnore(IBusInputContext* context) {
  if (context != context_ || --late_keys_ > 0) return;
  ibus_input_context_reset(context_);
  g_signal_handlers_unblock_matched(context_, G_SIGNAL_MATCH_DATA, 0, 0, nullptr, nullptr, this);
}

// The choice of an input method

void Method::Select(const std::string& engine) {
  wanted_ = engine;
  SelectAgain();
}

void Method::SelectAgain() {
  if (context_ == nullptr || wanted_.empty()) return;
  if (!HasGamesChoice()) players_ = Chosen();
  given_ = IsLayout(wanted_) ? layout_ : wanted_;
  Choose(given_);
}

void Method::GiveBack() {
  if (HasGamesChoice()) Choose(IsLayout(players_) ? layout_ : players_);
  given_.clear();
}

void Method::Choose(const std::string& engine) {
  if (context_ == nullptr || engine.empty() || engine == Chosen()) return;
  choice_ = engine;
  if (open_choice_.empty()) CarryOutChoice();
}

/// One choice at a time: IBus may carry out the last but one of several as the last.
void Method::CarryOutChoice() {
  if (!ibus_bus_is_connected(bus_)) return choice_.clear();  // IBus would never answer
  open_choice_ = choice_;
  const auto on_end = +[](GObject* bus, GAsyncResult* result, gpointer data) {
    auto* self = static_cast<Method*>(data);
    const bool is_chosen = ibus_bus_set_global_engine_async_finish(IBUS_BUS(bus), result, nullptr);
    const std::string engine = std::exchange(self->open_choice_, {});
    if (self->choice_ != engine) return self->CarryOutChoice();
    self->choice_.clear();
    // The signal that the engine has changed comes after this answer.
    is_chosen ? self->SetEngine(engine.c_str()) : self->TellEngine();
  };
  ibus_bus_set_global_engine_async(bus_, open_choice_.c_str(), kStartLimit, nullptr, on_end, this);
}

}  // namespace input
