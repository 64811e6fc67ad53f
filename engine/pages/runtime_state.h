#pragma once

// Everything that the engines of all sessions share. Never changed: a reload
// builds a new one.

#include <memory>

#include "engine/config/config.h"
#include "engine/spelling/pinyin_resource_set.h"

namespace mivora {

class Dict;
class SymbolTable;

struct EngineRuntimeState {
  Config config;
  std::shared_ptr<Dict> pinyin_dict;
  std::shared_ptr<Dict> wubi_dict;  // may be null
  std::shared_ptr<const PinyinResourceSet> full_pinyin;
  std::shared_ptr<const SymbolTable> symbols;          // may be null
  std::shared_ptr<const PinyinResourceSet> shuangpin;  // may be null
  PinyinQueryPolicy query_policy;

  // Null without a pinyin dictionary or full-pinyin resources.
  static std::shared_ptr<const EngineRuntimeState> create(
      const Config& config, std::shared_ptr<Dict> pinyin_dict, std::shared_ptr<Dict> wubi_dict,
      std::shared_ptr<const PinyinResourceSet> full_pinyin,
      std::shared_ptr<const SymbolTable> symbols,
      std::shared_ptr<const PinyinResourceSet> shuangpin);
};

}  // namespace mivora
