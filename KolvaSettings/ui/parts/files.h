#pragma once

// The desktop's dialogs for files and folders. They are open without holding the program
// up; nothing happens when the user thinks better of it. Main thread only.

#include <functional>
#include <string>

class QWidget;

namespace kolva::settings {

using Chosen = std::function<void(const std::string& path)>;

void askForFolder(QWidget* over, const std::string& title, const std::string& start, Chosen chosen);

// `endings` without dots, separated by blanks; empty: any file.
void askForFile(QWidget* over, const std::string& title, const std::string& start,
                const std::string& endings, Chosen chosen);

struct SaveQuestion {
  std::string title;
  std::string folder;
  std::string name;
  std::string ending;   // without a dot; added to a name that lacks it
  std::string replace;  // asks whether the file "{0}" may go
  std::string yes;
  std::string no;
};
void askWhereToSave(QWidget* over, const SaveQuestion& question, Chosen chosen,
                    std::function<void()> cancelled = {});

// Takes the name as it is typed. The dialog asks before it replaces a file.
void askForNewFile(QWidget* over, const std::string& title, const std::string& name, Chosen chosen);

}  // namespace kolva::settings
