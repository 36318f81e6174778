/*
 * Finds the skills that a prompt asks for, in three passes over the same text: lines written by
 * the menu, a command or sentence at the start, then "$name" anywhere outside quotes, code and @
 * mentions. The passes share one result list, which keeps their order and drops repeats regardless
 * of case. The free functions measure pieces of text and return a position or length, which lets
 * the scanner jump over whole stretches. The names returned are views of the skills' own names,
 * not of the prompt.
 */
#include "engine/skills/requests.h"

#include "engine/base/text/text.h"

namespace tarv::skills {
namespace {

using text::isLetterOrDigit;

// The length of the name that stands at the position as a word of its own, or 0.
std::size_t nameAt(std::string_view text, std::size_t at, std::string_view name) {
  // The position may equal the text's size but not exceed it, or substr throws. With the name
  // "pdf", "pdf." gives 3 and "pdfs" gives 0.
  const std::string_view rest = text.substr(at);
  if (!text::startsWithIgnoreCase(rest, name)) return 0;
  return rest.size() == name.size() || !text::isNameChar(rest[name.size()]) ? name.size() : 0;
}

// Words alone, in small letters, with one space between two.
std::string normalized(std::string_view text) {
  std::string out;
  for (char c : text) {
    // Bytes from 0x80 up belong to UTF-8 characters beyond ASCII and count as parts of words.
    // "My-docs!" becomes "my docs".
    if (isLetterOrDigit(c) || static_cast<unsigned char>(c) >= 0x80)
      out += text::toLower(c);
    else if (!out.empty() && out.back() != ' ')
      out += ' ';
  }
  if (out.ends_with(' ')) out.pop_back();
  return out;
}

// Behind a word that goes on to the next blank; a backslash or quotes may keep blanks in it.
std::size_t wordEnd(std::string_view text, std::size_t at, bool quotes) {
  char quote = 0;
  for (; at < text.size(); ++at) {
    const char c = text[at];
    if (c == '\\' && at + 1 < text.size()) {
      ++at;
    } else if (quote != 0) {
      if (c == quote) quote = 0;
    } else if (text::blanks.contains(c)) {
      break;
    } else if (quotes && (c == '\'' || c == '"')) {
      quote = c;
    }
  }
  return at;
}

// Behind a file or agent that is mentioned as @name or @"a name"; the position itself when there is none.
std::size_t mentionEnd(std::string_view text, std::size_t at) {
  // An "@" in the middle of a word, as in "a@b", begins no mention.
  if (text[at] != '@' || (at > 0 && !std::string_view(" \t\r\n\"'(<[`{").contains(text[at - 1]))) return at;
  if (!text.substr(at + 1).starts_with('"'))
    return wordEnd(text, at + 1, text.substr(at + 1).starts_with('\''));
  // Inside the double quotes spaces belong to the name, but a tab or line break ends a mention
  // left open. What follows the closing quote without a blank still counts as part of it.
  for (std::size_t i = at + 2; i < text.size(); ++i) {
    if (std::string_view("\t\r\n").contains(text[i])) return i;
    if (text[i] == '"') return wordEnd(text, i + 1, true);
    if (text[i] == '\\') ++i;
  }
  return text.size();
}

// Up to three spaces may stand before the position. In "a ```" the character before the spaces is
// "a", not a line break, so the answer is false.
bool beginsLine(std::string_view text, std::size_t at) {
  const std::size_t line = text.substr(0, at).find_last_not_of(' ');
  const std::size_t begin = line == text.npos ? 0 : line + 1;
  return at - begin <= 3 && (begin == 0 || text[begin - 1] == '\n');
}

std::size_t runLength(std::string_view text, std::size_t at) {
  return std::min(text.find_first_not_of(text[at], at), text.size()) - at;
}

// Behind the code that begins here, or behind the marks that begin none.
std::size_t codeEnd(std::string_view text, std::size_t at) {
  const char mark = text[at];
  const std::size_t length = runLength(text, at);
  // Without a further line break find gives npos, and substr cuts the huge count down to what is
  // left.
  const std::string_view line = text.substr(at + length, text.find('\n', at + length) - (at + length));
  // A backtick later on the line rules out a fence, so "```a```" is read as code within a line.
  const bool fenced = length >= 3 && beginsLine(text, at) && (mark == '~' || !line.contains('`'));
  if (mark == '~' && !fenced) return at + length;
  for (std::size_t i = at + length; (i = text.find(mark, i)) != text.npos;) {
    const std::size_t closing = runLength(text, i), end = i + closing;
    const std::string_view behind = text.substr(end, text.find('\n', end) - end);
    // A fence closes with a run at least as long that stands alone on its line; code within a line
    // needs exactly the same length. So in "``a ` $pdf``" the single backtick closes nothing.
    if (fenced ? closing >= length && beginsLine(text, i) && text::isBlank(behind) : closing == length)
      return end;
    i = end;
  }
  // Code that isn't closed reaches to the end of the prompt.
  return text.size();
}

// "don't use $pdf"
bool isNegated(std::string_view before) {
  constexpr std::string_view refusals[] = {"not", "don't", "never"};
  constexpr std::string_view verbs[] = {"", " use", " apply", " invoke", " run", " activate", " use the"};
  // If nothing but these characters stands before, last is npos, last + 1 wraps to 0 and the text
  // becomes empty. "Never run: " is cut to "Never run", which then matches "never" with " run".
  const std::size_t last = before.find_last_not_of(" \t\r\n,:");
  before = before.substr(0, last + 1);
  const auto endsWith = [&](std::string_view phrase) {
    if (phrase.size() > before.size()) return false;
    const std::size_t at = before.size() - phrase.size();
    // The phrase has to begin a word: "cannot" ends with "not" but refuses nothing.
    return text::equalsIgnoreCase(before.substr(at), phrase) && (at == 0 || !isLetterOrDigit(before[at - 1]));
  };
  for (std::string_view refusal : refusals) {
    for (std::string_view verb : verbs) {
      if (endsWith(std::string(refusal).append(verb))) return true;
    }
  }
  return endsWith("without");
}

// Serves for one run, which moves the result out. The order of the passes decides the order of the
// names.
class Search {
 public:
  Search(std::string_view prompt, std::span<const SkillEntry> skills) : prompt_(prompt), skills_(skills) {}

