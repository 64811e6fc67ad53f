#pragma once

// `KolvaIME --selftest-lifecycle`: starts the whole input method in a second process,
// types there, ends it, and looks at what it left behind.

#include <optional>
#include <string>

#include "KolvaIME/app/product_identity.h"

namespace kolva::SelfTestLifecycle {

// The exit status: 0 when every check passed, else 1. `program` is started with
// `--lifecycle-child`.
int run(const LoadedIdentity& identity, const std::optional<std::string>& dataDirectory,
        const std::string& program);

// The second process: the real application, but for the input-method bus.
int runChild(const ProductIdentity& identity, const std::optional<std::string>& dataDirectory,
             int argc, char** argv);

}  // namespace kolva::SelfTestLifecycle
