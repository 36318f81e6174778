/*
 * Reads a log record by record and hands the turns it finds to the sink in their order. Each
 * record goes through takeWhatFits() to take(), which opens and ends turns itself and passes items
 * on to a TurnAssembler. Once a turn ends, complete() either emits it or, when a crash or a closed
 * window ended it, holds it back until the next turn shows whether it goes on with it. Compactions
 * that arrive meanwhile queue up behind the held turn. Damage makes a turn incomplete but doesn't
 * stop the replay, and finish() has to come last, as it lets go of what is still held.
 */
#include "engine/sessions/replay.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/base/files/paths.h"
#include "engine/base/system/trace.h"
#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"
#include "engine/sessions/blobs.h"
#include "engine/sessions/item_names.h"
#include "engine/sessions/log_reader.h"
#include "engine/sessions/saved_result.h"
#include "engine/sessions/store_error.h"
#include "engine/sessions/stored_values.h"
#include "engine/sessions/turn_assembler.h"

namespace tarv::sessions {
namespace {

// `cutOff` is filled only for a turn that a later one may go on with.
struct FinishedTurn {
  ConversationFrame frame;
  std::uint64_t turn = 0;
  std::optional<CutOffTurn> cutOff;
};

// A missing "by", one that isn't text and any other name all count as the user.
Sender senderOf(const RawFields& fields) {
  const auto by = fields.optText("by").value_or(std::nullopt);
  return by == "parent" ? Sender::parent : by == "child" ? Sender::child : Sender::user;
}

// Decides what an unreadable body means: for these types the turn lacks something, while other
// items are skipped without marking it.
bool isConversationItem(std::string_view type) {
  return text::isOneOf(type, {"user", "assistant", "tool_call", "tool_result", "steering", "context_note",
                              "turn_end", "interruption"});
}

template <class T>
void appendTo(std::vector<T>& list, std::vector<T> more) {
  std::ranges::move(more, std::back_inserter(list));
}

// The later half of a turn behind its first one.
ConversationFrame merged(ConversationFrame first, ConversationFrame rest) {
  // The result keeps the end of `rest` but the prompt and the turn number of the first half.
  // Positions in the later half count from its own beginning, so they are moved before the lists
  // are joined: with two steps in the first half, a note after step 1 of the rest comes to stand
  // after step 3.
  TurnRecord& before = *recordOf(first);
  TurnRecord& after = *recordOf(rest);
  auto steps = before.steps.size();
  for (SteeringEntry& entry : after.steering) entry.afterSteps += steps;
  for (ContextNote& note : after.contextNotes) note.afterSteps += steps;
  for (ModelCallRecord& call : after.modelCalls) {
    call.afterSteps += steps;
    // Has to be read before the steering lists are joined below, or the later half's own entries
    // would be counted in.
    call.afterSteering += before.steering.size();
  }
  appendTo(before.steps, std::move(after.steps));
  appendTo(before.files, std::move(after.files));
  appendTo(before.steering, std::move(after.steering));
  appendTo(before.contextNotes, std::move(after.contextNotes));
  appendTo(before.modelCalls, std::move(after.modelCalls));
  // The later summary wins; without one the earlier summary stays.
  if (after.summary) before.summary = after.summary;
  // The joined record goes into `rest`, whose kind of frame tells how the turn ended in the end.
  after = std::move(before);
  UserInput user = *inputOf(first);
  std::visit(
      [&]<class T>(T& frame) {
        // A compacted summary is the one kind of frame here that has no user input to replace.
        if constexpr (!std::is_same_v<T, CompactedSummary>) frame.user = std::move(user);
      },
      rest);
  return rest;
}

// Keeps references to the source and the sink, so both must outlive it. An error that leaves
// take() and isn't damage ends the replay.
class Replay {
 public:
  Replay(const LogSource& source, const ReplaySink& sink) : source_(source), sink_(sink) {}

  // A record that is damaged or has no place is left out, and its turn goes on without it.
  Result<> takeWhatFits(const LogRecord& record);
  // The flag for the turn stays up until complete() takes it, even across a turn_started record.
  // Damage between two turns therefore counts against the one that is completed next.
  void noteDamage();
  Result<> finish();

 private:
  Result<> take(const LogRecord& record);
  Result<> endDamagedTurn();
  Result<> takeItem(const Item& item);
  Result<> takeConversationItem(const Item& item);
  // Records beside the conversation. A bad one is passed over.
  Result<> takeSideItem(const Item& item);
  Result<> takeInput(UserInput input);
  Result<> interrupted(const TurnInterrupted& record);
  Result<> complete(ConversationFrame frame, std::optional<CutOffTurn> cutOff = std::nullopt);
  Result<> emit(FinishedTurn turn);
  Result<> emitCompactions();
  void restoreOutputs(ConversationFrame& frame) const;

