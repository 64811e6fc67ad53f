#pragma once

// Candidates that are to be translated, what a language model is asked about them, and
// what of its answer people see. Plain functions of UTF-8 texts; any thread.

#include <cstdint>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace mivora::mt {

// Languages go by codes such as "en".
struct Item {
  std::string target;
  std::string text;
  std::string source;

  bool operator==(const Item&) const = default;
};

struct Translation {
  std::string text;                                    // empty: there is none
  std::vector<std::pair<std::string, float>> pos_top;  // tags such as "NOUN", how likely each is
  bool failed = false;                                 // no answer came: worth asking again
};

struct PosLabels {
  float min_probability = 0.4F;
  int32_t max_labels = 3;
};

// Worth a translation: short, and not only digits and signs.
bool translatable(std::string_view text);

// The text before the caret tells which meaning is meant. It shares the prompt's room with
// the longest item, so its beginning may be cut off.
std::string fit_translation_context(std::string_view context, const std::vector<Item>& items);

// For a model made for this task, as a whole; and for any other, as a user's message. The
// contexts are fitted ones.
std::string student_prompt(const Item& item, std::string_view context);
std::string translation_prompt(std::string_view target, std::string_view text,
                               std::string_view context);

// The first line of a model's answer without its quotation marks; empty when the answer
// only repeats the source.
std::string clean_translation(std::string_view source, std::string_view answer);

// The text with its likely parts of speech before it, as one part of a candidate's gloss:
// "n./v.", 0x1F, text.
std::string labelled_translation(const Translation& translation, const PosLabels& labels);

// One place in the cache of translations.
std::string cache_key(std::string_view target, std::string_view context, std::string_view text);

}  // namespace mivora::mt
