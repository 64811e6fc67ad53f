/*
 * Picks the text for each way in which a backup or a word list can fail, and builds the question
 * before an import. The results are keys with arguments, not finished sentences, so the language
 * is chosen where they are read. Errors that are not an answer from the input method keep their
 * general text; answers get the words of the task at hand.
 */
#include "KolvaSettings/logic/texts/user_file_messages.h"

#include "KolvaSettings/logic/texts/one_line.h"

namespace kolva::settings::UserFileMessages {
namespace {

using Kind = SettingsError::Kind;

LocalText count(int64_t number) { return LocalText::literal(std::to_string(number)); }

// The input method answered, and said no or something that makes no sense.
bool isAnswer(const SettingsError& error) {
  return error.kind == Kind::serverError || error.kind == Kind::malformedReply ||
         error.kind == Kind::rejected;
}

// The key is used only when there was an answer. A timeout, for instance, says nothing about the
// backup and reads as the error itself.
LocalText failure(const SettingsError& error, const char* key) {
  return isAnswer(error) ? LocalText::key(key) : LocalText::failure(error);
}

// The cases are the errno values of macOS; other systems give some of these names other numbers.
const char* importKey(int32_t code) {
  switch (code) {
    case 92:  // EILSEQ
      return "backup.import_invalid";
    case 48:  // EADDRINUSE
      return "backup.import_hotkey";
    case 2:  // ENOENT
      return "backup.import_missing";
    default:
      return "backup.import_failed";
  }
}

// The codes for a duplicate and for too many lists are not here: their texts need arguments, so
// wordListImportFailure handles them first. Here they would end in the default.
const char* refusalKey(int64_t code) {
  switch (code) {
    case WordListOps::errorStorage:
      return "wordlists.error_storage";
    case WordListOps::errorExtension:
      return "wordlists.error_extension";
    case WordListOps::errorFormat:
      return "wordlists.error_format";
    case WordListOps::errorNoWords:
      return "wordlists.error_no_words";
    case WordListOps::errorNoPinyin:
      return "wordlists.error_no_pinyin";
    case WordListOps::errorTooLarge:
      return "wordlists.error_too_large";
    case WordListOps::errorNothingNew:
      return "wordlists.error_nothing_new";
    case wire::NoEntry:
      return "wordlists.error_open";
    default:
      return "wordlists.error_failed";
  }
}

}  // namespace

LocalText importFailure(const SettingsError& error) {
  // The code is looked at for server errors only. A malformed reply or a rejection gets the
  // general import text.
  return failure(error,
                 error.kind == Kind::serverError ? importKey(error.code) : "backup.import_failed");
}

LocalText inspectFailure(const SettingsError& error) {
  return failure(error, "backup.import_invalid");
}

LocalText exportFailure(const SettingsError& error) {
  return failure(error, "backup.export_failed");
}

LocalText wordListImportFailure(const WordListFailure& failure) {
  const WordListRefusal* refusal = failure.refusal();
  // Without a refusal the failure holds an error, which wordListFailure turns into a text.
  if (!refusal) return wordListFailure(failure, "wordlists.error_failed");
  if (refusal->code == WordListOps::errorDuplicate) {
    // The name of the existing list may contain line breaks, which would tear the sentence it is
    // put into.
    return LocalText::key("wordlists.error_duplicate", {},
                          {{"name", LocalText::literal(oneLine(refusal->existingName))}});
  }
  if (refusal->code == WordListOps::errorTooMany) {
    return LocalText::key(
        refusal->language == "en" ? "wordlists.error_too_many_en" : "wordlists.error_too_many_zh",
        {}, {{"count", count(WordListOps::maxListsPerLanguage)}});
  }
  return LocalText::key(refusalKey(refusal->code));
}

LocalText wordListFailure(const WordListFailure& failure, const char* fallback) {
  if (const WordListRefusal* refusal = failure.refusal()) {
    // A storage refusal keeps its own text whatever was tried; every other refusal reads as
    // `fallback`.
    return LocalText::key(refusal->code == WordListOps::errorStorage ? "wordlists.error_storage"
                                                                     : fallback);
  }
  // Relies on error() being set whenever refusal() is null. Unlike in failure() above, server
  // errors and rejections keep the text of the error here; only a malformed reply takes the
  // fallback.
  return failure.error()->kind == Kind::malformedReply ? LocalText::key(fallback)
                                                       : LocalText::failure(*failure.error());
}

LocalText wordListPreview(const WordListInfo& info) {
  LocalText typing = LocalText::key("wordlists.preview_en");
  // Counts for pinyin and wubi are given for every language but "en".
  if (info.language != "en") {
    typing = LocalText::key("wordlists.preview_zh", {},
                            {{"pinyin", count(info.pinyin)}, {"wubi", count(info.wubi)}});
    // The line about guessed entries is added below the counts only when there are some; with 0 it
    // would say nothing useful.
    if (info.guessed > 0) {
      typing = LocalText::lines({typing, LocalText::key("wordlists.preview_guessed", {},
                                                        {{"guessed", count(info.guessed)}})});
    }
  }
  // Only these three formats have a key made from their name. Any other reads as "pinyin_text", so
  // an unknown format can't produce a key without a text.
  const bool isNamed =
      info.format == "scel" || info.format == "rime" || info.format == "english_text";
  return LocalText::key(
      "wordlists.preview", {},
      {{"name", LocalText::literal(oneLine(info.name))},
       {"format", LocalText::key("wordlists.format_" + (isNamed ? info.format : "pinyin_text"))},
       {"read", count(info.read)},
       {"added", count(info.added)},
       {"existing", count(info.existing)},
       {"invalid", count(info.invalid)},
       {"typing", typing}});
}

}  // namespace kolva::settings::UserFileMessages
