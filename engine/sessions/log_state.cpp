/*
 * Folds log records into a SessionLogState, and turns that state into JSON and back.
 * SessionLogState::apply hands each record to the matching overload of Apply, which changes the
 * state in place; records must come in log order, since later ones replace or close what earlier
 * ones set. writeLogState and parseLogState have to agree on member names and array layouts. The
 * last seq and the closed flag are not written, so a parsed state starts with their defaults.
 */
#include "engine/sessions/log_state.h"

#include <algorithm>

#include "engine/base/json/json.h"
#include "engine/sessions/line.h"
#include "engine/sessions/raw_fields.h"

namespace tarv::sessions {
namespace {

// Holds for both ways into the list: the fold gives up tracking when one more input arrives, and a
// snapshot that lists more is refused.
constexpr std::size_t maxOpenInputs = 256;

// `counter` is the state's own committed or interrupted count, so raising it also changes the sum
// tested here.
void endTurn(SessionLogState& state, std::uint64_t& counter) {
  state.openTurn.reset();
  state.cancelling = false;
  // Keeps committed + interrupted within 64 bits, which parseLogState demands of a snapshot. At
  // the limit none of the counts move, so continued can't pass the number of ended turns.
  if (state.committed + state.interrupted < ~0ull) {
    ++counter;
    if (state.continues) ++state.continued;
  }
  state.continues = false;
}

// The input is no longer open. One that was never accepted means that the list can't be trusted.
void endInput(SessionLogState& state, std::uint64_t id) {
  if (!state.inputsTracked) return;
  // Nothing erased and an id above the last accepted one means the acceptance was never seen. A
  // lower id that is not open is passed over: with 2 as the last id, a second delivery of 2
  // changes nothing, while a delivery of 9 drops the list.
  if (std::erase_if(state.openInputs, [&](const OpenInput& input) { return input.id == id; }) == 0 &&
      id > state.lastInputId)
    state.forgetInputs();
}

// The visitor for LogRecord. std::visit needs an overload for every alternative, so a kind added
// to the variant does not compile until it is handled here.
struct Apply {
  SessionLogState& state;
  LogPosition at;
  std::uint64_t forkSeq;

