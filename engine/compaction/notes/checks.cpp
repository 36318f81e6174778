/*
 * Compares the model's notes with the saved texts and the user's words, and appends what is
 * doubtful to the note itself. One Checker goes over all notes of a reply: its checks gather
 * findings for the note at hand, and mark() writes them out and empties the list for the next.
 * Turn notes are checked for references and values, tool notes also for claimed success, and
 * entries for their sources, quotes and replaced ids as well.
 */
#include "engine/compaction/notes/checks.h"

#include <fmt/ranges.h>

#include "engine/base/system/trace.h"
#include "engine/base/text/text.h"
#include "engine/compaction/block.h"

namespace tarv::compaction {
namespace {

// Null when no text has that number. The pointer leads into `texts` and holds only as long as that
// vector is unchanged.
const SavedText* find(const std::vector<SavedText>& texts, std::uint64_t number) {
  const auto found = std::ranges::find(texts, number, &SavedText::number);
  return found == texts.end() ? nullptr : &*found;
}

// Small letters, one space for each run of blanks.
std::string plainWords(std::string_view text) {
  // Blanks at the start add nothing because `plain` is still empty, and one left at the end is
  // taken off: "  Never\n push " becomes "never push".
  std::string plain;
  for (const char c : text) {
    if (!text::isSpace(c))
      plain += text::toLower(c);
    else if (!plain.empty() && plain.back() != ' ')
      plain += ' ';
  }
  if (plain.ends_with(' ')) plain.pop_back();
  return plain;
}

// The texts between quotation marks.
std::vector<std::string> quotesIn(std::string_view text) {
  constexpr std::string_view open = "“", close = "”";
  std::vector<std::string> quotes;
  while (true) {
    const std::size_t straight = text.find('"'), curly = text.find(open);
    // Two different marks can't begin at the same place, so equal positions mean that both are
    // npos.
    if (straight == curly) return quotes;  // neither is there
    // npos is the largest value, so a kind of mark that is absent loses this comparison.
    const bool isCurly = curly < straight;
    text.remove_prefix(isCurly ? curly + open.size() : straight + 1);
    const std::size_t end = isCurly ? text.find(close) : text.find('"');
    // A quotation that is never closed is dropped, and those before it stay.
    if (end == std::string_view::npos) return quotes;
    const std::string_view quote = text.substr(0, end);
    // Closing punctuation goes, so "Never push to main." is also found where the user went on
    // without the full stop. With nothing but punctuation, npos + 1 is 0 and the empty quote is
    // removed again.
    quotes.push_back(plainWords(quote.substr(0, quote.find_last_not_of(" !,.:;?") + 1)));
    if (quotes.back().empty()) quotes.pop_back();
    text.remove_prefix(end + (isCurly ? close.size() : 1));
  }
}

class Checker {
 public:
  // Keeps references to both arguments and views of their texts, so these must outlive the
  // checker. The users' words are normalised once here, as each quote is compared with all of
  // them.
  Checker(const Batch& batch, const CheckSources& sources) : batch_(batch), sources_(sources) {
    for (const SavedText& turn : sources.saved.turns) texts_.push_back(turn.text);
    for (const SavedText& tool : sources.saved.tools) texts_.push_back(tool.text);
    texts_.insert(texts_.end(), sources.users.begin(), sources.users.end());
    texts_.insert(texts_.end(), sources.kept.begin(), sources.kept.end());
    for (const std::string_view user : sources.users) users_.push_back(plainWords(user));
  }

  void checkTurn(Note& note) {
    checkReferences(referencesIn(note.text));
    checkValues(note.text);
    // Comes last in each check, since the text it adds would otherwise be read as part of the
    // note.
    mark(note.text);
  }

  void checkTool(Note& note) {
    const auto references = referencesIn(note.text);
    checkReferences(references);
    checkValues(note.text);
    // For call 4, a note that first names T4–T7 speaks of several calls. Its words of success may
    // belong to another of them, so the failure of T4 alone says nothing against it.
    const bool onSeveral = !references.empty() && references[0].kind == 'T' &&
                           references[0].first == note.number && references[0].last > note.number;
    if (!onSeveral) checkSuccess(note.text, note.number);
    mark(note.text);
  }

  // `before` holds the entries that precede this one in the same reply; it may replace those, but
  // not later ones.
  void checkEntry(NoteEntry& entry, std::span<const NoteEntry> before) {
    const auto references = referencesIn(entry.text);
    // The turn in progress has no number to cite, so its name is accepted as a source.
    if (references.empty() && !text::containsIgnoreCase(entry.text, "turn in progress"))
      found_.emplace_back("no source");
    checkReferences(references);
    if (entry.id.starts_with('R')) {
      checkQuotes(entry.text);
    } else {
      const auto isTool = [](const NoteReference& one) { return one.kind == 'T'; };
      const auto tool = std::ranges::find_if(references, isTool);
      // Success is checked only when a single call is cited; with several it isn't clear which one
      // the words mean.
      if (std::ranges::count_if(references, isTool) == 1 && tool->first == tool->last)
        checkSuccess(entry.text, tool->first);
      // When none of the cited turns or calls is among the saved texts, a value missing from them
      // proves nothing.
      if (std::ranges::any_of(references, [&](const NoteReference& one) { return isSaved(one); }))
        checkValues(entry.text);
    }
    for (const std::string_view id : replacedIds(entry.text))
      if (!exists(id, before)) found_.push_back(fmt::format("replaces {}, which does not exist", id));
    mark(entry.text);
  }

