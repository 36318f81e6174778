/*
 * Turns free text into a set of terms and uses it to choose the notes that fit a question or a new
 * task. The question and the notes go through the same splitting, so a match is a plain lookup of
 * one set in the other. Each note is first judged by itself, then the candidates are sorted, and
 * only then is the byte budget spent from the best one down. The instructions for the engine take
 * the same path with an empty question, where rank and date alone decide.
 */
#include "src/memory/search.h"

#include <fmt/format.h>

#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"
#include "src/store/db.h"
#include "src/text/words.h"
#include "src/ui/unicode.h"

namespace tarv::memory {
namespace {

// Counted in bytes. The flat 24 are added to each note's content, so a crowd of tiny notes uses up
// the budget too.
constexpr std::size_t budget = 4000, cost_of_note = 24;

// Asked only for words of three bytes or more, so "is" or "to" needn't stand here.
constexpr std::string_view stop_words =
    "the and for are was you our can how with that this from have were your will into when what about should";

// Scripts that set no blanks between words: Chinese, Japanese, Thai, Lao, Khmer and Burmese.
bool has_no_blanks(char32_t point) {
  return (point >= 0x3040 && point <= 0x30ff) || (point >= 0x3400 && point <= 0x9fff) ||
         (point >= 0xf900 && point <= 0xfaff) || (point >= 0x20000 && point <= 0x3ffff) ||
         (point >= 0xe00 && point <= 0xeff) || (point >= 0x1000 && point <= 0x109f) ||
         (point >= 0x1780 && point <= 0x17ff);
}

// Beyond ASCII whatever is neither a listed sign nor white space counts as a letter, so accented
// Latin or Cyrillic needs no table. 0xd7 and 0xf7 are the signs × and ÷ in the midst of Latin
// letters.
bool is_word_character(char32_t point) {
  if (point < 0x80) return text::isNameChar(static_cast<char>(point));
  const bool sign = point < 0xc0 || point == 0xd7 || point == 0xf7 || (point >= 0x2000 && point <= 0x2bff) ||
                    (point >= 0x3000 && point <= 0x303f) || (point >= 0xfe00 && point <= 0xff0f) ||
                    point == 0xfffd;
  return !sign && !words::is_white_space(point);
}

// Points into the caller's notes, so it holds only while that vector stays as it is.
struct Candidate {
  const MemoryNote* note;
  int matches;
  int rank;
};

std::optional<Candidate> judge(const MemoryNote& note, std::string_view key,
                               const std::set<std::string>& terms) {
  if (!note.enabled || !(note.is_global() || note.matches_project(key))) return {};
  const bool about_user = note.category == "preference" || note.category == "profile";
  // At equal matches the project goes before the user: 6 for a project's preference, 4 for its
  // other notes, 3 for a global preference, 1 for the rest.
  Candidate candidate{&note, 0, (note.is_global() ? 1 : 4) + (about_user ? 2 : 0)};
  if (terms.empty()) return candidate;
  const auto found = query_terms(note.content + " " + note.tags + " " + note.category);
  // Counts different terms of the question, not how often they occur. A note without a match stays
  // a candidate with 0 and can fill room that is left.
  candidate.matches =
      static_cast<int>(std::ranges::count_if(terms, [&](const auto& term) { return found.contains(term); }));
  return candidate;
}

// A note that would take everything is cut instead.
MemoryNote fitted(const MemoryNote& note) {
  constexpr std::size_t most = budget / 2;
  MemoryNote copy = note;
  // The mark adds three bytes, so a cut note costs up to 2000 + 3 + 24 = 2027 of the 4000, and a
  // second one as long no longer fits.
  if (copy.content.size() > most) copy.content = std::string(utf8::prefix(copy.content, most)) + "…";
  return copy;
}

}  // namespace

// Goes through the text once, collecting either a word or pairs of neighbours: "Fix the 東京都 bug"
// gives "fix", "東京", "京都" and "bug". A character of such a script that stands alone gives no term.
std::set<std::string> query_terms(std::string_view text) {
  constexpr std::size_t shortest = 3;
  std::set<std::string> terms;
  const std::string lower = words::folded(text);
  std::string word, previous;  // `previous`: a character of a script without blanks
  const auto finish = [&] {
    // The size is in bytes: "is" is too short, but a Cyrillic word of two letters has four and
    // counts.
    if (word.size() >= shortest && !text::holdsWord(stop_words, word)) terms.insert(word);
    word.clear();
  };
  for (std::size_t at = 0; at < lower.size();) {
    const auto [length, point] = utf8::decodeAt(lower, at);
    const std::string character = lower.substr(at, length);
    at += length;
    if (has_no_blanks(point)) {
      finish();
      if (!previous.empty()) terms.insert(previous + character);
      previous = character;
      continue;
    }
    // Characters on both sides of a blank, a sign or a Latin word are no neighbours and must not
    // make a pair.
    previous.clear();
    if (is_word_character(point)) {
      word += character;
    } else {
      finish();
    }
  }
  finish();
  return terms;
}

std::vector<MemoryNote> search_memories(const std::vector<MemoryNote>& notes, std::string_view folder,
                                        std::string_view query, std::size_t limit) {
  const auto terms = query_terms(query);
  const std::string key = project_key(folder);
  std::vector<Candidate> candidates;
  for (const MemoryNote& note : notes) {
    if (const auto candidate = judge(note, key, terms)) candidates.push_back(*candidate);
  }
  // Greater goes first: more matches, then the higher rank, then the later change. Full ties keep
  // the order of `notes`.
  std::ranges::stable_sort(candidates, [](const Candidate& a, const Candidate& b) {
    return std::tuple(a.matches, a.rank, a.note->updated_ms) >
           std::tuple(b.matches, b.rank, b.note->updated_ms);
  });

  std::vector<MemoryNote> chosen;
  std::set<std::string> taken;
  std::size_t used = 0;
  for (const Candidate& candidate : candidates) {
    if (chosen.size() == limit) break;
    MemoryNote note = fitted(*candidate.note);
    const std::size_t cost = note.content.size() + cost_of_note;
    // The budget is asked first, so a text that didn't fit is not marked as taken. A note too
    // large is passed over rather than ending the search: with 3900 used, one of 150 is skipped
    // and a later one of 90 still goes in. Of equal texts, whatever their case, the best placed
    // stays.
    if (used + cost > budget || !taken.insert(words::folded(ui::trim_white_space(note.content))).second)
      continue;
    used += cost;
    chosen.push_back(std::move(note));
  }
  return chosen;
}

std::string memory_context(std::string_view folder) {
  constexpr std::size_t most_notes = 24;
  if (!db::preferences().flag("memory_enabled", true)) return {};
  std::string text =
      " You have a persistent memory tool (`memory_manage`) supporting global and project scopes. Store "
      "lasting user "
      "preferences or key project decisions concisely when helpful, and search before repeating discovery. "
      "Never store "
      "API keys, tokens, or secrets.";
  const auto notes = search_memories(list_memories(), folder, "", most_notes);
  if (!notes.empty()) text += " Relevant memories:\n";
  for (const MemoryNote& note : notes) {
    text += fmt::format("- [#{}: {}] {}\n", note.id, note.is_global() ? "global" : "project", note.content);
  }
  return text;
}

}  // namespace tarv::memory
