/*
 * Merges the notes on one batch of turns into the state left before it. makeState copies the
 * earlier state, adds the turns with their notes and tool lines, counts the skills and MCP tools
 * used, appends the new entries and then has faultIn check the whole. The order matters: the
 * highest IDs are taken once the entries are in, and the check comes last, so broken numbering
 * ends in InvalidCheckpoint instead of being handed on.
 */
#include "engine/compaction/notes/new_state.h"

#include <fmt/format.h>

#include <unordered_set>

#include "engine/base/json/json.h"
#include "engine/base/system/trace.h"

namespace tarv::compaction {
namespace {

// A turn carried over from an earlier state keeps the work already noted, with the new note on the
// next line; without a new note the old work stands alone. The turn in progress is looked up under
// number 0.
std::string workOf(const TurnWork& turn, const std::vector<Note>& notes) {
  const auto note = std::ranges::find(notes, turn.number, &Note::number);
  std::string work = turn.continues ? turn.continues->work : "";
  if (note == notes.end()) return work;
  return work + (work.empty() ? "" : "\n") + note->text;
}

// The skill or MCP tool that a call used; nothing for our own tools.
std::optional<UsedCapability> capabilityOf(const TurnPart& call, std::string_view capabilityTool) {
  constexpr std::string_view mcp = "mcp_";
  const std::string& tool = call.toolName;
  if (tool.starts_with(mcp) && tool != "mcp_features" && tool != "mcp_select_tool")
    return UsedCapability{.mcp = true, .name = tool};
  if (tool != capabilityTool && tool != "skill" && tool != "mcp_features") return std::nullopt;
  // Arguments that don't parse count as an empty object. The name then comes out empty and the
  // call is not counted, except for mcp_features, whose name starts with fixed text.
  const json::Value arguments = json::parseObject(call.text).value_or(json::Object());
  const auto text = [&](std::string_view key) { return std::string(json::textMember(arguments, key)); };
  if (tool == "mcp_features")
    return UsedCapability{.mcp = true,
                          .name = fmt::format("mcp_features {} {}", text("server"), text("action"))};
  // With `run`, the capability tool reaches a tool by name, and just MCP names count; without it,
  // `open` gives the name, unless that is an MCP one.
  if (tool == capabilityTool && json::stringMember(arguments, "run")) {
    if (!text("run").starts_with(mcp)) return std::nullopt;
    return UsedCapability{.mcp = true, .name = text("run")};
  }
  std::string name = text(tool == "skill" ? "location" : "open");
  if (name.empty() || (tool != "skill" && name.starts_with(mcp))) return std::nullopt;
  if (const std::string resource = text("resource"); !resource.empty()) name += " " + resource;
  return UsedCapability{.name = std::move(name)};
}

void countCapabilities(std::vector<UsedCapability>& used, const TurnWork& turn,
                       std::string_view capabilityTool) {
  for (const CallWork& call : turn.calls) {
    auto one = call.call ? capabilityOf(*call.call, capabilityTool) : std::nullopt;
    if (!one) continue;
    // A skill and an MCP tool may share a name, so both fields must match. For uses at T4 and T9,
    // one record keeps firstTool 4 and moves lastTool to 9.
    const auto known = std::ranges::find_if(
        used, [&](const UsedCapability& other) { return other.mcp == one->mcp && other.name == one->name; });
    if (known != used.end()) {
      ++known->calls;
      known->lastTool = call.number;
    } else {
      one->firstTool = one->lastTool = call.number;
      used.push_back(std::move(*one));
    }
  }
}

// The model relies on these numbers; a state that an earlier version left may be damaged.
std::string_view faultIn(const State& state) {
  std::unordered_set<std::string_view> ids;
  for (const NoteEntry& entry : state.entries) {
    if (!entryNumber(entry.id)) return "an entry has a malformed ID";
    if (!entry.text.starts_with(entry.id)) return "an entry does not start with its ID";
    if (!ids.insert(entry.id).second) return "two entries share an ID";
  }
  // `tool` lives outside the lambda, so the rise is checked across turns and on into the open one:
  // after T5 in one turn, T5 or T4 in the next is a fault. std::exchange hands back the old number
  // while it stores the new one.
  std::uint64_t turn = 0, tool = 0;
  const auto rises = [&](const std::vector<ToolLine>& lines) {
    return std::ranges::all_of(
        lines, [&](const ToolLine& line) { return line.number > std::exchange(tool, line.number); });
  };
  for (const SavedTurn& one : state.turns) {
    if (one.number != 0 && one.number <= std::exchange(turn, one.number))
      return "the turns are not numbered in order";
    if (!rises(one.tools)) return "the tool lines are out of order";
  }
  if (state.open && !rises(state.open->tools)) return "the tool lines are out of order";
  return tool > state.toolCount ? "a tool line is past the last tool call" : "";
}

}  // namespace

Result<State> makeState(const Batch& batch, Notes notes, std::uint64_t lastPart,
                        std::string_view capabilityTool) {
  State state = batch.earlier;
  // The old open turn is dropped here; if the batch goes on with it, workOf brings its work back
  // through `continues`.
  state.open.reset();
  // Once a batch was not saved, later ones can't turn this back to true.
  state.saved = state.saved && batch.saved;
  for (const TurnWork& turn : batch.turns) {
    countCapabilities(state.used, turn, capabilityTool);
    state.toolCount = std::max(state.toolCount, turn.calls.empty() ? 0 : turn.calls.back().number);
    if (turn.number == 0) {
      state.open = OpenTurn{.users = turn.users,
                            .work = workOf(turn, notes.turns),
                            .text = lastPart != 0 ? std::string(partialNotice) : "",
                            .lastPart = lastPart,
                            .firstTool = turn.firstTool,
                            .lastTool = turn.lastTool,
                            .tools = toolLines(turn, notes.tools)};
      continue;
    }
    state.turnCount = turn.number;
    state.turns.push_back({.number = turn.number,
                           .users = turn.users,
                           .work = workOf(turn, notes.turns),
                           .final = turn.final ? turn.final->text : "",
                           .firstTool = turn.firstTool,
                           .lastTool = turn.lastTool,
                           .tools = toolLines(turn, notes.tools)});
  }
  std::ranges::move(notes.entries, std::back_inserter(state.entries));
  state.highest = highestIds(state.entries, state.highest);
  // With a ledger the text for the older conversation must be replaced; the ledger's own summary
  // steps in when the notes bring none.
  if (batch.ledger) state.earlier = notes.earlier.empty() ? batch.ledger->summary : std::move(notes.earlier);
  if (const std::string_view fault = faultIn(state); !fault.empty()) {
    log::trace("context_compaction", "compaction output has the wrong shape and is not saved: {}", fault);
    return fail(Error::InvalidCheckpoint);
  }
  return state;
}

}  // namespace tarv::compaction
