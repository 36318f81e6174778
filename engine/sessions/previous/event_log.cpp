/*
 * Replays a session's event log into a list of entries, turns and compaction summaries in their
 * order. Each line is parsed into an envelope with one event, checked for its place in the
 * sequence and handed to a log object that feeds a turn assembler. Events that make up the
 * conversation must fit the turn at hand, while a bad side event is only traced and dropped. A
 * finished turn becomes an entry, followed by the summaries whose checkpoints came during it. The
 * first line that fails ends the replay, either with an error or with what was gathered so far.
 */
#include "engine/sessions/previous/event_log.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/base/json/json.h"
#include "engine/base/system/trace.h"
#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"
#include "engine/sessions/previous/compaction_points.h"
#include "engine/sessions/previous/event_lines.h"
#include "engine/sessions/turn_assembler.h"

namespace tarv::sessions {
namespace {

// Kind and payload are views, so the text of the line has to outlive the event.
struct Event {
  std::uint64_t seq = 0;
  std::int64_t timeMs = 0;
  std::string_view kind;
  std::string_view payload;  // raw JSON
};

// The event is an object with exactly one member: its name is the kind and its raw value the
// payload. In {"event":{"user":{"text":"hi"}}} the kind is user and the payload {"text":"hi"}. A
// missing event becomes empty text, which is no object and fails.
Result<Event> parseEvent(std::string_view line) {
  RawFields envelope, event;
  TRY(envelope.splitObject(line));
  const std::optional<std::uint64_t> version = TRY(envelope.optU64("schema_version"));
  TRY(event.splitObject(envelope.rawValue("event").value_or("")));
  const std::uint64_t time = TRY(envelope.requiredU64("timestamp_ms"));
  // A line without a version counts as version 3. The time is bounded because it is cast to a
  // signed number below.
  if (version.value_or(3) < 1 || version.value_or(3) > 3 || event.members().size() != 1 || time > INT64_MAX)
    return fail(Error::BadBody);
  return Event{TRY(envelope.requiredU64("seq")), static_cast<std::int64_t>(time), event.members()[0].first,
               event.members()[0].second};
}

// What the requests of a turn began with, and other things beside the conversation.
bool isSideEvent(std::string_view kind) {
  return text::isOneOf(kind, {"context_note", "runtime_context", "toolbox_menu", "toolbox_noted",
                              "turn_effort", "model_call"});
}

class EventLog {
 public:
  Result<> take(const Event& event);
  // Ends a turn that is still open.
  Result<std::vector<PreviousEntry>> finish();

 private:
  Result<> takeConversation(const Event& event, const RawFields& fields);
  Result<> takeSideEvent(std::string_view kind, const RawFields& fields);
  void endTurn(ConversationFrame frame, std::uint64_t seq);
  void addCompactions();

  struct Checkpoint {
    std::string summary;
    std::uint64_t coversSeq = 0;
  };

