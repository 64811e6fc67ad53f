/*
 * Loads code tables from real files in a temporary folder and checks which file wins and which
 * error the table carries. The fixture lays out a user, a data and an imported root, and each test
 * writes its files there before calling load_scheme(), load() or find_aux_data_file(). Files
 * written earlier in a test stay in place, so later expectations build on them. The first test
 * instead reads the shipped data, with the other two roots empty.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>

#include "engine/aux/aux_code_table.h"
#include "platform/files.h"
#include "platform/sha256.h"
#include "platform/test_folder.h"

namespace mivora {
namespace {

using kolva::platform::write_file_atomically;
using testing::ElementsAre;
using testing::HasSubstr;

class AuxCodeFilesTest : public testing::Test {
 protected:
  AuxCodeFilesTest() {
    for (const std::string& folder : {roots_.user_folder, roots_.data_folder, imported_}) {
      kolva::platform::create_directories(folder);
    }
  }

  // The extra text lands inside the "aux_code" object, after "data", so it must start with a
  // comma; the two braces then close both objects.
  static std::string manifest(const std::string& extra) {
    return R"({"schema_version": 1, "kind": "aux_code", "name": "码", "version": "12",
        "aux_code": {"alphabet": "abcd", "max_code_len": 2, "data": "chars.tsv")" +
           extra + "}}";
  }

  std::string current_file(const std::string& folder) {
    // Reset first, so that a version left by the previous case cannot pass for this one's.
    version_ = 0;
    const std::string path = find_aux_data_file(folder, &version_);
    return path.empty() ? "" : std::filesystem::path(path).filename().string();
  }

  // Members are initialised in the order of their declaration: roots_ needs folder_, and imported_
  // needs roots_. The constructor body then creates the folders.
  kolva::platform::TestFolder folder_;
  const AuxPackRoots roots_{folder_ / "user", folder_ / "data", folder_ / "imported"};
  const std::string imported_ = roots_.imported_folder + "/abc";
  int32_t version_ = 0;
};

TEST_F(AuxCodeFilesTest, ShippedSchemesLoad) {
  const AuxPackRoots shipped{"", KOLVA_TEST_DATA "/auxcode", ""};
  const struct {
    const char* scheme;
    const char* code;
  } cases[] = {{"components", "nz"}, {"wubi", "vbg"}, {"strokes", "zphzsh"}};
  for (const auto& c : cases) {
    const auto table = AuxCodeTable::load_scheme(c.scheme, shipped);
    EXPECT_EQ(table->error, "") << c.scheme;
    EXPECT_TRUE(table->ready_for(c.scheme)) << c.scheme;
    EXPECT_THAT(table->codes(U'好', table->scheme), ElementsAre(c.code));
    EXPECT_GT(table->size(table->scheme), 8000u) << c.scheme;
  }
}

TEST_F(AuxCodeFilesTest, PicksTheCurrentDataFile) {
  const std::string& folder = roots_.data_folder;
  EXPECT_EQ(current_file(folder), "");
  // Only v3 and v12 are valid. The others have no digits, a version below one, ten digits and a
  // minus sign.
  for (const char* name : {"aux_chars.v3.tsv", "aux_chars.v12.tsv", "aux_chars.v.tsv",
                           "aux_chars.v0.tsv", "aux_chars.v1234567890.tsv", "aux_chars.v-9.tsv"}) {
    write_file_atomically(folder + "/" + name, "");
  }
  // Where 12 is expected, state.json is of no use and the highest number wins. Version 4 does not
  // exist, "../x" is no data file name and hides the version 3 beside it, and 1000000000 is one
  // more than the largest allowed.
  const struct {
    const char* state;
    int32_t version;
  } cases[] = {
      {R"({"file": "aux_chars.v3.tsv"})", 3},
      {R"({"version": 3})", 3},
      {R"({"file": "aux_chars.v4.tsv"})", 12},
      {R"({"file": "../x", "version": 3})", 12},
      {R"({"version": 2.5})", 12},
      {R"({"version": 1000000000})", 12},
      {R"({"version": 0})", 12},
      {"[", 12},
  };
  for (const auto& c : cases) {
    write_file_atomically(folder + "/state.json", c.state);
    EXPECT_EQ(current_file(folder), aux_data_file_name(c.version)) << c.state;
    EXPECT_EQ(version_, c.version) << c.state;
  }
}

TEST_F(AuxCodeFilesTest, CombinedDataServesBuiltInSchemes) {
  // The columns after the character are components, then wubi, so "data" is a four-letter wubi
  // code here.
  write_file_atomically(roots_.data_folder + "/aux_chars.v9.tsv", "中\tkk\tdata\n");
  EXPECT_THAT(AuxCodeTable::load_scheme("wubi", roots_)->codes(U'中', AuxScheme::wubi),
              ElementsAre("data"));
  // Version 2 in the user folder replaces version 9 in the data folder altogether, so "data" is
  // gone from the result below. The supplement's k comes after khk from the base.
  write_file_atomically(roots_.user_folder + "/aux_chars.v2.tsv", "中\tkk\tkhk\n");
  write_file_atomically(roots_.user_folder + "/aux_user.wubi.tsv", "中\tk\n");

  const auto table = AuxCodeTable::load_scheme("wubi", roots_);
  EXPECT_TRUE(table->ready_for("wubi"));
  // The base has kk for components, but a table loaded for wubi answers for wubi alone.
  EXPECT_FALSE(table->ready_for("components"));
  EXPECT_EQ(table->version, 2);
  EXPECT_THAT(table->codes(U'中', AuxScheme::wubi), ElementsAre("khk", "k"));

  // A folder in a supplement's place is passed over; an unreadable data file is not.
  kolva::platform::create_directory(roots_.user_folder + "/aux_user.tsv");
  EXPECT_TRUE(AuxCodeTable::load(roots_.user_folder, roots_.data_folder));
  // One byte over the limit for data files. load() answers null, which load_scheme() turns into an
  // error in its table.
  std::filesystem::resize_file(roots_.user_folder + "/aux_user.wubi.tsv", (64 << 20) + 1);
  EXPECT_FALSE(AuxCodeTable::load(roots_.user_folder, roots_.data_folder));
  EXPECT_EQ(AuxCodeTable::load_scheme("wubi", roots_)->error, "scheme.err_load_failed");
}

TEST_F(AuxCodeFilesTest, ImportedPackWithSupplement) {
  write_file_atomically(imported_ + "/scheme.json", manifest(""));
  write_file_atomically(imported_ + "/chars.tsv", "中\tab,c\n");
  // The supplement takes c away and adds d, leaving ab and d. The keys xyz are outside the
  // manifest's alphabet, so that row is skipped, and the table's error stays empty.
  write_file_atomically(roots_.user_folder + "/aux_user.custom_abc.tsv", "中\t-c,d\n国\txyz\n");
  const auto table = AuxCodeTable::load_scheme("custom:abc", roots_);
  EXPECT_EQ(table->error, "");
  EXPECT_EQ(table->version, 12);
  EXPECT_EQ(table->max_code_len, 2u);
  EXPECT_THAT(table->codes(U'中', AuxScheme::pack), ElementsAre("ab", "d"));
  EXPECT_TRUE(table->ready_for("custom:abc"));
  // Both names stand for an imported scheme, so only comparing the full text tells them apart.
  EXPECT_FALSE(table->ready_for("custom:abd"));
  EXPECT_THAT(aux_pack_folders("custom:abc", roots_),
              ElementsAre(roots_.user_folder, roots_.data_folder, imported_));
}

TEST_F(AuxCodeFilesTest, FailuresAreTheTablesError) {
  // Expects in each case that the table is not ready, including those where its error is empty.
  const auto error = [this](const char* scheme) {
    const auto table = AuxCodeTable::load_scheme(scheme, roots_);
    EXPECT_FALSE(table->ready_for(scheme));
    return table->error;
  };
  EXPECT_EQ(error("mycodes"), "scheme.err_load_failed: no such built-in scheme");
  EXPECT_EQ(error("custom:My Codes"), "scheme.err_field: not a scheme id");
  EXPECT_EQ(error("custom:gone"), "scheme.err_load_failed: the imported scheme is not there");
  // Neither a manifest nor combined data exists yet: the table is empty, yet nothing has failed.
  EXPECT_EQ(error("wubi"), "");  // without any data
  EXPECT_EQ(error("user"), "");
  EXPECT_EQ(AuxCodeTable::load_scheme("user", roots_)->max_code_len, 6u);

  write_file_atomically(imported_ + "/scheme.json", manifest(""));
  EXPECT_EQ(error("custom:abc"), "scheme.err_load_failed: chars.tsv is not there");
  write_file_atomically(imported_ + "/chars.tsv", "# empty\n");
  EXPECT_THAT(error("custom:abc"), HasSubstr("scheme.err_no_rows"));

  // The manifest behind the link is a plain file; it is refused because the folder that holds it
  // is a link.
  std::filesystem::create_directory_symlink(imported_, roots_.imported_folder + "/linked");
  EXPECT_EQ(error("custom:linked"), "scheme.err_not_package: the folder is a link");
  // The real manifest moves away and a link takes its place, so the content could still be
  // reached, but the link itself is refused.
  std::filesystem::rename(imported_ + "/scheme.json", folder_ / "elsewhere");
  std::filesystem::create_symlink(folder_ / "elsewhere", imported_ + "/scheme.json");
  EXPECT_EQ(error("custom:abc"), "scheme.err_not_package: not a plain file");

  // The hash belongs to the row with ab. The row with ac written below is just as well formed, so
  // only the hash can tell that it is the wrong data.
  const std::string hash = kolva::platform::sha256_hex(std::string_view("中\tab\n"));
  write_file_atomically(roots_.data_folder + "/wubi.scheme.json",
                        manifest(R"(, "data_sha256": ")" + hash + '"'));
  write_file_atomically(roots_.data_folder + "/wubi.chars.tsv", "中\tac\n");
  EXPECT_THAT(error("wubi"), HasSubstr("scheme.err_hash"));
  write_file_atomically(roots_.data_folder + "/wubi.chars.tsv", "中\tab\n");
  EXPECT_TRUE(AuxCodeTable::load_scheme("wubi", roots_)->ready_for("wubi"));
}

}  // namespace
}  // namespace mivora
