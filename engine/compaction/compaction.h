// One compaction: chooses which turns stay word for word, has the others summarised, and says what the
// conversation becomes. Changes nothing itself: whoever runs the conversation takes the result over.
#pragma once

#include "engine/compaction/notes/notes.h"
#include "engine/compaction/retention.h"

namespace tarv::compaction {

// Tokens as the provider counts them.
struct CompactionBudget {
  std::optional<std::uint64_t> usable;   // that a request may have
  std::optional<std::uint64_t> trigger;  // from which on the conversation is compacted
  std::uint64_t request = 0;             // of the request as it stands
  std::uint64_t fixed = 0;               // of what each request holds besides the conversation
  std::uint64_t estimated = 0;           // the request by our own count of words; 0: not known
  bool overflow = false;                 // the provider has refused the request as too long

  bool required() const { return overflow || (usable && *usable < request); }
};

// Has the provider sum up the conversation's beginning itself: so many frames of the history, or all that was
// said without a number. Nothing when it doesn't, for whatever reason. Error: Cancelled.
using AskProvider = std::function<Result<std::optional<ProviderBlock>>(std::optional<std::size_t> frames)>;

struct CompactionRequest {
  std::span<const ConversationFrame> history;  // oldest first
  const ConversationFrame* running = nullptr;  // as far as it has come; null: no turn runs
  ModelRef model;
  CompactionBudget budget;
  bool inConversation = false;              // `ask` can ask behind the conversation, too
  std::string extraInstructions;            // the user's, for this summary
  std::vector<std::string> runtimeContext;  // that the model's instructions hold
  AskProvider askProvider;                  // empty: it can't
};

struct Compacted {
  CompactedSummary summary;
  sessions::HistoryPosition cut;  // the first that stays, among all turns and the running one
};

// Errors: NothingToCompact when all fits; ContextCapacityExceeded when it doesn't, and nothing can go; those
// of `ask` and of the store.
Result<Compacted> compact(const CompactionRequest& request, const AskForNotes& ask, RecordStore* store);

// The conversation after it.
Result<std::vector<ConversationFrame>> compactedHistory(std::span<const ConversationFrame> history,
                                                        const Compacted& compacted);

}  // namespace tarv::compaction
