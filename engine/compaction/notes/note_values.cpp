/*
 * Picks exact-looking values out of a note, such as quoted text, paths, file names and numbers,
 * and returns those that it can't find in the sources. unfoundValues collects quoted values first
 * and bare words after them, into one list without duplicates and with a limit, then lets Search
 * drop what it finds in exact or looser form. The values are views into the note, so the note must
 * outlive the result.
 */
#include "engine/base/text/text.h"
#include "engine/compaction/notes/checks.h"

namespace tarv::compaction {
namespace {

using Texts = std::vector<std::string_view>;

// Counts candidates, before any are looked up, so quoted values, collected first, take their
// places ahead of bare words.
constexpr std::size_t mostValues = 16;
constexpr std::string_view openQuote = "“", closeQuote = "”";

void addValue(Texts& values, std::string_view value) {
  if (values.size() < mostValues && std::ranges::find(values, value) == values.end()) values.push_back(value);
}

void collectQuoted(Texts& values, std::string_view note, std::string_view open, std::string_view close,
                   std::string_view trailing) {
  while (true) {
    const std::size_t from = note.find(open);
    if (from == std::string_view::npos) return;
    note.remove_prefix(from + open.size());
    const std::size_t to = note.find(close);
    if (to == std::string_view::npos) return;
    std::string_view value = text::trim(note.substr(0, to), " ");
    // For a value made of trailing marks alone find_last_not_of gives npos, and npos + 1 is 0, so
    // the value becomes empty and fails the length check.
    value = value.substr(0, value.find_last_not_of(trailing) + 1);
    if (value.size() >= 2 && value.size() <= 200) addValue(values, value);
    note.remove_prefix(to + close.size());
  }
}

std::string_view bareWord(std::string_view word) {
  // Marks can be nested, so this repeats until a pass removes nothing: `“(a.cpp)”` loses the curly
  // quotes in the first pass and the brackets in the second. The curly marks take several bytes in
  // UTF-8, so they are compared whole.
  while (true) {
    const std::string_view before = word;
    word = text::trim(word, ".,;:!?()[]{}<>\"'*`");
    for (const std::string_view mark : {"“", "”", "‘", "’", "…"}) {
      if (word.starts_with(mark)) word.remove_prefix(mark.size());
      if (word.ends_with(mark)) word.remove_suffix(mark.size());
    }
    if (word.size() == before.size()) return word;
  }
}

// "T4/T5", "M2,M7-9"
bool isIdList(std::string_view word) {
  while (!word.empty()) {
    const std::size_t end = std::min(word.find_first_of("/,"), word.size());
    std::string_view id = word.substr(0, end);
    word.remove_prefix(std::min(end + 1, word.size()));
    if (id.size() < 2 || !std::string_view("DFMORST").contains(id[0])) return false;
    // `M7-9` passes: M is the kind, 7 and 9 are the digits, and the end may repeat the letter.
    // `T4–M7` fails, as its end has another letter.
    const char kind = id[0];
    const auto dropDigits = [&] {
      const std::size_t digits = std::min(id.find_first_not_of("0123456789"), id.size());
      id.remove_prefix(digits);
      return digits > 0;
    };
    id.remove_prefix(1);
    if (!dropDigits()) return false;
    if (id.empty()) continue;
    if (!id.starts_with("–") && !id.starts_with("-")) return false;
    id.remove_prefix(id[0] == '-' ? 1 : std::string_view("–").size());
    if (id.starts_with(kind)) id.remove_prefix(1);
    if (!dropDigits() || !id.empty()) return false;
  }
  return true;
}

// For `src/notes.cpp:45` the folder and the line number go first, leaving `notes.cpp` with the
// ending `cpp`. An ending needs two to six letters or digits, so `e.g` is no file name.
bool isFileName(std::string_view word) {
  word = word.substr(word.rfind('/') + 1);
  word = word.substr(0, word.find(':'));
  const std::size_t dot = word.rfind('.');
  if (dot == std::string_view::npos || dot == 0 || !text::isWordChar(word[0])) return false;
  const std::string_view ending = word.substr(dot + 1);
  return ending.size() >= 2 && ending.size() <= 6 && std::ranges::all_of(ending, text::isLetterOrDigit);
}

// Looks for a digit, then a digit or dot, then a digit: `123` and `1.5` pass, `12` doesn't.
bool hasExactNumber(std::string_view word) {
  for (std::size_t at = 0; at + 2 < word.size(); ++at)
    if (text::isDigit(word[at]) && text::isDigit(word[at + 2]) &&
        (text::isDigit(word[at + 1]) || word[at + 1] == '.'))
      return true;
  return false;
}

void collectWords(Texts& values, std::string_view note) {
  while (!note.empty()) {
    const std::size_t end = std::min(note.find_first_of(text::blanks), note.size());
    const std::string_view word = bareWord(note.substr(0, end));
    note.remove_prefix(std::min(end + 1, note.size()));
    if (word.size() < 3 || isIdList(word)) continue;
    if (hasExactNumber(word) || word[0] == '/' || word[0] == '~' || word.starts_with("./") ||
        word.contains("://") || isFileName(word))
      addValue(values, word);
  }
}

// "docs/setup.md" of "/home/u/proj/docs/setup.md:45"
std::string_view pathTail(std::string_view value) {
  if (value.contains(' ') || !(value.contains('/') || value.substr(0, value.find(':')).contains('.')))
    return {};
  const std::size_t name = value.rfind('/') + 1;
  // The search for the colon starts at the name, so the one in `://` cuts nothing off.
  value = value.substr(0, value.find(':', name));
  if (name > 1)
    if (const std::size_t folder = value.rfind('/', name - 2); folder != std::string_view::npos)
      value.remove_prefix(folder + 1);
  return value;
}

// "1234" of "1,234ms"
std::string numberIn(std::string_view value) {
  std::string number;
  value.remove_prefix(std::min(value.find_first_of("0123456789"), value.size()));
  for (const char c : value) {
    if (!text::isDigit(c) && c != '.' && c != ',') break;
    if (c != ',') number += c;
  }
  return number.substr(0, number.find_last_not_of('.') + 1);
}

class Search {
 public:
  explicit Search(const Texts& sources) : sources_(sources) {}

