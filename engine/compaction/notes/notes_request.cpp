/*
 * Asks a model for notes on a batch, first behind the conversation, then with the turns written
 * out, and at last once more for worked turns or a ledger summary that the reply left out. Each
 * reply is read by readReply against a scope, so notes on other turns and calls are dropped. An
 * error in the first way leads to the second, but Cancelled ends the run there. The follow-up can
 * add to the first notes but not replace what they hold.
 */
#include "engine/compaction/notes/notes_request.h"

#include "engine/base/system/trace.h"
#include "engine/base/text/text.h"
#include "engine/base/text/tokens.h"
#include "engine/compaction/notes/written_out.h"

namespace tarv::compaction {
namespace {

// Counts the retries after the first written-out request, so a batch is written out at most four
// times before askWrittenOut gives up.
constexpr int mostSmallerRequests = 3;

class Requester {
 public:
  Requester(const Batch& batch, const NotesOptions& options, const AskForNotes& ask)
      : batch_(batch), options_(options), ask_(ask), system_(notesSystemPrompt(options.extraInstructions)) {}

  Result<Notes> run() {
    // Turn 0 is the one in progress, which turnRuns() speaks for.
    const bool worked = std::ranges::any_of(
        batch_.turns, [](const TurnWork& turn) { return turn.number != 0 && turn.worked; });
    const bool needed = worked || !batch_.rules.empty() || batch_.turnRuns();
    // A ledger alone is still worth a request, for its summary, but then a failure can be borne.
    if (!needed && !batch_.ledger) return Notes();

    auto notes = askAfterConversation();
    if (!notes && notes.error() != Error::Cancelled) notes = askWrittenOut();
    // The ledger is set here: without it and without need, run() has already returned. So the
    // trace can read its number.
    if (!notes && notes.error() != Error::Cancelled && !needed) {
      log::trace("context_compaction",
                 "compaction summary of L{} failed err={}; keeping the summary before it",
                 batch_.ledger->number, errorName(notes.error()));
      return Notes();
    }
    if (notes) askForMissing(*notes);
    return notes;
  }

 private:
  Result<std::string> reply(const NotesRequest& request) {
    std::string text = TRY(ask_(request));
    const std::string_view trimmed = text::trim(text);
    // A blank reply counts as a failure, so that the next way of asking gets its turn instead of
    // empty notes being taken for an answer.
    if (trimmed.empty()) return fail(Error::EmptySummary);
    return std::string(trimmed);
  }

  Result<Notes> read(const NotesRequest& request) {
    return readReply(TRY(reply(request)), batch_.scope(), batch_.earlier.entries, batch_.earlier.highest);
  }

  Result<Notes> askAfterConversation() {
    // The caller doesn't see this error: run() answers it by writing the turns out.
    if (!options_.conversationRoom) return fail(Error::ModelFailed);
    // The system prompt goes at the head of the text, since the conversation's own stands in the
    // system field's place.
    NotesRequest request{.text = system_ + "\n\n", .afterConversation = true};
    writeInstructions(request.text, batch_, NotesForm::afterConversation);
    const std::uint64_t tokens = text::estimateTokens(request.text);
    if (tokens > *options_.conversationRoom) {
      log::trace(
          "context_compaction",
          "compaction notes after the conversation do not fit tokens={} room={}; writing the turns out",
          tokens, *options_.conversationRoom);
      return fail(Error::SummaryTooLong);
    }
    auto notes = read(request);
    if (!notes && notes.error() != Error::Cancelled)
      log::trace("context_compaction",
                 "compaction notes after the conversation failed err={}; writing the turns out",
                 errorName(notes.error()));
    return notes;
  }

