#pragma once

// Words that are likely to come next, offered after a commit while nothing is
// composed.

#include <string>

#include "engine/pages/context.h"

namespace mivora {

// Whether this commit is worth asking for the words behind it.
bool commit_brings_next_words(const std::string& text, CommitSource source, bool chinese);

}  // namespace mivora
