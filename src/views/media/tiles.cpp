/*
 * Builds the tiles for pictures and videos in messages and replies; a click hands their paths to
 * open_media. message_media takes its paths as they come, while reply_media first has to turn a
 * link's target into an existing file and returns nothing where that fails. Both fill their tiles
 * with media_face, and shape_of gives the proportions where a tile isn't square.
 */
#include "engine/base/files/files.h"
#include "engine/base/files/paths.h"
#include "engine/base/text/url.h"
#include "src/text/display.h"
#include "src/ui/widgets.h"
#include "src/views/media/media.h"

namespace tarv::views {

using namespace ui;
using app::TarvApp;
using words::MediaKind;
using Cx = TarvApp::Cx;

namespace {

constexpr Color white{0, 0, 1, 1};

// Width divided by height. Videos count as 16:9 without a look at the file.
float shape_of(const std::string& path, Cx& cx) {
  if (words::media_kind_of_path(path) == MediaKind::video) return 16.0F / 9;
  const auto size = cx.app().images().size(path);
  // Stands in while no size is known, and keeps a height of zero out of the division.
  if (!size || size->width == 0 || size->height == 0) return 4.0F / 3;
  // Very long or tall pictures are held in bounds and cropped by Fit::cover: 4000 by 1000 gives
  // 2.6 instead of 4.
  return std::clamp(static_cast<float>(size->width) / static_cast<float>(size->height), 0.4F, 2.6F);
}

auto open(std::vector<std::string> paths, std::size_t index, Cx& cx) {
  // The listener runs after this call has returned, so it owns its list of paths.
  return cx.listener(
      [paths = std::move(paths), index](TarvApp& app, Cx& cx) { app.open_media(paths, index, cx); });
}

}  // namespace

Element media_face(const std::string& path, float sign, Cx& cx) {
  if (words::media_kind_of_path(path) == MediaKind::image) return Image(path, Fit::cover).full_size();
  Box out;
  out.full_size().fill(Color{0, 0, 0.08F, 1});
  // Draws the view again, which asks for the still once more. The weak handle doesn't keep the
  // view alive until then.
  const auto show = [weak = cx.weak(), &app = cx.app()] {
    weak.update(app, [](TarvApp&, Cx& cx) { cx.notify(); });
  };
  // Without a still the dark ground remains. The play sign is added later and so lies on top in
  // both cases.
  if (const auto still = video::poster(path, cx.app().executor(), show))
    out.child(Image(*still, Fit::cover).full_size());
  return out.child(Box()
                       .absolute()
                       .inset(0, 0, 0, 0)
                       .center()
                       .child(Box()
                                  .size(sign * 2.2F)
                                  .center()
                                  .pill()
                                  .fill(Color{0, 0, 0, 0.5F})
                                  .child(icon("play", sign, white))));
}

Element message_media(const std::vector<std::string>& paths, std::size_t message, Cx& cx) {
  constexpr float height = 176, square = 116;
  Box out;
  out.row().wrap().justify(Justify::end).gap(6).max_width(520);
  const bool alone = paths.size() == 1;
  for (std::size_t i = 0; i < paths.size(); i++) {
    // A single video would be 176 * 16 / 9, about 313 wide, and is held to 300. Several files
    // become squares, four to a row: 4 * 116 + 3 * 6 is 482 of 520.
    const float width = alone ? std::clamp(height * shape_of(paths[i], cx), 112.0F, 300.0F) : square;
    out.child(Box(Id(Id("um", message), i))
                  .width(width)
                  .height(alone ? height : square)
                  .fixed()
                  .corner_radius(16)
                  .clip()
                  .cursor(Cursor::pointer)
                  .fill(theme_of(cx).overlay_1)
                  .on_click(open(paths, i, cx))
                  .child(media_face(paths[i], 17, cx)));
  }
  return out;
}

std::optional<Element> reply_media(const std::string& target, const std::string& folder, Cx& cx) {
  constexpr float widest = 520, highest = 360;
  std::string path =
      target.starts_with("file://") ? words::file_url_to_path(target) : url::percentDecode(target);
  // Addresses on the web end here, before any file is looked up.
  if (path.empty() || path.contains("://")) return std::nullopt;
  const MediaKind kind = words::media_kind_of_path(path);
  if (kind == MediaKind::other) return std::nullopt;
  if (!paths::isAbsolute(path)) {
    // A path of the project stays in it, also through links.
    const auto inside = fs::realPath(paths::join({folder, path}));
    // The folder is resolved as well, since it may itself lie behind a link and the comparison
    // needs two real paths.
    const auto top = fs::realPath(folder);
    if (!inside || !top || !paths::containsPath(*top, *inside)) return std::nullopt;
    path = *inside;
  }
  const auto info = fs::statTarget(fs::here, path);
  if (!info || !info->isFile() || info->size == 0) return std::nullopt;
  const Theme& theme = theme_of(cx);
  const float shape = shape_of(path, cx);
  // The height follows from the width, so both limits hold: 16:9 would be 640 wide and becomes 520
  // by 292.5, while a square stays 360 by 360.
  const float width = std::min(widest, highest * shape);
  return Box().row().child(Box(Id("reply-media", std::hash<std::string>()(path)))
                               .width(width)
                               .height(width / shape)
                               .corner_radius(12)
                               .clip()
                               .fill(theme.surface_3)
                               .cursor(Cursor::pointer)
                               .on_click(open({path}, 0, cx))
                               .child(media_face(path, 20, cx)));
}

}  // namespace tarv::views
