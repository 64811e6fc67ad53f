/*
 * Formats wide printf-style messages as UTF-8 and sends them to the system log. Formatter walks
 * the format once: plain text is converted and copied, and each "%" is read into a Specification
 * that decides the type taken from the argument list. Numbers go on to `snprintf` with a rebuilt
 * narrow format, while strings and characters are converted first. Arguments must be taken in the
 * exact order and type of the format, since a wrong step would spoil those after it.
 */
#include "platform/debug_log.h"

#include <syslog.h>

#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <cwchar>
#include <string_view>
#include <utility>

#include "platform/encodings.h"

namespace kolva::platform {
namespace {

// One value through the C formatter, whatever its length.
template <typename Value>
void append_formatted(std::string* out, const std::string& format, Value value) {
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wformat-nonliteral"
  // The first pass writes nothing and only measures; an error or an empty result leaves `out` as
  // it was.
  const int length = std::snprintf(nullptr, 0, format.c_str(), value);
  if (length < 1) return;
  const size_t before = out->size();
  // One byte more than the text, for the zero that `snprintf` writes at the end; `pop_back` drops
  // it again.
  out->resize(before + static_cast<size_t>(length) + 1);
  std::snprintf(out->data() + before, static_cast<size_t>(length) + 1, format.c_str(), value);
  out->pop_back();
#pragma GCC diagnostic pop
}

bool is_one_of(wchar_t c, std::wstring_view set) { return set.find(c) != set.npos; }

// What stands between "%" and the conversion letter.
struct Specification {
  std::string flags_and_width;  // with the leading "%"
  // Negative means that no precision was given, which differs from 0: "%.0f" must keep its zero.
  int precision = -1;
  std::string modifier;
  wchar_t conversion = 0;

  std::string with_precision() const {
    return precision < 0 ? flags_and_width : flags_and_width + "." + std::to_string(precision);
  }
  bool has_modifier(std::string_view wanted) const { return modifier == wanted; }
  // These sizes are all 64 bits wide on the platform, so one way of reading serves them.
  bool is_64_bit() const {
    return has_modifier("ll") || has_modifier("j") || has_modifier("l") || has_modifier("z") ||
           has_modifier("t");
  }
  // Strings are wide unless told otherwise: "%hs" and a bare "%S" are narrow, "%s" and "%ls" are
  // wide.
  bool takes_narrow_string() const {
    if (modifier.find('h') != std::string::npos) return true;
    return conversion == L'S' && !has_modifier("l") && !has_modifier("w");
  }
  bool takes_narrow_character() const {
    return has_modifier("h") || (conversion == L'C' && modifier.empty());
  }
};

class Formatter {
 public:
  // Works on its own copy of the list, so the caller's stays where it was and is ended by the
  // caller.
  Formatter(const wchar_t* format, std::va_list args) : format_(format) { va_copy(args_, args); }
  ~Formatter() { va_end(args_); }
  Formatter(const Formatter&) = delete;
  Formatter& operator=(const Formatter&) = delete;

  // May run once per object, as it uses up the format and the arguments and moves the result out.
  std::string run() {
    while (!format_.empty()) {
      const size_t percent = format_.find(L'%');
      // Without a "%" the position is `npos`, and `substr` yields the whole rest.
      append_text(format_.substr(0, percent));
      if (percent == format_.npos) break;
      format_.remove_prefix(percent + 1);
      if (!format_.empty() && format_[0] == L'%') {
        out_ += '%';
        format_.remove_prefix(1);
        continue;
      }
      Specification specification;
      if (!read(&specification)) break;
      if (!convert(specification)) break;
    }
    return std::move(out_);
  }

 private:
  void append_text(std::wstring_view text) { out_ += wide_to_utf8(text); }

  std::string take_while(std::wstring_view set) {
    std::string taken;
    while (!format_.empty() && is_one_of(format_[0], set)) {
      // The sets hold ASCII alone, so the cast loses nothing.
      taken += static_cast<char>(format_[0]);
      format_.remove_prefix(1);
    }
    return taken;
  }

  bool take(wchar_t c) {
    if (format_.empty() || format_[0] != c) return false;
    format_.remove_prefix(1);
    return true;
  }

  // Digits, or the next argument for "*".
  std::string take_number() {
    // A negative argument for "*" keeps its C meaning: as a width, -5 gives "%-5", which aligns
    // left; as a precision it counts as none.
    return take(L'*') ? std::to_string(va_arg(args_, int)) : take_while(L"0123456789");
  }

