/*
 * Ranks saved records against the model's search terms and writes the best ones out as text. Query
 * gives each distinct word a number, and that number indexes the counts of a Candidate and the
 * list of rarities alike. search counts the words in each record, weighs them by rarity, scores
 * and sorts. It then writes which records hold all words of a term, followed by the top hits, long
 * ones cut to an excerpt. Titles, bodies and terms are views, so the caller's records and strings
 * must live until search returns.
 */
#include "engine/tools/saved_search.h"

#include <fmt/format.h>

#include <cmath>
#include <map>

#include "engine/base/json/json.h"
#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"
#include "engine/tools/search_words.h"

namespace tarv::savedSearch {
namespace {

using resultHandles::Record;
using resultHandles::RecordKind;

// Counts distinct words over all terms together, which bounds the lists that each candidate
// carries.
constexpr std::size_t mostWords = 32;
constexpr std::size_t mostHits = 5;
constexpr std::size_t longestExcerpt = 3000;
// A word in the title counts as if it stood three times in the body.
constexpr std::uint32_t titleWeight = 3;

struct Term {
  std::string_view text;
  std::vector<std::size_t> words;  // by their numbers
};

struct Query {
  std::map<std::string, std::size_t, std::less<>> words;
  std::vector<Term> terms;

  explicit Query(const std::vector<std::string>& given) {
    for (const std::string& text : given) {
      Term term{text::trim(text), {}};
      eachWord(text, [&](std::size_t, std::string word) {
        // Once the list is full, new words are left out while known ones still join their term. A
        // term left with no word is dropped below, so the terms kept have at least one.
        if (words.size() >= mostWords && !words.contains(word)) return;
        // The size is read before the insertion, so numbers run from 0 without gaps; a word seen
        // before keeps its number.
        term.words.push_back(words.try_emplace(std::move(word), words.size()).first->second);
      });
      if (!term.words.empty()) terms.push_back(std::move(term));
    }
  }
};

struct Candidate {
  Record id;
  std::string_view title;
  std::string_view body;
  std::size_t length = 0;             // in words
  std::vector<std::uint32_t> counts;  // of each word of the query
  std::vector<bool> phrases;          // terms whose words stand side by side
  double score = 0;

