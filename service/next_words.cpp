#include "service/next_words.h"

#include <algorithm>
#include <utility>

#include "engine/input/output_composer.h"
#include "platform/debug_log.h"
#include "platform/encodings.h"
#include "service/glosses.h"
#include "service/session_entry.h"
#include "service/session_manager.h"
#include "service/session_worker.h"
#include "vexa/front/vexa_rerank.h"

namespace mivora {
namespace {

constexpr int kMostWords = 10;  // as many as digits can pick

void log_reason(const char* reason, const std::string& language) {
  const std::string text = std::string(reason) + " (" + language + ")";
  kolva::platform::debug_log(L"[KolvaIME] next words: %s\n",
                             kolva::platform::utf8_to_wide(text).c_str());
}

std::string with_line_feeds(const std::string& text) {
  std::string out;
  for (size_t i = 0; i < text.size(); ++i) {
    if (text[i] != '\r') {
      out += text[i];
    } else if (i + 1 == text.size() || text[i + 1] != '\n') {
      out += '\n';
    }
  }
  return out;
}

Candidate as_candidate(const std::string& word, const std::string& language) {
  Candidate candidate;
  candidate.text = word;
  if (language == "en") candidate.source = CandidateSource::english;
  return candidate;
}

bool is_letter(char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); }

bool has_letter_or_digit(const std::string& text) {
  return std::any_of(text.begin(), text.end(),
                     [](char c) { return is_letter(c) || (c >= '0' && c <= '9'); });
}

// What the model may know of the text before the caret, which ends in the commit.
std::string model_context(const SessionEntry& entry, const std::string& committed) {
  if (entry.private_input) return committed;
  const auto starts_character = [](char byte) { return (byte & 0xC0) != 0x80; };
  const auto own =
      static_cast<int>(std::count_if(committed.begin(), committed.end(), starts_character));
  const int wanted = std::min(approx_builtin_cap(ContextRole::next, false),
                              role_chars(entry.config(), ContextRole::next));
  std::string context = entry.engine.vexa_context(std::max(wanted, own));
  return context.ends_with(committed) ? context : committed;
}

}  // namespace

bool commit_brings_next_words(const std::string& text, CommitSource source, bool chinese) {
  if (text.empty() || (chinese ? source != CommitSource::candidate : text.back() != ' ')) {
    return false;
  }
  return std::any_of(text.begin(), text.end(),
                     [](char c) { return is_letter(c) || static_cast<unsigned char>(c) >= 0x80; });
}

void SessionManager::set_next_words_source(NextWordsSource source) {
  std::lock_guard lock(background_mutex_);
  next_words_source_ = std::move(source);
}

void SessionManager::schedule_next_words(uint32_t session, SessionEntry& entry,
                                         const std::string& language,
                                         const std::string& committed) {
  clear_next_words(entry);
  const Config& config = entry.config();
  if (!entry.can(kClientNextWords)) return log_reason("client cannot show them", language);
  const bool plugin = plugin_chosen(config, ModelScenario::next);
  if (!config.vexa.next_words || (!plugin && !config.vexa.enable)) {
    return log_reason("off in the settings", language);
  }
  if (plugin && (!plugin_next_words_ || !external_provider_allowed(entry))) {
    return log_reason("a plugin is chosen but not allowed here", language);
  }
  std::lock_guard lock(background_mutex_);
  if (!plugin && !next_words_source_ && !VexaRerank::instance().has_next_words()) {
    return log_reason("the model has no decoder", language);
  }
  entry.next_words_language = language;
  if (!next_words_worker_) return;

  const int count = std::clamp(config.page_size, 1, kMostWords);
  if (plugin) {
    auto ask = [this, session, language, sequence = entry.next_words_generation,
                context = with_line_feeds(
                    entry.engine.vexa_context(role_chars(config, ContextRole::next))),
                count, least = config.vexa.next_min_probability](const auto& cancelled) {
      auto words = plugin_next_words_(context, language, static_cast<size_t>(count), least);
      if (words && !cancelled()) next_words_done(session, sequence, std::move(*words));
    };
    return next_words_worker_->submit(session, {}, std::move(ask), std::chrono::milliseconds(0));
  }
  const OutputOptions options = plain_output_options(entry);
  auto ask = [this, session, language, sequence = entry.next_words_generation,
              context = with_line_feeds(model_context(entry, committed)), count,
              punct = options.chinese_punct, runtime = entry.runtime,
              source = next_words_source_](const auto& cancelled) {
    std::vector<std::string> words = source ? source(context, language, static_cast<size_t>(count))
                                            : VexaRerank::instance().next_words(
                                                  runtime->config, context, language, count, punct);
    if (!cancelled()) next_words_done(session, sequence, std::move(words));
  };
  next_words_worker_->submit(session, {}, std::move(ask), std::chrono::milliseconds(0));
}