  TurnAssembler assembler_;
  CompactionPoints points_;
  CompactionPoints::Kind reply_ = {};    // whether the event is one
  // Held back until the turn ends, so that a summary made within a turn is placed behind it.
  std::vector<Checkpoint> checkpoints_;  // of the open turn
  std::vector<PreviousEntry> entries_;
  std::int64_t timeMs_ = 0;
};

Result<> EventLog::take(const Event& event) {
  timeMs_ = event.timeMs;
  // Steering comes in two shapes: a bare string such as "faster", taken here, or an object with a
  // text member, taken in takeConversation. The bare one has to be caught first, as splitting it
  // into fields would fail.
  if (event.kind == "steering" && event.payload.starts_with('"')) {
    TRY(assembler_.addSteering(json::parseStringValue(event.payload).value_or(""), Sender::user));
  } else {
    RawFields fields;
    TRY(fields.splitObject(event.payload));
    if (isSideEvent(event.kind)) {
      // The conversation can be told without side events, so an error in one is traced and the
      // replay goes on. An error in takeConversation is passed up and stops it.
      if (auto taken = takeSideEvent(event.kind, fields); !taken)
        log::trace("convert", "event=side_event_left_out seq={} kind={} error={}", event.seq, event.kind,
                   errorName(taken.error()));
    } else {
      TRY(takeConversation(event, fields));
    }
  }
  // Records the event's place while a turn is open; endTurn does this itself for the event that
  // closes one. Taking reply_ out resets it, so the next event doesn't count as a reply too.
  if (assembler_.open()) points_.note(event.seq, assembler_.turn(), std::exchange(reply_, {}));
  return {};
}

Result<> EventLog::takeConversation(const Event& event, const RawFields& fields) {
  if (event.kind == "user") {
    TRY(assembler_.begin(TRY(items::readInput(fields))));
    points_.beginTurn(event.seq);
  } else if (event.kind == "assistant") {
    items::AssistantItem reply = TRY(items::readAssistant(fields));
    // Only remembered here: take() passes it on to points_ once the assembler has accepted the
    // reply.
    reply_ = reply.standalone ? CompactionPoints::Kind::wholeReply : CompactionPoints::Kind::reply;
    return assembler_.addAssistant(std::move(reply));
  } else if (event.kind == "tool_call") {
    return assembler_.addCall(TRY(items::readCall(fields)));
  } else if (event.kind == "tool_result") {
    return assembler_.addResult(TRY(items::readResult(fields)));
  } else if (event.kind == "steering") {
    return assembler_.addSteering(TRY(fields.requiredText("text")), Sender::user);
  } else if (event.kind == "turn_completed") {
    endTurn(TRY(assembler_.finish(TRY(items::readEnd(fields)))), event.seq);
  } else if (event.kind == "interrupted") {
    items::EndItem end = TRY(items::readInterruption(fields, assembler_.interruption()));
    endTurn(TRY(assembler_.interrupt(std::move(end), true)), event.seq);
  } else if (event.kind == "context_checkpoint") {
    std::string summary = TRY(fields.requiredText("summary"));
    checkpoints_.push_back({std::move(summary), TRY(fields.requiredU64("covers_through_seq"))});
    // Between turns there is no endTurn to wait for, so the summary is placed at once.
    if (!assembler_.open()) addCompactions();
  } else {
    return fail(Error::InvalidConversationEvent);
  }
  return {};
}

Result<> EventLog::takeSideEvent(std::string_view kind, const RawFields& fields) {
  if (kind == "context_note") return assembler_.addNote(TRY(items::readNote(fields)));
  if (kind == "runtime_context") return assembler_.setRuntimeContext(TRY(fields.textArray("messages")));
  if (kind == "toolbox_menu") {
    std::string menu = TRY(fields.requiredText("text"));
    return assembler_.setToolboxMenu({std::move(menu), TRY(fields.requiredU64("entries_hash"))});
  }
  if (kind == "toolbox_noted")
    return assembler_.setToolboxNoted(
        {TRY(fields.requiredU64("entries_hash")), TRY(fields.requiredU64("compaction_count"))});
  if (kind == "turn_effort") {
    // The effort must be known, while an update that can't be parsed merely counts as absent. The
    // effort is checked after both fields were read, so a malformed update fails the event first.
    auto effort = base::parseAutoOrName(TRY(fields.requiredText("effort")));
    const std::optional<std::string> update = TRY(fields.optText("update"));
    if (!effort) return fail(Error::BadBody);
    return assembler_.setEffort(std::move(*effort), update ? base::parseAutoOrName(*update) : std::nullopt);
  }
  assembler_.addModelCall(TRY(items::readModelCall(fields)));
  return {};
}

// The order matters: the record is noted before the frame is moved away, and the turn is closed
// and stored before the summaries that came during it are placed behind it.
void EventLog::endTurn(ConversationFrame frame, std::uint64_t seq) {
  points_.note(seq, *recordOf(frame));
  points_.endTurn(seq);
  entries_.push_back({.frame = std::move(frame), .timeMs = timeMs_});
  addCompactions();
}

// Behind the turn in which they were made: they say where the history goes on themselves.
void EventLog::addCompactions() {
  for (Checkpoint& checkpoint : checkpoints_) {
    // The sequence number a checkpoint covers is turned into a place in the history: how many
    // turns lie before it and where the kept part begins.
    const CompactionPoints::Point point = points_.after(checkpoint.coversSeq);
    CompactedSummary summary{std::move(checkpoint.summary), point.turnsBefore, point.compactionCount};
    entries_.push_back({.frame = std::move(summary), .timeMs = timeMs_, .keptFrom = point.keptFrom});
  }
  checkpoints_.clear();
}

// A turn still open is closed as failed and stopped. UINT64_MAX puts its end behind every numbered
// event, and it gets the time of the last event taken. The entries are moved out, so this is
// called once.
Result<std::vector<PreviousEntry>> EventLog::finish() {
  if (assembler_.open()) {
    assembler_.interruption().failed = true;
    InterruptedTurn turn = TRY(assembler_.interrupt({}, false));
    turn.stopped = true;
    endTurn(std::move(turn), UINT64_MAX);
  }
  return std::move(entries_);
}

}  // namespace

// Lines are counted from 1 and each must carry its own number as seq. After 1, 2 a line with seq 4
// or a second 2 is out of order, so gaps and repeats are both found.
Result<std::vector<PreviousEntry>> readEventLog(const fs::File& file, bool recover, std::string& reason) {
  EventLines lines(file);
  EventLog log;
  for (std::uint64_t number = 1;; ++number) {
    std::optional<std::string_view> line = TRY(lines.next());
    if (!line) return log.finish();
    std::string repaired;
    // The repaired text is stored in the string first and the view then points to that, so the
    // string has to live as long as the event parsed from it.
    if (!utf8::isValid(*line)) line = repaired = utf8::repaired(*line);

    const auto event = parseEvent(*line);
    // An event out of order isn't taken at all, so the log keeps the state it had after the last
    // good line.
    const auto taken = event && event->seq == number ? log.take(*event) : fail(Error::BadBody);
    if (taken) continue;
    reason = fmt::format("events.jsonl line {} ", number);
    if (!event)
      reason += json::parse(*line) ? "is not a valid event" : "is not valid JSON";
    else if (event->seq != number)
      reason += "is out of order";
    else
      reason += fmt::format("does not fit its turn ({})", errorName(taken.error()));
    // With recover, a turn open at the bad line is closed by finish() just as if the log had ended
    // there.
    return recover ? log.finish() : fail(Error::InvalidSessionFormat);
  }
}

}  // namespace tarv::sessions
