/*
 * Judges the writing system of a text by counting its letters per Unicode block. visitCharacters
 * decodes the text and blanks out asides, countScriptLetters sorts what is left into counters, and
 * pickScript names a winner. detectScript picks twice, with and without Latin, and walks the text
 * again for English words only when another script carries weight. The order of the enumerators
 * matters throughout, as they serve as array indexes.
 */
#include "engine/base/text/script.h"

#include <algorithm>
#include <numeric>

#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"

namespace tarv::text {

namespace {

// The values index ScriptCounts, so they must fill its 11 slots from 0 to 10. They agree with
// Script only up to greek; pickScript translates between the two.
enum Counter {
  latin,
  cyrillic,
  arabic,
  hebrew,
  devanagari,
  thai,
  greek,
  hangul,
  hiragana,
  katakana,
  hanLetters
};

// Both ends belong to the block. The table must stay ascending and without overlaps, because
// countScriptLetters searches it by halves.
struct Block {
  char32_t first, last;
  Counter counter;
};
// In the order of their code points.
constexpr Block blocks[] = {
    {'A', 'Z', latin},
    {'a', 'z', latin},
    {0xc0, 0xd6, latin},
    {0xd8, 0xf6, latin},
    {0xf8, 0x24f, latin},
    {0x370, 0x3ff, greek},
    {0x400, 0x52f, cyrillic},
    {0x590, 0x5ff, hebrew},
    {0x600, 0x6ff, arabic},
    {0x750, 0x77f, arabic},
    {0x8a0, 0x8ff, arabic},
    {0x900, 0x97f, devanagari},
    {0xe00, 0xe7f, thai},
    {0x1100, 0x11ff, hangul},
    {0x1e00, 0x1eff, latin},
    {0x1f00, 0x1fff, greek},
    {0x2de0, 0x2dff, cyrillic},
    {0x3040, 0x309f, hiragana},
    {0x30a0, 0x30ff, katakana},
    {0x3130, 0x318f, hangul},
    {0x31f0, 0x31ff, katakana},
    {0x3400, 0x4dbf, hanLetters},
    {0x4e00, 0x9fff, hanLetters},
    {0xa640, 0xa69f, cyrillic},
    {0xa8e0, 0xa8ff, devanagari},
    {0xa960, 0xa97f, hangul},
    {0xac00, 0xd7ff, hangul},
    {0xf900, 0xfaff, hanLetters},
    {0xfb50, 0xfdff, arabic},
    {0xfe70, 0xfeff, arabic},
    {0xff66, 0xff9f, katakana},
    {0x20000, 0x2a6df, hanLetters},
    {0x2a700, 0x2ceaf, hanLetters},
};

// Tells which characters stand in a quotation or in brackets, the marks themselves included.
class Asides {
 public:
  bool open() const { return closingQuote_ != 0 || depth_ > 0; }

  // Keeps state, so it must see the characters in order, each once. A quotation hides brackets
  // until its closing mark, and brackets hide quotation marks until the depth is back at 0; an
  // unclosed aside lasts to the end of the text.
  bool skips(char32_t point) {
    if (closingQuote_ != 0) {
      if (point == closingQuote_) closingQuote_ = 0;
      return true;
    }
    if (std::u32string_view(U"([{\u300c\u3010\uff08").contains(point)) {
      ++depth_;
      return true;
    }
    if (depth_ > 0) {
      // Any closing bracket ends the innermost level, whichever kind opened it.
      if (std::u32string_view(U")]}\u300d\u3011\uff09").contains(point)) --depth_;
      return true;
    }
    closingQuote_ = point == U'"'        ? U'"'
                    : point == U'\u2018' ? U'\u2019'
                    : point == U'\u201c' ? U'\u201d'
                                         : 0;
    return closingQuote_ != 0;
  }

