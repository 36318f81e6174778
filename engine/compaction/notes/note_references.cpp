/*
 * Finds where a text names turns or calls, such as `M4`, `T4–T7` or `turn 4`, and returns them in
 * text order with first and last number. referencesIn walks the text byte by byte and hands the
 * rest to the number and range helpers, which shorten their view only when they take something.
 */
#include <charconv>

#include "engine/base/text/text.h"
#include "engine/compaction/notes/checks.h"

namespace tarv::compaction {
namespace {

// Takes a number that no word goes on from.
std::optional<std::uint64_t> takeWholeNumber(std::string_view& text) {
  std::uint64_t number = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  const auto length = static_cast<std::size_t>(end - text.data());
  if (error != std::errc() || (length < text.size() && text::isWordChar(text[length]))) return std::nullopt;
  text.remove_prefix(length);
  return number;
}

// "–T7" after "T4"; else nothing is taken.
std::uint64_t takeRangeEnd(std::string_view& text, const NoteReference& from) {
  for (const std::string_view separator : {"–", "-", " to "}) {
    if (!text.starts_with(separator)) continue;
    std::string_view rest = text.substr(separator.size());
    if (rest.starts_with(from.kind)) rest.remove_prefix(1);
    const auto last = takeWholeNumber(rest);
    // An end that is not above the start makes no range: `T4-2` gives 4 alone and leaves `-2` in
    // the text, as `text` has not moved yet.
    if (!last || *last <= from.first) return from.first;
    text = rest;
    return *last;
  }
  return from.first;
}

}  // namespace

std::vector<NoteReference> referencesIn(std::string_view text) {
  constexpr std::string_view turn = "turn ";
  std::vector<NoteReference> references;
  char before = ' ';
  while (!text.empty()) {
    const bool named = text::startsWithIgnoreCase(text, turn);
    // A letter inside a word starts no reference, so `AT4` is skipped. `turn 4` comes out as kind
    // M, without a range.
    if (!text::isWordChar(before) && (named || text[0] == 'M' || text[0] == 'T')) {
      std::string_view rest = text.substr(named ? turn.size() : 1);
      if (const auto first = takeWholeNumber(rest)) {
        NoteReference reference{named ? 'M' : text[0], *first, *first};
        if (!named) reference.last = takeRangeEnd(rest, reference);
        references.push_back(reference);
        before = '0';
        text = rest;
        continue;
      }
    }
    before = text[0];
    text.remove_prefix(1);
  }
  return references;
}

}  // namespace tarv::compaction
