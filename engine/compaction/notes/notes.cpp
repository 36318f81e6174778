/*
 * Turns the conversation turns to be removed into a new state, batch by batch. Summary holds the
 * state that grows on the way: batchSize picks how many turns go into one request, and runBatch
 * prepares them, asks for and checks the notes, saves the records and gets the next state from
 * makeState. An earlier state with text may first be rolled into a ledger, which goes to the first
 * batch. After the last batch fitBlock is given the state and the room for its text.
 */
#include "engine/compaction/notes/notes.h"

#include <deque>

#include "engine/base/json/json.h"
#include "engine/base/text/tokens.h"
#include "engine/compaction/notes/checks.h"
#include "engine/compaction/notes/clip.h"
#include "engine/compaction/notes/instructions.h"
#include "engine/compaction/notes/new_state.h"

namespace tarv::compaction {
namespace {

constexpr std::uint64_t frameTokens = 596;  // of a request besides what it holds
constexpr std::uint64_t partTokens = 8;

std::uint64_t costOf(const State& state) {
  std::uint64_t tokens = text::estimateTokens(state.earlier) + partTokens * (state.entries.size() + 1);
  for (const NoteEntry& entry : state.entries) tokens += text::estimateTokens(entry.text);
  if (!state.open) return tokens;
  for (const std::string& user : state.open->users) tokens += text::estimateTokens(user);
  return tokens + text::estimateTokens(state.open->work) + text::estimateTokens(state.open->text);
}

std::uint64_t costOf(const TurnInput& turn) {
  std::uint64_t tokens = text::estimateTokens(turn.user) + partTokens * (turn.parts.size() + 2);
  for (const TurnPart& part : turn.parts)
    tokens += text::estimateTokens(part.toolName) + text::estimateTokens(part.text) +
              text::estimateTokens(part.savedAs);
  return tokens;
}

class Summary {
 public:
  Summary(const NotesInput& input, const AskForNotes& ask, RecordStore* store)
      : input_(input), ask_(ask), store_(store), state_(input.earlier.value_or(State())) {}

  Result<State> run() {
    if (input_.turns.empty()) return fail(Error::NothingToCompact);
    const bool hasText = !state_.earlier.empty() || !state_.turns.empty() ||
                         (state_.open && !(state_.open->work.empty() && state_.open->text.empty()));
    // A ledger needs a store to keep it and a model to write the text that stands in for it. An
    // open turn with neither work nor text is nothing to roll up.
    if (input_.wanted && input_.earlier && store_ && hasText) {
      // Copied before rollLedger gets the state, because check still needs these words as the
      // user's.
      for (const SavedTurn& turn : state_.turns)
        earlierWords_.insert(earlierWords_.end(), turn.users.begin(), turn.users.end());
      ledger_ = rollLedger(state_);
    }
    for (std::span<const TurnInput> rest = input_.turns; !rest.empty();) {
      const std::size_t count = batchSize(rest);
      // runBatch moves state_ into its batch, so state_ is whole again only once the result is
      // assigned; on an error run returns at once and doesn't read it.
      state_ = TRY(runBatch(rest.first(count), count == rest.size()));
      rest = rest.subspan(count);
    }
    fitBlock(state_, input_.blockTokens);
    return std::move(state_);
  }

 private:
  // As many turns as one request can hold, but at least one.
  std::size_t batchSize(std::span<const TurnInput> turns) const {
    std::uint64_t tokens = frameTokens + costOf(state_) +
                           text::estimateTokens(notesSystemPrompt(input_.options.extraInstructions));
    if (ledger_) tokens += text::estimateTokens(ledger_->text);
    std::size_t count = 0;
    // With a limit of 10000, 3000 already taken and turns of 4000, 2000 and 3000, the sum goes
    // 7000, 9000, 12000, so two turns go in. A first turn over the limit is taken all the same, or
    // the loop in run would never end.
    for (; count < turns.size(); ++count) {
      tokens += costOf(turns[count]);
      if (count > 0 && tokens > input_.options.requestLimit) break;
    }
    return count;
  }

