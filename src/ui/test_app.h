// The desktop without a display: tests build a view, find elements by id, click, type and turn the clock.
#pragma once

#include "src/ui/node.h"
#include "src/ui/theme.h"
#include "src/ui/window.h"

namespace tarv::ui {

// A text system that needs no fonts: every character is 0.6 of the size wide.
std::unique_ptr<TextSystem> make_plain_text();

// Finds a picture nowhere.
std::unique_ptr<ImageReader> make_no_images();

// A system that only remembers what it was asked.
class TestPlatform : public Platform {
 public:
  double now() override { return time; }
  void wake() override {}
  std::unique_ptr<PlatformWindow> open_window(const WindowOptions& options, Window& window) override;
  std::vector<Display> displays() override { return screens; }
  ClipboardItem clipboard() override { return clip; }
  void set_clipboard(ClipboardItem item) override { clip = std::move(item); }
  // `paths` are the answer, given after the update in progress.
  void ask_paths(const PathRequest&, std::function<void(std::vector<std::string>)> done) override;
  void ask_new_path(const std::string&, const std::string&,
                    std::function<void(std::optional<std::string>)> done) override;
  void open_url(const std::string& url) override { urls.push_back(url); }
  bool is_dark() override { return true; }
  void beep() override { beeps++; }
  void quit() override { has_quit = true; }
  ImageReader& images() override { return *image_reader; }
  const std::string& assets() override { return assets_folder; }

  App* app = nullptr;
  double time = 1000;
  float scale = 1;
  std::vector<Display> screens{{{0, 0, 1920, 1080}, 1}};
  bool is_active = true;
  std::string assets_folder;
  std::unique_ptr<ImageReader> image_reader = make_no_images();
  ClipboardItem clip;
  std::vector<std::string> paths, urls;
  int beeps = 0, moves = 0, input_changes = 0;
  bool has_quit = false;
  Cursor cursor = Cursor::arrow;
};

class TestApp {
 public:
  // Without a text system: plain text.
  explicit TestApp(std::unique_ptr<TextSystem> text = nullptr);
  ~TestApp();

  template <class T>
  void open(const Entity<T>& view, float width = 800, float height = 600) {
    open(ChildView::view_of(view), width, height);
  }
  void open(View view, float width, float height);
  // A window that shows what the function builds.
  void show(std::function<Element(Window&)> build, float width = 800, float height = 600);
  // From now on everything happens in this window: one that the application has opened itself, of
  // app.windows().
  TestApp& look_at(Window& other);
  std::vector<Rect> draw();  // all windows; what had to be repainted of this one
  void advance(double ms);   // turns the clock in steps of a frame
  void run_until_idle();

  const Node& find(std::string_view id);  // ends the test when there is none
  bool has(std::string_view id);
  // What is found from now on lies within this element; "" is the window again.
  TestApp& within(std::string_view id);
  std::string text(std::string_view id);
  std::string texts();  // of the window, one a line
  std::string tree();   // ids, texts and places, for people
  std::vector<const Primitive*> primitives(std::string_view id);

  void click(std::string_view id, Modifiers held = {});
  void right_click(std::string_view id);
  void double_click(std::string_view id);
  void hover(std::string_view id);
  void press_at(Point at, int clicks = 1, Modifiers held = {}, MouseButton button = MouseButton::left);
  void move_to(Point at);
  void release_at(Point at, MouseButton button = MouseButton::left);
  void drag(Point from, Point to);
  void wheel(std::string_view id, Point lines);
  void drop_files(std::string_view id, std::vector<std::string> paths);
  void press(std::string_view keys);  // "ctrl-k"
  void type(std::string_view text);
  void compose(std::string_view text);
  void commit(std::string_view text);

  TestPlatform platform;
  std::unique_ptr<TextSystem> text_system;
  App app;
  WindowHandle window;

 private:
  const Node* find(const Node& in, std::string_view id) const;
  const Node& scope();
  Window& shown();
  void draw_input();  // as a window does before keys reach it

  std::string within_;
  Window* other_ = nullptr;
};

}  // namespace tarv::ui
