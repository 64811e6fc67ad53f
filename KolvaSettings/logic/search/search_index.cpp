/*
 * Makes a searchable copy of the settings entries and ranks them against what is typed. The
 * constructor collects titles in the shown language, Chinese and English, pinyin spellings of the
 * Chinese title, and options, keywords, descriptions and paths. query() splits the input into
 * terms, best() finds the strongest place for each term in an entry, and an entry counts only if
 * all terms hit. Texts are compared as folded graphemes that run parallel to the original ones, so
 * a position found in one is valid in the other.
 */
#include "KolvaSettings/logic/search/search_index.h"

#include <unicode/locid.h>
#include <unicode/uchar.h>
#include <unicode/unistr.h>

#include <algorithm>

#include "platform/characters.h"
#include "platform/graphemes.h"

namespace kolva::settings {
namespace {

// How much of a text a snippet shows on either side of the match, in graphemes.
constexpr size_t kMostBefore = 18;
constexpr size_t kMostAfter = 30;
constexpr std::string_view kEllipsis = "…";

char32_t firstOf(std::string_view character) {
  size_t end = 0;
  return mivora::utf8_code_point_at(character, &end);
}

bool isSpace(std::string_view character) {
  return u_isUWhiteSpace(static_cast<UChar32>(firstOf(character)));
}

// Takes one grapheme and gives one string, even if lowercase has another length, so positions stay
// the same. The root locale keeps the result independent of the user's language. ASCII and Han
// characters skip the costly way through ICU.
std::string fold(std::string_view character) {
  if (character.size() == 1) {
    const char c = character[0];
    return std::string(1, c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c);
  }
  if (PinyinTable::isHan(firstOf(character))) return std::string(character);
  std::string lower;
  icu::UnicodeString::fromUTF8({character.data(), static_cast<int32_t>(character.size())})
      .toLower(icu::Locale::getRoot())
      .toUTF8String(lower);
  return lower;
}

std::optional<size_t> find(const std::vector<std::string>& term,
                           const std::vector<std::string>& in) {
  // Compares whole graphemes, so a match can't begin or end inside a character.
  const auto found = std::search(in.begin(), in.end(), term.begin(), term.end());
  if (found == in.end()) return {};
  return found - in.begin();
}

std::string join(const std::vector<std::string>& characters, size_t from, size_t to) {
  std::string text;
  for (size_t i = from; i < to; ++i) text += characters[i];
  return text;
}

}  // namespace

std::string SearchResult::id() const {
  return std::string(PageRegistry::info(page).id) + "/" + anchor;
}

// "  Input   mode…： " becomes "Input mode": runs of white space shrink to one space, ellipses go,
// and so do colons at the end.
std::string SearchIndex::clean(std::string_view text) {
  std::string result;
  bool space = false;
  for (const std::string_view character : platform::graphemes(text)) {
    if (character == kEllipsis) continue;
    if (isSpace(character)) {
      // The space is only noted, and written before the next visible character. That way none gets
      // in at the start or the end.
      space = !result.empty();
      continue;
    }
    if (space) result += ' ';
    space = false;
    result += character;
  }
  // Repeated because removing a colon can bare a space or another colon, as in "Mode :".
  for (;;) {
    if (result.ends_with(':') || result.ends_with(' ')) {
      result.pop_back();
    } else if (result.ends_with("：")) {
      result.resize(result.size() - std::string_view("：").size());
    } else {
      return result;
    }
  }
}

// Only titles are read, as they are what the constructor has spelled in pinyin.
std::set<char32_t> SearchIndex::characters(const UIStrings& of,
                                           const std::vector<SearchEntry>& entries) {
  std::set<char32_t> result;
  for (const SearchEntry& entry : entries) {
    const std::string title = of(entry.title);
    for (size_t at = 0; at < title.size();) {
      const char32_t character = mivora::utf8_code_point_at(title, &at);
      if (PinyinTable::isHan(character)) result.insert(character);
    }
  }
  return result;
}

SearchIndex::Text SearchIndex::makeText(Kind kind, std::string text) {
  Text result{kind, std::move(text), {}, {}};
  // Splits the text already moved into the result; the two lists filled here must keep the same
  // length.
  for (const std::string_view character : platform::graphemes(result.text)) {
    result.characters.emplace_back(character);
    result.folded.push_back(fold(character));
  }
  return result;
}

SearchIndex::SearchIndex(const UIStrings& shown, const UIStrings& chinese, const UIStrings& english,
                         const PinyinTable& pinyin, const std::vector<SearchEntry>& entries)
    : english_(!shown.isChinese()) {
  const auto variants = [&](Kind kind, const std::string& key, std::vector<Text>* to) {
    std::vector<std::string> texts;
    for (const UIStrings* strings : {&shown, &chinese, &english}) {
      std::string text = clean((*strings)(key));
      // With Chinese shown, the first two tables often agree, and the repeated text is left out.
      // The shown language goes first, so titles[0] is the shown title unless that is empty;
      // best() builds on this.
      if (text.empty() || std::find(texts.begin(), texts.end(), text) != texts.end()) continue;
      texts.push_back(text);
      to->push_back(makeText(kind, std::move(text)));
    }
  };
  for (const SearchEntry& entry : entries) {
    Indexed& indexed = entries_.emplace_back();
    indexed.entry = entry;
    indexed.pageName = clean(shown(PageRegistry::info(entry.page).titleKey));
    indexed.title = clean(shown(entry.title));
    variants(Kind::title, entry.title, &indexed.titles);
    // Spelled from the cleaned title, since the sources are positions and must fit the title that
    // is displayed.
    indexed.spellings = pinyin.spellings(clean(chinese(entry.title)));
    for (const std::string& option : entry.options) {
      variants(Kind::options, option, &indexed.others);
    }
    if (!entry.keywords.empty()) {
      indexed.others.push_back(makeText(Kind::keywords, entry.keywords));
    }
    if (entry.desc) variants(Kind::desc, *entry.desc, &indexed.others);
    if (entry.path) indexed.others.push_back(makeText(Kind::path, *entry.path));
  }
}

std::vector<SearchIndex::Term> SearchIndex::terms(std::string_view text) {
  std::vector<Term> result;
  bool inTerm = false;
  for (const std::string_view character : platform::graphemes(text)) {
    const bool space = isSpace(character);
    if (!space && !inTerm) result.emplace_back();
    if (!space) result.back().folded.push_back(fold(character));
    inTerm = !space;
  }
  for (Term& term : result) {
    for (const std::string& character : term.folded) {
      // The apostrophe parts syllables in pinyin: "xi'an" is looked up as "xian", while the folded
      // form keeps it for plain text.
      if (character == "'") continue;
      if (character.size() != 1 || character[0] < 'a' || character[0] > 'z') {
        // One character outside a to z means that the term isn't pinyin: "输ru" is searched as
        // plain text only.
        term.letters.clear();
        break;
      }
      term.letters += character;
    }
    // A single letter would be found in too many spellings, so it is looked for just in the texts.
    if (term.letters.size() < 2) term.letters.clear();
  }
  return result;
}

SearchIndex::Match SearchIndex::best(const Indexed& indexed, const Term& term) const {
  Match best;
  const int bonus = indexed.entry.isPage() ? 15 : 0;
  const size_t length = term.folded.size();

  for (const Text& title : indexed.titles) {
    const std::optional<size_t> at = find(term.folded, title.folded);
    if (!at) continue;
    const bool isShown = title.text == indexed.title;
    // A page whose shown title begins with the term gets 100 + 15 + 20 = 135; a row with the term
    // inside a title of another language gets 80.
    const int score = (isShown ? 100 : 80) + bonus + (*at == 0 ? 20 : 0);
    if (score <= best.score) continue;
    // Replaced as a whole, so that marks or a snippet from a weaker place don't linger.
    best = {score, {}, {}};
    // Marks are positions in the shown title. A hit in another language's title can't be marked
    // there and is explained by a snippet.
    if (isShown) {
      for (size_t i = 0; i < length; ++i) best.marked.insert(static_cast<int>(*at + i));
    } else {
      best.snippet = snippet(title, *at, length);
    }
  }

  // Pinyin positions belong to the Chinese title, so they may mark the shown title only when that
  // is the Chinese one.
  const bool marks =
      !english_ && !indexed.titles.empty() && indexed.titles[0].text == indexed.title;
  const auto spelt = [&](const std::string& letters, const std::vector<int>& source, int worth) {
    const size_t at = letters.find(term.letters);
    if (at == std::string::npos) return;
    const int score = worth + bonus + (at == 0 ? 10 : 0);
    if (score <= best.score) return;
    best = {score, {}, {}};
    if (!marks) return;
    // Whole characters are marked, even if only partly typed: "hur" in "shuru" starts in character
    // 0 and ends in character 1, so both are marked.
    const int last = source[at + term.letters.size() - 1];
    for (int i = source[at]; i <= last; ++i) best.marked.insert(i);
  };
  if (!term.letters.empty()) {
    for (const PinyinTable::Spelling& spelling : indexed.spellings) {
      // Full spelling at the start gives 80, which ties with a hit inside a title of another
      // language. The earlier find stays then, as a tie doesn't replace it.
      spelt(spelling.full, spelling.fullSource, 70);
      spelt(spelling.initials, spelling.initialSource, 60);
    }
  }

  for (const Text& text : indexed.others) {
    constexpr int kScores[] = {0, 45, 50, 30, 25};  // by Kind
    const int score = kScores[static_cast<size_t>(text.kind)];
    // A text that can't beat the best so far isn't searched. Paths need three characters, as
    // shorter terms would hit too many of them.
    if (score <= best.score || (text.kind == Kind::path && length < 3)) continue;
    const std::optional<size_t> at = find(term.folded, text.folded);
    if (at) best = {score, {}, snippet(text, *at, length)};
  }
  return best;
}

std::optional<SearchResult::Snippet> SearchIndex::snippet(const Text& text, size_t at,
                                                          size_t length) const {
  if (text.kind == Kind::path) return {};
  const std::vector<std::string>& all = text.characters;
  size_t begin = 0, end = all.size();
  // Keywords are a row of words parted by spaces, so begin and end shrink to the word around the
  // match.
  if (text.kind == Kind::keywords) {  // only the word
    begin = at;
    while (begin > 0 && all[begin - 1] != " ") --begin;
    end = std::find(all.begin() + static_cast<ptrdiff_t>(at), all.end(), " ") - all.begin();
  }
  // Without Chinese on display, a text with Han characters gives no snippet. The hit still counts,
  // just without a sample.
  if (english_ && std::any_of(all.begin() + static_cast<ptrdiff_t>(begin),
                              all.begin() + static_cast<ptrdiff_t>(end), [](const auto& character) {
                                return PinyinTable::isHan(firstOf(character));
                              })) {
    return {};
  }
  SearchResult::Snippet result;
  // A match at 25 starts the snippet at 7, with an ellipsis before it; one at 5 starts it at 0
  // without. The minimum keeps the unsigned subtraction from going below begin.
  const size_t from = at - std::min(at - begin, kMostBefore);
  const size_t matched = std::min(at + length, end);
  const size_t to = std::min(matched + kMostAfter, end);
  if (from > begin) result.before = kEllipsis;
  result.before += join(all, from, at);
  result.match = join(all, at, matched);
  result.after = join(all, matched, to);
  if (to < end) result.after += kEllipsis;
  return result;
}

std::vector<SearchResult> SearchIndex::query(std::string_view text) const {
  std::vector<SearchResult> results;
  const std::vector<Term> wanted = terms(text);
  if (wanted.empty()) return results;
  for (const Indexed& indexed : entries_) {
    SearchResult result{indexed.entry.page,
                        indexed.entry.anchor,
                        indexed.pageName,
                        indexed.title,
                        indexed.entry.isPage(),
                        0,
                        {},
                        {}};
    bool isHit = true;
    for (const Term& term : wanted) {
      Match match = best(indexed, term);
      isHit = match.score > 0;
      // One term without a hit rules the entry out, so more words narrow the results.
      if (!isHit) break;
      result.score += match.score;
      result.marked.merge(match.marked);
      // The first term that has a snippet provides it; later ones add score and marks only.
      if (!result.snippet) result.snippet = std::move(match.snippet);
    }
    if (!isHit) continue;
    // Marks in the title already show why the entry was found.
    if (!result.marked.empty()) result.snippet.reset();
    results.push_back(std::move(result));
  }
  // Stable, so entries with equal scores keep the order of the index. The cut below comes after
  // the sort, or good results at the end would be lost.
  std::stable_sort(results.begin(), results.end(),
                   [](const auto& a, const auto& b) { return a.score > b.score; });
  if (results.size() > SettingsSearch::mostResults) {
    results.erase(results.begin() + SettingsSearch::mostResults, results.end());
  }
  return results;
}

}  // namespace kolva::settings