  // Goes from strict to loose: the value itself in any case, the last folder and name of a path,
  // the bare number, and at last the single words of a value in backticks. The length limits keep
  // short pieces from matching by chance: `1,234ms` can be found through `1234`, but `12ms` not
  // through `12`.
  bool finds(std::string_view note, std::string_view value) const {
    if (holdsAnyCase(value)) return true;
    const std::string_view tail = pathTail(value);
    if (tail.size() >= 4 && tail.size() < value.size() && holds(tail)) return true;
    const std::string number = numberIn(value);
    if (number.size() >= 3 && number != value && holds(number)) return true;
    return note.contains("`" + std::string(value) + "`") && holdsWordsOf(value);
  }

 private:
  bool holds(std::string_view text) const {
    return std::ranges::any_of(sources_, [&](std::string_view source) { return source.contains(text); });
  }
  bool holdsAnyCase(std::string_view text) const {
    return holds(text) || std::ranges::any_of(sources_, [&](std::string_view source) {
             return text::containsIgnoreCase(source, text);
           });
  }
  // The words of a command may stand apart.
  bool holdsWordsOf(std::string_view code) const {
    // Words under three bytes are passed over, and at least one longer word must be there; for
    // `git -C dir status` the sources need `git`, `dir` and `status`, in any order.
    bool any = false;
    while (!code.empty()) {
      const auto end = std::ranges::find_if_not(code, text::isWordChar);
      const std::string_view word(code.begin(), end);
      code.remove_prefix(std::min(word.size() + 1, code.size()));
      if (word.size() < 3) continue;
      if (!holdsAnyCase(word)) return false;
      any = true;
    }
    return any;
  }

  const Texts& sources_;
};

}  // namespace

Texts unfoundValues(std::string_view note, const Texts& sources) {
  Texts values;
  collectQuoted(values, note, "`", "`", " ");
  collectQuoted(values, note, "\"", "\"", " ,.;:!?");
  collectQuoted(values, note, openQuote, closeQuote, " ,.;:!?");
  collectWords(values, note);
  const Search search(sources);
  std::erase_if(values, [&](std::string_view value) { return search.finds(note, value); });
  return values;
}

}  // namespace tarv::compaction