  // Sends the written-out turns with an ever smaller limit while they are refused as too long. Any
  // other error, and any success, ends the loop.
  Result<Notes> askWrittenOut() {
    std::uint64_t limit = options_.requestLimit;
    for (int smaller = 0;; ++smaller) {
      const NotesRequest request{.system = system_, .text = writeOutRequest(batch_, system_, limit)};
      auto notes = read(request);
      if (notes || notes.error() != Error::SummaryTooLong) return notes;
      const std::uint64_t tokens = text::estimateTokens(system_) + text::estimateTokens(request.text);
      log::trace("context_compaction", "compaction request refused as too long tokens={} smaller_requests={}",
                 tokens, smaller);
      if (smaller == mostSmallerRequests) return fail(Error::ModelFailed);
      // Counts from what was sent, not from the old limit, which may be ~0 and would stay far
      // above the request when cut by a quarter. If each request fills its limit, 100000 tokens
      // are followed by 75000, 56250 and 42186. Dividing first keeps the product from overflowing.
      limit = tokens / 4 * 3;
    }
  }

  // Once; without an answer the first notes must do.
  void askForMissing(Notes& notes) {
    FollowUp followUp{.earlierMissing = batch_.ledger && notes.earlier.empty(), .first = notes};
    // The scope is narrowed to the missing turns, so that a second note on a turn already noted is
    // dropped. The tool calls stay in it, and merge() keeps the first note on each.
    NotesScope scope = batch_.scope();
    scope.turns.clear();
    scope.turnRuns = false;
    for (const TurnWork& turn : batch_.turns) {
      const bool noted = std::ranges::find(notes.notedTurns, turn.number) != notes.notedTurns.end();
      if (turn.number == 0 || !turn.worked || noted) continue;
      followUp.missing.push_back(&turn);
      scope.turns.push_back(turn.number);
    }
    if (followUp.missing.empty() && !followUp.earlierMissing) return;

    const auto more = reply(
        {.system = system_, .text = writeOutRequest(batch_, system_, options_.requestLimit, &followUp)});
    if (!more) {
      log::trace("context_compaction", "compaction notes follow-up failed err={}; keeping the first notes",
                 errorName(more.error()));
      return;
    }
    // The entries of the first reply count as known, too. Otherwise the follow-up could repeat
    // them or give their ids to others.
    std::vector<NoteEntry> known = batch_.earlier.entries;
    known.insert(known.end(), notes.entries.begin(), notes.entries.end());
    Notes added = readReply(*more, scope, known, highestIds(known, batch_.earlier.highest));
    log::trace("context_compaction",
               "compaction notes follow-up: missing_turns={} summary_missing={} noted={} reply_bytes={}",
               followUp.missing.size(), followUp.earlierMissing, added.notedTurns.size(), more->size());
    merge(notes, std::move(added));
  }

  static void mergeByNumber(std::vector<Note>& first, std::vector<Note> more) {
    const std::size_t count = first.size();
    for (Note& note : more) {
      // Looks only at the notes that were there before the merge. The span is made anew each round
      // because push_back may move the vector's storage.
      const auto known = std::span(first).first(count);
      if (std::ranges::find(known, note.number, &Note::number) == known.end())
        first.push_back(std::move(note));
    }
  }

  static void merge(Notes& notes, Notes more) {
    mergeByNumber(notes.turns, std::move(more.turns));
    mergeByNumber(notes.tools, std::move(more.tools));
    // No check is needed here: readReply has already held these entries against the known ones.
    std::ranges::move(more.entries, std::back_inserter(notes.entries));
    std::ranges::move(more.notedTurns, std::back_inserter(notes.notedTurns));
    if (notes.earlier.empty()) notes.earlier = std::move(more.earlier);
    notes.repeatedEntries += more.repeatedEntries;
    notes.unknownNotes += more.unknownNotes;
  }

  // The three references must outlive the object. requestNotes sees to that by using it within one
  // expression.
  const Batch& batch_;
  const NotesOptions& options_;
  const AskForNotes& ask_;
  const std::string system_;
};

}  // namespace

Result<Notes> requestNotes(const Batch& batch, const NotesOptions& options, const AskForNotes& ask) {
  return Requester(batch, options, ask).run();
}

}  // namespace tarv::compaction
