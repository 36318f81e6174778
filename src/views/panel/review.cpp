// The changed files: each with its counts, and its diff when it is opened.
#include "engine/base/files/files.h"
#include "native/paths.h"
#include "src/state/file_changes.h"
#include "src/text/i18n.h"
#include "src/views/panel/parts.h"
#include "src/views/transcript/parts.h"

namespace tarv::views {

using namespace ui;
using app::ReviewEntry;
using app::ReviewState;
using app::TarvApp;
using i18n::tr;

namespace {

// Reduces a patch to its changed lines, keeping the sign apart from the text; context lines and
// "@@" lines fall away. "-int a;\n+int b;\n" becomes {'-', "int a;"} and {'+', "int b;"}. An empty
// patch gives an empty list.
std::vector<diff::DiffLine> patch_lines(std::string_view patch) {
  std::vector<diff::DiffLine> lines;
  while (!patch.empty()) {
    // Takes one line off the front of patch, which is what brings the loop to its end.
    const std::string_view line = text::next(patch, '\n');
    if (line.starts_with('+') || line.starts_with('-'))
      lines.push_back({line[0], std::string(line.substr(1))});
  }
  return lines;
}

// Merges two sources into one list: the changes read from the task's items come first, then those
// the project reports for paths the task didn't touch. Without a task the list holds the project's
// changes alone.
std::vector<ReviewEntry> collect(const TarvApp& app, const app::TaskState* task) {
  std::vector<ReviewEntry> entries;
  const std::string folder = app.work.active_folder();
  static const std::vector<ProjectChange> unknown;
  // The project state may still describe another folder; its changes then count as unknown, or
  // they would be listed under the wrong folder. The static empty vector gives the reference
  // something to bind to without a copy.
  const std::vector<ProjectChange>& changes = app.project.folder == folder ? app.project.changes : unknown;
  if (task) {
    for (app::FileChange& change : app::collect_file_changes(task->items, folder)) {
      ReviewEntry entry{.path = std::move(change.path),
                        .lines = std::move(change.lines),
                        .added = change.added,
                        .removed = change.removed,
                        .running = change.running,
                        .failed = change.failed,
                        .deleted = change.deleted};
      // Searches by entry.path, since change.path has been moved from by now.
      const auto known = std::ranges::find(changes, entry.path, &ProjectChange::path);
      // A task's change that carries no lines borrows them from the project's patch. Its counts
      // stay those of the task.
      if (entry.lines.empty() && known != changes.end()) entry.lines = patch_lines(known->patch);
      entries.push_back(std::move(entry));
    }
  }
  // Marks where the task's entries end. The loop below appends to the same vector, but a project
  // change has to be compared with the task's entries alone.
  const std::size_t of_task = entries.size();
  for (const ProjectChange& change : changes) {
    // Computed anew on each pass, because push_back may reallocate the vector and invalidate
    // earlier iterators.
    const auto end = entries.begin() + static_cast<std::ptrdiff_t>(of_task);
    if (std::find_if(entries.begin(), end, [&](const ReviewEntry& e) { return e.path == change.path; }) !=
        end)
      continue;
    // Running and failed keep their defaults here, as the project knows nothing of the task's
    // calls.
    entries.push_back({.path = change.path,
                       .lines = patch_lines(change.patch),
                       .added = change.added,
                       .removed = change.removed,
                       .deleted = change.status.contains('D')});
  }
  return entries;
}

// One kept file is named by its path, several are just counted: three give "3 files".
std::string label_of_kept(const std::vector<std::string>& kept) {
  return i18n::tr_args("{file} has changed meanwhile and was kept.",
                       {{"file", kept.size() == 1 ? kept[0] : std::to_string(kept.size()) + " files"}});
}

// Tells whether the pending question is about this path in the folder that is open now. An empty
// path stands for the summary's button, which covers the whole list. After a switch to another
// folder the question no longer matches, so a click there asks anew.
bool asks_to_revert(const TarvApp& app, const std::string& path) {
  const std::optional<ReviewState::Undo>& undo = app.panel.review.undo;
  return undo && undo->path == path && undo->folder == app.work.active_folder();
}

// Carries out the undo that was asked about. The pending question must exist, since it is
// dereferenced unchecked; ask_to_revert makes sure of that through asks_to_revert.
void revert(TarvApp& app, Cx& cx) {
  // Takes the question out before the work starts, so that another click during the work asks
  // again instead of reverting a second time.
  const ReviewState::Undo undo = *std::exchange(app.panel.review.undo, std::nullopt);
  // Folder and files are copied into the task because it outlives this call, and the view is held
  // weakly because it may be gone when the result arrives.
  start_task(cx, [&app = cx.app(), weak = cx.weak(), folder = undo.folder, files = undo.files]() -> Task<> {
    // Hands over the stamps taken at the first click, not fresh ones: they are what shows that a
    // file has changed since the question. Such files come back in the result as kept.
    const auto act = [folder, files] { return project::revert_files(folder, files); };
    const Outcome<std::vector<std::string>> kept = co_await run_in_background(app, act);
    weak.update(app, [&](TarvApp& self, Cx& cx) {
      if (!kept) self.show_notice(kept.error(), cx);
      if (kept && !kept->empty()) self.show_notice(label_of_kept(*kept), cx);
      // Drops the cached diffs so that opened files ask for theirs again, then has the project
      // state read anew. Both happen after an error too.
      self.panel.review.diffs.clear();
      self.sync_project_state(cx);
    });
  }).detach();
  // Redraws at once with the question gone; the outcome follows when the background work is done.
  cx.notify();
}

// The first click asks; what the files look like then is what the second may throw away.
void ask_to_revert(TarvApp& app, const std::string& path, Cx& cx) {
  // A second click on the same path in the same folder is the confirmation.
  if (asks_to_revert(app, path)) return revert(app, cx);
  // The folder is fixed at the click, so the question belongs to it even if another one is opened
  // while the files are looked up.
  start_task(cx, [&app = cx.app(), weak = cx.weak(), path, folder = app.work.active_folder()]() -> Task<> {
    const auto look = [folder, path] { return project::revertible_files(folder, path); };
    std::vector<project::FileStamp> files = co_await run_in_background(app, look);
    weak.update(app, [&](TarvApp& self, Cx& cx) {
      if (files.empty()) return self.show_notice(tr("There is nothing to undo in files that git knows."), cx);
      // There is one slot for the question, so asking about a second file withdraws the first
      // one's.
      self.panel.review.undo = ReviewState::Undo{folder, path, std::move(files)};
      cx.notify();
    });
  }).detach();
}

// The button has two faces: "Undo" in plain colours, and "Undo?" in the danger colour while its
// own question is pending. The click goes to ask_to_revert in both cases, which decides whether to
// ask or to act.
Element undo_button(const Id& id, const TarvApp& app, const std::string& path, Cx& cx) {
  const Theme& theme = theme_of(cx);
  const bool asks = asks_to_revert(app, path);
  return Box(id)
      .row()
      .fixed()
      .height(24)
      .padding_x(9)
      .pill()
      .align(Align::center)
      .font_size(11.5F)
      .cursor(Cursor::pointer)
      .fill(asks ? theme.danger.with_alpha(0.14F) : theme.overlay_1)
      .color(asks ? theme.danger : theme.text)
      .hover_style({.fill = asks ? theme.danger.with_alpha(0.22F) : theme.overlay_2})
      .on_click(own_click(cx, [path](TarvApp& app, Cx& cx) { ask_to_revert(app, path, cx); }))
      .child(asks ? tr("Undo?") : tr("Undo"));
}

Element commit_form(const TarvApp& app, Cx& cx) {
  const Theme& theme = theme_of(cx);
  // A message of white space alone counts as none. This sets just the look of the button; the
  // click is wired either way.
  const bool ready = !trim_white_space(app.project.commit_input.read().content()).empty();
  Box commit("rv-commit");
  commit.row().height(32).padding_x(14).fixed().pill().center().font_size(12).font_weight(500);
  commit.cursor(Cursor::pointer).on_click(cx.listener(&TarvApp::commit_changes)).child(tr("Commit"));
  if (ready) {
    commit.fill(theme.accent_2).color(theme.on_accent).hover_style({.opacity = 0.88F});
  } else {
    commit.fill(theme.surface_4).color(theme.text_5);
    commit.hover_style({.fill = theme.overlay_1, .color = theme.text_4});
  }
  return Box()
      .row()
      .fixed()
      .align(Align::center)
      .gap(6)
      .padding({0, 12, 10, 12})
      .child(text_field(app.project.commit_input, cx)
                 .fill_rest()
                 .height(32)
                 .pill()
                 .padding_x(12)
                 .font_size(12.5F))
      .child(commit);
}

// Draws the line above the list: the file being edited while there is one, otherwise how many
// files were edited, followed by the counts and the undo for the whole list.
Element summary(TarvApp& app, const std::vector<ReviewEntry>& entries, Cx& cx) {
  const Theme& theme = theme_of(cx);
  const ReviewEntry* live = nullptr;
  for (const ReviewEntry& entry : entries) {
    // Goes on after a match, so with several running entries the last one is named.
    if (entry.running) live = &entry;
  }
  // Asks review_entries again, which finds its key unchanged within the same draw and leaves the
  // list alone, so the entries passed in stay valid.
  const auto [files, added, removed] = count_changes(app);
  Box out;
  out.row().fixed().height(34).align(Align::center).gap(8).padding({0, 16, 10, 16}).font_size(12.5F);
  if (live) {
    out.child(Box()
                  .row()
                  .fill_rest()
                  .gap(6)
                  .align(Align::center)
                  .child(spinning("ed-spin", icon("loading", 12, theme.text_4)))
                  .child(pulsing("ed-live",
                                 Box()
                                     .one_line()
                                     .color(theme.text)
                                     .child(i18n::tr_args("Editing {file}",
                                                          {{"file", name_and_folder(live->path).first}})))));
  } else {
    const std::string count = std::to_string(files);
    // Without files the title is empty, but its box is still added.
    const std::string title = files == 0   ? ""
                              : files == 1 ? tr("1 file edited")
                                           : i18n::tr_args("{n} files edited", {{"n", count}});
    out.child(Box().fill_rest().one_line().color(theme.text_4).child(title));
  }
  // The empty path makes this the undo for the whole list. Without counted lines neither the
  // counts nor the button appear.
  if (added + removed > 0)
    out.child(line_counts(added, removed, theme).font_size(12).font_weight(500))
        .child(undo_button("rv-undo", app, "", cx));
  return out;
}

// Asks git when nobody has yet. The key changes with the file, so that a diff is never old.
std::shared_ptr<const project::FileDiff> diff_of(TarvApp& app, const ReviewEntry& entry, Cx& cx) {
  constexpr std::size_t most = 300;
  std::map<std::string, std::shared_ptr<const project::FileDiff>>& diffs = app.panel.review.diffs;
  const std::string folder = app.work.active_folder();
  // A file that can't be looked up, such as a deleted one, enters the key with time 0.
  const auto info = fs::statTarget(fs::here, paths::resolve({folder, entry.path}));
  // Folder, path, time of change and both counts, as in "/work|src/a.cpp|1700|3|1". Saving the
  // file or a new count leads to a new key, and the old entry is simply not found any more.
  const std::string key = folder + "|" + entry.path + "|" + std::to_string(info ? info->modifiedNs : 0) +
                          "|" + std::to_string(entry.added) + "|" + std::to_string(entry.removed);
  if (const auto found = diffs.find(key); found != diffs.end()) return found->second;
  // Outdated keys would pile up, so the whole map is emptied once it holds more than 300. Diffs
  // still on show are asked for again at the next draw.
  if (diffs.size() > most) diffs.clear();
  // The null entry marks the question as under way. Later draws find it and return null; without
  // it each draw would start another task.
  diffs[key] = nullptr;
  start_task(
      cx,
      [&app = cx.app(), weak = cx.weak(), folder, key, path = entry.path, lines = entry.lines]() -> Task<> {
        const auto ask = [folder, path, lines] {
          return std::make_shared<const project::FileDiff>(project::file_diff(folder, path, lines));
        };
        std::shared_ptr<const project::FileDiff> diff = co_await run_in_background(app, ask);
        weak.update(app, [&](TarvApp& self, Cx& cx) {
          // Stored under the key it was asked with, followed by a redraw that finds it. If the map
          // was emptied meanwhile, this puts the entry back.
          self.panel.review.diffs[key] = std::move(diff);
          cx.notify();
        });
      })
      .detach();
  // Until the answer is there, blocks_of shows the header alone.
  return nullptr;
}

// Draws one row of a diff. An '@' row is a caption between the parts, without number or sign; the
// others show a line number, the sign and the coloured code.
Element diff_row(const project::DiffRow& row, const Theme& theme) {
  if (row.kind == '@')
    return Box()
        .height(22)
        .padding({4, 0, 0, 52})
        .font_size(11)
        .color(theme.text_5)
        .one_line()
        .child(row.text);
  const bool added = row.kind == '+', removed = row.kind == '-';
  // A removed line exists just in the old file and takes its number from there; added and
  // unchanged lines take the new file's. A number of 0 is left blank.
  const std::uint32_t number = removed ? row.old_line : row.new_line;
  const Color sign = added ? added_color(theme) : removed ? theme.danger : theme.text_4;
  Box out;
  out.row().height(18).gap(6);
  if (added || removed) out.fill(sign.with_alpha(0.13F));
  return out
      .child(Box()
                 .width(34)
                 .fixed()
                 .text_align(TextAlign::right)
                 .color(theme.text_5)
                 .child(number > 0 ? std::to_string(number) : ""))
      .child(Box().width(8).fixed().color(sign).child(std::string(1, row.kind)))
      .child(Box().fill_rest().clip().child(code_line(row.text, row.tokens, theme)));
}

// Draws a file's header, whose click opens or closes the diff. The position in the list makes the
// ids of the header and its parts distinct from those of other files.
Element file_header(const TarvApp& app, const ReviewEntry& entry, std::size_t at, Cx& cx) {
  const Theme& theme = theme_of(cx);
  const std::string number = std::to_string(at), group = "rfg-" + number;
  // What is open is remembered by path, so it survives a rebuild of the entries.
  const bool open = app.panel.review.open.contains(entry.path);
  const auto [name, folder] = name_and_folder(entry.path);
  // Failed goes before deleted, and deleted before open: a deleted file whose diff is open stays
  // grey.
  const Color color = entry.failed    ? theme.danger
                      : entry.deleted ? theme.text_5
                      : open          ? theme.accent_2
                                      : theme.text;
  Box header("rfh-" + number);
  header.row()
      .height(30)
      .padding_x(8)
      .gap(8)
      .align(Align::center)
      .corner_radius(8)
      .cursor(Cursor::pointer)
      .hover_group(group)
      .hover_style({.fill = theme.overlay_1})
      .on_click(cx.listener([path = entry.path](TarvApp& app) {
        std::set<std::string>& shown = app.panel.review.open;
        // Toggles: erase returns 0 when the path wasn't open, and then it is added.
        if (shown.erase(path) == 0) shown.insert(path);
      }));
  if (entry.running) header.child(spinning("rfs-" + number, icon("loading", 12, theme.text_4)));
  const TextRun run{.length = name.size(), .strikethrough = entry.deleted};
  header.child(
      Box()
          .row()
          .fill_rest()
          .gap(6)
          .align(Align::baseline)
          .child(Box().font_size(12.5F).color(color).one_line().child(StyledText(name, {run})))
          .child(Box().shrink(4).min_width(0).font_size(11.5F).color(theme.text_5).one_line().child(folder)));
  const std::string path = paths::resolve({app.work.active_folder(), entry.path});
  const bool asks = asks_to_revert(app, entry.path);
  // Shown while the pointer is on the header, but a pending question stays visible after the
  // pointer has left.
  header.child(undo_button("rfu-" + number, app, entry.path, cx)
                   .hidden(!asks)
                   .group_hover_style(group, {.hidden = false}));
  header.child(
      Box("rfv-" + number)
          .fixed()
          .font_size(11.5F)
          .color(theme.text_4)
          .cursor(Cursor::pointer)
          .hover_style({.color = theme.accent_2})
          .hidden()
          .group_hover_style(group, {.hidden = false})
          .on_click(own_click(cx, [path](TarvApp& app, Cx& cx) { app.open_file_in_panel(path, cx); }))
          .child(tr("Open")));
  if (entry.added + entry.removed > 0)
    header.child(line_counts(entry.added, entry.removed, theme).font_family(Family::mono).font_size(11.5F));
  return header;
}

// The list's blocks: a file's header, then the rows of its diff.
struct Block {
  // Index into the review's entries; block_element uses it unchecked.
  std::size_t entry = 0;
  std::shared_ptr<const project::FileDiff> diff;  // null for a header
  std::size_t row = 0;                            // the one behind the last tells how many are missing
};

// Flattens files and diff rows into one sequence for the list. Asking diff_of for an opened file
// also starts loading its diff, so the rows turn up in a later draw.
std::vector<Block> blocks_of(TarvApp& app, const std::vector<ReviewEntry>& entries, Cx& cx) {
  std::vector<Block> blocks;
  for (std::size_t i = 0; i < entries.size(); i++) {
    blocks.push_back({.entry = i});
    if (!app.panel.review.open.contains(entries[i].path)) continue;
    const auto diff = diff_of(app, entries[i], cx);
    if (!diff) continue;
    // One more block is added as a note when lines were left out or the diff is empty. With 200
    // rows and 15 more that makes 201 blocks, with 10 rows and none left out 10, and with no rows
    // 1.
    const std::size_t rows = diff->rows.size() + (diff->rows.empty() || diff->more > 0 ? 1 : 0);
    for (std::size_t row = 0; row < rows; row++) blocks.push_back({.entry = i, .diff = diff, .row = row});
  }
  return blocks;
}

Element block_element(const TarvApp& app, const std::vector<ReviewEntry>& entries, const Block& block,
                      Cx& cx) {
  const Theme& theme = theme_of(cx);
  if (!block.diff) return file_header(app, entries[block.entry], block.entry, cx);
  Box out;
  out.padding_x(8).font_family(Family::mono).font_size(11.5F).line_height(18);
  // A row index equal to the number of rows is the note that blocks_of added, which is handled
  // below.
  if (block.row < block.diff->rows.size()) return out.child(diff_row(block.diff->rows[block.row], theme));
  const std::string more = i18n::tr_args("{n} more lines", {{"n", std::to_string(block.diff->more)}});
  return out.padding({0, 8, 10, 52})
      .color(theme.text_5)
      .child(block.diff->more > 0 ? more : tr("No textual changes"));
}

// Builds the list from blocks that the drawing callback shares, because it may run after this call
// has returned. For the same reason it reads the entries from the app again instead of keeping the
// reference.
Element file_list(TarvApp& app, const std::vector<ReviewEntry>& entries, Cx& cx) {
  const auto blocks = std::make_shared<const std::vector<Block>>(blocks_of(app, entries, cx));
  std::vector<std::size_t> keys;
  // A header and the first row of its diff share path and row 0; the diff's address tells them
  // apart. It also gives the rows new keys when a file gets a new diff.
  for (const Block& block : *blocks)
    keys.push_back((std::hash<std::string>()(entries[block.entry].path) * 31 + block.row) * 31 +
                   std::hash<const void*>()(block.diff.get()));
  update_blocks(app.panel.review.blocks, app.panel.review.block_keys, std::move(keys));
  return BlockList("right-files", app.panel.review.blocks,
                   [blocks, weak = cx.weak()](std::size_t at, Window& window) {
                     // This empty box is what is drawn if the view is gone.
                     Element out = Box();
                     weak.update(window.app(), [&](TarvApp& app, Cx& cx) {
                       out = block_element(app, app.panel.review.entries, (*blocks)[at], cx);
                     });
                     return out;
                   });
}

}  // namespace

// Shows both numbers even if one is 0, as in "+3" and "-0". The callers here leave the element out
// when both are 0.
Element line_counts(std::size_t added, std::size_t removed, const Theme& theme) {
  return Box()
      .row()
      .fixed()
      .gap(5)
      .child(Box().color(added_color(theme)).child("+" + std::to_string(added)))
      .child(Box().color(theme.danger).child("-" + std::to_string(removed)));
}

// Returns the cached list and rebuilds it when its key has changed. The tab's button, the summary
// and the tab itself ask for it, so an unchanged state must cost no new collect. The reference
// points into the app and its elements last until the next rebuild.
const std::vector<ReviewEntry>& review_entries(TarvApp& app) {
  ReviewState& review = app.panel.review;
  const app::TaskState* task = app.work.active_thread();
  std::size_t key = task ? app::file_changes_key(task->items) : 0;
  const std::string id = app.work.active_folder() + "|" + (task ? task->id : "");
  // Mixes in folder and task, the project's generation and the address of its change list, so that
  // a replaced list is noticed as well. The multiplication makes the order of the parts count.
  for (const std::size_t part :
       {std::hash<std::string>()(id), static_cast<std::size_t>(app.project.generation),
        std::hash<const void*>()(app.project.changes.data())})
    key = key * 31 + part;
  if (review.key != key) review.entries = collect(app, task);
  review.key = key;
  return review.entries;
}

// Sums up the whole list. Failed, deleted and still running entries count as files too.
ChangeCounts count_changes(TarvApp& app) {
  ChangeCounts out;
  for (const ReviewEntry& entry : review_entries(app)) {
    out.files++;
    out.added += entry.added;
    out.removed += entry.removed;
  }
  return out;
}

Element review_tab(TarvApp& app, Cx& cx) {
  const Theme& theme = theme_of(cx);
  const std::vector<ReviewEntry>& entries = review_entries(app);
  Box out;
  out.fill_rest();
  // Depends on the project's changes, not on the entries: what the task edited may leave nothing
  // to commit.
  if (!app.project.changes.empty()) out.child(commit_form(app, cx));
  if (app.project.commit_status)
    out.child(Box()
                  .fixed()
                  .padding({0, 16, 8, 16})
                  .font_size(11.5F)
                  .color(theme.text_4)
                  .child(*app.project.commit_status));
  out.child(summary(app, entries, cx));
  if (entries.empty()) return out.child(empty_tab("rv-empty", tr("No files edited yet"), cx));
  return out.child(Box().fill_rest().padding({0, 10, 0, 10}).child(file_list(app, entries, cx).fill_rest()));
}

}  // namespace tarv::views
