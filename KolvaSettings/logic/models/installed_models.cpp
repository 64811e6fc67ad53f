// The list of installed models, and how the plugins among them are doing.

#include <algorithm>
#include <cmath>
#include <set>
#include <utility>

#include "KolvaSettings/logic/models/models_controller.h"
#include "KolvaSettings/logic/texts/one_line.h"
#include "platform/graphemes.h"

namespace kolva::settings {
namespace {

LocalText titleOf(ModelRole role) {
  return LocalText::key("models." + std::string(roleName(role)));
}

// The role, and whether it is a feature that is switched off.
LocalText usedText(ModelRole role, const JSONValue& document) {
  // A role without a feature passes through the loop and gets its plain title, as does one whose
  // feature is on.
  for (const ModelFeature feature : allModelFeatures) {
    if (roleOf(feature) == role && !ModelRules::featureOn(feature, document)) {
      return LocalText::filled("models.used_off", {titleOf(role)});
    }
  }
  return titleOf(role);
}

bool isTrue(const JSONValue& value, const char* member) {
  const JSONValue* found = value.member(member);
  return found && *found == JSONValue(true);
}

// What the input method says of a plugin that it runs.
std::vector<LocalText> hostTexts(const JSONValue& status) {
  // The state comes from outside and becomes part of a text's key, so only names listed here get
  // through. An absent or unknown state becomes "plugins.state_none".
  static const std::set<std::string> kStates = {"idle",     "starting",   "running",
                                                "stopping", "restarting", "disabled"};
  const std::string state = status.text("state");
  std::vector<LocalText> texts = {
      LocalText::key("plugins.state_" + (kStates.contains(state) ? state : std::string("none")))};
  const JSONValue* calls = status.member("calls");
  const int64_t count = calls ? calls->intValue().value_or(0) : 0;
  // Without calls there is no latency worth showing, so the state stands alone. A missing count is
  // taken as 0.
  if (count < 1) return texts;
  const JSONValue* latency = status.member("p50_ms");
  int64_t milliseconds = latency ? latency->intValue().value_or(0) : 0;
  // A number that can be read as a double is rounded, so 12.6 is shown as 13; otherwise the
  // integer from above stays.
  if (latency && latency->doubleValue()) milliseconds = std::llround(*latency->doubleValue());
  texts.push_back(LocalText::key("plugins.status_calls",
                                 {std::to_string(count), std::to_string(milliseconds)}));
  return texts;
}

}  // namespace

void ModelsController::select(const std::string& row) {
  // Selecting the same row again keeps the details that are shown and notifies nobody.
  if (row == selected_) return;
  selected_ = row;
  // The details belong to the row that was left. They go before changed(), so that no observer
  // sees them beside the new selection.
  details_.reset();
  changed();
}

// The pointer leads into plugins_ and holds only until that list changes. It is null for the
// built-in row and for a plugin that is no longer listed.
const PluginRow* ModelsController::selectedPlugin() const {
  const auto found = std::find_if(plugins_.begin(), plugins_.end(),
                                  [&](const PluginRow& plugin) { return plugin.id == selected_; });
  return found == plugins_.end() ? nullptr : &*found;
}

std::vector<InstalledModelRow> ModelsController::installedRows() const {
  const JSONValue& document = parts_.model->document();
  InstalledModelRow builtin{builtinRow, LocalText::key("models.builtin")};
  for (const ModelRole role : allModelRoles) {
    builtin.abilities.push_back(titleOf(role));
    const std::string value = shown(role);
    // An empty value leaves the role to the engine behind vexa.enable. Any other value counts here
    // only when the packs are ready and `installed` confirms it.
    const bool serves = value.empty() ? parts_.model->boolean("vexa.enable")
                                      : parts_.packs->ready() && installed(value);
    if (serves) builtin.uses.push_back(usedText(role, document));
  }
  std::vector<InstalledModelRow> rows = {std::move(builtin)};
  for (const PluginRow& plugin : plugins_) {
    InstalledModelRow row{plugin.id, label(plugin.id), oneLine(plugin.version), plugin.valid};
    for (const ModelRole role : allModelRoles) {
      // An invalid plugin shows no abilities, yet the line below still lists its uses, because the
      // settings may go on naming it.
      if (plugin.valid && plugin.declares.contains(std::string(roleName(role)))) {
        row.abilities.push_back(titleOf(role));
      }
      if (shown(role) == plugin.id) row.uses.push_back(usedText(role, document));
    }
    rows.push_back(std::move(row));
  }
  return rows;
}

// The ids come in the order of the roles, each once: a plugin that serves both rank and next
// appears at the place of the first.
std::vector<std::string> ModelsController::pluginsInUse() const {
  std::vector<std::string> ids;
  for (const ModelRole role : allModelRoles) {
    const auto id = ModelRules::plugin(role, parts_.model->document());
    if (id && std::find(ids.begin(), ids.end(), *id) == ids.end()) ids.push_back(*id);
  }
  return ids;
}

bool ModelsController::uses(const std::string& plugin) const {
  const std::vector<std::string> ids = pluginsInUse();
  return std::find(ids.begin(), ids.end(), plugin) != ids.end();
}

// Joins two sources: plugins_ says what is installed and agreed to, service_.plugins what the
// input method reports. The order of the branches matters, as the later ones read the entry that
// the first has found to exist.
LocalText ModelsController::statusLine(const std::string& id) const {
  const auto plugin = std::find_if(plugins_.begin(), plugins_.end(),
                                   [&](const PluginRow& row) { return row.id == id; });
  const JSONValue* found = service_.plugins.member(id);
  // Without a report the object is empty, so the state is an empty string and the branches below
  // need no check for null.
  const JSONValue status = found ? *found : JSONValue::Object{};
  const std::string state = status.text("state");

  std::vector<LocalText> texts;
  std::string detail;
  if (plugin == plugins_.end()) {
    texts = {LocalText::key("plugins.state_gone")};
  } else if (!plugin->valid) {
    texts = {LocalText::key("plugins.state_invalid")};
    detail = plugin->error;
  } else if (plugin->recorded && state != "needs_consent") {
    texts = hostTexts(status);
    if (isTrue(status, "needs_voice_ack")) {
      // hostTexts returns at least one text, so front() exists. Only the state is replaced; the
      // count of calls stays behind it.
      texts.front() = LocalText::key("plugins.state_needs_voice_ack");
    } else {
      detail = status.text("last_error");
    }
  } else if (isTrue(status, "consent_withdrawn") && (state == "running" || state == "starting")) {
    texts = hostTexts(status);
    texts.front() = LocalText::key("plugins.state_consent_withdrawn");
  } else {
    texts = {LocalText::key(uses(id) ? "plugins.state_needs_consent" : "models.state_not_used")};
  }
  LocalText line = LocalText::filled(
      "plugins.status_line", {LocalText::literal(id), LocalText::joined(std::move(texts), "")});
  constexpr size_t kMostOfDetail = 120;  // characters
  detail = oneLine(detail);
  // The views point into `detail`, so it must not change between here and the cut.
  const std::vector<std::string_view> characters = platform::graphemes(detail);
  if (characters.size() > kMostOfDetail) {
    // Cuts at the start of character 120, counted from 0, and so never inside one. With 130
    // characters of three bytes each, that start is byte 360, and 360 bytes remain.
    detail.resize(static_cast<size_t>(characters[kMostOfDetail].data() - detail.data()));
  }
  if (detail.empty()) return line;
  return LocalText::joined({std::move(line), LocalText::literal(" (" + detail + ")")}, "");
}

std::vector<LocalText> ModelsController::statusLines() const {
  const bool runs = parts_.model->boolean("vexa.enable");
  std::vector<std::string> ids = pluginsInUse();
  std::vector<LocalText> lines;
  if (selected_ == builtinRow) {
    lines.push_back(LocalText::key(runs ? "models.status_builtin" : "models.builtin_not_running"));
  } else if (std::find(ids.begin(), ids.end(), selected_) == ids.end()) {
    // A selected plugin without a task comes first; one that has a task keeps its place among the
    // others.
    ids.insert(ids.begin(), selected_);
  }
  // Before the list is loaded, statusLine would call a plugin gone merely because plugins_ doesn't
  // have it yet.
  if (loaded_) {
    for (const std::string& id : ids) lines.push_back(statusLine(id));
  }
  const auto served = [&](ModelRole role) {
    return ModelRules::plugin(role, parts_.model->document()).has_value();
  };
  // The engine matters while at least one of these three roles has no plugin. With plugins for
  // rank and next but none for compose, the line appears. For the built-in row it was added above
  // already.
  if (!runs && selected_ != builtinRow &&
      !(served(ModelRole::rank) && served(ModelRole::compose) && served(ModelRole::next))) {
    lines.push_back(LocalText::key("models.builtin_not_running"));
  }
  if (served(ModelRole::next) && !parts_.model->boolean("vexa.next_words")) {
    lines.push_back(LocalText::key("plugins.next_words_off"));
  }
  return lines;
}

// Either the input method asks for the consent itself, or the settings give voice to this plugin,
// which has the general consent on record but not the one for voice.
bool ModelsController::needsVoiceConsent() const {
  const PluginRow* plugin = selectedPlugin();
  if (!plugin || !service_.available) return false;
  const JSONValue* status = service_.plugins.member(plugin->id);
  if (status && isTrue(*status, "needs_voice_ack")) return true;
  // A role without a plugin yields an empty optional, which equals no id.
  return ModelRules::plugin(ModelRole::voice, parts_.model->document()) == plugin->id &&
         plugin->recorded && !plugin->voiceRecorded;
}

}  // namespace kolva::settings
