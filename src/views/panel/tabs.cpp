// What the tabs' buttons say, and the menu that adds a tab or a document.
#include "engine/base/files/files.h"
#include "native/folders.h"
#include "native/paths.h"
#include "src/project/file_list.h"
#include "src/text/i18n.h"
#include "src/views/panel/parts.h"

namespace tarv::views {

using namespace ui;
using app::PanelTab;
using app::TarvApp;
using i18n::tr;
using Kind = PanelTab::Kind;

namespace {

// Identifies the menu in the window's open_menu, which holds one id at a time.
constexpr const char* menu_id = "rt-add";

// A kind of document the menu can create. The name is the file's stem, the extension goes without
// its leading dot, and the label is translated when the menu is drawn.
struct NewDocument {
  const char *label, *icon, *name, *extension;
  std::string_view content;
};
constexpr std::array<NewDocument, 4> new_documents{{
    {"New sheet", "st-sheet", "sheet", "csv", "\n"},
    {"New whiteboard", "st-board", "board", "tarvboard.json", ""},
    {"New document", "st-doc", "notes", "md", ""},
    {"New design", "st-design", "design", "svg",
     R"(<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 800 500">
  <rect x="40" y="40" width="720" height="420" rx="24" fill="#e8eefc"/>
  <text x="400" y="262" font-family="sans-serif" font-size="36" text-anchor="middle" fill="#1b2b4b">Design</text>
</svg>
)"},
}};

// Picks an icon by the path's ending, matching case. The answer "file" means that no ending fits,
// and nearby_documents uses it as its filter: an ending added here also brings such files into the
// menu.
const char* document_icon(std::string_view path) {
  const auto ends = [&](std::initializer_list<std::string_view> endings) {
    return std::ranges::any_of(endings, [&](std::string_view ending) { return path.ends_with(ending); });
  };
  if (ends({".csv", ".tsv", ".xlsx"})) return "st-sheet";
  // Needs the double ending; a plain ".json" stays "file".
  if (ends({".tarvboard.json"})) return "st-board";
  if (ends({".md", ".docx"})) return "st-doc";
  if (ends({".svg"})) return "st-design";
  if (ends({".obj", ".stl", ".glb"})) return "st-model";
  return "file";
}

// Documents that lie near the top of the folder.
std::vector<std::string> nearby_documents(const std::string& folder) {
  constexpr std::size_t most = 8;
  std::vector<std::string> out;
  for (const std::string& path : project::list_files(folder)) {
    if (out.size() == most) break;
    // Allows one folder level: "docs/plan.md" is taken, "docs/old/plan.md" isn't. Entries that end
    // in a slash are skipped.
    if (std::ranges::count(path, '/') > 1 || path.ends_with('/')) continue;
    if (std::string_view(document_icon(path)) != "file") out.push_back(paths::join({folder, path}));
  }
  return out;
}

// Looks for documents in the background and fills the menu's list when they are found. The old
// list is cleared first, so that the menu doesn't offer another folder's files meanwhile.
void find_nearby(TarvApp& app, Cx& cx) {
  const std::string folder = app.work.active_folder();
  app.panel.nearby.clear();
  // Without a folder, or in the home folder itself, no search starts and the list stays empty.
  if (folder.empty() || folder == native::homeFolder()) return;
  start_task(cx, [&app = cx.app(), weak = cx.weak(), folder]() -> Task<> {
    const auto find = [folder] { return nearby_documents(folder); };
    std::vector<std::string> found = co_await run_in_background(app, find);
    weak.update(app, [&](TarvApp& self, Cx& cx) {
      // The user may have switched folders during the search; the result is then dropped.
      if (self.work.active_folder() == folder) self.panel.nearby = std::move(found);
      cx.notify();
    });
  }).detach();
}

// Creates the document under the first free name and opens it: "notes.md", then "notes-2.md", up
// to "notes-999.md".
void create_document(TarvApp& app, const NewDocument& kind, Cx& cx) {
  constexpr int most = 999;
  app.window.open_menu = std::nullopt;
  const std::string start = paths::join({app.work.active_folder(), kind.name});
  for (int n = 1; n <= most; n++) {
    const std::string path = start + (n > 1 ? "-" + std::to_string(n) : "") + "." + kind.extension;
    // Creating fails when the name is taken, so no separate check is needed, between which and the
    // writing another program could take the name.
    const auto made = fs::writeNewFile(path, kind.content);
    if (made) return app.open_file_in_panel(path, cx);
    // A taken name leads to the next number. Other errors end the search, since a different number
    // wouldn't help.
    if (made.error() != Error::PathAlreadyExists)
      return app.show_notice(
          i18n::tr_args("Could not save: {error}", {{"error", fileErrorText(made.error())}}), cx);
  }
  app.show_notice(tr("Could not find a free name"), cx);
}

// Closes the menu and asks the platform for a file. The callback may run after this call has
// returned, so it holds the view weakly; an empty answer changes nothing, and of several paths the
// first is opened.
void pick_document(TarvApp& app, Cx& cx) {
  app.window.open_menu = std::nullopt;
  const auto open = [&app = cx.app(), weak = cx.weak()](const std::vector<std::string>& paths) {
    if (paths.empty()) return;
    weak.update(app, [&](TarvApp& self, Cx& cx) { self.open_file_in_panel(paths[0], cx); });
  };
  cx.app().platform().ask_paths({.prompt = tr("Open")}, open);
  cx.notify();
}

Element row(Id id, const std::string& icon_name, const std::string& label, bool selected, Cx& cx) {
  const Theme& theme = theme_of(cx);
  return Box(std::move(id))
      .row()
      .height(30)
      .fixed()
      .padding_x(10)
      .gap(8)
      .align(Align::center)
      .corner_radius(8)
      .cursor(Cursor::pointer)
      .font_size(12.5F)
      .fill(selected ? theme.overlay_2 : Color())
      .color(selected ? theme.text : theme.text_2)
      .hover_style({.fill = theme.overlay_1})
      .child(icon(icon_name, 13, theme.text_4))
      .child(Box().fill_rest().one_line().child(label));
}

// Lists the tabs, then the kinds of new documents, then nearby files and the file dialog.
Element add_menu(TarvApp& app, float window_height, Cx& cx) {
  // Stays 70 below the window's height, 730 in a window of 800, and scrolls beyond that.
  Element menu = popover("rt-add-menu", cx).width(196).max_height(window_height - 70).padding(5).scroll_y();
  std::size_t at = 0;
  for (const Kind kind : {Kind::review, Kind::files, Kind::browser, Kind::folios, Kind::tasks}) {
    const PanelTab tab{kind};
    const TabLook look = tab_look(app, tab);
    menu.child(row(Id("rt-pick", at++), look.icon, look.label, app.panel.tab == tab, cx)
                   .on_click(cx.listener([tab](TarvApp& app, Cx& cx) {
                     app.window.open_menu = std::nullopt;
                     app.open_right_panel_tab(tab, cx);
                   })));
  }
  // New documents are written into the open folder, so without one this part is left out.
  if (!app.work.active_folder().empty()) {
    menu.child(section_caption(tr("Create"), cx));
    for (std::size_t i = 0; i < new_documents.size(); i++)
      menu.child(row(Id("st-new", i), new_documents[i].icon, tr(new_documents[i].label), false, cx)
                     .on_click(cx.listener(
                         [i](TarvApp& app, Cx& cx) { create_document(app, new_documents[i], cx); })));
  }
  menu.child(section_caption(tr("Open"), cx));
  for (std::size_t i = 0; i < app.panel.nearby.size(); i++) {
    const std::string& path = app.panel.nearby[i];
    // The click keeps its own copy of the path, because the list it comes from is cleared whenever
    // the menu is opened again.
    menu.child(row(Id("st-near", i), document_icon(path), std::string(paths::name(path)), false, cx)
                   .on_click(cx.listener([path](TarvApp& app, Cx& cx) {
                     app.window.open_menu = std::nullopt;
                     app.open_file_in_panel(path, cx);
                   })));
  }
  return menu.child(
      row("st-pick", "folder-open", tr("Choose a file"), false, cx).on_click(cx.listener(pick_document)));
}

}  // namespace

// Gives label, icon and count for a tab's button. The review's count goes through review_entries,
// which may rebuild its cache, and this is why the app isn't const here. A document has no label
// of its own here.
TabLook tab_look(TarvApp& app, const PanelTab& tab) {
  switch (tab.kind) {
    case Kind::review:
      return {tr("Review"), "tab-review", review_entries(app).size()};
    case Kind::files:
      return {tr("Files"), "tab-files"};
    case Kind::browser:
      return {tr("Browser"), "tab-browser"};
    case Kind::ios:
      return {tr("iOS"), "tab-ios"};
    case Kind::folios:
      return {tr("Folios"), "tab-folios", app.panel.folios.list.size()};
    case Kind::tasks:
      return {tr("Tasks"), "tab-tasks", open_items(app)};
    case Kind::memory:
      return {tr("Memory"), "mem-leaf"};
    case Kind::document:
      return {"", "file"};
  }
  return {};
}

Element add_button(TarvApp& app, Window& window, Cx& cx) {
  const auto toggle = [weak = cx.weak(), &application = cx.app()](Window&) {
    weak.update(application, [](TarvApp& self, Cx& cx) {
      // Another menu's id counts as closed, so a click then replaces that menu with this one.
      const bool open = self.window.open_menu != menu_id;
      self.window.open_menu = open ? std::optional<std::string>(menu_id) : std::nullopt;
      // Searches on opening alone. The menu shows at once and the files join it when they are
      // found.
      if (open) find_nearby(self, cx);
      cx.notify();
    });
  };
  const float height = window.size().height;
  // The callback for the menu refers to app and cx, so it may run only while both are alive.
  return dropdown({.id = menu_id,
                   .button = icon_button("rt-plus", "plus", 13.5F, cx).size(26).pill(),
                   .open = app.window.open_menu == menu_id,
                   .menu = [&app, height, &cx] { return add_menu(app, height, cx); },
                   .toggle = toggle});
}

}  // namespace tarv::views
