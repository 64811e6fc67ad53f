#pragma once

// Starts of the engine that fail, are tried again, and are told to the person.

#include <string>

#include "KolvaIME/app/product_identity.h"
#include "KolvaIME/selftest/reporter.h"

namespace kolva::SelfTest {

// `dataDirectory` has all data files.
void checkStartRetry(Reporter& reporter, const ProductIdentity& identity,
                     const std::string& dataDirectory);
void checkLostEngine(Reporter& reporter, const ProductIdentity& identity,
                     const std::string& dataDirectory);
void checkMenuStates(Reporter& reporter, const ProductIdentity& identity,
                     const std::string& dataDirectory);
void checkStartFailureLanguage(Reporter& reporter, const ProductIdentity& identity,
                               const std::string& dataDirectory);

}  // namespace kolva::SelfTest
