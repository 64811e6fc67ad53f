/*
 * Gives each test a service that is configured but not yet started. `SetUp` fills the data folder
 * and the configuration; a test may still change the configuration before it calls `start()`, and
 * opens sessions after that.
 */
#pragma once

// For tests: a service over a small data folder, as the application uses it.

#include "bridge/kvb_service.h"
#include "engine/config/config.h"
#include "service/test_service.h"

namespace kvb {

class BridgeTest : public testing::Test {
 protected:
  void SetUp() override {
    make_test_data(data_.path());
    configuration_.dataDirectory = data_.path();
    configuration_.userDataDirectory = user_.path();
    configuration_.runsBackgroundWorkers = false;
  }

  void start() {
    KVBError error;
    // A failed assertion leaves only this function; the test itself goes on.
    ASSERT_TRUE(service_->startWithConfiguration(configuration_, &error)) << error.message;
  }
  std::shared_ptr<KVBSession> session() const {
    return service_->createSessionWithCapabilities(mivora::kClientCapabilityMask);
  }

  // Small letters, digits and spaces.
  static KVBKeyResult type(KVBSession& session, std::string_view text) {
    KVBKeyResult result;
    for (const char c : text) {
      // Letters are sent as capitals, so 'a' becomes 65; digits and spaces go as they are.
      const auto key = static_cast<uint32_t>(c >= 'a' && c <= 'z' ? c - 'a' + 'A' : c);
      // Taken before the key goes down, so that press and release are sent with the same state.
      const bool composing = result.composing;
      result = session.processKeyCode(key, 0, false, composing, 9, composing);
      // The release's result is dropped: the caller gets that of the last press, or a default one
      // for an empty text.
      session.processKeyCode(key, 0, true, composing, 9, composing);
    }
    return result;
  }

  kolva::platform::TestFolder data_;
  kolva::platform::TestFolder user_;
  KVBServiceConfiguration configuration_;
  // Declared after the folders and so let go before they are.
  std::shared_ptr<KVBService> service_ = std::make_shared<KVBService>();
};

}  // namespace kvb
