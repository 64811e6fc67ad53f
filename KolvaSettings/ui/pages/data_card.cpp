// Where the user's data lies, and moving it.

#include <filesystem>
#include <stop_token>

#include "KolvaSettings/ui/pages/pages.h"
#include "KolvaSettings/ui/parts/buttons.h"
#include "KolvaSettings/ui/parts/files.h"
#include "KolvaSettings/ui/parts/prompt.h"

namespace kolva::settings {
namespace {

using Phase = DataFolderFlow::Phase;

std::string tell(const PageParts& parts, const ErrorMessage& message) {
  return parts.text->format(message.key, message.args);
}

// Gives the folder to show to the user, or an empty text before the info is there. If the pointer
// leads to "/Volumes/Disk/Data" and is unavailable while path is "/Users/me/Data", the first is
// shown, so the user sees which folder is out of reach. Without a pointed path it falls back to
// path.
std::string location(const DataFolderFlow& flow) {
  if (!flow.info()) return {};
  const DataFolderInfo& info = *flow.info();
  return info.pointerUnavailable && !info.pointedPath.empty() ? info.pointedPath : info.path;
}

// Two phases need an answer from the user: choosing between the existing data and replacing it,
// and the final confirmation. In the other phases the result is empty and there is nothing to ask.
std::optional<Question> question(const PageParts& parts) {
  const auto& flow = parts.dataFolder;
  const auto& text = parts.text;
  const Phase& phase = flow->phase();
  const PromptButton cancel{text->tr("button.cancel"), [flow] { flow->cancel(); }};
  if (phase.kind == Phase::Kind::chooseMode) {
    return Question{text->format("general.data_existing", {phase.check.target}),
                    {{text->tr("mac.general.data_use_existing"),
                      [flow] { flow->chooseMode(DataFolderMode::useExisting); }},
                     {text->tr("mac.general.data_replace"),
                      [flow] { flow->chooseMode(DataFolderMode::replace); }},
                     cancel}};
  }
  if (phase.kind == Phase::Kind::confirm) {
    // The confirmation names the present folder too, so flow->info() must be set by the time this
    // phase is reached.
    return Question{
        tell(parts, DataFolderText::confirmation(phase.check, flow->info()->path, phase.mode)),
        {{text->tr("button.ok"), [flow] { flow->confirm(); }}, cancel}};
  }
  return {};
}

}  // namespace

void addDataFolderCard(const PageParts& parts, Page& page) {
  const auto flow = parts.dataFolder;
  const auto packs = parts.packs;
  const auto text = parts.text;
  Card& card = page.card(parts.say("general.card_data"));

  card.widget(
          parts.say("general.data_location"), [flow] { return location(*flow); }, nullptr)
      .anchor("data-location");
  card.note([parts, flow] {
    const auto& info = flow->info();
    return info && info->pointerUnavailable
               ? parts.text->format("general.data_unavailable", {info->defaultPath})
               : parts.text->tr("general.data_hint");
  });
  card.note([parts, flow] { return flow->notice() ? tell(parts, *flow->notice()) : ""; },
            NoteKind::error)
      .shown([flow] { return flow->notice().has_value(); });
  // Explains why the buttons below are disabled: canMove tests the same packs->isBusy().
  card.note(parts.say("mac.learning.busy_no_move"), NoteKind::warning).shown([packs] {
    return packs->isBusy();
  });
  card.progress(
          [parts, flow] {
            // The row serves two phases. A move has its own progress message; a check has none and
            // gets the general text.
            return flow->isMoving() ? tell(parts, flow->progress()) : parts.text->tr("mac.working");
          },
          [] { return -1.0; })
      .shown([flow] { return flow->isMoving() || flow->phase().kind == Phase::Kind::checking; });

  // Both sides must be idle. The page follows the flow and the packs, so a change in either can
  // enable or disable the buttons.
  const auto canMove = [flow, packs] { return flow->canChange() && !packs->isBusy(); };
  const auto change = [flow, text, &page] {
    // The dialog starts in the folder that holds the data folder. Trailing slashes must go first,
    // because parent_path of "/Users/me/Data/" is "/Users/me/Data", whereas "/Users/me/Data" gives
    // "/Users/me". This too needs flow->info() to be set.
    std::string start = flow->info()->path;
    while (start.ends_with('/')) start.pop_back();
    askForFolder(page.window(), text->tr("general.data_pick"),
                 std::filesystem::path(start).parent_path(),
                 [flow](const std::string& folder) { flow->choose(folder); });
  };
  addButtons(card, {{parts.say("general.data_change"), change, canMove},
                    {parts.say("general.data_default"), [flow] { flow->choose({}); },
                     [flow, canMove] { return canMove() && flow->canChooseDefault(); }}});

  // Both visit callbacks need the same stop source, hence the shared pointer. A source that has
  // been stopped stays stopped, so every visit puts a new one in its place; otherwise the refresh
  // of the second visit would begin with a token already cancelled.
  const auto visit = std::make_shared<std::stop_source>();
  page.onVisit(
      [flow, visit] {
        *visit = std::stop_source();
        flow->refresh(visit->get_token());
      },
      [visit] { visit->request_stop(); });
  page.follow(*flow);
  page.follow(*packs);
  askWhile(&page, *flow, [parts] { return question(parts); });
}

}  // namespace kolva::settings
