// The numbered entries of the notes: rules, facts, decisions, status and open points.
#include <fmt/format.h>

#include "engine/base/system/trace.h"
#include "engine/base/text/number.h"
#include "engine/base/text/text.h"
#include "engine/compaction/notes/reply.h"

namespace tarv::compaction {
namespace {

// How far above the highest known number of its kind a new id may lie and still be kept.
constexpr std::uint64_t widestGap = 1000;

// Length of a kind's letter with the digits after it, 3 for "F12 (T40)", or 0 where no id begins.
// What follows the digits isn't judged.
std::size_t idLength(std::string_view text) {
  if (text.size() < 2 || !entryKinds.contains(text[0]) || !text::isDigit(text[1])) return 0;
  return std::min(text.find_first_not_of("0123456789", 1), text.size());
}

void dropSpaces(std::string_view& text, std::string_view spaces = " ") {
  text.remove_prefix(std::min(text.find_first_not_of(spaces), text.size()));
}

// The id with which a line begins an entry: "- **F12** (T40): ..."; empty when it begins none.
std::string_view leadingId(std::string_view line) {
  dropSpaces(line, " \t");
  // List marks, tick boxes and bold marks may come in any order and number, so they are stripped
  // until none is left.
  while (true) {
    const bool box = line.size() > 2 && line[0] == '[' && line[2] == ']';
    if (!box && !line.starts_with("- ") && !line.starts_with("* ") && !line.starts_with("**")) break;
    line.remove_prefix(box ? 3 : 2);
    if (box) dropSpaces(line);
  }
  const std::string_view id = line.substr(0, idLength(line));
  if (id.empty()) return {};
  line.remove_prefix(id.size());
  if (line.starts_with("**")) line.remove_prefix(2);
  dropSpaces(line);
  // Sources in brackets may stand between the id and its colon. A bracket that doesn't close on
  // this line means that no entry begins here.
  while (line.starts_with('(') || line.starts_with('[')) {
    const std::size_t end = line.find(line[0] == '(' ? ')' : ']');
    if (end == std::string_view::npos) return {};
    line.remove_prefix(end + 1);
    dropSpaces(line);
  }
  // Without this mark, a line of prose such as "F12 is wrong" would open an entry.
  return !line.empty() && std::string_view(":.)").contains(line[0]) ? id : std::string_view();
}

// Both views point into the reply's text, which must outlive them.
struct Found {
  std::string_view id;
  std::string_view text;  // of all its lines, from the id on
  bool renumber = false;
};

std::vector<Found> splitEntries(std::string_view text) {
  std::vector<Found> entries;
  bool open = false;
  while (!text.empty()) {
    const std::string_view line = text::next(text, '\n');
    if (const std::string_view id = leadingId(line); !id.empty()) {
      entries.push_back({id, {id.data(), line.data() + line.size()}});
      open = true;
    } else if (open && (line.starts_with(' ') || line.starts_with('\t')) && !text::isBlank(line)) {
      // The view is stretched to the end of this line. It runs over one buffer, so the line breaks
      // in between are part of it.
      entries.back().text = {entries.back().text.data(), line.data() + line.size()};
    } else {
      // A blank or unindented line ends the entry; indented lines after it belong to none until
      // the next id.
      open = false;
    }
  }
  return entries;
}

std::string_view afterId(const Found& entry) {
  std::string_view rest = entry.text.substr(entry.id.size());
  if (rest.starts_with("**")) rest.remove_prefix(2);
  return rest;
}

// The compacted conversation marks entries like this. One that bears the mark was copied from there.
bool isMarkedReplaced(std::string_view text) {
  constexpr std::string_view mark = " (replaced by ";
  text = text.substr(0, text.find_last_not_of(" .") + 1);
  const std::size_t at = text.find(mark);
  if (at == std::string_view::npos) return false;
  const std::string_view id = text.substr(at + mark.size());
  const std::size_t length = idLength(id);
  // The mark must close the text: " (replaced by F7)." counts, but not when more words follow the
  // bracket.
  return length != 0 && id.substr(length) == ")";
}

}  // namespace

// Only for a text that is an id and nothing else: "F12" gives 12, "F12:" gives nothing.
std::optional<std::uint64_t> entryNumber(std::string_view id) {
  const std::size_t length = idLength(id);
  return length != 0 && length == id.size() ? text::parseNumber<std::uint64_t>(id.substr(1)) : std::nullopt;
}

// Counts each kind by itself, starting from `known`, so a result is never lower than what was
// given before.
HighestIds highestIds(const std::vector<NoteEntry>& entries, HighestIds known) {
  for (const NoteEntry& entry : entries) {
    if (const auto number = entryNumber(entry.id)) {
      std::uint64_t& highest = known[entryKinds.find(entry.id[0])];
      highest = std::max(highest, *number);
    }
  }
  return known;
}

// Works in two passes: the first drops copies of known entries and decides which ids may stay, the
// second gives new numbers to the rest. The order of the reply is kept, and `repeated` is added
// to, not reset.
std::vector<NoteEntry> readEntries(std::string_view text, const std::vector<NoteEntry>& known,
                                   const HighestIds& given, std::uint64_t& repeated) {
  std::vector<Found> found = splitEntries(text);
  const HighestIds highest = highestIds(known, given);
  // `highest` stays at what was known before this reply, while `next` also rises with the ids
  // accepted from it.
  HighestIds next = highest;
  std::vector<Found> kept;
  for (Found& entry : found) {
    const std::string_view rest = afterId(entry);
    // Only the same id with the same text is a copy. A known id with other words is a new entry
    // and gets a new number.
    const bool repeats = std::ranges::any_of(known, [&](const NoteEntry& old) {
      return old.id == entry.id && std::string_view(old.text).substr(old.id.size()) == rest;
    });
    if (repeats || isMarkedReplaced(rest)) {
      ++repeated;
      continue;
    }
    const std::size_t kind = entryKinds.find(entry.id[0]);
    const std::uint64_t number = entryNumber(entry.id).value_or(0);
    const bool taken = std::ranges::any_of(
        kept, [&](const Found& other) { return !other.renumber && other.id == entry.id; });
    // With F12 as the highest, F13 to F1012 stay, while F12 and below or F1013 and above are
    // renumbered. The second test also keeps the subtraction from going below zero. Of two equal
    // ids that could stay, the first keeps it.
    entry.renumber = taken || number <= highest[kind] || number - highest[kind] > widestGap;
    if (!entry.renumber) next[kind] = std::max(next[kind], number);
    kept.push_back(entry);
  }

  std::vector<NoteEntry> entries;
  std::size_t renumbered = 0;
  // New numbers wait until all accepted ids are known, or they could collide with a later one.
  // With F3 as the highest, F2 and F4 in the reply become F5 and F4.
  for (const Found& entry : kept) {
    std::string id(entry.id);
    if (entry.renumber) {
      id = fmt::format("{}{}", id[0], ++next[entryKinds.find(id[0])]);
      ++renumbered;
    }
    entries.push_back({id, id + std::string(afterId(entry))});
  }
  if (renumbered > 0)
    log::trace("context_compaction",
               "compaction entries renumbered because their IDs were taken or far above the highest count={}",
               renumbered);
  return entries;
}

}  // namespace tarv::compaction
