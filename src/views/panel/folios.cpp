// The documents that stand beside the open task.
#include "src/store/folio_content.h"
#include "src/text/display.h"
#include "src/text/i18n.h"
#include "src/views/markdown/markdown.h"
#include "src/views/panel/folio_page.h"
#include "src/views/panel/parts.h"

namespace tarv::views {

using namespace ui;
using app::FoliosState;
using app::TarvApp;
using i18n::tr;

namespace {

// Saves beside the main thread; the saved folio is then the one that shows.
void save(Folio folio, const std::string& set, Cx& cx) {
  // The task outlives this call, so it owns its folio and set, and reaches TarvApp only through
  // the weak handle once the saving is done.
  start_task(cx, [&app = cx.app(), weak = cx.weak(), folio = std::move(folio), set]() -> Task<> {
    const auto act = [folio, set] {
      return folios::save_folio(set, folio.id, folio.title, folio.kind, folio.content);
    };
    const Outcome<Folio> saved = co_await run_in_background(app, act);
    weak.update(app, [&](TarvApp& self, Cx& cx) {
      // A failed save leaves the editor open with its text, so the user can try again.
      if (!saved)
        return self.show_notice(i18n::tr_args("Could not save: {error}", {{"error", saved.error()}}), cx);
      app::FoliosState& state = self.panel.folios;
      // Closes the editor only if it still holds what was saved. While the save ran, the user may
      // have opened another folio, or one with the same id in another set.
      if (state.editing && state.editing->id == saved->id && state.editing_set == set)
        state.editing = std::nullopt;
      // Should the list not hold this id, folios_tab shows the first folio instead.
      state.selected = saved->id;
      self.refresh_folios(cx);
    });
  }).detach();
}

// Hands save a folio without an id, so the store makes a new one. An empty set starts with a folio
// of notes; later ones are numbered.
void create(TarvApp& app, Cx& cx) {
  const FoliosState& state = app.panel.folios;
  if (state.list.empty())
    return save({.title = tr("Notes"),
                 .kind = "markdown",
                 .content = "# " + tr("Notes") + "\n\n" + tr("Write specs, tables, or docs here.")},
                state.set, cx);
  // The store names a folio after its title; another one must not be replaced.
  const auto is_taken = [&](std::size_t n) {
    // Relies on the store turning the title "Folio 3" into the id "folio-3".
    return std::ranges::find(state.list, "folio-" + std::to_string(n), &Folio::id) != state.list.end();
  };
  // The count is only a first guess, as it lags behind the numbers once a folio has been deleted.
  // With folio-1 and folio-3 left, n starts at 3, is taken, and becomes 4.
  std::size_t n = state.list.size() + 1;
  while (is_taken(n)) n++;
  const std::string title = "Folio " + std::to_string(n);
  save({.title = title, .kind = "markdown", .content = "# " + title + "\n\n"}, state.set, cx);
}

// Opens the folio in the editor, or closes the editor if it holds that folio unchanged. There is
// one editor for all sets, so text that differs from what was loaded blocks both, and the folio
// being written is shown instead if it belongs to this set.
void edit(TarvApp& app, const Folio& folio, Cx& cx) {
  FoliosState& state = app.panel.folios;
  if (state.editing && state.editor.read().content() != state.editing->content) {
    // Only "Save changes" and "Cancel" end what is being written.
    if (state.editing_set == state.set) state.selected = state.editing->id;
    // Another click on the folio that is being written needs no notice; its editor simply stays.
    if (state.editing->id != folio.id || state.editing_set != state.set)
      app.show_notice(
          i18n::tr_args("Save or cancel your changes to {title} first.", {{"title", state.editing->title}}),
          cx);
  } else if (state.editing && state.editing->id == folio.id) {
    state.editing = std::nullopt;
  } else {
    // This copy is the baseline for two later checks: its content tells whether anything was
    // written, and its version whether the store has moved on.
    state.editing = folio;
    // The shown set changes with the open task, so the one to save into is kept with the edit.
    state.editing_set = state.set;
    state.editor.update(
        cx, [&](TextInput& input, const TextInput::Cx& cx) { input.set_text(folio.content, cx); });
  }
  cx.notify();
}

// Takes two clicks on the same folio: the first only marks it, which turns the icon into
// "Delete?", and the second deletes. Asking about another folio moves the mark there.
void remove(TarvApp& app, const std::string& id, Cx& cx) {
  FoliosState& state = app.panel.folios;
  if (state.deleting != id) {
    state.deleting = id;
    return cx.notify();
  }
  state.deleting = std::nullopt;
  // Both must match, since another set may hold a folio with the same id.
  if (state.editing && state.editing->id == id && state.editing_set == state.set)
    state.editing = std::nullopt;
  start_task(cx, [&app = cx.app(), weak = cx.weak(), id, set = state.set]() -> Task<> {
    const auto act = [id, set] { return folios::delete_folio(set, id); };
    const Outcome<bool> deleted = co_await run_in_background(app, act);
    weak.update(app, [&](TarvApp& self, Cx& cx) {
      // There are three results: an error, false if the store had no such folio, and true. The
      // list is refreshed after each of them, as it may be out of date in any case.
      if (!deleted) self.show_notice(deleted.error(), cx);
      if (deleted && !*deleted) self.show_notice(tr("It was deleted already."), cx);
      self.refresh_folios(cx);
    });
  }).detach();
}

void export_to_project(TarvApp& app, const Folio& folio, Cx& cx) {
  // The folder is read here, before the work starts, so switching to another task meanwhile
  // doesn't send the folio into that one's project.
  start_task(cx, [&app = cx.app(), weak = cx.weak(), folio, folder = app.work.active_folder()]() -> Task<> {
    const auto act = [folio, folder] { return export_folio(folio, folder); };
    const Outcome<std::string> path = co_await run_in_background(app, act);
    weak.update(app, [&](TarvApp& self, Cx& cx) {
      if (path) return self.open_file_in_panel(*path, cx);
      self.show_notice(i18n::tr_args("Could not save: {error}", {{"error", path.error()}}), cx);
    });
  }).detach();
}

Element tab(const Folio& folio, bool selected, Cx& cx) {
  const Theme& theme = theme_of(cx);
  Box out("fl-tab-" + folio.id);
  out.row().height(26).fixed().padding_x(10).gap(5).align(Align::center).corner_radius(8).font_size(12);
  out.cursor(Cursor::pointer).hover_style({.fill = theme.overlay_1, .color = theme.text});
  if (selected) out.fill(theme.overlay_2).font_weight(500);
  out.color(selected ? theme.text : theme.text_4)
      .on_click(cx.listener([id = folio.id](TarvApp& app) {
        app.panel.folios.selected = id;
        // The slide number and the question about deleting belong to the folio being left, so
        // neither carries over to this one.
        app.panel.folios.slide = 0;
        app.panel.folios.deleting = std::nullopt;
      }))
      .child(Text(folio.title).no_wrap());
  if (selected) out.child(Box().font_size(10).color(theme.text_5).child(tr(folios::kind_label(folio.kind))));
  return out;
}

template <class F>
Element tool(const char* id, const char* icon_name, Cx& cx, F f) {
  return icon_button(id, icon_name, 13, cx).size(26).corner_radius(8).on_click(cx.listener(f));
}

Element tools(const TarvApp& app, const Folio& folio, Cx& cx) {
  const FoliosState& state = app.panel.folios;
  Box out;
  out.row().fixed().gap(4);
  out.child(tool("fl-new", "plus", cx, create));
  out.child(tool("fl-src", "code", cx, [](TarvApp& app) { app.panel.folios.shows_source ^= true; }));
  // The listeners hold copies of the folio, because a refresh may replace the list that this
  // reference points into before the click comes.
  out.child(tool("fl-edit", "edit", cx, [folio](TarvApp& app, Cx& cx) { edit(app, folio, cx); }));
  if (text::isOneOf(folio.kind, {"3d", "html", "diagram", "presentation"}))
    out.child(
        tool("fl-preview", "globe", cx, [folio](TarvApp& app, Cx& cx) { open_folio_page(app, folio, cx); }));
  out.child(icon_button("fl-copy", "copy", 13, cx)
                .size(26)
                .corner_radius(8)
                .on_click(copy_text_on_click(folio.content)));
  // Without a folder there is no project to export into, so the button is left out.
  if (!app.work.active_folder().empty())
    out.child(tool("fl-save", "download", cx,
                   [folio](TarvApp& app, Cx& cx) { export_to_project(app, folio, cx); }));
  const auto act = [id = folio.id](TarvApp& app, Cx& cx) { remove(app, id, cx); };
  if (state.deleting != folio.id) return out.child(tool("fl-del", "trash", cx, act));
  const Color danger = theme_of(cx).danger;
  // Has the same name as the icon it replaces, since icon_button puts "ib-" before its id. Both
  // run the same act, so the second click finds the mark and deletes.
  return out.child(Box("ib-fl-del")
                       .row()
                       .height(26)
                       .padding_x(8)
                       .align(Align::center)
                       .corner_radius(8)
                       .cursor(Cursor::pointer)
                       .fill(danger.with_alpha(0.14F))
                       .font_size(11.5F)
                       .color(danger)
                       .on_click(cx.listener(act))
                       .child(Text(tr("Delete?")).no_wrap()));
}

// Belongs to the folio for which it was opened, whatever the agent or another task shows meanwhile.
Element editor(const FoliosState& state, Cx& cx) {
  // Must only be called while something is being edited; folios_tab checks that first.
  const Folio& folio = *state.editing;
  const auto save_edit = [](TarvApp& app, Cx& cx) {
    if (!app.panel.folios.editing) return;
    const FoliosState& state = app.panel.folios;
    const auto now = std::ranges::find(state.list, state.editing->id, &Folio::id);
    // If v2 was opened and the list now has v3, the first click only warns and raises the edit's
    // version to 3. The second finds 3 > 3 false and saves, while a v4 arriving in between would
    // warn once more. A folio no longer in the list is saved without a question.
    if (state.set == state.editing_set && now != state.list.end() && now->version > state.editing->version) {
      app.panel.folios.editing->version = now->version;
      return app.show_notice(
          i18n::tr_args("{title} has changed meanwhile. Save again to replace what is there now.",
                        {{"title", now->title}}),
          cx);
    }
    // The edit itself stays open with its old content until save reports success and closes it.
    Folio changed = *app.panel.folios.editing;
    changed.content = app.panel.folios.editor.read().content();
    save(std::move(changed), app.panel.folios.editing_set, cx);
  };
  const std::string title = i18n::tr_args(
      "Editing {title} (v{version})", {{"title", folio.title}, {"version", std::to_string(folio.version)}});
  return Box()
      .gap(10)
      .child(Box().font_size(11.5F).color(theme_of(cx).text_4).child(title))
      .child(text_field(state.editor, cx)
                 .height({})
                 .min_height(120)
                 .padding({10, 14, 10, 14})
                 .align(Align::start))
      .child(
          Box()
              .row()
              .gap(8)
              .child(button("fl-save-edit", tr("Save changes"), true, cx).on_click(cx.listener(save_edit)))
              .child(button("fl-cancel-edit", tr("Cancel"), false, cx).on_click(cx.listener([](TarvApp& app) {
                // Drops the changes without asking. The text left in the input does no harm, as
                // edit sets it anew when a folio is opened.
                app.panel.folios.editing = std::nullopt;
              }))));
}

Element no_folios(Cx& cx) {
  const Theme& theme = theme_of(cx);
  Box out;
  out.fill_rest().center().gap(8).padding_x(24);
  out.child(entrance(
      "fl-empty", Box().font_size(13.5F).font_weight(500).color(theme.text_4).child(tr("No folios yet")), 4));
  out.child(Box()
                .font_size(12)
                .text_align(TextAlign::center)
                .color(theme.text_5)
                .child(tr("Ask Tarv to create a spec, interactive chart, table, slide deck, HTML preview, or "
                          "diff in a folio.")));
  return out.child(
      Box()
          .padding({4, 0, 0, 0})
          .child(button("fl-new-empty", tr("New folio"), false, cx).on_click(cx.listener(create))));
}

}  // namespace

void open_folio_page(TarvApp& app, const Folio& folio, Cx& cx) {
  // The file must be complete before the browser is told to open it, so this waits for the
  // writing.
  const auto path = write_folio_page(folio);
  if (!path) return app.show_notice(i18n::tr_args("Could not save: {error}", {{"error", path.error()}}), cx);
  cx.app().platform().open_url(words::file_url(*path));
}

Element folios_tab(TarvApp& app, Cx& cx) {
  const FoliosState& state = app.panel.folios;
  if (state.list.empty()) return no_folios(cx);
  // The selected id may be missing, as after a deletion or a change of set; then the first folio
  // shows. The list isn't empty here, so there is one.
  const auto found = std::ranges::find(state.list, state.selected, &Folio::id);
  const Folio& folio = found == state.list.end() ? state.list.front() : *found;

  Box tabs("fl-tabs");
  tabs.row().fill_rest().scroll_x().scroll_handle(state.tab_scroll).gap(4).align(Align::center);
  // The selected tab is found by address, so both references must point into state.list; a copy of
  // either would leave no tab selected.
  for (const Folio& each : state.list) tabs.child(tab(each, &each == &folio, cx));
  // The editor comes before the source view, and the source before the rendered body. An edit from
  // another set stays hidden but is kept until its task is open again.
  Element shown = state.editing && state.editing_set == state.set && state.editing->id == folio.id
                      ? editor(state, cx)
                  : state.shows_source ? markdown::code_block(folio.kind, folio.content, theme_of(cx))
                                       : folio_body(app, folio, cx);
  return Box()
      .fill_rest()
      .child(Box()
                 .row()
                 .fixed()
                 .gap(4)
                 .align(Align::center)
                 .padding({0, 12, 8, 12})
                 .child(tabs)
                 .child(tools(app, folio, cx)))
      .child(Box("fl-body").fill_rest().scroll_y().padding({0, 16, 18, 16}).child(shown));
}

}  // namespace tarv::views
