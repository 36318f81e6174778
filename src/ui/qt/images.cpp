/*
 * Reads pictures with Qt and draws SVG through the program rsvg-convert, whose PNG is then decoded
 * like other bytes. read() and decode() both end in load(), which checks format and size before it
 * decodes the pixels, picks a cheaper scale for JPEG and brings the result to the wanted size.
 * Failures give an empty result, or for SVG a sentence to show. Large pictures share one lock, and
 * the SVG processes one cancel source.
 */
#include <QBuffer>
#include <QFile>
#include <QImage>
#include <QImageReader>

#include "engine/base/files/files.h"
#include "engine/base/system/process.h"
#include "src/ui/qt/qt.h"

namespace tarv::ui {

namespace {

constexpr std::size_t most_file_bytes = 256 << 20;
// At four bytes a pixel this is 96 MiB: 6000 x 4000 stays below it, 7000 x 4000 goes above.
constexpr std::int64_t large_pixels = 24 << 20;
constexpr float most_svg_side = 3000;

// Qt knows more formats, and also opens SVG; those readers take no limits.
constexpr std::array formats = {"png", "jpeg", "webp", "gif", "bmp", "ico"};

// The size as it is stored: a photo may be turned by a quarter.
std::optional<PixelSize> stored_size(QImageReader& reader, const ImageLimits& limits) {
  // The content decides, not the file's name. The turn is applied only when the pixels are read,
  // so the size below is still the unturned one.
  reader.setDecideFormatFromContent(true);
  reader.setAutoTransform(true);
  const QByteArray format = reader.format();
  if (std::ranges::none_of(formats, [&](const char* known) { return format == known; })) return std::nullopt;
  PixelSize size;
  if (format == "gif") {  // Qt would read all of it
    // peek() leaves the device at its start for the reader. Bytes 6 to 9 hold width and height,
    // low byte first: 80 02 is 640.
    const QByteArray head = reader.device()->peek(10);
    const auto number = [&](int at) {
      return static_cast<std::uint8_t>(head[at]) | static_cast<std::uint8_t>(head[at + 1]) << 8;
    };
    if (head.size() == 10) size = {number(6), number(8)};
  } else {
    size = {reader.size().width(), reader.size().height()};
  }
  // A pixel takes four bytes. The product is made in size_t, as 50000 x 50000 wouldn't fit an int.
  if (size.width < 1 || size.height < 1 || size.width > limits.side || size.height > limits.side ||
      static_cast<std::size_t>(size.width) * static_cast<std::size_t>(size.height) > limits.bytes / 4)
    return std::nullopt;
  return size;
}

// The flag is also part of a turn by 270 degrees, but not of one by 180, which leaves width and
// height as they are.
bool is_turned(const QImageReader& reader) {
  return reader.transformation().testFlag(QImageIOHandler::TransformationRotate90);
}

PixelSize turned(PixelSize size, bool by_a_quarter) {
  return by_a_quarter ? PixelSize{size.height, size.width} : size;
}

// A small JPEG can ask for thousands of passes over all of its pixels; honest ones have about ten.
bool has_many_passes(std::string_view bytes) {
  // Each FF DA starts a scan; within a scan's coded data FF isn't followed by DA, so none is
  // counted there by chance. 200 are let through, 201 not.
  int passes = 0;
  for (std::size_t at = 0; (at = bytes.find("\xFF\xDA", at)) != bytes.npos; at += 2) {
    if (++passes > 200) return true;
  }
  return false;
}

// What the drawing program says, in the words that users read.
std::string svg_fault(std::string_view said) {
  while (!said.empty() && said.back() == '\n') said.remove_suffix(1);
  if (said.find("dimensions") != said.npos) return "SVG has an invalid size";
  if (said.find("elements") != said.npos && said.find("more than") != said.npos)
    return "the maximum number of SVG elements has been reached";
  constexpr std::string_view start = "on line ", mark = " of data: ";
  const std::size_t line = said.find(start), reason = said.find(mark);
  if (line != said.npos && reason != said.npos && line < reason)
    return "SVG data parsing failed cause " + std::string(said.substr(reason + mark.size())) + " (" +
           std::string(said.substr(line + 3, reason - line - 3)) + ")";
  // Otherwise it's what follows the first colon and space, or the whole message without them.
  const std::size_t colon = said.find(": ");
  return "SVG data parsing failed cause " + std::string(said.substr(colon == said.npos ? 0 : colon + 2));
}

class QtImages : public ImageReader {
 public:
  // The limit holds for the whole process, not just for this object.
  QtImages() { QImageReader::setAllocationLimit(ImageLimits().bytes >> 20); }  // MiB

