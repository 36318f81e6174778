/*
 * Paints a scene into a buffer of premultiplied 32-bit pixels. Surface::paint turns clips into
 * device pixels and widens each damaged rectangle a little; Parts then paints the primitives in
 * scene order, cut to that rectangle, each through the paint overload for its shape. Qt draws
 * glyphs, icons and filled paths and shrinks pictures, while the raster functions put the rest
 * into the buffer. Glyphs, icons and shrunk pictures are kept between paintings. resize() has to
 * come first, as it sets the scale and makes the buffer.
 */
#include <QGlyphRun>
#include <QImage>
#include <QPainter>
#include <QPainterPath>
#include <QSvgRenderer>

#include "src/ui/qt/faces.h"
#include "src/ui/qt/qt.h"
#include "src/ui/raster.h"
#include "src/ui/resize.h"

namespace tarv::ui {

namespace {

// Glyphs are drawn at 0, 0.25, 0.5 and 0.75 of a pixel. The key in glyph() has two bits for this,
// so more places would need a wider field there.
constexpr int shifts = 4;                   // places of a glyph within a pixel
constexpr std::size_t most_glyphs = 20000;  // kept as pictures

struct PlacedBitmap {
  Bitmap bitmap;
  int left = 0, top = 0;  // from the glyph's origin
};

// Copies row by row, so the result has no gaps between rows whatever the image's line length is.
// The image must have four bytes a pixel.
Bitmap bitmap_of(const QImage& image) {
  Bitmap out{image.width(), image.height(), {}, {}};
  out.colors.resize(static_cast<std::size_t>(out.width) * static_cast<std::size_t>(out.height));
  for (int y = 0; y < out.height; y++) {
    std::memcpy(out.colors.data() + static_cast<std::ptrdiff_t>(y) * out.width, image.constScanLine(y),
                static_cast<std::size_t>(out.width) * 4);
  }
  return out;
}

// Keeps the shape of a picture and forgets its colours.
void keep_alpha(Bitmap& bitmap) {
  bitmap.alpha.reserve(bitmap.colors.size());
  for (const std::uint32_t color : bitmap.colors)
    bitmap.alpha.push_back(static_cast<std::uint8_t>(color >> 24));
  // The colour is given anew with each draw_bitmap call, so one bitmap serves text or icons of any
  // colour.
  bitmap.colors = {};
}

QImage image_of(const RenderImage& image) {
  // This is a view and not a copy: the picture has to outlive the QImage.
  return {reinterpret_cast<const uchar*>(image.pixels.data()), image.width, image.height, image.width * 4,
          QImage::Format_ARGB32_Premultiplied};
}

}  // namespace

struct Surface::Parts {
  const Faces& faces;
  std::string assets;
  std::vector<std::uint32_t> pixels;
  int width = 0, height = 0;
  float scale = 1;
  std::vector<bool> pictures;  // by face: its glyphs are pictures, as those of emoji
  std::unordered_map<std::uint64_t, PlacedBitmap> glyphs;
  std::array<std::pair<std::uint64_t, const PlacedBitmap*>, 4096> recent{};  // a quicker way to most of them
  std::unordered_map<std::string, Bitmap> icons;
  struct Scaled {
    std::weak_ptr<const RenderImage> source;
    RenderImage image;
    std::uint64_t used = 0;  // by which painting
  };
  std::uint64_t paintings = 0;
  // The key is the picture's address, the part of it that is used and the size it is scaled to. An
  // address can be taken again by a new picture, which is why Scaled also holds a weak pointer to
  // compare.
  std::map<std::tuple<const RenderImage*, int, int, int, int>, Scaled> images;

  Pixels target() { return {pixels.data(), width, height}; }
  // Shares the memory of pixels, so what is painted on it lands in the surface at once. It must
  // not be kept across a resize.
  QImage canvas() {
    return {reinterpret_cast<uchar*>(pixels.data()), width, height, width * 4,
            QImage::Format_ARGB32_Premultiplied};
  }
  Rect to_device(Rect r) const { return {r.x * scale, r.y * scale, r.width * scale, r.height * scale}; }

  // Both go together, since recent points into glyphs. Adding to an unordered_map doesn't move its
  // elements, so the pointers hold until this is called.
  void forget_glyphs() {
    glyphs.clear();
    recent = {};
  }

