/*
 * Checks that the resources for one configuration belong together and bundles them into a single
 * shared state, or returns null when they do not. The checks come before the allocation and the
 * moves, so a refused call builds nothing. Callers get a pointer to const, which lets several
 * holders share the same state.
 */
#include "engine/pages/runtime_state.h"

#include <utility>

#include "engine/dict/dict.h"
#include "engine/spelling/pinyin_schemes.h"

namespace mivora {
namespace {

bool is_usable(const Dict& dict, UserDictKind kind) {
  return dict.is_open() && dict.kind() == kind;
}

bool is_usable_shuangpin(const PinyinResourceSet& set) {
  return set.kind() == PinyinSchemeKind::shuangpin && set.index().has_spellings();
}

}  // namespace

std::shared_ptr<const EngineRuntimeState> EngineRuntimeState::create(
    const Config& config, std::shared_ptr<Dict> pinyin_dict, std::shared_ptr<Dict> wubi_dict,
    std::shared_ptr<const PinyinResourceSet> full_pinyin,
    std::shared_ptr<const SymbolTable> symbols,
    std::shared_ptr<const PinyinResourceSet> shuangpin) {
  const PinyinSchemeDescriptor& scheme = resolve_pinyin_scheme(config.pinyin_scheme);
  // An optional resource may be null, but one that is given must fit: a closed wubi dictionary
  // refuses the whole call instead of being left out.
  if (!pinyin_dict || !is_usable(*pinyin_dict, UserDictKind::pinyin) || !full_pinyin ||
      full_pinyin->name() != scheme.id || full_pinyin->kind() != scheme.kind ||
      (scheme.kind == PinyinSchemeKind::shuangpin && !is_usable_shuangpin(*full_pinyin)) ||
      (wubi_dict && !is_usable(*wubi_dict, UserDictKind::wubi)) ||
      (shuangpin && !is_usable_shuangpin(*shuangpin))) {
    return nullptr;
  }
  auto state = std::make_shared<EngineRuntimeState>();
  state->config = config;
  // The resolved id replaces the configured name, so the stored config agrees with
  // `full_pinyin->name()`, which was checked against the same id.
  state->config.pinyin_scheme = scheme.id;
  state->pinyin_dict = std::move(pinyin_dict);
  state->wubi_dict = std::move(wubi_dict);
  state->full_pinyin = std::move(full_pinyin);
  state->symbols = std::move(symbols);
  state->shuangpin = std::move(shuangpin);
  if (config.fuzzy_pinyin && config.fuzzy_groups != 0) {
    state->query_policy = {true, config.fuzzy_groups};
  }
  return state;
}

}  // namespace mivora
