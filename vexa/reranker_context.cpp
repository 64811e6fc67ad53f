// Contexts read once and kept, and one decoder step at a time from them.

#include <algorithm>

#include "vexa/reranker.h"

namespace vexa {
namespace {

// Turns token ids into attention state and runs the next-word decoder from it. `next_context` asks
// `context_kv`, which looks in a short list ordered by last use, completes an entry through
// `head_cross` or reads the context anew with `read_context`; `remember` then puts the result in
// front. The list is shared by all threads under `context_lock_`, which is not held while a graph
// runs. `next_step` takes such a context and the caller's own past, and hands back a past one
// position longer. `compose_encode` makes a similar state for composition, which is not put in the
// list.
constexpr size_t kKeptContexts = 4;

// The shape of one row, a batch of one with `count` entries.
Shape row_of(size_t count) { return {1, static_cast<int64_t>(count)}; }

}  // namespace

// Two threads may have read the same ids at once; the later result replaces the earlier one if it
// has at least as much cross state. An entry with more cross state is not erased.
std::shared_ptr<const ContextKV> Reranker::remember(
    std::shared_ptr<const ContextKV> context) const {
  std::lock_guard lock(context_lock_);
  // A completed context takes the place of what it was made from.
  std::erase_if(contexts_, [&](const auto& kept) {
    return kept->ids == context->ids && kept->cross_k.size() <= context->cross_k.size();
  });
  contexts_.insert(contexts_.begin(), context);
  // Drops the entries used longest ago. Whoever still holds a shared pointer to one keeps it
  // alive.
  if (contexts_.size() > kKeptContexts) contexts_.resize(kKeptContexts);
  return context;
}

std::shared_ptr<const ContextKV> Reranker::context_kv(const std::vector<int64_t>& ids,
                                                      const std::vector<int64_t>& unit_ids,
                                                      bool want_cross) const {
  // Without a next-word decoder the wish for the cross state is dropped rather than failed, so the
  // caller may get a context whose `cross_k` is empty.
  const bool want = want_cross && facts_.next_decoder;
  std::shared_ptr<const ContextKV> found;
  {
    // The lock covers only the lookup, so a slow graph run does not hold up other threads.
    std::lock_guard lock(context_lock_);
    const auto at = std::find_if(contexts_.begin(), contexts_.end(),
                                 [&](const auto& kept) { return kept->ids == ids; });
    if (at != contexts_.end()) {
      // Moves the hit to the front and keeps the order of the others: a hit on C in A, B, C, D
      // gives C, A, B, D.
      std::rotate(contexts_.begin(), at, at + 1);
      found = contexts_.front();
    }
  }
  if (found && (!want || !found->cross_k.empty())) return found;
  // The encoder need not run again, as its hidden states were kept. The work is done on a copy,
  // because the kept entry may be in use by other threads; if it fails, that entry stays in the
  // list as it was.
  if (found && next_head_session_ && !found->hidden.empty()) {
    auto completed = std::make_shared<ContextKV>(*found);
    return head_cross(completed.get()) ? remember(std::move(completed)) : nullptr;
  }
  std::shared_ptr<const ContextKV> read = read_context(ids, unit_ids, want);
  return read ? remember(std::move(read)) : nullptr;
}

// Reads all ids in one run. Returns null when an output has an unexpected shape, while errors of
// the run itself pass through as exceptions. The outputs are taken by index: 0 to 3 the present
// state, then 4 to 6 the cross state or 4 the hidden states.
std::shared_ptr<const ContextKV> Reranker::read_context(const std::vector<int64_t>& ids,
                                                        const std::vector<int64_t>& unit_ids,
                                                        bool want_cross) const {
  const size_t count = ids.size();
  const bool in_graph = facts_.next_decoder && !next_head_session_;
  // A graph with a context tail is asked for its cross state even when the caller does not want
  // it, so a later request for the same ids finds it in the list.
  const bool cross = in_graph && (want_cross || facts_.has_ctx_tail);

  // An empty past; graphs without a tail need one position, which the mask hides.
  const int64_t past = facts_.has_ctx_tail ? 0 : 1;
  const Shape encoder = {facts_.enc_layers, 1, facts_.kv_heads, past, facts_.kv_head_dim};
  const Shape choice = {facts_.choice_layers, 1, facts_.kv_heads, past, facts_.kv_head_dim};
  // Floats of one layer's past. With one position, 8 heads and width 64 that is 512, so 4 layers
  // take 2048 zeros; with a tail, the past is empty and so are the vectors.
  const int64_t position = past * facts_.kv_heads * facts_.kv_head_dim;
  const std::vector<float> encoder_past(static_cast<size_t>(facts_.enc_layers * position));
  const std::vector<float> choice_past(static_cast<size_t>(facts_.choice_layers * position));
  const std::vector<uint8_t> past_mask(static_cast<size_t>(past), 0);
  const int64_t zero = 0;
  // The two ids before the last one, with −1 where there is none: 7, 8, 9 gives {7, 8}, 7, 8 gives
  // {−1, 7}, and a single id gives {−1, −1}.
  const int64_t tail[] = {count >= 3 ? ids[count - 3] : -1, count >= 2 ? ids[count - 2] : -1};

  Inputs inputs;
  inputs.add("input_ids", ids, row_of(count));
  inputs.add("unit_ids", unit_ids, row_of(count));
  inputs.add("past_enc_k", encoder_past, encoder);
  inputs.add("past_enc_v", encoder_past, encoder);
  inputs.add("past_choice_k", choice_past, choice);
  inputs.add("past_choice_v", choice_past, choice);
  inputs.add("past_mask", past_mask, {1, past});
  // One marker, and below one slot, at position 0 only fill these inputs; no scores are among the
  // outputs asked for.
  inputs.add("marker_pos", std::span(&zero, 1), {1, 1});
  if (facts_.has_slot_pos) inputs.add("slot_pos", std::span(&zero, 1), {1, 1});
  if (facts_.compose_decoder) inputs.add("is_compose", false);
  if (facts_.has_ctx_tail) inputs.add("ctx_tail", tail, {1, 2});
  if (in_graph && want_cross && !facts_.has_ctx_tail) inputs.add("need_cross", true);

  // The order of these names fixes the indices used below, so a new output must not be put in
  // between.
  std::vector<const char*> names(present_names_.begin(), present_names_.end());
  if (cross) names.insert(names.end(), {"cross_k_out", "cross_v_out"});
  if (cross && facts_.has_ctx_tail) names.push_back("cross_mask_out");
  if (next_head_session_) names.push_back("hidden");
  const Outputs outputs = main_session_->run(inputs, names);

  auto context = std::make_shared<ContextKV>();
  context->ids = ids;
  std::vector<float>* const presents[] = {&context->enc_k, &context->enc_v, &context->choice_k,
                                          &context->choice_v};
  for (size_t i = 0; i < 4; ++i) {
    const Shape& past_shape = i < 2 ? encoder : choice;
    // The present state must cover exactly the ids just read, without the masked position of the
    // past. Ten ids with 4 layers, 8 heads and width 64 make 20480 floats.
    const auto floats = static_cast<size_t>(past_shape[0] * past_shape[2] * past_shape[4]) * count;
    const Shape shape = outputs.shape(i);
    if (shape.size() != 5 || shape[3] != std::ssize(ids) || !outputs.copy(i, floats, presents[i])) {
      return nullptr;
    }
  }
  if (cross) {
    const Shape shape = outputs.shape(4);
    // The cross state may be longer than the ids but not shorter; its real length goes into
    // `cross_len`, on which `next_step` bases its sizes.
    if (shape.size() != 5 || shape[3] < std::ssize(ids)) return nullptr;
    const auto length = static_cast<size_t>(shape[3]);
    const size_t floats = static_cast<size_t>(facts_.dec_layers) * facts_.dec_position() * length;
    if (!outputs.copy(4, floats, &context->cross_k) ||
        !outputs.copy(5, floats, &context->cross_v)) {
      return nullptr;
    }
    context->cross_len = shape[3];
    // All positions are open unless the graph brings its own mask, which must then have exactly
    // one flag for each position.
    context->cross_mask.assign(length, 1);
    if (facts_.has_ctx_tail &&
        (outputs.flags(6).size() != length || !outputs.copy(6, length, &context->cross_mask))) {
      return nullptr;
    }
  }
  if (next_head_session_) {
    // Always the last name. With separate graphs no cross outputs are requested, so this is index
    // 4.
    const size_t hidden = names.size() - 1;
    const Shape shape = outputs.shape(hidden);
    if (shape.size() != 3 || shape[1] != std::ssize(ids) ||
        !outputs.copy(hidden, count * static_cast<size_t>(shape[2]), &context->hidden)) {
      return nullptr;
    }
    // When the cross state was not wanted, the hidden states just stay in the context and
    // `context_kv` can complete it later.
    if (want_cross && !head_cross(context.get())) return nullptr;
  }
  return context;
}

// Fills the cross part of a context from its hidden states by running the head graph. On false the
// context may be half filled, so both callers throw it away. Layers and heads are not compared
// with `facts_` here; `next_step` refuses a context whose sizes do not fit.
bool Reranker::head_cross(ContextKV* context) const {
  const size_t count = context->ids.size();
  if (count == 0 || context->hidden.empty() || context->hidden.size() % count != 0) return false;
  const std::vector<int64_t> attention(count, 1);
  // The width is not stored, so it is worked out: 5120 floats for 10 ids give 512. The check above
  // makes sure that this leaves no remainder.
  const auto width = static_cast<int64_t>(context->hidden.size() / count);
  Inputs inputs;
  inputs.add("hidden", context->hidden, {1, std::ssize(context->ids), width});
  inputs.add("input_ids", context->ids, row_of(count));
  inputs.add("attention_mask", attention, row_of(count));
  try {
    const Outputs outputs = next_head_session_->run(inputs, {"cross_k", "cross_v", "cross_mask"});
    const Shape keys = outputs.shape(0);
    const Shape mask = outputs.shape(2);
    // One context means a batch of one, and the mask must have one entry for each cross position.
    if (keys.size() != 5 || keys[1] != 1 || mask.size() != 2 || mask[1] != keys[3]) return false;
    const size_t floats = outputs.floats(0).size();
    context->cross_len = keys[3];
    return outputs.copy(0, floats, &context->cross_k) &&
           outputs.copy(1, floats, &context->cross_v) &&
           outputs.copy(2, static_cast<size_t>(keys[3]), &context->cross_mask);
  } catch (const std::exception&) {
    return false;
  }
}

std::shared_ptr<const ContextKV> Reranker::next_context(const std::vector<int64_t>& ids) const {
  if (!facts_.next_decoder || ids.empty()) return nullptr;
  try {
    // A unit id of 0 stands for a token that is no slot, so the whole context is read as plain
    // text.
    return context_kv(ids, std::vector<int64_t>(ids.size(), 0), true);
  } catch (const std::exception&) {
    return nullptr;
  }
}

namespace {

// Repeats the cross state for each hypothesis. The graph wants the layers outermost, so the copies
// are made layer by layer: layers A and B for three rows become A A A B B B, not A B A B A B.
// `next_step` has checked the sizes before, so `layers` divides the length evenly.
void tile(const ContextKV& context, size_t rows, size_t layers, TiledCross* tiled) {
  // The copy is recognised by the address of the context and the number of rows. The context must
  // therefore stay alive and unchanged as long as `tiled` is used with it.
  if (tiled->context == &context && tiled->rows == rows) return;
  const size_t layer = context.cross_k.size() / layers;
  tiled->keys.clear();
  tiled->values.clear();
  tiled->mask.clear();
  for (size_t at = 0; at < context.cross_k.size(); at += layer) {
    const auto begin = static_cast<std::ptrdiff_t>(at);
    const auto end = static_cast<std::ptrdiff_t>(at + layer);
    for (size_t row = 0; row < rows; ++row) {
      tiled->keys.insert(tiled->keys.end(), context.cross_k.begin() + begin,
                         context.cross_k.begin() + end);
      tiled->values.insert(tiled->values.end(), context.cross_v.begin() + begin,
                           context.cross_v.begin() + end);
    }
  }
  // The mask has no layer dimension, so it is repeated once a row; any non-zero flag becomes 1.
  for (size_t row = 0; row < rows; ++row) {
    for (const uint8_t open : context.cross_mask) tiled->mask.push_back(open ? 1 : 0);
  }
  tiled->context = &context;
  tiled->rows = rows;
}

}  // namespace

// Stateless apart from the optional `tiled` buffer: the caller keeps the past and feeds the
// present of one step in as the past of the next. Sizes are checked against `facts_` before
// anything is copied or run. On false the output vectors may already have been written in part and
// must not be used.
bool Reranker::next_step(const ContextKV& context, const std::vector<int64_t>& tokens, int64_t step,
                         const std::vector<float>& past_k, const std::vector<float>& past_v,
                         std::vector<float>* logits, std::vector<float>* present_k,
                         std::vector<float>* present_v, const StepInputs& extra) const {
  const size_t rows = tokens.size();
  const auto layers = static_cast<size_t>(facts_.dec_layers);
  const size_t position = facts_.dec_position();
  const auto length = static_cast<size_t>(std::max<int64_t>(context.cross_len, 0));
  // The length check also turns away contexts that were read without their cross state.
  if (!facts_.next_decoder || rows == 0 || step < 0 || length == 0 ||
      context.cross_mask.size() != length || context.cross_k.size() != layers * position * length ||
      context.cross_v.size() != context.cross_k.size()) {
    return false;
  }
  // The past starts with one placeholder position, so step 0 already brings one. Two hypotheses, 4
  // layers, 512 floats a position and step 3 need 2 × 4 × 512 × 4 = 16384 floats.
  const auto past = static_cast<size_t>(step) + 1;
  const size_t past_floats = rows * layers * position * past;
  if (past_k.size() != past_floats || past_v.size() != past_floats) return false;
  if (extra.slot_x && (!facts_.compose_decoder ||
                       extra.slot_x->size() != rows * static_cast<size_t>(facts_.slot_width))) {
    return false;
  }

  // Without a buffer from the caller the copies last for this call only. A search that passes its
  // own pays for the tiling again only when the number of rows or the context changes.
  TiledCross own;
  TiledCross& tiled = extra.tiled ? *extra.tiled : own;
  tile(context, rows, layers, &tiled);

  const auto batch = static_cast<int64_t>(rows);
  const std::vector<int64_t> positions(rows, step);
  std::vector<uint8_t> past_mask(rows * past, 1);
  // Hides the placeholder at the start of each row. For two rows at step 2 the mask is 0 1 1 0 1
  // 1.
  for (size_t row = 0; row < rows; ++row) past_mask[row * past] = 0;
  const Shape past_shape = {facts_.dec_layers, batch, facts_.dec_heads, step + 1,
                            facts_.dec_head_dim};
  const Shape cross_shape = {facts_.dec_layers, batch, facts_.dec_heads, context.cross_len,
                             facts_.dec_head_dim};
  // The separate step graph uses other names for its past and does not get the switches that tell
  // a shared graph which part to run.
  const bool separate = next_step_session_ != nullptr;
  Inputs inputs;
  if (!separate) inputs.add("is_step", true);
  inputs.add("prev", tokens, {batch});
  inputs.add("pos", positions, {batch});
  inputs.add(separate ? "past_k" : "dec_past_k", past_k, past_shape);
  inputs.add(separate ? "past_v" : "dec_past_v", past_v, past_shape);
  inputs.add(separate ? "past_mask" : "dec_past_mask", past_mask, {batch, step + 1});
  inputs.add("cross_k", tiled.keys, cross_shape);
  inputs.add("cross_v", tiled.values, cross_shape);
  inputs.add("cross_mask", tiled.mask, {batch, context.cross_len});
  if (!separate && facts_.has_dec_word) inputs.add("dec_word", extra.dec_word);
  if (!separate && facts_.compose_decoder) {
    // A graph that can compose is told in every step whether it should; `slot_x` is added only
    // when it does.
    inputs.add("dec_comp", extra.slot_x != nullptr);
    if (extra.slot_x) inputs.add("slot_x", *extra.slot_x, {batch, facts_.slot_width});
  }
  try {
    const Outputs outputs =
        separate ? next_step_session_->run(inputs, {"logits", "present_k", "present_v"})
                 : main_session_->run(inputs, {"logits", "present_0", "present_1"});
    // One position more than the past: 16384 / 4 × 5 = 20480 in the example above.
    const size_t present = past_floats / past * (past + 1);
    const size_t scores = outputs.floats(0).size();
    // The size of the vocabulary is not known here, so the logits need only divide evenly among
    // the rows. The caller gets its row width from the size of `logits`.
    return scores > 0 && scores % rows == 0 && outputs.floats(1).size() == present &&
           outputs.copy(0, scores, logits) && outputs.copy(1, present, present_k) &&
           outputs.copy(2, present, present_v);
  } catch (const std::exception&) {
    return false;
  }
}

// Reads the ids for composition, with one unit id for each token. The result carries only the
// cross part of a context, enough for `next_step`, and leaves `ids` in it empty.
std::shared_ptr<const ComposeEncoded> Reranker::compose_encode(
    const std::vector<int64_t>& ids, const std::vector<int64_t>& unit_ids) const {
  if (!facts_.compose_decoder || ids.empty() || unit_ids.size() != ids.size()) return nullptr;
  Inputs inputs;
  inputs.add("is_step", false);
  inputs.add("is_compose", true);
  inputs.add("input_ids", ids, row_of(ids.size()));
  inputs.add("unit_ids", unit_ids, row_of(ids.size()));
  try {
    const Outputs outputs =
        main_session_->run(inputs, {"cross_k_out", "cross_v_out", "cross_mask_out", "slot_states"});
    const Shape keys = outputs.shape(0);
    const Shape states = outputs.shape(3);
    // The sizes must match `facts_`, since `next_step` calculates with those. Each row of
    // `slot_states` is `slot_width` wide, just what `next_step` expects for each hypothesis in
    // `slot_x`.
    if (keys.size() != 5 || keys != outputs.shape(1) || keys[0] != facts_.dec_layers ||
        keys[1] != 1 || keys[2] != facts_.dec_heads || keys[4] != facts_.dec_head_dim ||
        keys[3] < std::ssize(ids) || states.size() != 3 || states[1] != std::ssize(ids) ||
        states[2] != facts_.slot_width) {
      return nullptr;
    }
    auto encoded = std::make_shared<ComposeEncoded>();
    encoded->tokens = ids.size();
    encoded->width = static_cast<size_t>(facts_.slot_width);
    encoded->context.cross_len = keys[3];
    const auto length = static_cast<size_t>(keys[3]);
    const size_t floats = outputs.floats(0).size();
    // The copying stops at the first output that does not fit, and the half-filled result is then
    // dropped.
    const bool good = outputs.copy(0, floats, &encoded->context.cross_k) &&
                      outputs.copy(1, floats, &encoded->context.cross_v) &&
                      outputs.flags(2).size() == length &&
                      outputs.copy(2, length, &encoded->context.cross_mask) &&
                      outputs.copy(3, ids.size() * encoded->width, &encoded->slot_states);
    return good ? encoded : nullptr;
  } catch (const std::exception&) {
    return nullptr;
  }
}

}  // namespace vexa
