#include "engine/config/model_providers.h"

#include <gtest/gtest.h>

#include "platform/plugin_barrier.h"

namespace mivora {
namespace {

TEST(ModelProviders, PluginIdsAreLowerCaseNames) {
  for (const std::string& id : {std::string("a"), std::string("abc-1.2_x"), std::string(64, 'a')}) {
    EXPECT_TRUE(valid_plugin_id_syntax(id)) << id;
  }
  for (const std::string& id : {std::string(), std::string("-a"), std::string("A"),
                                std::string("_x"), std::string("a b"), std::string(65, 'a')}) {
    EXPECT_FALSE(valid_plugin_id_syntax(id)) << id;
  }
}

TEST(ModelProviders, APluginServesOnlyWherePluginsRun) {
  Config config;
  config.plugins.enable = true;
  config.plugins.rank = "ranker";
  EXPECT_EQ(configured_provider(ModelScenario::rank, config).plugin, kPluginHostAvailable);
  EXPECT_EQ(vexa_needs(config), (VexaNeeds{!kPluginHostAvailable, true, true}));
  config.plugins.enable = false;
  EXPECT_TRUE(configured_provider(ModelScenario::rank, config).builtin);
  EXPECT_EQ(vexa_needs(config), (VexaNeeds{true, true, true}));
}

TEST(ModelProviders, EachRoleReadsWhatItsModelCanUse) {
  Config config;
  config.context = {2000, 700, 600, 500};
  EXPECT_EQ(role_read_units(config, ContextRole::rank), 512);
  EXPECT_EQ(role_read_units(config, ContextRole::compose), 640);
  EXPECT_EQ(role_read_units(config, ContextRole::next), 512);
  EXPECT_EQ(role_read_units(config, ContextRole::translate), 0);
  EXPECT_EQ(context_read_units(config), 640);
  config.translator = true;
  config.translator_device = "cpu";
  EXPECT_EQ(role_read_units(config, ContextRole::translate), 0);  // into which language?
  config.english_target = "zh";
  EXPECT_EQ(role_read_units(config, ContextRole::translate), 120);

  config.context.rank = 100;
  EXPECT_EQ(role_read_units(config, ContextRole::rank), 150);
  config.vexa.english = false;
  EXPECT_EQ(role_read_units(config, ContextRole::rank), 100);
  config.vexa.enable = false;
  EXPECT_EQ(context_read_units(config), 120);
}

}  // namespace
}  // namespace mivora
