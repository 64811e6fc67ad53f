/*
 * Links the program to the IBus daemon through GLib signals. Once connected, it offers a factory;
 * the daemon asks that for an engine, and the engine's signals for focus, keys and text go to the
 * current field's BusTextClient and to the InputBusEvents callbacks. Output runs the other way:
 * clients call the BusOutput methods of Connection, which send through the one engine and do
 * nothing without it. Fields stay known across focus changes, and current_ marks the one in focus.
 */
#include "KolvaIME/bus/ibus_connection.h"

#include <ibus.h>

#include <algorithm>
#include <chrono>
#include <list>
#include <string_view>
#include <utility>

#include "KolvaIME/app/log.h"
#include "KolvaIME/bus/bus_text_client.h"
#include "KolvaIME/bus/component.h"
#include "KolvaIME/bus/key_events.h"
#include "KolvaIME/bus/menu_property.h"
#include "platform/main_queue.h"

namespace kolva {
namespace {

// The daemon does not say when a field is gone: the ones not used for longest make room.
constexpr size_t maximumFields = 64;
constexpr int kDefaultTimeout = -1;

// Calls a member function from a GLib signal whose last argument is the object.
template <auto method>
struct Signal;
// The argument types come from the member function, so its signature must match the signal's C
// arguments. G_CALLBACK casts the function, and the compiler can't check that.
template <class Owner, class Result, class... Arguments, Result (Owner::*method)(Arguments...)>
struct Signal<method> {
  static Result call(void*, Arguments... arguments, gpointer owner) {
    return (static_cast<Owner*>(owner)->*method)(arguments...);
  }
};

// The daemon takes the text over.
IBusText* newText(const std::string& text) { return ibus_text_new_from_string(text.c_str()); }

IBusText* newPreedit(const MarkedText& marked) {
  IBusText* text = newText(busText(marked.text));
  const std::u16string_view units = marked.text;
  const auto characters = [&](int64_t from, int64_t to) {
    // Segments count UTF-16 units, attributes count characters. In "𠮷ni" a segment at unit 2 of
    // length 2 runs from character 1 to 3. A segment must start within the text, as substr throws
    // beyond its end.
    return static_cast<guint>(charactersOf(units.substr(from, to - from)));
  };
  constexpr guint red = 0xE01B24;
  constexpr guint grey = 0x808080;
  for (const MarkedText::Segment& segment : marked.segments) {
    const guint start = characters(0, segment.range.location);
    const guint end =
        start + characters(segment.range.location, segment.range.location + segment.range.length);
    using Style = MarkedText::Style;
    // The focused segment gets a double line, the others a single one; errors and corrections are
    // coloured besides.
    const bool isFocused = segment.style == Style::focused;
    const guint line = isFocused ? IBUS_ATTR_UNDERLINE_DOUBLE : IBUS_ATTR_UNDERLINE_SINGLE;
    ibus_text_append_attribute(text, IBUS_ATTR_TYPE_UNDERLINE, line, start, static_cast<gint>(end));
    if (segment.style == Style::error || segment.style == Style::corrected) {
      ibus_text_append_attribute(text, IBUS_ATTR_TYPE_FOREGROUND,
                                 segment.style == Style::error ? red : grey, start,
                                 static_cast<gint>(end));
    }
  }
  return text;
}

}  // namespace

class IBusConnection::Connection : public BusOutput {
 public:
  explicit Connection(Options options) : options_(std::move(options)) {}

  void start(InputBusEvents events) {
    events_ = std::move(events);
    ibus_init();
    bus_ = ibus_bus_new();
    g_object_ref_sink(bus_);
    connect<&Connection::connected>(bus_, "connected");
    connect<&Connection::lost>(bus_, "disconnected");
    // The bus may have connected before the handler was attached, and its signal would then be
    // missed.
    if (ibus_bus_is_connected(bus_)) connected();
  }

  void stop() {
    // Makes a second stop harmless, such as the one from the destructor, and one without a start.
    if (!bus_) return;
    // From here on the bus calls no handler of ours while the rest is taken down.
    g_signal_handlers_disconnect_by_data(bus_, this);
    disconnected();
    // What was committed last must reach the daemon before the process ends.
    if (GDBusConnection* wire = ibus_bus_get_connection(bus_);
        wire && ibus_bus_is_connected(bus_)) {
      g_dbus_connection_flush_sync(wire, nullptr, nullptr);
    }
    g_object_unref(std::exchange(bus_, nullptr));
  }

