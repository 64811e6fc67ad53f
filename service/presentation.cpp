// What a session shows: the composition with its caret and marked ranges, and the
// candidates of the page with what stands beside them.

#include <algorithm>
#include <utility>

#include "engine/aux/aux_code_table.h"
#include "engine/composition/composition_presentation.h"
#include "engine/schemes/shuangpin_pack.h"
#include "platform/system_facts.h"
#include "service/glosses.h"
#include "service/session_entry.h"

namespace mivora {
namespace {

constexpr size_t kMaxCommentBytes = 63;  // a client shows no more

void fill_preedit(const SessionEntry& entry, ProcessKeyResult& result) {
  const Context& context = entry.engine.context();
  const CandidateEntry* highlighted = context.highlighted_entry();
  const TextSelectionAction* action = highlighted ? highlighted->text_action() : nullptr;
  const PinyinResourceSet* resources = entry.engine.active_pinyin_resources();
  const bool structured = entry.can(kClientStructuredPreedit);

  PresentationOptions options;
  options.resources = resources;
  options.focus_length = action ? action->consumed : context.composition.input.size();
  options.show_syllables = structured && context.composition.scheme == CompositionScheme::pinyin;
  options.shuangpin = resources && resources->kind() == PinyinSchemeKind::shuangpin;
  options.fuzzy = entry.runtime->query_policy.fuzzy;
  options.fuzzy_rules = entry.runtime->query_policy.fuzzy_groups;
  options.typed_aux_bytes = entry.engine.typed_aux_input_bytes();
  options.spacing_enabled = context.spacing.enabled;
  if (action) {
    if (action->variant_index < action->variants.size()) {
      options.preferred_syllables = action->variants[action->variant_index].syllables;
    }
    if (!action->boundaries.empty()) options.boundaries = action->boundaries;
    options.corrected_positions = action->corrected_positions;
  }

  CompositionPresentation shown = derive_composition_presentation(context.composition, options);
  result.cursor = shown.display_cursor;
  result.converted_prefix = shown.display_converted_length;
  result.corrected_start = shown.corrected_start;
  result.corrected_end = shown.corrected_end;
  const size_t size = shown.display_text.size();
  if (!structured) {
    result.focused_start = result.focused_end = size;
  } else if (action) {
    result.focused_start = shown.focus_start;
    result.focused_end = shown.focus_end;
  } else {
    result.focused_end = size - shown.aux_bytes;
    result.focused_start =
        context.translation.entries.empty() ? result.converted_prefix : result.focused_end;
  }
  result.preedit_text = std::move(shown.display_text);

  if (options.show_syllables) result.preedit_flags |= kPreeditSyllables;
  if (context.translation.letters_choose) result.preedit_flags |= kPreeditLetterLabels;
  if (entry.can(kClientAuxSuffix) && shown.aux_bytes > 0) {
    result.aux_suffix = shown.aux_bytes;
    result.preedit_flags |= kPreeditAuxSuffix;
    if (context.translation.literal_page) result.preedit_flags |= kPreeditAuxError;
  }
}

// Names the scheme that did not load; empty when all is well.
std::string load_failure(const SessionEntry& entry, bool* aux) {
  const PinyinResourceSet* resources = entry.engine.active_pinyin_resources();
  if (resources && resources->kind() == PinyinSchemeKind::shuangpin && resources->pack_info() &&
      !resources->pack_info()->requested.empty()) {
    *aux = false;
    return "shuangpin:" + resources->pack_info()->requested;
  }
  const Config::AdvancedConfig& advanced = entry.config().advanced;
  if (!advanced.aux_code ||
      entry.engine.context().composition.scheme != CompositionScheme::pinyin) {
    return {};
  }
  const std::shared_ptr<const AuxCodeTable> table = AuxCodeTable::shared();
  if (!table || table->name != advanced.aux_code_scheme || table->error.empty()) return {};
  *aux = true;
  return "aux:" + table->name;
}

// The first candidate says, during one composition, that a scheme did not load.
void add_load_notice(SessionEntry& entry, CandidatePresentationPage& page) {
  if (page.items.empty()) return;
  bool aux = false;
  const std::string failure = load_failure(entry, &aux);
  if (failure.empty() || failure == entry.shown_notice) return;
  entry.pending_notice = failure;
  const std::string& language = entry.config().ui_language;
  const bool chinese =
      language == "zh-CN" || (language != "en-US" && kolva::platform::user_interface_is_chinese());
  const std::string notice = scheme_load_failed_notice(chinese, aux);
  std::string& comment = page.items.front().comment;
  const std::string both = notice + " · " + comment;
  comment = comment.empty() || both.size() > kMaxCommentBytes ? notice : both;
}

}  // namespace

CandidatePresentationPage presentation_page(const TranslationResult& page) {
  const auto shown = static_cast<int32_t>(page.entries.size());
  CandidatePresentationPage out;
  out.page_index = page.page;
  out.page_offset = page.offset;
  out.page_size = page.page_size;
  out.extent_known_count = std::max(page.extent.known_count, page.offset + shown);
  out.extent_state = page.extent.state;
  out.extent_complete = page.extent_complete;
  out.highlighted = page.highlight;
  out.items.reserve(page.entries.size());
  for (const CandidateEntry& entry : page.entries) {
    const Candidate& candidate = entry.candidate;
    out.items.push_back(
        {candidate.text, entry.comment, candidate.recommended, candidate.learned, {}});
  }
  return out;
}

void fill_session_presentation(SessionEntry& entry, ProcessKeyResult& result) {
  result.composing = entry.composing();
  result.candidate_revision = entry.candidate_revision;
  result.ime_status = entry.status;
  if (!result.composing) {
    if (!entry.pending_notice.empty()) entry.shown_notice = std::move(entry.pending_notice);
    entry.pending_notice.clear();
    return;
  }
  fill_preedit(entry, result);

  const std::vector<CandidateEntry>& entries = entry.engine.context().translation.entries;
  result.page = presentation_page(entry.engine.context().translation);
  std::vector<std::string> hints = entry.engine.shown_hints(entries);
  for (size_t i = 0; i < entries.size(); ++i) {
    result.page.items[i].comment = std::move(hints[i]);
  }
  if (glosses_wanted(entry.config())) {
    CandidateGlosses glosses(entry);
    for (size_t i = 0; i < entries.size(); ++i) {
      result.page.items[i].gloss = glosses.of(entries[i].candidate);
    }
    // The grid asks for its own row.
    if (glosses.can_ask() && !entry.engine.expanded_candidate_view().open) glosses.ask();
  }
  add_load_notice(entry, result.page);
}

}  // namespace mivora
