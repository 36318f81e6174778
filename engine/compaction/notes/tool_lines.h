// What is left of a tool call in the notes: one line each.
#pragma once

#include "engine/compaction/notes/turn_work.h"

namespace tarv::compaction {

// What the notes say of a turn or of a tool call.
struct Note {
  std::uint64_t number = 0;  // 0: of the turn in progress
  std::string text;

  bool operator==(const Note&) const = default;
};

// On one line, at most `limit` bytes of the text and "…" after a cut.
std::string excerpt(std::string_view text, std::size_t limit);
// The same of a text's first 240 bytes, cut without a mark.
std::string oneLine(std::string_view text);
// The texts in a call's arguments, as oneLine gives them.
std::string summarizeArguments(std::string_view arguments);
// Of a command, as its result tells it.
std::optional<std::int64_t> exitCodeIn(std::string_view result);

// One line for each call of the turn, those of its earlier part first.
std::vector<ToolLine> toolLines(const TurnWork& turn, const std::vector<Note>& notes);

}  // namespace tarv::compaction
