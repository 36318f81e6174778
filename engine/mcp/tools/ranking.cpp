/*
 * Finds the candidates that fit a query, orders them best first and returns one page of their
 * places, which are indexes into the caller's span. rank hashes the candidates and the query,
 * checks the cursor against both hashes and then searches anew for each page, as nothing is kept
 * between calls. Search folds each candidate into an Entry and counts how many entries have each
 * word; from that, judge decides which candidates fit and with what score.
 */
#include "engine/mcp/tools/ranking.h"

#include <fmt/format.h>

#include <cmath>
#include <numeric>

#include "engine/base/digest/wyhash.h"
#include "engine/base/text/fold_case.h"
#include "engine/base/text/number.h"
#include "engine/base/text/text.h"

namespace tarv::capability_rank {
namespace {

constexpr std::size_t longestQuery = 4096;
// Cuts nothing from a query that rank lets through: 4096 bytes hold at most 2048 words, of one
// letter each with a blank between.
constexpr std::size_t mostWords = 2048;
constexpr std::size_t longestCursor = 160;

// Letters of other scripts count as letters.
bool isWordByte(char c) {
  return text::isLetterOrDigit(c) || static_cast<unsigned char>(c) >= 0x80;
}
// Wider than isWordByte: "read" is not mentioned as a name in "read_file", though it counts as a
// word there.
bool isNameByte(char c) {
  return isWordByte(c) || c == '-' || c == '_';
}
bool isForeign(std::string_view word) {
  return std::ranges::any_of(word, [](char c) { return static_cast<unsigned char>(c) >= 0x80; });
}

// Gives each word once, folded, in the order of the query.
std::vector<std::string> wordsOf(std::string_view query) {
  std::vector<std::string> words;
  for (std::size_t at = 0; at < query.size() && words.size() < mostWords;) {
    const std::size_t begin = at;
    while (at < query.size() && isWordByte(query[at])) ++at;
    if (at == begin) {
      ++at;
      continue;
    }
    std::string word = text::foldCase(query.substr(begin, at - begin));
    if (std::ranges::find(words, word) == words.end()) words.push_back(std::move(word));
  }
  return words;
}

// How often the text has the word. Some scripts put no blanks between words.
std::size_t countWord(std::string_view text, std::string_view word) {
  const bool foreign = isForeign(word);
  std::size_t count = 0;
  // The word must not be empty, or the place would never move on; wordsOf takes only runs of at
  // least one byte.
  for (std::size_t at = 0; (at = text.find(word, at)) != text.npos; at += word.size()) {
    const std::size_t end = at + word.size();
    const bool whole =
        (at == 0 || !isWordByte(text[at - 1])) && (end == text.size() || !isWordByte(text[end]));
    // "read" counts in "read_file" but not in "thread". A word with bytes beyond ASCII counts
    // inside a longer run, too.
    if (whole || foreign) ++count;
  }
  return count;
}

std::size_t countWords(std::string_view text) {
  std::size_t count = 0;
  for (std::size_t at = 0; at < text.size(); ++at)
    if (isWordByte(text[at]) && (at == 0 || !isWordByte(text[at - 1]))) ++count;
  return count;
}

// The query has to be folded already; only the name is folded here.
bool mentions(std::string_view query, std::string_view name) {
  if (name.empty()) return false;
  const std::string wanted = text::foldCase(name);
  // Moves on by one byte, as a hit inside a longer name may overlap the next one.
  for (std::size_t at = 0; (at = query.find(wanted, at)) != query.npos; ++at) {
    const std::size_t end = at + wanted.size();
    if ((at == 0 || !isNameByte(query[at - 1])) && (end == query.size() || !isNameByte(query[end])))
      return true;
  }
  return false;
}

// A candidate as the search sees it, in small letters.
struct Entry {
  // Group, names and keys; a hit in here weighs three times as much as one in the text.
  std::string key;
  std::string text;
  double keyWords = 0, textWords = 0;

