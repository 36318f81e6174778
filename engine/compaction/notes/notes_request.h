// Gets the notes on a batch of turns from a model.
#pragma once

#include "engine/compaction/notes/batch.h"

namespace tarv::compaction {

struct NotesRequest {
  std::string system;  // empty behind the conversation, which has its own
  std::string text;
  bool afterConversation = false;
};

// Answers the reply. Errors: Cancelled, SummaryTooLong, and others for a call that failed.
using AskForNotes = std::function<Result<std::string>(const NotesRequest&)>;

struct NotesOptions {
  // Tokens that are free behind the conversation: it is asked there first, where the provider has it in its
  // cache. Nothing: it isn't there to ask.
  std::optional<std::uint64_t> conversationRoom;
  std::uint64_t requestLimit = ~0ull;  // tokens of a request with the turns written out
  std::string extraInstructions;       // the user's own, for this summary
};

// Empty notes when there is nothing to note. After any error but Cancelled the conversation can do without
// the notes only if the batch has no work in it.
Result<Notes> requestNotes(const Batch& batch, const NotesOptions& options, const AskForNotes& ask);

}  // namespace tarv::compaction
