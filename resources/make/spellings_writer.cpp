/*
 * Works out which typed keys may stand for which syllable, and writes one spellings file for each
 * built-in pinyin scheme. Full pinyin comes first: exact spellings, then fuzzy ones derived from
 * them, then bare initials and single letters, all packed into one trie. The syllables read back
 * from that trie are the syllabary from which the shuangpin layouts are compiled, so the full set
 * must be built before any layout.
 */
#include "resources/make/spellings_writer.h"

#include <bit>
#include <map>
#include <string>
#include <string_view>
#include <utility>

#include "engine/schemes/fuzzy_aliases.h"
#include "engine/schemes/shuangpin_encoder.h"
#include "engine/schemes/shuangpin_pack.h"
#include "engine/spelling/pinyin_schemes.h"
#include "engine/spelling/pinyin_segmentor.h"
#include "platform/files.h"

namespace kolva::resources {
namespace {

using mivora::FuzzyAlias;
using mivora::SpellingRecord;

// Weights are natural logarithms, so this halves a spelling's chance, and adding it twice, -1.386,
// leaves a quarter.
constexpr float kSecondChoice = -0.6931472f;  // -ln 2

// Rare, and so missing from the list that splits codes.
constexpr const char* kRareSyllables[] = {"den", "dia", "kei", "tei", "yo"};

// Syllables that are letters themselves need no second record.
constexpr std::string_view kLetters = "bcdfghijklmnpqrstuvwxyz";

// Here spelling and syllable are the same but for the last two, where "lue" and "nue" are typed
// for the syllables written "lve" and "nve".
std::vector<SpellingRecord> exact_spellings() {
  std::vector<SpellingRecord> records;
  for (const std::string_view syllable : mivora::full_pinyin_syllables()) {
    records.push_back({std::string(syllable), std::string(syllable)});
  }
  for (const char* syllable : kRareSyllables) records.push_back({syllable, syllable});
  records.push_back({"lue", "lve"});
  records.push_back({"nue", "nve"});
  return records;
}

// By typed keys and syllable: the way that needs the fewest groups.
using FuzzySpellings = std::map<std::pair<std::string, std::string>, uint16_t>;

// Each bit of `groups` is one fuzzy group that must be on. A way with one bit replaces a way with
// two; between equals the first found stays.
void add(FuzzySpellings& spellings, const std::string& keys, const std::string& syllable,
         uint16_t groups) {
  const auto [known, added] = spellings.try_emplace({keys, syllable}, groups);
  if (!added && std::popcount(groups) < std::popcount(known->second)) known->second = groups;
}

bool write(const std::string& path, const std::vector<uint8_t>& bytes, std::string* error) {
  int problem = 0;
  const std::string_view text(reinterpret_cast<const char*>(bytes.data()), bytes.size());
  if (platform::write_file_atomically(path, text, &problem)) return true;
  *error = path + ": " + platform::error_text(problem);
  return false;
}

// Reads a layout's scheme from its folder and compiles it against the syllabary. `spellings` is
// replaced only when all steps succeed.
bool compile(const std::string& folder, const std::vector<std::string>& syllabary,
             std::vector<uint8_t>* spellings, std::string* error) {
  std::string text;
  if (!mivora::read_scheme_json(folder, &text, error)) return false;
  mivora::SchemeManifest manifest;
  mivora::SchemeReport report;
  mivora::ShuangpinCompiled compiled;
  if (!mivora::parse_scheme_manifest(text, {}, &manifest, &report) ||
      !mivora::compile_shuangpin(manifest.shuangpin, syllabary, {}, &compiled, &report)) {
    *error = folder + report.summary();
    return false;
  }
  *spellings = std::move(compiled.spellings);
  return true;
}

}  // namespace

// The steps build on each other: fuzzy spellings come from the exact ones, and the initials look
// only at the exact ones, which must therefore stay at the front of the list.
std::vector<SpellingRecord> pinyin_spellings() {
  std::vector<SpellingRecord> records = exact_spellings();
  FuzzySpellings fuzzy;
  for (const SpellingRecord& exact : records) {
    for (const FuzzyAlias& one : mivora::fuzzy_aliases_of(exact.spelling)) {
      add(fuzzy, one.spelling, exact.text, one.flag);
      for (const FuzzyAlias& two : mivora::fuzzy_aliases_of(one.spelling)) {
        // A second step of the same group is left out: it would need no further flag and could
        // lead straight back. Two different groups are joined, and both must be on.
        if (two.flag != one.flag) add(fuzzy, two.spelling, exact.text, one.flag | two.flag);
      }
    }
  }
  // A pair that is already exact must not come again as a fuzzy one with a lower weight.
  for (const SpellingRecord& exact : records) fuzzy.erase({exact.spelling, exact.text});

  // Taken before the list grows, so that the loop over initials does not run into fuzzy or partial
  // records.
  const size_t exact_count = records.size();
  for (const auto& [spelling, groups] : fuzzy) {
    // One group costs one halving, two groups cost two.
    records.push_back({spelling.first, spelling.second, mivora::kFuzzySpelling, groups,
                       kSecondChoice * static_cast<float>(std::popcount(groups))});
  }
  for (const std::string_view initial : mivora::kStandardInitials) {
    for (size_t i = 0; i < exact_count; ++i) {
      // A copy, because push_back may move the records while the syllable is still in use.
      const std::string syllable = records[i].text;
      // Skips "lue" for "lve", so that the second spelling does not pair the initial with the same
      // syllable again.
      if (records[i].spelling != syllable || !syllable.starts_with(initial)) continue;
      records.push_back(
          {std::string(initial), syllable, mivora::kPartialSpelling, 0, kSecondChoice});
    }
  }
  // The letter stands for itself here, as its own text, so a lone consonant has a reading even
  // where it begins no syllable.
  for (const char letter : kLetters) {
    const std::string text(1, letter);
    records.push_back({text, text, mivora::kPartialSpelling, 0, kSecondChoice});
  }
  return records;
}

bool write_spellings(const std::string& data_folder, std::string* error) {
  const std::string data = data_folder + "/";
  const std::vector<uint8_t> pinyin = mivora::serialize_spellings_trie(pinyin_spellings());
  std::vector<std::string> syllabary;
  if (!mivora::read_spellings_syllables(pinyin.data(), pinyin.size(), &syllabary)) {
    *error = "the spellings of full pinyin do not fit their file";
    return false;
  }
  for (const mivora::PinyinSchemeDescriptor& scheme : mivora::built_in_pinyin_schemes()) {
    // Full pinyin keeps this copy; a shuangpin layout overwrites it with its own.
    std::vector<uint8_t> spellings = pinyin;
    if (scheme.kind == mivora::PinyinSchemeKind::shuangpin) {
      const std::string folder = data + "schemes/shuangpin/" + std::string(scheme.id);
      // A layout without a folder is passed over, and the manifest counts its file as optional. A
      // folder that is there but does not compile ends the run, and files written before it stay.
      if (!platform::directory_exists(folder)) continue;
      if (!compile(folder, syllabary, &spellings, error)) return false;
    }
    if (!write(data + std::string(scheme.spellings_file), spellings, error)) return false;
  }
  return true;
}

}  // namespace kolva::resources
