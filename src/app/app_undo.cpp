// What turns do to the project's files: kept around each turn, and put back when the user says so.
#include "engine/base/files/paths.h"
#include "engine/base/system/clock.h"
#include "engine/base/text/text.h"
#include "src/app/app.h"
#include "src/checkpoints/prompts.h"
#include "src/checkpoints/turns_file.h"
#include "src/client/child.h"
#include "src/state/updates.h"
#include "src/text/i18n.h"

namespace tarv::app {

using checkpoints::TurnCheckpoint;
using checkpoints::Turns;

namespace {

constexpr double patience_ms = 1500;  // of a prompt

// A folder that can't be resolved keeps its given name. Worker jobs, late_looks and the overlap
// checks all go by this form, so two spellings of one folder must both pass through here before
// they are compared.
std::string real_folder(const std::string& folder) {
  return fs::realPathOfFolder(folder).value_or(folder);
}

// Nesting counts both ways: a task in /p and another in /p/sub can touch the same files, whichever
// of them is asked about first.
bool overlap(const std::string& one, const std::string& other) {
  return paths::containsPath(one, other) || paths::containsPath(other, one);
}

// Calls `visit` for every tool call from that item on that can have changed files.
template <class Visit>
void each_change(const TaskState& task, std::size_t first, Visit visit) {
  for (std::size_t i = first; i < task.items.size(); i++) {
    const auto* call = std::get_if<ToolCallEntry>(&task.items[i]);
    // Kinds are ruled out, not listed, so a tool of an unfamiliar kind still counts as one that
    // may have changed files.
    if (call && !text::isOneOf(call->kind, {"read", "search", "think", "fetch"})) visit(*call);
  }
}

// The files that the agent's own tools have named as changed.
void add_edited(const TaskState& task, std::size_t first, std::vector<std::string>& out) {
  each_change(task, first, [&](const ToolCallEntry& call) {
    // A call of another kind also counts when it carries diffs; a failed one adds nothing.
    const bool edits = text::isOneOf(call.kind, {"edit", "delete", "move"}) || !call.diffs.empty();
    if (!edits || call.status == "failed") return;
    for (const ToolCallDiff& diff : call.diffs) out.push_back(diff.path);
    out.insert(out.end(), call.locations.begin(), call.locations.end());
    out.push_back(tool_call_subject(call));
  });
  // A subject need not be a path, so empty ones and those of several lines go. The filter runs
  // over the whole of `out`, including what it held before this call.
  std::erase_if(out, [](const std::string& path) { return path.empty() || path.contains('\n'); });
}

// What can no longer be undone only tells which turn came when.
Turns read_turns(const std::string& task) {
  // A list that can't be loaded counts as one without turns.
  Turns turns = checkpoints::load_turns(task).value_or(Turns());
  for (auto& [ord, turn] : turns) {
    // The turn is cut down rather than erased: with its ord and prompt mark still there,
    // find_prompts can go on matching the turns around it to their prompts.
    if (!turn.changes.empty() && !checkpoints::Store(turn).has_turn(turn.id))
      turn = {.id = turn.id, .ord = ord, .prompt = turn.prompt};
  }
  return turns;
}

// Turns that changed something show what, below their reply.
void find_undo_points(TaskState& task, const Turns& turns) {
  // Undo points are keyed by a prompt's place among the user messages, not by its index in
  // `items`; replies and tool calls in between don't count.
  std::vector<std::string> prompts;
  for (const ChatItem& item : task.items) {
    if (const auto* prompt = std::get_if<UserMessage>(&item)) prompts.push_back(prompt->text);
  }
  for (const auto& [prompt, turn] : checkpoints::find_prompts(turns, prompts)) {
    // try_emplace leaves a point that is there already as it is, such as one that turn_recorded
    // has just set.
    if (turns.at(turn).has_news()) task.undo_points.try_emplace(prompt, turn);
  }
}

}  // namespace

// Answers once the files are kept as they are; the prompt waits for that, but not for long.
ui::Channel<bool> TarvApp::capture_files(const TaskState& task, Cx& cx) {
  const ui::Channel<bool> done(cx.app());
  if (turns.starts.contains(task.id)) {  // the same prompt for another model
    done.send(true);
    return done;
  }
  TurnStart start{.capture = std::make_shared<checkpoints::Capture>(), .folder = real_folder(task.folder)};
  // Both sides note each other, since either may end first. The new start joins the map after this
  // loop, so it can't be found beside itself.
  for (auto& [id, other] : turns.starts) {
    if (!overlap(start.folder, other.folder)) continue;
    start.beside.insert(id);
    other.beside.insert(task.id);
  }
  turns.starts[task.id] = std::move(start);
  // The start has to be in the map by now: look_at_files finds it by id and answers false when it
  // is gone.
  look_at_files(task.id, done, cx);
  return done;
}

// An Undo comes first: neither the look nor the agent may find files that are half put back.
void TarvApp::look_at_files(const std::string& id, const ui::Channel<bool>& done, Cx& cx) {
  constexpr double pause_ms = 100;
  ui::Executor& executor = cx.app().executor();
  const auto start = turns.starts.find(id);
  // Checked on every try, so a prompt that was stopped or a task that was forgotten during a pause
  // gets its answer here and the waiting ends.
  if (start == turns.starts.end() || turns.stopped.contains(id)) {
    done.send(false);
    return;
  }
  const std::string& folder = start->second.folder;
  // Undo jobs count just while they are Working and their turn is still known. Those in folders
  // apart from this one don't hold the prompt up.
  const bool is_restored = std::ranges::none_of(turns.undo, [&](const auto& entry) {
    const TurnCheckpoint* turn = turns.find(entry.first.first, entry.first.second);
    return std::holds_alternative<checkpoints::Working>(entry.second) && turn && overlap(folder, turn->root);
  });
  if (!is_restored) {
    // Only the id is carried over the pause; `start` and `folder` refer into a map that may change
    // before the next try.
    executor.after(pause_ms, [&app = cx.app(), weak = cx.weak(), id, done] {
      weak.update(app, [&](TarvApp& self, Cx& cx) { self.look_at_files(id, done, cx); });
    });
    return;
  }
  const auto capture = start->second.capture;
  // The lambda holds its own copy of the folder and a share of the capture, so the start may leave
  // the map while the look is running.
  turns.workers.submit(executor, folder, [capture, folder, done, closing = turns.workers.closing()] {
    capture->open(folder, closing);
    done.send(true);
  });
  // The timer below isn't cancelled when the look ends in time, so give_up and a second answer on
  // `done` can come after a finished open.
  const auto leave = [capture, done] {
    capture->give_up();
    done.send(false);
  };
  // In a large project waiting is no use; the look goes on and tells when that changes.
  if (turns.late_looks[folder] >= 2) leave();
  executor.after(patience_ms, [&app = cx.app(), weak = cx.weak(), folder, capture, leave] {
    weak.update(app, [&](TarvApp& self, Cx&) {
      int& late = self.turns.late_looks[folder];
      // Counts the looks in a row that outlast the 1500 ms. After two late ones the third prompt
      // is answered false at once while its look goes on; one look in time sets the count back to
      // 0, and prompts wait again.
      late = capture->has_looked() ? 0 : late + 1;
    });
    leave();
  });
}

void TarvApp::record_turn(TaskState& task, Cx& cx) {
  // Taking the start out makes a second call for the same turn do nothing. The node keeps `start`
  // valid to the end of the method, and the loop over the other starts can't meet this task.
  auto node = turns.starts.extract(task.id);
  if (!node) return;
  const TurnStart& start = node.mapped();
  const std::size_t prompt = task.user_messages(task.turn_start);
  // Begins with what tasks beside this one left here when they ended before it.
  checkpoints::EndedTurn ended{.edited_beside = start.edited_beside, .ended = clock::now()};
  if (const auto* message = std::get_if<UserMessage>(&task.items[task.turn_start]))
    ended.prompt = checkpoints::prompt_mark(written_message(*message).text);
  // One call that may have changed files is enough. For a turn that was not dispatched the flag
  // stays as it was.
  if (start.dispatched) each_change(task, task.turn_start, [&](const auto&) { ended.used_tools = true; });
  // Has to come before the loop that hands `edited` on to the tasks beside this one.
  add_edited(task, task.turn_start, ended.edited);
  // These are still in memory, so their edits are read straight from their items, from the first
  // one on. A path may also have come through edited_beside, so the list can hold it twice.
  for (const std::string& id : start.beside) {
    if (const TaskState* other = work.task(id)) add_edited(*other, 0, ended.edited_beside);
  }
  // This task may have left the memory when those beside it end.
  for (auto& [id, other] : turns.starts) {
    if (other.beside.contains(task.id))
      other.edited_beside.insert(other.edited_beside.end(), ended.edited.begin(), ended.edited.end());
  }
  turns.workers.submit(
      cx.app().executor(), start.folder,
      [&app = cx.app(), weak = cx.weak(), id = task.id, engine = task.engine, prompt, capture = start.capture,
       ended = std::move(ended), dispatched = start.dispatched, closing = turns.workers.closing()] {
        if (closing.cancelled()) shutdown_engines();  // what they still do belongs to the turn
        // The capture is closed for a turn that was not dispatched as well; its result is then
        // dropped, and neither the list nor the view hears of it.
        const TurnCheckpoint turn = capture->close(ended);
        if (!dispatched) return;
        (void)checkpoints::add_turn(id, turn);
        // Tasks and checkpoints are changed on the app's side, so the worker posts the finished
        // turn there instead of touching them.
        app.executor().post([&app, weak, id, engine, prompt, turn] {
          weak.update(app, [&](TarvApp& self, Cx& cx) { self.turn_recorded(id, engine, prompt, turn, cx); });
        });
      });
}

void TarvApp::turn_recorded(const std::string& id, const Engine& engine, std::size_t prompt,
                            TurnCheckpoint turn, Cx& cx) {
  TaskState* task = work.task(id);
  if (!task) return;  // its list has the turn
  // Behind the look of a prompt that waits already.
  if (!turn.changes.empty())
    turns.workers.submit(cx.app().executor(), real_folder(task->folder),
                         [store = checkpoints::Store(turn), closing = turns.workers.closing()] {
                           // Pruning can wait for another turn, so it doesn't hold up closing.
                           if (!closing.cancelled()) checkpoints::prune(store);
                         });
  Turns& recorded = turns.checkpoints[id];
  // Both are read before the move below empties `turn`.
  const std::uint64_t ord = turn.ord;
  const bool has_news = turn.has_news();
  recorded[ord] = std::move(turn);
  // `prompt` was counted in the items of the former engine and may not fit the ones loaded since,
  // so the turns are matched to the prompts by their marks again.
  if (task->engine != engine) {  // it was loaded again meanwhile
    find_undo_points(*task, recorded);
  } else if (has_news) {
    task->undo_points[prompt] = ord;
  }
  cx.notify();
}

void TarvApp::load_checkpoints(const std::string& id, Cx& cx) {
  ui::start_task(cx, [&app = cx.app(), weak = cx.weak(), id]() -> ui::Task<> {
    const auto read = [id] { return read_turns(id); };
    Turns saved = co_await ui::run_in_background(app, read);
    weak.update(app, [&](TarvApp& self, Cx& cx) {
      // Looked up again, as the task may have been closed while the file was read.
      TaskState* task = self.work.task(id);
      if (!task || saved.empty()) return;
      Turns& known = self.turns.checkpoints[id];
      // merge keeps the entries that `known` already has. If turn 7 was recorded or undone during
      // the read, the one in memory stays and the older one from the file is left behind in
      // `saved`.
      known.merge(saved);
      find_undo_points(*task, known);
      cx.notify();
    });
  }).detach();
}

// Undoes or redoes a turn on a worker, with its state in turns.undo under task and ord: Working
// while the job runs, afterwards a message, a Conflict or, after a plain success, no entry.
void TarvApp::undo_turn(const std::string& id, std::uint64_t ord, checkpoints::UndoMode mode, Cx& cx) {
  const TurnCheckpoint* turn = turns.find(id, ord);
  const std::pair key(id, ord);
  const auto state = turns.undo.find(key);
  if (!turn || (state != turns.undo.end() && std::holds_alternative<checkpoints::Working>(state->second)))
    return;
  cx.notify();
  // An agent at work in an overlapping folder could write to the very files being put back. This
  // covers running tasks other than the turn's own.
  const bool is_busy = std::ranges::any_of(work.tasks, [&](const auto& entry) {
    return entry.second.running && overlap(real_folder(entry.second.folder), turn->root);
  });
  if (is_busy) {
    turns.undo[key] = i18n::tr("A task is running in this folder. Try again when it finishes.");
    return;
  }
  checkpoints::Conflict agreed;
  // What the user agrees to is the conflict that an earlier try stored. It is copied here because
  // Working takes its place below; any other mode goes on with an empty one.
  if (mode == checkpoints::UndoMode::all && state != turns.undo.end()) {
    const auto* asked = std::get_if<checkpoints::Conflict>(&state->second);
    if (asked) agreed = *asked;
  }
  // From here until turn_undone replaces it, this also holds back new prompts in overlapping
  // folders, which look_at_files tries again every 100 ms.
  turns.undo[key] = checkpoints::Working();
  const TaskState* task = work.task(id);
  turns.workers.submit(
      cx.app().executor(), task ? real_folder(task->folder) : turn->root,
      [&app = cx.app(), weak = cx.weak(), id, ord, turn = *turn, mode, agreed = std::move(agreed)] {
        auto outcome = checkpoints::undo_or_redo(id, turn, mode, agreed);
        app.executor().post([&app, weak, id, ord, outcome = std::move(outcome)] {
          weak.update(app, [&](TarvApp& self, Cx& cx) { self.turn_undone(id, ord, outcome, cx); });
        });
      });
}

void TarvApp::turn_undone(const std::string& id, std::uint64_t ord,
                          std::expected<checkpoints::Undone, checkpoints::UndoState> outcome, Cx& cx) {
  const std::pair key(id, ord);
  cx.notify();
  if (!outcome) {
    // Replaces Working, so a failed try, too, lets waiting prompts go on and the user try again.
    turns.undo[key] = std::move(outcome.error());
    return;
  }
  turns.undo.erase(key);
  if (std::string message = outcome->message(); !message.empty()) turns.undo[key] = std::move(message);
  // The task may have been forgotten during the job; without this check operator[] would bring
  // back an empty turn.
  if (turns.find(id, ord)) {
    TurnCheckpoint& turn = turns.checkpoints[id][ord];
    turn.changes = std::move(outcome->turn.changes);
    turn.undone = std::move(outcome->turn.undone);
  }
  sync_project_state(cx);
}

void TarvApp::agent_was_told(const TaskState& task, Cx& cx) {
  // Taken out, so what the agent was told is noted once and not again with the next prompt.
  const auto node = turns.told.extract(task.id);
  if (!node) return;
  checkpoints::note_told(turns.checkpoints[task.id], node.mapped());
  // The same change is applied to the stored turns, rather than memory's copy being written over
  // them.
  cx.app().executor().in_background([id = task.id, told = node.mapped()] {
    (void)checkpoints::change_turns(id, [&](Turns& turns) { checkpoints::note_told(turns, told); });
  });
}

void TarvApp::forget_checkpoints(const std::string& id, Cx& cx) {
  const TaskState* task = work.task(id);
  const ThreadEntry* entry = work.listed(id);
  const std::string folder = task ? task->folder : entry ? entry->workspace : "";
  // A look that still waits for an undo then answers false, and record_turn finds nothing to
  // record for this task.
  turns.starts.erase(id);
  turns.told.erase(id);
  turns.checkpoints.erase(id);
  std::erase_if(turns.undo, [&](const auto& each) { return each.first.first == id; });
  // After what is still being recorded.
  turns.workers.submit(cx.app().executor(), real_folder(folder), [id] { checkpoints::forget_task(id); });
}

// A folder that is known, or that is asked for while the workers are busy, is skipped and not
// queued; it takes a later call to warm it.
void TarvApp::warm_checkpoints(const std::string& folder, Cx& cx) {
  const std::string real = real_folder(folder);
  // Large projects keep the disk busy for a while: one at a time.
  if (turns.workers.know(real) || !turns.workers.are_idle()) return;
  turns.workers.submit(cx.app().executor(), real,
                       [real, closing = turns.workers.closing()] { checkpoints::warm(real, closing); });
}

}  // namespace tarv::app
