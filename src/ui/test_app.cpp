/*
 * Runs an App and its windows on a simulated platform, so that tests can use an interface without
 * a screen. Characters have a fixed width, pictures are absent unless a test brings its own
 * reader, and advance() moves the clock. A test opens a view, sends input to an element or a
 * point, then looks at nodes, texts or primitives. Lookups and input draw first, and draw() runs
 * the tasks that are due, so both meet the current layout. look_at() chooses the window and
 * within() the element that later lookups search.
 */
#include "src/ui/test_app.h"

#include <fmt/core.h>

#include <stdexcept>

#include "engine/base/text/text.h"
#include "src/ui/unicode.h"

namespace tarv::ui {

namespace {

// The index where the next character begins, so that one of several bytes is stepped over as a
// whole.
std::size_t next_char(std::string_view text, std::size_t at) {
  at++;
  while (is_inside_character(text, at)) at++;
  return at;
}

class PlainText : public TextSystem {
 public:
  void add_fonts(const std::vector<std::string>&) override {}

  // Each character is 0.6 of the font size wide, whatever it is. At size 10, "abc" has stops at 0,
  // 6 and 12, and a last one at 18 for the position after the text.
  Line shape_line(std::string_view text, const Font& font, std::span<const TextRun>) override {
    auto line = std::make_shared<ShapedLine>();
    line->length = text.size();
    line->ascent = font.size * 0.8F;
    line->descent = font.size * 0.2F;
    float x = 0;
    for (std::size_t at = 0; at < text.size(); at = next_char(text, at)) {
      line->stops.push_back({static_cast<std::uint32_t>(at), x});
      line->glyphs.push_back({static_cast<std::uint32_t>(text[at]), x, 0});
      x += font.size * 0.6F;
    }
    line->stops.push_back({static_cast<std::uint32_t>(text.size()), x});
    line->width = x;
    return line;
  }

  std::vector<Line> shape_text(std::string_view text, const Font& font, std::span<const TextRun>,
                               float width) override {
    // How many characters fit. The 0.01 makes up for rounding, so text fits into the width that
    // was measured for it: 18 at size 10 holds 3. At least 1, or the loop below would never move
    // on.
    const auto most =
        static_cast<std::size_t>(std::max(1.0F, std::floor(width / (font.size * 0.6F) + 0.01F)));
    std::vector<Line> out;
    const auto add = [&](std::size_t start, std::size_t end) {
      auto line = std::make_shared<ShapedLine>(*shape_line(text.substr(start, end - start), font, {}));
      line->start = start;
      out.push_back(line);
    };
    // With <=, empty text still gives one empty line, and so does the end of a text that closes
    // with a line break.
    for (std::size_t start = 0; start <= text.size();) {
      const std::size_t end = std::min(text.find('\n', start), text.size());
      while (end - start > most) {
        // The blank may stand just past the last character that fits, and stays at the end of its
        // line: "ab cd" with room for 2 becomes "ab " and "cd". A width of 0 or less breaks at
        // every blank but keeps words whole.
        const std::size_t blank = width > 0 ? text.rfind(' ', start + most) : text.find(' ', start);
        if (width <= 0 && blank >= end) break;
        // A word longer than the line is cut where the room ends, moved on to the end of a
        // character if that falls inside one.
        const std::size_t cut =
            blank == text.npos || blank < start ? next_char(text, start + most - 1) : blank + 1;
        add(start, cut);
        start = cut;
      }
      add(start, end);
      start = end + 1;
    }
    return out;
  }

  std::vector<std::size_t> boundaries(std::string_view text, Boundary kind) override {
    std::vector<std::size_t> out;
    const auto is_word = [](char c) { return std::isalnum(static_cast<unsigned char>(c)) || (c & 0x80); };
    for (std::size_t at = 0; at < text.size(); at = next_char(text, at)) {
      // Only a place between two word characters is no boundary: "ab, c" gives 0, 2, 3, 4 and the
      // end, 5. Bytes above 127 count as letters.
      if (kind == Boundary::word && at > 0 && is_word(text[at]) && is_word(text[at - 1])) continue;
      out.push_back(at);
    }
    out.push_back(text.size());
    return out;
  }

