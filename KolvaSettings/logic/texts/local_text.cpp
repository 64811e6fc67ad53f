/*
 * Builds texts as small immutable trees and turns them into words for whichever language is passed
 * to resolve(). The factories wrap one case each into the shared content, and resolve() visits it,
 * descending into nested texts with the same strings. Nothing resolved is kept, so the same
 * LocalText gives new words after the language changes. textKey() and the comparison look at the
 * tree and need no language.
 */
#include "KolvaSettings/logic/texts/local_text.h"

#include <algorithm>

namespace kolva::settings {

LocalText LocalText::key(std::string key, std::vector<std::string> args, Named named) {
  return LocalText(Key{std::move(key), std::move(args), std::move(named)});
}
LocalText LocalText::literal(std::string text) { return LocalText(Literal{std::move(text)}); }
LocalText LocalText::joined(std::vector<LocalText> texts, std::string separator) {
  return LocalText(Joined{std::move(texts), std::move(separator)});
}
LocalText LocalText::failure(SettingsError error) { return LocalText(std::move(error)); }
LocalText LocalText::byLanguage(LocalText chinese, LocalText english) {
  // The order matters: resolve() takes index 0 for Chinese and 1 for the rest.
  return LocalText(ByLanguage{{std::move(chinese), std::move(english)}});
}
LocalText LocalText::filled(std::string key, std::vector<LocalText> texts) {
  return LocalText(Filled{std::move(key), std::move(texts)});
}
LocalText LocalText::shortName(LocalText text) { return LocalText(ShortName{{std::move(text)}}); }

std::string LocalText::shortened(std::string_view name) {
  // Cuts at whichever parenthesis comes first. A search that finds nothing gives npos, the largest
  // size_t, so min ignores it, and with neither found the whole name stays. In "Name (details)"
  // the space is at 4, which leaves "Name". The full-width one needs no space before it.
  return std::string(name.substr(0, std::min(name.find(" ("), name.find("（"))));
}

std::string LocalText::resolve(const UIStrings& strings) const {
  const auto resolved = [&](const std::vector<LocalText>& texts) {
    std::vector<std::string> out;
    for (const LocalText& text : texts) out.push_back(text.resolve(strings));
    return out;
  };
  // A local struct cannot capture, so it carries the strings and the helper as members. Each case
  // of Content needs an overload here, or std::visit does not compile.
  struct Visitor {
    const UIStrings& strings;
    const decltype(resolved)& all;

    std::string operator()(const Literal& literal) const { return literal.text; }
    std::string operator()(const Key& key) const {
      NamedTexts named;
      // Named texts are resolved first, since format() takes finished strings; the plain arguments
      // go in as they are.
      for (const auto& [name, text] : key.named) named.emplace(name, text.resolve(strings));
      return strings.format(key.key, key.args, named);
    }
    std::string operator()(const Joined& joined) const {
      std::string out;
      for (size_t i = 0; i < joined.texts.size(); ++i) {
        // Separators go between texts even when one is empty: "a" and "" joined by ", " give "a,
        // ".
        if (i > 0) out += joined.separator;
        out += joined.texts[i].resolve(strings);
      }
      return out;
    }
    std::string operator()(const SettingsError& error) const {
      return ErrorMessages::text(error, strings);
    }
    std::string operator()(const ByLanguage& either) const {
      return either.texts[strings.isChinese() ? 0 : 1].resolve(strings);
    }
    std::string operator()(const Filled& filled) const {
      return strings.format(filled.key, all(filled.texts));
    }
    std::string operator()(const ShortName& name) const {
      // Shortened after resolving, so the cut is made in the words of the current language.
      return shortened(name.text.front().resolve(strings));
    }
  };
  return std::visit(Visitor{strings, resolved}, *content_);
}

std::optional<std::string> LocalText::textKey() const {
  if (const Key* key = std::get_if<Key>(content_.get())) return key->key;
  if (const Filled* filled = std::get_if<Filled>(content_.get())) return filled->key;
  if (const SettingsError* error = std::get_if<SettingsError>(content_.get())) {
    // The same choice that resolve() makes for a failure, so key and words agree.
    return ErrorMessages::message(*error).key;
  }
  // Literals, joined texts, pairs by language and short names have no single key of their own.
  return {};
}

// Here, where LocalText is complete.
bool LocalText::Literal::operator==(const Literal&) const = default;
bool LocalText::Key::operator==(const Key&) const = default;
bool LocalText::Joined::operator==(const Joined&) const = default;
bool LocalText::ByLanguage::operator==(const ByLanguage&) const = default;
bool LocalText::Filled::operator==(const Filled&) const = default;
bool LocalText::ShortName::operator==(const ShortName&) const = default;

bool LocalText::operator==(const LocalText& other) const {
  // Copies share their content, so the pointers often settle it. Otherwise the trees are compared,
  // not the words: a literal "x" differs from a joined text that holds only that literal.
  return content_ == other.content_ || *content_ == *other.content_;
}

}  // namespace kolva::settings
