#pragma once

// Keys of full pinyin and shuangpin, with the shape codes typed behind them.

#include <cstdint>
#include <string>
#include <string_view>

#include "engine/candidates/aux_constraint.h"
#include "engine/input/processor.h"

namespace mivora {

// The key that starts a shape code, from the setting, and the character it types.
uint32_t aux_lead_vk(std::string_view setting);
char aux_lead_char(uint32_t vk);

struct PinyinProcessorOptions {
  bool shuangpin = false;
  bool aux_enabled = false;  // and the scheme is one of ours
  uint32_t aux_lead_key = 0;
  AuxScheme aux_scheme = AuxScheme::components;
  std::string aux_scheme_name;  // as the settings have it
};

class PinyinProcessor : public IProcessor {
 public:
  explicit PinyinProcessor(PinyinProcessorOptions options) : options_(std::move(options)) {}

  bool accepts_code_key(const KeyEvent& key, const Context& context) const override;
  ProcessResult process_key(const KeyEvent& key, Context& context) override;

 private:
  bool aux_lead_starts(const KeyEvent& key, const Context& context) const;
  bool process_aux_key(const KeyEvent& key, Context& context) const;
  ProcessResult process_space(const KeyEvent& key, Context& context) const;
  void type_letter(const KeyEvent& key, Context& context) const;

  const PinyinProcessorOptions options_;
};

}  // namespace mivora