  void operator()(const TurnStarted& r) {
    state.openTurn = r.turn;
    // Flags left by a turn that had no end record must not pass to the new one.
    state.cancelling = state.continues = false;
    // A turn with a lower number does not move lastTurn back.
    state.lastTurn = std::max(state.lastTurn, r.turn);
  }
  void operator()(const Item& r) {
    if (state.openTurn && r.type == "turn_continued") state.continues = true;
  }
  void operator()(const Compacted&) {
    state.lastCompactionSeq = at.seq;
    state.compactionOffset = at.offset;
  }
  void operator()(const TurnCommitted&) { endTurn(state, state.committed); }
  void operator()(const TurnInterrupted& r) {
    endTurn(state, state.interrupted);
    state.lastInterrupted = r;
  }
  void operator()(const SetValue& r) { state.values[static_cast<std::size_t>(r.key)] = r.value; }
  void operator()(const ChildSpawned& r) {
    // Children spawned before the fork belong to the source session. With a forkSeq of 9, record 9
    // is skipped and record 10 counts. Only the two child overloads look at forkSeq; turns,
    // settings and inputs from before the fork are still folded in.
    if (at.seq <= forkSeq) return;
    auto child = std::ranges::find(state.children, r.child, &ChildRecord::id);
    // A child spawned again reuses its entry, so ids stay unique in the list. The iterator from
    // insert is taken because growing the vector invalidates the old one.
    if (child == state.children.end()) child = state.children.insert(child, ChildRecord{.id = r.child});
    child->workId = r.workId;
    child->spawnData = r.data;
    child->open = true;
    child->seq = at.seq;
  }
  void operator()(const ChildFinished& r) {
    if (at.seq <= forkSeq) return;
    auto child = std::ranges::find(state.children, r.child, &ChildRecord::id);
    // Only the work the child is now doing can close it. If it was spawned again under a new work
    // id, a late finish of the earlier work is ignored.
    if (child == state.children.end() || !child->open || child->workId != r.workId) return;
    child->finishData = r.data;
    child->open = false;
    child->outcome = r.outcome;
    child->seq = at.seq;
  }
  void operator()(const InputAccepted& r) {
    if (!state.inputsTracked) return;
    // Ids must rise but may skip numbers, so a repeated or lower id shows that the order is
    // broken.
    if (r.id <= state.lastInputId || state.openInputs.size() >= maxOpenInputs) return state.forgetInputs();
    state.openInputs.push_back({r.id, at.seq, at.offset});
    state.lastInputId = r.id;
  }
  void operator()(const InputDelivered& r) { endInput(state, r.id); }
  void operator()(const InputWithdrawn& r) { endInput(state, r.id); }
  void operator()(const TurnCancelling&) { state.cancelling = true; }
  // These three change nothing here; SessionLogState::apply itself takes note of Closed.
  void operator()(const SessionCreated&) {}
  void operator()(const Snapshot&) {}
  void operator()(const Closed&) {}
};

void writeChild(json::JsonWriter& writer, const ChildRecord& child) {
  writer.beginObject().key("id").raw(lineString(child.id)).key("work_id").raw(lineString(child.workId));
  writer.member("open", child.open).member("seq", child.seq);
  // Left out until the child has finished once. The enum value is the index into the names, so
  // both must keep the same order.
  if (child.outcome) writer.member("outcome", childOutcomeNames[static_cast<std::size_t>(*child.outcome)]);
  if (child.spawnData) writer.key("spawn_data").raw(*child.spawnData);
  if (child.finishData) writer.key("finish_data").raw(*child.finishData);
  writer.endObject();
}

Result<ChildRecord> readChild(std::string_view text) {
  RawFields fields;
  TRY(fields.splitObject(text));
  ChildRecord child;
  child.id = TRY(fields.requiredText("id"));
  child.workId = TRY(fields.requiredText("work_id"));
  child.spawnData = fields.rawValue("spawn_data");
  child.finishData = fields.rawValue("finish_data");
  std::optional<bool> open = TRY(fields.optBool("open"));
  // Unlike the outcome, this member is required, though it is read with the optional getter.
  if (!open) return fail(Error::BadBody);
  child.open = *open;
  std::optional<std::size_t> outcome = TRY(fields.optName("outcome", childOutcomeNames));
  if (outcome) child.outcome = static_cast<ChildOutcome>(*outcome);
  child.seq = TRY(fields.requiredU64("seq"));
  return child;
}

// An array of exactly `count` numbers.
std::optional<std::vector<std::uint64_t>> numbers(std::string_view text, std::size_t count) {
  auto elements = splitArray(text);
  // The exact count lets callers index the result without further checks.
  if (!elements || elements->size() != count) return std::nullopt;
  std::vector<std::uint64_t> values;
  for (std::string_view element : *elements) {
    auto value = parseU64Number(element);
    if (!value) return std::nullopt;
    values.push_back(*value);
  }
  return values;
}

Result<> readOpenInputs(std::string_view text, SessionLogState& state) {
  RawFields fields;
  TRY(fields.splitObject(text));
  state.lastInputId = TRY(fields.requiredU64("last_id"));
  auto open = fields.rawValue("open");
  if (!open) return fail(Error::BadBody);
  for (std::string_view element : TRY(splitArray(*open))) {
    auto input = numbers(element, 3);
    // The size is tested before the push, so exactly 256 entries are still accepted.
    if (!input || state.openInputs.size() == maxOpenInputs) return fail(Error::BadBody);
    // The order is id, seq, offset, as writeLogState puts them.
    state.openInputs.push_back({(*input)[0], (*input)[1], (*input)[2]});
  }
  return {};
}

}  // namespace

bool isActivityItem(std::string_view type) {
  return type == "user" || type == "assistant" || type == "steering";
}

void SessionLogState::apply(const LogRecord& record, LogPosition at, std::uint64_t forkSeq) {
  std::visit(Apply{*this, at, forkSeq}, record);
  lastSeq = at.seq;
  // Assigned for every record, so one that follows Closed makes the log count as open again.
  closed = std::holds_alternative<Closed>(record);
}

std::optional<std::string> SessionLogState::text(SetKey key) const {
  const auto& raw = value(key);
  return raw ? json::parseStringValue(*raw) : std::nullopt;
}

const ChildRecord* SessionLogState::findChild(std::string_view id) const {
  // The pointer goes into the vector and is good only until the list of children changes.
  auto child = std::ranges::find(children, id, &ChildRecord::id);
  return child == children.end() ? nullptr : &*child;
}

std::uint64_t SessionLogState::turns() const {
  // Five committed and one interrupted turn, two of them continuations, count as four. The min
  // keeps the unsigned subtraction from wrapping.
  std::uint64_t ended = committed + interrupted;
  return ended - std::min(ended, continued);
}

void SessionLogState::forgetInputs() {
  openInputs.clear();
  // No overload of Apply sets this back to true, and writeLogState then writes open_inputs_unknown
  // in place of the list.
  inputsTracked = false;
  lastInputId = 0;
}

std::string writeLogState(const SessionLogState& state) {
  std::string out;
  json::JsonWriter writer(out);
  writer.beginObject();
  writer.memberOrNull("open_turn", state.openTurn);
  // The two flags are written only when set; parseLogState reads a missing one as false.
  if (state.cancelling) writer.member("open_turn_cancelling", true);
  if (state.continues) writer.member("open_turn_continues", true);
  writer.member("last_turn", state.lastTurn).member("committed", state.committed);
  writer.member("interrupted", state.interrupted).member("continued", state.continued);
  writer.key("last_interrupted");
  if (state.lastInterrupted)
    writer.beginObject()
        .member("turn", state.lastInterrupted->turn)
        .member("reason", interruptReasonNames[static_cast<std::size_t>(state.lastInterrupted->reason)])
        .endObject();
  else
    writer.null();
  // Settings sit at the top level beside the other members, so the name of a new SetKey must not
  // equal any of theirs.
  for (std::size_t key = 0; key < setKeyCount; ++key)
    if (state.values[key]) writer.key(setKeyNames[key]).raw(*state.values[key]);
  writer.key("children").beginArray();
  for (const ChildRecord& child : state.children) writeChild(writer, child);
  writer.endArray();
  writer.memberOrNull("last_compaction_seq", state.lastCompactionSeq);
  writer.memberOrNull("compaction_offset", state.compactionOffset);
  if (state.inputsTracked) {
    writer.key("open_inputs").beginObject().member("last_id", state.lastInputId).key("open").beginArray();
    for (const OpenInput& input : state.openInputs)
      writer.beginArray().value(input.id).value(input.seq).value(input.offset).endArray();
    writer.endArray().endObject();
  } else {
    writer.member("open_inputs_unknown", true);
  }
  if (state.reportsFrom)
    writer.key("reports_from")
        .beginArray()
        .value(state.reportsFrom->seq)
        .value(state.reportsFrom->offset)
        .endArray();
  writer.endObject();
  return out;
}

Result<StoredLogState> parseLogState(std::string_view text) {
  RawFields fields;
  TRY(fields.splitObject(text));
  StoredLogState stored;
  SessionLogState& state = stored.state;

  // A missing count and a count of 0 give the same state, so presence is kept separately.
  stored.countsContinued = fields.rawValue("continued").has_value();
  std::optional<std::uint64_t> continued = TRY(fields.optU64("continued"));
  state.continued = continued.value_or(0);
  state.openTurn = TRY(fields.optU64("open_turn"));
  std::optional<bool> cancelling = TRY(fields.optBool("open_turn_cancelling"));
  state.cancelling = cancelling.value_or(false);
  state.lastTurn = TRY(fields.requiredU64("last_turn"));
  state.committed = TRY(fields.requiredU64("committed"));
  state.interrupted = TRY(fields.requiredU64("interrupted"));
  std::optional<bool> continues = TRY(fields.optBool("open_turn_continues"));
  state.continues = continues.value_or(false);

  if (auto raw = fields.rawValue("last_interrupted"); raw && *raw != "null") {
    RawFields last;
    TRY(last.splitObject(*raw));
    // Exactly the turn and the reason: an extra member is refused as well as a missing one.
    if (last.members().size() != 2) return fail(Error::BadBody);
    state.lastInterrupted =
        TurnInterrupted{TRY(last.requiredU64("turn")),
                        TRY(last.requiredName<InterruptReason>("reason", interruptReasonNames))};
  }
  state.lastCompactionSeq = TRY(fields.optU64("last_compaction_seq"));
  state.compactionOffset = TRY(fields.optU64("compaction_offset"));
  for (std::size_t key = 0; key < setKeyCount; ++key) state.values[key] = fields.rawValue(setKeyNames[key]);

  if (auto raw = fields.rawValue("open_inputs")) {
    TRY(readOpenInputs(*raw, state));
  } else {
    // Without a list, tracking stays off whether or not the snapshot says why; inputsUnknown tells
    // the two cases apart.
    state.inputsTracked = false;
    std::optional<bool> unknown = TRY(fields.optBool("open_inputs_unknown"));
    stored.inputsUnknown = unknown.value_or(false);
  }
  if (auto raw = fields.rawValue("reports_from")) {
    auto from = numbers(*raw, 2);
    // A seq of 0 or 1 is not accepted. Any fault here sets only the flag, while a fault in the
    // other members fails the whole parse.
    if (from && (*from)[0] > 1)
      state.reportsFrom = LogPosition{(*from)[0], (*from)[1]};
    else
      stored.reportsUnreadable = true;
  }
  if (auto raw = fields.rawValue("children"))
    for (std::string_view child : TRY(splitArray(*raw))) state.children.push_back(TRY(readChild(child)));

  // Committed 3 and interrupted 1 allow at most 4 continued turns. The sum is checked for overflow
  // first, since a wrapped one would make that comparison meaningless. The largest 64-bit
  // last_turn is refused because no number could follow it.
  std::uint64_t ended = 0;
  if (__builtin_add_overflow(state.committed, state.interrupted, &ended) || state.continued > ended ||
      state.lastTurn == ~0ull)
    return fail(Error::BadBody);
  return stored;
}

}  // namespace tarv::sessions