  explicit Entry(const Candidate& candidate) {
    // The newline keeps the last word of one part from joining the first of the next.
    for (std::string_view part : {candidate.group, candidate.name, candidate.secondName})
      key.append(part) += '\n';
    for (std::string_view part : candidate.keys) key.append(part) += '\n';
    for (std::string_view part : candidate.texts) text.append(part) += '\n';
    key = text::foldCase(key);
    text = text::foldCase(text);
    keyWords = static_cast<double>(countWords(key));
    textWords = static_cast<double>(countWords(text));
  }
};

struct Match {
  std::size_t place = 0;
  bool named = false;
  double score = 0;
  std::size_t keyHits = 0;
};

class Search {
 public:
  Search(const Request& request, std::span<const Candidate> candidates)
      : query_(text::foldCase(request.query)),
        scoped_(request.scope),
        words_(wordsOf(request.query)),
        candidates_(candidates) {
    // Entries come first, as the averages and frequencies below are taken from them.
    for (const Candidate& candidate : candidates) entries_.emplace_back(candidate);
    const auto average = [&](double Entry::*length) {
      double sum = 0;
      for (const Entry& entry : entries_) sum += entry.*length;
      // Never below 1, because judge divides by it: candidates without texts would give 0.
      return entries_.empty() ? 1.0 : std::max(sum / static_cast<double>(entries_.size()), 1.0);
    };
    averageKey_ = average(&Entry::keyWords);
    averageText_ = average(&Entry::textWords);
    for (const std::string& word : words_) {
      // Counts the entries that have the word at all, not how often they have it.
      frequency_.push_back(std::ranges::count_if(entries_, [&](const Entry& entry) {
        return countWord(entry.key, word) + countWord(entry.text, word) > 0;
      }));
    }
  }

  std::vector<Match> matches() const {
    std::vector<Match> found;
    for (std::size_t place = 0; place < entries_.size(); ++place) {
      if (auto match = judge(place)) found.push_back(*match);
    }
    std::ranges::stable_sort(found, [&](const Match& a, const Match& b) {
      // A named candidate comes before any score. Ties go by name, as does everything when the
      // query has no words, and the stable sort keeps the given order among equal names.
      if (!words_.empty()) {
        const auto key = [](const Match& match) {
          return std::tuple(match.named, match.score, match.keyHits);
        };
        if (key(a) != key(b)) return key(a) > key(b);
      }
      return text::foldCase(candidates_[a.place].name) < text::foldCase(candidates_[b.place].name);
    });
    return found;
  }

 private:
  std::optional<Match> judge(std::size_t place) const {
    const Entry& entry = entries_[place];
    const Candidate& candidate = candidates_[place];
    Match match{.place = place,
                .named = mentions(query_, candidate.name) || mentions(query_, candidate.secondName) ||
                         mentions(query_, candidate.group)};
    std::size_t textHits = 0;
    for (std::size_t i = 0; i < words_.size(); ++i) {
      const auto inKey = static_cast<double>(countWord(entry.key, words_[i]));
      const auto inText = static_cast<double>(countWord(entry.text, words_[i]));
      if (inKey > 0) ++match.keyHits;
      if (inText > 0 && tells(i)) ++textHits;
      // A BM25 score, summed over the words of the query. Words that tell nothing still add to it;
      // they just don't help a candidate to fit.
      match.score += weight(i) * (3.0 * saturated(inKey, entry.keyWords / averageKey_) +
                                  saturated(inText, entry.textWords / averageText_));
    }
    // For a single word, one hit in the key is enough; a longer query needs two hits, where a word
    // in both key and text makes two. A single ASCII word found only in the text is not enough. An
    // empty query lets everything through, but one of mere punctuation isn't empty and has no
    // words, so only a mentioned name could fit.
    const bool fits = match.named || query_.empty() || (words_.size() == 1 && match.keyHits > 0) ||
                      match.keyHits + textHits > 1 ||
                      (words_.size() == 1 && textHits > 0 && isForeign(words_[0]));
    return fits ? std::optional(match) : std::nullopt;
  }

  // Whether a word in a description says anything: not when everybody has it, unless few are there at all.
  bool tells(std::size_t word) const {
    constexpr std::size_t few = 8;
    const std::size_t all = entries_.size();
    const auto have = static_cast<std::size_t>(frequency_[word]);
    // Integer division: with fewer than 32 entries, a word of up to three bytes says nothing in a
    // text; with 64 it does while at most two entries have it.
    if (words_[word].size() <= 3) return have <= all / 32;
    return have < all || scoped_ || all < few;
  }

