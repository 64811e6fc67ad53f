/*
 * Turns candidates into a plugin request, its answers into short lists of senses, and such a list
 * into the text beside a candidate. Answers belong to items by position, so their order must match
 * the request. Each answer passes through add_sense, which cleans, cuts and compares it before
 * joined_gloss adds labels.
 */
#include "service/translation/plugin_translation.h"

#include <algorithm>
#include <utility>

namespace mivora::plugin {
namespace {

constexpr size_t kMostSenses = 3;
constexpr size_t kLongestSense = 96;   // bytes
constexpr size_t kLongestGloss = 126;  // with more than one sense, without the separator

void add_sense(const mt::Item& item, const std::string& answer, const std::vector<PosTag>& tags,
               std::vector<mt::Translation>* senses) {
  if (senses->size() == kMostSenses) return;
  mt::Translation sense;
  sense.text = mt::clean_translation(item.text, answer);
  if (sense.text.size() > kLongestSense) {
    // sense.text[end] is the first byte dropped. While it is a UTF-8 continuation byte the cut
    // moves back, so no character is split: 95 dots and a 3-byte character end at 95.
    size_t end = kLongestSense;
    while (end > 0 && (sense.text[end] & 0xC0) == 0x80) --end;
    sense.text.resize(end);
  }
  for (const PosTag& tag : tags) sense.pos_top.emplace_back(tag.tag, static_cast<float>(tag.p));
  // Compared after cleaning and cutting, so long answers alike up to the cut count once.
  const bool known = std::any_of(senses->begin(), senses->end(),
                                 [&](const auto& other) { return other.text == sense.text; });
  if (!sense.text.empty() && !known) senses->push_back(std::move(sense));
}

}  // namespace

TranslateRequest translate_request(const std::vector<mt::Item>& items, const std::string& context) {
  TranslateRequest request{context, {}};
  for (const mt::Item& item : items) request.items.push_back({item.text, item.source, item.target});
  return request;
}

std::vector<std::vector<mt::Translation>> translation_senses(
    const std::vector<mt::Item>& items,
    const std::vector<std::optional<Translation>>& translations) {
  std::vector<std::vector<mt::Translation>> senses(items.size());
  for (size_t i = 0; i < std::min(items.size(), translations.size()); ++i) {
    if (!translations[i]) continue;
    add_sense(items[i], translations[i]->text, translations[i]->pos, &senses[i]);
    for (const Gloss& other : translations[i]->alternatives) {
      add_sense(items[i], other.text, other.pos, &senses[i]);
    }
  }
  return senses;
}

std::string joined_gloss(const std::vector<mt::Translation>& senses, const mt::PosLabels& labels) {
  std::string gloss;
  for (const mt::Translation& sense : senses) {
    const std::string text = mt::labelled_translation(sense, labels);
    if (text.empty()) continue;
    // The first text is taken whatever its length; the limit applies to later ones.
    if (gloss.empty()) {
      gloss = text;
    } else if (gloss.size() + text.size() <= kLongestGloss) {
      gloss += '\x1E' + text;
    } else {
      // Stopping here keeps a shorter, later sense from overtaking one that did not fit.
      break;
    }
  }
  return gloss;
}

}  // namespace mivora::plugin
