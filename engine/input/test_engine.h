/*
 * Builds a complete engine from words given by the test and feeds it key strokes. start() writes
 * the words to dictionary files in folder_, opens them and initializes engine_ with state(); call
 * it before press() or type(). type() turns characters into keys for press(), which gathers
 * committed text in committed_ until committed() takes it. candidates() and composition() show
 * what the engine holds between strokes.
 */
#pragma once

// For tests: an engine over a few words, and a person's fingers.

#include <gmock/gmock.h>

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "engine/dict/dict.h"
#include "engine/input/engine.h"
#include "engine/input/punctuation_table.h"
#include "engine/schemes/spellings_trie.h"
#include "engine/symbols/symbol_table.h"
#include "platform/data_folders.h"
#include "platform/test_folder.h"
#include "resources/make/dict_writer.h"
#include "resources/make/spellings_writer.h"

namespace mivora {

class EngineTest : public testing::Test {
 protected:
  using Words = std::vector<kolva::resources::DictWord>;

  // Chinese marks, symbols and both input methods.
  void start(const Words& words, const Words& wubi_words = {{"工", "aaaa", 9}}) {
    set_data_dir(KOLVA_TEST_DATA);  // English words
    using kolva::resources::write_pinyin_dict;
    using kolva::resources::write_wubi_dict;
    // A failing ASSERT leaves start() alone, not the test that called it, which then goes on with
    // an engine that was not initialized.
    ASSERT_TRUE(write_pinyin_dict(folder_ / "p", words));
    ASSERT_TRUE(write_wubi_dict(folder_ / "w", wubi_words));
    pinyin_ = std::make_shared<Dict>(UserDictKind::pinyin);
    wubi_ = std::make_shared<Dict>(UserDictKind::wubi);
    ASSERT_TRUE(pinyin_->open_dict(folder_ / "p.dict.bin"));
    ASSERT_TRUE(wubi_->open_wubi_dict(folder_ / "w.dict.bin", folder_ / "w.prefix.bin"));
    // The spellings are serialized in memory, so pinyin needs no spellings file.
    full_pinyin_ = PinyinResourceSet::create_from_bytes(
        "full_pinyin", PinyinSchemeKind::full_pinyin,
        serialize_spellings_trie(kolva::resources::pinyin_spellings()), nullptr);
    auto symbols = std::make_shared<SymbolTable>();
    ASSERT_TRUE(symbols->parse(R"({"version": 1, "categories": [
      {"code": "jt", "name": "箭头", "candidates": ["→", "←"]},
      {"code": "sx", "name": "数学", "candidates": ["±"]}]})"));
    symbols_ = symbols;
    options_.punctuation =
        std::make_shared<const PunctMapping>(*parse_punctuation_json(R"({"half_shape": {
          ",": {"commit": "，"}, ".": {"commit": "。"}, "(": {"commit": "（"},
          "\"": {"pair": ["“", "”"]}, "\\": {"alternatives": ["、", "＼"]}},
          "full_shape": {".": {"commit": "。"}}})"));
    config_.switch_key = {{"Shift_L", "code"}};
    ASSERT_TRUE(engine_.initialize(state()));
  }

  // Built from the members as they are now: a change to config_ or shuangpin_ after start() is in
  // the state that the next call returns.
  std::shared_ptr<const EngineRuntimeState> state() const {
    return EngineRuntimeState::create(config_, pinyin_, wubi_, full_pinyin_, symbols_, shuangpin_);
  }

  // A whole stroke, as it comes from the application: a fresh press begins with a
  // release.
  ProcessResult press(uint32_t vk, uint32_t modifiers = 0) {
    engine_.process_key({vk, modifiers, true}, options_, 0);
    const ProcessResult result = engine_.process_key({vk, modifiers, false}, options_, 0);
    if (result == ProcessResult::committed) committed_ += take();
    // A release can commit too, so its text is gathered as well; the result returned is that of
    // the press.
    if (engine_.process_key({vk, modifiers, true}, options_, 0) == ProcessResult::committed) {
      committed_ += take();
    }
    return result;
  }

  // Letters, digits and marks of a keyboard without Shift; "A" is Shift+A.
  ProcessResult type(std::string_view text) {
    ProcessResult result = ProcessResult::rejected;
    for (const char c : text) {
      const std::pair<char, uint32_t> marks[] = {{' ', kVkSpace}, {'/', kVkSlash},       {'.', 190},
                                                 {',', 188},      {'\'', kVkApostrophe}, {'=', 187},
                                                 {'-', 189},      {'`', kVkGrave}};
      // Letters go out under their upper-case code: "n" (110) becomes key 78 without Shift, "N" is
      // key 78 with it. Marks need the table, since "." is character 46 but key 190. Other
      // characters, such as digits, keep their own value as the key.
      uint32_t vk = static_cast<uint32_t>(c);
      for (const auto& [mark, code] : marks) vk = mark == c ? code : vk;
      if (c >= 'a' && c <= 'z') vk = static_cast<uint32_t>(c - 'a' + 'A');
      result = press(vk, c >= 'A' && c <= 'Z' ? kShiftModifier : 0u);
    }
    return result;
  }

  std::string take() { return engine_.take_commit_text_with_source().text; }
  // Empties committed_, so a second call returns just what was committed in between.
  std::string committed() { return std::exchange(committed_, {}); }

  std::vector<std::string> candidates() const {
    std::vector<std::string> texts;
    for (const CandidateEntry& entry : engine_.context().translation.entries) {
      texts.push_back(entry.candidate.text);
    }
    return texts;
  }

  const CompositionState& composition() const { return engine_.context().composition; }

  // Members are destroyed in reverse order, so engine_ and the dictionaries go before the folder
  // with their files.
  kolva::platform::TestFolder folder_;
  Config config_;
  OutputOptions options_;
  std::shared_ptr<Dict> pinyin_;
  std::shared_ptr<Dict> wubi_;
  std::shared_ptr<const PinyinResourceSet> full_pinyin_;
  std::shared_ptr<const PinyinResourceSet> shuangpin_;  // none, unless a test brings one
  std::shared_ptr<const SymbolTable> symbols_;
  Engine engine_;
  std::string committed_;
};

}  // namespace mivora
