#pragma once

// For tests of what the window does with models: an input method in memory, and the packs
// of a scratch folder.

#include <gtest/gtest.h>

#include <memory>

#include "KolvaSettings/logic/fakes/fake_backend.h"
#include "KolvaSettings/logic/models/models_controller.h"
#include "platform/test_folder.h"

namespace kolva::settings {

class ModelsFixture : public testing::Test {
 protected:
  ~ModelsFixture() override { packs_->close(); }

  // First of all.
  void connect(const PackApplication& application) {
    packs_ = std::make_shared<PackController>(
        PackController::Parts{locator_, application, "1.0.0", nullptr, PackTrust::product()});
    models_ = std::make_shared<ModelsController>(
        ModelsController::Parts{model_, packs_, backend_, locator_, true, true, 0.001});
    models_->connect();
  }
  void load() {
    EXPECT_TRUE(run_until_finished(packs_->load()));
    EXPECT_TRUE(run_until_finished(model_->load()));
  }

  const platform::TestFolder folder_;
  std::shared_ptr<FakeBackend> backend_ = std::make_shared<FakeBackend>();
  std::shared_ptr<ConfigModel> model_ = std::make_shared<ConfigModel>(backend_);
  std::shared_ptr<PhraseFolderLocator> locator_ =
      std::make_shared<FixedPhraseFolder>(folder_.path());
  std::shared_ptr<PackController> packs_;
  std::shared_ptr<ModelsController> models_;
};

}  // namespace kolva::settings
