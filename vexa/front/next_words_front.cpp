// Next words as the settings want them.

#include <algorithm>

#include "engine/config/config.h"
#include "engine/config/model_providers.h"
#include "vexa/front/models.h"

namespace mivora {

bool VexaRerank::has_next_words() {
  ModelState& state = model_state();
  std::lock_guard lock(state.mutex);
  return state.models && state.models->next_words;
}

// Returns an empty list when next words are not wanted, nothing suitable is loaded, the language
// is unknown to the model, or prediction throws. The prediction runs without the state's mutex.
std::vector<std::string> VexaRerank::next_words(const Config& config, const std::string& context,
                                                const std::string& language, int count,
                                                bool chinese_punctuation) {
  if (!vexa_needs(config).next || count <= 0) return {};
  // Holding this pointer keeps the models alive through the prediction even if the settings switch
  // meanwhile.
  const ModelsPtr models = loaded_models(config);
  if (!models || !models->next_words || !models->next_words->knows(language)) return {};
  const Config::VexaConfig& settings = config.vexa;
  // Clamps before the cast, since a negative int would become a huge size_t: -1 with least 0 gives
  // 0, and 0 with least 1 gives 1.
  const auto at_least = [](int value, int least) {
    return static_cast<size_t>(std::max(value, least));
  };
  const vexa::MarkOptions marks{
      .style = chinese_punctuation ? vexa::MarkStyle::own : vexa::MarkStyle::shared_with_english,
      .max_per_page = at_least(settings.next_marks_per_page, 0),
      .page_size = at_least(config.page_size, 1)};
  std::vector<std::string> words;
  try {
    // The n-gram pointer is null when none was loaded. The requested count is passed in two
    // places.
    for (vexa::NextWord& word : models->next_words->predict_mixed(
             context, language, at_least(count, 1), at_least(settings.next_beam, 1),
             models->ngram.get(), settings.next_ngram_weight, at_least(count, 1),
             at_least(settings.next_ngram_pool, 0), settings.next_min_probability,
             std::max(settings.next_min_chars, 1), std::max(settings.next_max_chars, 1),
             settings.next_relative_probability, marks)) {
      words.push_back(std::move(word.text));
    }
  } catch (const std::exception& error) {
    log_vexa(std::string("next words failed: ") + error.what());
    return {};
  }
  return words;
}

}  // namespace mivora
