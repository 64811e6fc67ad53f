#pragma once

// Pages of candidates as a translation plugin is asked for them, and its answers as senses.

#include <optional>
#include <string>
#include <vector>

#include "protocols/translation.h"
#include "service/plugins/host.h"

namespace mivora::plugin {

TranslateRequest translate_request(const std::vector<mt::Item>& items, const std::string& context);

// At most three different senses for each item.
std::vector<std::vector<mt::Translation>> translation_senses(
    const std::vector<mt::Item>& items,
    const std::vector<std::optional<Translation>>& translations);

// As many of the senses as fit beside a candidate.
std::string joined_gloss(const std::vector<mt::Translation>& senses, const mt::PosLabels& labels);

}  // namespace mivora::plugin
