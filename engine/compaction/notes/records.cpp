/*
 * Turns the work that leaves the conversation into named text records, and puts a turn together
 * again from its parts. writeRecords only makes the texts and saveRecords stores them, so that
 * they can be used in between. rollLedger closes the present state into a ledger and leaves a
 * smaller state behind. The parts of a running turn form a chain: the first line of each P record
 * names the one before it, savePart adds a link and restoreParts follows the links back.
 */
#include "engine/compaction/notes/records.h"

#include <fmt/format.h>

#include "engine/base/system/trace.h"
#include "engine/base/text/number.h"
#include "engine/base/text/text.h"
#include "engine/compaction/block.h"
#include "engine/compaction/notes/reply.h"
#include "engine/compaction/notes/tool_lines.h"

namespace tarv::compaction {
namespace {

using resultHandles::RecordKind;

// Higher numbers are passed over by highestRecord. Otherwise one stray name could drive up the
// numbers that savePart counts on from.
constexpr std::uint64_t highestSound = 1'073'741'824;

Result<> save(RecordStore& store, RecordKind kind, std::uint64_t number, std::string_view text) {
  const std::string name = resultHandles::recordName({kind, number});
  const Result<> saved = store.save(name, text);
  if (saved) return {};
  const Error error = saved.error();
  // These two keep their identity for the caller; the rest is logged and becomes StoreFailed.
  if (error == Error::OutOfMemory || error == Error::SessionPersistenceUncertain) return fail(error);
  log::trace("context_compaction", "saving {} failed err={}", name, errorName(error));
  return fail(Error::StoreFailed);
}

// Needs at least one of call and result: without the call, the ID is read from the result. The
// missing half is written as not recorded.
std::string toolText(const CallWork& call) {
  std::string text = fmt::format("T{} {}", call.number, call.toolName());
  if (call.call) {
    if (const std::string summary = summarizeArguments(call.call->text); !summary.empty())
      text += ": " + summary;
    text += fmt::format("\nCall ID: {}\n\nArguments:\n{}\n", call.call->callId, call.call->text);
  } else {
    text += fmt::format("\nCall ID: {}\n\nArguments: (not recorded)\n", call.result->callId);
  }
  if (!call.result) return text + "\nResult: (not recorded)\n";
  text += fmt::format("\nResult:\n{}\n", call.result->text);
  if (!call.result->savedAs.empty())
    text += fmt::format("The whole result is saved as {}; open it with read_tool_result.\n",
                        call.result->savedAs);
  return text;
}

// A call has failed if its result is marked so or its text holds an exit code other than 0. No
// exit code counts as 0, and a call without a result is not a failed one.
bool failed(const CallWork& call) {
  return call.result && (call.result->failed || exitCodeIn(call.result->text).value_or(0) != 0);
}

// Puts a one-line form of the user's message into the first line, as in "M12 turn: fix the
// parser", and the full message below it.
std::string turnText(const TurnWork& turn) {
  const std::string summary = oneLine(turn.input->user);
  return fmt::format("M{} turn{}{}\nUser {}:\n{}\n\n{}", turn.number, summary.empty() ? "" : ": ", summary,
                     turn.number, turn.input->user, turn.body);
}

// The number of the part before this one; nothing when the record is damaged. Takes the first line off.
std::optional<std::uint64_t> takePartHead(std::string_view& text) {
  // Must match the first line that savePart writes: "P7 part of the turn in progress; follows P4"
  // gives 4. If one changes alone, saved parts read as damaged.
  constexpr std::string_view follows = "; follows P";
  const std::size_t end = text.find('\n');
  if (end == std::string_view::npos) return std::nullopt;
  const std::string_view line = text.substr(0, end);
  const std::size_t at = line.find(follows);
  if (at == std::string_view::npos) return std::nullopt;
  text.remove_prefix(end + 1);
  return text::parseNumber<std::uint64_t>(line.substr(at + follows.size()));
}

// The turn's earlier parts, oldest first; nothing when one of them can't be read.
std::optional<std::string> readParts(std::uint64_t part, RecordStore& store) {
  std::string whole;
  // Walks from the newest part to the oldest; 0 means that no part comes before.
  while (part != 0) {
    const auto record = store.read(resultHandles::recordName({RecordKind::turnPart, part}));
    if (!record) {
      log::trace("context_compaction", "the part P{} could not be read err={}", part,
                 errorName(record.error()));
      return std::nullopt;
    }
    std::string_view text = *record;
    const auto before = takePartHead(text);
    // Part numbers must fall along the chain. This also makes the loop end, since a record that
    // names itself or a later one is refused.
    if (!before || *before >= part) {
      log::trace("context_compaction", "the part P{} of the turn is damaged", part);
      return std::nullopt;
    }
    // In front, as each record read is older than those before it: with P7 following P4, the text
    // of P4 ends up first.
    whole.insert(0, text);
    part = *before;
  }
  return whole;
}

}  // namespace

const std::string_view partialNotice =
    "[This saved turn is partial: its earlier part is in part records that this tarv could not read. The "
    "session log holds the whole turn, and each of its tool calls is saved as its own T record.]\n\n";

std::uint64_t highestRecord(RecordStore& store, RecordKind kind) {
  std::uint64_t highest = 0;
  for (const std::string& name : store.names()) {
    const auto id = resultHandles::parseRecordName(name);
    if (id && id->kind == kind && id->number <= highestSound) highest = std::max(highest, id->number);
  }
  return highest;
}

// Renders the state before anything is taken from it, so the ledger holds the text as it stood.
// The next state starts without the earlier summary, which moves on in the ledger.
Ledger rollLedger(State& state) {
  Ledger ledger{.number = state.ledgerCount + 1, .text = renderBlock(state), .summary = state.earlier};
  // Gives "L3 earlier compaction, through turn M12 and tool call T40", or "L3 earlier compaction,
  // through tool call T40" when no turn is counted.
  ledger.title = fmt::format("L{} earlier compaction", ledger.number);
  if (state.turnCount != 0) ledger.title += fmt::format(", through turn M{}", state.turnCount);
  if (state.toolCount != 0)
    ledger.title +=
        fmt::format("{} tool call T{}", state.turnCount != 0 ? " and" : ", through", state.toolCount);

  // Collected from all entries before any is kept, since the text that names a replaced id may
  // stand anywhere in the list.
  std::vector<std::string_view> replaced;
  for (const NoteEntry& entry : state.entries)
    for (const std::string_view id : replacedIds(entry.text)) replaced.push_back(id);
  // highest is taken over all the old entries, also those dropped below, so that their ids are not
  // given out again.
  State next{.turnCount = state.turnCount,
             .toolCount = state.toolCount,
             .ledgerCount = ledger.number,
             .highest = highestIds(state.entries, state.highest),
             .saved = state.saved};
  for (const NoteEntry& entry : state.entries) {
    // Only R, S and O entries are carried over. The number is checked first, which keeps id[0]
    // from being read on an empty id.
    const bool lasts = entryNumber(entry.id) && std::string_view("RSO").contains(entry.id[0]);
    if (lasts && std::ranges::find(replaced, entry.id) == replaced.end()) next.entries.push_back(entry);
  }
  next.open = std::move(state.open);
  state = std::move(next);
  return ledger;
}

Result<> saveLedger(const Ledger& ledger, RecordStore& store) {
  return save(store, RecordKind::compaction, ledger.number, ledger.title + "\n" + ledger.text);
}

// Numbers the part one past the highest P record in the store. With P4 the highest and also the
// turn's last part, this writes P5, which follows P4; a turn without earlier parts gets "follows
// P0", the end of the chain.
Result<std::uint64_t> savePart(const TurnWork& turn, RecordStore& store) {
  const std::uint64_t number = highestRecord(store, RecordKind::turnPart) + 1;
  const std::uint64_t before = turn.continues ? turn.continues->lastPart : 0;
  TRY(save(store, RecordKind::turnPart, number,
           fmt::format("P{} part of the turn in progress; follows P{}\n{}", number, before, turn.body)));
  return number;
}

// Leaves the body alone for the turn in progress and for turns without saved parts. If one part
// can't be read, none is used and partialNotice stands in for them all.
void restoreParts(TurnWork& turn, RecordStore& store) {
  if (!turn.continues || turn.continues->lastPart == 0 || turn.number == 0) return;
  const auto parts = readParts(turn.continues->lastPart, store);
  turn.body.insert(0, parts ? std::string_view(*parts) : partialNotice);
}

SavedTexts writeRecords(const std::vector<TurnWork>& turns) {
  SavedTexts texts;
  for (const TurnWork& turn : turns) {
    // Calls are written for the turn in progress, too, while the turn itself gets no M record
    // until it has a number.
    for (const CallWork& call : turn.calls)
      texts.tools.push_back({call.number, toolText(call), failed(call)});
    if (turn.number != 0) texts.turns.push_back({turn.number, turnText(turn)});
  }
  return texts;
}

// Stops at the first error; what was stored before it stays in the store.
Result<> saveRecords(const SavedTexts& texts, RecordStore& store) {
  for (const SavedText& tool : texts.tools) TRY(save(store, RecordKind::toolCall, tool.number, tool.text));
  for (const SavedText& turn : texts.turns) TRY(save(store, RecordKind::turn, turn.number, turn.text));
  return {};
}

}  // namespace tarv::compaction
