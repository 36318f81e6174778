// The texts that compactions take out of the conversation, saved whole: turns, tool calls, parts of a turn in
// progress, earlier compactions.
#pragma once

#include "engine/compaction/notes/turn_work.h"
#include "engine/tools/result_handles.h"

namespace tarv::compaction {

// Where the session keeps them. Lives as long as the run.
class RecordStore {
 public:
  virtual ~RecordStore() = default;
  virtual Result<> save(const std::string& name, std::string_view text) = 0;
  virtual Result<std::string> read(const std::string& name) = 0;
  virtual std::vector<std::string> names() = 0;
};

// 0 when there is none of the kind.
std::uint64_t highestRecord(RecordStore& store, resultHandles::RecordKind kind);

// Errors of all that saves: OutOfMemory, SessionPersistenceUncertain, else StoreFailed.

// An earlier compaction as the model saw it, which the next notes sum up.
struct Ledger {
  std::uint64_t number = 0;
  std::string title;
  std::string text;
  std::string summary;  // of the compactions before it
};
// Leaves in the state what still holds.
Ledger rollLedger(State& state);
Result<> saveLedger(const Ledger& ledger, RecordStore& store);

// The body of the turn in progress; answers the part's number.
Result<std::uint64_t> savePart(const TurnWork& turn, RecordStore& store);
// Puts what earlier compactions took of the turn in front of its body.
void restoreParts(TurnWork& turn, RecordStore& store);
// In front of a turn whose earlier part is not there.
extern const std::string_view partialNotice;

// One text for each turn and each call, which the notes are checked against, too.
struct SavedText {
  std::uint64_t number = 0;
  std::string text;
  bool failed = false;  // of a tool call
};
struct SavedTexts {
  std::vector<SavedText> turns;
  std::vector<SavedText> tools;
};
SavedTexts writeRecords(const std::vector<TurnWork>& turns);
Result<> saveRecords(const SavedTexts& texts, RecordStore& store);

}  // namespace tarv::compaction