  std::vector<std::string_view> run() {
    findPicked();
    findAtStart();
    findMentions();
    return std::move(found_);
  }

 private:
  void add(std::string_view name) {
    const auto same = [&](std::string_view known) { return text::equalsIgnoreCase(known, name); };
    if (std::ranges::none_of(found_, same)) found_.push_back(name);
  }

  // From the desktop's menu, which writes a line for each.
  void findPicked() {
    constexpr std::string_view begin = "Apply skill `";
    for (std::string_view rest = prompt_; !rest.empty();) {
      std::string_view line = text::next(rest, '\n');
      if (!line.starts_with(begin)) continue;
      line.remove_prefix(begin.size());
      // The name must match exactly, unlike in the other passes; a line with an unknown name is
      // ignored.
      const auto skill = std::ranges::find(skills_, text::next(line, '`'), &SkillEntry::name);
      if (skill != skills_.end()) add(skill->name);
    }
  }

  void findAtStart() {
    const std::string_view text = text::trim(prompt_);
    const std::string sentence = firstSentence(text);
    for (const SkillEntry& skill : skills_) {
      // The slash counts only at the very start of the trimmed prompt.
      const bool command = text.starts_with('/') && nameAt(text, 1, skill.name) > 0;
      if (command || asksFor(sentence, normalized(skill.name))) add(skill.name);
    }
  }

