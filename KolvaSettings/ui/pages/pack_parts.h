#pragma once

// Rows about packs that several pages have.

#include "KolvaSettings/ui/pages/pages.h"
#include "KolvaSettings/ui/parts/buttons.h"

namespace kolva::settings {

// What keeps the packs from being shown, with a way to try again.
void addPackProblem(const PageParts& parts, Card& card);

// A model with its state and buttons; `more` come first.
Row& addModelRow(const PageParts& parts, Card& card, const PackSubject& subject,
                 std::vector<RowButton> more = {});

// What is to be known about the model of a role, each with the button that helps.
void addRoleNotes(const PageParts& parts, Card& card, ModelRole role,
                  std::function<std::vector<RoleNote>()> notes);

// Where packages are, and the button that imports one.
Row& addOfflineRow(const PageParts& parts, Page& page, Card& card, PackImportPlace place,
                   std::function<bool()> enabled);

// The questions and messages about packs, models and plugins, over the page.
void askAboutModels(const PageParts& parts, Page& page);

// For a page about models: asks those questions, follows the models, and reads again what
// there is when the user comes.
void showModels(const PageParts& parts, Page& page);

}  // namespace kolva::settings
