#include "service/translation/glossary_store.h"

#include <algorithm>
#include <tuple>
#include <utility>

#include "platform/data_folders.h"

namespace mivora {
namespace {

constexpr std::chrono::seconds kCheckInterval(2);

bool is_latin(std::string_view text) {
  return !text.empty() && std::all_of(text.begin(), text.end(), [](char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '-' || c == '\'';
  });
}

}  // namespace

std::string glossary_pack_path(std::string_view source, std::string_view target) {
  return user_data_path("glossary") + "/" + glossary_pack_id(source, target) + ".gloss";
}

void GlossaryStore::check(const std::string& source, const std::string& target, Pack* pack) {
  const std::string path = glossary_pack_path(source, target);
  kolva::platform::FileInfo file;
  const bool exists = kolva::platform::get_file_info(path, &file);
  const auto identity = [](const kolva::platform::FileInfo& info) {
    return std::tuple(info.mtime_ns, info.size, info.inode);
  };
  if (!exists || identity(file) != identity(pack->file)) pack->glossary.reset();
  pack->file = file;
  if (!exists || pack->glossary) return;
  auto glossary = std::make_unique<Glossary>();
  if (glossary->open(path) && glossary->header().source == source &&
      glossary->header().target == target) {
    pack->glossary = std::move(glossary);
  }
}

std::vector<GlossSense> GlossaryStore::lookup(const std::string& source, const std::string& target,
                                              std::string_view text, std::string_view reading) {
  if (target.empty()) return {};
  std::lock_guard lock(mutex_);
  Pack& pack = packs_[glossary_pack_id(source, target)];
  const auto now = std::chrono::steady_clock::now();
  if (!pack.checked || now - *pack.checked >= kCheckInterval) {
    pack.checked = now;
    check(source, target, &pack);
  }
  return pack.glossary ? pack.glossary->lookup(text, reading) : std::vector<GlossSense>();
}

GlossaryStore& glossary_store() {
  static GlossaryStore store;
  return store;
}

std::string candidate_gloss(const std::string& chinese_target, const std::string& english_target,
                            std::string_view text, std::string_view reading, bool english) {
  english |= is_latin(text);
  const std::string& target = english ? english_target : chinese_target;
  std::string gloss;
  for (const GlossSense& sense : glossary_store().lookup(english ? "en" : "zh", target, text,
                                                         english ? std::string_view() : reading)) {
    if (!gloss.empty()) gloss += '\x1E';
    gloss.append(gloss_pos_label(sense.pos)).append("\x1F").append(sense.text);
  }
  return gloss;
}

}  // namespace mivora
