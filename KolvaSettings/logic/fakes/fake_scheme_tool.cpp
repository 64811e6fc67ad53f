/*
 * Answers scheme commands as JSON from the imported `packs` and the list of built-in ids. answer()
 * deals with "list" and "import" first; the other commands need a kind and a ref, which is
 * resolved to a pack or a built-in id before the command is examined. Importing, removing and
 * checking change `packs`, and a later "list" shows the result. How a taken id is treated depends
 * on hasOption, not on the words.
 */
#include "KolvaSettings/logic/fakes/fake_scheme_tool.h"

#include <algorithm>

#include "formats/scheme_ref.h"
#include "platform/files.h"

namespace kolva::settings {
namespace {

using Array = JSONValue::Array;
using Object = JSONValue::Object;

HelperOutput refuse(const char* key) {
  const JSONValue no = Object{{"ok", false}, {"error_key", key}, {"error_args", Array{}}};
  return {1, no.serialized(), ""};
}

// Puts on the prefix that answer() strips again; it is what tells an imported pack from a built-in
// scheme.
std::string refOf(const std::string& id) { return std::string(mivora::kCustomSchemePrefix) + id; }

JSONValue builtInEntry(SchemeKind kind, const std::string& id) {
  const struct {
    const char* id;
    const char* name;
    const char* english;
  } names[] = {{"xiaohe_shuangpin", "小鹤双拼", "Xiaohe Shuangpin"},
               {"shoudao_shuangpin", "首道双拼", "Shoudao Shuangpin"},
               {"components", "部件首字母", "Initials of the parts"}};
  // `id` is a std::string, so this compares text and not pointers. An id without a row in the
  // table is shown under the id itself, in both languages.
  const auto* named = std::find_if(std::begin(names), std::end(names),
                                   [&](const auto& one) { return one.id == id; });
  const bool known = named != std::end(names);
  // This table can be selected although it has no data, but it cannot be exported; exported()
  // refuses the same id, and the two must agree.
  const bool users = id == "user";  // a table that the user fills
  return Object{
      {"ref", id},
      {"id", id},
      {"builtin", true},
      {"label_key",
       kind == SchemeKind::aux ? "advanced.aux_code_scheme_" + id : ShuangpinChoice::titleKey(id)},
      {"name", known ? named->name : id},
      {"name_en", known ? named->english : id},
      {"version", ""},
      {"author", ""},
      {"license", users ? "" : "GPL-3.0-only"},
      {"format", ""},
      {"folder", "/fake/" + std::string(word(kind)) + "/" + id},
      {"state", users ? "no_data" : "ok"},
      {"warnings", 0},
      {"error", ""},
      {"can_delete", false},
      {"can_export", !users},
      {"selectable", true},
  };
}

// Packs bring their own names, so "label_key" stays empty. A pack without a folder gets an
// invented one built from its kind and id.
JSONValue importedEntry(const FakeSchemeTool::Pack& pack) {
  return Object{
      {"ref", refOf(pack.id)},
      {"id", pack.id},
      {"builtin", false},
      {"label_key", ""},
      {"name", pack.name},
      {"name_en", pack.englishName},
      {"version", pack.version},
      {"author", pack.author},
      {"license", pack.license},
      {"format", pack.format},
      {"folder", pack.folder.empty()
                     ? "/fake/schemes/" + std::string(folderName(pack.kind)) + "/" + pack.id
                     : pack.folder},
      {"state", pack.state},
      {"warnings", pack.warnings},
      {"error", pack.error},
      {"can_delete", true},
      {"can_export", true},
      {"selectable", pack.selectable()},
  };
}

// The same for every scheme of a kind.
JSONValue view(SchemeKind kind) {
  // The adjacent literals join into one text. It must stay valid JSON, because the parsed value is
  // taken below without a check.
  const char* text =
      kind == SchemeKind::aux
          ? R"({"ok":true,"error":"","lines_read":7000,"skipped":2,"characters":6998,)"
            R"("common_total":3500,"common_covered":3465,"max_code_len":2,)"
            R"("samples":[["张",["gc"]],["林",["mm","mb"]]]})"
          : R"({"ok":true,"error":"","keys":[)"
            R"({"key":"q","initials":["q"],"finals":["iu"]},)"
            R"({"key":"w","initials":["w"],"finals":["ei"]},)"
            R"({"key":"e","initials":[],"finals":["e"]},)"
            R"({"key":"u","initials":["sh"],"finals":["u"]}],)"
            R"("zero_initials":[["a",["aa"]],["ai",["ai","ad"]]],)"
            R"("exceptions":[],"single_key_codes":[],"erhua_key":""})";
  return JSONValue::parsed(text).value();
}

}  // namespace

std::optional<HelperOutput> FakeSchemeTool::answer(const std::vector<std::string>& words) {
  const std::string command = words.empty() ? "" : words[0];
  if (command == "list") {
    return reply(Object{{"ok", true},
                        {"shuangpin", entries(SchemeKind::shuangpin)},
                        {"aux", entries(SchemeKind::aux)}});
  }
  if (command == "import") {
    // No output at all, unlike the refusals elsewhere, which carry JSON with an error key.
    if (words.size() < 2) return {};
    return import(words[1]);
  }
  // From here on words are command, kind and ref, with an export's target as the fourth.
  if (words.size() < 3) return unknownCommand();

  // Any kind other than "aux" is taken as shuangpin.
  const SchemeKind kind = words[1] == "aux" ? SchemeKind::aux : SchemeKind::shuangpin;
  const std::string& ref = words[2];
  const std::string prefix(mivora::kCustomSchemePrefix);
  // `pack` is null for a built-in ref and also for a prefixed ref that matches nothing. The next
  // test separates the two, so below it a null `pack` means a built-in scheme.
  Pack* pack = ref.starts_with(prefix) ? find(kind, ref.substr(prefix.size())) : nullptr;
  const Strings& builtIn = builtInSchemes(kind);
  if (!pack && std::find(builtIn.begin(), builtIn.end(), ref) == builtIn.end()) {
    return refuse("scheme.err_not_found");
  }
  if (command == "export") return exported(ref, words);
  // `pack` is passed by reference to its place in `packs`, which removed() needs to work out the
  // index.
  if (command == "remove") return pack ? removed(*pack) : refuse("scheme.err_builtin_delete");
  if (command == "check") return pack ? checked(pack) : refuse("scheme.err_not_found");
  if (command == "view") return reply(view(kind));
  return unknownCommand();
}

// Ids are looked up within a kind, so a shuangpin and an aux pack may share one. The pointer is
// good until `packs` changes.
FakeSchemeTool::Pack* FakeSchemeTool::find(SchemeKind kind, const std::string& id) {
  const auto found = std::find_if(packs.begin(), packs.end(), [&](const Pack& pack) {
    return pack.kind == kind && pack.id == id;
  });
  return found == packs.end() ? nullptr : &*found;
}

HelperOutput FakeSchemeTool::import(const std::string& path) {
  Pack pack;
  pack.id = packageID(path);
  if (!mivora::valid_scheme_id(pack.id)) return refuse("scheme.err_not_package");
  // Nothing in the package is read: an id such as "auxdemo" makes an aux pack, and any other
  // beginning a shuangpin one.
  pack.kind = pack.id.starts_with("aux") ? SchemeKind::aux : SchemeKind::shuangpin;
  const std::string kind(word(pack.kind));
  const bool taken = find(pack.kind, pack.id) != nullptr;
  // Both flags stay false for a free id, even if the options are given. When both options are
  // given for a taken id, renaming wins and the old pack is kept.
  const bool renamed = taken && hasOption("--rename");
  const bool replaced = taken && !renamed && hasOption("--replace");
  // With neither option nothing is stored. The reply names the free id that a repeated import with
  // --rename would use: "auxdemo" leads to "auxdemo-2".
  if (taken && !renamed && !replaced) {
    return reply(Object{{"ok", false},
                        {"kind", kind},
                        {"id", pack.id},
                        {"id_taken", true},
                        {"free_id", pack.id + "-2"}},
                 1);
  }
  if (renamed) pack.id += "-2";
  if (replaced) {
    // The old pack goes before the new one is added; afterwards both would match and be erased.
    std::erase_if(packs,
                  [&](const Pack& old) { return old.kind == pack.kind && old.id == pack.id; });
  }
  // Set after the renaming, so that the names carry the "-2" as well.
  pack.name = pack.englishName = pack.id;
  // Pushed as a copy, because the reply below still reads pack.id.
  packs.push_back(pack);
  return reply(Object{{"ok", true},
                      {"kind", kind},
                      {"id", pack.id},
                      {"ref", refOf(pack.id)},
                      {"id_taken", false},
                      {"replaced", replaced},
                      {"renamed", renamed},
                      {"issues", Array{}},
                      {"ignored_files", Array{}},
                      {"error_args", Array{}},
                      {"error_key", ""}});
}

HelperOutput FakeSchemeTool::exported(const std::string& ref,
                                      const std::vector<std::string>& words) const {
  // words[3] is the path to write, so the count is tested before it is used.
  if (words.size() < 4 || ref == "user") return refuse("scheme.err_nothing_to_export");
  // The content is the same two letters for every scheme; only success or failure of the write
  // matters to the reply.
  if (!platform::write_file_atomically(words[3], "PK")) return refuse("scheme.err_export_write");
  return reply(Object{{"ok", true}});
}

HelperOutput FakeSchemeTool::removed(const Pack& pack) {
  // Copied before the erase, after which `pack` no longer refers to the removed element.
  const SchemeKind kind = pack.kind;
  // The index is the distance from the start of the vector, so `pack` must be an element of
  // `packs` itself and never a copy.
  packs.erase(packs.begin() + (&pack - packs.data()));
  return reply(Object{{"ok", true}, {"fallback", fallbackRef(kind)}});
}

HelperOutput FakeSchemeTool::checked(Pack* pack) {
  Array issues;
  // One issue stands for any number of warnings, be it 1 or 5.
  if (pack->warnings > 0) {
    issues.push_back(Object{{"error", false},
                            {"key", "scheme.warn_unused"},
                            {"args", JSONValue::strings({"1", "finals.ue"})},
                            {"where", ""}});
  }
  // The state follows from the warnings alone. A pack that was "failed" leaves that state here and
  // so becomes selectable.
  pack->state = issues.empty() ? "ok" : "warnings";
  return reply(Object{{"ok", true}, {"issues", std::move(issues)}});
}

JSONValue FakeSchemeTool::entries(SchemeKind kind) const {
  Array list;
  for (const std::string& id : builtInSchemes(kind)) list.push_back(builtInEntry(kind, id));
  std::vector<Pack> imported;
  // Copied so that sorting does not disturb `packs`. Built-in schemes come first in their own
  // order, then the imported ones by name, and equal names stay in order of import.
  std::copy_if(packs.begin(), packs.end(), std::back_inserter(imported),
               [&](const Pack& pack) { return pack.kind == kind; });
  std::stable_sort(imported.begin(), imported.end(),
                   [](const Pack& a, const Pack& b) { return a.name < b.name; });
  for (const Pack& pack : imported) list.push_back(importedEntry(pack));
  return list;
}

}  // namespace kolva::settings