  bool has_pictures(std::uint32_t face) {
    // Fills the list up to the face asked for, so each face's tables are looked up once.
    while (pictures.size() <= face) {
      const QRawFont& font = faces.face(static_cast<std::uint32_t>(pictures.size()));
      pictures.push_back(!font.fontTable("CBDT").isEmpty() || !font.fontTable("sbix").isEmpty());
    }
    return pictures[face];
  }

  // Gives the glyph's bitmap, drawing it on first use. The reference holds only until a later call
  // empties the store, so use it before asking for the next glyph.
  const PlacedBitmap& glyph(std::uint32_t face, std::uint32_t index, int shift) {
    // Two bits of shift, 32 of index, then the face: face 1, index 5, shift 2 gives (1 << 34) + 20
    // + 2.
    const std::uint64_t key = static_cast<std::uint64_t>(face) << 34 |
                              static_cast<std::uint64_t>(index) << 2 | static_cast<std::uint64_t>(shift);
    // The face lies above bit 32, so it is folded down; otherwise the same index in different
    // faces would share a slot. The key from above lands in slot 22 ^ 4 = 18.
    auto& [known, drawn] = recent[(key ^ key >> 32) % recent.size()];
    // Key 0 is a real glyph and also what an unused slot holds, so the pointer has to be checked
    // too.
    if (known == key && drawn) return *drawn;
    // This must come before the new entry is made and the slot is written, or both would be lost
    // again.
    if (glyphs.size() > most_glyphs) forget_glyphs();
    const auto [found, is_new] = glyphs.try_emplace(key);
    PlacedBitmap& out = found->second;
    known = key;
    drawn = &out;
    if (!is_new) return out;
    const QRawFont& font = faces.face(face);
    const float moved = static_cast<float>(shift) / shifts;
    // Asking a font of pictures for an outline leaves Qt's copy of it in the wrong size.
    const QPainterPath path = has_pictures(face) ? QPainterPath() : font.pathForGlyph(index);
    const QRectF box = (path.isEmpty() ? font.boundingRect(index) : path.boundingRect());
    // A glyph without ink, such as a space, stays in the store with an empty bitmap and isn't
    // measured again.
    if (box.isEmpty()) return out;
    const int margin = path.isEmpty() ? 1 : 0;
    // Rounded outwards, so no ink is cut: a box from 0.6 to 5.2 at scale 2, moved by 0.25, spans
    // 1.45 to 10.65 and gets the pixels 1 to 11. Only x is moved, because lines of text stand on
    // whole rows.
    out.left = static_cast<int>(std::floor(box.left() * scale + moved)) - margin;
    out.top = static_cast<int>(std::floor(box.top() * scale)) - margin;
    const int right = static_cast<int>(std::ceil(box.right() * scale + moved)) + margin;
    const int bottom = static_cast<int>(std::ceil(box.bottom() * scale)) + margin;
    QImage image(right - out.left, bottom - out.top, QImage::Format_ARGB32_Premultiplied);
    image.fill(Qt::transparent);
    QPainter painter(&image);
    painter.setRenderHints(QPainter::Antialiasing | QPainter::SmoothPixmapTransform);
    // Set before the scale, so these distances count in device pixels.
    painter.translate(-out.left + moved, -out.top);
    painter.scale(scale, scale);
    if (path.isEmpty()) {  // a picture: emoji
      QGlyphRun run;
      run.setRawFont(font);
      run.setGlyphIndexes({index});
      run.setPositions({QPointF(0, 0)});
      painter.drawGlyphRun(QPointF(0, 0), run);
    } else {
      painter.fillPath(path, Qt::black);
    }
    painter.end();
    out.bitmap = bitmap_of(image);
    // Outlines are tinted when drawn; glyphs drawn as pictures keep their own colours.
    if (!path.isEmpty()) keep_alpha(out.bitmap);
    return out;
  }