  bool isSelected() const { return isEnabled_; }
  ModifierFlags modifiers() const { return keys_.flags(); }

  void setMenu(const BusMenu& menu) {
    if (menu == menu_) return;
    // An equal number of entries is enough for an update of the property; another number registers
    // it anew.
    const bool sameShape = menu.entries.size() == menu_.entries.size();
    // Kept even without an engine: registerMenu sends it at the next focus.
    menu_ = menu;
    if (!engine_) return;
    if (sameShape) {
      ibus_engine_update_property(engine_, menuProperty(menu_));
    } else {
      registerMenu();
    }
  }

  void showLookupTable(const LookupTable& table) {
    if (!engine_) return;
    // The page is as long as the list, so all candidates are on one page. An empty list still gets
    // a page of 1, since the page size must be positive.
    const auto count = static_cast<guint>(std::max<size_t>(table.candidates.size(), 1));
    // A highlighted index of -1 puts the cursor at 0 and makes it invisible.
    const auto cursor = static_cast<guint>(std::max(table.highlighted, 0));
    IBusLookupTable* shown = ibus_lookup_table_new(count, cursor, table.highlighted >= 0, false);
    ibus_lookup_table_set_orientation(
        shown, table.isHorizontal ? IBUS_ORIENTATION_HORIZONTAL : IBUS_ORIENTATION_VERTICAL);
    for (const auto& candidate : table.candidates) {
      ibus_lookup_table_append_candidate(shown, newText(candidate.text));
      ibus_lookup_table_append_label(shown, newText(candidate.label));
    }
    ibus_engine_update_lookup_table(engine_, shown, true);
    // An empty note is sent as invisible, which also takes away the note of the table before.
    ibus_engine_update_auxiliary_text(engine_, newText(table.note), !table.note.empty());
  }

  void hideLookupTable() {
    if (!engine_) return;
    ibus_engine_hide_lookup_table(engine_);
    ibus_engine_hide_auxiliary_text(engine_);
  }

  void commitText(const std::string& text) override {
    if (engine_) ibus_engine_commit_text(engine_, newText(text));
  }

  void showPreedit(const MarkedText& marked) override {
    if (!engine_) return;
    // When the focus leaves, the letters stay. Qt sees to that itself and would
    // get them twice.
    const auto mode =
        current_ && current_->keepsPreedit ? IBUS_ENGINE_PREEDIT_CLEAR : IBUS_ENGINE_PREEDIT_COMMIT;
    // The cursor counts UTF-16 units and the bus wants characters: 2, just behind "𠮷", becomes 1.
    const auto cursor =
        static_cast<guint>(charactersOf(std::u16string_view(marked.text).substr(0, marked.cursor)));
    ibus_engine_update_preedit_text_with_mode(engine_, newPreedit(marked), cursor, true, mode);
  }

  void hidePreedit() override {
    if (!engine_) return;
    // The clear mode leaves nothing to be committed when the focus goes.
    ibus_engine_update_preedit_text_with_mode(engine_, newText(""), 0, false,
                                              IBUS_ENGINE_PREEDIT_CLEAR);
  }

  void deleteSurroundingText(int offset, int count) override {
    if (engine_) ibus_engine_delete_surrounding_text(engine_, offset, static_cast<guint>(count));
  }

 private:
  struct Field {
    std::string name;
    // Shared, so that a copy of the Field keeps the client alive while a callback runs.
    std::shared_ptr<BusTextClient> client;
    bool keepsPreedit = false;  // commits its preedit itself when the focus leaves
  };

  template <auto method>
  void connect(gpointer object, const char* signal) {
    g_signal_connect(object, signal, G_CALLBACK(&Signal<method>::call), this);
  }

