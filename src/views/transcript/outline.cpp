/*
 * Turns a task's flat list of items into the rows that a transcript draws. outline_of picks the
 * item to start from, joins neighbouring tool calls of one kind into rows, then goes from prompt
 * to prompt and folds the work of a turn that is over. Rows hold indices into task.items, not the
 * items, so an outline fits just the task state it was made from.
 */
#include "src/views/transcript/outline.h"

#include "engine/base/text/text.h"
#include "src/state/updates.h"
#include "src/ui/unicode.h"
#include "src/views/transcript/tool_words.h"

namespace tarv::views {

using app::TaskState;
using app::ToolCallEntry;

namespace {

template <class T>
const T* single(const TaskState& task, const Row& row) {
  // Null for groups, and for `work` and `undo` rows too: their index is the prompt's, and without
  // the kind test they would pass for user messages.
  return row.kind == Row::Kind::item ? std::get_if<T>(&task.items[row.items.front()]) : nullptr;
}

// The first item to show; the prompts before it are counted.
std::size_t first_shown(const TaskState& task, std::size_t turns, std::size_t& hidden) {
  std::size_t first = task.items.size();
  for (std::size_t left = std::max<std::size_t>(turns, 1); left > 0 && first > 0;) {
    if (std::holds_alternative<app::UserMessage>(task.items[--first])) left--;
  }
  hidden = task.user_messages(first);
  // With no prompt hidden, what stands before the first prompt shows as well: for a notice, a
  // prompt and a reply with one turn asked for, the loop stops at 1 but 0 is returned.
  return hidden == 0 ? 0 : first;
}

bool has_nothing_to_say(const ToolCallEntry& call) {
  return call.name != "computer_use" && !text::isOneOf(call.status, {"in_progress", "pending", "failed"}) &&
         ui::trim_white_space(app::tool_call_subject(call)).empty() &&
         ui::trim_white_space(call.text).empty() && call.diffs.empty();
}

Row::Kind kind_of(const ToolCallEntry& call) {
  if (call.kind == "read" || call.kind == "search") return Row::Kind::explore;
  const bool is_activity = (call.kind == "execute" || call.kind == "other") && call.diffs.empty();
  return is_activity && !is_agent_call(call) ? Row::Kind::activity : Row::Kind::item;
}

std::vector<Row> group(const TaskState& task, std::size_t first) {
  std::vector<Row> rows;
  for (std::size_t i = first; i < task.items.size(); i++) {
    const auto* call = std::get_if<ToolCallEntry>(&task.items[i]);
    // A skipped call doesn't end a run: the calls before and after it can still join.
    if (call && has_nothing_to_say(*call)) continue;
    const Row::Kind kind = call ? kind_of(*call) : Row::Kind::item;
    if (kind != Row::Kind::item && !rows.empty() && rows.back().kind == kind) {
      rows.back().items.push_back(i);
    } else {
      rows.push_back({.kind = kind, .items = {i}});
    }
  }
  return rows;
}

std::uint64_t thinking_time(const TaskState& task, std::span<const Row> rows) {
  std::uint64_t seconds = 0;
  for (const Row& row : rows) {
    if (const auto* thought = single<app::Thought>(task, row)) seconds += thought->seconds;
  }
  return seconds;
}

// Adds a finished turn: its work in one row, the reply, and whatever went wrong at the end.
void fold_turn(const TaskState& task, std::size_t prompt, std::size_t ordinal, std::span<Row> turn,
               std::vector<Row>& out) {
  const auto is_message = [&](const Row& row) {
    return single<app::ErrorItem>(task, row) || single<app::NoticeItem>(task, row);
  };
  std::size_t reply = turn.size();
  while (reply > 0 && !single<app::AgentMessage>(task, turn[reply - 1])) reply--;
  const bool has_reply = reply > 0;
  if (has_reply) {
    reply--;
  } else {
    // Without a reply the work ends before the trailing errors and notices, which stay in sight:
    // for a command followed by an error, `reply` becomes 1 and the error stands below the fold.
    for (reply = turn.size(); reply > 0 && is_message(turn[reply - 1]);) reply--;
  }
  const std::span<Row> work = turn.first(reply);
  const bool has_work = std::ranges::any_of(work, [&](const Row& row) {
    return !single<app::AgentMessage>(task, row) && !single<app::ErrorItem>(task, row);
  });
  const auto recorded = task.turn_secs.find(ordinal);
  const bool is_recorded = recorded != task.turn_secs.end();
  if (has_work || (has_reply && is_recorded)) {
    Row fold{.kind = Row::Kind::work, .items = {prompt}};
    // Has to come before the moves below, since thinking_time reads rows that a move leaves
    // without their items. A recorded 0 becomes 1 if there is no work, as 0 means not known.
    fold.seconds =
        is_recorded ? std::max<std::uint64_t>(recorded->second, has_work ? 0 : 1) : thinking_time(task, work);
    if (has_work) {
      std::ranges::move(work, std::back_inserter(fold.work));
      turn = turn.subspan(reply);
    }
    // Without work, earlier replies stand above the line.
    if (!has_work) {
      std::ranges::move(work, std::back_inserter(out));
      turn = turn.subspan(reply);
    }
    out.push_back(std::move(fold));
  }
  if (!turn.empty()) turn.back().is_last = true;
  std::ranges::move(turn, std::back_inserter(out));
}

}  // namespace

Outline outline_of(const TaskState& task, std::size_t turns) {
  Outline out;
  const std::size_t first = first_shown(task, turns, out.hidden);
  std::vector<Row> rows = group(task, first);
  const auto is_prompt = [&](const Row& row) { return single<app::UserMessage>(task, row) != nullptr; };
  auto at = rows.begin();
  for (; at != rows.end() && !is_prompt(*at); ++at) out.rows.push_back(std::move(*at));
  // Counts the hidden prompts too, as turn_secs and undo_points are looked up by a prompt's place
  // in the whole task: with 5 prompts and 2 shown, 3 and 4.
  for (std::size_t ordinal = out.hidden; at != rows.end(); ordinal++) {
    const auto end = std::find_if(at + 1, rows.end(), is_prompt);
    // Read before the next line moves the row away.
    const std::size_t prompt = at->items.front();
    out.rows.push_back(std::move(*at));
    if (end == rows.end() && task.running) {
      std::move(at + 1, end, std::back_inserter(out.rows));
    } else {
      fold_turn(task, prompt, ordinal, {at + 1, end}, out.rows);
      if (task.undo_points.contains(ordinal))
        out.rows.push_back({.kind = Row::Kind::undo, .items = {prompt}});
    }
    at = end;
  }
  return out;
}

// Groups, folded work, undo rows, thoughts and notices fall through to "tool".
std::string_view role_of(const TaskState& task, const Row& row) {
  if (single<app::UserMessage>(task, row)) return "user";
  if (single<app::AgentMessage>(task, row) || single<app::ErrorItem>(task, row)) return "agent";
  return single<app::PlanItem>(task, row) ? "plan" : "tool";
}

// The order of the tests decides: a prompt below takes 20 whatever its neighbour above is, but 0
// at the top.
float space_between(std::string_view above, std::string_view below) {
  if (above.empty()) return 0;
  if (below == "user") return 20;
  if (above == "user") return 14;
  if (above == "tool" && below == "tool") return 3;
  const bool is_work = (above == "agent" && below == "tool") || (above == "tool" && below == "agent");
  return is_work ? 8 : 10;
}

}  // namespace tarv::views