  void paint(const TextShape& text, Rect, const RasterClip& clip) {
    // The baseline goes to a whole row, while x keeps its quarter of a pixel.
    const float y = std::round(text.baseline.y * scale);
    for (const GlyphSpan& span : text.line->spans) {
      const std::uint32_t color = span.run < text.run_colors.size() ? text.run_colors[span.run] : text.color;
      for (std::uint32_t i = span.first; i < span.first + span.count; i++) {
        const Glyph& g = text.line->glyphs[i];
        const float x = (text.baseline.x + g.x) * scale;
        // This looks only at the glyph's origin, before its box is known; the 200 pixels leave
        // room for ink that reaches from there into the clip.
        if (x > static_cast<float>(clip.box.right + 200) || x < static_cast<float>(clip.box.left - 200))
          continue;
        // Rounds to the nearest quarter. 10.3 gives whole 10 and shift 1, thus 10.25; 10.9 gives
        // 11 and shift 0, as the added eighth carries it over.
        const float whole = std::floor(x + 0.5F / shifts);
        const int shift = std::clamp(static_cast<int>((x - whole) * shifts + 0.5F), 0, shifts - 1);
        const PlacedBitmap& placed = glyph(span.face, g.index, shift);
        draw_bitmap(target(), clip, placed.bitmap, static_cast<int>(whole) + placed.left,
                    static_cast<int>(y + std::round(g.y * scale)) + placed.top, color);
      }
    }
  }

  void paint(const IconShape& icon, Rect rect, const RasterClip& clip) {
    // At least one pixel each way, since a QImage without area can't be painted on.
    const int width_px = std::max(1, static_cast<int>(std::lround(rect.width))),
              height_px = std::max(1, static_cast<int>(std::lround(rect.height)));
    // The turn counts in full circles and is kept in steps of 3 degrees: 0.25 is step 30, or 90
    // degrees, and -0.25 becomes 0.75, or 270. The last remainder brings 0.999, which rounds to
    // 120, back to 0. A spinning icon thus needs at most 120 bitmaps a size.
    const int step = static_cast<int>(std::lround((icon.turn - std::floor(icon.turn)) * 120)) % 120;
    const std::string key = icon.name + '/' + std::to_string(width_px) + '/' + std::to_string(step);
    auto found = icons.find(key);
    if (found == icons.end()) {
      QImage image(width_px, height_px, QImage::Format_ARGB32_Premultiplied);
      image.fill(Qt::transparent);
      QSvgRenderer renderer(QString::fromStdString(assets + "/icons/" + icon.name + ".svg"));
      renderer.setAspectRatioMode(Qt::KeepAspectRatio);
      QPainter painter(&image);
      painter.setRenderHint(QPainter::Antialiasing);
      // The origin moves to the middle, so that the icon turns about its centre.
      painter.translate(width_px / 2.0, height_px / 2.0);
      painter.rotate(step * 3);
      // An icon that can't be loaded is kept as an empty bitmap, so its file isn't tried again
      // until the icons are cleared.
      if (renderer.isValid())
        renderer.render(&painter, QRectF(-width_px / 2.0, -height_px / 2.0, width_px, height_px));
      painter.end();
      found = icons.emplace(key, bitmap_of(image)).first;
      keep_alpha(found->second);
    }
    draw_bitmap(target(), clip, found->second, static_cast<int>(std::lround(rect.x)),
                static_cast<int>(std::lround(rect.y)), icon.color);
  }

  void paint(const ImageShape& shape, Rect rect, const RasterClip& clip) {
    const auto [width_px, height_px] =
        fitted({shape.image->width, shape.image->height}, {rect.width, rect.height}, shape.fit);
    const RenderImage& source = *shape.image;
    // A picture close to its size is painted as it is. One that grows, or shrinks to no less than
    // half on both sides, is scaled while painting; the rest go through in_size and are kept. A
    // source 1000 wide is scaled directly at 500 and goes through in_size at 499.
    if (!is_near(source, {width_px, height_px}) && width_px * 2 >= source.width &&
        height_px * 2 >= source.height)
      return paint_scaled(shape, {width_px, height_px}, rect, clip);
    const RenderImage& image = in_size(shape.image, {width_px, height_px}, rect);
    // Centred in its box. A picture that covers the box starts before it, and the rounded shape
    // below cuts what sticks out.
    const int x = static_cast<int>(std::lround(rect.x + (rect.width - static_cast<float>(image.width)) / 2));
    const int y =
        static_cast<int>(std::lround(rect.y + (rect.height - static_cast<float>(image.height)) / 2));
    // The corners are those of what shows.
    const Rect shown = rect.intersection({static_cast<float>(x), static_cast<float>(y),
                                          static_cast<float>(image.width), static_cast<float>(image.height)});
    std::array<float, 4> radius = shape.radius;
    for (float& r : radius) r *= scale;
    draw_image(target(), clip, image, x, y, shape.opacity, RoundRect(shown, radius));
  }

