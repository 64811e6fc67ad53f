/*
 * Turns the codes and arguments that scheme checks report into sentences for the user, in Chinese
 * and in English. An error that arrives as one line is first split into its code and arguments.
 * The code picks a sentence from one table, each argument is put into plain words by means of a
 * second table, and the results go into the numbered places of the sentence. Arguments that no row
 * knows, such as names and counts, appear as they came. Both tables are constant, so calls don't
 * affect each other.
 */
#include "formats/scheme_findings.h"

#include <algorithm>
#include <iterator>

namespace mivora {
namespace {

// Each row holds a code, the Chinese text and the English one. {0} to {9} stand for arguments and
// may come in any order, be left out or differ in order between the languages. The highest number
// in the Chinese text tells how many arguments there are, so the English text must not use a
// higher one. In a text like "{0} {1}" the second argument is often a reason, so the reasons below
// are worded to go on from a field's name.
constexpr SchemeFindingText kTexts[] = {
    {"scheme.err_builtin_delete", "自带的方案不能删除。",
     "A scheme that comes with Kolva cannot be deleted."},
    {"scheme.err_code_len", "{0} 的编码“{1}”应是一个或两个键。",
     "The code “{1}” of {0} must have one or two keys."},
    {"scheme.err_collision",
     "有 {0} 个编码对应的音节太多：{1}。请把其中一些放到别的键上；若是有意的，请写进 "
     "expected_collisions。",
     "Codes that stand for too many syllables ({0}): {1}. Move some of them to other keys, or name "
     "them in expected_collisions if you want this."},
    {"scheme.err_delete", "没能把方案移到回收站。", "The scheme could not be moved to the trash."},
    {"scheme.err_disk", "没能保存方案。请看看磁盘空间是否足够。",
     "The scheme could not be saved. Please check that the disk has room."},
    {"scheme.err_encoding", "{0} 第 {1} 行不是 UTF-8。请把文件另存为 UTF-8。",
     "Line {1} of {0} is not in UTF-8. Please save the file as UTF-8."},
    {"scheme.err_export_write", "没能写入文件。", "The file could not be written."},
    {"scheme.err_field", "scheme.json 里有一项要改：{0} {1}",
     "Something in scheme.json needs a change: {0} {1}"},
    {"scheme.err_hash",
     "{0} 和 scheme.json 里的 data_sha256 对不上：文件损坏了，或者改过。它现在的值是 {2}",
     "{0} does not match data_sha256 in scheme.json: it is damaged, or was changed. Its value now "
     "is {2}"},
    {"scheme.err_id_taken", "已经有太多叫 {0} 的方案。", "There are too many schemes called {0}."},
    {"scheme.err_is_offline_pack", "这是词典或模型包，不是方案。",
     "This is a glossary or a model, not a scheme."},
    {"scheme.err_is_skin", "这是皮肤，不是方案。请作为皮肤导入。",
     "This is a skin, not a scheme. Please import it as a skin."},
    {"scheme.err_json", "scheme.json 不是有效的 JSON：{1}", "scheme.json is not valid JSON: {1}"},
    {"scheme.err_key", "{0} 用了“{1}”键，可是 alphabet 里没有它。请加进 alphabet，或换一个键。",
     "{0} uses the key “{1}”, which alphabet does not have. Add it there, or take another key."},
    {"scheme.err_load_failed", "没能读取方案。{0}", "The scheme could not be read. {0}"},
    {"scheme.err_missing",
     "有 {0} 个音节打不出来：{1}。请在 finals 里给它们的韵母一个键，或在 zero_initials、syllables "
     "里写上它们的编码。",
     "Syllables that cannot be typed ({0}): {1}. Give their finals a key in finals, or write their "
     "codes into zero_initials or syllables."},
    {"scheme.err_no_rows", "chars.tsv 里没有可用的行。每行写一个汉字、一个 Tab、它的编码。",
     "chars.tsv has no usable line. A line holds a character, a tab and its codes."},
    {"scheme.err_not_found", "没有这个方案。", "There is no such scheme."},
    {"scheme.err_not_package", "这不是完整的方案包：{0}", "This is not a whole scheme pack: {0}"},
    {"scheme.err_nothing_to_export", "这个方案没有可以导出的文件。",
     "This scheme has no files to export."},
    {"scheme.err_too_big", "太大了：{0}，最多 {1}。", "Too large: {0}, at most {1}."},
    {"scheme.err_version", "schema_version 是 {0}，这个版本的柯瓦输入法只认识 1。",
     "schema_version is {0}. This version of Kolva knows only 1."},
    {"scheme.import_exists",
     "已经有一个叫 {0} 的方案。加上 --replace 替换它，或加上 --rename 换个名字。",
     "There is a scheme called {0} already. Add --replace to put this one in its place, or "
     "--rename to give it another id."},
    {"scheme.err_zip", "这个 zip 文件不能用：{0}", "This zip file cannot be used: {0}"},

    {"scheme.warn_codes_dropped", "有 {0} 个编码没有使用：每个字最多 {1} 个。",
     "Codes that are not used, since a character has at most {1}: {0}"},
    {"scheme.warn_collision",
     "这些编码各对应几个音节：{0}。若是有意的，请写进 expected_collisions。",
     "These codes stand for several syllables each: {0}. Name them in expected_collisions if you "
     "want this."},
    {"scheme.warn_compat_folded", "有 {0} 个兼容汉字按通用的字使用。",
     "Compatibility characters that are used as the ordinary ones: {0}"},
    {"scheme.warn_erhua", "声母 r 不在 r 键上。打儿化音要按：{0}",
     "The initial r is not on its own key. An r at the end of a word is typed with: {0}"},
    {"scheme.warn_example", "example 不对：“{0}”不能用 {1} 打出来。",
     "example is not right: {1} does not type “{0}”."},
    {"scheme.warn_fuzzy_alias_split",
     "这些音节有自己的编码，它们的模糊音（在 > 后面）却仍按声母和韵母来打：{0}",
     "These syllables have codes of their own, but the spellings people confuse them with (behind "
     "the >) are still typed by initial and final: {0}"},
    {"scheme.warn_fuzzy_partial", "这些模糊音打不出来：{0}",
     "These confusable spellings cannot be typed: {0}"},
    {"scheme.warn_ignored_files", "这些文件没有导入：{0}", "These files were not imported: {0}"},
    {"scheme.warn_missing",
     "有 {0} 个音节没有编码：{1}。写着“=”的用那个编码，其余的打不出来：finals "
     "里是不是少了它们的韵母？",
     "Syllables without a code ({0}): {1}. Those with “=” get that code, the others cannot be "
     "typed: are their finals missing in finals?"},
    {"scheme.warn_short_codes", "大多数编码都不到 max_code_len 那么长。这是不是简码表？请用全码。",
     "Most codes are shorter than max_code_len. Does the table hold abbreviations? Please use the "
     "full codes."},
    {"scheme.warn_single_key", "这些键单独就是一个音节：{0}",
     "These keys alone are a syllable: {0}"},
    {"scheme.warn_skipped", "跳过了 {0} 行（行号: 内容）：{1}",
     "Skipped lines: {0} (number: line). {1}"},
    {"scheme.warn_truncated", "有 {0} 个编码太长，只用了前 {1} 个键。",
     "Codes that are too long, so that only their first {1} keys are used: {0}"},
    {"scheme.warn_unknown_field", "不认识 {0}，没有使用它。请看看有没有写错，或放错地方。",
     "{0} is not known and not used. Please check its name and its place."},
    {"scheme.warn_unused", "有 {0} 项用不上：{1}。请看看有没有写错。",
     "Entries that are never used ({0}): {1}. Please check them."},
    {"scheme.warn_uv", "这些音节只能按 u 和 ü 中的一个键打：{0}",
     "These syllables can be typed only with one of the keys for u and ü: {0}"},
    {"scheme.warn_uv_dropped", "这些 u 和 ü 的互换会和别的音节冲突，没有使用：{0}",
     "These exchanges of u and ü would clash with other syllables and are not used: {0}"},
};

// What checks say about a field; a "*" in the middle or at the end stands for any words,
// which the texts take over.
constexpr SchemeFindingText kReasons[] = {
    {"missing", "还没有写", "is missing"},
    {"not a string", "应是引号里的文字", "must be a text in quotation marks"},
    {"empty", "不能是空的", "must not be empty"},
    {"longer than * characters", "最多 * 个字符", "may have at most * characters"},
    {"not true or false", "应是 true 或 false，不加引号",
     "must be true or false, without quotation marks"},
    {"not an object", "应是 { … }", "must be { … }"},
    {"the file must be one JSON object", "整个文件应是一个 { … }",
     "the whole file must be one { … }"},
    {"an aux-code scheme has no shuangpin", "不属于 kind 是 aux_code 的方案",
     "does not belong to a scheme whose kind is aux_code"},
    {"a shuangpin scheme has no aux_code", "不属于 kind 是 shuangpin 的方案",
     "does not belong to a scheme whose kind is shuangpin"},
    {"not a whole number", "应是整数，不加引号", "must be a whole number, without quotation marks"},
    {"must be 1", "应是 1", "must be 1"},
    {"must be shuangpin or aux_code", "应是 \"shuangpin\"（双拼）或 \"aux_code\"（辅助码）",
     "must be \"shuangpin\" or \"aux_code\" (shape codes)"},
    {"not a valid id*", "只能用 a-z、0-9 和 . _ -，以字母或数字开头，不以 . 结尾，最多 64 个",
     "takes only a-z, 0-9 and . _ -, a letter or digit first, no . last, at most 64"},
    {"differs from the folder's name *", "应和文件夹同名：*", "must be the folder's name, *"},
    {"only https:// links", "应以 https:// 开头", "must begin with https://"},
    {"a file name without folders", "应只是文件名，不含文件夹",
     "must be a file name without folders"},
    {"letters a-z, each once", "应是用到的小写字母，每个一次，如 \"abcdefg\"",
     "must be the small letters in use, each once, like \"abcdefg\""},
    {"a whole number 1-24", "应是 1 到 24 的整数，不加引号",
     "must be a whole number from 1 to 24, without quotation marks"},
    {"must be chars.tsv", "应是 \"chars.tsv\"", "must be \"chars.tsv\""},
    {"a built-in scheme must give its data's hash", "自带的方案要写：chars.tsv 的 SHA-256",
     "is needed for a built-in scheme: the SHA-256 of chars.tsv"},
    {"64 lowercase hex digits", "应是 64 个小写的十六进制数字，也可以不写",
     "must be 64 small hexadecimal digits, or be left out"},
    {"only prefix", "只能是 \"prefix\"，也可以不写", "can only be \"prefix\", or be left out"},
    {"last or any", "应是 \"last\" 或 \"any\"，也可以不写",
     "must be \"last\" or \"any\", or be left out"},
    {"zh, ch or sh with one key", "应是 zh、ch 或 sh，各有一个键",
     "must be zh, ch or sh with one key"},
    {"a text or {zh, en}", "应是文字，或 { \"zh\": …, \"en\": … }",
     "must be a text, or { \"zh\": …, \"en\": … }"},
    {"not one key", "应是引号里的一个键，如 \"v\"",
     "must be one key in quotation marks, like \"v\""},
    {"a key must be a-z or ;", "只能用小写的 a-z 和 ; 键",
     "takes only the keys a-z, written small, and ;"},
    {"not a code or a list of 1-4 codes", "应是一个编码，如 \"ah\"，或 [ … ] 里的 1 到 4 个",
     "must be a code, like \"ah\", or 1 to 4 of them in [ … ]"},
    {"codes must be strings", "里的编码要加引号", "needs quotation marks around its codes"},
    {"a code cannot start with ;", "不能以 ; 键开头：音节的第一个键应是字母",
     "cannot begin with the key ;: the first key of a syllable is a letter"},
    {"a code is keys a-z or ;", "的编码只能用小写的 a-z 和 ; 键",
     "takes only codes of the keys a-z, written small, and ;"},
    {"the same code twice", "里同一个编码写了两次", "has the same code twice"},
    {"the same key twice", "里同一个键写了两次", "has the same key twice"},
    {"more than * entries", "最多 * 项", "may have at most * entries"},
    {"not a pinyin spelling", "不是拼音：只用小写字母，ü 写成 v",
     "is no pinyin: use small letters, and v for ü"},
    {"fixed_key needs finals.er or a code for er in zero_initials",
     "还没有键：用 fixed_key 时要写它，或在 zero_initials 里写 er 的编码",
     "has no key: fixed_key needs one, or a code for er in zero_initials"},
    {"keys a-z and ;, each once", "应是用到的键，小写的 a-z 和 ;，每个一次，如 \"abcdefg\"",
     "must be the keys in use, a-z and ;, each once, like \"abcdefg\""},
    {"not an initial", "不是声母。前面写声母，后面写键，如 \"zh\": \"v\"",
     "is no initial. The initial comes first and its key behind it, like \"zh\": \"v\""},
    {"not a key or a list of 1-4 keys", "应是一个键，如 \"h\"，或 [ … ] 里的 1 到 4 个",
     "must be a key, like \"h\", or 1 to 4 of them in [ … ]"},
    {"not a final", "不是韵母。前面写韵母，后面写键，如 \"ang\": \"h\"；ü 写成 v",
     "is no final. The final comes first and its key behind it, like \"ang\": \"h\"; ü is written "
     "v"},
    {"zh, ch and sh must be given when finals are", "还没有键。写了 finals 就要写 zh、ch 和 sh",
     "has no key. With finals, zh, ch and sh are needed"},
    {"not a field of zero_initial", "不认识。那里可以写 mode、key、also 和 keep_literal",
     "is not known. What can stand there is mode, key, also and keep_literal"},
    {"explicit, double_first, first_plus_final or fixed_key",
     "应是 \"explicit\"、\"double_first\"、\"first_plus_final\" 或 \"fixed_key\"",
     "must be \"explicit\", \"double_first\", \"first_plus_final\" or \"fixed_key\""},
    {"another mode", "应是和 mode 不同的另一种", "must be another one than mode"},
    {"fixed_key needs a key", "还没有写：mode 是 fixed_key 时需要一个键",
     "is missing: the mode fixed_key needs a key"},
    {"an initial with an object of finals", "应是声母，后面是 { 韵母: 韵母 }",
     "must be an initial with { final: final }"},
    {"a final with a final or a list of 1-4 finals",
     "应是韵母，后面是一个韵母，或 [ … ] 里的 1 到 4 个",
     "must be a final with another one, or 1 to 4 of them in [ … ]"},
    {"a list of 2-8 syllables", "应是 [ … ] 里的 2 到 8 个音节",
     "must be 2 to 8 syllables in [ … ]"},
    {"keys a-z and ;", "只能用小写的 a-z 和 ; 键", "takes only the keys a-z, written small, and ;"},
    {"a scheme without finals must list its syllables",
     "还没有写。写上韵母的键，或在 syllables 里写出每个音节的编码",
     "is missing. Give the finals their keys, or write the code of each syllable into syllables"},
    {"the final * has no key", "用了韵母 *，可是它在 finals 里没有键",
     "uses the final *, which has no key in finals"},
    {"not a syllable or a fuzzy spelling of one", "不是音节", "is no syllable"},
    {"not a syllable", "里有一个不是音节", "names something that is no syllable"},
    {"no alphabet or max_code_len", "里还没有写 alphabet 或 max_code_len",
     "has no alphabet or no max_code_len"},
    {"kind", "kind 和它所在的文件夹不符", "kind does not fit the folder that it lies in"},

    {"nested more than 32 levels", "括号套了 32 层以上",
     "there are more than 32 brackets inside each other"},
    {"the key \"*\" appears twice", "“*”写了两次，请去掉一个", "“*” is there twice; take one away"},

    {"no chars.tsv", "里面没有 chars.tsv", "there is no chars.tsv in it"},
    {"no scheme.json", "里面没有 scheme.json", "there is no scheme.json in it"},
    {"no folder *", "没有文件夹 *", "there is no folder *"},
    {"the folder is a link", "文件夹是链接，请用文件夹本身",
     "the folder is a link; use the folder itself"},
    {"scheme.json is a link", "scheme.json 是链接，请用文件本身",
     "scheme.json is a link; use the file itself"},
    {"cannot read scheme.json", "读不了 scheme.json", "scheme.json cannot be read"},

    {"line longer than 1 KB*", "超过 1 KB*", "longer than 1 KB*"},
    {"not one character*", "开头不是单独一个字（字和编码之间要用 Tab，不是空格）*",
     "does not begin with a single character (between it and its codes belongs a tab, no blank)*"},
    {"U+FFFD, private use or control character*", "不是可以使用的字符*", "no usable character*"},
    {"not a Chinese character*", "不是汉字*", "no Chinese character*"},
    {"no code*", "没有编码（字后面是一个 Tab，再是编码）*",
     "no code (behind the character come a tab and the codes)*"},
    {"a code with keys outside the alphabet*",
     "编码里有 alphabet 里没有的键（编码之间用逗号，不用空格）*",
     "a code with keys that alphabet does not have (codes are separated by commas, not blanks)*"},
};

// The words that "*" stands for, or false.
bool matches(std::string_view reason, std::string_view text, std::string_view* any) {
  // Only the first "*" is a wildcard; a second one would have to appear in the text as it is.
  const size_t star = reason.find('*');
  // Leaves *any alone, so the caller has to start with an empty one.
  if (star == reason.npos) return text == reason;
  const std::string_view start = reason.substr(0, star);
  const std::string_view end = reason.substr(star + 1);
  // The length test keeps the start and the end from sharing characters. "longer than characters"
  // has the right start (12 characters) and the right end (11), but is only 22 long; without the
  // test the length computed below would wrap around. The "*" may stand for nothing, so "no code*"
  // also fits a bare "no code".
  if (text.size() < start.size() + end.size() || !text.starts_with(start) || !text.ends_with(end)) {
    return false;
  }
  *any = text.substr(start.size(), text.size() - start.size() - end.size());
  return true;
}

// A text without "*" comes back as it is, and the words that were found are dropped. That is how
// the row for "not a valid id*" leaves out what the check added.
std::string with_words(std::string_view text, std::string_view any) {
  std::string result(text);
  const size_t star = result.find('*');
  if (star != result.npos) result.replace(star, 1, any);
  return result;
}

// "[...] parse error at line 3, column 5: ..."
bool find_place(std::string_view text, std::string* line, std::string* column) {
  // Gives the digits right behind the words, or nothing if the words are missing or no digit
  // follows. The number stays text, so its size doesn't matter. If the digits run to the end,
  // find_first_not_of gives npos and substr takes all that is left.
  const auto number_behind = [&](std::string_view words) {
    const size_t at = text.find(words);
    if (at == text.npos) return std::string();
    const std::string_view rest = text.substr(at + words.size());
    return std::string(rest.substr(0, rest.find_first_not_of("0123456789")));
  };
  *line = number_behind("parse error at line ");
  *column = number_behind(", column ");
  // Both numbers are needed, since the sentence in explain names the line and the column.
  return !line->empty() && !column->empty();
}

// Tries three things in turn: a row of kReasons, the place in a JSON parser's message, and at last
// the argument itself for both languages. "longer than 64 characters" fits a row with "64" for the
// "*", and becomes "may have at most 64 characters".
SchemeWords explain(const std::string& argument) {
  // The first row that fits wins, so a row with a wide "*" must stand behind the narrower ones
  // that it would also fit.
  for (const SchemeFindingText& reason : kReasons) {
    // Declared inside the loop, so that nothing of an earlier row is left when a row without "*"
    // fits.
    std::string_view any;
    if (matches(reason.code, argument, &any)) {
      return {with_words(reason.zh, any), with_words(reason.en, any)};
    }
  }
  std::string line, column;
  // Of the parser's message only the place is kept; its own explanation is replaced by the usual
  // causes. Rows of kReasons go first, so a message that has one never gets here.
  if (find_place(argument, &line, &column)) {
    return {"第 " + line + " 行第 " + column +
                " 列附近。看看这里和上一行是不是少了或多了逗号、括号、引号（要用半角的 "
                "\"），或者写了注释",
            "near line " + line + ", column " + column +
                ". Is a comma, bracket or quotation mark (a plain \") missing or too many, here or "
                "in the line above? Comments are not allowed"};
  }
  // Names, counts and codes read the same in both languages.
  return {argument, argument};
}

// Null for a code that isn't in the table. Otherwise it points into the constant table, so it
// stays valid and nobody has to free it.
const SchemeFindingText* find_text(std::string_view code) {
  const auto* found =
      std::find_if(std::begin(kTexts), std::end(kTexts),
                   [&](const SchemeFindingText& text) { return text.code == code; });
  return found == std::end(kTexts) ? nullptr : found;
}

// How many arguments its text has room for.
size_t places_in(std::string_view code) {
  const SchemeFindingText* text = find_text(code);
  // Looks for the highest number first, because lower ones may be unused: "scheme.err_hash" has
  // {0} and {2} but no {1}, and still takes 3 arguments. Places have one digit, so ten arguments
  // are the most there can be.
  for (int last = 9; text && last > 0; --last) {
    if (text->zh.find("{" + std::to_string(last) + "}") != text->zh.npos) return last + 1;
  }
  // Also the answer for an unknown code and for a text without places. parse_scheme_error then
  // keeps all that follows the colon as one argument.
  return 1;
}

std::string fill(std::string_view text, const std::vector<SchemeWords>& words,
                 std::string SchemeWords::*language) {
  std::string result;
  for (size_t at = 0; at < text.size();) {
    // Takes any single byte between braces for a digit without checking it, so the texts in kTexts
    // must not have other characters there.
    if (text[at] == '{' && at + 2 < text.size() && text[at + 2] == '}') {
      // What is put in isn't searched again, so braces inside an argument, like those in "must be
      // { … }", stay as they are.
      result += words[static_cast<size_t>(text[at + 1] - '0')].*language;
      at += 3;
    } else {
      // Goes on byte by byte, which is fine for Chinese text, since in UTF-8 no byte of a longer
      // character equals a brace.
      result += text[at++];
    }
  }
  return result;
}

}  // namespace

// A view of the table itself, with no copy made; it can be kept for as long as the program runs.
std::span<const SchemeFindingText> scheme_finding_texts() { return kTexts; }

std::vector<SchemeWords> explain_scheme_finding(std::string_view code,
                                                const std::vector<std::string>& args) {
  // Here the two arguments are one reason in Chinese and in English, the way a ZipError holds it,
  // and not two separate ones. They become a single pair for {0} and need no translation.
  if (code == "scheme.err_zip" && args.size() == 2) return {{args[0], args[1]}};
  std::vector<std::string> all = args;
  // Makes sure that all[0] exists before the next check reads it. The words put in are a row of
  // kReasons, so they come out in both languages.
  if (code == "scheme.err_not_package" && (all.empty() || all[0].empty())) {
    all = {"no scheme.json"};
  }
  // A bare file name means that this file is missing; with "no" in front it fits its row of
  // kReasons.
  if (code == "scheme.err_not_package" && all[0] == "chars.tsv") all[0] = "no chars.tsv";
  // The text has a second place for the limit. A finding that names only what is too large gets
  // this one.
  if (code == "scheme.err_too_big" && all.size() == 1) all.emplace_back("256 KB");
  // Fills up with empty arguments, so that fill finds one for each place, but cuts none off when
  // there are more than the text uses.
  all.resize(std::max(all.size(), places_in(code)));
  std::vector<SchemeWords> explained;
  for (const std::string& argument : all) explained.push_back(explain(argument));
  return explained;
}

// Both texts are empty for an unknown code. For "scheme.err_field" with "name" and "missing" the
// English one is "Something in scheme.json needs a change: name is missing".
SchemeWords scheme_finding_sentence(std::string_view code, const std::vector<std::string>& args) {
  const SchemeFindingText* text = find_text(code);
  if (!text) return {};
  const std::vector<SchemeWords> words = explain_scheme_finding(code, args);
  return {fill(text->zh, words, &SchemeWords::zh), fill(text->en, words, &SchemeWords::en)};
}

// Reads a line like "code: first, second". Without a colon the whole text is the code and there
// are no arguments. Only the first colon separates, so later ones stay in the arguments.
SchemeFinding parse_scheme_error(std::string_view text) {
  const size_t colon = text.find(':');
  SchemeFinding finding{std::string(text.substr(0, colon)), {}};
  if (colon == text.npos) return finding;
  std::string_view rest = text.substr(colon + 1);
  while (rest.starts_with(' ')) rest.remove_prefix(1);
  for (size_t left = places_in(finding.code); left > 1; --left) {
    const size_t comma = rest.find(", ");
    // Fewer arguments than places are no error here; explain_scheme_finding pads them later.
    if (comma == rest.npos) break;
    finding.args.emplace_back(rest.substr(0, comma));
    rest.remove_prefix(comma + 2);
  }
  // What is left is the last argument. An empty rest isn't added, so a code with a bare colon
  // behind it has no arguments.
  if (!rest.empty()) finding.args.emplace_back(rest);
  return finding;
}

}  // namespace mivora
