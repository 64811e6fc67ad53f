/*
 * Turns text into token ids in stages. Added tokens are cut out of the text first, the plain
 * stretches between them are split into words at the word marks, and each word goes through either
 * ranked merges or a best-scoring cut, depending on the attached image. Finished words are kept in
 * a cache that the encoding threads share under cache_mutex_; the other members are only read
 * here.
 */
#include "vexa/tokenizer.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "vexa/utf8.h"

namespace vexa {
namespace {

constexpr std::string_view kWordMark = "\xE2\x96\x81";  // ▁
constexpr size_t kMaxCachedWords = 50000;
constexpr size_t kMaxCachedBytes = 4 << 20;

bool is_blank(char c) { return c == ' ' || (c >= '\t' && c <= '\r'); }

// By the first byte alone, as the pieces were cut when the model was trained.
size_t character_end(std::string_view text, size_t start) {
  const auto byte = static_cast<unsigned char>(text[start]);
  // A stray continuation byte counts as a character of one byte, so a walk over malformed text
  // still moves forward.
  const size_t length = (byte & 0xE0) == 0xC0   ? 2
                        : (byte & 0xF0) == 0xE0 ? 3
                        : (byte & 0xF8) == 0xF0 ? 4
                                                : 1;
  return std::min(start + length, text.size());
}

}  // namespace

std::string BpeTokenizer::without_special(std::string text) const {
  text = replace_all(std::move(text), mask_text, " ");
  for (const Added& token : added_) text = replace_all(std::move(text), token.content, " ");
  return text;
}

std::vector<int64_t> BpeTokenizer::encode_added(std::string_view text, bool prepend) const {
  std::vector<int64_t> ids;
  std::string plain;
  const auto emit_plain = [&] {
    if (!plain.empty()) encode_segment(plain, prepend, &ids);
    plain.clear();
  };
  for (size_t pos = 0; pos < text.size();) {
    const Added* longest = nullptr;
    for (const Added& token : added_) {
      // Starting from 0 means that a token with empty content never matches, so pos advances in
      // each round. Of equal lengths the first wins.
      if (token.content.size() > (longest ? longest->content.size() : 0) &&
          text.substr(pos).starts_with(token.content)) {
        longest = &token;
      }
    }
    if (!longest) {
      plain += text[pos++];
      continue;
    }
    while (longest->strip_left && !plain.empty() && is_blank(plain.back())) plain.pop_back();
    emit_plain();
    ids.push_back(longest->id);
    pos += longest->content.size();
    while (longest->strip_right && pos < text.size() && is_blank(text[pos])) ++pos;
  }
  emit_plain();
  return ids;
}

void BpeTokenizer::encode_segment(std::string_view text, bool prepend,
                                  std::vector<int64_t>* out) const {
  std::string marked = replace_all(std::string(text), " ", kWordMark);
  if (prepend && !marked.starts_with(kWordMark)) marked.insert(0, kWordMark);
  for (size_t start = 0; start < marked.size();) {
    // The search starts behind the word's own mark, so that find returns the next one. With
    // prepending, "a  b" becomes "▁a", "▁" and "▁b"; merges never reach across these cuts.
    const size_t search =
        start + (marked.compare(start, kWordMark.size(), kWordMark) == 0 ? kWordMark.size() : 1);
    const size_t end = std::min(marked.find(kWordMark, search), marked.size());
    const std::vector<int64_t> ids = encode_word(marked.substr(start, end - start));
    out->insert(out->end(), ids.begin(), ids.end());
    start = end;
  }
}

std::vector<int64_t> BpeTokenizer::encode_word(const std::string& word) const {
  {
    std::lock_guard lock(cache_mutex_);
    const auto found = piece_cache_.find(word);
    if (found != piece_cache_.end()) return found->second;
  }
  // Encoding runs outside the lock, so two threads may work on the same word; emplace then keeps
  // the first result and counts its bytes once.
  std::vector<int64_t> ids = unigram_ ? unigram_piece(word) : bpe_piece(word);
  const size_t bytes = word.size() + ids.size() * sizeof(int64_t);
  // A result above 512 KiB is returned but not kept, since a few of them would fill the cache.
  if (bytes > kMaxCachedBytes / 8) return ids;
  std::lock_guard lock(cache_mutex_);
  if (piece_cache_.size() > kMaxCachedWords || cached_bytes_ + bytes > kMaxCachedBytes) {
    piece_cache_.clear();
    cached_bytes_ = 0;
  }
  if (piece_cache_.emplace(word, ids).second) cached_bytes_ += bytes;
  return ids;
}

// As one token for each byte, or the unknown token.
void BpeTokenizer::append_unknown(std::string_view text, std::vector<int64_t>* out) const {
  const auto byte_token = [&](char byte) { return byte_tokens_[static_cast<unsigned char>(byte)]; };
  if (std::all_of(text.begin(), text.end(), [&](char byte) { return byte_token(byte) >= 0; })) {
    for (const char byte : text) out->push_back(byte_token(byte));
  } else if (unigram_ || out->empty() || out->back() != unknown) {
    // BPE writes one unknown id for a run of unknown characters. For Unigram, unigram_piece has
    // already joined such runs.
    out->push_back(unknown);
  }
}

std::vector<int64_t> BpeTokenizer::bpe_piece(const std::string& word) const {
  std::vector<int64_t> ids;
  for (const std::string& character : utf8_chars(word)) {
    const int64_t id = token_id(character);
    if (id >= 0) {
      ids.push_back(id);
    } else {
      append_unknown(character, &ids);
    }
  }
  while (ids.size() >= 2 && merge_count_ > 0) {
    Merge best{std::numeric_limits<int32_t>::max(), 0};
    size_t at = ids.size();
    for (size_t i = 0; i + 1 < ids.size(); ++i) {
      Merge merge;
      const uint64_t key = static_cast<uint64_t>(ids[i]) << 32 | static_cast<uint32_t>(ids[i + 1]);
      // The lowest rank wins, and the leftmost pair among equals. If "a b" has rank 5 and "b c"
      // rank 2, "abc" becomes "a", "bc", and the first merge no longer applies.
      if (find_merge(key, &merge) && merge.rank < best.rank) {
        best = merge;
        at = i;
      }
    }
    if (at == ids.size()) break;
    ids[at] = best.id;
    ids.erase(ids.begin() + static_cast<std::ptrdiff_t>(at) + 1);
  }
  return ids;
}

// The cut of the word whose pieces score highest together.
std::vector<int64_t> BpeTokenizer::unigram_piece(const std::string& word) const {
  struct Node {
    int64_t id = -1;
    double score = 0;
    size_t start = 0;
    bool reached = false;
  };
  // nodes[i] describes the best cut of the first i bytes and where its last piece starts. With
  // scores a −1, b −2 and ab −2.5, nodes[2] keeps "ab", because a + b reaches only −3.
  std::vector<Node> nodes(word.size() + 1);
  nodes[0].reached = true;
  const auto offer = [&](size_t start, size_t end, int64_t id, double score) {
    Node& node = nodes[end];
    if (!node.reached || score > node.score) node = {id, score, start, true};
  };
  const std::string_view text = word;
  for (size_t start = 0; start < text.size(); start = character_end(text, start)) {
    const size_t first_end = character_end(text, start);
    const double so_far = nodes[start].score;
    bool single = false;
    for (size_t end = first_end; end - start <= longest_piece_;) {
      const int64_t id = token_id(text.substr(start, end - start));
      const double score = piece_score(id);
      if (!std::isnan(score)) {
        offer(start, end, id, so_far + score);
        single = single || end == first_end;
      }
      if (end == text.size()) break;
      end = character_end(text, end);
    }
    // Without a piece for this one character the unknown token bridges it, so the next start is
    // always reached.
    if (!single) offer(start, first_end, unknown, so_far + unknown_score_);
  }

  struct Segment {
    size_t start;
    size_t end;
  };
  std::vector<Segment> segments;  // from the end
  bool after_unknown = false;
  for (size_t end = text.size(); end > 0; end = nodes[end].start) {
    const bool is_unknown = nodes[end].id == unknown;
    if (is_unknown && after_unknown) {
      // Neighbouring unknown characters grow into one segment, here leftwards because the walk
      // runs from the end.
      segments.back().start = nodes[end].start;
    } else {
      segments.push_back({nodes[end].start, end});
    }
    after_unknown = is_unknown;
  }
  std::vector<int64_t> ids;
  for (auto segment = segments.rbegin(); segment != segments.rend(); ++segment) {
    const std::string_view piece = text.substr(segment->start, segment->end - segment->start);
    const int64_t id = token_id(piece);
    if (!std::isnan(piece_score(id))) {
      ids.push_back(id);
    } else {
      append_unknown(piece, &ids);
    }
  }
  return ids;
}

}  // namespace vexa