  // Then it is painted as it is.
  static bool is_near(const RenderImage& image, PixelSize size) {
    // Whole-number division: a wish for 1000 pixels allows 5 of difference, one below 200 allows
    // none.
    const auto near = [](int have, int want) { return std::abs(have - want) <= want / 200; };
    return near(image.width, size.width) && near(image.height, size.height);
  }

  void paint_scaled(const ImageShape& shape, PixelSize size, Rect rect, const RasterClip& clip) {
    const int x = static_cast<int>(std::lround(rect.x + (rect.width - static_cast<float>(size.width)) / 2));
    const int y = static_cast<int>(std::lround(rect.y + (rect.height - static_cast<float>(size.height)) / 2));
    const Rect shown = rect.intersection({static_cast<float>(x), static_cast<float>(y),
                                          static_cast<float>(size.width), static_cast<float>(size.height)});
    std::array<float, 4> radius = shape.radius;
    for (float& r : radius) r *= scale;
    // The picture may be larger than its box, so the clip is narrowed to the pixels that the
    // visible part touches.
    const RasterClip inside{
        clip.box.intersection({static_cast<int>(std::floor(shown.x)), static_cast<int>(std::floor(shown.y)),
                               static_cast<int>(std::ceil(shown.right())),
                               static_cast<int>(std::ceil(shown.bottom()))}),
        clip.round};
    draw_scaled(target(), inside, *shape.image, {x, y, x + size.width, y + size.height}, shape.opacity,
                RoundRect(shown, radius));
  }