  Result<State> runBatch(std::span<const TurnInput> turns, bool last) {
    // A moved-from optional still holds a value, so std::exchange is what empties ledger_ and
    // keeps later batches from getting it again.
    Batch batch{.earlier = std::move(state_), .ledger = std::exchange(ledger_, std::nullopt)};
    batch.saved = store_ != nullptr;
    // `lastRuns` is about the final turn of the whole input, so a batch before the last must not
    // take its own last turn for one in progress.
    batch.turns = workOn(turns, batch.earlier, last && input_.lastRuns);
    if (store_) restoreParts(batch.turns.front(), *store_);
    batch.rules = findRuleCandidates(batch.turns, batch.earlier.entries);
    const SavedTexts texts = writeRecords(batch.turns);
    Notes notes;
    if (input_.wanted) {
      notes = TRY(requestNotes(batch, input_.options, ask_));
      check(notes, batch, texts);
    }
    // Only now: a summary that fails leaves nothing behind.
    std::uint64_t part = 0;
    if (store_) {
      if (batch.ledger) TRY(saveLedger(*batch.ledger, *store_));
      TRY(saveRecords(texts, *store_));
      // `part` stays 0 without a store or a turn in progress, and makeState then leaves the open
      // turn's text empty.
      if (batch.turnRuns()) part = TRY(savePart(batch.turns.back(), *store_));
    }
    return makeState(batch, std::move(notes), part, input_.capabilityTool);
  }

  void check(Notes& notes, const Batch& batch, const SavedTexts& texts) const {
    CheckSources sources{
        .saved = texts, .lastTurn = batch.earlier.turnCount, .lastTool = batch.earlier.toolCount};
    for (const TurnWork& turn : batch.turns) {
      // The turn in progress has number 0, so a plain assignment would lose the last real number.
      sources.lastTurn = std::max(sources.lastTurn, turn.number);
      if (!turn.calls.empty()) sources.lastTool = turn.calls.back().number;
    }
    // These copies stay alive until checkNotes has returned.
    std::deque<std::string> answers;
    for (const TurnWork& turn : batch.turns) {
      for (const CallWork& call : turn.calls) addAnswers(call, answers);
    }
    sources.users.insert(sources.users.end(), answers.begin(), answers.end());
    sources.users.insert(sources.users.end(), earlierWords_.begin(), earlierWords_.end());
    const auto addUsers = [&](const auto& turn) {
      sources.users.insert(sources.users.end(), turn.users.begin(), turn.users.end());
    };
    for (const SavedTurn& turn : batch.earlier.turns) addUsers(turn);
    for (const TurnWork& turn : batch.turns) {
      sources.users.push_back(turn.input->user);
      addUsers(turn);
    }
    for (const TurnInput& turn : input_.kept) {
      sources.kept.push_back(turn.user);
      for (const TurnPart& part : turn.parts) sources.kept.push_back(part.text);
    }
    checkNotes(notes, batch, sources);
  }

  // What the user answered to a question of the model's is theirs, too.
  static void addAnswers(const CallWork& call, std::deque<std::string>& answers) {
    if (!call.result || call.toolName() != "ask_user_question") return;
    const auto pairs = json::parse(call.result->text);
    const json::Array* all = pairs ? pairs->array() : nullptr;
    // A result that can't be read as an array gives an empty one here and adds no answers.
    for (const json::Value& pair : all ? *all : json::Array()) {
      if (const std::string* answer = json::stringMember(pair, "answer")) answers.push_back(*answer);
    }
  }

  const NotesInput& input_;
  const AskForNotes& ask_;
  RecordStore* const store_;
  State state_;                            // as far as the batches have come
  std::optional<Ledger> ledger_;           // for the first batch
  std::vector<std::string> earlierWords_;  // the user's, of turns that went into the ledger
};

}  // namespace

Result<State> summarize(const NotesInput& input, const AskForNotes& ask, RecordStore* store) {
  return Summary(input, ask, store).run();
}

}  // namespace tarv::compaction
