/*
 * Composes sentences for a row of typed units with the model's encoder and decoder, and scores
 * given texts the same way. sequence() lays out the context and one mask token for each unit; the
 * encoder runs once over that, and a beam search then calls the function from model_step() for
 * each further token, limited by masks(). lm_score() runs the decoder without slots, as a plain
 * language model, and its result is added by weight. The members are filled in the constructor and
 * only read afterwards; what changes during a search lives in a StepBuffers of its own.
 */
#include "vexa/decoder_composer.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <stdexcept>

#include "platform/files.h"
#include "platform/json.h"
#include "vexa/utf8.h"

namespace vexa {
namespace {

using nlohmann::json;

constexpr uint64_t kMaxJsonBytes = 64 << 20;
// Counts the prefix as well, but not the tokens that sequence() puts around the prompt.
constexpr size_t kMaxContextIds = 160;
constexpr size_t kMaxLmContextIds = 128;

// What one search carries from step to step.
struct StepBuffers {
  // The model reads past and writes present. Between two steps present is rearranged into past, so
  // that each row continues the hypothesis it came from.
  std::vector<float> past_k;
  std::vector<float> past_v;
  std::vector<float> present_k;
  std::vector<float> present_v;
  std::vector<float> slot_x;
  TiledCross tiled;
  // Hypotheses in the latest step, needed to find a parent's row in present.
  size_t rows = 0;
};

// Drops ids from the front. The min keeps the iterator inside the vector when there are fewer than
// `count`.
void keep_tail(std::vector<int64_t>* ids, size_t count) {
  ids->erase(ids->begin(), ids->end() - static_cast<std::ptrdiff_t>(std::min(ids->size(), count)));
}

}  // namespace

// The floats lie layer by layer, and within a layer row by row. With 2 layers, 2 old rows, 3
// positions and parents {1, 1}, the copies start at 3, 3, 9 and 9. A parent may occur several
// times or not at all. After a false return `past` may be half filled.
bool follow_parents(const std::vector<float>& present, size_t layers, size_t positions,
                    size_t old_rows, const std::vector<size_t>& parents, std::vector<float>* past) {
  past->clear();
  for (size_t layer = 0; layer < layers; ++layer) {
    for (const size_t parent : parents) {
      const size_t start = (layer * old_rows + parent) * positions;
      // Without the first test a parent that is too large would silently read a row of the next
      // layer.
      if (parent >= old_rows || start + positions > present.size()) return false;
      const auto from = present.begin() + static_cast<std::ptrdiff_t>(start);
      past->insert(past->end(), from, from + static_cast<std::ptrdiff_t>(positions));
    }
  }
  return true;
}

DecoderComposer::DecoderComposer(std::shared_ptr<const Reranker> reranker,
                                 const std::string& model_dir)
    : reranker_(std::move(reranker)) {
  const UnifiedVocab* vocab = reranker_->vocab();
  if (!reranker_->facts().compose_decoder || !vocab) {
    throw std::runtime_error("the model does not compose by its decoder");
  }
  const BpeTokenizer& tokenizer = *reranker_->tokenizer();
  tokens_ = compose_tokens(model_dir + "/tokenizer.json", *vocab, tokenizer.eos);
  // Encoded once, so that sequence() can put the prefix back when it cuts a long context.
  prefix_ids_ = tokenizer.encode(vocab->context_prefix);
  hant_ids_ = tokenizer.encode("<zh-Hant>");

  std::string text;
  const std::string path = model_dir + "/unified_vocab.json";
  if (!kolva::platform::read_file(path, kMaxJsonBytes, &text)) {
    throw std::runtime_error("cannot read " + path);
  }
  hant_allowed_.assign(vocab->chars.size(), 1);
  const json document = json::parse(text);
  const auto extra = document.find("ml");
  // Without this section reading_chars_ stays empty, and masks() then allows nothing in
  // Traditional slots other than those marked in erhua_bits.
  if (extra == document.end()) return;
  const auto forbid = [&](const std::string& character) {
    const int32_t index = vocab->char_index(character);
    if (index >= 0) hant_allowed_[static_cast<size_t>(index)] = 0;
  };
  if (const auto pinyin = extra->find("pinyin"); pinyin != extra->end()) {
    // Turns the table round, from character to readings into reading to characters; a character
    // with two readings lands in two lists.
    for (const auto& [character, readings] : pinyin->items()) {
      const int32_t index = vocab->char_index(character);
      if (index < 0) continue;
      for (const json& reading : readings) {
        reading_chars_[reading.get<std::string>()].push_back(index);
      }
    }
  }
  if (const auto simplified = extra->find("simp_only"); simplified != extra->end()) {
    for (const json& character : *simplified) forbid(character.get<std::string>());
  }
  forbid(extra->value("cont", ""));
}

// The order is bos, the Traditional marker if asked for, prompt, eos, one mask for each unit, eos.
// With a Simplified prompt of 5 ids the slots begin at position 7.
ComposeInput DecoderComposer::sequence(const std::string& context, const std::vector<Unit>& units,
                                       ComposeLang lang) const {
  const BpeTokenizer& tokenizer = *reranker_->tokenizer();
  const UnifiedVocab& vocab = *reranker_->vocab();
  std::vector<int64_t> prompt =
      tokenizer.encode(vocab.context_prefix + tokenizer.without_special(context));
  if (prompt.size() > kMaxContextIds) {
    // Cutting from the front loses the prefix, so room is left for it: with 200 ids and a prefix
    // of 10, the last 150 stay and the total is 160 again.
    keep_tail(&prompt, kMaxContextIds - std::min(kMaxContextIds, prefix_ids_.size()));
    prompt.insert(prompt.begin(), prefix_ids_.begin(), prefix_ids_.end());
  }
  ComposeInput input;
  input.lang = lang;
  input.input_ids.push_back(tokenizer.bos);
  if (lang == ComposeLang::Traditional) {
    input.input_ids.insert(input.input_ids.end(), hant_ids_.begin(), hant_ids_.end());
  }
  input.input_ids.insert(input.input_ids.end(), prompt.begin(), prompt.end());
  input.input_ids.push_back(tokenizer.eos);
  // The new elements are 0, the unit id of each position that is not a slot.
  input.input_unit_ids.resize(input.input_ids.size());
  for (const Unit& unit : units) {
    // Units past the limit are dropped. input.units holds just those kept, so it stays in step
    // with slot_positions.
    if (input.units.size() == vocab.max_slots) break;
    input.slot_positions.push_back(std::ssize(input.input_ids));
    input.input_ids.push_back(tokenizer.mask);
    input.input_unit_ids.push_back(vocab.unit_id(unit));
    input.units.push_back(unit);
  }
  input.input_ids.push_back(tokenizer.eos);
  input.input_unit_ids.push_back(0);
  return input;
}

SlotMasks DecoderComposer::masks(const ComposeInput& input) const {
  const UnifiedVocab& vocab = *reranker_->vocab();
  // Needed for Traditional too: the slots in erhua_bits keep the mask made here, while the others
  // are cleared and filled again.
  SlotMasks masks = slot_masks(vocab, input.units, input.erhua_bits);
  if (input.lang == ComposeLang::Simplified) return masks;
  for (size_t i = 0; i < masks.size(); ++i) {
    if (i < 32 && (input.erhua_bits >> i & 1) != 0) continue;
    const Unit& unit = input.units[i];
    std::fill(masks[i].begin(), masks[i].end(), uint8_t{0});
    if (unit.kind == 'l' || vocab.unit_id(unit) <= 0) continue;
    for (const auto& [reading, chars] : reading_chars_) {
      // Kind 'f' wants the whole reading and other kinds its beginning: "zh" as a prefix takes
      // "zhan" and "zhong", as 'f' neither.
      if (unit.kind == 'f' ? reading != unit.text : !reading.starts_with(unit.text)) continue;
      for (const int32_t c : chars) {
        masks[i][static_cast<size_t>(c)] = hant_allowed_[static_cast<size_t>(c)];
      }
    }
  }
  return masks;
}

// Null for input without slots or an answer of the wrong shape. model_step() indexes slot_states
// without checks and relies on the sizes compared here.
std::shared_ptr<const ComposeEncoded> DecoderComposer::encode_checked(
    const ComposeInput& input) const {
  if (input.slot_positions.empty() || input.slot_positions.size() != input.units.size()) {
    return nullptr;
  }
  std::shared_ptr<const ComposeEncoded> encoded =
      reranker_->compose_encode(input.input_ids, input.input_unit_ids);
  const bool good = encoded && encoded->width >= 1 && encoded->tokens == input.input_ids.size() &&
                    encoded->slot_states.size() == encoded->tokens * encoded->width;
  return good ? encoded : nullptr;
}

DecodeStep DecoderComposer::model_step(const ComposeInput& input,
                                       const ComposeEncoded& encoded) const {
  // `input` and `encoded` are held by reference and must outlive the function returned. The
  // buffers are shared by its calls, which have to come in step order, from 0.
  return [this, &input, &encoded, buffers = std::make_shared<StepBuffers>()](
             const ComposeStep& asked, std::vector<float>* logits) {
    const ModelFacts& facts = reranker_->facts();
    const auto layers = static_cast<size_t>(facts.dec_layers);
    const size_t rows = asked.last_tokens.size();
    // The past is one position longer at each step: 1 position, all zeros, at step 0, and 4 at
    // step 3.
    const size_t positions = (asked.step + 1) * facts.dec_position();
    if (asked.step == 0) {
      buffers->past_k.assign(layers * rows * positions, 0);
      buffers->past_v = buffers->past_k;
    } else if (!follow_parents(buffers->present_k, layers, positions, buffers->rows, asked.parents,
                               &buffers->past_k) ||
               !follow_parents(buffers->present_v, layers, positions, buffers->rows, asked.parents,
                               &buffers->past_v)) {
      return false;
    }
    // Set only now, because follow_parents above still needs the row count of the step before.
    buffers->rows = rows;
    buffers->slot_x.clear();
    for (const size_t slot : asked.slots) {
      // A hypothesis that has filled its slots takes the state of the closing eos. With 4 slots
      // from position 7 on, slot 4 reads position 11, the last one.
      const size_t at = slot < input.slot_positions.size()
                            ? static_cast<size_t>(input.slot_positions[slot])
                            : input.input_ids.size() - 1;
      const auto state =
          encoded.slot_states.begin() + static_cast<std::ptrdiff_t>(at * encoded.width);
      buffers->slot_x.insert(buffers->slot_x.end(), state,
                             state + static_cast<std::ptrdiff_t>(encoded.width));
    }
    return reranker_->next_step(encoded.context, asked.last_tokens,
                                static_cast<int64_t>(asked.step), buffers->past_k, buffers->past_v,
                                logits, &buffers->present_k, &buffers->present_v,
                                {.slot_x = &buffers->slot_x, .tiled = &buffers->tiled});
  };
}

std::vector<ScoredSentence> DecoderComposer::compose(const ComposeInput& input,
                                                     const ComposeSearchOptions& options) const {
  const std::shared_ptr<const ComposeEncoded> encoded = encode_checked(input);
  if (!encoded) return {};
  return constrained_beam(tokens_, masks(input), model_step(input, *encoded), options);
}

std::optional<std::vector<ScoredSentence>> DecoderComposer::compose_scored(
    const std::string& context, const ComposeInput& input, const ComposeSearchOptions& options,
    double weight, const Stale& stale) const {
  std::vector<ScoredSentence> sentences = compose(input, options);
  if (weight == 0 || sentences.empty()) return sentences;
  // Asked between the two costly stages. No value means given up, while an empty list means that
  // nothing was composed.
  if (stale && stale()) return std::nullopt;
  std::vector<std::string> texts;
  for (const ScoredSentence& sentence : sentences) texts.push_back(sentence.text);
  const std::vector<double> scores = lm_score(context, texts);
  if (sentences.size() == 1 && scores.size() == 1) sentences[0].score += weight * scores[0];
  return rerank_by_lm(std::move(sentences), scores, weight);
}

std::vector<double> DecoderComposer::score_texts(const std::string& context,
                                                 const ComposeInput& input,
                                                 const std::vector<std::string>& texts,
                                                 const ComposeSearchOptions& options,
                                                 double weight) const {
  std::vector<double> scores(texts.size(), std::numeric_limits<double>::quiet_NaN());
  const SlotMasks allowed = masks(input);
  std::vector<std::vector<int32_t>> targets;
  bool any = false;
  for (const std::string& text : texts) {
    std::vector<int32_t>& target = targets.emplace_back();
    for (const std::string& character : utf8_chars(text)) {
      target.push_back(reranker_->vocab()->char_index(character));
    }
    // A text fits when it has one character for each slot and each is known and allowed there.
    bool fits = target.size() == allowed.size();
    for (size_t i = 0; fits && i < target.size(); ++i) {
      fits = target[i] >= 0 && allowed[i][static_cast<size_t>(target[i])] != 0;
    }
    any = any || fits;
  }
  // Saves the encoder run when no text can be scored.
  if (!any) return scores;
  const std::shared_ptr<const ComposeEncoded> encoded = encode_checked(input);
  if (!encoded) return scores;
  scores = forced_beam(tokens_, allowed, targets, model_step(input, *encoded), options);
  if (weight == 0) return scores;

  std::vector<size_t> scored;
  std::vector<std::string> scored_texts;
  for (size_t i = 0; i < texts.size(); ++i) {
    // Only texts with a score go to the language model; `scored` leads back to their places. If
    // texts 0 and 2 remain, lm[1] belongs to scores[2].
    if (std::isnan(scores[i])) continue;
    scored.push_back(i);
    scored_texts.push_back(texts[i]);
  }
  const std::vector<double> lm = lm_score(context, scored_texts);
  for (size_t i = 0; i < scored.size(); ++i) {
    // When the language score fails these texts become NaN, since a score without that part could
    // not be compared with one that has it.
    scores[scored[i]] +=
        lm.size() == scored.size() ? weight * lm[i] : std::numeric_limits<double>::quiet_NaN();
  }
  return scores;
}

// Sums ln P over the tokens of each text, all texts side by side as rows of one batch. The end of
// the text is not scored.
std::vector<double> DecoderComposer::lm_score(const std::string& context,
                                              const std::vector<std::string>& texts) const {
  if (texts.empty()) return {};
  const BpeTokenizer& tokenizer = *reranker_->tokenizer();
  std::vector<int64_t> prompt = tokenizer.encode(tokenizer.without_special(context));
  keep_tail(&prompt, kMaxLmContextIds);
  prompt.insert(prompt.begin(), tokenizer.bos);
  prompt.push_back(tokenizer.eos);
  const std::shared_ptr<const ContextKV> known = reranker_->next_context(prompt);
  if (!known) return {};

  std::vector<std::vector<int64_t>> ids;
  size_t longest = 0;
  for (const std::string& text : texts) {
    ids.push_back(tokenizer.encode_no_prepend(text));
    longest = std::max(longest, ids.back().size());
  }
  const ModelFacts& facts = reranker_->facts();
  StepBuffers buffers;
  buffers.past_k.resize(static_cast<size_t>(facts.dec_layers) * texts.size() *
                        facts.dec_position());
  buffers.past_v = buffers.past_k;
  // Step 0 feeds token 0 in each row; later steps feed the token just scored.
  std::vector<int64_t> last(texts.size());
  std::vector<double> scores(texts.size());
  std::vector<float> logits;
  std::vector<float> ln_p;
  for (size_t step = 0; step < longest; ++step) {
    if (!reranker_->next_step(*known, last, static_cast<int64_t>(step), buffers.past_k,
                              buffers.past_v, &logits, &buffers.present_k, &buffers.present_v,
                              {.tiled = &buffers.tiled})) {
      return {};
    }
    const size_t width = logits.size() / texts.size();
    for (size_t i = 0; i < texts.size(); ++i) {
      last[i] = 0;
      // A finished text keeps its row, fed with token 0, so that the batch keeps its shape. With
      // lengths 2 and 3 there are three steps, and the last adds only to the second score.
      if (step >= ids[i].size()) continue;
      last[i] = ids[i][step];
      if (last[i] < 0 || static_cast<size_t>(last[i]) >= width) return {};
      decoder_ln_softmax(std::span(logits).subspan(i * width, width), true, &ln_p);
      scores[i] += ln_p[static_cast<size_t>(last[i])];
    }
    // Rows never change parents here, so a swap does the work of follow_parents without copying.
    buffers.past_k.swap(buffers.present_k);
    buffers.past_v.swap(buffers.present_v);
  }
  return scores;
}

}  // namespace vexa