  double weight(std::size_t word) const {
    const auto all = static_cast<double>(entries_.size()), have = static_cast<double>(frequency_[word]);
    // Rare words weigh more: among 10 entries, a word that one has gives about 1.99, a word that
    // all have about 0.05. The added 1 keeps the logarithm above zero.
    return std::log((all - have + 0.5) / (have + 0.5) + 1.0);
  }
  static double saturated(double count, double length) {
    // Repetition pays less and less and stays below 2.2: at average length one hit gives 1.0 and
    // three give 1.57. At twice the average length one hit gives 0.71.
    return count > 0 ? count * 2.2 / (count + 1.2 * (0.25 + 0.75 * length)) : 0;
  }

  const std::string query_;
  const bool scoped_;
  const std::vector<std::string> words_;
  const std::span<const Candidate> candidates_;
  std::vector<Entry> entries_;
  std::vector<std::ptrdiff_t> frequency_;
  double averageKey_ = 1, averageText_ = 1;
};

std::uint64_t hashOf(const std::vector<std::string_view>& fields) {
  std::string text;
  // The lengths keep the borders between fields: "ab", "c" becomes "2:ab1:c", while "a", "bc"
  // becomes "1:a2:bc".
  for (std::string_view field : fields) text += fmt::format("{}:{}", field.size(), field);
  return digest::wyhash(text);
}

// Whatever their order.
std::uint64_t fingerprint(std::span<const Candidate> candidates) {
  std::uint64_t mixed = 0, sum = 0;
  for (const Candidate& candidate : candidates) {
    std::vector<std::string_view> fields{candidate.name, candidate.secondName, candidate.group};
    fields.insert(fields.end(), candidate.keys.begin(), candidate.keys.end());
    fields.insert(fields.end(), candidate.texts.begin(), candidate.texts.end());
    const std::uint64_t hash = hashOf(fields);
    mixed ^= hash;
    // Two equal candidates cancel out in the XOR, but the sum still counts them.
    sum += hash * 0x9e3779b97f4a7c15;
  }
  return mixed ^ candidates.size() ^ std::rotl(sum, 17);
}

// "c1:m:<candidates>:<query>:<offset>"
Result<std::size_t> offsetOf(std::string_view cursor, std::uint64_t candidates, std::uint64_t query) {
  if (cursor.empty()) return 0;
  // Four colons make the five parts that the loop below fills.
  if (cursor.size() > longestCursor || std::ranges::count(cursor, ':') != 4)
    return fail(Error::InvalidCursor);
  std::array<std::string_view, 5> parts;
  for (std::string_view& part : parts) part = text::next(cursor, ':');
  const auto known = text::parseNumber<std::uint64_t>(parts[2], 16);
  const auto asked = text::parseNumber<std::uint64_t>(parts[3], 16);
  const auto offset = text::parseNumber<std::size_t>(parts[4]);
  // An empty "asked" needs no check of its own, as it differs from any number. A cursor from
  // another query is invalid; only one from this query over other candidates is stale.
  if (parts[0] != "c1" || parts[1] != "m" || !known || !offset || asked != query)
    return fail(Error::InvalidCursor);
  return *known == candidates ? Result<std::size_t>(*offset) : fail(Error::StaleCursor);
}

}  // namespace

Result<Page> rank(const Request& request, std::span<const Candidate> candidates) {
  if (request.query.size() > longestQuery) return fail(Error::QueryTooLong);
  const std::uint64_t known = fingerprint(candidates);
  // The scope is hashed along, so a cursor can't be carried into another one, and no scope differs
  // from an empty one. The query is hashed as typed: other capitals make another query.
  const std::uint64_t query = hashOf({request.query, request.scope.value_or("\x01")});
  const std::size_t offset = TRY(offsetOf(request.cursor, known, query));
  const std::vector<Match> matches = Search(request, candidates).matches();
  // An offset right at the end passes and gives an empty page.
  if (offset > matches.size()) return fail(Error::InvalidCursor);
  Page page{.total = matches.size(), .end = std::min(offset + request.pageSize, matches.size())};
  for (std::size_t at = offset; at < page.end; ++at) page.places.push_back(matches[at].place);
  // With 25 matches and a page size of 10, offset 10 ends at 20 and hands out a cursor; offset 20
  // ends at 25 and hands out none.
  if (page.end < page.total) page.nextCursor = fmt::format("c1:m:{:x}:{:x}:{}", known, query, page.end);
  return page;
}

}  // namespace tarv::capability_rank