  // The words may stand anywhere in title or body, in any order; `phrases` is the stricter test.
  bool holds(const Term& term) const {
    return std::ranges::all_of(term.words, [&](std::size_t word) { return counts[word] > 0; });
  }
};

// Adds to the candidate, so title and body can be counted in turn with different weights.
// `matched` starts anew for each text, so a phrase can't begin in the title and end in the body.
void count(Candidate& candidate, std::string_view text, const Query& query, std::uint32_t weight) {
  std::vector<std::size_t> matched(query.terms.size());  // words of each term that came in a row
  eachWord(text, [&](std::size_t, const std::string& word) {
    ++candidate.length;
    const auto known = query.words.find(word);
    if (known != query.words.end()) candidate.counts[known->second] += weight;
    for (std::size_t at = 0; at < matched.size(); ++at) {
      const auto& words = query.terms[at].words;
      if (known == query.words.end())
        matched[at] = 0;
      else if (words[matched[at]] != known->second)
        matched[at] = words[0] == known->second ? 1 : 0;
      else
        ++matched[at];
      if (matched[at] < words.size()) continue;
      // Starting again at 0 keeps the index into `words` in range. A term of one word sets no
      // phrase, as the word's own score covers it.
      matched[at] = 0;
      if (words.size() > 1) candidate.phrases[at] = true;
    }
  });
}

std::vector<Candidate> readCandidates(const std::vector<SavedRecord>& records, const Query& query) {
  std::vector<Candidate> candidates;
  for (const SavedRecord& record : records) {
    std::string_view body = record.text;
    Candidate& one = candidates.emplace_back(Candidate{.id = record.id});
    // next takes the first line off `body`, so the body must be stored after this.
    one.title = text::next(body, '\n');
    one.body = body;
    one.counts.resize(query.words.size());
    one.phrases.resize(query.terms.size());
    count(one, one.title, query, titleWeight);
    count(one, one.body, query, 1);
  }
  return candidates;
}

// How much a word tells: the fewer records hold it, the more.
std::vector<double> rarities(const std::vector<Candidate>& candidates, std::size_t words) {
  std::vector<double> rarity;
  const auto all = static_cast<double>(candidates.size());
  for (std::size_t word = 0; word < words; ++word) {
    const auto holding = static_cast<double>(std::ranges::count_if(
        candidates, [&](const Candidate& candidate) { return candidate.counts[word] > 0; }));
    // The 1 inside the logarithm keeps the value above 0 even for a word that all records hold.
    // With 4 records, a word in one of them gets ln(1 + 3.5 / 1.5), about 1.20, and a word in all
    // four ln(1 + 0.5 / 4.5), about 0.11.
    rarity.push_back(std::log(1 + (all - holding + 0.5) / (holding + 0.5)));
  }
  return rarity;
}

// Okapi BM25, and more for words that stand together.
void score(std::vector<Candidate>& candidates, const Query& query, const std::vector<double>& rarity) {
  double length = 0;
  for (const Candidate& candidate : candidates) length += static_cast<double>(candidate.length);
  // The average length is at least 1, so records without words don't lead to a division by zero
  // below.
  length = std::max(1.0, length / static_cast<double>(candidates.size()));
  for (Candidate& candidate : candidates) {
    const double norm = 1.2 * (0.25 + 0.75 * static_cast<double>(candidate.length) / length);
    for (std::size_t word = 0; word < rarity.size(); ++word) {
      const double found = candidate.counts[word];
      // Repeats add less and less. At average length `norm` is 1.2, so a count of 1 gives the
      // rarity times 1, a title word with its count of 3 times 1.57, and no count reaches 2.2.
      if (found > 0) candidate.score += rarity[word] * found * 2.2 / (found + norm);
    }
    // A phrase adds the rarity of its words once more, however often it occurs.
    for (std::size_t term = 0; term < query.terms.size(); ++term)
      if (candidate.phrases[term])
        for (const std::size_t word : query.terms[term].words) candidate.score += rarity[word];
  }
}

// Equal scores put turns first, then tool calls, then the rest; within a rank the higher number,
// which is the later record, comes first.
bool ranksBefore(const Candidate& a, const Candidate& b) {
  const auto rank = [](const Candidate& one) {
    return one.id.kind == RecordKind::turn ? 0 : one.id.kind == RecordKind::toolCall ? 1 : 2;
  };
  if (a.score != b.score) return a.score > b.score;
  return rank(a) != rank(b) ? rank(a) < rank(b) : a.id.number > b.id.number;
}

// "M12"
std::string idOf(const Record& record) {
  const char letter = record.kind == RecordKind::turn ? 'M' : record.kind == RecordKind::toolCall ? 'T' : 'L';
  return fmt::format("{}{}", letter, record.number);
}

// In which records all words of a term are; false when there is none.
bool writeCoverage(std::string& out, const Term& term, const std::vector<Candidate>& candidates) {
  constexpr std::tuple<RecordKind, std::string_view, std::string_view> kinds[] = {
      {RecordKind::turn, "turn", "turns"},
      {RecordKind::toolCall, "tool call", "tool calls"},
      {RecordKind::compaction, "earlier compaction", "earlier compactions"}};
  // Written before anything is known, so `out` grows by a line even when the answer is false.
  out += "Every word of ";
  json::writeString(out, term.text);
  bool any = false;
  for (const auto& [kind, one, several] : kinds) {
    std::vector<std::uint64_t> numbers;
    for (const Candidate& candidate : candidates)
      if (candidate.id.kind == kind && candidate.holds(term)) numbers.push_back(candidate.id.number);
    if (numbers.empty()) continue;
    // The candidates come sorted by score, so the lowest and highest number have to be looked up.
    const auto [first, last] = std::ranges::minmax(numbers);
    // The first kind is led in by " is in ", later ones by a comma, as in: is in 2 turns (first
    // M3, last M8), 1 tool call (T5).
    out += fmt::format("{}{} {} (", std::exchange(any, true) ? ", " : " is in ", numbers.size(),
                       numbers.size() == 1 ? one : several);
    out += numbers.size() == 1 ? idOf({kind, first})
                               : fmt::format("first {}, last {}", idOf({kind, first}), idOf({kind, last}));
    out += ")";
  }
  out += any ? ".\n" : " is in no saved record.\n";
  return any;
}

struct Excerpt {
  std::size_t begin = 0;
  std::size_t end = 0;
};

// Around the stretch that holds the most telling words.
Excerpt chooseExcerpt(std::string_view body, const Query& query, const std::vector<double>& rarity) {
  // Together with `slack` this makes up longestExcerpt, 2250 + 750 = 3000.
  constexpr std::size_t stretch = 2250;
  constexpr std::size_t slack = 750;                       // to begin and end at a line break
  std::vector<std::pair<std::size_t, std::size_t>> found;  // place and word
  eachWord(body, [&](std::size_t at, const std::string& word) {
    if (const auto known = query.words.find(word); known != query.words.end())
      found.emplace_back(at, known->second);
  });
  // Only the title matched, so the body is shown from its start, cut between two characters.
  if (found.empty()) return {0, utf8::prefixLenAtBoundary(body, longestExcerpt)};

  std::size_t first = 0, last = 0;
  double best = -1;
  std::vector<std::uint32_t> inside(rarity.size());
  double value = 0;
  // A window slides over the found words, and `to` never goes back. `inside` counts how often each
  // word is in it, so a word adds its rarity once, however often it repeats.
  for (std::size_t from = 0, to = 0; from < found.size(); ++from) {
    for (; to < found.size() && found[to].first < found[from].first + stretch; ++to)
      if (inside[found[to].second]++ == 0) value += rarity[found[to].second];
    // Adding and subtracting leaves rounding errors; the small margin keeps them from making a
    // later window of equal worth win over the earlier one.
    if (value > best + 1e-9) {
      best = value;
      first = found[from].first;
      last = found[to - 1].first;
    }
    if (--inside[found[from].second] == 0) value -= rarity[found[from].second];
  }
  const std::size_t middle = (first + last) / 2;
  // Centres 3000 bytes on the middle of the words and shifts them inward at either end of the
  // body. Words from 5000 to 6000 give 4000 to 7000; a middle of 500 gives 0 to 3000; in a body of
  // 6200 bytes the first case becomes 3200 to 6200.
  const std::size_t wanted = middle - std::min(middle, longestExcerpt / 2) + longestExcerpt;
  Excerpt excerpt{.end = std::min(wanted, body.size())};
  excerpt.begin = excerpt.end - std::min(excerpt.end, longestExcerpt);
  if (excerpt.begin > 0) {
    const std::size_t line = body.find('\n', excerpt.begin);
    // Moves to a line start only if that costs less than `slack` and stays before the first word.
    // A missing line break is npos, which fails the test by its size.
    if (line < std::min(excerpt.begin + slack, first)) excerpt.begin = line + 1;
  }
  if (excerpt.end < body.size()) {
    // The search starts on the last byte shown, so an excerpt that already ends with a line break
    // keeps its end.
    const std::size_t line = body.rfind('\n', excerpt.end - 1);
    if (line != std::string_view::npos && line > std::max(excerpt.end - slack, last)) excerpt.end = line + 1;
  }
  while (excerpt.begin < excerpt.end && utf8::isContinuation(body[excerpt.begin])) ++excerpt.begin;
  // The byte at `end` is the first one left out; if it continues a character, the end moves back
  // to where that character begins.
  while (excerpt.end > excerpt.begin && excerpt.end < body.size() && utf8::isContinuation(body[excerpt.end]))
    --excerpt.end;
  return excerpt;
}

void writeHit(std::string& out, std::size_t number, const Candidate& hit, const Query& query,
              const std::vector<double>& rarity) {
  out += fmt::format("\n[{}] {}\n", number, hit.title);
  std::string_view shown = hit.body;
  if (hit.body.size() > longestExcerpt) {
    const Excerpt excerpt = chooseExcerpt(hit.body, query, rarity);
    shown = hit.body.substr(excerpt.begin, excerpt.end - excerpt.begin);
    // Positions are told for the whole record, so the title and its line break are added. With a
    // title of 20 bytes, the excerpt from 4000 to 7000 reads as bytes 4022–7021, counted from 1
    // with both ends included.
    const std::size_t before = hit.title.size() + 1;
    out += fmt::format("(bytes {}–{} of {}; open {} for all of it)\n", before + excerpt.begin + 1,
                       before + excerpt.end, before + hit.body.size(), idOf(hit.id));
  }
  // Trailing line breaks give way to exactly one. For a text of nothing else npos + 1 wraps to 0
  // and leaves it empty.
  out.append(shown.substr(0, shown.find_last_not_of('\n') + 1)) += '\n';
}

}  // namespace

Result<std::string> search(const std::vector<SavedRecord>& records, const std::vector<std::string>& terms) {
  const Query query(terms);
  if (query.words.empty()) return fail(Error::EmptySearch);
  std::vector<Candidate> candidates = readCandidates(records, query);
  const std::vector<double> rarity = rarities(candidates, query.words.size());
  if (!candidates.empty()) score(candidates, query, rarity);
  std::ranges::sort(candidates, ranksBefore);
  // After sorting, candidates with a score above 0 come first, so this number is also where the
  // hits end. Rarities are above 0, so these are the ones that hold a word of the query.
  const auto hits = std::min<std::size_t>(
      mostHits, static_cast<std::size_t>(std::ranges::count_if(
                    candidates, [](const Candidate& candidate) { return candidate.score > 0; })));

  std::string out = "<saved_search query=";
  json::JsonWriter writer(out);
  writer.beginArray();
  for (const std::string& term : terms) writer.value(term);
  writer.endArray();
  // The number is capped at mostHits: it tells how many hits follow, while the coverage lines
  // count over all records.
  out += fmt::format(" matches=\"{}\">\n", hits);
  if (hits == 0) return out + "(no saved turns or tool calls match)\n</saved_search>\n";
  bool any = false;
  // Uses |= and not ||, which would skip writing the remaining terms after the first success.
  for (const Term& term : query.terms) any |= writeCoverage(out, term, candidates);
  if (any) out += "IDs count up in time order: a lower number came earlier.\n";
  for (std::size_t at = 0; at < hits; ++at) writeHit(out, at + 1, candidates[at], query, rarity);
  return out +
         "</saved_search>\nOpen a turn, tool call or earlier compaction by its ID (like M12, T12 or L2) with "
         "read_tool_result; read an archive by its handle with start_byte and byte_count.\n";
}

}  // namespace tarv::savedSearch
