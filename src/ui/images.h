// Pictures in files: decoded beside the main thread in the size that shows, and forgotten when they no longer
// do.
#pragma once

#include "src/ui/resize.h"

namespace tarv::ui {

class App;
class Window;

using Picture = std::shared_ptr<const RenderImage>;

struct ImageLimits {
  int side = 65535;                  // px
  std::size_t bytes = 256ULL << 20;  // decoded
};

// Reads pictures that come from outside. Nothing is allocated for one that breaks the limits. Every function
// can be called from any thread.
class ImageReader {
 public:
  virtual ~ImageReader() = default;
  // From the file's head; none when it holds no picture that can be shown.
  virtual std::optional<PixelSize> size(const std::string& path) = 0;
  // As large as it shows in the box, but no larger than it is. Of an animation, its first picture.
  virtual Picture read(const std::string& path, Size box, Fit fit) = 0;
  virtual Picture decode(std::string_view bytes, const ImageLimits& limits = {}) = 0;
  // Fitted into the box, or what is wrong with it.
  virtual std::expected<Picture, std::string> draw_svg(const std::string& text, Size box) = 0;
  // As a JPEG file, without what is see-through; empty when it can't be made.
  virtual std::string encode_jpeg(const RenderImage& /*image*/) { return {}; }
  // The application ends: drawings in progress are given up.
  virtual void stop() {}
};

class ImageStore {
 public:
  explicit ImageStore(App& app) : app_(app) {}
  ImageStore(const ImageStore&) = delete;

  // None when the file can't be shown. Looks whether it has changed.
  std::optional<PixelSize> size(const std::string& path);

  struct Found {
    Picture picture;
    bool is_broken = false;
  };
  // The picture for a box of device pixels, called by whatever paints it. Until it has been read: the same
  // one in another size, or none; the window then paints again.
  Found find(const std::string& path, Size box, Fit fit, const Window& window);
  std::size_t bytes() const;

 private:
  struct Version {
    Size box;
    Fit fit = Fit::contain;
    std::int64_t changed = 0;
    Picture picture;
    std::uint64_t used = 0;
  };
  struct File {
    std::int64_t changed = 0;
    std::optional<PixelSize> size;
    bool is_broken = false;  // whatever its head says
    std::vector<Version> versions;
  };
  struct Request {
    std::string path;
    Size box;
    Fit fit;
    std::int64_t changed;
    const Window* window;
    std::uint64_t frame;
    double due;  // ms
  };
  void start_next();
  void finish(const Request& request, Picture picture);
  void forget_unseen();

  App& app_;
  std::unordered_map<std::string, File> files_;
  std::vector<Request> waiting_;
  std::vector<std::string> reading_;
  std::uint64_t clock_ = 0;
};

}  // namespace tarv::ui
