/*
 * Builds the two halves of the settings: the page itself and the navigation that leads to it. One
 * static table of groups and entries feeds the navigation, where a click on an entry opens its
 * page through the app. The app's settings state ties both together: its page decides what page()
 * builds and which entry is marked, its filter narrows the entries, and its notice stands above
 * the page. Both halves are built from that state on each call and keep nothing themselves.
 */
#include "src/views/settings/settings.h"

#include "src/views/settings/rows.h"

namespace tarv::views {

using namespace ui;
using app::SettingsPage;
using app::TarvApp;
using i18n::tr;

namespace {

// One line of the navigation. The id names the element, the label stays English until entry()
// translates it, and the icon is a name to look up.
struct Entry {
  SettingsPage page;
  const char *id, *label, *icon;
  // Null means no tag. A tag is drawn as it stands, without translation.
  const char* tag = nullptr;
};
// An empty title makes a group without a heading; the navigation puts a small gap in its place.
struct Group {
  const char* title;
  std::vector<Entry> entries;
};

// Built on the first call and shared from then on, so references to entries stay valid. The labels
// are stored untranslated because a language chosen later has to show in them as well.
const std::vector<Group>& groups() {
  static const std::vector<Group> all{
      {"Preferences",
       {{SettingsPage::general, "s-general", "General", "s-general"},
        {SettingsPage::appearance, "s-appearance", "Appearance", "s-appearance"},
        {SettingsPage::extras, "s-extras", "Extras", "puzzle"},
        {SettingsPage::shortcuts, "s-shortcuts", "Shortcuts", "s-shortcuts"}}},
      {"Intelligence",
       {{SettingsPage::providers, "s-providers", "Providers", "s-providers"},
        {SettingsPage::runtime, "s-runtime", "Agent & Runtime", "run-node", "Beta"},
        {SettingsPage::usage, "s-usage", "Usage", "s-usage"}}},
      {"", {{SettingsPage::about, "s-about", "About", "s-about"}}}};
  return all;
}

// There is no default label, so compilers can warn when a new page isn't handled. Pages without a
// view of their own leave the switch and get the general page.
Elements page(TarvApp& app, Cx& cx) {
  switch (app.settings.page) {
    case SettingsPage::appearance:
      return appearance_page(app, cx);
    case SettingsPage::extras:
      return extras_page(app, cx);
    case SettingsPage::providers:
      return providers_page(app, cx);
    case SettingsPage::runtime:
      return runtime_page(app, cx);
    case SettingsPage::shortcuts:
      return shortcuts_page(app, cx);
    case SettingsPage::usage:
      return usage_page(app, cx);
    case SettingsPage::about:
      return about_page(app, cx);
    // LATER: memory notes, pets, imports and skills. The navigation doesn't lead there yet.
    case SettingsPage::memory:
    case SettingsPage::pet:
    case SettingsPage::import:
    case SettingsPage::skills:
    case SettingsPage::general:
      break;
  }
  return general_page(app, cx);
}

// Failure changes both the colour and the icon, so the difference doesn't rest on colour alone.
Element notice(const std::string& text, bool failed, Cx& cx) {
  const Theme& theme = theme_of(cx);
  return Box("settings-notice")
      .row()
      .gap(8)
      .align(Align::center)
      .padding({0, 0, 16, 0})
      .font_size(12.5F)
      .color(failed ? theme.danger : theme.text_2)
      .child(icon(failed ? "alert" : "info", 14, failed ? theme.danger : theme.text_3).fixed())
      .child(Box().fill_rest().child(text));
}

// Draws only; the caller adds the click. The page of the entry isn't read here, which lets the way
// back to the app use this function, too.
Element entry(const Entry& each, bool selected, Cx& cx) {
  const Theme& theme = theme_of(cx);
  Box out(each.id);
  out.row()
      .height(32)
      .fixed()
      .padding_x(10)
      .gap(9)
      .align(Align::center)
      .corner_radius(9)
      .cursor(Cursor::pointer)
      .font_size(13.5F)
      .fill(selected ? theme.overlay_2 : Color())
      .color(selected ? theme.text : theme.text_2)
      .hover_style({.fill = theme.overlay_1})
      .child(icon(each.icon, 16, selected ? theme.text : theme.text_2).fixed())
      .child(Box().fill_rest().one_line().child(tr(each.label)));
  // The label takes the remaining width, which pushes the tag to the right edge.
  if (each.tag) out.child(Box().fixed().font_size(10.5F).color(theme.text_5).child(each.tag));
  return out;
}

// The input lives in the app's settings state and is only shown here, so the typed text outlasts a
// redraw.
Element filter_box(const TarvApp& app, Cx& cx) {
  const Theme& theme = theme_of(cx);
  return Box("settings-filter")
      .row()
      .height(30)
      .fixed()
      .margin(4, 0, 4, 0)
      .padding_x(10)
      .gap(9)
      .align(Align::center)
      .corner_radius(9)
      .fill(theme.surface_4)
      .font_size(13.5F)
      .child(icon("search", 16, theme.text_5).fixed())
      .child(Box().fill_rest().child(ChildView(app.settings.filter)));
}

// Both the English label and its translation count, so "usage" finds its page in every language.
// The navigation asks with an empty query, too, and relies on that matching everything.
bool passes(std::string_view query, const char* label) {
  return text::containsIgnoreCase(label, query) || text::containsIgnoreCase(tr(label), query);
}

}  // namespace

Element settings_page(TarvApp& app, Cx& cx) {
  Box content;
  content.width(percent(100)).max_width(680).center_x().padding({40, 32, 48, 32});
  // The id differs from page to page, so entrance() can tell a change of page from a redraw of the
  // same one.
  const std::string id = "set-" + std::to_string(static_cast<int>(app.settings.page));
  content.child(entrance(id, Box().children(page(app, cx)), 6));
  Box out;
  // Above what scrolls: an answer to a click far down is seen there, too.
  if (app.settings.notice)
    out.child(Box()
                  .fixed()
                  .width(percent(100))
                  .max_width(680)
                  .center_x()
                  .padding({12, 32, 0, 32})
                  .child(notice(*app.settings.notice, app.settings.notice_failed, cx)));
  // Only this inner box scrolls; the notice is its sibling and stays in place.
  return out.child(Box("settings").fill_rest().scroll_y().child(content));
}

Element settings_navigation(const TarvApp& app, Cx& cx) {
  const Theme& theme = theme_of(cx);
  Box out("settings-navigation");
  out.fill_rest().scroll_y().gap(2).padding_x(8);
  // Closing the pages brings the chat back, and the flag asks for the keyboard focus to return to
  // the composer.
  const auto leave = [](TarvApp& app) {
    app.window.close_pages();
    app.window.refocus_composer = true;
  };
  // This entry belongs to no group: the filter never hides it, and its page is just a placeholder.
  out.child(entry({{}, "s-back-app", "Back to app", "arrow-left"}, false, cx).on_click(cx.listener(leave)));
  out.child(filter_box(app, cx));
  // A view, not a copy: it is good only during this call. The listeners below therefore capture a
  // page and never the query.
  const std::string_view query = trim_white_space(app.settings.filter.read().content());
  const auto is_found = [query](const Entry& each) { return passes(query, each.label); };
  for (const Group& group : groups()) {
    // A group without a match loses its heading as well. "usage" leaves the heading Intelligence
    // with one entry and nothing of the other groups.
    if (std::ranges::none_of(group.entries, is_found)) continue;
    if (*group.title)
      out.child(
          Box().fixed().padding({14, 10, 4, 10}).font_size(12).color(theme.text_5).child(tr(group.title)));
    else
      out.child(Box().height(8).fixed());
    for (const Entry& each : group.entries) {
      if (!is_found(each)) continue;
      const auto open = [page = each.page](TarvApp& app, Cx& cx) { app.open_settings(page, cx); };
      out.child(entry(each, each.page == app.settings.page, cx).on_click(cx.listener(open)));
    }
  }
  return out;
}

}  // namespace tarv::views