  void connected() {
    // An engine left from before is bound to an earlier connection.
    dropEngine();
    GDBusConnection* wire = ibus_bus_get_connection(bus_);
    factory_ = ibus_factory_new(wire);
    g_object_ref_sink(factory_);
    // Attached before the daemon learns of us below, since it may ask for an engine from then on.
    connect<&Connection::createEngine>(factory_, "create-engine");
    // A daemon that started us knows the component from its file and needs just the bus name.
    // Otherwise the component is described and registered here.
    if (options_.isStartedByBus) {
      // Without queueing, a name that another process owns is answered at once with EXISTS, and
      // this process is superfluous.
      constexpr guint flags = IBUS_BUS_NAME_FLAG_DO_NOT_QUEUE;
      const guint answer = ibus_bus_request_name(bus_, component::name, flags);
      if (answer == IBUS_BUS_REQUEST_NAME_REPLY_EXISTS) return options_.superfluous();
    } else {
      IBusComponent* ours =
          ibus_component_new(component::name, component::description, "", "", "", "", "", "kolva");
      IBusEngineDesc* engine = ibus_engine_desc_new_varargs(
          "name", component::engine, "longname", component::engineTitle, "description",
          component::description, "language", component::language, "layout", component::layout,
          "symbol", component::symbol, "icon-prop-key", component::modeProperty, nullptr);
      ibus_component_add_engine(ours, engine);
      ibus_bus_register_component(bus_, ours);
    }
    if (options_.selects) {
      // The daemon asks us for the engine before it answers.
      ibus_bus_set_global_engine_async(bus_, component::engine, kDefaultTimeout, nullptr, nullptr,
                                       nullptr);
    }
    Log::info("connected to the input-method bus");
  }

  // A daemon that starts again starts us again when we are gone; without one the
  // session is over.
  void lost() {
    disconnected();
    // Started in another way, we stay: bus_ and its handlers are kept for a later connection.
    if (!options_.isStartedByBus) return;
    constexpr std::chrono::seconds patience(5);
    platform::main_queue().post_after(patience, [this, alive = std::weak_ptr(alive_)] {
      // The timer can outlive this object, so alive is tested before any member is read. After
      // stop, bus_ is null and nothing happens.
      if (!alive.expired() && bus_ && !ibus_bus_is_connected(bus_)) options_.superfluous();
    });
  }

  void disconnected() {
    dropEngine();
    if (factory_) {
      // Others may still hold the factory after our reference is gone, so its signals must not
      // lead here any more.
      g_signal_handlers_disconnect_by_data(factory_, this);
      g_object_unref(std::exchange(factory_, nullptr));
    }
  }

  void dropEngine() {
    // Comes first: it reports the loss of focus before the field is closed, and clears current_,
    // which points into the list emptied below.
    leaveField();
    for (const Field& field : fields_) events_.closed(field.name);
    fields_.clear();
    if (!engine_) return;
    g_signal_handlers_disconnect_by_data(engine_, this);
    g_object_unref(std::exchange(engine_, nullptr));
    isEnabled_ = false;
  }

  IBusEngine* createEngine(const gchar*) {
    // There is one engine for all fields, so a new one replaces the old and closes its fields.
    dropEngine();
    // The counter gives each engine an object path that no earlier one of this connection object
    // had.
    const std::string path = "/org/freedesktop/IBus/Engine/Kolva/" + std::to_string(++engineCount_);
    // With has-focus-id, the focus signal brings the field's path and the client's name. The plain
    // focus signals are connected too and lead to a field without a name.
    engine_ = IBUS_ENGINE(g_object_new(
        IBUS_TYPE_ENGINE, "engine-name", component::engine, "object-path", path.c_str(),
        "connection", ibus_bus_get_connection(bus_), "has-focus-id", TRUE, nullptr));
    // This reference is ours; dropEngine gives it back.
    g_object_ref_sink(engine_);
    connect<&Connection::processKey>(engine_, "process-key-event");
    connect<&Connection::focusInUnnamed>(engine_, "focus-in");
    connect<&Connection::focusOut>(engine_, "focus-out");
    connect<&Connection::focusIn>(engine_, "focus-in-id");
    connect<&Connection::focusOutNamed>(engine_, "focus-out-id");
    connect<&Connection::reset>(engine_, "reset");
    connect<&Connection::enable>(engine_, "enable");
    connect<&Connection::disable>(engine_, "disable");
    connect<&Connection::setCaret>(engine_, "set-cursor-location");
    connect<&Connection::setSurroundingText>(engine_, "set-surrounding-text");
    connect<&Connection::setPurpose>(engine_, "set-content-type");
    connect<&Connection::chooseMenu>(engine_, "property-activate");
    connect<&Connection::clickCandidate>(engine_, "candidate-clicked");
    connect<&Connection::pageUp>(engine_, "page-up");
    connect<&Connection::pageDown>(engine_, "page-down");
    return engine_;
  }

