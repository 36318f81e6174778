// Pictures and videos over the whole window.
#include "src/app/app.h"
#include "src/text/display.h"

namespace tarv::app {

// The index may lie past the end: with 3 paths, 7 becomes 2. The empty list must be turned away
// first, because size() - 1 would wrap around to a huge number.
void TarvApp::open_media(std::vector<std::string> paths, std::size_t index, Cx& cx) {
  if (paths.empty()) return;
  window.media.emplace();
  window.media->paths = std::move(paths);
  window.media->index = std::min(index, window.media->paths.size() - 1);
  window.media->opened = cx.app().now();
  window.open_menu = std::nullopt;
  play_video(cx);
}

void TarvApp::step_media(int by, Cx& cx) {
  if (!window.media || window.media->paths.size() < 2) return;
  const auto count = static_cast<int>(window.media->paths.size());
  // Steps wrap at both ends. Adding count keeps the left side of % from going negative: from index
  // 0 of 3, a step of -1 gives (0 - 1 + 3) % 3 = 2. This holds for steps back of up to count.
  window.media->index =
      static_cast<std::size_t>((static_cast<int>(window.media->index) + by + count) % count);
  play_video(cx);
}

// From its start, when a video shows.
void TarvApp::play_video(Cx& cx) {
  constexpr double tick_ms = 33;
  cx.notify();
  // The old player goes before the check below, so stepping from a video to a picture leaves no
  // player behind. window.media must be set by the caller.
  window.media->player.reset();
  if (words::media_kind_of_path(window.media->path()) != words::MediaKind::video || !video::ffmpeg()) return;
  VideoPlayer& player = window.media->player.emplace();
  player.stream = std::make_unique<video::Stream>(window.media->path());
  player.clock = ui::start_task(cx, [&app = cx.app(), weak = cx.weak()]() -> ui::Task<> {
    bool ended = false;
    while (!ended) {
      co_await ui::wait_ms(app, tick_ms);
      // Set before the update, so the loop ends if the update does not get to run its callback.
      ended = true;
      weak.update(app, [&](TarvApp& self, Cx& cx) { ended = self.next_picture(cx); });
    }
  });
}

// The result tells the clock whether to stop. A paused video returns false: the clock keeps
// ticking, and toggle_video only has to flip playing to go on.
bool TarvApp::next_picture(Cx& cx) {
  if (!window.media || !window.media->player) return true;
  VideoPlayer& player = *window.media->player;
  if (!player.playing) return false;
  video::Stream::Next next = player.stream->next();
  // No new picture is ready yet, so the last one stays up and the next tick asks again.
  if (!next.picture && !next.ended) return false;
  if (next.picture) player.picture = std::move(next.picture);
  player.ended = next.ended;
  player.playing = !next.ended;
  cx.notify();
  return next.ended;
}

void TarvApp::toggle_video(Cx& cx) {
  if (!window.media) return;
  std::optional<VideoPlayer>& player = window.media->player;
  // Without a player, or after the end, there is nothing to resume, so the video starts over.
  if (!player || player->ended) return play_video(cx);
  player->playing = !player->playing;
  cx.notify();
}

void TarvApp::close_media(Cx& cx) {
  window.media = std::nullopt;
  window.refocus_composer = true;
  cx.notify();
}

}  // namespace tarv::app
