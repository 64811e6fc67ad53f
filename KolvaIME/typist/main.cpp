// Text fields on a real input-method bus, for tests: takes commands on standard
// input, answers each with what happened and a line "done".
//
//   field NAME CLIENT [PURPOSE]   a new field of the program CLIENT
//   focus NAME, blur NAME
//   move NAME                     to an empty field of the same program, as Qt tells it
//   type NAME TEXT                characters, each pressed and released
//   time NAME TEXT                the same, and "took N since T" for each press:
//                                 microseconds of the monotonic clock
//   press NAME SYMBOL             one key, timed like that
//   key NAME SYMBOL PLACE STATE   one event
//   click N                       the N-th candidate that the desktop shows, from 0
//   page down, page up
//   menu LINE                     a line of the input menu
//   wait                          for 20 ms, for what comes late
//   text NAME                     what the field holds: "text ..."
//
// The desktop shows: "table 1.你好|2.拟好", "note 1/5", "menu 中 1,2*,…".

#include <ibus.h>

#include <iostream>
#include <map>
#include <sstream>
#include <string>
#include <string_view>

namespace {

struct Field {
  std::string name;
  IBusInputContext* context = nullptr;
  std::string text;
  std::string preedit;
};

// The signal handlers keep pointers to these fields. A map never moves its elements when others
// are added, and nothing is erased here, so the pointers stay valid.
std::map<std::string, Field> fields;
// Stays null with "--no-desktop"; the commands click, page and menu need it.
IBusPanelService* panel = nullptr;
bool hears_desktop = true;

// `std::endl` flushes, so a test reading through a pipe gets each line at once.
void say(const std::string& line) { std::cout << line << std::endl; }

// The caret is always at the end of the text, with nothing selected. IBus counts in characters,
// not bytes: for "你好" both positions are 2, not 6.
void report_text(Field& field) {
  IBusText* text = ibus_text_new_from_string(field.text.c_str());
  const auto end = static_cast<guint>(g_utf8_strlen(field.text.c_str(), -1));
  ibus_input_context_set_surrounding_text(field.context, text, end, end);
}

void commit(IBusInputContext*, IBusText* text, Field* field) {
  field->text += ibus_text_get_text(text);
  say("commit " + field->name + " " + ibus_text_get_text(text));
  report_text(*field);
}

// A hidden preedit counts as empty, whatever text comes with it.
void preedit(IBusInputContext*, IBusText* text, guint, gboolean visible, Field* field) {
  field->preedit = visible ? ibus_text_get_text(text) : "";
  say("preedit " + field->name + " " + field->preedit);
}

void table(IBusPanelService*, IBusLookupTable* table, gboolean visible, void*) {
  if (!visible) return say("table");
  std::string line = "table ";
  for (guint i = 0; i < ibus_lookup_table_get_number_of_candidates(table); i++) {
    if (i > 0) line += "|";
    // There may be fewer labels than candidates; a missing one is left out of the line.
    IBusText* label = ibus_lookup_table_get_label(table, i);
    line += label ? ibus_text_get_text(label) : "";
    line += ibus_text_get_text(ibus_lookup_table_get_candidate(table, i));
  }
  say(line);
}

void note(IBusPanelService*, IBusText* text, gboolean visible, void*) {
  say(std::string("note ") + (visible ? ibus_text_get_text(text) : ""));
}

void say_menu(IBusProperty* menu) {
  std::string line =
      std::string("menu ") + ibus_text_get_text(ibus_property_get_symbol(menu)) + " ";
  IBusPropList* lines = ibus_property_get_sub_props(menu);
  IBusProperty* entry = nullptr;
  // The list returns null past its end, which ends the loop. Every key is followed by a comma, the
  // last one too, and a checked one by "*,".
  for (guint i = 0; lines && (entry = ibus_prop_list_get(lines, i)); i++) {
    line += std::string(ibus_property_get_key(entry)) +
            (ibus_property_get_state(entry) == PROP_STATE_CHECKED ? "*," : ",");
  }
  say(line);
}

void properties(IBusPanelService*, IBusPropList* list, void*) {
  // Only the first property is taken for the input menu.
  if (IBusProperty* menu = ibus_prop_list_get(list, 0)) say_menu(menu);
}
void property(IBusPanelService*, IBusProperty* menu, void*) { say_menu(menu); }

// Dispatches what is ready and returns without waiting for more. The handlers above print and
// change fields from here, so anything that arrives later shows up only at the next call.
void settle() {
  while (g_main_context_iteration(nullptr, false)) {
  }
}

// Plays the part of the client: the key goes to the engine first, and only one it did not eat
// edits the text.
void press(Field& field, guint symbol, guint place, guint state) {
  const bool eaten = ibus_input_context_process_key_event(field.context, symbol, place, state);
  // Commits caused by this key must reach the text before its own character is added below.
  settle();
  // Releases and keys with Control or Alt never edit the text.
  if (eaten || (state & (IBUS_RELEASE_MASK | IBUS_CONTROL_MASK | IBUS_MOD1_MASK)) != 0) return;
  if (symbol >= ' ' && symbol <= '~') {
    field.text += static_cast<char>(symbol);
  } else if (symbol == IBUS_KEY_Return) {
    field.text += '\n';
  } else if (symbol == IBUS_KEY_BackSpace && !field.text.empty()) {
    const char* text = field.text.c_str();
    // Removes a whole UTF-8 character: after "a你", 4 bytes, the previous character starts at 1, so
    // one byte remains.
    field.text.resize(g_utf8_prev_char(text + field.text.size()) - text);
  } else {
    return;
  }
  report_text(field);
}

// Takes one byte for each key, so the text must be ASCII, where key symbols equal character codes.
// A backspace character is the exception and gets its own symbol.
void type(Field& field, std::string_view text) {
  for (const char c : text) {
    const guint symbol = c == '\b' ? IBUS_KEY_BackSpace : static_cast<guint>(c);
    press(field, symbol, 0, 0);
    press(field, symbol, 0, IBUS_RELEASE_MASK);
  }
}

void time_key(Field& field, guint symbol) {
  const gint64 start = g_get_monotonic_time();
  press(field, symbol, 0, 0);
  // The time covers the press and the handlers run by `settle`, but not the release. The lines
  // those handlers print therefore come before this one.
  say("took " + std::to_string(g_get_monotonic_time() - start) + " since " + std::to_string(start));
  press(field, symbol, 0, IBUS_RELEASE_MASK);
}

void run(IBusBus* bus, const std::string& line) {
  std::istringstream words(line);
  std::string command;
  std::string name;
  // The second word is not always a field: click, page and menu read their argument from it and
  // return before the lookup below.
  words >> command >> name;
  if (command == "wait") {
    // Sleeps first and dispatches afterwards, so that what arrives meanwhile is still reported
    // before "done".
    g_usleep(20'000);
    return settle();
  }
  if (command == "click")
    return ibus_panel_service_candidate_clicked(panel, std::stoul(name), 1, 0);
  if (command == "page") {
    return name == "up" ? ibus_panel_service_page_up(panel) : ibus_panel_service_page_down(panel);
  }
  if (command == "menu") {
    return ibus_panel_service_property_activate(panel, name.c_str(), PROP_STATE_CHECKED);
  }

  // An unknown name creates an entry without a context, which every command but "field" answers
  // with "no field".
  Field& field = fields[name];
  if (command == "field") {
    std::string client;
    guint purpose = 0;
    // Without a purpose in the line this stays 0, and no content type is set.
    words >> client >> purpose;
    field.name = name;
    field.context = ibus_bus_create_input_context(bus, client.c_str());
    if (!field.context) return say("no field");
    ibus_input_context_set_capabilities(
        field.context, IBUS_CAP_PREEDIT_TEXT | IBUS_CAP_FOCUS | IBUS_CAP_SURROUNDING_TEXT);
    if (purpose != 0) ibus_input_context_set_content_type(field.context, purpose, 0);
    g_signal_connect(field.context, "commit-text", G_CALLBACK(commit), &field);
    g_signal_connect(field.context, "update-preedit-text", G_CALLBACK(preedit), &field);
  } else if (!field.context) {
    say("no field");
  } else if (command == "focus") {
    ibus_input_context_focus_in(field.context);
    ibus_input_context_set_cursor_location(field.context, 100, 200, 2, 18);
    // Tells the engine the text already in the field, before any key arrives.
    report_text(field);
  } else if (command == "blur") {
    ibus_input_context_focus_out(field.context);
  } else if (command == "reset") {
    ibus_input_context_reset(field.context);
  } else if (command == "move") {
    // The context sees only a reset: no focus change, and no report of the emptied text.
    ibus_input_context_reset(field.context);
    field.text.clear();
  } else if (command == "type") {
    // Cuts the line instead of reading words, to keep spaces. The 6 is the command's four letters
    // and two spaces: in "type a ni hao" the text starts at 7. The minimum yields empty text when
    // none is given.
    type(field, std::string_view(line).substr(std::min(line.size(), name.size() + 6)));
  } else if (command == "time") {
    for (const char c : std::string_view(line).substr(std::min(line.size(), name.size() + 6))) {
      time_key(field, static_cast<guint>(c));
    }
  } else if (command == "press") {
    guint symbol = 0;
    words >> symbol;
    time_key(field, symbol);
  } else if (command == "key") {
    guint symbol = 0;
    guint place = 0;
    guint state = 0;
    words >> symbol >> place >> state;
    press(field, symbol, place, state);
  } else if (command == "text") {
    say("text " + field.text);
  }
}

}  // namespace

int main(int argc, char** argv) {
  hears_desktop = argc < 2 || std::string_view(argv[1]) != "--no-desktop";
  ibus_init();
  IBusBus* bus = ibus_bus_new();
  if (!ibus_bus_is_connected(bus)) {
    std::cerr << "typist: no input-method bus\n";
    return 1;
  }
  if (hears_desktop) {
    panel = ibus_panel_service_new(ibus_bus_get_connection(bus));
    g_signal_connect(panel, "update-lookup-table", G_CALLBACK(table), nullptr);
    g_signal_connect(panel, "update-auxiliary-text", G_CALLBACK(note), nullptr);
    g_signal_connect(panel, "register-properties", G_CALLBACK(properties), nullptr);
    g_signal_connect(panel, "update-property", G_CALLBACK(property), nullptr);
    // Asks for the panel's name only after the handlers are connected, so that nothing sent to the
    // panel is missed.
    ibus_bus_request_name(bus, IBUS_SERVICE_PANEL, 0);
  }
  for (std::string line; std::getline(std::cin, line);) {
    run(bus, line);
    // Runs before "done", so that what the command has already caused is printed ahead of it.
    settle();
    say("done");
  }
  return 0;
}