  std::size_t marked() const { return marked_; }

 private:
  // A note without findings stays as it is and isn't counted. Several findings share one bracket,
  // separated by "; ".
  void mark(std::string& text) {
    if (found_.empty()) return;
    ++marked_;
    text += fmt::format(" [check: {}]", fmt::join(found_, "; "));
    found_.clear();
  }

  void checkReferences(const std::vector<NoteReference>& references) {
    for (const NoteReference& one : references) {
      const std::uint64_t last = one.kind == 'M' ? sources_.lastTurn : sources_.lastTool;
      // Numbers begin at 1. A range is judged by its end: with 5 calls, T3–T8 is reported as "T8
      // does not exist".
      if (one.first == 0 || one.last > last)
        found_.push_back(fmt::format("{}{} does not exist", one.kind, one.first == 0 ? 0 : one.last));
    }
  }

  void checkValues(std::string_view text) {
    if (const auto values = unfoundValues(text, texts_); !values.empty())
      found_.push_back(fmt::format("not in the saved turns or tool calls: {}", fmt::join(values, ", ")));
  }

  void checkSuccess(std::string_view text, std::uint64_t tool) {
    const SavedText* call = find(sources_.saved.tools, tool);
    // Only a call known to have failed can contradict the note.
    if (!call || !call->failed) return;
    constexpr std::string_view failure =
        "fail failed fails failing failure error errors broke broken crash crashed not no timeout rejected "
        "denied missing exit nonzero";
    constexpr std::string_view success =
        "pass passed passes passing works worked success succeeded successful successfully green";
    constexpr std::string_view between = "\t\n\r !\"'(),-.:;?[]`";
    bool succeeded = false;
    for (std::size_t at = 0; (at = text.find_first_not_of(between, at)) != std::string_view::npos;) {
      const std::size_t end = std::min(text.find_first_of(between, at), text.size());
      const std::string word = text::lowered(text.substr(at, end - at));
      // One word of failure anywhere settles it, even after a word of success: "passed at first,
      // then broke" is no false claim. "the tests pass" has none and is reported.
      if (text::holdsWord(failure, word)) return;
      succeeded |= text::holdsWord(success, word);
      at = end;
    }
    if (succeeded) found_.push_back(fmt::format("T{} failed", tool));
  }

  // A rule is the user's only in the user's words.
  void checkQuotes(std::string_view text) {
    const auto quotes = quotesIn(text);
    if (quotes.empty()) return found_.emplace_back("no quote of the user's words"), void();
    // Each quote must lie within one text of the user; words put together from two messages don't
    // count.
    const auto isSaid = [&](const std::string& quote) {
      return std::ranges::any_of(users_, [&](const std::string& said) { return said.contains(quote); });
    };
    if (!std::ranges::all_of(quotes, isSaid)) found_.emplace_back("not the user's exact words");
  }

  // A range counts as saved when its first or last number is; those in between aren't looked at.
  bool isSaved(const NoteReference& one) const {
    const auto& texts = one.kind == 'M' ? sources_.saved.turns : sources_.saved.tools;
    return find(texts, one.first) || find(texts, one.last);
  }

  bool exists(std::string_view id, std::span<const NoteEntry> before) const {
    const auto isIt = [&](const NoteEntry& entry) { return entry.id == id; };
    if (std::ranges::any_of(batch_.earlier.entries, isIt) || std::ranges::any_of(before, isIt)) return true;
    const std::uint64_t number = entryNumber(id).value_or(0);
    // Entries no longer held still count as long as their number was once given out. An id that
    // can't be read becomes 0 and stops before id[0] is looked up.
    return number >= 1 && number <= batch_.earlier.highest[entryKinds.find(id[0])];
  }

  const Batch& batch_;
  const CheckSources& sources_;
  std::vector<std::string_view> texts_;  // where values may come from
  std::vector<std::string> users_;       // as plainWords gives them
  std::vector<std::string> found_;       // of the note at hand
  std::size_t marked_ = 0;
};

}  // namespace

void checkNotes(Notes& notes, const Batch& batch, const CheckSources& sources) {
  Checker checker(batch, sources);
  for (Note& note : notes.turns) checker.checkTurn(note);
  for (Note& note : notes.tools) checker.checkTool(note);
  // The span grows by one entry each round and is empty for the first.
  for (std::size_t at = 0; at < notes.entries.size(); ++at)
    checker.checkEntry(notes.entries[at], std::span(notes.entries).first(at));
  log::trace("context_compaction",
             "compaction notes: turns_noted={}/{} tool_notes={} tools={} entries={} earlier_bytes={} "
             "unknown_notes={} repeated_entries={} marked={}",
             notes.turns.size(), batch.turns.size(), notes.tools.size(), sources.saved.tools.size(),
             notes.entries.size(), notes.earlier.size(), notes.unknownNotes, notes.repeatedEntries,
             checker.marked());
}

}  // namespace tarv::compaction
