/*
 * Finds the meanings of a candidate in pack files and follows those files as they change on disk.
 * `candidate_gloss` picks the language pair and joins the senses; the store looks at the pair's
 * file, has a new one opened on another thread and collects it in a later look-up. One mutex
 * guards the packs, and the old pack answers until the new one is collected.
 */
#include "service/translation/glossary_store.h"

#include <algorithm>
#include <tuple>
#include <utility>

#include "platform/data_folders.h"

namespace mivora {
namespace {

constexpr std::chrono::seconds kCheckInterval(2);

// ASCII letters, hyphen and apostrophe: "don't" passes, "mp3" and an empty text do not.
bool is_latin(std::string_view text) {
  return !text.empty() && std::all_of(text.begin(), text.end(), [](char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '-' || c == '\'';
  });
}

std::shared_ptr<const Glossary> open_pack(const std::string& path, const std::string& source,
                                          const std::string& target) {
  auto glossary = std::make_shared<Glossary>();
  if (!glossary->open(path) || glossary->header().source != source ||
      glossary->header().target != target) {
    return nullptr;
  }
  // Done before the pack is handed over, so that this work does not fall under the store's lock.
  glossary->read_in();
  return glossary;
}

}  // namespace

std::string glossary_pack_path(std::string_view source, std::string_view target) {
  return user_data_path("glossary") + "/" + glossary_pack_id(source, target) + ".gloss";
}

GlossaryStore::Pack& GlossaryStore::look_at(const std::string& source, const std::string& target) {
  Pack& pack = packs_[glossary_pack_id(source, target)];
  const auto now = std::chrono::steady_clock::now();
  // While an opening is under way no second one may start: assigning over a future from
  // `std::async` would block until the first is done.
  if (pack.next.valid() || (pack.checked && now - *pack.checked < kCheckInterval)) return pack;
  pack.checked = now;
  const std::string path = glossary_pack_path(source, target);
  kolva::platform::FileInfo file;
  const bool exists = kolva::platform::get_file_info(path, &file);
  const auto identity = [](const kolva::platform::FileInfo& info) {
    return std::tuple(info.mtime_ns, info.size, info.inode);
  };
  if (!exists) pack.glossary.reset();
  // Without a glossary the file is tried again at each check, even if it has not changed since it
  // failed to open.
  if (exists && (!pack.glossary || identity(file) != identity(pack.file))) {
    pack.next = std::async(std::launch::async, open_pack, path, source, target);
  }
  pack.file = file;
  return pack;
}

void GlossaryStore::open_ahead(const std::string& source, const std::string& target) {
  if (target.empty()) return;
  std::lock_guard lock(mutex_);
  look_at(source, target);
}

std::vector<GlossSense> GlossaryStore::lookup(const std::string& source, const std::string& target,
                                              std::string_view text, std::string_view reading) {
  if (target.empty()) return {};
  std::lock_guard lock(mutex_);
  Pack& pack = look_at(source, target);
  // The first look-up of a pair waits in `get`; later ones just poll. `open_ahead` leaves `asked`
  // alone, so that first wait is merely shortened.
  const bool first = !std::exchange(pack.asked, true);
  if (pack.next.valid() &&
      (first || pack.next.wait_for(std::chrono::seconds(0)) == std::future_status::ready)) {
    pack.glossary = pack.next.get();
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
    // Two senses become label, 0x1F, text, 0x1E, label, 0x1F, text.
    if (!gloss.empty()) gloss += '\x1E';
    gloss.append(gloss_pos_label(sense.pos)).append("\x1F").append(sense.text);
  }
  return gloss;
}

}  // namespace mivora