void SessionManager::next_words_done(uint32_t session, uint64_t sequence,
                                     std::vector<std::string> words) {
  if (words.empty()) return;
  const Notifier notify = notifier_for(session);
  if (!notify) return log_reason("no client to tell", "any");
  {
    const LockedSession entry(lookup_session(session));
    if (!entry || sequence != entry->next_words_generation || entry->composing()) return;
    entry->next_words = std::move(words);
    entry->next_word_highlight = -1;
    ++entry->next_words_generation;
    raise_candidate_revision(*entry);
  }
  notify();
}

void fill_next_words_presentation(const SessionEntry& entry, ProcessKeyResult& result) {
  const auto count = static_cast<int32_t>(entry.next_words.size());
  result.composing = false;
  result.predicting = count > 0;
  result.candidate_revision = entry.candidate_revision;
  result.ime_status = entry.status;
  result.preedit_flags = 0;
  result.page = {};
  if (count == 0) return;

  const Config& config = entry.config();
  result.page.page_size = std::max(config.page_size, 1);
  result.page.extent_known_count = count;
  result.page.highlighted = entry.can(kClientNextWordHighlight) ? entry.next_word_highlight : 0;
  if (result.page.highlighted < 0) result.preedit_flags = kPreeditNoHighlight;
  for (const std::string& word : entry.next_words) {
    result.page.items.push_back({word, {}, false, false, {}});
  }
  if (!glosses_wanted(config)) return;
  CandidateGlosses glosses(entry);
  for (CandidatePresentationItem& item : result.page.items) {
    item.gloss = glosses.of(as_candidate(item.text, entry.next_words_language));
  }
  if (glosses.can_ask()) glosses.ask();
}

ProcessKeyResult SessionManager::commit_next_word(uint32_t session, SessionEntry& entry,
                                                  size_t index, bool translated,
                                                  const OutputOptions& options) {
  const std::string language = entry.next_words_language;
  const Config& config = entry.config();
  std::string text = entry.next_words[index];
  ProcessKeyResult result;
  if (translated) {
    const Candidate candidate = as_candidate(text, language);
    text = CandidateGlosses(entry).first_translation(candidate);
    if (text.empty()) {
      fill_next_words_presentation(entry, result);
      return result;
    }
    const std::vector<std::string>& spaced = config.space_languages;
    const bool spaces =
        std::find(spaced.begin(), spaced.end(), gloss_target(config, candidate)) != spaced.end();
    if (spaces && config.auto_space) text += ' ';
  } else if (language == "en") {
    if (has_letter_or_digit(text)) text += ' ';
  } else {
    const WordSpacing& spacing = entry.engine.context().spacing;
    if (spacing.enabled && word_gap(spacing.edge, first_edge(text, true))) text = ' ' + text;
  }
  result.commit_text = OutputComposer::transform(text, options, CommitSource::candidate);
  result.result = ProcessResult::committed;
  entry.engine.remember_commit(result.commit_text);
  schedule_next_words(session, entry, language, result.commit_text);
  fill_next_words_presentation(entry, result);
  return result;
}

}  // namespace mivora
