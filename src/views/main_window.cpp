/*
 * Assembles the whole window for a frame from the app's state: the sidebar, the main column with
 * title bar and page, the right panel, and the layers over them. Onboarding replaces all of this
 * while it has a step. Otherwise the main column shows the settings, the conversation with its
 * composer, or the welcome page. The root element hears the window-wide actions, which change the
 * app's state. Two parts keep state between frames: the sidebar's slide, and whether the
 * transcript is scrolled away from its end.
 */
#include "src/views/main_window.h"

#include "src/store/db.h"
#include "src/ui/action_table.h"
#include "src/ui/theme_choice.h"
#include "src/ui/widgets.h"
#include "src/views/backdrop.h"
#include "src/views/composer/composer.h"
#include "src/views/media/media.h"
#include "src/views/onboarding/onboarding.h"
#include "src/views/overlays/overlays.h"
#include "src/views/overlays/palette_entries.h"
#include "src/views/panel/panel.h"
#include "src/views/settings/settings.h"
#include "src/views/sidebar/sidebar.h"
#include "src/views/title_bar.h"
#include "src/views/transcript/transcript.h"

namespace tarv::views {

using namespace ui;
using app::TarvApp;

namespace {

// The column on its way in or out.
std::optional<Element> sidebar_column(TarvApp& app, Window& window, Cx& cx) {
  constexpr double slide_ms = 220;
  const bool shows = sidebar_shows(app);
  // `drawn` remembers what the last frame showed, so a slide starts only when the answer changes,
  // whatever caused the change.
  if (std::exchange(app.sidebar.drawn, shows) != shows) app.sidebar.slide = {cx.app().now(), shows};
  float part = shows ? 1 : 0;
  if (app.sidebar.slide) {
    // Time, not a count of frames, drives the slide: 110 ms after the start `passed` is 0.5, which
    // the easing turns into the share of the width. Closing uses the same curve from 1 downwards.
    const double passed = (cx.app().now() - app.sidebar.slide->start) / slide_ms;
    const float moved = anim::ease_out_5(std::clamp(static_cast<float>(passed), 0.0F, 1.0F));
    part = app.sidebar.slide->opening ? moved : 1 - moved;
    if (passed < 1) {
      // Each frame asks for the next one until 220 ms have passed; without this the column would
      // stop halfway until something else caused a redraw.
      window.next_frame();
    } else {
      app.sidebar.slide = std::nullopt;
    }
  }
  if (part <= 0) return std::nullopt;
  // Only the outer box narrows. Its content is held at the right edge and clipped, so the sidebar
  // seems to move out to the left.
  return Box().row().width(sidebar_width * part).fixed().clip().justify(Justify::end).child(sidebar(app, cx));
}

// The one message: an error, or what has become of something. It moves nothing.
Element notice(const std::string& text, Cx& cx) {
  const Theme& theme = theme_of(cx);
  const Element pill = Box("notice")
                           .row()
                           .gap(8)
                           .max_width(520)
                           .align(Align::center)
                           .padding({9, 14, 9, 14})
                           .corner_radius(14)
                           .fill(theme.surface_5)
                           .border(1, theme.overlay_2)
                           .font_size(12.5F)
                           .color(theme.text)
                           .cursor(Cursor::pointer)
                           .occlude()
                           .on_click(cx.listener([](TarvApp& app) { app.window.notice = std::nullopt; }))
                           .child(Box().min_width(0).child(text))
                           .child(icon("close", 10, theme.text_4).fixed());
  // Being absolute, the row takes no room from the page. The text is part of the entrance's id, so
  // a new message enters anew while the same one stays put across frames.
  return Box()
      .row()
      .absolute()
      .top(58)
      .left(20)
      .right(20)
      .justify(Justify::center)
      .child(entrance("notice-" + text, pill, -6));
}

// Actions that are about the whole window; they reach it from any of its elements.
void hear_actions(Element& out, Cx& cx) {
  const auto on = [&](Action action, auto f) { out.on_action(action, cx.listener(f)); };
  // Adapts functions that want the window but not the event. `f` is captured by value, as the
  // listener outlives this call.
  const auto in_window = [&](Action action, auto f) {
    on(action, [f](TarvApp& app, ActionEvent&, Window& window, Cx& cx) { f(app, window, cx); });
  };
  on(command::NewThread, &TarvApp::new_task);
  on(command::OpenFolder, &TarvApp::pick_folder);
  on(command::StopTask, &TarvApp::stop_task);
  on(command::GoBack, &TarvApp::go_back);
  on(command::GoForward, &TarvApp::go_forward);
  // Opens the settings at the page they were last on.
  on(command::OpenSettings, [](TarvApp& app, Cx& cx) { app.open_settings(app.settings.page, cx); });
  on(command::FocusComposer, [](TarvApp& app, Cx& cx) {
    app.window.close_pages();
    app.window.refocus_composer = true;
    cx.notify();
  });
  on(command::ToggleSidebar, toggle_sidebar);
  on(command::ToggleRightPanel, &TarvApp::toggle_right_panel);
  on(command::ShowShortcuts, [](TarvApp& app) { app.window.show_shortcuts = !app.window.show_shortcuts; });
  in_window(command::SearchThreads, search_tasks);
  // Whether the extra exists is asked when the action arrives, not when the listener is added, so
  // an absent one makes the action do nothing.
  const auto on_extra = [&](Action action, const char* id) {
    in_window(action, [id](TarvApp& app, Window& window, Cx& cx) {
      if (has_extra(id)) run_extra(id, app, window, cx);
    });
  };
  on_extra(tarv_extras::FindInTask, "find");
  on_extra(tarv_extras::SavedPrompts, "prompts");
  in_window(tarv_extras::CommandPalette, [](TarvApp& app, Window& window, Cx& cx) {
    if (has_extra("palette")) toggle_palette(app, app::PaletteState::Mode::commands, window, cx);
  });
}

// Decides between conversation and welcome page. A task that is neither loaded nor fresh counts as
// begun although its items are still empty, so that an older conversation doesn't show the welcome
// page while it loads.
bool has_begun(const app::TaskState* task) {
  return task && (!task->items.empty() || task->running || (!task->loaded && !task->fresh));
}

// Leads back to the end of the conversation.
Element jump_button(Cx& cx) {
  const Theme& theme = theme_of(cx);
  const Element button = Box("jump-to-latest")
                             .size(32)
                             .center()
                             .pill()
                             .cursor(Cursor::pointer)
                             .fill(theme.surface_5)
                             .border(1, theme.overlay_2)
                             .color(theme.text_2)
                             .hover_style({.color = theme.text})
                             .occlude(Occlude::clicks)
                             .on_click(cx.listener([](TarvApp& app) { app.chat.show_end(); }))
                             .child(Icon("arrow-down", 17));
  return Box()
      .row()
      .absolute()
      .left(0)
      .right(0)
      .bottom(6)
      .justify(Justify::center)
      .child(entrance("jump", button, 4));
}

// Scrolling draws no view again; only when the end comes or goes, the button does. Who reads the end goes on
// reading it when there is less room.
Element watch_end(const TarvApp& app, Cx& cx) {
  // Keeps the state and the viewport's height as they were when the view was built, to be compared
  // with what the callback finds later.
  const auto look = [scroll = app.chat.scroll, was = app.chat.away,
                     height = app.chat.scroll.viewport().height, weak = cx.weak()](Rect, Window& window) {
    constexpr float near = 4;
    // The vertical offset is zero at the top and negative further down. With a maximum of 500, an
    // offset of -497 leaves 3 and counts as the end; -400 leaves 100 and counts as away.
    const bool away = scroll.max_offset().height + std::min(0.0F, scroll.offset().y) > near;
    // A changed height means that the room shrank, not that the reader scrolled. The view then
    // follows the end and `chat.away` stays as it is, so no button flashes up.
    if (away && !was && scroll.viewport().height != height) {
      scroll.scroll_to_end();
      return window.redraw();
    }
    if (away == was) return;
    // The change is posted, not made during drawing. Several frames may post the same change
    // before the view is built again; the exchange lets only the first of them notify.
    window.app().executor().post([&app = window.app(), weak, away] {
      weak.update(app, [&](TarvApp& self, Cx& cx) {
        if (std::exchange(self.chat.away, away) != away) cx.notify();
      });
    });
  };
  return Canvas(look, {}).absolute().size(0);
}

// The transcript, and what lies over it.
Element conversation(TarvApp& app, Cx& cx) {
  Box out;
  out.fill_rest().child(transcript(app, cx).fill_rest());
  if (auto bar = find_bar(app, cx)) out.child(Box().absolute().top(0).right(20).child(*bar));
  out.child(watch_end(app, cx));
  if (app.chat.away) out.child(jump_button(cx));
  return out;
}

}  // namespace

Element main_window(TarvApp& app, Window& window, Cx& cx) {
  // Set before the views are built, so that those reading it get the width of this frame.
  app.window.narrow = window.size().width < sidebar_width + conversation_width + narrowest_panel;
  if (app.settings.onboarding.step) return onboarding(app, window, cx);
  const Theme& theme = theme_of(cx);
  Box out("window");
  out.row().full_size().fill(theme.bg).color(theme.text).focus_handle(app.window.root_focus);
  out.on_files_dropped(
      cx.listener([](TarvApp& app, FilesEvent& event, Window&, Cx& cx) { app.attach(event.paths, cx); }));
  hear_actions(out, cx);
  if (auto column = sidebar_column(app, window, cx)) out.child(*column);
  Box main;
  const bool begun = has_begun(app.work.active_thread());
  const bool has_scenery = !app.window.settings_open;
  // A chosen picture takes precedence over the sky and also lies behind conversations; the sky is
  // for the welcome page alone. These layers are added before title bar and page so that they lie
  // beneath them.
  if (const auto picture = theme::background_image(db::preferences()); picture && has_scenery) {
    const auto layer = [] { return Box().absolute().inset(0, 0, 0, 0); };
    main.child(layer().child(Image(*picture, Fit::cover).full_size()));
    // A veil of the background colour at 78 percent keeps text readable over the picture.
    main.child(layer().fill(theme.bg.with_alpha(0.78F)));
  } else if (!begun && has_scenery && db::preferences().flag("dither_backdrop", true)) {
    main.child(sky(app, window, cx));
  }
  main.fill_rest().child(title_bar(app, cx));
  if (app.window.settings_open) {
    main.child(settings_page(app, cx).fill_rest());
  } else if (begun) {
    // The composer is a sibling of the conversation, not part of it, so it keeps its place while
    // the transcript scrolls.
    main.child(conversation(app, cx));
    main.child(Box().fixed().padding({4, 20, 18, 20}).child(composer(app, window, true, cx)));
  } else {
    main.child(welcome(app, window, cx).fill_rest());
  }
  if (app.window.notice) main.child(notice(*app.window.notice, cx));
  out.child(main);
  // The settings take the right panel's room as well.
  if (!app.window.settings_open) {
    if (auto column = panel_column(app, window, cx)) out.child(*column);
  }
  hear_panel_resizing(out, app, cx);
  if (auto list = shortcuts(app, cx)) out.child(*list);
  if (!app.window.media) out.child(window_buttons(cx));
  if (auto list = palette(app, cx)) out.child(*list);
  if (auto viewer = media_viewer(app, window, cx)) out.child(*viewer);
  return out;
}

}  // namespace tarv::views
