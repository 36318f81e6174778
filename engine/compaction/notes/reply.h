// Reads the notes that a model wrote. What can't be placed is dropped: nothing in their form is an error.
#pragma once

#include <array>

#include "engine/compaction/notes/tool_lines.h"

namespace tarv::compaction {

// What the notes were asked for.
struct NotesScope {
  std::vector<std::uint64_t> turns;
  std::vector<std::uint64_t> tools;
  bool turnRuns = false;  // and the turn in progress
};

// The highest number given so far to each kind of entry: R, F, D, S, O.
using HighestIds = std::array<std::uint64_t, 5>;
inline constexpr std::string_view entryKinds = "RFDSO";
HighestIds highestIds(const std::vector<NoteEntry>& entries, HighestIds known);
// Of an entry's id, where it is one: "R12".
std::optional<std::uint64_t> entryNumber(std::string_view id);

struct Notes {
  std::vector<Note> turns;
  std::vector<Note> tools;
  std::vector<NoteEntry> entries;
  std::vector<std::uint64_t> notedTurns;
  std::string earlier;  // the summary of the earlier compaction
  std::uint64_t repeatedEntries = 0;
  std::uint64_t unknownNotes = 0;  // on turns and calls that nobody asked for
};

Notes readReply(std::string_view reply, const NotesScope& scope, const std::vector<NoteEntry>& entries,
                const HighestIds& highest);

// The entries in the text below the headings. Those that repeat older ones are dropped, and ids that are
// taken or far too high replaced.
std::vector<NoteEntry> readEntries(std::string_view text, const std::vector<NoteEntry>& entries,
                                   const HighestIds& highest, std::uint64_t& repeated);

}  // namespace tarv::compaction
