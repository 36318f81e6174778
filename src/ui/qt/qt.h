// The toolkit on Qt: text, painting, the system. Includes nothing of Qt, so that the views that start it stay
// quick to compile.
#pragma once

#include "src/ui/app.h"
#include "src/ui/platform.h"
#include "src/ui/text_system.h"

namespace tarv::ui {

// Qt's application object; make it before anything else here.
class QtSession {
 public:
  QtSession(int& argc, char** argv);
  ~QtSession();
  QtSession(const QtSession&) = delete;
  int run(App& app);  // until the application quits

 private:
  struct Parts;
  std::unique_ptr<Parts> parts_;
};

std::unique_ptr<TextSystem> make_qt_text();
std::unique_ptr<ImageReader> make_qt_images();
// `assets` holds "icons/".
std::unique_ptr<Platform> make_qt_platform(std::string assets, TextSystem& text);

// A picture of a scene, kept up to date place by place.
class Surface {
 public:
  Surface(TextSystem& text, std::string assets);
  ~Surface();
  Surface(const Surface&) = delete;
  void resize(Size size, float scale);
  // Paints anew what lies in the rectangles.
  void paint(const Scene& scene, std::span<const Rect> damage, bool transparent = false);
  const std::uint32_t* pixels() const;  // premultiplied 0xAARRGGBB
  int width() const;
  int height() const;
  bool save(const std::string& path) const;

 private:
  struct Parts;
  std::unique_ptr<Parts> parts_;
};

}  // namespace tarv::ui