  std::string upper_case(std::string_view text) override {
    std::string out(text);
    std::ranges::transform(out, out.begin(), text::toUpper);
    return out;
  }
};

class NoImages : public ImageReader {
 public:
  std::optional<PixelSize> size(const std::string&) override { return std::nullopt; }
  Picture read(const std::string&, Size, Fit) override { return nullptr; }
  Picture decode(std::string_view, const ImageLimits&) override { return nullptr; }
  std::expected<Picture, std::string> draw_svg(const std::string&, Size) override {
    return std::unexpected("no pictures here");
  }
};

// Notes what the app asks of its window in the platform, where a test can read it. Scale and
// activity are read from there at each call, so a test can change them while the window is open.
class TestWindow : public PlatformWindow {
 public:
  TestWindow(TestPlatform& platform, Rect bounds) : platform_(platform), bounds_(bounds) {}
  void request_frame() override {}
  void set_cursor(Cursor cursor) override { platform_.cursor = cursor; }
  void input_changed() override { platform_.input_changes++; }
  void end_composition() override {}
  float scale() const override { return platform_.scale; }
  Rect bounds() const override { return bounds_; }
  void set_bounds(Rect bounds) override { bounds_ = bounds; }
  bool is_active() const override { return platform_.is_active; }
  bool is_maximized() const override { return false; }
  bool is_full_screen() const override { return false; }
  void start_move() override { platform_.moves++; }
  void minimize() override {}
  void zoom() override {}
  void close() override {}
  void set_topmost(bool) override {}
  void set_background(Background) override {}