 private:
  char32_t closingQuote_ = 0;
  int depth_ = 0;
};

// Calls `visit` with each character; in place of one that is skipped it gets 0.
template <class Visit>
void visitCharacters(std::string_view text, bool skipAsides, Visit visit) {
  Asides asides;
  std::size_t codeFence = 0;  // the number of backticks that opened the code span we are in
  for (std::size_t i = 0; i < text.size();) {
    if (skipAsides && text[i] == '`') {
      std::size_t end = std::min(text.find_first_not_of('`', i), text.size());
      // A run of backticks opens a span only outside asides, and only a run of the same length
      // closes it: in "``c`d``" the single backtick changes nothing.
      if (codeFence == 0 && !asides.open()) {
        codeFence = end - i;
      } else if (codeFence == end - i) {
        codeFence = 0;
      }
      i = end;
      // One 0 for the whole run parts the words on either side of it.
      visit(U'\0');
      continue;
    }
    auto [length, point] = utf8::decodeAt(text, i);
    i += length;
    // Inside a code span skips is not called, so quotes and brackets in code can't open an aside.
    visit(skipAsides && (codeFence != 0 || asides.skips(point)) ? U'\0' : point);
  }
}

bool hasEnglishMarker(std::string_view text) {
  bool found = false;
  std::string word;
  auto endWord = [&] {
    std::string_view bare = trim(word, "'");
    // Digits, hyphens, slashes and underscores mark names and paths, so "and/or" is no evidence of
    // English.
    bool isName = bare.find_first_of("0123456789-/_") != bare.npos;
    found = found || (!isName && isEnglishMarkerWord(bare));
    word.clear();
  };
  visitCharacters(text, true, [&](char32_t point) {
    // Without the check a wide character could be cut down to an ASCII letter, as U+0141 to 0x41,
    // which is A. As 0 it ends the word instead.
    auto c = point < 0x80 ? static_cast<char>(point) : '\0';
    if (isWordChar(c) || c == '\'' || c == '-' || c == '/') {
      word += c;
    } else if (!word.empty()) {
      endWord();
    }
  });
  // The last word may have no character after it to end it.
  endWord();
  return found;
}

}  // namespace

ScriptCounts countScriptLetters(std::string_view text, bool skipAsides) {
  ScriptCounts counts{};
  visitCharacters(text, skipAsides, [&](char32_t point) {
    // Finds the first block that ends at or after the point; the point may still lie in the gap
    // before it. U+00D7 lands on the block from 0xd8 and is not counted, and the 0 of a skipped
    // character falls before 'A'.
    auto block = std::ranges::lower_bound(blocks, point, {}, &Block::last);
    if (block != std::end(blocks) && point >= block->first) ++counts[block->counter];
  });
  return counts;
}

// Any kana at all means Japanese, with the Han letters added to it, and failing that any Hangul
// means Korean, however many Latin letters surround them. Only then does the largest count win.
ScriptChoice pickScript(const ScriptCounts& counts) {
  ScriptChoice choice;
  choice.letters = std::accumulate(counts.begin(), counts.end(), std::uint64_t{0});
  if (std::uint64_t kana = counts[hiragana] + counts[katakana]; kana > 0) {
    choice.dominant = kana + counts[hanLetters];
    choice.script = Script::japanese;
    return choice;
  }
  if (counts[hangul] > 0) {
    choice.dominant = counts[hangul];
    choice.script = Script::korean;
    return choice;
  }
  constexpr std::pair<Counter, Script> candidates[] = {
      {hanLetters, Script::han},    {arabic, Script::arabic}, {hebrew, Script::hebrew},
      {cyrillic, Script::cyrillic}, {greek, Script::greek},   {devanagari, Script::devanagari},
      {thai, Script::thai},         {latin, Script::latin}};
  for (auto [counter, script] : candidates) {
    if (counts[counter] > choice.dominant) {
      choice.dominant = counts[counter];
      choice.script = script;
    } else if (counts[counter] == choice.dominant) {
      // A tie clears the script but keeps the count, so only a strictly larger one can win later.
      // With no letters, 0 ties with 0 and the script stays empty.
      choice.script.reset();
    }
  }
  return choice;
}

std::string_view languageTag(Script script) {
  // Must follow the order of Script.
  constexpr std::string_view tags[] = {"und-Latn", "und-Cyrl", "und-Arab", "und-Hebr", "und-Deva",
                                       "und-Thai", "und-Grek", "ko",       "ja",       "und-Hani"};
  return tags[static_cast<std::size_t>(script)];
}

ScriptVerdict detectScript(std::string_view text) {
  if (!utf8::isValid(text)) return {};
  ScriptCounts counts = countScriptLetters(text, true);
  ScriptChoice all = pickScript(counts);
  counts[latin] = 0;
  ScriptChoice other = pickScript(counts);
  // Another script weighs when it has at least 8 letters and a fifth of all letters, Latin
  // included. With 19 Cyrillic and 15 Latin letters, 19 * 5 = 95 is well above 34.
  bool otherWeighs = other.script && other.dominant >= 8 && other.dominant * 5 >= all.letters;
  if (otherWeighs && !hasEnglishMarker(text)) return {other.letters, other.dominant, *other.script, true};
  bool isLatin = all.script == Script::latin && all.letters >= 5;
  // Latin needs 5 letters and three fifths of all. The script reads latin even if another one led
  // the count; definite is false then.
  return {all.letters, all.dominant, Script::latin, isLatin && all.dominant * 5 >= all.letters * 3};
}

bool isEnglishMarkerWord(std::string_view word) {
  // Compared with case, so that a lone small i, as in a formula or list, is no English word.
  static constexpr std::string_view exact[] = {"I", "I'm", "I've", "I'll", "I'd"};
  static constexpr std::string_view anyCase[] = {
      "the",       "this",      "that",     "these",   "those",   "you",     "your",    "please",
      "what",      "why",       "how",      "should",  "would",   "could",   "and",     "were",
      "being",     "its",       "with",     "from",    "if",      "then",    "does",    "did",
      "they",      "their",     "there",    "here",    "our",     "which",   "who",     "whose",
      "when",      "where",     "about",    "into",    "after",   "before",  "some",    "each",
      "every",     "only",      "very",     "other",   "without", "through", "because", "while",
      "until",     "since",     "yes",      "she",     "him",     "out",     "up",      "don't",
      "doesn't",   "didn't",    "isn't",    "aren't",  "wasn't",  "weren't", "won't",   "wouldn't",
      "couldn't",  "shouldn't", "haven't",  "hasn't",  "hadn't",  "can't",   "mustn't", "needn't",
      "shan't",    "let's",     "it's",     "it'd",    "it'll",   "we're",   "we've",   "we'll",
      "we'd",      "they're",   "they've",  "they'll", "they'd",  "that's",  "that'll", "that'd",
      "what's",    "what'll",   "what're",  "who's",   "who'll",  "who're",  "who've",  "who'd",
      "there's",   "there'll",  "there'd",  "here's",  "where's", "how's",   "you're",  "you've",
      "you'll",    "you'd",     "he's",     "he'll",   "he'd",    "she's",   "she'll",  "she'd",
      "should've", "would've",  "could've", "must've", "might've"};
  return text::isOneOf(word, exact) || std::ranges::any_of(anyCase, [&](std::string_view marker) {
           return equalsIgnoreCase(word, marker);
         });
}

}  // namespace tarv::text
