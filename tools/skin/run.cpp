// Reads the command line and starts its command.

#include <algorithm>
#include <exception>
#include <string_view>

#include "engine/skins/skin_load.h"
#include "tools/skin/commands.h"

namespace mivora::skin_tool {
namespace {

// Goes out through output.line when the first word asks for help or there is no command, and
// through output.problem, ahead of the error message, for an unknown command or the wrong
// operands.
constexpr const char* kUsage =
    "kolva-skin：柯瓦输入法皮肤工具 / Kolva IME skin tool (docs/skins.md)\n"
    "\n"
    "  kolva-skin new <path|id> [--template basic|figure]\n"
    "      从模板新建皮肤（只写 id 时建在用户皮肤文件夹）\n"
    "      new skin from a template (a bare id: in your skins folder)\n"
    "  kolva-skin validate <dir|id> [--json] [--strict]\n"
    "      检查 skin.json 和图片 / check skin.json and the pictures\n"
    "  kolva-skin apply <dir|id|@light|@dark> [--strict]\n"
    "      启用皮肤（皮肤文件夹以外的先复制进去；@light / @dark 是内置的浅色 / 深色）\n"
    "      use the skin (a folder from elsewhere is copied in first; @light / @dark are the\n"
    "      built-in looks)\n"
    "  kolva-skin import <zip|dir|skin.json> [--id <id>] [--replace|--rename]\n"
    "      把 zip 或文件夹装进用户皮肤文件夹（重名时默认失败；--replace 旧的进回收站，\n"
    "      --rename 换一个新 id）\n"
    "      install a zip or folder into your skins folder (a taken id fails by default;\n"
    "      --replace sends the old one to the Recycle Bin, --rename picks a new id)\n"
    "  kolva-skin remove <id> [--reset]\n"
    "      把自己的皮肤移到回收站（正在用的要加 --reset）\n"
    "      move one of your skins to the Recycle Bin (--reset first if it is in use)\n"
    "  kolva-skin rename <id> <name>\n"
    "      改皮肤在设置里显示的名称 / change the name shown in Settings\n"
    "  kolva-skin reset [--light|--dark]\n"
    "      恢复内置浅色 / 深色（不写则保持当前浅深色） / back to a built-in look (default: keep\n"
    "      the current light or dark)\n"
    "  kolva-skin list [--json]   已有的皮肤 / installed skins\n"
    "  kolva-skin where      用户皮肤文件夹 / your skins folder\n"
    "\n"
    "还没有 preview；import、remove、rename、apply、reset 也可以加 --json。\n"
    "No preview yet; import, remove, rename, apply and reset take --json too.\n"
    "  --channel <dev|release> --socket <path> --data-dir <dir> --user-data <dir>\n"
    "      不用应用自带的设置时 / instead of what the application around the tool says\n"
    "\n"
    "退出码 / exit codes: 0 ok, 1 --strict 且有警告 / warnings with --strict, 2 error";

// A row sets exactly one of the two member pointers and leaves the other null. parse looks at flag
// first and takes a row without one to have a value, so a row with both null would write through a
// null member pointer.
struct Option {
  std::string_view name;
  std::string_view commands;  // that take it
  bool Arguments::*flag;      // or
  std::string Arguments::*value;
};

// The command lists need their leading and trailing space, because find_option searches for the
// name with a space on both sides. A command name at the edge of a list without that space would
// not match. Rows may share a beginning, since a match needs the whole option name.
constexpr Option kOptions[] = {
    {"--json", " import remove rename reset apply list validate ", &Arguments::json, nullptr},
    {"--strict", " preview apply validate ", &Arguments::strict, nullptr},
    {"--replace", " import ", &Arguments::replace, nullptr},
    {"--rename", " import ", &Arguments::rename, nullptr},
    {"--reset", " remove ", &Arguments::reset, nullptr},
    {"--light", " reset ", &Arguments::light, nullptr},
    {"--dark", " reset ", &Arguments::dark, nullptr},
    {"--template", " new ", nullptr, &Arguments::template_name},
    {"--id", " import ", nullptr, &Arguments::id},
    {"--out", " preview ", nullptr, &Arguments::out_folder},
    {"--dpi", " preview ", nullptr, &Arguments::dpi},
};

// positionals is an exact count, not a minimum, and it also serves as the index into kMissing.
struct Command {
  std::string_view name;
  size_t positionals;
};

// run looks a name up here before dispatch sees it, so a new command needs a row here and a branch
// in dispatch. With a row alone it would fall through to the last lines of dispatch and print the
// skins folder.
constexpr Command kCommands[] = {{"new", 1},    {"validate", 1}, {"preview", 1}, {"apply", 1},
                                 {"import", 1}, {"remove", 1},   {"rename", 2},  {"reset", 0},
                                 {"list", 0},   {"where", 0}};

// Indexed by the number of operands the command expects, not by the number given. A command that
// takes three would read past the end unless a fourth text is added.
constexpr const char* kMissing[] = {
    "这个命令没有参数 / this command takes no argument",
    "需要一个文件夹、zip 或皮肤 id / a folder, a zip or a skin id is needed",
    "需要皮肤 id 和新名称 / a skin id and the new name are needed"};

// Finds the row for an option as this command knows it, or null. The same word can be good for one
// command and unknown to another: "--reset" is found for "remove" but not for "apply". The result
// points into kOptions, so it stays valid.
const Option* find_option(const std::string& command, const std::string& argument) {
  const std::string word = " " + command + " ";
  const auto option =
      std::find_if(std::begin(kOptions), std::end(kOptions), [&](const Option& one) {
        // The spaces in word keep a command from matching part of a longer one. Once starts_with
        // holds, the argument is at least as long as the name, which keeps the index below in
        // range.
        if (one.commands.find(word) == std::string_view::npos || !argument.starts_with(one.name)) {
          return false;
        }
        // Either the whole word is the name, or a value follows after "=". For "--template=figure"
        // the name has 10 characters and argument[10] is "=". A flag has no value pointer, so
        // "--json=1" doesn't match and ends up as an unknown option.
        return argument.size() == one.name.size() ||
               (one.value && argument[one.name.size()] == '=');
      });
  return option == std::end(kOptions) ? nullptr : option;
}

// The text of what is wrong, or an empty one.
std::string parse(const std::vector<std::string>& words, Arguments* arguments) {
  for (size_t i = 0; i < words.size(); ++i) {
    const std::string& word = words[i];
    // The first word that isn't empty becomes the command, even if it begins with a dash; run
    // relies on that for "-h" and "--help". Options can't come before the command, because
    // find_option needs it.
    if (arguments->command.empty()) {
      arguments->command = word;
      continue;
    }
    const Option* option = find_option(arguments->command, word);
    if (!option) {
      // A lone "-" counts as an operand. There is no "--" to end the options, so an operand can't
      // begin with a dash if it is longer than that.
      if (word.size() > 1 && word[0] == '-') return "不认识的选项 / unknown option " + word;
      arguments->positionals.push_back(word);
    } else if (option->flag) {
      arguments->*option->flag = true;
    } else if (word.size() > option->name.size()) {
      // The + 1 skips the "=": "--id=moon" has a name of 4 characters, so the value starts at 5
      // and is "moon". "--id=" stores an empty string.
      arguments->*option->value = word.substr(option->name.size() + 1);
    } else if (++i < words.size()) {
      // The next word is taken whatever it looks like, so "--id --json" stores "--json" as the id.
      // When an option is given twice, the later value overwrites the earlier one.
      arguments->*option->value = words[i];
    } else {
      return word + " 需要一个值 / needs a value";
    }
  }
  return "";
}

// Expects a command from kCommands with its operands already counted by run. What it returns
// becomes the exit code.
int dispatch(const Arguments& arguments, const Environment& environment, const Output& output) {
  const std::string& command = arguments.command;
  if (command == "new") return run_new(arguments, output);
  if (command == "validate") return run_validate(arguments, output);
  if (command == "apply") return run_apply(arguments, environment, output);
  if (command == "import") return run_import(arguments, output);
  if (command == "remove") return run_remove(arguments, environment, output);
  if (command == "rename") return run_rename(arguments, output);
  if (command == "reset") return run_reset(arguments, environment, output);
  if (command == "list") return run_list(arguments, output);
  // Has a row in kCommands, so its operand and options are still checked before this answer.
  if (command == "preview") return output.fail("还不能画预览 / preview is not available yet");
  // Just "where" gets this far, as the other nine names in kCommands are handled above.
  output.line(default_skin_roots().user);
  return 0;
}

}  // namespace

// Parses the words, answers help, checks the command and its operands, and then hands over to
// dispatch. The result is the exit code. Output is made outside the try block so that the handler
// can still report through it.
int run(const std::vector<std::string>& words, const Environment& environment) {
  const Output output(environment);
  try {
    Arguments arguments;
    const std::string error = parse(words, &arguments);
    if (!error.empty()) return output.fail(error);
    const std::string& name = arguments.command;
    // Comes before the table lookup because the help words have no rows there. Further operands
    // don't matter, so "help apply" prints the usage too, but "help --json" has already failed in
    // parse as an unknown option.
    if (name.empty() || name == "-h" || name == "/?" || name == "help" || name == "--help") {
      output.line(kUsage);
      // The text is the same, but a call without a command counts as an error while a request for
      // help succeeds.
      return name.empty() ? kError : 0;
    }
    const auto* command = std::find_if(std::begin(kCommands), std::end(kCommands),
                                       [&](const Command& one) { return one.name == name; });
    if (command == std::end(kCommands)) {
      output.problem(kUsage);
      return output.fail("不认识的命令 / unknown command " + name);
    }
    const std::vector<std::string>& given = arguments.positionals;
    // Too many operands fail as well as too few. An empty operand is refused even when the count
    // is right, so the commands don't have to handle an empty path, id or name.
    if (given.size() != command->positionals ||
        std::find(given.begin(), given.end(), "") != given.end()) {
      output.problem(kUsage);
      return output.fail(kMissing[command->positionals]);
    }
    return dispatch(arguments, environment, output);
  } catch (const std::exception& error) {
    // Turns a standard exception from parsing or from a command into an ordinary error message and
    // exit code.
    return output.fail(error.what());
  }
}

}  // namespace mivora::skin_tool
