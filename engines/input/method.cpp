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

/// The input methods that the player has chosen in IBus's settings; none for a new user.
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

/// Tells the library which engines a game can offer: Chinese input methods, and keyboard layouts.
void TellEngines(IBusBus* bus) {
  const std::vector<std::string> preloaded = PreloadedEngines();
  const auto is_offered = [&](const char* name, std::string_view language) {
    if (std::string_view(name) == "xkb:us::eng") return true;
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

void TellText(const char* event, const char* text) {
  Json::Value values;
  values["text"] = text;
  Send(event, std::move(values));
}

void OnCommit(IBusInputContext*, IBusText* text) { TellText("result", ibus_text_get_text(text)); }

void OnComposition(IBusInputContext*, IBusText* text, guint, gboolean visible) {
  TellText("composition", visible ? ibus_text_get_text(text) : "");
}

void OnHideComposition(IBusInputContext*) { TellText("composition", ""); }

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
  TellEngines(bus_);
  CreateContext();
  const auto on_engine = +[](GObject* bus, GAsyncResult* result, gpointer self) {
    IBusEngineDesc* engine =  // none until the player has chosen one
        ibus_bus_get_global_engine_async_finish(IBUS_BUS(bus), result, nullptr);
    if (engine == nullptr) return;
    static_cast<Method*>(self)->SetEngine(ibus_engine_desc_get_name(engine));
    g_object_unref(engine);
  };
  ibus_bus_get_global_engine_async(bus_, kStartLimit, nullptr, on_engine, this);
}

void Method::CreateContext() {
  context_ = ibus_bus_create_input_context(bus_, "orva");
  if (context_ == nullptr) return;
  ibus_input_context_set_capabilities(
      context_, IBUS_CAP_PREEDIT_TEXT | IBUS_CAP_LOOKUP_TABLE | IBUS_CAP_FOCUS);
  const std::pair<const char*, GCallback> signals[] = {
      {"commit-text", G_CALLBACK(OnCommit)},
      {"update-preedit-text", G_CALLBACK(OnComposition)},
      {"hide-preedit-text", G_CALLBACK(OnHideComposition)},
      {"update-lookup-table", G_CALLBACK(OnCandidates)},
      {"hide-lookup-table", G_CALLBACK(OnHideCandidates)}};
  for (const auto& [name, handler] : signals) g_signal_connect(context_, name, handler, this);
  if (has_focus_) ibus_input_context_focus_in(context_);
}

void Method::Disconnect() {
  if (context_ == nullptr) return;
  late_keys_ = 0;
  g_object_unref(std::exchange(context_, nullptr));
  TellText("composition", "");
  Send("candidates", Json::objectValue);
  SetEngine("");
}

void Method::SetEngine(const char* name) {
  engine_ = name;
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
  TellText("composition", "");
  Send("candidates", Json::objectValue);
}

void Method::EndToIgnore(IBusInputContext* context) {
  if (context != context_ || --late_keys_ > 0) return;
  ibus_input_context_reset(context_);
  g_signal_handlers_unblock_matched(context_, G_SIGNAL_MATCH_DATA, 0, 0, nullptr, nullptr, this);
}

void Method::Select(const std::string& engine) {
  ibus_bus_set_global_engine_async(bus_, engine.c_str(), kStartLimit, nullptr, nullptr, nullptr);
}

}  // namespace input
