// The project's files as a tree, a search over all of them, and one of them open.
#include "engine/base/files/files.h"
#include "native/paths.h"
#include "src/project/file_list.h"
#include "src/text/display.h"
#include "src/text/i18n.h"
#include "src/text/words.h"
#include "src/views/panel/parts.h"

namespace tarv::views {

using namespace ui;
using app::FilesState;
using app::FolderEntry;
using app::TarvApp;
using i18n::tr;

namespace {

// What a project is built into and downloads.
bool is_left_out(std::string_view name) {
  return text::isOneOf(name, {".git", ".next", "target", "zig-out", ".DS_Store", ".zig-cache", "node_modules",
                              "dist", "build"});
}

// Runs in the background, so it works from the path alone and touches no state of the app. A
// folder that can't be opened or read gives an empty list, which list_folder stores like any
// other, so it shows as a folder without entries.
std::vector<FolderEntry> read_folder(const std::string& path) {
  std::vector<FolderEntry> entries;
  const auto folder = fs::openDir(fs::here, path);
  const auto found = folder ? fs::list(*folder) : fail(folder.error());
  if (!found) return entries;
  for (const fs::Entry& entry : *found) {
    const bool is_folder = entry.kind == fs::FileKind::folder;
    // Only folders are dropped by name: a folder called build goes, a file called build stays.
    if (!is_folder || !is_left_out(entry.name)) entries.push_back({entry.name, is_folder});
  }
  // False sorts before true, so negating is_folder puts folders first, and the folded name orders
  // each group. The folders src and docs with the file a.txt come out as docs, src, a.txt.
  std::ranges::sort(entries, {}, [](const FolderEntry& entry) {
    return std::pair(!entry.is_folder, words::folded(entry.name));
  });
  return entries;
}

// Asks only for what has no listing yet, which makes it cheap to call on every draw. To read a
// folder again, call list_folder itself.
void want_folder(TarvApp& app, const std::string& path, Cx& cx) {
  if (!path.empty() && !app.panel.files.listings.contains(path)) list_folder(app, path, cx);
}

struct TreeRow {
  std::string folder;  // that it stands in
  // Points into the listings of the panel's state, so a row holds only until that folder's listing
  // is replaced. The rows are built anew whenever the tree is.
  const FolderEntry* entry;
  int depth;
};

// Flattens the open folders into rows, depth first, so a folder's content follows right after it.
// A folder that is open but not yet listed adds nothing until its listing arrives.
void add_tree(const FilesState& files, const std::string& folder, int depth, std::vector<TreeRow>& rows) {
  constexpr int deepest = 12;
  const auto listing = files.listings.find(folder);
  // The root's entries have depth 0, so rows go down to depth 12 and deeper folders add none, even
  // if they are open.
  if (depth > deepest || listing == files.listings.end()) return;
  for (const FolderEntry& entry : listing->second) {
    rows.push_back({folder, &entry, depth});
    if (!entry.is_folder) continue;
    const std::string path = paths::join({folder, entry.name});
    if (files.open_folders.contains(path)) add_tree(files, path, depth + 1, rows);
  }
}

Element tree_row(const TarvApp& app, const TreeRow& row, Cx& cx) {
  const Theme& theme = theme_of(cx);
  const std::string path = paths::join({row.folder, row.entry->name});
  // Files get 16 more than folders, the width of the folder's arrow (10) and the gap after it (6),
  // so names of one depth line up. At depth 2 a folder's arrow starts at 32 and a file's name at
  // 48, just where the folder's name starts.
  const float indent = static_cast<float>(row.depth) * 12 + 8;
  Box out("ft-" + path);
  out.row()
      .height(26)
      .gap(6)
      .align(Align::center)
      .corner_radius(8)
      .cursor(Cursor::pointer)
      .font_size(12.5F)
      .padding({0, 8, 0, row.entry->is_folder ? indent : indent + 16})
      .hover_style({.fill = theme.overlay_1});
  if (!row.entry->is_folder)
    return out.on_click(cx.listener([path](TarvApp& app, Cx& cx) { app.open_file_in_panel(path, cx); }))
        .child(Box().fill_rest().one_line().color(theme.text).child(row.entry->name));
  const bool open = app.panel.files.open_folders.contains(path);
  return out
      .on_click(cx.listener([path](TarvApp& app, Cx& cx) {
        std::set<std::string>& shown = app.panel.files.open_folders;
        // Erasing tells whether the folder was open: zero means it was closed, so it is opened
        // now. Open folders inside a closed one stay in the set and show again as they were when
        // it is reopened.
        if (shown.erase(path) == 0) {
          shown.insert(path);
          want_folder(app, path, cx);
        }
        cx.notify();
      }))
      .child(icon(open ? "chevron-down" : "chevron-right", 10, theme.text_5).fixed())
      .child(Box().fill_rest().one_line().color(theme.accent_2).child(row.entry->name));
}

Element tree(const TarvApp& app, const std::string& root, Cx& cx) {
  // Shared, because the list asks for its rows after this function has returned. Only the rows in
  // the asked range are turned into elements, which keeps big trees cheap.
  auto rows = std::make_shared<std::vector<TreeRow>>();
  add_tree(app.panel.files, root, 0, *rows);
  return RowList("file-tree", rows->size(),
                 [rows, weak = cx.weak()](std::size_t first, std::size_t count, Window& window) {
                   std::vector<Element> out;
                   weak.update(window.app(), [&](TarvApp& app, Cx& cx) {
                     for (std::size_t i = first; i < first + count; i++)
                       out.push_back(tree_row(app, (*rows)[i], cx));
                   });
                   return out;
                 });
}

// All files of the project, read once for each folder that is searched.
void want_all_files(TarvApp& app, const std::string& root, Cx& cx) {
  FilesState& files = app.panel.files;
  // The root is set before the read starts, so draws that come while it runs return here and start
  // no second one. refresh_files clears the root to have the next search read again.
  if (std::exchange(files.root, root) == root) return;
  // The old list is dropped only when another folder is searched. After a refresh of the same
  // folder it stays, so results remain on screen until the new list replaces them.
  if (std::exchange(files.searched, root) != root) files.all = std::nullopt;
  start_task(cx, [&app = cx.app(), weak = cx.weak(), root]() -> Task<> {
    const auto list = [root] { return project::list_all_files(root); };
    std::vector<std::string> all = co_await run_in_background(app, list);
    weak.update(app, [&](TarvApp& self, Cx& cx) {
      // The user may have moved to another folder during the read. A list that comes late for the
      // old one is thrown away here.
      if (self.panel.files.root == root) self.panel.files.all = std::move(all);
      cx.notify();
    });
  }).detach();
}

// Called only with a query that isn't empty, as files_tab shows the tree otherwise. Matches the
// file's name and not its folder, so "views" doesn't find src/views/a.cpp, and keeps the order of
// the list.
Element search_results(TarvApp& app, const std::string& root, const std::string& query, Cx& cx) {
  constexpr std::size_t most = 100;
  const Theme& theme = theme_of(cx);
  want_all_files(app, root, cx);
  const std::string wanted = words::folded(query);
  Box out("file-tree");
  out.scroll_y();
  std::size_t count = 0;
  const std::optional<std::vector<std::string>>& all = app.panel.files.all;
  for (const std::string& path : all ? *all : std::vector<std::string>()) {
    if (count == most) break;
    const auto [name, folder] = name_and_folder(path);
    // Paths that end in a slash are passed over, so they neither show nor count towards the limit.
    if (path.ends_with('/') || !words::folded(name).contains(wanted)) continue;
    const std::string full = paths::join({root, path});
    out.child(
        Box(Id("fs", count++))
            .row()
            .height(26)
            .fixed()
            .padding_x(10)
            .gap(6)
            .align(Align::baseline)
            .corner_radius(8)
            .cursor(Cursor::pointer)
            .hover_style({.fill = theme.overlay_1})
            .on_click(cx.listener([full](TarvApp& app, Cx& cx) { app.open_file_in_panel(full, cx); }))
            .child(Box().padding({4, 0, 0, 0}).font_size(12.5F).one_line().color(theme.text).child(name))
            .child(Box().fill_rest().font_size(11.5F).one_line().color(theme.text_5).child(folder)));
  }
  // No list yet means the read is still running, which is told apart from a finished list without
  // a match.
  if (count == 0)
    out.child(Box()
                  .padding({6, 10, 0, 10})
                  .font_size(12.5F)
                  .color(theme.text_4)
                  .child(all ? tr("No matches") : tr("Searching…")));
  return out;
}

Element source(const std::shared_ptr<app::OpenFile>& file, Cx& cx) {
  // Copied, not referenced, because the row builder below outlives this call. It also shares
  // ownership of the file, so rows can still be built after the back button has let go of it.
  const Theme theme = theme_of(cx);
  Box out;
  out.fill_rest().font_family(Family::mono).font_size(11.5F).line_height(18);
  // A note takes one extra row at the end. With 200 lines and a note there are 201 rows, and row
  // 200, counted from zero, is the note, shown without a line number.
  const std::size_t count = file->lines.size() + (file->note.empty() ? 0 : 1);
  const auto build = [file, theme](std::size_t first, std::size_t rows, Window&) {
    std::vector<Element> built;
    for (std::size_t i = first; i < first + rows; i++) {
      const bool is_note = i == file->lines.size();
      Box row;
      row.row().height(18).padding_x(16).gap(12);
      row.child(Box()
                    .width(32)
                    .fixed()
                    .text_align(TextAlign::right)
                    .color(theme.text_5)
                    .child(is_note ? "" : std::to_string(i + 1)));
      Box text;
      text.fill_rest().clip().no_wrap();
      if (is_note) {
        text.color(theme.text_4).child(file->note);
      } else {
        text.child(code_line(file->lines[i].text, file->lines[i].tokens, theme));
      }
      built.push_back(row.child(text));
    }
    return built;
  };
  return out.child(entrance("fv-body", RowList("fv-list", count, build).fill_rest(), 4).fill_rest());
}

Element open_file(const std::shared_ptr<app::OpenFile>& file, const std::string& root, Cx& cx) {
  const Theme& theme = theme_of(cx);
  const std::string shown =
      file->path.starts_with(root + "/") ? file->path.substr(root.size() + 1) : file->path;
  const auto [name, folder] = name_and_folder(shown);
  Box title;
  title.row().fill_rest().gap(6).align(Align::baseline);
  title.child(Box().font_size(12.5F).color(theme.accent_2).one_line().child(name));
  title.child(Box().shrink(4).min_width(0).font_size(11.5F).color(theme.text_5).one_line().child(folder));
  Box out;
  out.fill_rest().child(
      Box()
          .row()
          .height(34)
          .fixed()
          .padding_x(12)
          .gap(6)
          .align(Align::center)
          .child(icon_button("fv-back", "arrow-left", 14, cx).on_click(cx.listener([](TarvApp& app) {
            app.panel.files.file = nullptr;
          })))
          .child(title)
          .child(icon_button("fv-ext", "external", 14, cx)
                     .on_click(cx.listener([url = words::file_url(file->path)](TarvApp& app, Cx& cx) {
                       app.open_link(url, cx);
                     }))));
  if (file->is_image) return out.child(Box().fill_rest().padding(12).child(Image(file->path).full_size()));
  return out.child(source(file, cx));
}

}  // namespace

// Reads one folder in the background and replaces its listing, whether or not there is one
// already. The old listing stays in use until then.
void list_folder(TarvApp& app, const std::string& path, Cx& cx) {
  // A path in asked has a read under way, so asking again does nothing. It is taken out when the
  // result is stored, and from then on the folder can be read again.
  if (path.empty() || !app.panel.files.asked.insert(path).second) return;
  start_task(cx, [&app = cx.app(), weak = cx.weak(), path]() -> Task<> {
    const auto read = [path] { return read_folder(path); };
    std::vector<FolderEntry> entries = co_await run_in_background(app, read);
    weak.update(app, [&](TarvApp& self, Cx& cx) {
      self.panel.files.listings[path] = std::move(entries);
      self.panel.files.asked.erase(path);
      cx.notify();
    });
  }).detach();
}

// Reads the open folders and the root again. Listings are replaced one by one as the reads finish,
// not cleared first, so the tree doesn't go blank in between.
void refresh_files(TarvApp& app, Cx& cx) {
  std::set<std::string> folders = app.panel.files.open_folders;
  folders.insert(app.work.active_folder());
  // Makes want_all_files read the list of files anew at the next search. The searched folder is
  // left as it is, which keeps the old list on screen until then.
  app.panel.files.root.clear();
  for (const std::string& folder : folders) list_folder(app, folder, cx);
}

Element files_tab(TarvApp& app, Cx& cx) {
  const std::string root = app.work.active_folder();
  FilesState& files = app.panel.files;
  // An open file takes the whole tab and comes before the check for stale listings, so the mark
  // stays set and the refresh happens once the user is back at the tree.
  if (files.file) return open_file(files.file, root, cx);
  // Taking the mark and clearing it in one step gives one refresh for each time it is set, not one
  // for every draw.
  if (std::exchange(files.stale, false)) refresh_files(app, cx);
  // Covers the first draw, when the root has no listing. If the refresh above has just asked for
  // the root, the asked set keeps this from starting a second read.
  want_folder(app, root, cx);
  const std::string query = files.search.read().content();
  Box out;
  out.fill_rest().child(Box()
                            .row()
                            .height(32)
                            .fixed()
                            .margin(0, 16, 6, 16)
                            .gap(8)
                            .align(Align::center)
                            .child(icon("search", 12, theme_of(cx).text_5).fixed())
                            .child(Box().fill_rest().font_size(12.5F).child(ChildView(files.search))));
  Element list = query.empty() ? tree(app, root, cx) : search_results(app, root, query, cx);
  return out.child(Box().fill_rest().padding({0, 10, 0, 10}).child(list.fill_rest()));
}

}  // namespace tarv::views
