#pragma once

// `KolvaIME --selftest`: checks that this installation can type, without a desktop and
// without touching anything of the person's.

#include <optional>
#include <string>

#include "KolvaIME/adapter/bridge_session.h"
#include "KolvaIME/app/product_identity.h"
#include "KolvaIME/selftest/reporter.h"

namespace kolva::SelfTest {

// The exit status: 0 when every check passed, else 1.
int run(const LoadedIdentity& identity, const std::optional<std::string>& dataDirectory);

// Types "nihao" and commits the first candidate.
void typeWord(BridgeSession& session, Reporter& reporter);

}  // namespace kolva::SelfTest
