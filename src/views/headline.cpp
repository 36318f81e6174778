/*
 * Sets one word of an English title in two fonts, its first letters in one and the rest in
 * another. The words of the text are looked up in a fixed table from left to right, and the first
 * match ends the search. Other languages and titles without a match get plain text.
 */
#include "src/views/headline.h"

#include "src/text/i18n.h"
#include "src/text/words.h"

namespace tarv::views {

using namespace ui;

namespace {

// The first letters stand in one face, the others in another.
struct Accent {
  std::string_view word;
  std::size_t letters;
  Family first, rest;
};
// Matching is exact, including case: "Back" is found, "back" is not. `letters` counts bytes and
// must stay below the word's length, or the subtraction for the second run would wrap around.
constexpr Accent accents[] = {
    {"next", 2, Family::script, Family::geometric},   {"make", 2, Family::script, Family::geometric},
    {"look", 2, Family::script, Family::geometric},   {"ship", 1, Family::geometric, Family::script},
    {"Back", 1, Family::serif, Family::script},       {"mind", 1, Family::serif, Family::script},
    {"build", 1, Family::geometric, Family::script},  {"start", 2, Family::geometric, Family::script},
    {"model", 1, Family::serif, Family::script},      {"design", 1, Family::geometric, Family::script},
    {"closer", 2, Family::geometric, Family::script}, {"explore", 2, Family::geometric, Family::script},
};

TextRun accent_run(std::size_t length, Family family, float size) {
  const std::uint16_t weight = family == Family::geometric ? 800 : 400;
  return {.length = length, .font = Font{.family = family, .weight = weight, .size = size}};
}

}  // namespace

Element headline_text(const std::string& text, float size) {
  if (i18n::current_language() != "en") return StyledText(text, {});
  for (std::string_view word : words::split_words(text)) {
    // The words are views into `text`, so the pointer difference is the word's offset. "What
    // next?" gives runs of 5, 2 and 2 bytes; the question mark is cut from the word before the
    // lookup and lies after the last run.
    const auto before = static_cast<std::size_t>(word.data() - text.data());
    while (word.ends_with('?') || word.ends_with(',')) word.remove_suffix(1);
    const auto accent = std::ranges::find(accents, word, &Accent::word);
    if (accent != std::end(accents))
      return StyledText(text, {{.length = before},
                               accent_run(accent->letters, accent->first, size),
                               accent_run(word.size() - accent->letters, accent->rest, size)});
  }
  return StyledText(text, {});
}

}  // namespace tarv::views
