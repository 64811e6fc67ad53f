// The spellings of full pinyin, and the shuangpin layouts made from them.

#include "resources/make/spellings_writer.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <random>

#include "engine/schemes/shuangpin_pack.h"
#include "engine/spelling/pinyin_schemes.h"

namespace kolva::resources {
namespace {

using namespace mivora;
using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Not;
using testing::SizeIs;

const std::string kData = KOLVA_TEST_DATA "/";

// Keeps only the matches that use up all of `keys` and are exactly of the asked kind, so a
// syllable that ends earlier does not count. Fuzzy search is on only when `groups` has a bit set.
std::vector<std::string> spelled(const PinyinResourceSet& set, std::string_view keys,
                                 uint32_t kind = kExactSpelling, uint16_t groups = 0) {
  std::vector<std::string> syllables;
  for (const SpellingMatch& match : set.prefix_search(keys, groups != 0, groups)) {
    if (match.end == keys.size() && match.kind == kind) syllables.push_back(match.syllable);
  }
  return syllables;
}

// An exact match gives the syllable in its stored form, which may differ from the keys: "lue"
// comes back as "lve".
TEST(PinyinSpellings, HoldWhatPeopleType) {
  const auto set = PinyinResourceSet::create("full_pinyin", PinyinSchemeKind::full_pinyin,
                                             kData + "pinyin.spellings.bin",
                                             PinyinSpellingRequirement::required);
  ASSERT_TRUE(set);
  EXPECT_THAT(spelled(*set, "lue"), ElementsAre("lve"));
  EXPECT_THAT(spelled(*set, "kei"), ElementsAre("kei"));
  EXPECT_THAT(spelled(*set, "lo"), IsEmpty());
  EXPECT_THAT(spelled(*set, "zh", kPartialSpelling), Contains("zhang"));
  EXPECT_THAT(spelled(*set, "z", kPartialSpelling), testing::IsSupersetOf({"zhang", "zi", "z"}));
  // The group bits combine. With 0x01 "zan" reaches only "zhan"; with 0x10 added it also reaches
  // "zang", and "zhang", which takes both changes at once.
  EXPECT_THAT(spelled(*set, "zan", kFuzzySpelling, 0x11),
              testing::UnorderedElementsAre("zang", "zhan", "zhang"));
  EXPECT_THAT(spelled(*set, "zan", kFuzzySpelling, 0x01), ElementsAre("zhan"));
}

class ShuangpinLayouts : public testing::Test {
 protected:
  // A constructor cannot use ASSERT_TRUE, which returns from the function, so a failed read is
  // noted here and the test still runs.
  ShuangpinLayouts() {
    EXPECT_TRUE(read_syllabary_file(kData + "pinyin.spellings.bin", &syllabary_));
  }
  // Only notes an error. The caller has to assert that the result is not null before using it.
  std::shared_ptr<const PinyinResourceSet> load(std::string_view reference) {
    const auto result = load_shuangpin_pack(reference, roots_, syllabary_);
    EXPECT_EQ(result.error, "");
    return result.resources;
  }
  const SchemeRoots roots_{kData + "schemes/shuangpin", {}};
  std::vector<std::string> syllabary_;
};

TEST_F(ShuangpinLayouts, EveryOneTypesEverySyllable) {
  // Each layout is tried in two ways: its pack is compiled afresh from the JSON, then the
  // spellings file already made for it is loaded and used.
  for (const PinyinSchemeDescriptor& scheme : built_in_pinyin_schemes()) {
    // Nobody has published the key map of Shoudao.
    if (scheme.kind != PinyinSchemeKind::shuangpin || scheme.id == "shoudao_shuangpin") continue;
    std::string text, error;
    // Without the text there is nothing to parse, so this ends the whole test; the EXPECT lines
    // below let the other layouts have their turn.
    ASSERT_TRUE(read_scheme_json(roots_.builtin + "/" + std::string(scheme.id), &text, &error));
    SchemeManifest manifest;
    SchemeReport report;
    ShuangpinCompiled compiled;
    EXPECT_TRUE(
        parse_scheme_manifest(text, {.folder_id = std::string(scheme.id)}, &manifest, &report));
    EXPECT_TRUE(compile_shuangpin(manifest.shuangpin, syllabary_, {}, &compiled, &report));
    // Dropped aliases and warnings are asked for one by one, because the checks of the return
    // values above do not mention them.
    EXPECT_THAT(compiled.dropped_aliases, IsEmpty());
    EXPECT_EQ(report.find("scheme.warn_example"), nullptr);
    EXPECT_EQ(report.find("scheme.warn_unused"), nullptr) << report.summary();

    const auto set = PinyinResourceSet::create(std::string(scheme.id), scheme.kind,
                                               kData + std::string(scheme.spellings_file),
                                               PinyinSpellingRequirement::required);
    ASSERT_TRUE(set) << scheme.id;
    // The sample keys differ from layout to layout, but have to give the same two syllables in the
    // best path.
    const auto result = set->segment(scheme.sample_keys, nullptr, {.with_details = true});
    ASSERT_THAT(result.paths, Not(IsEmpty()));
    EXPECT_THAT(result.paths[0].syllables, ElementsAre("ni", "hao")) << scheme.id;
  }
}

// A pack that a user brings along may hold anything.
TEST_F(ShuangpinLayouts, DamagedPacksAreReportedOrLoad) {
  std::string good, error;
  ASSERT_TRUE(read_scheme_json(roots_.builtin + "/microsoft_shuangpin", &good, &error));
  // A fixed seed gives the same 500 damaged texts in every run, so a failure can be repeated.
  std::mt19937 random(5);
  for (int round = 0; round < 500; ++round) {
    std::string text = good;
    // Rounds 0, 1 and 2 overwrite one, two and three bytes, then it starts over. The 13 characters
    // are mostly JSON punctuation, and 0xFF can never occur in valid UTF-8.
    for (int i = 0; i < 1 + round % 3; ++i) {
      text[random() % text.size()] = "abz;\"[]{},:0\xFF"[random() % 13];
    }
    SchemeManifest manifest;
    SchemeReport report;
    ShuangpinCompiled compiled;
    // The compiler sees only manifests that were parsed. After that there are two good endings:
    // spellings that load, or a failure with at least one error in the report. A silent failure is
    // what this catches.
    if (parse_scheme_manifest(text, {SchemeOrigin::imported}, &manifest, &report) &&
        compile_shuangpin(manifest.shuangpin, syllabary_, {SchemeOrigin::imported}, &compiled,
                          &report)) {
      EXPECT_TRUE(SpellingsIndex().load_from_bytes(compiled.spellings));
    } else {
      EXPECT_GT(report.error_count, 0u);
    }
  }
}

// Two keys make a syllable, so "nihc" splits into "ni" and "hc". Both "jv" and "ju" have to give
// "ju", and "ah" shows a syllable without an initial.
TEST_F(ShuangpinLayouts, XiaoheKeys) {
  const auto set = load("xiaohe_shuangpin");
  ASSERT_TRUE(set);
  EXPECT_THAT(spelled(*set, "vl"), ElementsAre("zhuang"));
  EXPECT_THAT(spelled(*set, "jv"), ElementsAre("ju"));
  EXPECT_THAT(spelled(*set, "ju"), ElementsAre("ju"));
  EXPECT_THAT(spelled(*set, "ah"), ElementsAre("ang"));
  EXPECT_THAT(set->segment("nihc", nullptr, {}).paths[0].syllables, ElementsAre("ni", "hao"));
}

// The semicolon is a typing key in this layout, so the pack has to say so besides resolving "x;".
TEST_F(ShuangpinLayouts, MicrosoftTypesIngWithASemicolon) {
  const auto set = load("microsoft_shuangpin");
  ASSERT_TRUE(set);
  EXPECT_TRUE(set->pack_info()->uses_semicolon);
  EXPECT_THAT(spelled(*set, "x;"), ElementsAre("xing"));
  EXPECT_THAT(spelled(*set, "or"), ElementsAre("er"));
  EXPECT_THAT(spelled(*set, "lv"), ElementsAre("lve"));
}

}  // namespace
}  // namespace kolva::resources
