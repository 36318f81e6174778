// What the desktop needs of the system around it. Tests have one of their own.
#pragma once

#include "src/ui/images.h"

namespace tarv::ui {

class Window;

struct ClipboardImage {
  std::string mime;  // "image/png"
  std::string bytes;
};
struct ClipboardItem {
  std::optional<std::string> text;
  std::vector<ClipboardImage> images;
  std::vector<std::string> paths;
  // Its text, or its paths one a line when it has none.
  std::string plain_text() const;
};

struct PathRequest {
  bool folders = false, many = false;
  std::string prompt;
};

enum class WindowKind : std::uint8_t { normal, pet };
enum class Background : std::uint8_t { opaque, transparent, blurred };

struct WindowOptions {
  std::string title;
  Size size{1280, 820};
  std::optional<Point> position;  // on the screen; none: in its middle
  Size min_size;
  WindowKind kind = WindowKind::normal;
  Background background = Background::opaque;
  bool focused = true, topmost = false;
};

struct Display {
  Rect work_area;
  float scale = 1;
};

// The system's side of one window.
class PlatformWindow {
 public:
  virtual ~PlatformWindow() = default;
  virtual void request_frame() = 0;
  virtual void set_cursor(Cursor cursor) = 0;
  // The focused input's text, selection or place has changed.
  virtual void input_changed() = 0;
  // The input method forgets what it was composing; the text has it already.
  virtual void end_composition() = 0;
  virtual float scale() const = 0;
  virtual Rect bounds() const = 0;
  virtual void set_bounds(Rect bounds) = 0;
  virtual bool is_active() const = 0;
  virtual bool is_maximized() const = 0;
  virtual bool is_full_screen() const = 0;
  virtual void start_move() = 0;
  virtual void minimize() = 0;
  virtual void zoom() = 0;
  virtual void close() = 0;
  virtual void set_topmost(bool on) = 0;
  virtual void set_background(Background background) = 0;
};

class Platform {
 public:
  virtual ~Platform() = default;
  virtual double now() = 0;  // milliseconds
  virtual void wake() = 0;   // from any thread: the executor has something to run
  virtual std::unique_ptr<PlatformWindow> open_window(const WindowOptions& options, Window& window) = 0;
  virtual std::vector<Display> displays() = 0;  // the primary one first
  virtual ClipboardItem clipboard() = 0;
  virtual void set_clipboard(ClipboardItem item) = 0;
  // The chosen paths; none when the user gave up.
  virtual void ask_paths(const PathRequest& request, std::function<void(std::vector<std::string>)> done) = 0;
  virtual void ask_new_path(const std::string& folder, const std::string& name,
                            std::function<void(std::optional<std::string>)> done) = 0;
  virtual void open_url(const std::string& url) = 0;
  virtual bool is_dark() = 0;  // the system's appearance
  virtual void beep() = 0;
  virtual void quit() = 0;
  virtual ImageReader& images() = 0;
  virtual const std::string& assets() = 0;  // the folder of icons and characters
};

}  // namespace tarv::ui
