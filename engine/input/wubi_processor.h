#pragma once

// Keys of wubi, and the rules by which a fourth or fifth letter commits.

#include <string>

#include "engine/input/processor.h"

namespace mivora {

struct Config;

class WubiProcessor : public IProcessor {
 public:
  ProcessResult process_key(const KeyEvent& key, Context& context) override;
};

namespace WubiInputPolicy {

enum class FifthKey : int32_t {
  none = 0,
  commit_first = 1,  // then the letter starts the next code
  restart = 2,       // the four letters stand for nothing
};

FifthKey fifth_key_action(CompositionScheme scheme, const std::string& input, size_t cursor,
                          const TranslationResult& page, const Config& config, uint32_t vk);

// Four letters with exactly one word.
bool should_auto_commit(CompositionScheme scheme, const std::string& input,
                        const TranslationResult& page, const Config& config);

}  // namespace WubiInputPolicy

}  // namespace mivora