 private:
  TestPlatform& platform_;
  Rect bounds_;
};

}  // namespace

std::unique_ptr<TextSystem> make_plain_text() {
  return std::make_unique<PlainText>();
}

std::unique_ptr<ImageReader> make_no_images() {
  return std::make_unique<NoImages>();
}

void TestPlatform::ask_paths(const PathRequest&, std::function<void(std::vector<std::string>)> done) {
  // Answers through the executor, not from within the call, as a real dialog would. `paths` is
  // read when the answer is given, so a test may still set it after the request.
  app->executor().post([this, done = std::move(done)] { done(paths); });
}

void TestPlatform::ask_new_path(const std::string&, const std::string&,
                                std::function<void(std::optional<std::string>)> done) {
  app->executor().post(
      [this, done = std::move(done)] { done(paths.empty() ? std::nullopt : std::optional(paths.front())); });
}

std::unique_ptr<PlatformWindow> TestPlatform::open_window(const WindowOptions& options, Window&) {
  const Point at = options.position.value_or(Point());
  return std::make_unique<TestWindow>(*this, Rect{at.x, at.y, options.size.width, options.size.height});
}

TestApp::TestApp(std::unique_ptr<TextSystem> text)
    : text_system(text ? std::move(text) : make_plain_text()), app(platform, *text_system) {
  // The app is built on the platform, so the way back can only be set here. The dialogs above post
  // their answers through it.
  platform.app = &app;
  app.executor().use_one_thread();
  app.set_global(theme::build_palette(theme::theme_named("dark")));
}
TestApp::~TestApp() = default;

void TestApp::open(View view, float width, float height) {
  // Otherwise lookups could stay with a window chosen earlier by look_at() instead of the one
  // opened here.
  other_ = nullptr;
  window.reset(new Window(app, WindowOptions{.size = {width, height}}));
  window->set_root(std::move(view));
  draw();
}

namespace {
// A view around a plain function, so that a test can show elements without a view type of its own.
struct Shown {
  std::function<Element(Window&)> build;
  Element render(Window& window, Context<Shown>&) const { return build(window); }
};
}  // namespace

void TestApp::show(std::function<Element(Window&)> build, float width, float height) {
  open(app.create<Shown>([&](Context<Shown>&) { return Shown{std::move(build)}; }), width, height);
}

// Draws every window, but gives back only the damage of the one being looked at, which is the main
// window unless look_at() chose another.
std::vector<Rect> TestApp::draw() {
  std::vector<Rect> out;
  run_until_idle();
  // A copy, so that a draw which opens or closes windows doesn't change the list being walked.
  for (Window* each : std::vector(app.windows())) {
    const std::vector<Rect> damage = each->draw();
    if (each == other_ || (!other_ && each == window.get())) out = damage;
  }
  return out;
}

TestApp& TestApp::look_at(Window& other) {
  other_ = &other;
  return *this;
}

Window& TestApp::shown() {
  // It may have been closed since.
  if (other_ && std::ranges::count(app.windows(), other_) > 0) return *other_;
  other_ = nullptr;
  return *window;
}

void TestApp::run_until_idle() {
  // A task may make others due, so this asks again until nothing was left to run.
  while (app.executor().run_due()) {
  }
}

void TestApp::advance(double ms) {
  const double end = platform.time + ms;
  while (platform.time < end) {
    // Goes to the next timer, in steps of 1 to 16 ms. With one due in 40 ms the steps are 16, 16
    // and 8. The lower bound keeps time moving when something is due at once; the upper one draws
    // often enough for animations.
    const double next = app.executor().next_due().value_or(16);
    platform.time = std::min(end, platform.time + std::clamp(next, 1.0, 16.0));
    draw();
  }
}

// Searches depth first, beginning with the node itself, so of several elements with the same id
// the first in tree order is found.
const Node* TestApp::find(const Node& in, std::string_view id) const {
  if (in.id == id) return &in;
  for (const Element& child : in.children) {
    if (const Node* found = find(child.node(), id)) return found;
  }
  return nullptr;
}

const Node& TestApp::scope() {
  draw();
  const Node* found = within_.empty() ? shown().root() : find(*shown().root(), within_);
  if (found) return *found;
  // Cleared before throwing, so that a test which catches the error searches the whole window
  // again.
  const std::string id = std::exchange(within_, "");
  throw std::runtime_error(fmt::format("no element \"{}\"; the window holds:\n{}", id, tree()));
}

const Node& TestApp::find(std::string_view id) {
  if (const Node* found = find(scope(), id)) return *found;
  throw std::runtime_error(fmt::format("no element \"{}\"; the window shows:\n{}", id, texts()));
}

// An id that isn't there gives false, but a missing within() element still throws, from scope().
bool TestApp::has(std::string_view id) {
  return find(scope(), id) != nullptr;
}

// Holds for all later lookups by id until it is changed; an empty id goes back to the whole
// window.
TestApp& TestApp::within(std::string_view id) {
  within_ = id;
  return *this;
}

std::string TestApp::text(std::string_view id) {
  return text_of(find(id));
}

std::string TestApp::texts() {
  draw();
  return text_of(*shown().root(), "\n");
}

std::string TestApp::tree() {
  draw();
  std::string out;
  const std::function<void(const Node&, std::size_t)> add = [&](const Node& node, std::size_t depth) {
    const Rect& at = node.bounds;
    std::string text;
    if (node.content) node.content->append_text(text);
    // Nodes with neither id nor text are left out, and their children keep the depth of the
    // nearest listed ancestor.
    if (!node.id.empty() || !text.empty()) {
      out += fmt::format("{:{}}{} \"{}\" {},{} {}x{}\n", "", depth * 2, node.id, text, at.x, at.y, at.width,
                         at.height);
      depth++;
    }
    for (const Element& child : node.children) add(child.node(), depth);
  };
  add(*shown().root(), 0);
  return out;
}

// Goes by the owner noted for each primitive and ignores within(). The pointers lead into the
// window's scene, so use them before it is drawn again.
std::vector<const Primitive*> TestApp::primitives(std::string_view id) {
  draw();
  std::vector<const Primitive*> out;
  for (const Primitive& primitive : shown().scene().primitives) {
    if (shown().scene().owners[primitive.owner] == id) out.push_back(&primitive);
  }
  return out;
}

void TestApp::press_at(Point at, int clicks, Modifiers held, MouseButton button) {
  draw();
  MouseEvent event;
  event.position = at;
  event.clicks = clicks;
  event.modifiers = held;
  event.button = button;
  shown().mouse_pressed(event);
  draw();
}

void TestApp::release_at(Point at, MouseButton button) {
  MouseEvent event;
  event.position = at;
  event.button = button;
  shown().mouse_released(event);
  draw();
}

void TestApp::move_to(Point at) {
  draw();
  MouseEvent event;
  event.position = at;
  shown().mouse_moved(event);
  draw();
}

void TestApp::click(std::string_view id, Modifiers held) {
  // The point is copied out first, since press_at() draws and may replace the nodes.
  const Point at = find(id).bounds.center();
  press_at(at, 1, held);
  release_at(at);
}

void TestApp::right_click(std::string_view id) {
  const Point at = find(id).bounds.center();
  press_at(at, 1, {}, MouseButton::right);
  release_at(at, MouseButton::right);
}

void TestApp::double_click(std::string_view id) {
  const Point at = find(id).bounds.center();
  press_at(at);
  release_at(at);
  // The count of 2 is what makes this a double click; the full click before it arrives as well, as
  // it would from a real mouse.
  press_at(at, 2);
  release_at(at);
}

void TestApp::hover(std::string_view id) {
  move_to(find(id).bounds.center());
}

void TestApp::drag(Point from, Point to) {
  press_at(from);
  // A single move straight to the end: code that follows the pointer sees no points between.
  move_to(to);
  release_at(to);
}

void TestApp::wheel(std::string_view id, Point lines) {
  WheelEvent event;
  event.position = find(id).bounds.center();
  event.delta = lines;
  event.in_lines = true;
  shown().wheel(event);
  draw();
}

void TestApp::drop_files(std::string_view id, std::vector<std::string> paths) {
  FilesEvent event;
  event.position = find(id).bounds.center();
  event.paths = std::move(paths);
  shown().files_dropped(event);
  draw();
}

void TestApp::draw_input() {
  draw();
  // Text goes to the input that the last draw left in the window. When there is none, the focused
  // element is asked to be shown and drawn once more. There may be none even then, so compose()
  // and commit() check again.
  if (!shown().input()) shown().show_focused();
  draw();
}

void TestApp::press(std::string_view keys) {
  draw_input();
  KeyEvent event;
  event.keystroke = parse_keystroke(keys);
  // Press and release follow each other without a draw between them. The event carries no text of
  // its own; type() is for that.
  shown().key_pressed(event);
  shown().key_released(event);
  draw();
}

void TestApp::type(std::string_view text) {
  draw_input();
  // One key press for each character, also for those of several bytes, with a draw after each so
  // that the next one meets its result. No releases are sent.
  for (std::size_t at = 0; at < text.size();) {
    const std::size_t end = next_char(text, at);
    KeyEvent event;
    event.text = text.substr(at, end - at);
    event.keystroke.key = event.text == " " ? "space" : event.text;
    shown().key_pressed(event);
    draw();
    at = end;
  }
}

void TestApp::compose(std::string_view text) {
  draw_input();
  // Marked text is what an input method shows while a word is still being composed; commit() puts
  // in the final text.
  if (shown().input()) shown().input()->replace_and_mark_text(std::nullopt, text, std::nullopt);
  draw();
}

void TestApp::commit(std::string_view text) {
  draw_input();
  if (shown().input()) shown().input()->replace_text(std::nullopt, text);
  draw();
}

}  // namespace tarv::ui