  void enable() {
    isEnabled_ = true;
    if (events_.selectionChanged) events_.selectionChanged();
  }

  void disable() {
    // The field is left while isSelected still answers true.
    leaveField();
    isEnabled_ = false;
    if (events_.selectionChanged) events_.selectionChanged();
  }

  void focusInUnnamed() { focusIn("", ""); }

  void focusIn(const gchar* path, const gchar* client) {
    const std::string_view who = client ? client : "";
    // The field before is left even when the same one gets the focus again.
    leaveField();
    keys_.reset();
    if (who == "fake") return;  // stands in where nothing takes text

    const std::string name = path ? path : "";
    auto known = std::find_if(fields_.begin(), fields_.end(),
                              [&](const Field& field) { return field.name == name; });
    if (known == fields_.end()) {
      // The last in the list was used longest ago. It can't be the current one, because leaveField
      // has cleared current_.
      if (fields_.size() == maximumFields) {
        events_.closed(fields_.back().name);
        fields_.pop_back();
      }
      fields_.push_front({name, std::make_shared<BusTextClient>(name, this)});
    } else {
      // Moves the list node itself, so the field keeps its client and the text known to it.
      fields_.splice(fields_.begin(), fields_, known);
    }
    current_ = &fields_.front();
    current_->keepsPreedit = who == "QIBusInputContext";
    current_->client->focusIn(programOf(who));
    // Purpose and caret may have been told before the focus came, when no client was there to take
    // them.
    current_->client->setPurpose(purpose_);
    if (caret_) current_->client->setCaretRect(*caret_);

    ibus_engine_get_surrounding_text(engine_, nullptr, nullptr, nullptr);  // asks for its delivery
    registerMenu();
    // A copy, because a callback may end in dropEngine, which clears the list.
    const Field field = *current_;
    events_.focusIn(field.name, field.client);
  }

  std::optional<std::string> programOf(std::string_view client) const {
    for (const std::string_view prefix : {"gtk3-im:", "gtk4-im:", "gtk-im:"}) {
      // "gtk3-im:gedit" gives "gedit". A bare prefix names nobody and falls through to
      // activeProgram.
      if (client.starts_with(prefix) && client.size() > prefix.size()) {
        return std::string(client.substr(prefix.size()));
      }
    }
    return options_.activeProgram ? options_.activeProgram() : std::nullopt;
  }

  void focusOutNamed(const gchar*) { leaveField(); }
  void focusOut() { leaveField(); }

  void leaveField() {
    // When no field is current, purpose_ and caret_ survive. That keeps what the daemon tells
    // between focus-out and focus-in from being wiped by the call in focusIn.
    if (!current_) return;
    // current_ is cleared before the callbacks, so leaving again from inside one does nothing.
    const Field field = *std::exchange(current_, nullptr);
    if (field.keepsPreedit) {
      field.client->focusOutWithLoss();  // had it kept the letters, a reset would have come first
    } else {
      field.client->focusOut();
    }
    // The client has lost its focus by now, so text inserted in answer to this event is not sent.
    events_.focusOut(field.name, field.client);
    purpose_ = BusTextClient::Purpose::text;
    caret_.reset();
  }

  void reset() {
    if (!current_) return;
    const Field field = *current_;
    // Done before the event, so a clearMarkedText in answer to it finds no preedit and sends
    // nothing.
    field.client->preeditTaken();
    // All that tells of a way from one text field of a Qt program to another. The text there
    // is told after its first letter.
    if (field.keepsPreedit) field.client->forgetSurroundingText();
    events_.reset(field.name, field.client);
  }

  gboolean processKey(guint symbol, guint place, guint state) {
    // False hands the key on to the program.
    if (!current_) return false;
    const Field field = *current_;
    const KeyEvents::Event event = keys_.read(symbol, place, state);
    if (event.key) return events_.keyDown(field.name, field.client, *event.key);
    if (event.modifier) return events_.flagsChanged(field.name, field.client, *event.modifier);
    return false;
  }

