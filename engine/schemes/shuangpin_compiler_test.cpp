/*
 * Checks the codes that an Encoder gives to single syllables, then whole compiles with their
 * reports, all on one small layout. The fixture keeps the layout, the excluded aliases and the
 * last results. Tests change spec_ in place and encode or compile again, so the steps inside a
 * test build on one another.
 */
#include "engine/schemes/shuangpin_compiler.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/schemes/shuangpin_encoder.h"
#include "engine/spelling/spellings_index.h"

namespace mivora {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class ShuangpinCompilerTest : public testing::Test {
 protected:
  ShuangpinCompilerTest() {
    spec_.alphabet = "abcdefghijklmnopqrstuvwxyz";
    spec_.initials = {{"zh", 'v'}, {"ch", 'i'}, {"sh", 'u'}};
    spec_.has_finals = true;
    // Only three finals get keys here; the single vowels and van are filled in by the Encoder
    // constructor.
    spec_.finals = {{"ang", {'h'}}, {"uan", {'r'}}, {"ai", {'l'}}};
  }
  std::vector<std::string> codes(const std::string& syllable) {
    // The constructor copies the finals and builds its tables, so an Encoder kept between calls
    // would miss later changes to them.
    return Encoder(spec_, excluded_).encode(syllable).codes;
  }
  bool compile(const std::vector<std::string>& syllabary,
               SchemeOrigin origin = SchemeOrigin::builtin) {
    // Without this, find() and summary() could still show what an earlier compile reported.
    report_ = {};
    return compile_shuangpin(spec_, syllabary, {origin}, &compiled_, &report_);
  }

