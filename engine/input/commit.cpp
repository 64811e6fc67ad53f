// Handing out committed text, and learning from it.

#include <utility>

#include "engine/config/config.h"
#include "engine/input/engine.h"

namespace mivora {

void Engine::apply_commit_learning_plan() {
  // Taken before the settings are looked at; with learning off or private input the plan is simply
  // dropped.
  const CommitLearningPlan plan = context_.take_commit_learning_plan();
  const Config* settings = config();
  if (settings && settings->candidate_learning && !memory_.private_input()) {
    commit_learning_.learn(plan, setup_);
  }
}

CommitText Engine::take_commit_text_with_source() {
  // The exchange leaves an empty text behind, so the same commit is not handed out twice.
  CommitText commit{std::exchange(context_.commit_text, {}), context_.commit_source};
  remember_commit(commit.text);
  // A commit can leave a rest being composed, which a full reset would destroy; then the source
  // alone goes back to plain.
  if (composing()) {
    context_.commit_source = CommitSource::plain;
  } else {
    reset_composition_state();
  }
  return commit;
}

std::string Engine::get_commit_text() {
  std::string text = std::move(context_.commit_text);
  reset_composition_state();
  remember_commit(text);
  return text;
}

CommitText Engine::commit_composition_with_source() {
  CommitText commit = context_.commit_with_source(nullptr);
  remember_commit(commit.text);
  apply_commit_learning_plan();
  ascii_composer_.finish_temporary_ascii();
  return commit;
}

std::string Engine::commit_raw_composition() {
  // An empty string means that there was nothing to commit.
  if (!context_.finalize_raw(CommitSource::raw)) return {};
  // Comes before get_commit_text, which resets the composition state.
  apply_commit_learning_plan();
  return get_commit_text();
}

void Engine::clear() {
  reset_composition_state();
  // A key held down across the reset is no longer treated as held or swallowed.
  held_command_key_ = swallowed_repeat_key_ = 0;
}

void Engine::clear_composition() { clear(); }

void Engine::remember_commit(const std::string& text) {
  context_.note_commit(text);
  memory_.remember_commit(text);
}

void Engine::set_private_input(bool on) {
  memory_.set_private_input(on);
  // Going private makes the plugins forget; coming back has nothing to restore.
  if (on) plugins_.forget();
}

void Engine::release_memory() {
  clear_query_cache();
  later_pages_.clear();
  pages_.clear();
}

}  // namespace mivora