  void setCaret(gint x, gint y, gint width, gint height) {
    const Rect pixels{static_cast<double>(x), static_cast<double>(y),
                      static_cast<double>(std::max(width, 0)),
                      static_cast<double>(std::max(height, 0))};
    // Kept even without a field, for the next focusIn. Negative sizes have become 0 above.
    caret_ = options_.toScreen ? options_.toScreen(pixels) : pixels;
    if (current_) current_->client->setCaretRect(*caret_);
  }

  void setSurroundingText(IBusText* text, guint caret, guint anchor) {
    if (current_) current_->client->setSurroundingText(ibus_text_get_text(text), caret, anchor);
  }

  void setPurpose(guint purpose, guint) {
    using Purpose = BusTextClient::Purpose;
    // A purpose not named below counts as ordinary text, which also ends an earlier secret one.
    purpose_ = Purpose::text;
    if (purpose == IBUS_INPUT_PURPOSE_PASSWORD || purpose == IBUS_INPUT_PURPOSE_PIN) {
      purpose_ = Purpose::secret;
    } else if (purpose == IBUS_INPUT_PURPOSE_TERMINAL) {
      purpose_ = Purpose::terminal;
    }
    if (current_) current_->client->setPurpose(purpose_);
  }

  void clickCandidate(guint index, guint, guint) {
    // The table is sent as a single page, so the index on the page is the index among the
    // candidates.
    if (events_.candidateClicked) events_.candidateClicked(static_cast<int>(index));
  }
  void pageUp() {
    // False asks for the page before, true for the next.
    if (events_.pageRequested) events_.pageRequested(false);
  }
  void pageDown() {
    if (events_.pageRequested) events_.pageRequested(true);
  }

  void chooseMenu(const gchar* name, guint) {
    // A name that gives no tag is ignored; null is read as an empty name.
    if (const auto tag = chosenTag(menu_, name ? name : "")) events_.menuChosen(*tag);
  }

  void registerMenu() {
    // A menu without a face is not registered, as before the first setMenu.
    if (!engine_ || menu_.face.empty()) return;
    IBusPropList* properties = ibus_prop_list_new();
    ibus_prop_list_append(properties, menuProperty(menu_));
    ibus_engine_register_properties(engine_, properties);
  }

  const Options options_;
  // Holds no value of interest: its lifetime tells the timer in lost whether this object still
  // exists.
  const std::shared_ptr<int> alive_ = std::make_shared<int>();
  // selectionChanged, candidateClicked and pageRequested may be left unset. The other callbacks
  // are called without a test and must be set before start.
  InputBusEvents events_;
  IBusBus* bus_ = nullptr;
  IBusFactory* factory_ = nullptr;
  IBusEngine* engine_ = nullptr;  // one for all fields
  int engineCount_ = 0;
  bool isEnabled_ = false;

  std::list<Field> fields_;   // the last one used first
  // List nodes don't move, so the pointer holds while others come and go. It must be cleared
  // before its own field is removed.
  Field* current_ = nullptr;  // in `fields_`
  // The daemon tells them before and after the focus.
  BusTextClient::Purpose purpose_ = BusTextClient::Purpose::text;
  std::optional<Rect> caret_;
  KeyEvents keys_;
  BusMenu menu_;
};

IBusConnection::IBusConnection(Options options)
    : connection_(std::make_unique<Connection>(std::move(options))) {}

// Connection has no destructor of its own that lets go of the bus, so stop must run before
// connection_ is destroyed.
IBusConnection::~IBusConnection() { stop(); }

void IBusConnection::start(InputBusEvents events) { connection_->start(std::move(events)); }
void IBusConnection::stop() { connection_->stop(); }
bool IBusConnection::isSelected() const { return connection_->isSelected(); }
void IBusConnection::setMenu(const BusMenu& menu) { connection_->setMenu(menu); }
void IBusConnection::showLookupTable(const LookupTable& table) {
  connection_->showLookupTable(table);
}
void IBusConnection::hideLookupTable() { connection_->hideLookupTable(); }
ModifierFlags IBusConnection::modifiers() const { return connection_->modifiers(); }

}  // namespace kolva
