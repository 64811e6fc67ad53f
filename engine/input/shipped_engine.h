#pragma once

// For benchmarks: an engine over the dictionaries that people get.

#include <chrono>
#include <memory>

#include "engine/dict/dict.h"
#include "engine/input/engine.h"
#include "engine/symbols/symbol_table.h"
#include "platform/data_folders.h"

namespace mivora {

// False without dictionaries. The engine learns nothing, so that every run is the same.
inline bool start_shipped_engine(Engine& engine) {
  set_data_dir(KOLVA_TEST_DATA);
  auto pinyin = std::make_shared<Dict>(UserDictKind::pinyin);
  auto wubi = std::make_shared<Dict>(UserDictKind::wubi);
  auto symbols = std::make_shared<SymbolTable>();
  if (!pinyin->open_dict(KOLVA_TEST_DATA "/pinyin.dict.bin") ||
      !wubi->open_wubi_dict(KOLVA_TEST_DATA "/wubi86.dict.bin",
                            KOLVA_TEST_DATA "/wubi86.prefix.bin") ||
      !symbols->load(KOLVA_TEST_DATA "/symbols.json")) {
    return false;
  }
  const bool started = engine.initialize(EngineRuntimeState::create(
      {}, pinyin, wubi,
      PinyinResourceSet::create("full_pinyin", PinyinSchemeKind::full_pinyin,
                                KOLVA_TEST_DATA "/pinyin.spellings.bin",
                                PinyinSpellingRequirement::required),
      symbols, nullptr));
  engine.set_partial_capability(true);
  engine.set_private_input(true);
  return started;
}

// Microseconds of one key; its release is not counted.
inline double press_timed(Engine& engine, uint32_t vk) {
  using Clock = std::chrono::steady_clock;
  engine.process_key({vk, 0, true});
  const auto before = Clock::now();
  engine.process_key({vk, 0, false});
  return std::chrono::duration<double, std::micro>(Clock::now() - before).count();
}

}  // namespace mivora