  // Pictures from files come in the size that shows. Others are scaled here, where speed counts most.
  const RenderImage& in_size(const Picture& source, PixelSize size, Rect box) {
    if (is_near(*source, size)) return *source;
    // Of a strip that covers a box, the middle: all of it could be gigabytes.
    const auto middle = [](int whole, int& shown, float room) {
      // Shortens shown in place and returns how much of the source to use. With 20,000 source
      // pixels shown as 10,000 in a room of 100, zoom is 0.5, part is 202 and shown becomes 101.
      if (static_cast<float>(shown) < 4 * room + 64) return whole;
      const float zoom = static_cast<float>(shown) / static_cast<float>(whole);
      int part = static_cast<int>(room / zoom) + 2;
      // Makes the remainder even, so the same amount is cut from both ends and the middle stays in
      // the middle.
      part = std::min(whole, part + (whole - part) % 2);
      shown = static_cast<int>(std::lround(static_cast<float>(part) * zoom));
      return part;
    };
    const int columns = middle(source->width, size.width, box.width),
              rows = middle(source->height, size.height, box.height);
    // The size here is the one middle() may have shortened, so this has to follow those calls.
    Scaled& scaled = images[{source.get(), columns, rows, size.width, size.height}];
    // Set before the clearing below, which would otherwise throw out the very entry that scaled
    // refers to.
    scaled.used = paintings;
    // True for a new entry, whose pointer is empty, and for one left by another picture at the
    // same address.
    if (scaled.source.lock() != source) {
      // A picture that grows with its window leaves a size behind with each step.
      std::erase_if(images, [&](const auto& entry) { return entry.second.used + 8 < paintings; });
      QImage image = image_of(*source);
      if (columns < source->width || rows < source->height)
        image = image.copy((source->width - columns) / 2, (source->height - rows) / 2, columns, rows);
      image = image.scaled(size.width, size.height, Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
      scaled = {source, {size.width, size.height, bitmap_of(image).colors}, paintings};
    }
    return scaled.image;
  }

  void paint(const PathShape& shape, Rect, const RasterClip& clip) {
    if (shape.stroke > 0) {
      std::vector<std::vector<Point>> lines = shape.lines;
      for (auto& points : lines) {
        for (Point& p : points) p = {p.x * scale, p.y * scale};
      }
      return draw_strokes(target(), clip.box, lines, shape.closed, shape.stroke * scale, shape.color);
    }
    QPainterPath path;
    // Each list of points becomes a closed ring. By Qt's default odd-even rule, a ring inside
    // another leaves a hole.
    for (const auto& points : shape.lines) {
      for (std::size_t i = 0; i < points.size(); i++) {
        const QPointF p(points[i].x, points[i].y);
        if (i == 0)
          path.moveTo(p);
        else
          path.lineTo(p);
      }
      path.closeSubpath();
    }
    QImage image = canvas();
    QPainter painter(&image);
    painter.setRenderHint(QPainter::Antialiasing);
    // The clip counts in device pixels, so it has to be set before the painter is scaled.
    painter.setClipRect(clip.box.left, clip.box.top, clip.box.right - clip.box.left,
                        clip.box.bottom - clip.box.top);
    painter.scale(scale, scale);
    painter.fillPath(path, QColor::fromRgba(shape.color));
  }

  void paint(const Quad& source, Rect rect, const RasterClip& clip) {
    Quad quad = source;
    for (float& radius : quad.radius) radius *= scale;
    // A border that is there never vanishes: 0.3 of a pixel becomes 1, and 0 stays 0.
    const auto line = [&](float px) { return px > 0 ? std::max(1.0F, std::round(px * scale)) : 0; };
    quad.border = {line(source.border.top), line(source.border.right), line(source.border.bottom),
                   line(source.border.left)};
    // Edges stand on whole pixels; marks smaller than that keep their exact place.
    if (rect.width >= 4 || rect.width == std::floor(rect.width)) {
      // Both edges are rounded, not the width, so that boxes sharing an edge meet without a gap: x
      // 10.4 and width 20.4 end at 30.8 and become 10 to 31, a width of 21.
      const float right = std::round(rect.right());
      rect.x = std::round(rect.x);
      rect.width = std::max(1.0F, right - rect.x);
    }
    if (rect.height >= 4 || rect.height == std::floor(rect.height)) {
      const float bottom = std::round(rect.bottom());
      rect.y = std::round(rect.y);
      rect.height = std::max(1.0F, bottom - rect.y);
    }
    fill_quad(target(), clip, rect, quad);
  }

  // Every pixel that a place touches.
  PixelRect touched(Rect rect) const {
    const Rect d = to_device(rect);
    return {static_cast<int>(std::floor(d.x)), static_cast<int>(std::floor(d.y)),
            static_cast<int>(std::ceil(d.right())), static_cast<int>(std::ceil(d.bottom()))};
  }
  // Clips end on whole pixels, as the boxes that they cut do.
  PixelRect rounded(Rect rect) const {
    const Rect d = to_device(rect);
    return {static_cast<int>(std::lround(d.x)), static_cast<int>(std::lround(d.y)),
            static_cast<int>(std::lround(d.right())), static_cast<int>(std::lround(d.bottom()))};
  }

  // The result keeps the order of scene.clips, because a primitive's clip number is used as an
  // index into it. A clip without a radius leaves its round part unset.
  std::vector<RasterClip> clips_of(const Scene& scene) const {
    std::vector<RasterClip> out;
    out.reserve(scene.clips.size());
    for (const Clip& clip : scene.clips) {
      out.push_back({rounded(clip.rect), {}});
      if (clip.radius <= 0) continue;
      const float r = clip.radius * scale;
      const PixelRect round = rounded(clip.round);
      out.back().round = RoundRect(
          {static_cast<float>(round.left), static_cast<float>(round.top),
           static_cast<float>(round.right - round.left), static_cast<float>(round.bottom - round.top)},
          {r, r, r, r});
    }
    return out;
  }

  // The last plain surface over a place: what comes before it needs no painting.
  std::optional<std::size_t> cover_of(const Scene& scene, std::span<const RasterClip> clips,
                                      const PixelRect& place) const {
    // Goes from the last primitive to the first. Only a quad with both colours opaque, square
    // corners and no rounded clip counts, and it has to fill the whole place after clipping.
    for (std::size_t i = scene.primitives.size(); i-- > 0;) {
      const Primitive& primitive = scene.primitives[i];
      const auto* quad = std::get_if<Quad>(&primitive.shape);
      if (!quad || quad->from >> 24 != 255 || quad->to >> 24 != 255 || quad->radius != std::array<float, 4>{})
        continue;
      const RasterClip& clip = clips[primitive.clip];
      const PixelRect box = rounded(primitive.bounds).intersection(clip.box);
      if (!clip.round.is_set() && box.left <= place.left && box.top <= place.top &&
          box.right >= place.right && box.bottom >= place.bottom)
        return i;
    }
    return std::nullopt;
  }

  void paint(const Scene& scene, std::span<const RasterClip> clips, const PixelRect& dirty,
             std::uint32_t ground) {
    const auto cover = cover_of(scene, clips, dirty);
    // The ground is filled only where no such quad hides it. The rows are written directly, so
    // dirty must lie within the buffer; Surface::paint sees to that.
    for (int y = dirty.top; !cover && y < dirty.bottom; y++) {
      std::uint32_t* row = pixels.data() + static_cast<std::ptrdiff_t>(y) * width;
      std::fill(row + dirty.left, row + dirty.right, ground);
    }
    for (std::size_t i = cover.value_or(0); i < scene.primitives.size(); i++) {
      const Primitive& primitive = scene.primitives[i];
      const RasterClip clip{clips[primitive.clip].box.intersection(dirty), clips[primitive.clip].round};
      const PixelRect box = touched(primitive.bounds);
      // One pixel more on each side, for shapes whose rounding carries them just past their
      // bounds.
      if (clip.box.intersection({box.left - 1, box.top - 1, box.right + 1, box.bottom + 1}).is_empty())
        continue;
      const Rect device = to_device(primitive.bounds);
      std::visit([&](const auto& shape) { paint(shape, device, clip); }, primitive.shape);
    }
  }
};

// The reference cast throws std::bad_cast if text isn't a Faces. Only a reference is kept, so the
// text system has to outlive the surface.
Surface::Surface(TextSystem& text, std::string assets)
    : parts_(new Parts{dynamic_cast<const Faces&>(text), std::move(assets)}) {}
Surface::~Surface() = default;

void Surface::resize(Size size, float scale) {
  // A glyph's key doesn't contain the scale, so bitmaps of the old scale would be found again.
  // Scaled pictures can stay, as their key holds device pixels.
  if (scale != parts_->scale) {
    parts_->forget_glyphs();
    parts_->icons.clear();
  }
  parts_->scale = scale;
  parts_->width = static_cast<int>(std::ceil(size.width * scale));
  parts_->height = static_cast<int>(std::ceil(size.height * scale));
  // Wipes what was painted, even at an unchanged size, so the next damage has to cover the whole
  // surface. Pointers from pixels() may no longer hold.
  parts_->pixels.assign(static_cast<std::size_t>(parts_->width) * static_cast<std::size_t>(parts_->height),
                        0);
}

void Surface::paint(const Scene& scene, std::span<const Rect> damage, bool transparent) {
  Parts& p = *parts_;
  p.paintings++;
  // The store holds its sources weakly, so a scaled copy goes with the first painting after its
  // picture has gone.
  std::erase_if(p.images, [](const auto& entry) { return entry.second.source.expired(); });
  const std::vector<RasterClip> clips = p.clips_of(scene);
  for (const Rect& rect : damage) {
    // Grown by one unit each way, rounded outwards and cut to the buffer. Each rectangle starts
    // from the ground or an opaque quad, so where two overlap, translucent shapes aren't laid on
    // twice.
    const PixelRect dirty = p.touched({rect.x - 1, rect.y - 1, rect.width + 2, rect.height + 2})
                                .intersection({0, 0, p.width, p.height});
    if (!dirty.is_empty()) p.paint(scene, clips, dirty, transparent ? 0 : 0xFF000000);
  }
}

// Rows follow each other without gaps, width() pixels each. The pointer holds until the next
// resize.
const std::uint32_t* Surface::pixels() const {
  return parts_->pixels.data();
}
int Surface::width() const {
  return parts_->width;
}
int Surface::height() const {
  return parts_->height;
}
bool Surface::save(const std::string& path) const {
  // Qt picks the file format from the ending of the path and gives false if it can't write.
  return parts_->canvas().save(QString::fromStdString(path));
}

}  // namespace tarv::ui
