#include "engine/pages/aux_input.h"

#include <algorithm>
#include <utility>

#include "engine/aux/aux_code_table.h"
#include "platform/ascii.h"

namespace mivora {
namespace {

using kolva::platform::is_ascii_capital;

}  // namespace

AuxConstraint make_aux_constraint(const Config& config, const CompositionState& state) {
  const Config::AdvancedConfig& advanced = config.advanced;
  AuxConstraint constraint;
  if (!advanced.aux_code || state.scheme != CompositionScheme::pinyin || !state.aux_active ||
      !parse_aux_scheme(advanced.aux_code_scheme, &constraint.scheme)) {
    return {};
  }
  constraint.table = AuxCodeTable::shared();
  if (!constraint.table || !constraint.table->ready_for(advanced.aux_code_scheme)) return {};
  parse_aux_match_mode(advanced.aux_code_match, &constraint.match_mode);
  constraint.code = state.aux_letters;
  constraint.active = true;
  return constraint;
}

bool uppercase_aux_state(const Config& config, const CompositionState& state, CompositionState* out,
                         size_t* split) {
  const std::string& input = state.input;
  const auto tail = std::find_if(input.begin(), input.end(), is_ascii_capital);
  const size_t start = tail - input.begin();
  AuxScheme scheme;
  if (start == 0 || tail == input.end() || state.aux_active ||
      !std::all_of(tail, input.end(), is_ascii_capital) ||
      state.scheme != CompositionScheme::pinyin || !config.advanced.aux_code ||
      !parse_aux_scheme(config.advanced.aux_code_scheme, &scheme)) {
    return false;
  }
  const std::string& lead = config.advanced.aux_code_key;
  CompositionState typed = state;
  if (!typed.set_active_input(input.substr(0, start), start) ||
      !typed.enter_aux(lead.empty() ? '`' : lead.front())) {
    return false;
  }
  const size_t longest = aux_code_max_length(scheme);
  for (auto letter = tail; letter != input.end(); ++letter) {
    if (!typed.append_aux(static_cast<char>(*letter - 'A' + 'a'), longest)) return false;
  }
  if (!make_aux_constraint(config, typed).active) return false;
  *out = std::move(typed);
  *split = start;
  return true;
}

AuxConstraint effective_aux_constraint(const Config& config, const CompositionState& state,
                                       size_t* split) {
  *split = state.input.size();
  if (state.aux_active) return make_aux_constraint(config, state);
  CompositionState typed;
  return uppercase_aux_state(config, state, &typed, split) ? make_aux_constraint(config, typed)
                                                           : AuxConstraint{};
}

bool fits_aux(const AuxConstraint& aux, std::string_view text) {
  return aux.code.empty() || aux.table->match(text, aux.code, aux.scheme, aux.match_mode).matched;
}

}  // namespace mivora
