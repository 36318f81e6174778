// How the user writes, works and is told; languages; the network.
#include "engine/base/files/files.h"
#include "src/config/engine_command.h"
#include "src/config/files.h"
#include "src/system/desktop.h"
#include "src/views/markdown/markdown.h"
#include "src/views/settings/rows.h"

namespace tarv::views {

using namespace ui;
using app::TarvApp;
using i18n::tr;

namespace {

// Serves as the dropdown's id and as the value of open_menu that means this menu is open. Both
// places have to use the same text.
constexpr const char* language_menu = "language";

// A dropdown with the system default on top and the offered languages below, each under its own
// name.
Element language_choice(const TarvApp& app, const std::vector<i18n::Language>& offered, Cx& cx) {
  const std::string chosen = db::preferences().text("language").value_or("system");
  // Case is ignored, so a saved "DE" still finds "de". With nothing saved, "system" is looked for.
  const auto known = std::ranges::find_if(
      offered, [&](const i18n::Language& each) { return text::equalsIgnoreCase(each.code, chosen); });
  // A saved code that is not offered is treated like the system default, in the label and in the
  // menu alike. After this, known may be read only when is_system is false.
  const bool is_system = known == offered.end();
  const std::string label = is_system ? tr("System default") : std::string(known->own_name);
  const auto pick = [&](std::string_view code) {
    return cx.listener([code](TarvApp& app, Cx& cx) { app.choose_language(code, cx); });
  };
  const auto menu = [&] {
    Element out = popover("menu-language", cx).width(220).max_height(320).scroll_y();
    out.child(menu_item("lang-system", tr("System default"), is_system, cx).on_click(pick("system")));
    // The test of is_system comes first in the condition, because known is then the end of the
    // list and must not be read.
    for (const i18n::Language& each : offered)
      out.child(menu_item("lang-" + std::string(each.code), std::string(each.own_name),
                          !is_system && each.code == known->code, cx)
                    .on_click(pick(each.code)));
    return out;
  };
  const bool open = app.window.open_menu == language_menu;
  const auto toggle = [weak = cx.weak(), &application = cx.app()](Window&) {
    weak.update(application, [](TarvApp& self, Cx& cx) {
      // Looks at the state again at the click, since another menu may have been opened after this
      // one was drawn. There is one open_menu for the window, so opening this menu closes any
      // other.
      const bool open = self.window.open_menu == language_menu;
      self.window.open_menu = open ? std::nullopt : std::optional<std::string>(language_menu);
      cx.notify();
    });
  };
  return dropdown({.id = language_menu,
                   .button = dropdown_chip("chip-language", label, open, cx),
                   .open = open,
                   .menu = menu,
                   .toggle = toggle,
                   .right = true});
}

Element font_choice(Cx& cx) {
  // With nothing saved, Geist is the selected chip. A saved value that is none of the three leaves
  // all chips unselected.
  const std::string chosen = db::preferences().text("reply_font").value_or("geist");
  Elements chips;
  for (const auto& [value, label] :
       {std::pair("geist", "Geist"), std::pair("system", "System"), std::pair("mono", "Mono")}) {
    const auto choose = [value](TarvApp& app, Cx& cx) {
      app.tell_setting(db::set_pref("reply_font", value), "", cx);
    };
    chips.push_back(
        chip(std::string("font-") + value, tr(label), chosen == value, cx).on_click(cx.listener(choose)));
  }
  return side_by_side(std::move(chips), 2);
}

Elements app_rows(const TarvApp& app, Cx& cx) {
  Elements rows{control_row({tr("Reply font")}, font_choice(cx), cx)};
  const std::vector<i18n::Language> offered = i18n::offered_languages(cx.app().platform().assets());
  // With one language or none there is nothing to choose, so the row is left out.
  if (offered.size() > 1)
    rows.push_back(control_row({tr("Language"), tr("Menus, messages and the agent")},
                               language_choice(app, offered, cx), cx));
  return rows;
}

// The switch comes first, then the saved models in the order they are tried, then chips for the
// models that can still be added. While the switch is off, it stands alone.
Elements route_rows(const TarvApp& app, Cx& cx) {
  const bool on = db::preferences().flag("route_on", false);
  Elements rows{
      switch_row({tr("Switch models when one fails"),
                  tr("When a model is rate limited, out of room or down, Route moves the same chat, with its "
                     "history, to your next model and tries again.")},
                 "route-on", "route_on", false, cx)};
  if (!on) return rows;
  const Theme& theme = theme_of(cx);
  const std::vector<std::string> route = db::pref_list("route");
  // Adds to rows directly, so a note appears at the point where it is called.
  const auto note = [&](const char* text) {
    rows.push_back(Box().padding_y(8).font_size(12.5F).color(theme.text_4).child(tr(text)));
  };
  const auto& options = app.options_in_force();
  // May be the end of the options when no model option is known. Both uses below test for that
  // before reading it.
  const auto models = std::ranges::find(options, "model", &app::ConfigOption::id);
  // Wraps an edit of the list into a click handler. The model is copied, while f says what to do
  // with it.
  const auto change = [](const std::string& model, auto f) {
    return [model, f](TarvApp& app, Cx& cx) {
      // The edit is made on the stored list at the time of the click, not on the copy drawn here,
      // so changes made in between are kept.
      const auto saved = db::change_pref("route", [&](json::Value& value) {
        // Anything saved under this key that is not a list is replaced by an empty one, so f can
        // rely on getting an array.
        if (!value.array()) value = json::Array{};
        f(*value.array(), model);
      });
      app.tell_setting(saved, "", cx);
    };
  };
  // Entries that are not strings match nothing. The test refers to model without copying it, so it
  // must be used up while model is alive, as both callers do.
  const auto is = [](const std::string& model) {
    return [&model](const json::Value& each) { return each.string() && *each.string() == model; };
  };
  // Serves both the Remove buttons and the chips that add. On ["a", "b"], toggling "a" leaves
  // ["b"] and toggling "c" gives ["a", "b", "c"], so a new model is tried last.
  const auto toggle = [is](json::Array& list, const std::string& model) {
    const auto found = std::ranges::find_if(list, is(model));
    if (found == list.end()) {
      list.emplace_back(model);
    } else {
      list.erase(found);
    }
  };
  // Changes places with the model before it: raising "c" in ["a", "b", "c"] gives ["a", "c", "b"].
  // The first one, or one that is gone, stays as it is.
  const auto raise = [is](json::Array& list, const std::string& model) {
    const auto found = std::ranges::find_if(list, is(model));
    if (found != list.end() && found != list.begin()) std::iter_swap(found, found - 1);
  };
  if (route.empty()) note("Add two or more models below, in the order to try them.");
  for (std::size_t i = 0; i < route.size(); i++) {
    const std::string number = std::to_string(i);
    // A saved model may be missing from the choices, or there may be no choices at all. The row
    // then shows the saved value in place of a name and can still be removed.
    const app::ConfigChoice* choice = models == options.end() ? nullptr : models->choice(route[i]);
    Elements controls;
    // The first model has nothing above it and gets no arrow.
    if (i > 0)
      controls.push_back(icon_button("route-up-" + number, "arrow-up", 14, cx)
                             .on_click(cx.listener(change(route[i], raise))));
    controls.push_back(button("route-rm-" + number, tr("Remove"), false, cx)
                           .on_click(cx.listener(change(route[i], toggle))));
    // Positions count from 0 but are shown from 1, so the second row, i = 1, reads as step 2.
    rows.push_back(
        control_row({choice ? choice->name : route[i],
                     i == 0 ? tr("Tried first after the model in use")
                            : i18n::tr_args("Then this, step {n}", {{"n", std::to_string(i + 1)}})},
                    side_by_side(std::move(controls)), cx));
  }
  // The saved route above stays visible and can be edited; there is just nothing to offer as an
  // addition.
  if (models == options.end()) {
    note("Open a chat once so Tarv can list your models.");
    return rows;
  }
  Box chips;
  chips.row().wrap().gap(6).padding_y(10);
  for (const app::ConfigChoice& choice : models->choices) {
    // Models already in the route are left out, which also makes toggle add rather than remove
    // when a chip is clicked.
    if (std::ranges::find(route, choice.value) != route.end()) continue;
    chips.child(chip("route-add-" + choice.value, choice.name, false, cx)
                    .on_click(cx.listener(change(choice.value, toggle))));
  }
  rows.push_back(chips);
  return rows;
}

// Temporary files of the desktop; the folder itself stays.
void clear_cache(TarvApp& app, Cx& cx) {
  // The files are handled in the background. The view is held weakly meanwhile and is told the
  // result at the end.
  start_task(cx, [&app = cx.app(), weak = cx.weak()]() -> Task<> {
    const auto clear = [] {
      const std::string path = config::home_path("cache");
      double freed = 0;
      // An empty path is turned into an error, so that no folder is opened and nothing is deleted
      // under it.
      const auto folder = path.empty() ? fail(Error::FileNotFound) : fs::openDir(fs::here, path);
      const auto entries = folder ? fs::list(*folder) : fail(folder.error());
      // If the folder cannot be opened or listed, the count stays 0 and the message says 0.0 MB.
      if (!entries) return freed;
      // Counts plain files; a folder's own size is left out.
      const auto add = [&](const fs::Folder& in, const std::string& name) {
        const auto info = fs::statPath(in, name);
        if (info && info->isFile()) freed += static_cast<double>(info->size);
      };
      // Sizes are taken before deleteTree, as there is nothing left to measure afterwards. Files
      // directly in the cache and one folder down are counted. Deeper ones go with their folder
      // but do not add to the number.
      for (const fs::Entry& entry : *entries) {
        add(*folder, entry.name);
        const auto inner = fs::openDir(*folder, entry.name);
        const auto files =
            entry.kind == fs::FileKind::folder && inner ? fs::list(*inner) : fail(Error::NotDir);
        if (files) std::ranges::for_each(*files, [&](const fs::Entry& file) { add(*inner, file.name); });
        (void)fs::deleteTree(*folder, entry.name);
      }
      return freed;
    };
    const double freed = co_await run_in_background(app, clear);
    weak.update(app, [&](TarvApp& self, Cx& cx) {
      // 1 << 20 is the number of bytes in a MB here, so 1572864 bytes are shown as 1.5.
      const std::string size = fmt::format("{:.1f}", freed / (1 << 20));
      self.tell_setting({}, i18n::tr_args("Cleared {x} MB of cache", {{"x", size}}), cx);
    });
  }).detach();
  (void)app;
}

void save_proxy(TarvApp& app, Cx& cx) {
  // White space around the address is dropped before the test below. An empty address passes it
  // and is saved as such.
  const std::string url(trim_white_space(app.settings.proxy.read().content()));
  const std::string except(trim_white_space(app.settings.no_proxy.read().content()));
  // The engine speaks to no others.
  if (!url.empty() && !url.starts_with("http://"))
    return app.tell_setting(told("The proxy must start with http://"), "", cx);
  // Holds copies of both texts, so the saving does not depend on the fields any more.
  const auto save = [url, except] {
    return config::change_json_file("desktop.json", [&](json::Value& file) -> Outcome<> {
      // Both values are written together, even when empty, so an old exception list does not stay
      // behind under a new address.
      file.set("proxy", json::Object{{"url", url}, {"noProxy", except}});
      return {};
    });
  };
  // TRY returns on a failed save, so the proxy is put to use only after the file has been written.
  const auto save_and_use = [save]() -> Outcome<> {
    TRY(save());
    config::use_own_proxy();
    return {};
  };
  app.change_settings(save_and_use, "Network settings saved", cx);
}

// Typing changes nothing by itself; both fields are read when Save is clicked.
Element network(const TarvApp& app, Cx& cx) {
  Box out;
  out.gap(8).padding_y(14).font_size(12);
  out.child(tr("Proxy")).child(text_field(app.settings.proxy, cx).font_size(13));
  out.child(tr("Skip proxy for")).child(text_field(app.settings.no_proxy, cx).font_size(13));
  return out.child(Box()
                       .row()
                       .padding({4, 0, 0, 0})
                       .child(button("proxy-save", tr("Save"), true, cx).on_click(cx.listener(save_proxy))));
}

}  // namespace

// Most switches just name the preference they belong to. Those that also have to act at once get a
// function, which is handed the new state.
Elements general_page(TarvApp& app, Cx& cx) {
  return {
      page_heading("General", "Choose how you write, work and get notified.", cx),
      section("Writing",
              {switch_row({tr("Compact composer"),
                           tr("Use a single row in new tasks and chats. Shift+Enter expands it."),
                           "composer-mini", "Beta"},
                          "beta-composer", "compact_composer", true, cx)},
              cx),
      section("App", app_rows(app, cx), cx),
      section("Route", route_rows(app, cx), cx),
      section(
          "Notifications",
          {switch_row({tr("Notify when a task finishes"), tr("Only while Tarv is in the background")},
                      "notif", "notifications", true, cx),
           switch_row(
               {tr("Play a sound when a task finishes"), tr("Plays the Tarv chime when a task completes")},
               "sound", "sound", true, cx,
               [](bool on, Cx& cx) {
                 // Turning the switch on plays the sound once, so the user hears what to expect.
                 // It runs in the background and does not hold up the window.
                 if (on) cx.app().executor().in_background(system::play_completion_sound);
               }),
           switch_row(
               {tr("Keep computer awake while a task runs"), tr("Prevents idle sleep during active tasks")},
               "awake", "keep_awake", true, cx,
               [weak = cx.weak()](bool, Cx& cx) {
                 // The function is given no TarvApp, so it reaches the app through the weak
                 // handle. The new state is not passed on to update_keep_awake.
                 weak.update(cx.app(), [](TarvApp& app, Cx& cx) { app.update_keep_awake(cx); });
               }),
           switch_row({tr("Reduced motion"), tr("Pause automatic character motion and reduce transitions")},
                      "reduced-motion", "reduced_motion", false, cx,
                      [](bool on, Cx& cx) { cx.app().reduced_motion = on; })},
          cx),
      section(
          "Storage",
          {control_row(
              {tr("Local cache"), tr("Remove temporary screenshots, greetings, and simulator frames")},
              button("cache-clear", tr("Clear cache"), false, cx).on_click(cx.listener(clear_cache)), cx)},
          cx),
      section("Network", {network(app, cx)}, cx)};
}

}  // namespace tarv::views
