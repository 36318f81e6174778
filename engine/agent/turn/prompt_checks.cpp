/*
 * Two checks judge a prompt by word lists and character tests alone. isBareGreeting boils the
 * whole prompt down to small letters and blanks and looks it up as one list entry. readsAsEnglish
 * turns prompts down in stages, by characters, language requests, cue words and quotes, and last
 * by sentence. Neither keeps state, and both answer false when in doubt.
 */
#include "engine/agent/turn/prompt_checks.h"

#include <algorithm>
#include <string>

#include "engine/base/text/script.h"
#include "engine/base/text/text.h"

namespace tarv::turn {
namespace {

// Lists of words, each between two bars.
constexpr std::string_view greetings =
    "|hi|hey|hello|yo|sup|hola|bonjour|salut|salam|marhaba|hi there|hey there|hello there|hi tarv|hey "
    "tarv|hello tarv|good morning|good afternoon|good evening|good night|gm|gn|how are you|how are you "
    "doing|how r u|whats up|what is up|hows it going|how is it going|thanks|thank you|thank you so "
    "much|thx|ty|ok|okay|k|cool|nice|great|awesome|got it|sounds good|makes sense|are you there|u there|you "
    "there|bye|goodbye|see ya|see you|";
// Whoever writes one of these has said which language to use.
constexpr std::string_view languageRequests =
    "|answer in |respond in |reply in |write in |speak in |translate| "
    "language|chinese|mandarin|cantonese|japanese|korean|russian|ukrainian|bulgarian|arabic|persian|farsi|"
    "urdu|hebrew|greek|hindi|marathi|nepali|thai|cyrillic|kanji|kana|hiragana|katakana|hangul|devanagari|"
    "bahasa|";
// A prompt without one of these never reads as English, however many other English words it has.
constexpr std::string_view cueWords =
    "|the|this|that|these|those|you|your|please|what|why|how|should|would|could|";

// In bytes, counted after trimming but before normalizing.
constexpr std::size_t longestGreeting = 80;

// The added bars make only whole entries match: "hi" looks for "|hi|", while "h" looks for "|h|"
// and finds nothing.
bool contains(std::string_view list, std::string_view word) {
  return list.contains("|" + std::string(word) + "|");
}

// Small letters and digits, one blank between words.
std::string normalized(std::string_view text) {
  std::string out;
  for (const char c : text) {
    // Other marks vanish without leaving a blank, so "what's up?" becomes "whats up", while
    // "Good-Morning" becomes "good morning".
    if (text::isLetterOrDigit(c)) {
      out += text::toLower(c);
    } else if ((c == '-' || text::blanks.contains(c)) && !out.empty() && out.back() != ' ') {
      out += ' ';
    }
  }
  while (out.ends_with(' ')) out.pop_back();
  return out;
}

std::string_view withoutMarks(std::string_view word) {
  // For a word of marks only, the search gives npos, and npos + 1 wraps to 0, so the result is
  // empty.
  return word.substr(0, word.find_last_not_of("!,.:;?") + 1);
}

// A cue word, or a contraction that begins with one: "you're".
bool isCue(std::string_view word) {
  const std::string lower = text::lowered(withoutMarks(word));
  return contains(cueWords, lower) ||
         (text::isEnglishMarkerWord(lower) && contains(cueWords, lower.substr(0, lower.find('\''))));
}

// Calls `use(word, endsLine)` for each word.
void forEachWord(std::string_view text, const auto& use) {
  for (std::size_t at = text.find_first_not_of(text::blanks); at != text.npos;) {
    const std::size_t end = std::min(text.find_first_of(text::blanks, at), text.size());
    const std::size_t next = text.find_first_not_of(text::blanks, end);
    const std::string_view gap = text.substr(end, next == text.npos ? text.npos : next - end);
    // Words are never empty, which lets sentencesAreEnglish call word.back(). The gap after the
    // last word counts too, so a closing newline ends its line.
    use(text.substr(at, end - at), gap.contains('\n') || gap.contains('\r'));
    at = next;
  }
}

// Of every sentence of three words or more, one must be plainly English.
bool sentencesAreEnglish(std::string_view text) {
  int words = 0;
  bool marked = false, english = true;
  const auto endSentence = [&] {
    // One failed sentence settles the answer for the whole text; sentences of one or two words
    // pass unmarked.
    english = english && (marked || words < 3);
    words = 0;
    marked = false;
  };
  forEachWord(text, [&](std::string_view word, bool endsLine) {
    // Numbers and lone marks are not words here, but a mark such as "-" or ":" still reaches the
    // test for a sentence's end.
    if (std::ranges::any_of(word, text::isLetter)) {
      ++words;
      marked = marked || text::isEnglishMarkerWord(withoutMarks(word));
    }
    if (endsLine || std::string_view("!.:;?").contains(word.back())) endSentence();
  });
  // Closes a last sentence that has no end mark. After one that had, it sees zero words and
  // changes nothing.
  endSentence();
  return english;
}

}  // namespace

bool isBareGreeting(std::string_view prompt) {
  prompt = text::trim(prompt);
  if (prompt.empty() || prompt.size() > longestGreeting) return false;
  // Must come before normalized(), which would turn "hi\nthere" into the listed "hi there" and "hi
  // :)" into "hi". Trimming first keeps "thanks\n" a greeting.
  if (prompt.find_first_of("\n#$()/;<=>@[\\]`{|}") != prompt.npos) return false;
  // "Hey, list my todos" asks for something.
  return contains(greetings, normalized(prompt));
}

bool readsAsEnglish(std::string_view prompt) {
  const auto isPlain = [](char c) {
    return (c >= 32 && c <= 126 && !std::string_view("\"()<>[]`{}").contains(c)) || text::blanks.contains(c);
  };
  if (!std::ranges::all_of(prompt, isPlain) || std::ranges::count_if(prompt, text::isLetter) < 5)
    return false;
  // Starts after the first bar so that the first piece is not empty. Pieces match anywhere, also
  // inside longer words; "answer in " keeps its blank, so "answer into" does not match.
  for (std::string_view rest = languageRequests.substr(1); !rest.empty();) {
    if (text::containsIgnoreCase(prompt, text::next(rest, '|'))) return false;
  }
  bool hasCue = false, quotes = false;
  forEachWord(prompt, [&](std::string_view word, bool) {
    hasCue = hasCue || isCue(word);
    // An apostrophe inside a word, as in "don't", is fine. One at either end counts as a quote, so
    // "users'" makes the answer false.
    quotes = quotes || word.starts_with('\'') || withoutMarks(word).ends_with('\'');
  });
  return hasCue && !quotes && sentencesAreEnglish(prompt);
}

}  // namespace tarv::turn
