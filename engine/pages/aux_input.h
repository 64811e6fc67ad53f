#pragma once

// Shape codes typed behind pinyin: after their lead key, or as capitals.

#include <cstddef>
#include <string_view>

#include "engine/candidates/aux_constraint.h"
#include "engine/composition/composition.h"
#include "engine/config/config.h"

namespace mivora {

// Inactive unless the composition is in its aux code and the table is loaded.
AuxConstraint make_aux_constraint(const Config& config, const CompositionState& state);

// Reads capitals at the end of the input as an aux code: `out` is the composition
// as if it had been typed after the lead key, `split` where the capitals start.
bool uppercase_aux_state(const Config& config, const CompositionState& state, CompositionState* out,
                         size_t* split);

// The code typed either way. `split` is where its letters start in the input, or
// the input's length.
AuxConstraint effective_aux_constraint(const Config& config, const CompositionState& state,
                                       size_t* split);

// True as long as no letters of the code are typed.
bool fits_aux(const AuxConstraint& aux, std::string_view text);

}  // namespace mivora
