// From the turns that a compaction removes to the state that stands for them.
#pragma once

#include "engine/compaction/notes/notes_request.h"

namespace tarv::compaction {

struct NotesInput {
  std::optional<State> earlier;  // what the last compaction left
  std::vector<TurnInput> turns;  // to be removed; at least one
  std::vector<TurnInput> kept;   // that stay after them
  bool lastRuns = false;         // the last one to be removed is in progress
  bool wanted = true;            // ask a model; else only the turns are numbered and saved
  NotesOptions options;
  std::uint64_t blockTokens = ~0ull;  // room of the text that the model will read
  std::string_view capabilityTool = "toolbox";
};

// Without a store nothing can be read again, and the notes tell more. Errors: those of requestNotes, of
// saving, InvalidCheckpoint.
Result<State> summarize(const NotesInput& input, const AskForNotes& ask, RecordStore* store);

}  // namespace tarv::compaction
