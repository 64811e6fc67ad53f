/*
 * Loads small hand-written packs from a temporary folder and checks which layout comes back, with
 * what error text and under what key. The fixture puts a valid Xiaohe into the builtin root before
 * a test body runs, so a failed request has something to fall back on unless the test deletes it.
 * Further packs go under the user root, which the custom: references name. The expected error
 * texts are spelled out here, so rewording a message in the loader means changing them too.
 */
#include "engine/schemes/shuangpin_pack.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>

#include "platform/files.h"
#include "platform/test_folder.h"

namespace mivora {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

class ShuangpinPackTest : public testing::Test {
 protected:
  ShuangpinPackTest() { write(roots_.builtin, "xiaohe_shuangpin", kLayout); }

  // ASSERT_TRUE returns from this helper alone: a failed write marks the test as failed, but the
  // test body still runs on.
  static void write(const std::string& root, const std::string& id, const std::string& text) {
    ASSERT_TRUE(kolva::platform::create_directories(root + "/" + id));
    ASSERT_TRUE(kolva::platform::write_file_atomically(root + "/" + id + "/scheme.json", text));
  }
  ShuangpinLoadResult load(std::string_view reference) {
    return load_shuangpin_pack(reference, roots_, {"ni", "hao"});
  }

  static constexpr char kLayout[] = R"({"schema_version": 1, "kind": "shuangpin", "name": "小鹤",
      "shuangpin": {"alphabet": "nihcr", "syllables": {"ni": "ni", "hao": "hc"}}})";

  // roots_ is built from folder_, and members are initialized in the order of declaration, so
  // folder_ has to stay first.
  kolva::platform::TestFolder folder_;
  const SchemeRoots roots_{folder_ / "builtin", folder_ / "user"};
};

TEST_F(ShuangpinPackTest, LoadsTheLayoutOfTheSettings) {
  write(roots_.user, "abc", kLayout);
  const auto result = load("custom:abc");
  EXPECT_EQ(result.error, "");
  ASSERT_TRUE(result.resources);
  EXPECT_FALSE(result.fell_back);
  EXPECT_EQ(result.resources->name(), "custom:abc");
  EXPECT_EQ(result.resources->pack_info()->pack_key, shuangpin_pack_key({true, "abc"}, roots_));
  // The keys split into ni for "ni" and hc for "hao", which is the single reading this layout
  // allows.
  EXPECT_EQ(result.resources->segment("nihc", nullptr, {}).paths.size(), 1u);
}

TEST_F(ShuangpinPackTest, FallsBackToXiaoheAndSaysWhy) {
  write(roots_.user, "code", R"({"schema_version": 1, "kind": "aux_code", "name": "x", "aux_code":
      {"alphabet": "a", "max_code_len": 1, "data": "chars.tsv"}})");
  // This pack is valid in itself, so the link is the one reason left to refuse it.
  write(folder_ / "elsewhere", "linked", kLayout);
  std::filesystem::create_symlink(folder_ / "elsewhere/linked", roots_.user + "/linked");
  const struct {
    const char* reference;
    std::string error;
  } cases[] = {
      {"custom:abc", "scheme.err_not_package: no folder " + roots_.user + "/abc"},
      {"custom:", "scheme.err_field: not a scheme id"},
      {"custom:code", "scheme.err_field: kind is not shuangpin"},
      {"custom:linked", "scheme.err_not_package: the folder is a link"},
  };
  for (const auto& c : cases) {
    const auto result = load(c.reference);
    EXPECT_EQ(result.error, c.error);
    EXPECT_TRUE(result.fell_back);
    ASSERT_TRUE(result.resources);
    EXPECT_EQ(result.resources->name(), "xiaohe_shuangpin");
    EXPECT_EQ(result.resources->pack_info()->requested, c.reference);
  }
}

TEST_F(ShuangpinPackTest, WithoutXiaoheNothingLoads) {
  // The folder stays, which is why the error speaks of a missing scheme.json and not of a missing
  // folder.
  std::filesystem::remove(roots_.builtin + "/xiaohe_shuangpin/scheme.json");
  auto result = load("xiaohe_shuangpin");
  EXPECT_EQ(result.error, "scheme.err_not_package: no scheme.json");
  EXPECT_FALSE(result.resources || result.fell_back);
  result = load("custom:abc");
  EXPECT_THAT(result.error, HasSubstr("; default: scheme.err_not_package: no scheme.json"));
  EXPECT_FALSE(result.resources || result.fell_back);
}

TEST_F(ShuangpinPackTest, TheKeyFollowsTheFile) {
  const SchemeRef xiaohe{false, "xiaohe_shuangpin"};
  const std::string path = roots_.builtin + "/xiaohe_shuangpin/scheme.json";
  ASSERT_TRUE(kolva::platform::set_modification_time(path, 1000));
  const std::string key = shuangpin_pack_key(xiaohe, roots_);
  EXPECT_THAT(key, StartsWith("xiaohe_shuangpin|" + roots_.builtin + "/xiaohe_shuangpin|"));
  EXPECT_THAT(key, testing::EndsWith("|c2"));

  std::string text = kLayout;
  // The text keeps its length and the time is put back below, so neither size nor time gives the
  // change away: the key has to follow the contents.
  text.replace(text.find("hc"), 2, "hi");
  write(roots_.builtin, xiaohe.id, text);
  ASSERT_TRUE(kolva::platform::set_modification_time(path, 1000));
  EXPECT_NE(shuangpin_pack_key(xiaohe, roots_), key);
  EXPECT_EQ(shuangpin_pack_key({true, "missing"}, roots_), "");
}

}  // namespace
}  // namespace mivora
