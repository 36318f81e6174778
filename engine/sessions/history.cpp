/*
 * Reads a session's conversation back from its log, beginning with the latest compaction if there
 * is one. startAfterCompaction turns that record into a summary, a position to replay from and a
 * cut; readHistory replays from there and trims the front of the first turn by the cut.
 * writeCompaction makes the data that is read back this way, so both sides must agree on the field
 * names and on how steps are counted. loadSession adds the stored settings, and previousTurn
 * searches the log backwards for earlier turns.
 */
#include "engine/sessions/history.h"

#include <algorithm>

#include "engine/base/json/json.h"
#include "engine/base/system/trace.h"
#include "engine/base/text/text.h"
#include "engine/sessions/blobs.h"
#include "engine/sessions/history_slice.h"
#include "engine/sessions/log_reader.h"
#include "engine/sessions/raw_fields.h"
#include "engine/sessions/session.h"
#include "engine/sessions/store_error.h"
#include "engine/sessions/stored_values.h"

namespace tarv::sessions {
namespace {

// The first turn that stays after a compaction, and how much of its front was compacted with the turns before
// it.
struct Cut {
  // Empty when the compaction keeps no earlier turn. The number is that of the turn in the log,
  // not an index into the history.
  std::optional<std::uint64_t> fromTurn;
  std::uint64_t steps = 0;
  std::uint64_t steering = 0;
};

Result<Cut> readCut(const RawFields& fields) {
  Cut cut;
  cut.fromTurn = TRY(fields.optU64("keep_from_turn"));
  std::optional<std::uint64_t> steps = TRY(fields.optU64("keep_tool_steps"));
  std::optional<std::uint64_t> steering = TRY(fields.optU64("keep_steering"));
  // Missing counts mean that nothing was taken from the front of the turn.
  cut.steps = steps.value_or(0);
  cut.steering = steering.value_or(0);
  return cut;
}

struct Start {
  CompactedSummary summary;
  // Where the replay begins: at the compaction's own record when no turn is kept, otherwise at the
  // earlier start of the kept turn.
  LogPosition from;
  Cut cut;
};

Result<LogPosition> findTurnStart(const LogSource& source, std::uint64_t before, std::uint64_t turn) {
  // Reads backwards because a kept turn began before the compaction that keeps it, usually not far
  // from it.
  LogTailReader reader(source.log, before);
  reader.passOverDamage();
  for (;;) {
    auto line = reader.previous();
    // Damage is reported as InvalidSessionFormat, which readHistory survives by replaying the
    // whole log. File errors stay file errors and end the reading.
    if (!line)
      return fail(line.error() == Error::Corrupt ? Error::InvalidSessionFormat : fileFailure(line.error()));
    if (!*line) return fail(Error::InvalidConversationFrame);
    // std::get below relies on this comparison, since it throws for a record of another kind. It
    // also saves parsing all other lines.
    if ((*line)->head.kindName != "turn_started") continue;
    auto record = parseRecord((*line)->head);
    if (record && std::get<TurnStarted>(*record).turn == turn) return (*line)->position();
  }
}

// A turn that was compacted while it ran and then started again takes the cut with it: the record that gave
// it up says where the history goes on.
Result<std::optional<Cut>> cutOfRestart(const LogSource& source, LogPosition from, std::uint64_t turn) {
  // Follows the turn from the compaction on. Say turn 7 was compacted: a "superseded" item of 7
  // that has keep_from_turn gives the cut. If it has none, turn 8 starts and its first item is
  // "turn_continued", the search goes on with 8 in place of 7. Returning nothing leaves the
  // compaction's own cut in force.
  LogReader reader(source.log, from, source.end);
  reader.passOverDamage();
  bool restarted = false;  // the turn was given up; does the next one go on with it?
  std::optional<std::uint64_t> next;
  for (;;) {
    auto line = reader.next();
    if (!line)
      return fail(line.error() == Error::Corrupt ? Error::InvalidSessionFormat : fileFailure(line.error()));
    if (!*line) return std::nullopt;
    // Records that can't be read are skipped and do not end the search.
    auto record = (*line)->head.kind ? parseRecord((*line)->head) : fail(Error::BadBody);
    if (!record) continue;
    if (const auto* started = std::get_if<TurnStarted>(&*record)) {
      if (!restarted) continue;
      // Another turn starts while the one before it has not shown that it continues anything, so
      // the given-up turn was left behind.
      if (next) return std::nullopt;
      next = started->turn;
    } else if (const auto* item = std::get_if<Item>(&*record)) {
      // The first readable item of the new turn decides. Only "turn_continued" makes it the turn
      // to follow, and the two flags are reset so that it can be given up in its turn.
      if (next && item->turn == *next) {
        if (item->type != "turn_continued") return std::nullopt;
        turn = *next;
        next.reset();
        restarted = false;
      } else if (item->turn == turn && item->type == "superseded") {
        RawFields fields;
        // The item may keep its data in blobs. A failure to fetch them is returned as an error,
        // while data that then can't be read as a cut only ends the search.
        std::string data = TRY(blobs::resolve(source.blobs, item->data, item->blobs));
        auto cut = fields.splitObject(data) ? readCut(fields) : fail(Error::BadBody);
        if (!cut) return std::nullopt;
        if (cut->fromTurn) return *cut;
        restarted = true;
      }
    } else if (const auto* committed = std::get_if<TurnCommitted>(&*record)) {
      // The turn was completed as it stood, so no later record can move its cut.
      if (committed->turn == turn) return std::nullopt;
    } else if (const auto* interrupted = std::get_if<TurnInterrupted>(&*record)) {
      // Once the turn has been given up, its interruption is no reason to stop: the next turn may
      // still go on with it.
      if (interrupted->turn == turn && !restarted) return std::nullopt;
    }
  }
}

Result<Start> startAfterCompaction(const LogSource& source, LogPosition at) {
  LogReader reader(source.log, at, source.end);
  auto line = reader.next();
  // The position has to be that of a compaction. A missing line, a damaged one and a record of
  // another kind all end as the same error.
  auto record = line && *line ? parseRecord((*line)->head) : fail(Error::BadBody);
  const auto* compacted = record ? std::get_if<Compacted>(&*record) : nullptr;
  if (!compacted) return fail(Error::InvalidSessionFormat);
  RawFields fields;
  // The lambda catches what TRY returns, so that each fault in the data becomes
  // InvalidSessionFormat. readHistory takes that as a lost summary and not as a reason to fail.
  auto read = [&]() -> Result<Start> {
    TRY(fields.splitObject(compacted->data));
    return Start{.summary = TRY(readSummary(compacted->data)), .from = at, .cut = TRY(readCut(fields))};
  }();
  if (!read) return fail(Error::InvalidSessionFormat);
  std::uint64_t end = (*line)->end();
  if (compacted->turn)
    if (std::optional<Cut> cut = TRY(cutOfRestart(source, at, *compacted->turn))) read->cut = *cut;
  // The cut of a restart has to be in place before this line, as it may name another turn to begin
  // with. The search starts from the end of the compaction's line.
  if (read->cut.fromTurn) read->from = TRY(findTurnStart(source, end, *read->cut.fromTurn));
  return read;
}

}  // namespace

Result<CompactedSummary> readSummary(std::string_view data) {
  RawFields fields;
  TRY(fields.splitObject(data));
  return CompactedSummary{.summary = TRY(fields.requiredText("summary")),
                          .removedTurns = TRY(fields.requiredU64("removed_turn_count")),
                          .compactionCount = TRY(fields.requiredU64("compaction_count"))};
}

Result<std::vector<ConversationFrame>> readHistory(const LogSource& source, const SessionLogState& state,
                                                   std::optional<CutOffTurn>* cutOff,
                                                   std::vector<std::string>* damagedTurns) {
  std::vector<ConversationFrame> history;
  Start start{.from = logStart};
  // The sequence number and the offset only make a log position together.
  if (state.lastCompactionSeq && state.compactionOffset) {
    auto after = startAfterCompaction(source, {*state.lastCompactionSeq, *state.compactionOffset});
    if (after) {
      start = std::move(*after);
      // The summary goes in before the replay, which puts the first replayed turn at index 1. The
      // trimming below counts on that.
      history.push_back(std::move(start.summary));
    } else if (after.error() != Error::InvalidSessionFormat &&
               after.error() != Error::InvalidConversationFrame) {
      return fail(after.error());
    } else {  // the summary is lost, but the turns that it stood for are there
      log::trace("session", "event=compaction_unreadable seq={}", *state.lastCompactionSeq);
    }
  }
  std::optional<std::uint64_t> firstTurn;
  ReplaySink sink{.turn = [&](ConversationFrame frame, std::uint64_t turn) -> Result<> {
                    // Remembers the log's number of the first turn that was really replayed.
                    // Damage can leave out the one that the cut was meant for.
                    if (!firstTurn) firstTurn = turn;
                    history.push_back(std::move(frame));
                    return {};
                  },
                  .damagedTurns = damagedTurns,
                  .cutOff = cutOff};
  TRY(replayLog(source, start.from, sink));

  // Counts other than zero come only from a compaction that was read, so history[0] is its summary
  // here. With a cut of 3 steps, a turn of 5 keeps its last 2. If the cut belongs to another turn
  // or does not fit, the turn stays whole and the mismatch is only traced.
  if (firstTurn && (start.cut.steps != 0 || start.cut.steering != 0)) {
    auto kept = start.cut.fromTurn == firstTurn
                    ? sliceHistory(std::span(history).subspan(1, 1), {0, start.cut.steps, start.cut.steering})
                    : fail(Error::InvalidContextHistoryStart);
    if (kept)
      history[1] = std::move(kept->front());
    else
      log::trace("session",
                 "event=sessions_v2_compaction_cut_superseded cut_turn={} first_kept_turn={} tool_steps={} "
                 "steering={}",
                 start.cut.fromTurn.value_or(0), *firstTurn, start.cut.steps, start.cut.steering);
  }
  return history;
}

// Its turns are numbered as in the log; a part of one that an earlier compaction took counts, too.
Result<std::string> writeCompaction(const LogSource& source, const SessionLogState& state,
                                    const CompactedSummary& summary, const HistoryPosition& from) {
  Start before{.from = logStart};
  if (state.lastCompactionSeq && state.compactionOffset)
    before = TRY(startAfterCompaction(source, {*state.lastCompactionSeq, *state.compactionOffset}));
  // Translates positions in the history into turn numbers. If the replay gives turns 4 and 5 and
  // turn 6 is open, from.turn 2 means turn 6, and 3 or more leaves fromTurn empty, so that no turn
  // is kept.
  std::vector<std::uint64_t> turns;
  TRY(replayLog(source, before.from, {.turn = [&](const ConversationFrame&, std::uint64_t turn) -> Result<> {
                  turns.push_back(turn);
                  return {};
                }}));
  if (state.openTurn) turns.push_back(*state.openTurn);
  Cut cut{.steps = from.steps, .steering = from.steering};
  if (from.turn < turns.size()) {
    cut.fromTurn = turns[from.turn];
    // The history shows this turn without the front that the earlier compaction took, but the log
    // still has all of it. If 3 steps were gone and the new position lies 2 steps further on, the
    // record must say 5.
    if (cut.fromTurn == before.cut.fromTurn) {
      cut.steps += before.cut.steps;
      cut.steering += before.cut.steering;
    }
  }
  std::string data;
  json::JsonWriter writer(data);
  writer.beginObject().member("summary", summary.summary).member("removed_turn_count", summary.removedTurns);
  writer.member("compaction_count", summary.compactionCount).memberOrNull("keep_from_turn", cut.fromTurn);
  writer.member("keep_tool_steps", cut.steps).member("keep_steering", cut.steering).endObject();
  return data;
}

Result<std::optional<LogPosition>> previousTurn(const LogSource& source, std::uint64_t end) {
  LogTailReader reader(source.log, end);
  reader.passOverDamage();
  // Read backwards, a turn's "turn_continued" item comes before its start. It sets this flag,
  // which makes the search pass over that start. If turn 6 continues turn 5, the start of 6 is
  // skipped and that of 5 returned.
  bool continues = false;
  for (;;) {
    const std::optional<LogLine> line = TRY(reader.previous());
    if (!line) return std::nullopt;
    // The text search only spares most items the parsing. A message may contain the same word, so
    // the parsed type has the last say.
    if (line->head.kindName == "item" && line->line.contains("turn_continued")) {
      const auto record = parseRecord(line->head);
      const Item* item = record ? std::get_if<Item>(&*record) : nullptr;
      continues |= item && item->type == "turn_continued";
    } else if (line->head.kindName == "turn_started" && !std::exchange(continues, false)) {
      return line->position();
    }
  }
}

Result<LoadedSession> loadSession(const LogSource& source, const SessionLogState& state) {
  LoadedSession loaded;
  if (const auto& prefs = state.value(SetKey::prefs)) {
    // Without it the settings choose the model; the conversation is worth more.
    if (auto stored = parseBinding(*prefs)) {
      loaded.settings.binding = std::move(stored->binding);
      loaded.settings.instructions = std::move(stored->instructions);
    } else {
      log::trace("session", "event=stored_model_choice_unreadable error={}", errorName(stored.error()));
    }
  }
  // Unlike the model choice above, permissions that can't be parsed end the loading, so a session
  // never comes back with its stored permissions silently dropped.
  if (const auto& permissions = state.value(SetKey::permissions))
    loaded.settings.permissions = TRY(parsePermissions(*permissions));
  loaded.settings.title = state.text(SetKey::title);
  loaded.settings.clientPrompt = state.text(SetKey::clientPrompt);
  loaded.settings.toolIdentities = state.value(SetKey::toolIdentities);
  // A language of nothing but spaces counts as not set.
  if (auto language = state.text(SetKey::language); language && !text::trim(*language).empty())
    loaded.language = text::trim(*language);
  loaded.workspace = state.text(SetKey::workspace).value_or("");
  loaded.history = TRY(readHistory(source, state, &loaded.cutOff, &loaded.damagedTurns));
  return loaded;
}

Result<std::map<std::string, std::string>> readSavedNames(const fs::Folder& folder,
                                                          std::string_view reference) {
  // Two steps: the reference is an object whose "map" names a blob, and that blob holds the object
  // of names and blob ids.
  auto value = json::parse(reference);
  const json::Value* blob = value ? value->find("map") : nullptr;
  if (!blob || !blob->string()) return fail(Error::InvalidSessionFormat);
  auto map = json::parse(TRY(blobs::read(folder, *blob->string())));
  if (!map || !map->object()) return fail(Error::InvalidSessionFormat);
  std::map<std::string, std::string> names;
  for (const json::Member& member : *map->object()) {
    if (!member.value.string()) return fail(Error::InvalidSessionFormat);
    // Should a name occur twice, emplace keeps the first.
    names.emplace(member.key, *member.value.string());
  }
  return names;
}

}  // namespace tarv::sessions
