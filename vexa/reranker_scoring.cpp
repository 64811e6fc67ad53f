// How likely each choice comes next: one sequence for all choices, one run.

#include <algorithm>
#include <cmath>

#include "vexa/reranker.h"

namespace vexa {
namespace {

// Does not count the mask in front, so an entry in build_choice_first has at most 49 ids.
constexpr size_t kMaxChoiceIds = 48;
constexpr int64_t kMinQuestion = 8;
constexpr int64_t kRoomForQuestion = 16;
constexpr char kContextIntroduction[] = "已输入的上文: ";

template <class T>
void append(std::vector<T>* out, const std::vector<T>& more, size_t begin, size_t end) {
  out->insert(out->end(), more.begin() + static_cast<std::ptrdiff_t>(begin),
              more.begin() + static_cast<std::ptrdiff_t>(end));
}

// Fills up with zeros and never shortens. run uses it to give the model at least one marker and
// one slot position even when the sequence has none.
std::vector<int64_t> padded(std::vector<int64_t> values, size_t least) {
  values.resize(std::max(values.size(), least));
  return values;
}

Shape row_of(size_t count) { return {1, static_cast<int64_t>(count)}; }

// Rows of characters: [1, slots, characters].
bool copy_char_logits(const Outputs& outputs, size_t index, size_t slots, std::vector<float>* out,
                      size_t* width) {
  const Shape shape = outputs.shape(index);
  // An unexpected shape gives a width of 0, which continuation treats as failure.
  const size_t characters = shape.size() == 3 ? static_cast<size_t>(shape[2]) : 0;
  if (width) *width = characters;
  return outputs.copy(index, characters * slots, out);
}

}  // namespace

// Keeps unit_ids exactly parallel to ids: zeros for what is already there, one unit id per slot,
// and 0 for the closing eos. With 5 ids and 2 units, the slots stand at 5 and 6, eos at 7, and
// both lists end up 8 long. Units beyond max_slots are dropped; without vocab_ only the eos is
// added.
void Reranker::append_slots(Sequence* sequence, const std::vector<Unit>& units) const {
  sequence->unit_ids.assign(sequence->ids.size(), 0);
  const size_t count = vocab_ ? std::min(units.size(), vocab_->max_slots) : 0;
  for (size_t i = 0; i < count; ++i) {
    sequence->slot_positions.push_back(static_cast<int64_t>(sequence->ids.size()));
    sequence->ids.push_back(tokenizer_->mask);
    sequence->unit_ids.push_back(vocab_->unit_id(units[i]));
  }
  sequence->ids.push_back(tokenizer_->eos);
  sequence->unit_ids.push_back(0);
}

Sequence Reranker::build(const std::string& context, const std::vector<std::string>& choices,
                         const std::vector<Unit>& units) const {
  return vocab_ && vocab_->ctx_first ? build_context_first(context, choices, units)
                                     : build_choice_first(context, choices, units);
}

Sequence Reranker::build_context_first(const std::string& context,
                                       const std::vector<std::string>& choices,
                                       const std::vector<Unit>& units) const {
  Sequence sequence;
  sequence.ids.push_back(tokenizer_->bos);
  const std::vector<int64_t> before = tokenizer_->encode(tokenizer_->without_special(context));
  // Keeps the end of the context, the part nearest to what comes next: of 50 tokens with a limit
  // of 32, those from index 18 on.
  append(&sequence.ids, before,
         before.size() - std::min(before.size(), vocab_->choice_context_tokens), before.size());
  sequence.ids.push_back(tokenizer_->eos);
  append_slots(&sequence, units);
  for (const std::string& choice : choices) {
    const std::string text = tokenizer_->without_special(choice);
    std::vector<int64_t> ids = vocab_->choice_compact ? tokenizer_->encode_no_prepend(text)
                                                      : tokenizer_->encode(" " + text);
    ids.resize(std::min(ids.size(), vocab_->choice_candidate_tokens));
    // Without a mask, the marker points at the choice's own first token. An empty choice would
    // leave its marker on the next choice or on the closing eos, so it gets one token of its own.
    if (vocab_->choice_compact && ids.empty()) ids.push_back(tokenizer_->unknown);
    // One marker per choice, in the order of choices; score returns its values in this order.
    sequence.markers.push_back(static_cast<int64_t>(sequence.ids.size()));
    if (!vocab_->choice_compact) sequence.ids.push_back(tokenizer_->mask);
    append(&sequence.ids, ids, 0, ids.size());
  }
  sequence.ids.push_back(tokenizer_->eos);
  // append_slots sized unit_ids before the choices were added; their tokens and the last eos get
  // unit 0.
  sequence.unit_ids.resize(sequence.ids.size());
  return sequence;
}

// Lays out bos, question, eos, choices, eos, context, eos and then, if there are units, the slots
// with their own eos. The choices take their room first, the question gets what they leave of
// head_max_len, and the context what is left of max_len.
Sequence Reranker::build_choice_first(const std::string& context,
                                      const std::vector<std::string>& choices,
                                      const std::vector<Unit>& units) const {
  std::vector<std::vector<int64_t>> entries;
  int64_t total = 0;
  for (const std::string& choice : choices) {
    const std::string text = tokenizer_->without_special(choice);
    // The text goes in twice, as in " 水: 水".
    const std::vector<int64_t> ids = tokenizer_->encode(" " + text + ": " + text);
    entries.push_back({tokenizer_->mask});
    append(&entries.back(), ids, 0, std::min(ids.size(), kMaxChoiceIds));
    total += static_cast<int64_t>(entries.back().size());
  }
  if (facts_.head_max_len - total < kRoomForQuestion) {
    // Cuts long entries to an equal share so that the question keeps its room. With head_max_len =
    // 256 and 20 choices of 20 ids, 400 ids are too many; each is cut to (256 - 16) / 20 = 12,
    // which makes 240 and leaves 16. The share never falls below 4, mask included.
    const auto each = static_cast<size_t>(std::max<int64_t>(
        (facts_.head_max_len - kRoomForQuestion) / std::max<int64_t>(std::ssize(choices), 1), 4));
    total = 0;
    for (std::vector<int64_t>& entry : entries) {
      entry.resize(std::min(entry.size(), each));
      total += static_cast<int64_t>(entry.size());
    }
  }
  // With very many choices the minimum share can still use up head_max_len; the lower bound keeps
  // the value positive before it becomes a size_t.
  const auto question = static_cast<size_t>(std::max(facts_.head_max_len - total, kMinQuestion));

  Sequence sequence;
  sequence.ids.push_back(tokenizer_->bos);
  append(&sequence.ids, question_ids_, 0, std::min(question_ids_.size(), question));
  sequence.ids.push_back(tokenizer_->eos);
  for (const std::vector<int64_t>& entry : entries) {
    sequence.markers.push_back(static_cast<int64_t>(sequence.ids.size()));
    append(&sequence.ids, entry, 0, entry.size());
  }
  sequence.ids.push_back(tokenizer_->eos);

  const bool slots = vocab_ && !units.empty();
  // The extra 1 is the eos that append_slots adds.
  const size_t slot_room = slots ? std::min(units.size(), vocab_->max_slots) + 1 : 0;
  const auto most = static_cast<size_t>(facts_.max_len);
  // Counts what must still fit after the context: its eos and the slots. With max_len = 512, 300
  // ids so far and 3 slots, used is 300 + 1 + 4 = 305, and 207 tokens of context fill the sequence
  // to exactly 512.
  const size_t used = sequence.ids.size() + 1 + slot_room;
  const std::vector<int64_t> before =
      tokenizer_->encode(kContextIntroduction + tokenizer_->without_special(context));
  // The inner min keeps the unsigned subtraction from wrapping around when used is already larger
  // than most.
  append(&sequence.ids, before, 0, std::min(before.size(), most - std::min(most, used)));
  sequence.ids.push_back(tokenizer_->eos);
  if (sequence.ids.size() > most) {
    sequence.ids.resize(most);
    // A marker past the cut would point outside ids. Once any are dropped, score returns fewer
    // values than there were choices.
    std::erase_if(sequence.markers, [&](int64_t at) { return at >= facts_.max_len; });
  }
  // Without slots unit_ids stays empty. run fills it with zeros, while run_one refuses a sequence
  // whose unit_ids and ids differ in length.
  if (slots) append_slots(&sequence, units);
  return sequence;
}

std::vector<float> Reranker::score(const std::string& context,
                                   const std::vector<std::string>& choices,
                                   const std::vector<Unit>& units) const {
  if (choices.empty() || !main_session_) return {};
  return score(build(context, choices, units));
}

std::vector<float> Reranker::score(const std::string& context, const std::string& typed,
                                   const std::vector<std::string>& choices, Task task) const {
  // The typed text counts only for Task::letters with a vocabulary; otherwise the choices are
  // scored without units.
  const bool letters = task == Task::letters && vocab_;
  return score(context, choices,
               letters ? letter_units(typed, vocab_->max_slots) : std::vector<Unit>());
}

// Turns the logits at the markers into shares that add up to 1, so a value depends on which other
// choices were given. Logits {2, 1} become 1 and 0.368, then 0.731 and 0.269. An empty result
// means failure or no markers.
std::vector<float> Reranker::score(const Sequence& sequence) const {
  std::vector<float> scores;
  if (sequence.markers.empty() || !run(sequence, {.logits = &scores}) ||
      scores.size() != sequence.markers.size()) {
    return {};
  }
  const float most = *std::max_element(scores.begin(), scores.end());
  float sum = 0;
  // Stores the exponential and adds it to sum in one go. Taking off the maximum keeps the largest
  // at 1, so sum is at least 1 for ordinary logits.
  for (float& value : scores) sum += value = std::exp(value - most);
  for (float& value : scores) value /= sum;
  return scores;
}

// Runs the whole sequence through the model and copies out what wanted points to. A request the
// model has no output for is left out, and the call fails if nothing remains. Copies may already
// have been made when false is returned, so the targets count only after true.
bool Reranker::run(const Sequence& sequence, const RunOutputs& wanted) const {
  if (facts_.context_cache) return run_one(sequence, wanted);
  const size_t length = sequence.ids.size();
  const size_t slots = sequence.slot_positions.size();
  const std::vector<int64_t> attention(length, 1);
  const std::vector<int64_t> unit_ids = padded(sequence.unit_ids, length);
  const std::vector<int64_t> markers = padded(sequence.markers, 1);
  std::vector<uint8_t> marker_mask(markers.size(), 0);
  // Covers only the real markers: the zero that padded adds when there are none stays masked out.
  std::fill_n(marker_mask.begin(), sequence.markers.size(), uint8_t{1});
  const std::vector<int64_t> slot_positions = padded(sequence.slot_positions, 1);
  const int64_t question_type = 0;

  Inputs inputs;
  inputs.add("input_ids", sequence.ids, row_of(length));
  inputs.add("attention_mask", attention, row_of(length));
  if (facts_.has_unit_ids) inputs.add("unit_ids", unit_ids, row_of(length));
  inputs.add("marker_pos", markers, row_of(markers.size()));
  inputs.add("marker_mask", marker_mask, row_of(markers.size()));
  if (facts_.has_unit_ids && facts_.has_slot_pos) {
    inputs.add("slot_pos", slot_positions, row_of(slot_positions.size()));
  }
  // Models without unit ids take qtype in their place.
  if (!facts_.has_unit_ids) inputs.add("qtype", std::span(&question_type, 1), {1});

  std::vector<const char*> names;
  const bool char_logits = wanted.char_logits && facts_.has_char_logits;
  const bool encoded = wanted.encoded && facts_.has_memory;
  // The order of names fixes the output indexes, and next below counts in the same order, skipping
  // whatever was not asked for. A new output must be added in the same place in both.
  if (wanted.logits) names.push_back("logits");
  if (char_logits) names.push_back("char_logits");
  if (encoded) names.insert(names.end(), {"memory", "slot_vec"});
  if (names.empty()) return false;
  const Outputs outputs = main_session_->run(inputs, names);

  size_t next = 0;
  if (wanted.logits && !outputs.copy(next++, sequence.markers.size(), wanted.logits)) return false;
  if (char_logits &&
      !copy_char_logits(outputs, next++, slots, wanted.char_logits, wanted.char_width)) {
    return false;
  }
  if (!encoded) return true;
  const Shape memory = outputs.shape(next);
  const Shape slot_vec = outputs.shape(next + 1);
  // slot_vec may have more rows than there are slots, since one position is padded in when there
  // are none; the copy below takes only the real ones. The widths must agree because Encoded keeps
  // a single width for both.
  if (memory.size() != 3 || slot_vec.size() != 3 || memory[1] != std::ssize(sequence.ids) ||
      slot_vec[1] < std::ssize(sequence.slot_positions) || slot_vec[2] != memory[2]) {
    return false;
  }
  Encoded& out = *wanted.encoded;
  out.tokens = length;
  out.width = static_cast<size_t>(memory[2]);
  out.slots = slots;
  out.memory_mask = attention;
  for (const int64_t at : sequence.slot_positions) {
    // Appends, so wanted.encoded must start out empty, as the one from encode does.
    out.slot_unit_ids.push_back(unit_ids[static_cast<size_t>(at)]);
  }
  return outputs.copy(next, length * out.width, &out.memory) &&
         outputs.copy(next + 1, slots * out.width, &out.slot_vec);
}

// Only what follows the context: the context itself comes from the cache.
bool Reranker::run_one(const Sequence& sequence, const RunOutputs& wanted) const {
  const auto eos = std::find(sequence.ids.begin(), sequence.ids.end(), tokenizer_->eos);
  // The first position after the first eos, which itself still belongs to the context. For bos, a,
  // b, eos, mask, eos the split is 4, and a slot at 4 becomes 0 in the shorter input.
  const int64_t split = eos - sequence.ids.begin() + 1;
  const auto before = [split](int64_t at) { return at < split; };
  // Both parts need tokens, and unit_ids is cut at the same place as ids. A marker or slot inside
  // the context would become negative once split is taken off.
  if (eos == sequence.ids.end() || eos + 1 == sequence.ids.end() ||
      sequence.unit_ids.size() != sequence.ids.size() ||
      std::any_of(sequence.markers.begin(), sequence.markers.end(), before) ||
      std::any_of(sequence.slot_positions.begin(), sequence.slot_positions.end(), before)) {
    return false;
  }
  std::vector<const char*> names;
  const bool char_logits = wanted.char_logits && facts_.has_char_logits;
  if (wanted.logits) names.push_back("logits");
  if (char_logits) names.push_back("char_logits");
  if (names.empty()) return false;

  const auto cut = static_cast<std::ptrdiff_t>(split);
  const std::vector<int64_t> context_ids(sequence.ids.begin(), sequence.ids.begin() + cut);
  const std::shared_ptr<const ContextKV> context =
      context_kv(context_ids, {sequence.unit_ids.begin(), sequence.unit_ids.begin() + cut}, false);
  if (!context) return false;

  const std::vector<int64_t> ids(sequence.ids.begin() + cut, sequence.ids.end());
  const std::vector<int64_t> unit_ids(sequence.unit_ids.begin() + cut, sequence.unit_ids.end());
  std::vector<int64_t> markers = sequence.markers;
  std::vector<int64_t> slot_positions = sequence.slot_positions;
  // Positions now count from the first token after the context, as input_ids below starts there.
  for (int64_t& at : markers) at -= split;
  for (int64_t& at : slot_positions) at -= split;
  // The added zero only fills the input: the copies at the end go by the sizes in sequence, so its
  // logit is not read.
  if (markers.empty() && !(vocab_ && vocab_->choice_compact)) markers.push_back(0);
  if (slot_positions.empty()) slot_positions.push_back(0);
  const std::vector<uint8_t> past_mask(static_cast<size_t>(split), 1);
  const auto tail_at = [&](int64_t at) {
    return at < 0 ? -1 : sequence.ids[static_cast<size_t>(at)];
  };
  // The last two tokens before the eos at split - 1. If the context is only bos and eos, split is
  // 2 and the tail is {-1, bos}.
  const int64_t tail[] = {tail_at(split - 3), tail_at(split - 2)};

  Inputs inputs;
  inputs.add("input_ids", ids, row_of(ids.size()));
  inputs.add("unit_ids", unit_ids, row_of(ids.size()));
  // split is the number of cached positions, so the cached keys and values must come from exactly
  // context_ids.
  const Shape encoder = {facts_.enc_layers, 1, facts_.kv_heads, split, facts_.kv_head_dim};
  const Shape choice = {facts_.choice_layers, 1, facts_.kv_heads, split, facts_.kv_head_dim};
  inputs.add("past_enc_k", context->enc_k, encoder);
  inputs.add("past_enc_v", context->enc_v, encoder);
  inputs.add("past_choice_k", context->choice_k, choice);
  inputs.add("past_choice_v", context->choice_v, choice);
  inputs.add("past_mask", past_mask, row_of(past_mask.size()));
  inputs.add("marker_pos", markers, row_of(markers.size()));
  if (facts_.has_slot_pos) inputs.add("slot_pos", slot_positions, row_of(slot_positions.size()));
  if (facts_.compose_decoder) inputs.add("is_compose", false);
  if (facts_.has_ctx_tail) inputs.add("ctx_tail", tail, {1, 2});

  const Outputs outputs = main_session_->run(inputs, names);
  size_t next = 0;
  if (wanted.logits && !outputs.copy(next++, sequence.markers.size(), wanted.logits)) return false;
  return !char_logits || copy_char_logits(outputs, next, sequence.slot_positions.size(),
                                          wanted.char_logits, wanted.char_width);
}

}  // namespace vexa
