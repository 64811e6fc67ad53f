/*
 * Loads identities from a Bundle made by hand, first complete and then with gaps, so no file is
 * read.
 */
#include "KolvaIME/app/product_identity.h"

#include <gtest/gtest.h>

namespace kolva {
namespace {

TEST(ProductIdentity, NamesTheFirstMissingKey) {
  Bundle bundle{"/app/",
                {{"CFBundleIdentifier", "org.example"},
                 {"InputMethodConnectionName", "connection"},
                 {"KolvaAppSupportDir", "support"},
                 {"KolvaDataSubdir", "data"}}};
  const auto identity = std::get<ProductIdentity>(ProductIdentity::load(bundle));
  EXPECT_EQ(identity.displayName, "org.example");
  EXPECT_EQ(identity.controlChannel, std::nullopt);

  // Two keys fail now, one empty and one absent; the empty one stands earlier in the table and is
  // named.
  bundle.info["KolvaAppSupportDir"] = "";
  bundle.info.erase("KolvaDataSubdir");
  const auto error = std::get<IdentityError>(ProductIdentity::load(bundle));
  EXPECT_EQ(error.description(), "Info.plist key KolvaAppSupportDir is missing");
}

}  // namespace
}  // namespace kolva
