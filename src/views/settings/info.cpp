// What is there to know: usage, shortcuts, extras, this version.
#include <ranges>

#include "engine/base/files/files.h"
#include "engine/base/system/clock.h"
#include "engine/base/text/utf8.h"
#include "native/paths.h"
#include "src/system/crashes.h"
#include "src/text/display.h"
#include "src/text/words.h"
#include "src/views/settings/rows.h"

namespace tarv::views {

using namespace ui;
using app::TarvApp;
using i18n::tr;

namespace {

// The table below drives three places: the switches on the extras page, the preference behind each
// switch, and the lines that extras add to the shortcuts page. `key` is not shown to the user:
// "palette" becomes the preference "extra_palette" and the switch id "extra-palette", so renaming
// it makes a saved choice go unread. An empty `shortcut` means there is none to list; the pointer
// itself must not be null, because it is dereferenced and turned into a string.
struct Extra {
  const char *key, *title, *description, *shortcut;
};
// The 5 must match the number of rows. More rows would not compile, but fewer would leave entries
// full of null pointers, which extras_page then appends to a string. Titles and descriptions are
// the source texts that tr() looks up, so they are translated where they are shown and not here.
constexpr std::array<Extra, 5> extras{
    {{"palette", "Command palette", "Jump to any task, action or setting by typing its name", "Ctrl+Shift+P"},
     {"find", "Find in conversation", "Search the open task and step through the matches", "Ctrl+F"},
     {"prompts", "Saved prompts", "Keep messages you send often and insert them again", "Ctrl+Shift+S"},
     {"retry", "Try again with another model",
      "Send your last message to a different model, in the same task", ""},
     {"export", "Export to Markdown", "Save a task as a file you can share. Command output is left out",
      ""}}};

// The text is shown as given, without tr(), so key names read the same in each language.
Element keys(const std::string& text, Cx& cx) {
  return Box().fixed().font_size(12.5F).color(theme_of(cx).text_4).child(text);
}

// Only the label is translated here. Value and caption arrive ready to show, which is why
// usage_page wraps "Local sessions" in tr() itself but passes a formatted cost as it is.
Element figure(const char* label, const std::string& value, const std::string& caption, Cx& cx) {
  const Theme& theme = theme_of(cx);
  return Box()
      .fill_rest()
      .gap(3)
      .child(Box().font_size(12).color(theme.text_4).child(tr(label)))
      .child(Box().font_size(24).font_weight(500).color(theme.text).child(value))
      .child(Box().font_size(12.5F).color(theme.text_4).child(caption));
}

// Made to be the control at the end of a control_row. Input and output stay apart here, while the
// figures at the top of the page show their sum.
Element amount(const threads::Amount& used, Cx& cx) {
  const std::string tokens = i18n::tr_args(
      "{input} in, {output} out",
      {{"input", words::format_count(used.input)}, {"output", words::format_count(used.output)}});
  return side_by_side({Box().font_size(12.5F).color(theme_of(cx).text_4).child(tokens),
                       Box().font_size(12.5F).font_weight(500).child(words::format_cost(used.cost))},
                      10);
}

// A column for each week, today at the bottom right.
Element activity(const threads::UsageStats& stats, bool narrow, Cx& cx) {
  // `daily` is read as one flat run of days, oldest first, seven to a column: week 2, day 3 is
  // index 17. Only whole weeks are drawn, so today lands at the bottom right only while the length
  // is a multiple of 7.
  const Theme& theme = theme_of(cx);
  // The busiest day sets the scale. The floor of 1 keeps the division below from being 0 / 0 when
  // there was no use at all. The list must not be empty, since std::ranges::max needs at least one
  // element.
  const auto most = static_cast<double>(std::max<std::uint64_t>(1, std::ranges::max(stats.daily)));
  Box weeks;
  weeks.row().gap(3);
  // A narrow window drops the eight oldest columns, so the newest weeks stay in view.
  const std::size_t first = narrow ? 8 : 0;  // the latest show
  for (std::size_t week = first; week < stats.daily.size() / 7; week++) {
    Box column;
    column.gap(3);
    for (std::size_t day = 0; day < 7; day++) {
      const std::uint64_t tokens = stats.daily[week * 7 + day];
      // The lower bound of 0.18 keeps a day with very little use distinguishable from an idle one.
      // With the formula below it gives an alpha of 0.28 + 0.72 * 0.18, about 0.41; half of the
      // busiest day gives 0.64 and the busiest day 1.0. Days with no tokens skip this scale and
      // take the neutral overlay.
      const double part = std::clamp(static_cast<double>(tokens) / most, 0.18, 1.0);
      const Color color =
          tokens == 0 ? theme.overlay_1 : theme.accent_2.with_alpha(static_cast<float>(0.28 + 0.72 * part));
      column.child(Box().size(12).fixed().corner_radius(3).fill(color));
    }
    weeks.child(column);
  }
  return Box()
      .gap(10)
      .padding({24, 0, 24, 0})
      .child(Box().font_size(13).font_weight(500).color(theme.text).child(tr("Activity")))
      .child(weeks);
}

// One row that follows the update state: each state picks its title and at most one button. The
// two states that wait for work to end, checking and installing, pass an empty Box as control, so
// nothing can be started twice from here.
Element updates(const TarvApp& app, Cx& cx) {
  using Kind = app::UpdateState::Kind;
  const app::UpdateState& state = app.window.update;
  // Idle, up to date and failed share this button and differ only in its label, so the id
  // "update-check" stays the same across them.
  const auto check = [&](const char* label) {
    return button("update-check", tr(label), false, cx).on_click(cx.listener([](TarvApp& app, Cx& cx) {
      app.check_for_updates(false, cx);
    }));
  };
  const auto ready = i18n::tr_args("Tarv {version} is ready", {{"version", state.info.version}});
  switch (state.kind) {
    case Kind::idle:
      return control_row({tr("Updates")}, check("Check now"), cx);
    case Kind::checking:
      return control_row({tr("Checking for updates")}, Box(), cx);
    case Kind::up_to_date:
      return control_row({tr("Tarv is up to date")}, check("Check again"), cx);
    case Kind::available:
      // Missing notes become an empty description, which control_row leaves out altogether.
      return control_row(
          {ready, state.info.notes.value_or("")},
          button("update-install", tr("Update"), true, cx).on_click(cx.listener(&TarvApp::install_update)),
          cx);
    case Kind::installing:
      return control_row({tr("Downloading the update")}, Box(), cx);
    case Kind::ready:
      return control_row(
          {ready}, button("update-restart", tr("Restart"), true, cx).on_click(cx.listener(&TarvApp::restart)),
          cx);
    case Kind::failed:
      return control_row({tr("The update did not finish"), tr(state.error)}, check("Try again"), cx);
  }
  // Reached only if the state holds a value outside the cases above. Without a default branch,
  // compilers can warn when a new Kind is not handled.
  return Box();
}

// `then` is in seconds since the epoch, while the clock gives milliseconds, hence the division.
// Units are cut, not rounded: 7,199 seconds give "1 h ago" and 200,000 give "2 days ago".
std::string age_of(std::int64_t then) {
  constexpr std::int64_t minute = 60, hour = 3600, day = 86400;
  // A time in the future, as after the clock was set back, counts as zero seconds and so reads "1
  // min ago", the same as anything under two minutes.
  const std::int64_t seconds = std::max<std::int64_t>(0, clock::nowMs() / 1000 - then);
  const auto [text, n] = seconds >= day ? std::pair("{n} days ago", seconds / day)
                         : seconds >= hour
                             ? std::pair("{n} h ago", seconds / hour)
                             : std::pair("{n} min ago", std::max<std::int64_t>(1, seconds / minute));
  return i18n::tr_args(text, {{"n", std::to_string(n)}});
}

// Looks up the newest report each time the page is built, so nothing is cached between builds. No
// path and an empty path both lead to the row without buttons.
Element crashes(Cx& cx) {
  const std::string path = system::latest_crash_report().value_or("");
  if (path.empty())
    return control_row({tr("No crashes"), tr("Reports stay on this computer. Nothing is sent.")}, Box(), cx);
  // The time of the crash is read from the file name: the digits after the last '-', in seconds,
  // as age_of expects. A name ending in "-1700000000.txt" gives 1700000000, because strtoll stops
  // at the first character that is not a digit. Changing how reports are named means changing this
  // too.
  const std::int64_t number = std::strtoll(path.c_str() + path.rfind('-') + 1, nullptr, 10);
  // Opens the folder that holds the report. The address is worked out now and kept by value,
  // because the click comes after this function has returned.
  const auto show = [url = words::file_url(paths::parent(path).value_or("/"))](MouseEvent&, Window& window) {
    window.app().platform().open_url(url);
  };
  // The file is read on the click, not while the page is built, so drawing the row stays cheap.
  // toValidUtf8 is there because the bytes of a report need not be valid text.
  const auto copy = [path](TarvApp& app, Cx& cx) {
    cx.app().platform().set_clipboard({.text = text::toValidUtf8(fs::readFile(fs::here, path).value_or(""))});
    app.tell_setting({}, "Report copied", cx);
  };
  return control_row(
      {tr("Last crash"), age_of(number)},
      side_by_side({button("crash-show", tr("Show file"), false, cx).on_click(show),
                    button("crash-copy", tr("Copy report"), true, cx).on_click(cx.listener(copy))}),
      cx);
}

}  // namespace

Elements usage_page(const TarvApp& app, Cx& cx) {
  Elements out{page_heading("Usage", "Local tokens, daily activity, and estimated cost.", cx)};
  // The numbers may not be there yet. This early return keeps the page to a heading and a spinner,
  // and everything below relies on it when it dereferences `usage`.
  if (!app.settings.usage) {
    out.push_back(
        Box().padding_y(24).center().child(spinning("usage-spin", icon("loading", 16, theme_of(cx).text_4))));
    return out;
  }
  const threads::UsageStats& stats = *app.settings.usage;
  // Cached or other kinds of use are not counted apart: the figure is input plus output, so 1,200
  // in and 300 out count as 1,500.
  const auto tokens = [](const threads::Amount& used) {
    return words::format_count(used.input + used.output);
  };
  out.push_back(Box()
                    .row()
                    .gap(20)
                    .child(figure("Last 7 days", tokens(stats.week), words::format_cost(stats.week.cost), cx))
                    .child(figure("All time", tokens(stats.total), words::format_cost(stats.total.cost), cx))
                    .child(figure("Tasks", std::to_string(stats.sessions), tr("Local sessions"), cx)));
  out.push_back(activity(stats, app.window.narrow, cx));
  Elements models, tasks;
  // Takes the first 30 in the order the statistics give them. Nothing is sorted here, so that
  // order decides which models are cut off.
  for (const threads::ModelUsage& each : stats.by_model | std::ranges::views::take(30)) {
    const auto& known = app.settings.providers.entries;
    // Past use can name a provider that is no longer in the list. Its raw name then stands in for
    // the label.
    const auto entry = std::ranges::find(known, each.provider, &config::ProviderEntry::name);
    const std::string provider = entry == known.end() ? each.provider : entry->label;
    const std::string about = i18n::tr_args("{provider}, {calls} requests",
                                            {{"provider", provider}, {"calls", std::to_string(each.calls)}});
    models.push_back(control_row({each.model, about}, amount(each, cx), cx));
  }
  for (const threads::TaskUsage& each : stats.by_task | std::ranges::views::take(20)) {
    // One request has its own text, since the general one is worded in the plural.
    const std::string calls =
        each.calls == 1 ? tr("1 request")
                        : i18n::tr_args("{calls} requests", {{"calls", std::to_string(each.calls)}});
    tasks.push_back(control_row({each.title, calls}, amount(each, cx), cx));
  }
  if (!models.empty()) out.push_back(section("By model", std::move(models), cx));
  if (!tasks.empty()) out.push_back(section("By task", std::move(tasks), cx));
  return out;
}

Elements extras_page(TarvApp&, Cx& cx) {
  Elements rows;
  for (const Extra& each : extras) {
    const std::string key = std::string("extra_") + each.key;
    // An extra is on until it is switched off, because a missing preference reads as true.
    // shortcuts_page and the check on "extra_prompts" below use the same default and must keep to
    // it.
    const bool on = db::preferences().flag(key, true);
    // Writes the opposite of what was shown when the page was built, not of what is stored at the
    // time of the click.
    const auto flip = [key, on](TarvApp& app, Cx& cx) { app.tell_setting(db::set_pref(key, !on), "", cx); };
    rows.push_back(control_row(
        {tr(each.title), tr(each.description)},
        side_by_side({keys(each.shortcut, cx),
                      toggle_switch(std::string("extra-") + each.key, on, cx).on_click(cx.listener(flip))},
                     12),
        cx));
  }
  Elements out{page_heading("Extras", "Turn off what you don't use.", cx),
               section("Extras", std::move(rows), cx)};
  const std::vector<std::string> prompts = db::pref_list("saved_prompts");
  // The list of prompts belongs to the "prompts" extra: it is hidden when that is off or nothing
  // is saved. Switching the extra off does not delete the prompts.
  if (!db::preferences().flag("extra_prompts", true) || prompts.empty()) return out;
  Elements saved;
  for (std::size_t i = 0; i < prompts.size(); i++) {
    // Holds the text and not the index, so a list that changed since the page was built cannot
    // make this delete a different prompt. Identical prompts all go with one click; entries that
    // are not strings stay.
    const auto remove = [prompt = prompts[i]](TarvApp& app, Cx& cx) {
      const auto changed = db::change_pref("saved_prompts", [&](json::Value& list) {
        if (json::Array* all = list.array())
          std::erase_if(*all,
                        [&](const json::Value& each) { return each.string() && *each.string() == prompt; });
      });
      app.tell_setting(changed, "", cx);
    };
    saved.push_back(
        control_row({words::first_line_snippet(prompts[i])},
                    button(Id("prompt-del", i), tr("Delete"), false, cx).on_click(cx.listener(remove)), cx));
  }
  out.push_back(section("Saved prompts", std::move(saved), cx));
  return out;
}

Elements shortcuts_page(TarvApp&, Cx& cx) {
  // These lines only describe the keys; changing one here does not change what the key does.
  constexpr std::array<std::pair<const char*, const char*>, 11> fixed{
      {{"Ctrl N", "New task"},
       {"Ctrl K", "Search tasks"},
       {"Ctrl O", "Open folder"},
       {"Ctrl L", "Focus the composer"},
       {"Ctrl .", "Stop the running task"},
       {"Ctrl B", "Show or hide the sidebar"},
       {"Ctrl J", "Show or hide the right panel"},
       {"Ctrl ,", "Settings"},
       {"Enter", "Send"},
       {"/", "Commands"},
       {"Ctrl Q", "Quit"}}};
  Elements rows;
  for (const auto& [label, what] : fixed) rows.push_back(control_row({tr(what)}, keys(label, cx), cx));
  for (const Extra& each : extras) {
    // The first character of the shortcut is the terminator when there is none, so "retry" and
    // "export" are left out, as is any extra that is switched off.
    if (*each.shortcut && db::preferences().flag(std::string("extra_") + each.key, true))
      rows.push_back(control_row({tr(each.title)}, keys(each.shortcut, cx), cx));
  }
  return {page_heading("Shortcuts", "Everything you can do without the mouse.", cx),
          section("Keyboard", std::move(rows), cx)};
}

Elements about_page(TarvApp& app, Cx& cx) {
  const Theme& theme = theme_of(cx);
  // The version comes from the updates module, so this page has no number of its own to keep in
  // step.
  const std::string version =
      i18n::tr_args("Version {version}", {{"version", std::string(updates::desktop_version)}});
  Box brand;
  brand.align(Align::center).gap(18).padding({24, 0, 28, 0});
  brand.child(icon("mark", 56, theme.text));
  brand.child(Box()
                  .font_size(13.5F)
                  .color(theme.text_2)
                  .child(i18n::tr_args("by {company}", {{"company", "Quorvel"}})));
  brand.child(Box().font_size(12).color(theme.text_4).child(version));
  return {
      brand,
      section(
          "Updates",
          {updates(app, cx),
           switch_row({tr("Check for updates when Tarv opens"),
                       tr("Tarv asks its update service for the newest version. Nothing about you is sent.")},
                      "auto-update", "auto_update", true, cx)},
          cx),
      section("Crash reports", {crashes(cx)}, cx)};
}

}  // namespace tarv::views
