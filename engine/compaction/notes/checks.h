// Checks notes against what the turns and tool calls really hold. A doubtful note keeps its text and says so:
// "... [check: T12 failed]".
#pragma once

#include "engine/compaction/notes/batch.h"

namespace tarv::compaction {

struct CheckSources {
  const SavedTexts& saved;
  std::vector<std::string_view> users;  // all that the user has said
  std::vector<std::string_view> kept;   // texts of the turns that stay
  std::uint64_t lastTurn = 0;
  std::uint64_t lastTool = 0;
};

void checkNotes(Notes& notes, const Batch& batch, const CheckSources& sources);

// A turn or a range of them (M), or tool calls (T), that a note names: "M3", "turn 3", "T4–T7".
struct NoteReference {
  char kind = 0;
  std::uint64_t first = 0;
  std::uint64_t last = 0;

  bool operator==(const NoteReference&) const = default;
};
std::vector<NoteReference> referencesIn(std::string_view text);

// What a note quotes, counts or names as a file, and none of the sources holds.
std::vector<std::string_view> unfoundValues(std::string_view note,
                                            const std::vector<std::string_view>& sources);

}  // namespace tarv::compaction
