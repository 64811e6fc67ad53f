/*
 * Turns the state that a played script leaves behind into one line of JSON. reportCase fills an
 * object from the player's text field, adapter and indicator, with empty values for most of what
 * the window would show. If the window is visible, describeWindow writes over those values, and
 * then the gloss wait, the error and the voice results are added where there are some. Reports of
 * played and of refused scripts both leave through finished, which writes the text and takes
 * hasError from the presence of the "error" key.
 */
#include "KolvaIME/headless/case_report.h"

#include "KolvaIME/headless/script_player.h"
#include "KolvaIME/theme/theme.h"
#include "KolvaIME/window/window_layout.h"
#include "platform/encodings.h"
#include "platform/json.h"

namespace kolva {
namespace {

using nlohmann::json;

// The replace handler writes U+FFFD for bytes that are not UTF-8, where the default handler would
// throw; a refused line can hold such bytes. Slashes become \/, so page "1/1" is written "1\/1",
// which JSON reads as the same string.
CaseReport finished(const json& report) {
  std::string text = report.dump(-1, ' ', false, json::error_handler_t::replace);
  // The insertion moves the slash to at + 1, so the search goes on from at + 2. From at + 1 it
  // would find the same slash again and never end.
  for (size_t at = text.find('/'); at != text.npos; at = text.find('/', at + 2)) {
    text.insert(at, 1, '\\');
  }
  return {std::move(text), report.contains("error")};
}

template <class Field>
json column(const std::vector<CandidateItem>& items, Field field) {
  // Begins as an array so that an empty page gives [] and not null.
  json values = json::array();
  for (const CandidateItem& item : items) values.push_back(item.*field);
  return values;
}

std::string pageText(const CandidateWindowContent& content) {
  return std::to_string(content.pageCurrent) + "/" + std::to_string(content.pageTotal);
}

const char* extentText(CandidateExtentState state) {
  switch (state) {
    case CandidateExtentState::exhausted:
      return "exhausted";
    case CandidateExtentState::hasMore:
      return "has_more";
    case CandidateExtentState::indeterminate:
      break;
  }
  return "indeterminate";
}

std::string buttonsText(const CandidateWindowLayout& layout) {
  if (!layout.showsPageButtons()) return "none";
  const auto state = [&](CandidatePageDirection direction) {
    return layout.canPage(direction) ? "on" : "off";
  };
  return std::string("prev:") + state(CandidatePageDirection::previous) +
         " next:" + state(CandidatePageDirection::next);
}

// The highlight counts over all candidates while cells begin at firstIndex: highlighted 12 with
// firstIndex 10 reads cells[2]. A highlight outside the loaded cells leaves the text empty but
// keeps the numbers. A "+" after the row count says that more rows may follow those known.
std::string panelText(const ExpandedPanelInput& panel) {
  const int i = panel.highlighted - panel.firstIndex;
  const bool hasCell = i >= 0 && i < static_cast<int>(panel.cells.size());
  return "open: highlighted " + std::to_string(panel.highlighted) + " " +
         (hasCell ? panel.cells[i].text : "") + ", row " + std::to_string(panel.highlightRow()) +
         " of " + std::to_string(panel.knownRows) + (panel.hasMore ? "+" : "") + ", bar " +
         std::to_string(panel.row0Count);
}

void describeWindow(const CandidateWindowContent& content, const CandidateStyle& style,
                    json* report) {
  const CandidatePageInput& page = content.page;
  json& r = *report;
  r["candidates"] = column(page.items, &CandidateItem::text);
  r["glosses"] = column(page.items, &CandidateItem::gloss);
  r["highlighted"] = page.highlighted;
  r["preedit_window"] = content.preedit ? content.preedit->text : "";
  r["page"] = pageText(content);
  r["extent"] = extentText(page.extent.state);

  const FixedMeasurer measurer;
  const CandidateWindowInput plain{.page = page,
                                   .pageCurrent = content.pageCurrent,
                                   .pageTotal = content.pageTotal,
                                   .preedit = content.preedit,
                                   .letterLabels = content.letterLabels};
  // Labels and buttons come from a layout with the default style and no expanded panel, so neither
  // the user's style nor an open panel changes them.
  const auto layout = calculateCandidateWindowLayout(plain, CandidateStyle(), Theme(), measurer);
  std::string labels;
  for (const CandidateRow& row : layout.rows) labels += (labels.empty() ? "" : " ") + row.label;
  r["labels"] = labels;
  r["page_buttons"] = buttonsText(layout);

  // The second layout has the panel and the real style, since the drawn glosses and the opening of
  // the panel depend on both.
  CandidateWindowInput full = plain;
  full.expanded = content.expanded;
  for (const CandidateRow& row :
       calculateCandidateWindowLayout(full, style, Theme(), measurer).rows) {
    // Appends to the array that reportCase put there, so describeWindow needs a report that
    // already holds an empty one.
    r["drawn_glosses"].push_back(row.gloss);
  }
  if (full.expandedPanelOpens(style)) r["panel"] = panelText(*full.expanded);
}

// Without content from before the wait, the same four keys are given with empty values, and -1
// stands for no highlight.
json describe(const GlossWait& wait) {
  if (!wait.before) {
    return {{"candidates", json::array()},
            {"glosses", json::array()},
            {"highlighted", -1},
            {"page", ""}};
  }
  const CandidatePageInput& page = wait.before->page;
  return {{"candidates", column(page.items, &CandidateItem::text)},
          {"glosses", column(page.items, &CandidateItem::gloss)},
          {"highlighted", page.highlighted},
          {"page", pageText(*wait.before)}};
}

}  // namespace

CaseReport reportRefusedScript(const std::string& script) {
  return finished({{"line", script}, {"error", "cannot parse the key script"}});
}

CaseReport reportCase(const std::string& script, const ScriptPlayer& player,
                      const CandidateStyle& style) {
  const FieldClient& field = *player.field;
  const InputAdapter& adapter = player.adapter();
  // The mark has to lie inside the document, as substr throws when the location is past the end.
  const std::u16string marked =
      field.marked ? field.document.substr(field.marked->location, field.marked->length) : u"";

  json report = {
      {"line", script},
      {"text", platform::utf16_to_utf8(field.document)},
      {"marked", platform::utf16_to_utf8(marked)},
      {"composing", adapter.isComposing()},
      {"caret", field.caret},
      {"window", player.window.visible},
      {"passed", player.passed},
      {"indicator", player.indicator.shown},
      {"candidates", json::array()},
      {"labels", ""},
      {"page", ""},
      {"extent", ""},
      {"page_buttons", "none"},
      {"glosses", json::array()},
      {"drawn_glosses", json::array()},
  };
  // The window keeps its content when hidden, so visible must be tested too, or old candidates
  // would be reported. The keys "highlighted", "preedit_window" and "panel" have no default above
  // and are missing for a hidden window.
  if (player.window.visible && player.window.content) {
    describeWindow(*player.window.content, style, &report);
  }
  if (player.glossWait) {
    report["before_wait"] = describe(*player.glossWait);
    report["wait_ms"] = player.glossWait->milliseconds;
  }
  if (player.error) report["error"] = *player.error;
  if (HeadlessVoice* voice = player.voice()) {
    report["voice_shown"] = platform::utf16_to_utf8(adapter.shownVoiceText().value_or(u""));
    report["voice_active"] = adapter.isVoiceActive();
    // update overwrites keys of the same name, and an "error" among the results would set hasError
    // as well.
    report.update(voice->results());
  }
  return finished(report);
}

}  // namespace kolva