  // False when the format ends before the conversion letter.
  bool read(Specification* specification) {
    // Flags, width, precision and size come in this order in the format, and each "*" takes its
    // argument before the value itself.
    specification->flags_and_width = "%" + take_while(L"-+ #0");
    specification->flags_and_width += take_number();
    if (take(L'.')) specification->precision = std::atoi(take_number().c_str());
    // "I64" is read as "ll" and a bare "I" as "z"; "I32" needs no modifier, since a plain int has
    // 32 bits.
    if (take(L'I')) {
      if (format_.starts_with(L"32")) {
        format_.remove_prefix(2);
      } else if (format_.starts_with(L"64")) {
        format_.remove_prefix(2);
        specification->modifier = "ll";
      } else {
        specification->modifier = "z";
      }
    } else {
      specification->modifier = take_while(L"hljztLw");
    }
    if (format_.empty()) return false;
    specification->conversion = format_[0];
    return true;
  }

  // False when the conversion is unknown, which ends the formatting.
  bool convert(const Specification& specification) {
    const wchar_t letter = specification.conversion;
    if (is_one_of(letter, L"diuoxX")) {
      append_integer(specification);
    } else if (is_one_of(letter, L"fFeEgGaA")) {
      append_formatted(&out_, specification.with_precision() + static_cast<char>(letter),
                       va_arg(args_, double));
    } else if (letter == L'p') {
      append_formatted(&out_, specification.with_precision() + "p", va_arg(args_, void*));
    } else if (letter == L'c' || letter == L'C') {
      // A character passed through "..." arrives as an int.
      const int value = va_arg(args_, int);
      if (specification.takes_narrow_character()) {
        out_ += static_cast<char>(value);
      } else {
        append_utf8(&out_, static_cast<char32_t>(value));
      }
    } else if (letter == L's' || letter == L'S') {
      append_string(specification);
    } else {
      // The type of the argument is unknown, so nothing after it could be read reliably. The rest
      // of the format is written as it stands: "a %y %d" comes out unchanged.
      out_ += '%';
      append_text(format_);
      return false;
    }
    format_.remove_prefix(1);
    return true;
  }

  void append_integer(const Specification& specification) {
    const char letter = static_cast<char>(specification.conversion);
    if (specification.is_64_bit()) {
      // The bits are taken as unsigned and the letter decides how they are shown, so -1 under
      // "%lld" prints as -1.
      append_formatted(&out_, specification.with_precision() + "ll" + letter,
                       va_arg(args_, unsigned long long));
      return;
    }
    // The short modifiers stay in the format, where `snprintf` cuts the value down: 257 under
    // "%hhu" prints as 1.
    const bool narrows = specification.has_modifier("h") || specification.has_modifier("hh");
    append_formatted(
        &out_, specification.with_precision() + (narrows ? specification.modifier : "") + letter,
        va_arg(args_, unsigned int));
  }

  void append_string(const Specification& specification) {
    const void* argument = va_arg(args_, const void*);
    // The precision counts characters of the source, before the conversion, so a UTF-8 sequence is
    // never cut in two. It also bounds the search for the final zero, so text without one can be
    // logged with "%.*s".
    const size_t limit =
        specification.precision < 0 ? SIZE_MAX : static_cast<size_t>(specification.precision);
    std::string text = "(null)";
    if (argument && specification.takes_narrow_string()) {
      const auto* narrow = static_cast<const char*>(argument);
      text.assign(narrow, ::strnlen(narrow, limit));
    } else if (argument) {
      const auto* wide = static_cast<const wchar_t*>(argument);
      text = wide_to_utf8({wide, ::wcsnlen(wide, limit)});
    }
    // The precision is already used up, so only flags and width go along; the width counts UTF-8
    // bytes.
    append_formatted(&out_, specification.flags_and_width + "s", text.c_str());
  }

  // What is still to be read; it shrinks from the front.
  std::wstring_view format_;
  std::va_list args_;
  std::string out_;
};

}  // namespace

std::string format_log_message(const wchar_t* format, std::va_list args) {
  return Formatter(format, args).run();
}

std::string format_log(const wchar_t* format, ...) {
  std::va_list args;
  va_start(args, format);
  std::string text = format_log_message(format, args);
  va_end(args);
  return text;
}

void debug_log(const wchar_t* format, ...) {
  // Runs once, at the first message, so the log is opened before anything is written and later
  // changes of the variable have no effect.
  static const bool to_standard_error = [] {
    ::openlog("kolva.ime", LOG_PID, LOG_USER);
    return std::getenv("KOLVA_LOG_STDERR") != nullptr;
  }();

  std::va_list args;
  va_start(args, format);
  // The finished text may contain "%", so below it is passed as an argument and not as a format.
  const std::string text = format_log_message(format, args);
  va_end(args);
  ::syslog(LOG_DEBUG, "%s", text.c_str());
  if (to_standard_error) std::fprintf(stderr, "%s\n", text.c_str());
}

}  // namespace kolva::platform
