#pragma once

// Rows about packs that several pages have.

#include "KolvaSettings/ui/pages/pages.h"
#include "KolvaSettings/ui/parts/buttons.h"

namespace kolva::settings {

// What keeps the packs from being shown, with a way to try again.
void addPackProblem(const PageParts& parts, Card& card);

// Which model does the work of a role, with a way to the page where that is chosen.
void addModelInUse(const PageParts& parts, Card& card, ModelRole role);

// What is to be known about the model of a role, each with the button that helps.
void addRoleNotes(const PageParts& parts, Card& card, ModelRole role,
                  std::function<std::vector<RoleNote>()> notes);

// Where packages are, and the button that imports one.
Row& addOfflineRow(const PageParts& parts, Page& page, Card& card, PackImportPlace place,
                   std::function<bool()> enabled);

// For a page about models: follows them, reads again what there is when the user comes, and
// asks the questions about packs, models and plugins.
void showModels(const PageParts& parts, Page& page);

}  // namespace kolva::settings
