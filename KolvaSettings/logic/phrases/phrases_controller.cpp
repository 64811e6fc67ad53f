/*
 * Holds the phrase list that is shown, with its editor and prompt, and carries out loading,
 * changes, import and export. Files are handled on a worker; the coroutines then take the result
 * into the shared state and call changed(). Each change goes through write() to changeFile, which
 * applies a callback to a freshly read document, so a phrase is looked up in the file as it is now
 * and not in the list on screen. isBusy_ keeps a second write or export from starting, and
 * generation_ discards a load that a write has overtaken.
 */
#include "KolvaSettings/logic/phrases/phrases_controller.h"

#include <algorithm>
#include <set>
#include <utility>

namespace kolva::settings {
namespace {

using Phrases = PhrasesController::Phrases;
using Encoding = mivora::DecodedPhraseFile::Encoding;

constexpr const char* copySuffix = ".gbk-backup";

// Made on a worker, and shared instead of copied.
struct Contents {
  std::shared_ptr<const Phrases> phrases;
  size_t beyondLimit = 0;
  bool lossless = true;
};

PhraseProblem problemOf(const PhraseError& error) {
  if (error.moving) return PhraseProblem::of("general.data_moving");
  return {LocalText::failure(error.error)};
}

PhraseProblem unreadable(const std::string& folder) {
  return PhraseProblem::of("mac.phrases.unreadable", {PhraseFile::path(folder)});
}

Result<Contents, PhraseProblem> readContents(const std::string& folder) {
  const auto file = PhraseFile::readOwn(folder);
  if (!file) return file.error();
  const auto decoded = mivora::decode_phrases(file->value_or(""));
  // Parsed without a limit so that the surplus can be counted. With a limit of 3 and 5 phrases in
  // the file, 3 are shown and 2 reported as beyond it.
  Phrases phrases = mivora::parse_decoded_phrases(decoded.text, std::string::npos);
  const size_t total = phrases.size();
  if (total > mivora::kMaxPhrases) phrases.resize(mivora::kMaxPhrases);
  const size_t beyond = total - phrases.size();
  return Contents{std::make_shared<const Phrases>(std::move(phrases)), beyond, decoded.lossless};
}

// Runs on a worker: reads the file, lets `change` edit the document, proves that the result reads
// back, and replaces the file. Nothing is written if `change` returns a problem. Its second
// argument is the list before the change.
Result<Contents, PhraseProblem> changeFile(
    const std::string& folder,
    const std::function<std::optional<PhraseProblem>(PhraseDocument&, const Phrases&)>& change,
    const std::function<void()>& beforeReplace) {
  const auto file = PhraseFile::readOwn(folder);
  if (!file) return file.error();
  PhraseDocument document(*file);
  // What couldn't be decoded would be lost in writing, so such a file is left alone.
  if (!document.lossless()) return unreadable(folder);
  Phrases old = document.phrases();
  if (const auto problem = change(document, old)) return *problem;
  const size_t total = document.count();
  // The file still reads as the old list, so it isn't touched. An import that finds nothing new
  // ends here.
  if (document.reads(old)) {
    const size_t beyond = total - old.size();
    return Contents{std::make_shared<const Phrases>(std::move(old)), beyond};
  }
  const std::string bytes = document.bytes();
  if (bytes.size() > PhraseFile::maxBytes) {
    return PhraseProblem::of("mac.phrases.file_too_large", {PhraseFile::path(folder)});
  }
  const auto readBack = mivora::decode_phrases(bytes);
  Phrases now = mivora::parse_decoded_phrases(readBack.text);
  // Parses the very bytes that will be written. A text that would split into two phrases, or
  // swallow the next one, is caught here while the old file is still whole.
  if (!readBack.lossless || !document.reads(now)) {
    return PhraseProblem::of("mac.phrases.unstorable");
  }
  // The document is written as UTF-8 whatever it was before, so a GBK file leaves a copy of its
  // old bytes.
  const auto replaced = PhraseFile::replace(
      folder, bytes, *file, document.encoding() == Encoding::gbk ? copySuffix : "", beforeReplace);
  if (!replaced) return replaced.error();
  // Counted anew, because removal lets later phrases move up. With a limit of 3, removing one of 5
  // leaves 4: 3 listed and 1 beyond.
  const size_t left = total - now.size();
  return Contents{std::make_shared<const Phrases>(std::move(now)), left};
}

LocalText number(size_t value) { return LocalText::literal(std::to_string(value)); }

struct ImportCount {
  size_t read = 0;
  size_t added = 0;
  size_t firstLine = 0;  // refused for their first line
  bool isFull = false;
};

// Adds what isn't there yet.
void merge(const Phrases& found, const Phrases& old, PhraseDocument* document, ImportCount* count) {
  std::set<std::pair<std::string, std::string>> known;
  for (const CustomPhrase& phrase : old) known.emplace(phrase.code, phrase.text);
  for (const CustomPhrase& phrase : found) {
    if (known.contains({phrase.code, phrase.text})) continue;
    const bool isRefused = mivora::first_phrase_line_needs_head(phrase.text);
    if (!isRefused && old.size() + count->added >= mivora::kMaxPhrases) {
      count->isFull = true;
      return;
    }
    // Refused phrases are remembered too, so one that occurs twice in the import is counted once.
    known.emplace(phrase.code, phrase.text);
    if (isRefused) {
      ++count->firstLine;
    } else {
      document->append(phrase);
      ++count->added;
    }
  }
}

}  // namespace

const char* titleKey(PhraseExportFormat format) {
  return format == PhraseExportFormat::sogou ? "phrases.filter_sogou" : "phrases.filter_rime";
}

const char* fileName(PhraseExportFormat format) {
  return format == PhraseExportFormat::sogou ? "phrases.ini" : "custom_phrase.txt";
}

Task<void> PhrasesController::load() {
  // A write in progress shows its own result when it ends, so there is nothing to load.
  if (isBusy_) co_return;
  // Keeps the controller alive while the coroutine waits.
  const auto self = shared_from_this();
  const int generation = generation_;
  auto asking = folder_->dataFolder();
  const auto folder = co_await asking;
  std::optional<Result<Contents, PhraseProblem>> contents;
  if (folder) {
    auto reading = on_worker([path = *folder] { return readContents(path); });
    const auto read = co_await reading;
    contents = read;
  } else {
    contents = problemOf(folder.error());
  }
  // A write began after this load, whose contents may be older than what the write shows.
  if (generation != generation_) co_return;
  isLoaded_ = static_cast<bool>(*contents);
  blocked_.reset();
  if (isLoaded_) {
    show((*contents)->phrases);
    beyondLimit_ = (*contents)->beyondLimit;
    // The list is still shown, but the reason is set, as changeFile would refuse to write this
    // file.
    if (!(*contents)->lossless) blocked_ = unreadable(*folder).reason;
  } else {
    phrases_ = std::make_shared<const Phrases>();
    beyondLimit_ = 0;
    blocked_ = PhraseMessages::failure("mac.phrases.error_read", contents->error());
  }
  changed();
}

// The swap itself happens at once, while the capture is made. The worker gets the old pointer and
// frees the list if nobody else, such as a prompt, still holds it.
void PhrasesController::show(std::shared_ptr<const Phrases> phrases) {
  // To free 100,000 of them takes longer than a turn of the event loop may.
  start_worker([old = std::exchange(phrases_, std::move(phrases))] {});
}

// Doesn't check isBusy_, so callers must do so first, with no wait in between. On failure the
// shown list stays as it was and the problem is returned, for the caller to report.
Task<std::optional<PhraseProblem>> PhrasesController::write(Change change) {
  using Outcome = std::optional<PhraseProblem>;
  const auto self = shared_from_this();
  // From here on a load that is still waiting for its data is out of date.
  ++generation_;
  isBusy_ = true;
  changed();
  auto asking = folder_->dataFolder();
  const auto folder = co_await asking;
  if (!folder) {
    isBusy_ = false;
    changed();
    co_return Outcome(problemOf(folder.error()));
  }
  auto changing = on_worker([path = *folder, change, before = beforeReplace] {
    return changeFile(path, change, before);
  });
  const auto contents = co_await changing;
  // Cleared on failure too, and before changed(), so that listeners see the controller ready
  // again.
  isBusy_ = false;
  if (!contents) {
    changed();
    co_return Outcome(contents.error());
  }
  ++generation_;
  show(contents->phrases);
  beyondLimit_ = contents->beyondLimit;
  isLoaded_ = true;
  blocked_.reset();
  changed();
  co_return Outcome();
}

// Loads first, so that the list already shows the true state of the file when the message appears.
// The callers don't wait for it: `why` is therefore taken by value, and `what` has to outlive the
// call, as a literal does.
Task<void> PhrasesController::report(const char* what, PhraseProblem why) {
  const auto self = shared_from_this();
  auto loading = load();
  co_await loading;
  tell(PhraseMessages::failure(what, why));
}

Task<void> PhrasesController::writeOrReport(Change change) {
  if (isBusy_) co_return;
  const auto self = shared_from_this();
  auto writing = write(std::move(change));
  const auto problem = co_await writing;
  if (problem) report("phrases.error_save", *problem);
}

void PhrasesController::tell(LocalText text) {
  prompt_ = Prompt{std::move(text)};
  changed();
}

void PhrasesController::dismissPrompt() {
  prompt_.reset();
  changed();
}

void PhrasesController::beginAdd() {
  if (!canChange()) return;
  if (phrases_->size() >= mivora::kMaxPhrases) return tell(PhraseProblem::full().reason);
  editor_.emplace();
  changed();
}

void PhrasesController::beginEdit(size_t index) {
  if (!canChange() || index >= phrases_->size()) return;
  // The phrase is stored with its index, so that saving can find it again if the list has shifted.
  editor_.emplace(PhraseTarget{index, phrases()[index]});
  changed();
}

void PhrasesController::edit(const std::function<void(PhraseDraft&)>& change) {
  if (!editor_) return;
  change(*editor_);
  changed();
}

void PhrasesController::cancelEditor() {
  // While a write runs the editor stays, since a failure is to be shown in it.
  if (isBusy_) return;
  editor_.reset();
  changed();
}

Task<void> PhrasesController::saveEditor() {
  if (isBusy_ || !editor_ || !editor_->canSave()) co_return;
  const auto self = shared_from_this();
  // Taken before the first wait, so typing during the save doesn't alter what is written.
  const auto phrase = editor_->phrase();
  std::optional<PhraseProblem> problem;
  if (phrase) {
    auto writing = write(
        [phrase = *phrase, original = editor_->original](
            PhraseDocument& document, const Phrases& phrases) -> std::optional<PhraseProblem> {
          if (original) {
            // The phrase may have moved or vanished since the editor opened. If it can't be found
            // the save fails, and no other phrase is overwritten.
            const auto index = original->findIn(phrases);
            if (!index) return PhraseProblem::changed();
            document.replace(*index, phrase);
          } else if (phrases.size() >= mivora::kMaxPhrases) {
            return PhraseProblem::full();
          } else {
            document.append(phrase);
          }
          return {};
        });
    const auto written = co_await writing;
    problem = written;
  } else {
    problem = phrase.error();
  }
  if (!problem) {
    // Works only because write() has already cleared isBusy_.
    cancelEditor();
    co_return;
  }
  auto loading = load();
  co_await loading;
  // The editor may have been closed during the load; edit() then does nothing.
  edit([&](PhraseDraft& draft) {
    draft.failure = PhraseMessages::failure("phrases.error_save", *problem);
  });
}

void PhrasesController::askRemove(size_t index) {
  if (!canChange() || index >= phrases_->size()) return;
  const PhraseTarget target{index, phrases()[index]};
  prompt_ = Prompt{LocalText::key("phrases.remove_confirm", {},
                                  {{"phrase", PhraseMessages::row(target.phrase)}}),
                   "phrases.remove", [this, target] {
                     writeOrReport([target](PhraseDocument& document, const Phrases& phrases) {
                       const auto at = target.findIn(phrases);
                       if (at) document.remove(*at);
                       return at ? std::nullopt : std::optional(PhraseProblem::changed());
                     });
                   }};
  changed();
}

void PhrasesController::askClear() {
  if (!canChange() || phrases_->empty()) return;
  LocalText text =
      LocalText::key("phrases.clear_confirm", {}, {{"count", number(phrases_->size())}});
  if (beyondLimit_ > 0) {
    text = LocalText::joined(
        {text, LocalText::key("mac.phrases.clear_beyond",
                              {std::to_string(beyondLimit_), std::to_string(mivora::kMaxPhrases)})},
        "\n\n");
  }
  // Holds the very list that the user was asked about. If the file reads differently by the time
  // of the answer, nothing is removed. Phrases beyond the limit remain and move up into the list.
  prompt_ = Prompt{std::move(text), "phrases.clear", [this, expected = phrases_] {
                     writeOrReport([expected](PhraseDocument& document, const Phrases& phrases) {
                       const bool isSame = phrases == *expected;
                       if (isSame) document.removeAll();
                       return isSame ? std::nullopt : std::optional(PhraseProblem::changed());
                     });
                   }};
  changed();
}

Task<void> PhrasesController::importFile(std::string path) {
  if (!canChange()) co_return;
  const auto self = shared_from_this();
  auto reading = on_worker([path]() -> Result<std::shared_ptr<const Phrases>, PhraseProblem> {
    const auto bytes = PhraseFile::read(path);
    if (!bytes) return bytes.error();
    return std::make_shared<const Phrases>(mivora::parse_any_phrases(*bytes));
  });
  const auto found = co_await reading;
  if (!found) {
    tell(PhraseMessages::failure("wordlists.error_open", found.error()));
    co_return;
  }
  if ((*found)->empty()) {
    tell(LocalText::key("phrases.error_format"));
    co_return;
  }
  // Asked again, because another change may have begun while the file was being read.
  if (!canChange()) co_return;
  // Shared with the callback, which fills it on the worker. It is read here only after the write
  // has finished.
  const auto count = std::make_shared<ImportCount>();
  auto writing = write([found = *found, count](PhraseDocument& document,
                                               const Phrases& old) -> std::optional<PhraseProblem> {
    *count = {.read = found->size()};
    merge(*found, old, &document, count.get());
    return {};
  });
  const auto problem = co_await writing;
  if (problem) {
    report("phrases.error_save", *problem);
    co_return;
  }
  std::vector<LocalText> lines = {LocalText::key(
      "phrases.imported", {}, {{"read", number(count->read)}, {"added", number(count->added)}})};
  if (count->firstLine > 0) {
    lines.push_back(
        LocalText::key("mac.phrases.import_first_line", {std::to_string(count->firstLine)}));
  }
  if (count->isFull) lines.push_back(PhraseProblem::full().reason);
  tell(LocalText::lines(std::move(lines)));
}

Task<void> PhrasesController::exportTo(std::string path, PhraseExportFormat format) {
  if (isBusy_) co_return;
  const auto self = shared_from_this();
  // Keeps changes away during the export. The generation stays the same, because the list doesn't
  // change and a running load may still be shown.
  isBusy_ = true;
  changed();
  using Exported = Result<std::pair<size_t, size_t>, PhraseProblem>;  // written, left out
  std::optional<Exported> exported;
  auto asking = folder_->dataFolder();
  const auto folder = co_await asking;
  if (folder) {
    auto writing = on_worker([own = *folder, path, format]() -> Exported {
      const auto file = PhraseFile::readOwn(own);
      if (!file) return file.error();
      // Exports what the file holds now, without the phrases beyond the limit. If none are left
      // the user learns that the file has changed, and no empty file is written.
      const Phrases phrases = PhraseDocument(*file).phrases();
      if (phrases.empty()) return PhraseProblem::changed();
      // Only the Rime writer sets this; for the other format it stays 0. With 10 phrases and 2
      // skipped the result is the pair 8 and 2.
      size_t skipped = 0;
      const std::string bytes = format == PhraseExportFormat::sogou
                                    ? mivora::serialize_utf16_phrases(phrases)
                                    : mivora::serialize_rime_custom_phrases(phrases, &skipped);
      const auto written = PhraseFile::exportTo(path, bytes, PhraseFile::path(own));
      if (!written) return written.error();
      return std::pair(phrases.size() - skipped, skipped);
    });
    const auto written = co_await writing;
    exported = written;
  } else {
    exported = problemOf(folder.error());
  }
  isBusy_ = false;
  if (!*exported) {
    tell(PhraseMessages::failure("phrases.error_export", exported->error()));
    co_return;
  }
  const auto [count, skipped] = **exported;
  tell(LocalText::key(skipped == 0 ? "phrases.exported" : "phrases.exported_skipped", {},
                      {{"count", number(count)}, {"skipped", number(skipped)}}));
}

}  // namespace kolva::settings
