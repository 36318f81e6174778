/*
 * Picks sentences from the users' messages that sound like standing orders, as candidates for
 * rules. Each message is cut into lines, prose lines into sentences, and these into words that are
 * matched against a list of commanding words. A sentence that leans on what came before it is kept
 * together with up to two sentences before it. Finder carries the candidates and their size from
 * message to message, and once the room is used up it reads no further.
 */
#include "engine/compaction/notes/rule_candidates.h"

#include <array>

#include "engine/base/system/trace.h"
#include "engine/base/text/text.h"

namespace tarv::compaction {
namespace {

// Both limits count bytes, and the second is for the texts of all candidates together.
constexpr std::size_t longestLine = 400;
constexpr std::size_t mostBytes = 12288;

// Not code, and not a table or a log.
bool isProse(std::string_view line) {
  if (line.empty() || line.size() > longestLine || line.starts_with("┃") || line.starts_with("│") ||
      line.starts_with('>') || line.starts_with('|'))
    return false;
  const auto plain = std::ranges::count_if(
      line, [](char c) { return text::isLetter(c) || c == ' ' || c == '\'' || c == ','; });
  // At least seven tenths of the bytes must be plain: 14 of 20. Whole numbers avoid rounding.
  return static_cast<std::size_t>(plain) * 10 >= line.size() * 7;
}

std::string_view takeSentence(std::string_view& rest) {
  std::size_t end = 0;
  // A stop mark ends the sentence only before a space or the end, so "v1.2" stays in one piece.
  while (end < rest.size() &&
         !(std::string_view(".!?").contains(rest[end]) && (end + 1 == rest.size() || rest[end + 1] == ' ')))
    ++end;
  // Without a stop mark, end + 1 is past the line, and substr cuts it back to what is there. At
  // least one character is taken from a line that isn't empty, which lets readLine's loop end.
  const std::string_view sentence = rest.substr(0, end + 1);
  rest.remove_prefix(sentence.size());
  return text::trim(sentence, " ");
}

std::vector<std::string> wordsOf(std::string_view sentence) {
  std::string plain;
  for (std::size_t at = 0; at < sentence.size(); ++at) {
    if (sentence.substr(at).starts_with("’")) {
      plain += '\'';
      // The curly apostrophe has three bytes in UTF-8; the loop's own step skips the third. So
      // "Don’t push." gives "don't" and "push".
      at += 2;
    } else {
      plain += text::toLower(sentence[at]);
    }
  }
  std::vector<std::string> words;
  constexpr std::string_view between = "\t !\"()*,.:;_`";
  for (std::size_t at = 0; (at = plain.find_first_not_of(between, at)) != std::string::npos;) {
    const std::size_t end = std::min(plain.find_first_of(between, at), plain.size());
    words.push_back(plain.substr(at, end - at));
    at = end;
  }
  return words;
}

// Some words command on their own, others only with the right word behind them: "no longer" does,
// "no" doesn't, and "under" needs a digit.
bool commands(std::string_view word, std::string_view next) {
  if (text::isOneOf(word, {"mustn't", "always", "ignore", "dont", "only", "must", "stop", "skip", "never",
                           "don't", "avoid", "every"}))
    return true;
  if (word == "do") return next == "not";
  if (word == "instead") return next == "of";
  if (word == "rather") return next == "than";
  if (word == "at") return next == "most";
  if (word == "make") return next == "sure";
  if (word == "no") return next == "longer" || next == "more";
  if (word == "under") return !next.empty() && text::isDigit(next[0]);
  return word == "not" && text::isOneOf(next, {"a", "an", "the", "by", "from", "to", "in"});
}

bool commands(const std::vector<std::string>& words) {
  for (std::size_t at = 0; at < words.size(); ++at)
    if (commands(words[at], at + 1 < words.size() ? std::string_view(words[at + 1]) : "")) return true;
  return false;
}

// Whether the sentence says what it is about.
bool standsAlone(const std::vector<std::string>& words) {
  // A short sentence is taken to need its context.
  if (words.size() < 7) return false;
  // Skips the words that often lead in, then looks for a pronoun: "So that must never be done by
  // hand" points back with "that", and so doesn't stand alone.
  const auto first = std::ranges::find_if_not(words, [](std::string_view word) {
    return text::isOneOf(word, {"do", "not", "dont", "don't", "never", "only", "always", "please", "just",
                                "so", "and", "but", "or", "then"});
  });
  return first == words.end() || !text::isOneOf(*first, {"it", "that", "this", "them", "those", "these"});
}

class Finder {
 public:
  explicit Finder(const std::vector<NoteEntry>& entries) : entries_(entries) {}

  void read(std::uint64_t turn, std::string_view message) {
    // The views point into the message before, whose sentences are no context for this one,
    // either.
    before_ = {};
    bool code = false;
    while (!message.empty() && !full_) {
      std::string_view line = text::trim(text::next(message, '\n'), " \t\r");
      // A fence switches between code and text, so after one that is never closed the rest of the
      // message is passed over.
      if (line.starts_with("```"))
        code = !code;
      else if (!code && isProse(line))
        readLine(turn, line);
    }
  }

  std::vector<RuleCandidate> found;

 private:
  void readLine(std::uint64_t turn, std::string_view line) {
    while (!line.empty() && !full_) {
      const std::string_view sentence = takeSentence(line);
      if (sentence.empty()) continue;
      // A question is no candidate, but it may still be the context of the next sentence.
      if (!sentence.ends_with('?')) consider(turn, sentence);
      before_ = {before_[1], sentence};
    }
  }

  void consider(std::uint64_t turn, std::string_view sentence) {
    const std::vector<std::string> words = wordsOf(sentence);
    if (!commands(words)) return;
    std::string text;
    // With "A." and "B." before it, "Never do that." becomes "A. B. Never do that."
    if (!standsAlone(words))
      for (const std::string_view earlier : before_)
        if (!earlier.empty()) text.append(earlier) += ' ';
    text += sentence;
    // Looks for the sentence without its context, since a noted rule may quote just that.
    const bool noted = std::ranges::any_of(entries_, [&](const NoteEntry& entry) {
      return entry.id.starts_with('R') && entry.text.contains(sentence);
    });
    // Compares the text with its context, so the same short sentence can be kept again after other
    // sentences.
    if (noted || std::ranges::find(found, text, &RuleCandidate::text) != found.end()) return;
    if (bytes_ + text.size() > mostBytes) {
      log::trace("context_compaction",
                 "rule candidates over their room; the newest are left out candidates={} bytes={}",
                 found.size(), bytes_);
      // Ends the loops here and in later calls of read(), so a shorter sentence further on isn't
      // squeezed in.
      full_ = true;
      return;
    }
    bytes_ += text.size();
    found.push_back({turn, std::move(text)});
  }

  const std::vector<NoteEntry>& entries_;
  std::array<std::string_view, 2> before_;  // the sentences before the one at hand
  std::size_t bytes_ = 0;
  bool full_ = false;
};

}  // namespace

std::vector<RuleCandidate> findRuleCandidates(const std::vector<TurnWork>& turns,
                                              const std::vector<NoteEntry>& entries) {
  Finder finder(entries);
  for (const TurnWork& turn : turns) {
    // The turn in progress also gives its input message, read before its other messages.
    if (turn.number == 0) finder.read(0, turn.input->user);
    for (const std::string& message : turn.users) finder.read(turn.number, message);
  }
  // found is a member, so without the move it would be copied.
  return std::move(finder.found);
}

}  // namespace tarv::compaction
