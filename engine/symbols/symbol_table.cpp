/*
 * Turns a JSON text into a table of symbol categories and of words with the emoji and symbols that
 * follow them, then answers lookups from it. Loading hands the text to parsing, which fills local
 * containers and moves them into the members only when the whole text has passed, so a refused
 * text leaves nothing half read. Paging lists the categories for an empty code and otherwise the
 * symbols of one category; translating wraps such a page and gives category entries an action of
 * their own.
 */
#include "engine/symbols/symbol_table.h"

#include <algorithm>
#include <utility>

#include "engine/candidates/candidate.h"
#include "engine/candidates/text_limit.h"
#include "platform/json.h"
#include "platform/user_files.h"

namespace mivora {
namespace {

using nlohmann::json;
using Words = std::unordered_map<std::string, std::vector<std::string>>;

constexpr uint64_t kLargestFile = 64 << 20;
constexpr int32_t kMostCategories = 9;  // on one page

// The limit counts bytes, not characters. On a false return *out may already hold the refused
// text.
bool read_string(const json& value, std::string* out) {
  if (!value.is_string()) return false;
  *out = value.get<std::string>();
  return !out->empty() && out->size() <= kMaxCandidateText;
}

void add_once(const std::string& text, std::vector<std::string>* texts) {
  if (std::find(texts->begin(), texts->end(), text) == texts->end()) texts->push_back(text);
}

// An empty list counts as a fault, while a repeated text is dropped and keeps its first place.
// After a failure *out can hold the texts read so far, so callers must discard it.
bool read_texts(const json& list, std::vector<std::string>* out) {
  if (!list.is_array() || list.empty()) return false;
  for (const json& value : list) {
    std::string text;
    if (!read_string(value, &text)) return false;
    add_once(text, out);
  }
  return true;
}

bool is_category_code(const std::string& code) {
  return code.size() == 2 &&
         std::all_of(code.begin(), code.end(), [](char c) { return c >= 'a' && c <= 'z'; });
}

// The presence checks must come first, because operator[] on a const json object requires that the
// key exists.
bool read_category(const json& value, SymbolCategory* category) {
  if (!value.is_object() || !value.contains("code") || !value.contains("name") ||
      !value.contains("candidates")) {
    return false;
  }
  return read_string(value["code"], &category->code) && is_category_code(category->code) &&
         read_string(value["name"], &category->name) &&
         read_texts(value["candidates"], &category->candidates);
}

// Absent is fine.
bool read_words(const json& root, const char* key, Words* words) {
  const auto found = root.find(key);
  if (found == root.end()) return true;
  if (!found->is_object()) return false;
  for (const auto& [word, texts] : found->items()) {
    // The entry for the word is created before its texts are read, so a failure leaves a partial
    // entry in *words.
    if (word.empty() || word.size() > kMaxCandidateText || !read_texts(texts, &(*words)[word])) {
      return false;
    }
  }
  return true;
}

// Searches from the back, so the last of several categories with one code wins. That matters for
// extra categories only, since parsing refuses duplicates. The pointer goes into the given vector
// and lasts only as long as its elements stay in place.
const SymbolCategory* find_category(const std::vector<SymbolCategory>& categories,
                                    const std::string& code) {
  const auto found = std::find_if(categories.rbegin(), categories.rend(),
                                  [&](const SymbolCategory& c) { return c.code == code; });
  return found == categories.rend() ? nullptr : &*found;
}

}  // namespace

// A file that can't be read clears what an earlier load had put in, just as a faulty text does.
bool SymbolTable::load(const std::string& path) {
  std::string text;
  if (read_text_file_utf8(path, &text, kLargestFile)) return parse(text);
  *this = {};
  return false;
}

bool SymbolTable::parse(const std::string& text) {
  *this = {};
  // With exceptions turned off, malformed text gives a discarded value, which is not an object and
  // so fails the next check.
  const json root = json::parse(text, nullptr, false);
  if (!root.is_object() || !root.contains("version") || root["version"] != 1 ||
      !root.contains("categories") || !root["categories"].is_array()) {
    return false;
  }
  std::vector<SymbolCategory> categories;
  for (const json& value : root["categories"]) {
    SymbolCategory category;
    // Looking the code up among the categories read so far refuses a second one with the same
    // code.
    if (!read_category(value, &category) || find_category(categories, category.code)) return false;
    categories.push_back(std::move(category));
  }
  Words emoji;
  Words symbols;
  if (categories.empty() || !read_words(root, "emoji_words", &emoji) ||
      !read_words(root, "symbol_words", &symbols)) {
    return false;
  }
  // Symbols come before emoji, and a text in both lists is kept once: symbols ㋡ ☺ with emoji 😀 ☺
  // give ㋡ ☺ 😀. A word with symbols only gets an empty emoji list from operator[], so nothing is
  // added to it.
  for (auto& [word, texts] : symbols) {
    for (const std::string& text : emoji[word]) add_once(text, &texts);
    emoji[word] = std::move(texts);
  }
  categories_ = std::move(categories);
  emoji_ = std::move(emoji);
  return true;
}

// The pointer refers to the table's own list, so loading or parsing again ends its use.
const std::vector<std::string>* SymbolTable::emoji_for(const std::string& word) const {
  const auto found = emoji_.find(word);
  return found == emoji_.end() ? nullptr : &found->second;
}

CandidatePage SymbolTable::translate_page(const std::string& code, int32_t page, int32_t page_size,
                                          int32_t start,
                                          const std::vector<SymbolCategory>& extra) const {
  CandidatePage result;
  if (page_size <= 0) return result;
  std::vector<Candidate> all;
  const auto add = [&](const std::string& text, CandidateSource source,
                       const std::string& of_code) {
    // This reference is good only until the next entry is added, as the vector may then move its
    // elements.
    Candidate& candidate = all.emplace_back();
    candidate.text = text;
    candidate.source = source;
    candidate.code = "/" + of_code;
  };
  if (code.empty()) {
    // Capped before the offset is worked out, so that pages join up: with a requested size of 100,
    // page 1 starts at 9 and not at 100.
    page_size = std::min(page_size, kMostCategories);
    for (const auto* categories : {&categories_, &extra}) {
      for (const SymbolCategory& category : *categories) {
        add(category.name, CandidateSource::symbol, category.code);
        all.back().comment = all.back().code;
      }
    }
  } else {
    // The table's own category hides an extra one with the same code, and the source of the
    // candidates tells which of the two answered.
    const SymbolCategory* own = find_category(categories_, code);
    const SymbolCategory* category = own ? own : find_category(extra, code);
    if (!category) return result;
    for (const std::string& text : category->candidates) {
      add(text, own ? CandidateSource::symbol : CandidateSource::other, code);
    }
  }

  const int32_t count = static_cast<int32_t>(all.size());
  result.page = page;
  result.offset = start < 0 ? page * page_size : start;
  result.page_size = page_size;
  // Clamping keeps both iterators inside the list, so an offset past the end gives an empty page
  // marked as exhausted. Capping the page size at the count keeps the sum from overflowing for a
  // huge size. With 3 items and a size of 2, offset 0 covers 0 to 2 and has more, offset 2 covers
  // 2 to 3.
  const int32_t first = std::clamp(result.offset, 0, count);
  const int32_t last = std::min(count, first + std::min(page_size, count));
  result.extent = {count, last < count ? ExtentState::has_more : ExtentState::exhausted};
  result.candidates.assign(std::make_move_iterator(all.begin() + first),
                           std::make_move_iterator(all.begin() + last));
  if (first < last) result.highlight = 0;
  return result;
}

TranslationResult SymbolTable::translate(const TranslationRequest& request,
                                         const std::vector<SymbolCategory>& extra) const {
  TranslationResult result = make_translation_result(
      translate_page(request.input, request.page, request.page_size, request.offset, extra),
      request.input.size() + 1);
  if (!request.input.empty()) return result;
  // An empty input lists categories, and picking one replaces the input with its code, such as
  // "/jt", instead of entering its name.
  for (CandidateEntry& entry : result.entries) {
    const std::string& code = entry.candidate.code;
    entry.action = ReplaceActiveInputAction{CompositionScheme::symbol, code, code.size()};
  }
  return result;
}

}  // namespace mivora
