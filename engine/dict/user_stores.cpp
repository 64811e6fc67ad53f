/*
 * Creates the stores of one dictionary, finds the file for the user's words and saves what was
 * learned. FuzzyPicks and TypoSuppressions are complete types only here, which std::make_shared
 * needs.
 */
#include "engine/dict/user_stores.h"

#include "engine/spelling/fuzzy_picks.h"
#include "engine/spelling/typo_suppressions.h"
#include "platform/data_folders.h"

namespace mivora {

UserStores::UserStores(UserDictKind kind)
    : kind_(kind),
      words_(kind),
      learned_(std::make_shared<CandidatePreference>(kind)),
      order_(kind),
      disabled_(kind),
      fuzzy_picks_(std::make_shared<FuzzyPicks>()),
      typos_(std::make_shared<TypoSuppressions>()) {}

bool UserStores::load_user_dict(const std::string& path) {
  if (!path.empty()) return words_.load(path);
  const std::string folder = user_data_dir();
  // Without a data folder the store gets the empty path as it is.
  if (folder.empty()) return words_.load(path);
  return words_.load(folder + (kind_ == UserDictKind::wubi ? "user_wubi.tsv" : "user_pinyin.tsv"));
}

// Each result is kept before they are joined: a chain of calls with && would skip the later files
// after the first failure.
bool UserStores::save_candidate_preferences() {
  const bool learned = learned_->save();
  const bool typos = typos_->save();
  const bool fuzzy = fuzzy_picks_->save();
  return learned && typos && fuzzy;
}

// The interval holds for the learned words alone; the other two are saved at each call.
bool UserStores::save_candidate_preferences_if_due(uint64_t interval_ms) {
  const bool learned = learned_->save_if_due(interval_ms);
  const bool typos = typos_->save();
  const bool fuzzy = fuzzy_picks_->save();
  return learned && typos && fuzzy;
}

}  // namespace mivora