  const LogSource& source_;
  const ReplaySink& sink_;
  RawFields fields_;  // of the current item
  TurnAssembler assembler_;
  std::uint64_t turn_ = 0;

  // Of the open turn.
  bool continued_ = false;   // it goes on with an earlier one
  // Chooses between the two ways to go on: true joins this turn to the held one, false lets it
  // replace the held one.
  bool extends_ = false;     // whose items it doesn't repeat
  bool superseded_ = false;  // it was started again
  bool damaged_ = false;     // something of it is missing
  // The turn_interrupted record that follows such an item then has nothing left to end.
  bool ended_ = false;       // by an interruption item
  std::vector<ToolCall> running_;
  std::optional<std::string> runningText_;
  // Ids from call and result items alike. What is in running_ but not here has no other trace in
  // the turn.
  std::vector<std::string> seenCalls_;
  CutOffTurn cutOff_;  // should it end so

  std::optional<FinishedTurn> held_;  // ended by a crash or a closed window: the next turn may go on with it
  // The held turn while a repeat of it is read. It is dropped when the repeat ends and comes back
  // when the repeat is superseded.
  std::optional<FinishedTurn> pending_;   // the next turn takes its place
  bool continuing_ = false;               // the open turn is the rest of the held one
  std::vector<std::string> compactions_;  // that wait for the held turn
};

void Replay::noteDamage() {
  damaged_ = true;
  if (sink_.damaged) *sink_.damaged = true;
}

// Gives a record two tries. If the first fails for damage, the open step is closed, or a turn is
// opened when there is none, and the record is tried once more. A second failure for damage drops
// it; errors of other kinds are returned.
Result<> Replay::takeWhatFits(const LogRecord& record) {
  auto taken = take(record);
  const auto isDamage = [](Error error) {
    return error == Error::InvalidConversationFrame || error == Error::InvalidSessionFormat ||
           error == Error::BadBody;
  };
  if (taken || !isDamage(taken.error())) return taken;
  noteDamage();
  const auto* item = std::get_if<Item>(&record);
  log::trace("session", "event=record_left_out turn={} type={}", turn_, item ? item->type : "");
  // These two are dropped after one try, without closing the step or opening a turn for them.
  if (!item || item->type == "user" || item->type == "tool_result") return {};
  if (assembler_.open()) {
    assembler_.closeDamagedStep();
  } else {
    // The turn_started record may be what was lost, so the number comes from the item itself.
    turn_ = item->turn;
    TRY(assembler_.begin({.text = "(This message is lost: the saved session is damaged here.)"}));
  }
  taken = take(record);
  return taken || isDamage(taken.error()) ? Result<>() : taken;
}

// The records are lost that should have ended it.
Result<> Replay::endDamagedTurn() {
  // Comes before complete(), which reads the flag to report this turn's prompt as damaged.
  noteDamage();
  assembler_.closeDamagedStep();
  return complete(TRY(assembler_.finish({})));
}

Result<> Replay::take(const LogRecord& record) {
  // An intact turn was closed by its turn_end or interruption item before either of these records.
  // This must run before turn_ and the other fields are reset below, since complete() still needs
  // those of the old turn.
  if (assembler_.open() &&
      (std::holds_alternative<TurnStarted>(record) || std::holds_alternative<TurnCommitted>(record)))
    TRY(endDamagedTurn());
  if (const auto* started = std::get_if<TurnStarted>(&record)) {
    pending_.reset();
    turn_ = started->turn;
    continued_ = extends_ = superseded_ = ended_ = false;
    running_.clear();
    runningText_.reset();
    seenCalls_.clear();
    cutOff_ = {};
    return {};
  }
  if (const auto* item = std::get_if<Item>(&record)) return takeItem(*item);
  if (const auto* compacted = std::get_if<Compacted>(&record)) {
    // Passed on at once only if nothing is waiting. Otherwise it would overtake the turn that came
    // before it, or an earlier compaction.
    if (!held_ && !pending_ && compactions_.empty())
      return sink_.compacted ? sink_.compacted(compacted->data) : Result<>();
    compactions_.push_back(compacted->data);
    return {};
  }
  if (const auto* end = std::get_if<TurnInterrupted>(&record)) return interrupted(*end);
  return {};
}

Result<> Replay::takeItem(const Item& item) {
  constexpr std::string_view ignored[] = {"turn_closing", "workspace_capture", "model_recovery",
                                          "child_report", "turn_yielded"};
  if (text::isOneOf(item.type, ignored)) return {};
  // Only noted here. The turn is thrown away when its turn_interrupted record arrives.
  if (item.type == "superseded") {
    superseded_ = true;
    return {};
  }
  // Parts of the body that were moved out to blobs are put back first, as the fields are split
  // from the whole text.
  std::string data = TRY(blobs::resolve(source_.blobs, item.data, item.blobs));
  bool read = fields_.splitObject(data).has_value();
  if (item.type == "turn_continued") {
    continued_ = true;
    extends_ = read && fields_.optBool("extends").value_or(std::nullopt).value_or(false);
    auto crashes = read ? fields_.optU64("crashes").value_or(std::nullopt) : std::nullopt;
    // Capped before the cast, so that a huge number in the log can't wrap around: 300 becomes 255.
    cutOff_.crashes = static_cast<unsigned>(std::min<std::uint64_t>(crashes.value_or(0), 255));
    return {};
  }
  if (item.type == "recovery") {
    auto record = read ? fields_.optText("record").value_or(std::nullopt) : std::nullopt;
    cutOff_.retries = digestFromHex(record.value_or(""));
    return {};
  }
  if (!read) {
    log::trace("session", "event=item_ignored turn={} type={}", item.turn, item.type);
    return isConversationItem(item.type) ? fail(Error::InvalidSessionFormat) : Result<>();
  }
  auto taken = takeConversationItem(item);
  // Both errors count as damage to takeWhatFits(), so the item gets its second try.
  if (!taken && taken.error() == Error::BadBody) return fail(Error::InvalidSessionFormat);
  return taken;
}

Result<> Replay::takeConversationItem(const Item& item) {
  const std::string& type = item.type;
  if (type == "user") return takeInput(TRY(items::readInput(fields_)));
  if (type == "assistant") {
    // The finished answer replaces the text that was noted while it was still being written.
    runningText_.reset();
    return assembler_.addAssistant(TRY(items::readAssistant(fields_)));
  }
  if (type == "tool_call") {
    ToolCall call = TRY(items::readCall(fields_));
    seenCalls_.push_back(call.id);
    return assembler_.addCall(std::move(call));
  }
  if (type == "tool_result") {
    ToolResult result = TRY(items::readResult(fields_));
    seenCalls_.push_back(result.callId);
    return assembler_.addResult(std::move(result));
  }
  if (type == "steering") return assembler_.addSteering(TRY(fields_.requiredText("text")), senderOf(fields_));
  if (type == "context_note") return assembler_.addNote(TRY(items::readNote(fields_)));
  if (type == "turn_end") {
    AnsweredTurn turn = TRY(assembler_.finish(TRY(items::readEnd(fields_))));
    return complete(std::move(turn));
  }
  if (type == "interruption") {
    items::EndItem end = TRY(items::readInterruption(fields_, assembler_.interruption()));
    InterruptedTurn turn = TRY(assembler_.interrupt(std::move(end), true));
    ended_ = true;
    return complete(std::move(turn));
  }
  if (type == "turn_effort") {
    auto effort = base::parseAutoOrName(TRY(fields_.requiredText("effort")));
    std::optional<std::string> update = TRY(fields_.optText("update"));
    // An unknown effort counts as damage, whereas an unknown update is treated as if there were
    // none.
    if (!effort) return fail(Error::BadBody);
    return assembler_.setEffort(std::move(*effort), update ? base::parseAutoOrName(*update) : std::nullopt);
  }
  if (type == "runtime_context") return assembler_.setRuntimeContext(TRY(fields_.textArray("messages")));
  if (type == "toolbox_menu") {
    std::uint64_t hash = TRY(fields_.requiredU64("entries_hash"));
    std::string menu = TRY(fields_.requiredText("text"));
    return assembler_.setToolboxMenu({std::move(menu), hash});
  }
  if (type == "toolbox_noted")
    return assembler_.setToolboxNoted(
        {TRY(fields_.requiredU64("entries_hash")), TRY(fields_.requiredU64("compaction_count"))});
  if (type == "tool_running") {
    // Kept apart from the assembler until the turn is interrupted. If the call's own item follows,
    // this entry is not needed.
    running_.push_back(TRY(items::readCall(fields_)));
    return {};
  }
  if (type == "assistant_running") {
    runningText_ = TRY(fields_.requiredText("text"));
    return {};
  }
  if (type == "author") {
    // There must be a prompt whose sender can be set.
    if (!assembler_.open()) return fail(Error::InvalidConversationFrame);
    assembler_.user().sender = senderOf(fields_);
    return {};
  }
  // Unknown types end up here as well. A failure is only traced, so nothing beside the
  // conversation can mark a turn as damaged.
  if (!takeSideItem(item)) log::trace("session", "event=side_item_ignored turn={} type={}", item.turn, type);
  return {};
}

Result<> Replay::takeSideItem(const Item& item) {
  const std::string& type = item.type;
  if (type == "model_call") {
    ModelCallRecord call = TRY(items::readModelCall(fields_));
    // What an earlier try had said is told anew.
    if (running_.empty() && call.outcome == ModelCallRecord::Outcome::completed) runningText_.reset();
    assembler_.addModelCall(std::move(call));
    return {};
  }
  if (type == "own_resend") {
    std::uint64_t nextTry = TRY(fields_.requiredU64("try"));
    auto cause = fields_.optText("cause").value_or(std::nullopt);
    // The resend still counts when its cause is too long or not valid UTF-8; only the cause is
    // dropped.
    if (cause && !text::isValidUtf8Bounded(*cause, 256)) cause.reset();
    if (nextTry >= 2) assembler_.noteResend(nextTry, std::move(cause));
    return {};
  }
  if (type == "cancel_question") {
    // True only if "asks" is there and false. A missing or unreadable value compares unequal to
    // false.
    assembler_.interruption().questionCancelled = fields_.optBool("asks").value_or(std::nullopt) == false;
    return {};
  }
  std::string callId = TRY(fields_.requiredText("call_id"));
  if (type == "cancelled_command") {
    assembler_.interruption().command.emplace().callId = std::move(callId);
    return {};
  }
  if (type == "cancelled_wait") {
    std::optional<std::string> subagents = TRY(fields_.optText("subagents"));
    assembler_.interruption().wait = CancelledWait{std::move(callId), subagents.value_or("")};
    return {};
  }
  // The items below add to a result that was read already, so they have to stand behind it in the
  // log, as addResult() writes them.
  ToolResult* result = assembler_.findResult(callId);
  if (!result) return fail(Error::NotFound);
  if (type == "subagent_started") {
    result->subagentStarted = result->toolName == "subagent";
  } else if (type == "opened_record" && !result->opened && result->toolName == "read_tool_result") {
    std::size_t kind = TRY(fields_.requiredName<std::size_t>("kind", openedRecordNames));
    std::string target = TRY(fields_.requiredText("target"));
    result->opened = OpenedRecord{static_cast<OpenedRecord::Kind>(kind), std::move(target)};
  } else if (type == "tool_display_output" && result->failed && !result->displayOutput) {
    // Taken for failed results only, and the first one wins.
    result->displayOutput = TRY(fields_.requiredText("display_output"));
  } else if (type == "file_review" && result->file && !result->file->reviewLines &&
             !result->file->lifecycleId) {
    // Works on a copy: a review that fails halfway leaves the presentation as it was.
    FilePresentation file = *result->file;
    TRY(items::readReview(fields_, file));
    result->file = std::move(file);
  }
  return {};
}

Result<> Replay::takeInput(UserInput input) {
  for (ImageEntry& image : input.images)
    if (!image.blobPath.empty()) image.blobPath = paths::join({source_.blobPath, image.blobPath});
  // The prompt must be the same too. If it isn't, the held turn stays where it is and is emitted
  // in front of this one.
  if (held_ && continued_ && inputOf(held_->frame)->text == input.text) {
    if (extends_)
      continuing_ = true;
    else
      pending_ = std::exchange(held_, std::nullopt);
  }
  return assembler_.begin(std::move(input));
}

Result<> Replay::interrupted(const TurnInterrupted& record) {
  // A cancelled or failed turn is final, so it is emitted without being held.
  bool resumable = record.reason == InterruptReason::closed || record.reason == InterruptReason::crash;
  if (std::exchange(superseded_, false)) {
    assembler_.reset();
    // Example: B repeats the held turn A and is then superseded. A is held again, so that a third
    // try C can still take its place.
    if (pending_ && !held_) held_ = std::move(pending_);
    pending_.reset();
    continuing_ = false;
    return {};
  }
  pending_.reset();
  if (std::exchange(ended_, false) || !assembler_.open()) return {};
  // Calls with an item of their own are in the assembler already and would otherwise appear twice.
  // If c1 and c2 were told to run and only c1 has an item, c2 alone is left.
  std::erase_if(running_, [&](const ToolCall& call) {
    return std::ranges::find(seenCalls_, call.id) != seenCalls_.end();
  });
  if (!running_.empty())
    assembler_.addPartlyRun(std::move(running_), std::move(runningText_));
  else if (runningText_ && !runningText_->empty())
    assembler_.interruption().assistant = std::move(runningText_);
  running_.clear();
  assembler_.interruption().failed =
      record.reason == InterruptReason::failed || record.reason == InterruptReason::crash;
  InterruptedTurn turn = TRY(assembler_.interrupt({}, false));
  turn.stopped = resumable;
  if (!resumable) return complete(std::move(turn));
  // Adds this crash to those that turn_continued brought along, so a prompt that had met one now
  // has two. A closed window isn't counted.
  if (record.reason == InterruptReason::crash) ++cutOff_.crashes;
  return complete(std::move(turn), cutOff_);
}

// A finished turn goes to the sink after the one that was held before it; a resumable one is held itself.
Result<> Replay::complete(ConversationFrame frame, std::optional<CutOffTurn> cutOff) {
  if (std::exchange(damaged_, false) && sink_.damagedTurns)
    sink_.damagedTurns->push_back(inputOf(frame)->text);
  restoreOutputs(frame);
  FinishedTurn finished{std::move(frame), turn_, cutOff};
  if (std::exchange(continuing_, false)) {
    if (!held_) return fail(Error::InvalidConversationFrame);
    // The number of the held turn is kept, but `cutOff` is that of the later half: if this one was
    // cut off as well, the joined turn is held again.
    finished = {merged(std::move(held_->frame), std::move(finished.frame)), held_->turn, cutOff};
    held_.reset();
  } else if (held_) {
    TRY(emit(std::move(*std::exchange(held_, std::nullopt))));
  }
  // The turn that just ended has taken its place, so the older one is never delivered.
  pending_.reset();
  TRY(emitCompactions());
  if (!cutOff) return emit(std::move(finished));
  held_ = std::move(finished);
  return {};
}

Result<> Replay::emit(FinishedTurn turn) {
  return sink_.turn(std::move(turn.frame), turn.turn);
}

Result<> Replay::emitCompactions() {
  // The list is emptied before the first call, so a sink that fails doesn't leave entries behind
  // to be sent again.
  for (const std::string& data : std::exchange(compactions_, {}))
    if (sink_.compacted) TRY(sink_.compacted(data));
  return {};
}

Result<> Replay::finish() {
  // A turn that has no end yet is not delivered, unless nobody goes on with it.
  if (sink_.endsOpenTurn && assembler_.open()) TRY(interrupted({turn_, InterruptReason::crash}));
  // Left untouched when no turn is held, so the caller sets its starting value.
  if (held_ && sink_.cutOff) *sink_.cutOff = held_->cutOff;
  if (held_) TRY(emit(std::move(*held_)));
  return emitCompactions();
}

// What the model read of each result: the whole saved output, or where a longer one can be found.
void Replay::restoreOutputs(ConversationFrame& frame) const {
  for (ModelStep& step : recordOf(frame)->steps)
    for (ToolResult& result : step.results)
      if (!result.outputHandle.empty()) restoreOutput(source_.blobs, result);
}

}  // namespace

Result<> replayLog(const LogSource& source, LogPosition from, const ReplaySink& sink,
                   std::optional<std::uint64_t> stopBefore) {
  Replay replay(source, sink);
  LogReader reader(source.log, from, source.end);
  reader.passOverDamage();
  for (;;) {
    auto line = reader.next();
    if (reader.passedDamage() || (!line && line.error() == Error::Corrupt)) {
      log::trace("session", "event=log_damaged offset={}", reader.damagedAt());
      replay.noteDamage();
    }
    // Ends the reading but not the replay: finish() still delivers the turn that is held.
    if (!line && line.error() == Error::Corrupt) break;
    if (!line) return fail(fileFailure(line.error()));
    // An empty line value is the end of the log. The limit itself is excluded: with `stopBefore`
    // 500, a line that begins at 500 is not read.
    if (!*line || (stopBefore && (*line)->offset >= *stopBefore)) break;
    if (!(*line)->head.kind) continue;
    // A record that can't be read is passed over, as one of an unknown kind is.
    if (auto record = parseRecord((*line)->head)) TRY(replay.takeWhatFits(*record));
  }
  return replay.finish();
}

}  // namespace tarv::sessions