  // What stands before the first "$" or "@", without a "please".
  static std::string firstSentence(std::string_view text) {
    // mentionEnd returns the position it was given when no mention begins there, which keeps the
    // loop going. "Use it on $pdf" is cut to "Use it on ".
    std::size_t end = 0;
    while (end < text.size() && text[end] != '$' && mentionEnd(text, end) == end) ++end;
    text = text.substr(0, end);
    constexpr std::string_view please = "please";
    if (nameAt(text, 0, please) > 0) {
      text.remove_prefix(please.size());
      text.remove_prefix(std::min(text.find_first_not_of("\t\n\r ,:"), text.size()));
    }
    // A prompt that opens with a quote cites something. This has to be seen before normalized
    // removes the marks.
    for (std::string_view quote : {"\"", "'", "`", "“", "‘"}) {
      if (text.starts_with(quote)) return {};
    }
    return normalized(text);
  }

  static bool asksFor(std::string_view sentence, const std::string& name) {
    if (name.empty()) return false;
    const auto names = [&](std::string_view rest) {
      const std::string wanted = name + " skill";
      // The word must end after "skill": for "pdf", "pdf skill to" fits and "pdf skills" doesn't.
      return rest.starts_with(wanted) && (rest.size() == wanted.size() || rest[wanted.size()] == ' ');
    };
    for (std::string_view verb : {"use ", "apply ", "activate ", "invoke ", "run "}) {
      if (!sentence.starts_with(verb)) continue;
      const std::string_view rest = sentence.substr(verb.size());
      return names(rest) || (rest.starts_with("the ") && names(rest.substr(4)));
    }
    return false;
  }

  // "$name" outside of quotes and code.
  void findMentions() {
    // Every branch moves forward by at least one, or the loop would not end. The order matters: an
    // escaped character is skipped before it could open a quote, code or a mention.
    for (std::size_t at = 0; at < prompt_.size();) {
      const char c = prompt_[at];
      if (c == '\\') {
        at += 2;
      } else if (c == '`' || c == '~') {
        at = codeEnd(prompt_, at);
      } else if (c == '"' || (c == '\'' && (at == 0 || !isLetterOrDigit(prompt_[at - 1])))) {
        at = quoteEnd(at);
      } else if (prompt_.substr(at).starts_with("“")) {
        at = behind("”", at);
      } else if (prompt_.substr(at).starts_with("‘")) {
        at = behind("’", at);
      } else if (c == '$') {
        at += 1 + mention(at + 1);
      } else {
        at = std::max(at + 1, mentionEnd(prompt_, at));
      }
    }
  }

  // A quote that is never closed hides the rest of the prompt.
  std::size_t quoteEnd(std::size_t at) const {
    for (std::size_t i = at + 1; i < prompt_.size(); ++i) {
      if (prompt_[i] == prompt_[at]) return i + 1;
      if (prompt_[i] == '\\') ++i;
    }
    return prompt_.size();
  }
  std::size_t behind(std::string_view closing, std::size_t at) const {
    const std::size_t end = prompt_.find(closing, at);
    return end == prompt_.npos ? prompt_.size() : end + closing.size();
  }

  // The length of the longest name that stands behind the "$".
  std::size_t mention(std::size_t at) {
    const SkillEntry* longest = nullptr;
    for (const SkillEntry& skill : skills_) {
      const std::size_t length = nameAt(prompt_, at, skill.name);
      // Names of equal length leave the first in place, so "$deploy" yields "Deploy" when that is
      // listed before "deploy".
      if (length > (longest ? longest->name.size() : 0)) longest = &skill;
    }
    // The text before stops short of the "$". A refusal returns 0, and the scan goes on right
    // behind the "$".
    if (!longest || isNegated(prompt_.substr(0, at - 1))) return 0;
    add(longest->name);
    return longest->name.size();
  }

  const std::string_view prompt_;
  const std::span<const SkillEntry> skills_;
  // Views of names in skills_, so the entries must stay in place while the result is used.
  std::vector<std::string_view> found_;
};

}  // namespace

std::vector<std::string_view> requestedNames(std::string_view prompt, std::span<const SkillEntry> skills) {
  return Search(prompt, skills).run();
}

}  // namespace tarv::skills
