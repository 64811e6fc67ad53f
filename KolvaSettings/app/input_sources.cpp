/*
 * Tells whether the engine "kolva" is listed, enabled and selected, without making the caller
 * wait. InputSources::state returns the last known answer and starts a new question, which runs
 * through two IBus callbacks, first the list of engines and then the global engine. The result is
 * joined with two GSettings lists, and `changed` is called when it differs from the one before.
 * The answers arrive through the GLib main loop, so that has to run.
 */
#include "KolvaSettings/app/input_sources.h"

#include <gio/gio.h>
#include <ibus.h>

#include <QtCore/QStandardPaths>
#include <string_view>

#include "desktop/open.h"

namespace kolva::settings {
namespace {

constexpr std::string_view engineName = "kolva";

// A schema that isn't there must not be opened: that would end the process.
GSettings* openSettings(const char* schema, const char* key) {
  GSettingsSchemaSource* source = g_settings_schema_source_get_default();
  GSettingsSchema* found = source ? g_settings_schema_source_lookup(source, schema, TRUE) : nullptr;
  if (!found) return nullptr;
  // Reading a key that the schema lacks ends the process as well, so it is looked up first. The
  // caller must unref the settings it gets.
  const bool hasKey = g_settings_schema_has_key(found, key);
  g_settings_schema_unref(found);
  return hasKey ? g_settings_new(schema) : nullptr;
}

bool isPreloaded() {
  GSettings* settings = openSettings("org.freedesktop.ibus.general", "preload-engines");
  if (!settings) return false;
  gchar** engines = g_settings_get_strv(settings, "preload-engines");
  bool found = false;
  for (gchar** engine = engines; engine && *engine; ++engine) found |= *engine == engineName;
  // Frees the array and its texts, which g_settings_get_strv hands over to the caller.
  g_strfreev(engines);
  g_object_unref(settings);
  return found;
}

bool isDesktopSource() {
  GSettings* settings = openSettings("org.gnome.desktop.input-sources", "sources");
  if (!settings) return false;
  GVariant* sources = g_settings_get_value(settings, "sources");
  bool found = false;
  GVariantIter iterator;
  g_variant_iter_init(&iterator, sources);
  const gchar* kind = nullptr;
  const gchar* name = nullptr;
  // "&s" lends texts that lie inside `sources`, so that is released after the loop. A pair
  // ("ibus", "kolva") counts; ("xkb", "us") does not.
  while (g_variant_iter_next(&iterator, "(&s&s)", &kind, &name)) {
    found |= std::string_view(kind) == "ibus" && name == engineName;
  }
  g_variant_unref(sources);
  g_object_unref(settings);
  return found;
}

}  // namespace

// Outlives its owner while an answer is awaited.
struct InputSources::Question {
  std::function<void()> changed;
  IBusBus* bus = nullptr;
  InputSourceState state = InputSourceState::unknown;
  bool isAsking = false;
  bool isListed = false;

  ~Question() {
    if (bus) g_object_unref(bus);
  }

  void answer(bool isSelected) {
    isAsking = false;
    // An engine in use counts as enabled even when neither settings list names it.
    const bool isEnabled = isSelected || isPreloaded() || isDesktopSource();
    const InputSourceState now =
        isListed || isSelected ? inputSourceState({{isEnabled, isSelected}}) : inputSourceState({});
    // The new state is stored before the call, and isAsking is already false. So `changed` may
    // call state() again; that asks IBus once more, and an equal answer ends the round.
    if (std::exchange(state, now) != now && changed) changed();
  }

  using Kept = std::shared_ptr<Question>;

  static void listed(GObject* source, GAsyncResult* result, gpointer kept) {
    Kept& self = *static_cast<Kept*>(kept);
    GList* engines = ibus_bus_list_engines_async_finish(IBUS_BUS(source), result, nullptr);
    // If the request failed the list is null, and the engine counts as not listed.
    self->isListed = false;
    for (GList* at = engines; at; at = at->next) {
      self->isListed |= ibus_engine_desc_get_name(IBUS_ENGINE_DESC(at->data)) == engineName;
    }
    g_list_free_full(engines, g_object_unref);
    // `kept` is passed on and not deleted here; `selected` takes it over.
    ibus_bus_get_global_engine_async(self->bus, -1, nullptr, selected, kept);
  }

  static void selected(GObject* source, GAsyncResult* result, gpointer kept) {
    // Frees the reference made in state() when this function ends. If the owner is gone by then,
    // the question goes with it.
    const std::unique_ptr<Kept> self(static_cast<Kept*>(kept));
    IBusEngineDesc* engine =
        ibus_bus_get_global_engine_async_finish(IBUS_BUS(source), result, nullptr);
    const bool isOurs = engine && ibus_engine_desc_get_name(engine) == engineName;
    if (engine) g_object_unref(engine);
    (*self)->answer(isOurs);
  }
};

InputSources::InputSources(std::function<void()> changed)
    : question_(std::make_shared<Question>()) {
  question_->changed = std::move(changed);
}

// An answer may still be on its way and holds the question alive. Without `changed` it can't call
// into an owner that no longer exists.
InputSources::~InputSources() { question_->changed = nullptr; }

InputSourceState InputSources::state() {
  Question& question = *question_;
  // One question at a time; whoever calls meanwhile gets the last answer.
  if (question.isAsking) return question.state;
  if (!question.bus) {
    ibus_init();
    // Returns before the connection stands, so the first call usually gives `unknown` and a later
    // one asks. The new object's reference is floating; sinking it makes it ours to release in
    // ~Question.
    question.bus = ibus_bus_new_async();
    g_object_ref_sink(question.bus);
  }
  if (!ibus_bus_is_connected(question.bus)) {
    // Nobody lists input sources, or the connection still comes up.
    return question.state;
  }
  question.isAsking = true;
  // C callbacks carry a plain pointer, so a shared_ptr on the heap keeps the question alive until
  // `selected` deletes it.
  ibus_bus_list_engines_async(question.bus, -1, nullptr, Question::listed,
                              new Question::Kept(question_));
  return question.state;
}

bool openKeyboardSettings() {
  const auto start = [](const char* name, const std::vector<std::string>& arguments) {
    const QString program = QStandardPaths::findExecutable(name);
    return !program.isEmpty() && desktop::startProgram(program.toStdString(), arguments);
  };
  // The second program is tried when the first is not found or does not start. False when neither
  // does.
  return start("gnome-control-center", {"keyboard"}) || start("ibus-setup", {});
}

}  // namespace kolva::settings