  ShuangpinSpec spec_;
  std::set<FinalAlias> excluded_;
  ShuangpinCompiled compiled_;
  SchemeReport report_;
};

TEST_F(ShuangpinCompilerTest, ASyllableIsItsInitialAndItsFinal) {
  EXPECT_THAT(codes("zhang"), ElementsAre("vh"));
  EXPECT_THAT(codes("ju"), ElementsAre("ju", "jv"));
  // After j, uan is typed as van, which has taken over the key r of uan.
  EXPECT_THAT(codes("juan"), ElementsAre("jr"));
  EXPECT_THAT(codes("zhong"), IsEmpty());
  excluded_ = {{"j", "u", "v"}, {"j", "uan", "van"}};
  EXPECT_THAT(codes("ju"), ElementsAre("ju"));
  // With van excluded no alias is left, so uan itself is used and the code stays the same.
  EXPECT_THAT(codes("juan"), ElementsAre("jr"));
  spec_.syllables = {{"zhang", {"zz"}}};
  EXPECT_THAT(codes("zhang"), ElementsAre("zz"));
}

TEST_F(ShuangpinCompilerTest, SyllablesWithoutAnInitialFollowTheLayoutsRule) {
  using enum ZeroInitialMode;
  // With h for ang, the code is ah after its own first letter and oh after zero_key. No final key
  // exists for er, so fixed_key gives it nothing.
  const struct {
    ZeroInitialMode mode;
    std::vector<std::string> a, ai, ang, er;
  } cases[] = {
      {explicit_codes, {}, {}, {}, {}},
      {double_first, {"aa"}, {"ai", "al"}, {"ah"}, {"er"}},
      {first_plus_final, {"aa"}, {"al"}, {"ah"}, {"er"}},
      {fixed_key, {"oa"}, {"ol"}, {"oh"}, {}},
  };
  spec_.zero_key = 'o';
  for (const auto& c : cases) {
    spec_.zero_mode = c.mode;
    EXPECT_EQ(codes("a"), c.a);
    EXPECT_EQ(codes("ai"), c.ai);
    EXPECT_EQ(codes("ang"), c.ang);
    EXPECT_EQ(codes("er"), c.er);
  }
}

TEST_F(ShuangpinCompilerTest, WritesExactLetterAndFuzzySpellings) {
  ASSERT_TRUE(compile({"zhang", "zang", "b", "0"})) << report_.summary();
  SpellingsIndex index;
  ASSERT_TRUE(index.load_from_bytes(compiled_.spellings));
  std::vector<std::string> found;
  for (const auto& match : index.prefix_search("vh", true, 0x3FF)) {
    found.push_back(match.syllable + " " + std::to_string(match.kind));
  }
  // The code of zang itself is zh; under vh it turns up as a fuzzy spelling of zhang.
  EXPECT_THAT(found, ElementsAre("zhang 0", "zang 1"));
  EXPECT_EQ(index.prefix_search("b", false, 0).at(0).kind, kPartialSpelling);
  EXPECT_EQ(compiled_.erhua_key, 'r');
}

TEST_F(ShuangpinCompilerTest, BuiltInLayoutsMissNothing) {
  spec_.zero_key = 'o';
  EXPECT_FALSE(compile({"zhang", "ang"}));
  EXPECT_EQ(report_.summary(), "\n  error scheme.err_missing | 1 | ang");
  EXPECT_THAT(compiled_.spellings, IsEmpty());
  EXPECT_TRUE(compile({"zhang", "ang"}, SchemeOrigin::imported));
  // The fallback joins zero_key o with h, the key of ang.
  EXPECT_THAT(report_.find("scheme.warn_missing")->args, ElementsAre("1", "ang=oh"));
}

TEST_F(ShuangpinCompilerTest, CollisionsAreFoundUnlessExpected) {
  spec_.finals["en"] = {'h'};
  EXPECT_FALSE(compile({"bang", "ben"}));
  EXPECT_THAT(report_.find("scheme.err_collision")->args, ElementsAre("1", "bh=bang/ben"));
  EXPECT_TRUE(compile({"bang", "ben"}, SchemeOrigin::imported));
  spec_.expected_collisions = {{"bh", {"bang", "ben"}}};
  EXPECT_TRUE(compile({"bang", "ben"}));
  spec_.expected_collisions.clear();
  // One syllable in two spellings collides with nothing.
  spec_.finals["ue"] = {'t'};
  // The keys of ve are copied from ue, so both spellings are typed lt.
  EXPECT_TRUE(compile({"lue", "lve"}));
}

TEST_F(ShuangpinCompilerTest, DefaultAliasesGiveWayToSyllables) {
  // This makes jia jv, which is also what the default alias offers for ju.
  spec_.finals["ia"] = {'v'};
  EXPECT_TRUE(compile({"ju", "jia"})) << report_.summary();
  EXPECT_THAT(compiled_.dropped_aliases, ElementsAre("j:u>v"));
  EXPECT_THAT(compiled_.syllable_codes["ju"], ElementsAre("ju"));
}

TEST_F(ShuangpinCompilerTest, UnknownNamesAndCrowdedCodesStopIt) {
  // zang is not in the syllabary below but passes as a fuzzy spelling of zhang, which leaves xyz
  // as the one error.
  spec_.syllables = {{"xyz", {"aa"}}, {"zang", {"zh"}}};
  EXPECT_FALSE(compile({"zhang"}));
  EXPECT_EQ(report_.summary(),
            "\n  error scheme.err_field | /shuangpin/syllables/xyz | not a syllable or a fuzzy "
            "spelling of one");

  spec_.syllables.clear();
  // Two syllables on a code were accepted from an imported layout above, nine are not. The report
  // sorts them, names eight and ends with the full count.
  std::vector<std::string> crowd{"ba", "bo", "pa", "po", "ma", "mo", "da", "ta", "fa"};
  for (const std::string& syllable : crowd) spec_.syllables[syllable] = {"bb"};
  EXPECT_FALSE(compile(crowd, SchemeOrigin::imported));
  EXPECT_THAT(report_.find("scheme.err_collision")->args,
              ElementsAre("1", "bb=ba/bo/da/fa/ma/mo/pa/po … (9)"));
}

}  // namespace
}  // namespace mivora
