/*
 * Splits a phrase file into a preamble and blocks, each running from one phrase head to the next,
 * and edits it by whole blocks. Lines are stored with their ends, so untouched text is written
 * back as it was decoded. Callers count only listed phrases, and blockOf turns such an index into
 * a block. When a phrase goes, kept() saves its remarks and trailing blank lines, and join() hands
 * them to whatever stands before it.
 */
#include "KolvaSettings/logic/phrases/phrase_document.h"

#include <algorithm>

namespace kolva::settings {
namespace {

constexpr std::string_view utf8Mark = "\xEF\xBB\xBF";

// With its end, which only the last one may lack.
std::string_view takeLine(std::string_view* text) {
  const size_t end = text->find('\n');
  const std::string_view line = text->substr(0, end == text->npos ? end : end + 1);
  text->remove_prefix(line.size());
  return line;
}

std::string_view content(std::string_view line) {
  if (line.ends_with('\n')) line.remove_suffix(1);
  if (line.ends_with('\r')) line.remove_suffix(1);
  return line;
}

bool isRemark(std::string_view line) { return line.starts_with(';'); }

// The last line gets an end when something follows it.
void join(std::string* text, std::string_view more) {
  if (more.empty()) return;
  // A text that ends in "\r" already has half of its line end and gets only "\n"; otherwise
  // "\r\r\n" would come out.
  if (!text->empty() && !text->ends_with('\n')) *text += text->ends_with('\r') ? "\n" : "\r\n";
  *text += more;
}

}  // namespace

PhraseDocument::PhraseDocument(const std::optional<std::string>& file) {
  if (!file) {
    preamble_ = mivora::phrase_file_header();
    return;
  }
  const mivora::DecodedPhraseFile decoded = mivora::decode_phrases(*file);
  encoding_ = decoded.encoding;
  lossless_ = decoded.lossless;
  std::string_view text = decoded.text;
  while (!text.empty()) {
    const std::string_view line = takeLine(&text);
    if (mivora::is_phrase_head(content(line))) blocks_.emplace_back();
    (blocks_.empty() ? preamble_ : blocks_.back().lines) += line;
  }
  size_t count = 0;
  for (Block& block : blocks_) {
    auto phrases = mivora::parse_decoded_phrases(block.lines);
    if (phrases.empty()) continue;
    block.phrase = std::move(phrases[0]);
    // Only blocks that hold a phrase are counted. A head that doesn't parse keeps its lines but
    // takes no place below the limit.
    block.isBeyond = count++ >= mivora::kMaxPhrases;
  }
}

std::vector<CustomPhrase> PhraseDocument::phrases() const {
  std::vector<CustomPhrase> phrases;
  for (const Block& block : blocks_) {
    if (block.isListed()) phrases.push_back(*block.phrase);
  }
  return phrases;
}

std::vector<CustomPhrase> PhraseDocument::beyondLimit() const {
  std::vector<CustomPhrase> phrases;
  for (const Block& block : blocks_) {
    if (block.isBeyond) phrases.push_back(*block.phrase);
  }
  return phrases;
}

size_t PhraseDocument::count() const {
  return static_cast<size_t>(std::count_if(
      blocks_.begin(), blocks_.end(), [](const Block& block) { return block.phrase.has_value(); }));
}

bool PhraseDocument::reads(const std::vector<CustomPhrase>& phrases) const {
  if (phrases.size() != std::min(count(), mivora::kMaxPhrases)) return false;
  size_t next = 0;
  return std::all_of(blocks_.begin(), blocks_.end(), [&](const Block& block) {
    // Once all given phrases are matched the rest passes unseen: these blocks lie beyond the
    // limit, as the size was checked above.
    return !block.phrase || next == phrases.size() || *block.phrase == phrases[next++];
  });
}

std::optional<size_t> PhraseDocument::blockOf(size_t index) const {
  for (size_t i = 0; i < blocks_.size(); ++i) {
    // The index goes down at listed blocks alone, since && stops before it at the others.
    if (blocks_[i].isListed() && index-- == 0) return i;
  }
  return {};
}

std::string PhraseDocument::kept(std::string_view lines) {
  takeLine(&lines);  // the head
  size_t lastContent = 0;
  std::vector<std::string_view> all;
  while (!lines.empty()) {
    all.push_back(takeLine(&lines));
    const std::string_view text = content(all.back());
    // One past the last line of the phrase's text. For "a", ";x", "b", "" after the head it is 3,
    // so ";x" stays as a remark and "" as a trailing line.
    if (!isRemark(text) && text.find_first_not_of(' ') != text.npos) lastContent = all.size();
  }
  std::string kept;
  for (size_t i = 0; i < all.size(); ++i) {
    if (i >= lastContent || isRemark(all[i])) kept += all[i];
  }
  return kept;
}

void PhraseDocument::append(const CustomPhrase& phrase) {
  // The limit isn't checked here: the caller must have made sure that there is room.
  blocks_.push_back({mivora::phrase_entry(phrase), phrase, false});
}

void PhraseDocument::replace(size_t index, const CustomPhrase& phrase) {
  const auto at = blockOf(index);
  if (!at) return;
  Block& block = blocks_[*at];
  // The new block is complete before it is assigned, so kept() still reads the old lines.
  block = {mivora::phrase_entry(phrase) + kept(block.lines), phrase, false};
}

void PhraseDocument::remove(size_t index) {
  const auto at = blockOf(index);
  if (!at) return;
  join(*at == 0 ? &preamble_ : &blocks_[*at - 1].lines, kept(blocks_[*at].lines));
  blocks_.erase(blocks_.begin() + static_cast<std::ptrdiff_t>(*at));
}

void PhraseDocument::removeAll() {
  std::vector<Block> left;
  for (Block& block : blocks_) {
    if (block.isListed()) {
      join(left.empty() ? &preamble_ : &left.back().lines, kept(block.lines));
    } else {
      left.push_back(std::move(block));
    }
  }
  blocks_ = std::move(left);
}

std::string PhraseDocument::bytes() const {
  std::string text;
  join(&text, preamble_);
  for (const Block& block : blocks_) join(&text, block.lines);
  return std::string(utf8Mark) + text;
}

}  // namespace kolva::settings