  std::optional<PixelSize> size(const std::string& path) override {
    const auto info = fs::statTarget(fs::here, path);
    if (!info || !info->isFile()) return std::nullopt;  // a pipe might keep us waiting
    QFile file(QString::fromStdString(path));
    if (!file.open(QIODevice::ReadOnly)) return std::nullopt;
    QImageReader reader(&file);
    const auto size = stored_size(reader, {});
    return size ? std::optional(turned(*size, is_turned(reader))) : std::nullopt;
  }

  Picture read(const std::string& path, Size box, Fit fit) override {
    const auto bytes = fs::readFile(fs::here, path, {.limit = most_file_bytes});
    return bytes ? load(*bytes, {}, [&](PixelSize whole) { return fitted(whole, box, fit); }) : nullptr;
  }
  Picture decode(std::string_view bytes, const ImageLimits& limits) override {
    return load(bytes, limits, [](PixelSize whole) { return whole; });
  }

  std::string encode_jpeg(const RenderImage& image) override {
    // Wraps the pixels without a copy, so `image` has to last until they are saved. A failed save
    // gives an empty string.
    const QImage pixels(reinterpret_cast<const uchar*>(image.pixels.data()), image.width, image.height,
                        QImage::Format_ARGB32_Premultiplied);
    QByteArray bytes;
    QBuffer buffer(&bytes);
    return pixels.save(&buffer, "JPEG", 90) ? bytes.toStdString() : std::string();
  }

  // In a process of its own: a drawing that never ends is ended, and no fault reaches this one.
  std::expected<Picture, std::string> draw_svg(const std::string& text, Size box) override {
    const auto side = [](float px) {
      // Whole pixels from 1 to 3000: 0.4 gives 1, 120.7 gives 120.
      return std::to_string(static_cast<int>(std::clamp(px, 1.0F, most_svg_side)));
    };
    process::RunOptions options;
    options.arguments = {"rsvg-convert", "--format=png", "--keep-aspect-ratio", "--width=" + side(box.width),
                         "--height=" + side(box.height)};
    options.input = process::Stream::pipe;
    options.inputText = text;
    options.outputLimit = 64 << 20;
    options.errorLimit = 64 << 10;
    options.timeoutMs = 5'000;
    options.cancel = stopping_.token();
    const auto drawn = process::run(options);
    // Asked first, or else the next check would blame time or memory.
    if (!drawn && drawn.error() == Error::FileNotFound)
      return std::unexpected("the program rsvg-convert is missing (package librsvg2-bin)");
    if (!drawn) return std::unexpected("the picture takes too much time or memory");
    if (!drawn->succeeded()) return std::unexpected(svg_fault(drawn->errorOutput));
    Picture picture = decode(drawn->output, {});
    if (!picture) return std::unexpected("SVG has an invalid size");
    return picture;
  }

  void stop() override { stopping_.cancel(); }

 private:
  template <class Wanted>
  Picture load(std::string_view bytes, const ImageLimits& limits, Wanted wanted) {
    // Borrows the bytes, which have to last until the return.
    QByteArray data = QByteArray::fromRawData(bytes.data(), static_cast<qsizetype>(bytes.size()));
    QBuffer buffer(&data);
    buffer.open(QIODevice::ReadOnly);
    QImageReader reader(&buffer);
    const auto stored = stored_size(reader, limits);
    if (!stored) return nullptr;
    const PixelSize whole = turned(*stored, is_turned(reader));
    PixelSize size = wanted(whole);
    // Pictures are made smaller, not larger.
    size = {std::min(size.width, whole.width), std::min(size.height, whole.height)};
    if (reader.format() == "jpeg") {
      if (has_many_passes(bytes)) return nullptr;
      // It can be read at a half, a quarter or an eighth of its size, in much less time and memory.
      int part = 8;
      while (part > 1 && (whole.width / part < size.width || whole.height / part < size.height)) part /= 2;
      // With 4000 x 3000 wanted at 600 x 450, an eighth is too small (500 x 375), so a quarter is
      // read and resized() does the rest. Qt scales before it turns, hence the stored sides and
      // not those of `whole`.
      if (part > 1) reader.setScaledSize({stored->width / part, stored->height / part});
    }
    // Large ones one after the other: together they would take too much memory.
    std::unique_lock lock(large_, std::defer_lock);
    // Held to the end of the function, so over the conversion and the resizing too.
    if (std::int64_t{whole.width} * whole.height > large_pixels) lock.lock();
    QImage image = reader.read();
    if (image.isNull()) return nullptr;
    // The view below takes the pixels as 32-bit words in rows without gaps, which this format
    // gives.
    image.convertTo(QImage::Format_ARGB32_Premultiplied);
    const PixelView pixels(reinterpret_cast<const std::uint32_t*>(image.constBits()), image.width(),
                           image.height());
    return std::make_shared<RenderImage>(resized(pixels, size.width, size.height));
  }

  std::mutex large_;
  CancelSource stopping_;
};

}  // namespace

std::unique_ptr<ImageReader> make_qt_images() {
  return std::make_unique<QtImages>();
}

}  // namespace tarv::ui
