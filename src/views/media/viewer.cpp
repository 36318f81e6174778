/*
 * Builds the overlay that shows one picture or video from a list on top of the window.
 * media_viewer returns nothing while app.window.media is empty; otherwise it reads the path, index
 * and player from there and lays out a top bar, the content and, for several files, a step button
 * on either side. Clicks and keys don't touch that state here: they call methods of TarvApp to
 * step, pause or close, and the next build shows the result. A video without a working player gets
 * a screen that offers the system player instead.
 */
#include "native/paths.h"
#include "src/system/desktop.h"
#include "src/text/display.h"
#include "src/text/i18n.h"
#include "src/ui/widgets.h"
#include "src/views/media/media.h"

namespace tarv::views {

using namespace ui;
using app::MediaViewer;
using app::TarvApp;
using i18n::tr;
using Cx = TarvApp::Cx;

namespace {

// It is dark in every theme.
constexpr Color text{0, 0, 0.96F, 1}, muted{0, 0, 0.96F, 0.62F}, faint{0, 0, 1, 0.1F},
    ground{0.6111F, 0.12F, 0.04F, 0.97F};

// The handler keeps its own copy of the path, since by the time of the click the viewer may show
// another file or be closed.
Handler<MouseEvent> open_outside(const std::string& path) {
  return [path](MouseEvent&, Window& window) { window.app().platform().open_url(words::file_url(path)); };
}

Element text_button(const char* id, const std::string& label) {
  return Box(id)
      .row()
      .height(30)
      .fixed()
      .padding_x(12)
      .align(Align::center)
      .corner_radius(8)
      .cursor(Cursor::pointer)
      .font_size(13)
      .font_weight(500)
      .color(muted)
      .hover_style({.fill = faint, .color = text})
      .child(Text(label).no_wrap());
}

// The index counts from zero and the shown place from one: index 0 of 3 files reads "1 / 3". A
// single file gets no count. The name may shrink while the count is fixed, so a long name gives
// way first.
Element title(const MediaViewer& viewer) {
  Box out;
  out.row().fill_rest().align(Align::center).gap(10).padding_x(8).font_size(13.5F);
  out.child(Box("mv-title").min_width(0).one_line().font_weight(600).child(paths::name(viewer.path())));
  if (viewer.paths.size() > 1) {
    const std::string place = std::to_string(viewer.index + 1) + " / " + std::to_string(viewer.paths.size());
    out.child(Box("mv-count").fixed().font_family(Family::mono).font_size(12.5F).color(muted).child(place));
  }
  return out;
}

Element top_bar(const MediaViewer& viewer, Cx& cx) {
  const std::string& path = viewer.path();
  // The path is copied into the handler and again into the task, so neither depends on the viewer
  // staying open. The work runs in the background to keep the window responsive, and its result is
  // dropped: a failure shows nothing.
  const auto reveal = [path, &app = cx.app()](MouseEvent&, Window&) {
    app.executor().in_background([path] { (void)system::reveal_file(path); });
  };
  return Box()
      .row()
      .height(56)
      .fixed()
      .padding_x(16)
      .gap(4)
      .align(Align::center)
      .child(title(viewer))
      .child(text_button("mv-open", tr("Open")).on_click(open_outside(path)))
      .child(text_button("mv-reveal", tr("Show in folder")).on_click(reveal))
      .child(Box("mv-close")
                 .size(32)
                 .fixed()
                 .center()
                 .corner_radius(8)
                 .cursor(Cursor::pointer)
                 .hover_style({.fill = faint})
                 .on_click(cx.listener(&TarvApp::close_media))
                 .child(icon("close", 14, text)));
}

// Neither button is disabled at the first or last file; what a step past the end does is up to
// step_media.
Element step_button(const char* id, const char* name, int by, Cx& cx) {
  return Box(id)
      .size(44)
      .fixed()
      .align_self(Align::center)
      .center()
      .pill()
      .cursor(Cursor::pointer)
      .hover_style({.fill = faint})
      .on_click(cx.listener([by](TarvApp& app, Cx& cx) { app.step_media(by, cx); }))
      .child(icon(name, 22, text));
}

// What the user can do with a video that doesn't play here.
Element unplayable(const std::string& path, bool failed, Cx& cx) {
  Box out;
  out.full_size().center().gap(16).font_size(13.5F).color(muted);
  // The still is optional: without one, the message and the button stand alone.
  if (const auto still = video::poster(path, cx.app().executor(), [] {}))
    out.child(Box().width(560).height(315).corner_radius(14).clip().child(Image(*still).full_size()));
  // A player that failed means the format is the trouble; no player at all leads to the hint about
  // ffmpeg.
  out.child(failed ? tr("This video format can't be played here.")
                   : tr("Install ffmpeg to play videos inside Tarv."));
  return out.child(text_button("mv-play-ext", tr("Play in system player"))
                       .height(36)
                       .fill(faint)
                       .color(text)
                       .on_click(open_outside(path)));
}

Element video_element(const MediaViewer& viewer, Cx& cx) {
  const auto& player = viewer.player;
  // Past this condition has_value() tells the two cases apart: false when there is no player, true
  // when there is one that failed.
  if (!player || player->failed()) return unplayable(viewer.path(), player.has_value(), cx);
  Box out("mv-video");
  out.full_size().cursor(Cursor::pointer).on_click(cx.listener(&TarvApp::toggle_video));
  // Before the first picture the box is empty, but it can still be clicked.
  if (player->picture) out.child(Image(player->picture).full_size());
  // The badge below is for a paused video, so a playing one is done here.
  if (player->playing) return out;
  return out.child(Box()
                       .absolute()
                       .inset(0, 0, 0, 0)
                       .center()
                       .child(Box("mv-paused")
                                  .size(64)
                                  .center()
                                  .pill()
                                  .fill(Color{0, 0, 0, 0.55F})
                                  .child(icon("play", 26, text))));
}

// Left, right and space are used up here, space even for a picture, where there is no player to
// toggle. Other keys return before stop_propagation, so handlers further out still get them.
void on_key(TarvApp& app, KeyEvent& event, Window&, Cx& cx) {
  const std::string& key = event.keystroke.key;
  if (key == "left" || key == "right") {
    app.step_media(key == "left" ? -1 : 1, cx);
  } else if (key == "space") {
    if (app.window.media->player) app.toggle_video(cx);
  } else {
    return;
  }
  event.stop_propagation();
}

}  // namespace

std::optional<Element> media_viewer(const TarvApp& app, Window& window, Cx& cx) {
  if (!app.window.media) return std::nullopt;
  const MediaViewer& viewer = *app.window.media;
  // Keys reach on_key only with the focus here, so each build takes it back if something else has
  // it.
  if (!window.has_focus(app.window.media_focus)) window.focus(app.window.media_focus);
  // The kind comes from the path, not from the player, so a video that has no player reaches the
  // unplayable screen and isn't handed to Image.
  const bool is_video = words::media_kind_of_path(viewer.path()) == words::MediaKind::video;
  Box out("media-viewer");
  out.absolute().inset(0, 0, 0, 0).fill(ground).color(text).occlude();
  out.focus_handle(app.window.media_focus).on_key_down(cx.listener(on_key));
  out.on_escape(cx.listener(&TarvApp::close_media));
  out.child(top_bar(viewer, cx));
  Box content("mv-backdrop");
  content.row().fill_rest().min_height(0).gap(16).padding({0, 16, 32, 16});
  // A click on the padding or the gaps closes the viewer. The content box fills the rest of the
  // row and occludes the backdrop, so a click on the picture doesn't count as one beside it.
  content.on_click(cx.listener(&TarvApp::close_media));
  const bool several = viewer.paths.size() > 1;
  if (several) content.child(step_button("mv-prev", "chevron-left", -1, cx));
  content.child(Box("mv-content")
                    .fill_rest()
                    .occlude()
                    .child(is_video ? video_element(viewer, cx) : Image(viewer.path()).full_size()));
  if (several) content.child(step_button("mv-next", "chevron-right", 1, cx));
  // The id holds viewer.opened, so builds with the same value share one entrance and a redraw
  // doesn't start it again.
  return entrance("mv-in-" + std::to_string(viewer.opened), out.child(content), 0);
}

}  // namespace tarv::views
