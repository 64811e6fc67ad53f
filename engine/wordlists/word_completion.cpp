/*
 * Guesses readings and derives wubi codes for words from what two dictionaries know about their
 * parts. Both are searched by text through a shared index: a reading is put together from the
 * readings of known pieces, a code from the full codes of the single characters. Nothing changes
 * after construction, and a missing dictionary makes its lookups come back empty.
 */
#include "engine/wordlists/word_completion.h"

#include <algorithm>
#include <cmath>

#include "engine/dict/dict.h"
#include "engine/wordlists/list_text.h"
#include "engine/wordlists/text_index.h"

namespace mivora {
namespace {

constexpr size_t kMaxPieceCharacters = 8;

// Where each character starts, and the end of the text.
std::vector<size_t> character_offsets(std::string_view text) {
  std::vector<size_t> offsets;
  for (size_t i = 0; i < text.size(); ++i) {
    // Bytes of the form 10xxxxxx continue a UTF-8 character and start none. "你好" has six bytes and
    // gives 0, 3 and, from the end, 6; an empty text gives just 0.
    if ((static_cast<unsigned char>(text[i]) & 0xC0) != 0x80) offsets.push_back(i);
  }
  offsets.push_back(text.size());
  return offsets;
}

bool is_code(std::string_view code) {
  return !code.empty() &&
         std::all_of(code.begin(), code.end(), [](char c) { return c >= 'a' && c <= 'z'; });
}

}  // namespace

// A closed dictionary becomes null here, so the methods need to test only the pointer. The indexes
// are made from the members, not the arguments, and so rely on pinyin_ and wubi_ being declared
// before them.
WordCompletion::WordCompletion(const Dict* pinyin, const Dict* wubi)
    : pinyin_(pinyin != nullptr && pinyin->is_open() ? pinyin : nullptr),
      wubi_(wubi != nullptr && wubi->is_open() ? wubi : nullptr),
      pinyin_texts_(pinyin_ != nullptr ? TextIndex::of(*pinyin_) : nullptr),
      wubi_texts_(wubi_ != nullptr ? TextIndex::of(*wubi_) : nullptr) {}

WordCompletion::Weighted WordCompletion::best_reading(std::string_view text) const {
  Weighted best;
  if (pinyin_ == nullptr) return best;
  const CandidateStoreView& store = pinyin_->candidate_store();
  pinyin_texts_->visit(text, [&](uint32_t entry) {
    const int32_t weight = store.weight(entry);
    // Of equal weights the first entry stays.
    if (!best.code.empty() && best.weight >= weight) return;
    const std::string_view reading = store.reading(entry);
    // An entry whose syllables do not match the characters one to one is passed over, since its
    // reading could not be joined with others.
    if (syllable_count(reading) == character_count(text)) best = {reading, weight};
  });
  return best;
}

std::string WordCompletion::guess_reading(std::string_view text) const {
  struct Way {
    size_t pieces = 0;  // 0: not reached
    double score = 0;
    size_t start = 0;  // of the last piece
    std::string_view reading;
  };
  const std::vector<size_t> offsets = character_offsets(text);
  std::vector<Way> ways(offsets.size());
  // ways[end] is the best split of the first `end` characters, built from the best splits of
  // shorter beginnings. For 银行行 with 银行 and 行 known, two pieces win over three single characters,
  // whatever their weights.
  for (size_t end = 1; end < offsets.size(); ++end) {
    for (size_t start = end - std::min(end, kMaxPieceCharacters); start < end; ++start) {
      // Position 0 has no pieces either, but it is where each split starts.
      if (start > 0 && ways[start].pieces == 0) continue;
      const Weighted piece =
          best_reading(text.substr(offsets[start], offsets[end] - offsets[start]));
      if (piece.code.empty()) continue;
      // Adding logarithms compares the products of the weights, so one very heavy piece does not
      // outweigh the rest. A negative weight counts as 0.
      const Way way{ways[start].pieces + 1,
                    ways[start].score + std::log1p(std::max(piece.weight, 0)), start, piece.code};
      Way& best = ways[end];
      if (best.pieces == 0 || way.pieces < best.pieces ||
          (way.pieces == best.pieces && way.score > best.score)) {
        best = way;
      }
    }
  }
  if (ways.back().pieces == 0) return {};
  std::string reading;
  // Each way knows only where its last piece starts, so the reading is put together from the back.
  for (size_t at = ways.size() - 1; at > 0; at = ways[at].start) {
    reading.insert(0, std::string(ways[at].reading) + (reading.empty() ? "" : ":"));
  }
  return reading;
}

bool WordCompletion::reading_fits(std::string_view reading, std::string_view text) const {
  if (reading.empty() || syllable_count(reading) != character_count(text)) return false;
  // Without known syllables to compare with, the matching count alone decides.
  if (pinyin_ == nullptr || pinyin_->syllabary().empty()) return true;
  while (true) {
    const size_t colon = reading.find(':');
    if (pinyin_->syllable_to_id(reading.substr(0, colon)) == Dict::kUnknownSyllable) return false;
    if (colon == std::string_view::npos) return true;
    reading.remove_prefix(colon + 1);
  }
}

bool WordCompletion::has_reading(std::string_view text, std::string_view reading) const {
  return pinyin_ != nullptr && pinyin_->contains_system_entry(text, reading);
}

bool WordCompletion::has_wubi(std::string_view text) const {
  if (wubi_ == nullptr) return false;
  const CandidateStoreView& store = wubi_->candidate_store();
  bool found = false;
  // Entries with anything but a to z as their code do not count.
  wubi_texts_->visit(text, [&](uint32_t entry) { found = found || is_code(store.reading(entry)); });
  return found;
}

std::string_view WordCompletion::full_wubi(std::string_view character) const {
  Weighted best;
  if (wubi_ == nullptr) return {};
  const CandidateStoreView& store = wubi_->candidate_store();
  wubi_texts_->visit(character, [&](uint32_t entry) {
    const std::string_view code = store.reading(entry);
    if (!is_code(code)) return;
    // The longest code is the full one; the others are short forms.
    const int32_t weight = store.weight(entry);
    // Length goes before weight: of "wq" with 900 and "wqiy" with 100, "wqiy" is taken. Weight
    // decides only between codes of one length.
    if (code.size() > best.code.size() ||
        (code.size() == best.code.size() && weight > best.weight)) {
      best = {code, weight};
    }
  });
  return best.code;
}

std::string WordCompletion::wubi_code(std::string_view text) const {
  const std::vector<size_t> offsets = character_offsets(text);
  std::vector<std::string_view> codes;
  for (size_t i = 0; i + 1 < offsets.size(); ++i) {
    const auto code = full_wubi(text.substr(offsets[i], offsets[i + 1] - offsets[i]));
    // One character without a code leaves the whole word without one.
    if (code.empty()) return {};
    codes.push_back(code);
  }
  if (codes.empty()) return {};
  if (codes.size() == 1) return std::string(codes[0]);
  std::string code;
  if (codes.size() == 2) {
    // substr would quietly give a single letter here, and the word a code that is too short.
    if (codes[0].size() < 2 || codes[1].size() < 2) return {};
    (code += codes[0].substr(0, 2)) += codes[1].substr(0, 2);
  } else if (codes.size() == 3) {
    if (codes[2].size() < 2) return {};
    ((code += codes[0][0]) += codes[1][0]) += codes[2].substr(0, 2);
  } else {
    (((code += codes[0][0]) += codes[1][0]) += codes[2][0]) += codes.back()[0];
  }
  // Two characters give two letters each, "vbg" and "wqiy" making "vbwq". Three give one, one and
  // two: "qvey", "tfhh", "tfhh" make "qttf". From four on it is the first letter of the first
  // three and of the last.
  return code;
}

}  // namespace mivora
