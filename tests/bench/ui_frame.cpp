// What a frame of the desktop costs: a window of 1440 by 900 with 2,000 elements, in processor time of one
// core. With a word, only the measurements whose name holds it, each long enough for a profiler.
#include <fmt/core.h>

#include <cstdlib>
#include <ctime>

#include "src/ui/qt/qt.h"
#include "src/ui/test_app.h"
#include "src/ui/widgets.h"

using namespace tarv;
using namespace tarv::ui;

namespace {

constexpr float width = 1440, height = 900;
// 400 rows, each a box, an icon, a text, a small box and the text in it, make the 2,000 elements.
constexpr int columns = 10, rows = 40;  // of five elements

// Time of the calling thread only: what other threads do for a frame is not in it, nor is waiting.
double cpu_ms() {
  timespec now{};
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &now);
  return static_cast<double>(now.tv_sec) * 1e3 + static_cast<double>(now.tv_nsec) / 1e6;
}

// Every row of every column reads this number, so raising it changes them all at once. An empty
// wanted lets every measurement run.
int generation = 0;
std::string_view wanted;

// The index fixes the identity of the row, while changes alters its fill, its name and its count.
// Row 3 after 2 changes reads "file_23 changed" and "+5" on surface_1; one change more swaps the
// fill.
Element row(int index, int changes, const Theme& theme) {
  return Box(Id("row", static_cast<std::size_t>(index)))
      .row()
      .height(21)
      .gap(6)
      .padding_x(6)
      .align(Align::center)
      .corner_radius(7)
      .fill(changes % 2 ? theme.overlay_1 : theme.surface_1)
      .hover_style({.fill = theme.overlay_2})
      .child(Icon("file", 12, theme.text_5))
      .child(Text("file_" + std::to_string(index * 7 + changes) + " changed")
                 .fill_rest()
                 .one_line()
                 .font_size(12))
      .child(Box()
                 .fixed()
                 .font_size(11)
                 .color(theme.text_5)
                 .child("+" + std::to_string((index + changes) % 100)));
}

// The column's own changes reach only its row 20, so one view can change in a single row. Row
// numbers run on across columns: column 3 holds 120 to 159, which keeps the ids distinct.
struct Column {
  int number, changes = 0;
  Element render(Window& window, Context<Column>&) const {
    Box out;
    out.gap(1).padding(2);
    for (int i = 0; i < rows; i++)
      out.child(row(number * rows + i, generation + (i == 20 ? changes : 0), theme_of(window.app())));
    return out;
  }
};

// The middle one of many frames.
template <class Change>
void measure(const char* name, TestApp& test, Surface& surface, Change change) {
  // An empty word is found at position 0 of any name, so without an argument nothing is skipped.
  if (std::string_view(name).find(wanted) == std::string_view::npos) return;
  std::vector<std::array<double, 2>> all;
  // Odd counts have a true middle: index 50 of 101, or 1000 of 2001.
  const std::size_t frames = wanted.empty() ? 101 : 2001;
  for (std::size_t i = 0; i < frames; i++) {
    // Outside the time: only drawing and painting are measured, not the change that calls for
    // them.
    change();
    const double start = cpu_ms();
    const auto damage = test.window->draw();
    const double drawn = cpu_ms();
    // Paints what draw reported as damaged, so a frame with little damage can be cheap here too.
    surface.paint(test.window->scene(), damage);
    all.push_back({cpu_ms() - start, drawn - start});
  }
  // Pairs sort by their first number, the total, so the share printed for rendering belongs to the
  // very frame that is the middle one.
  std::ranges::sort(all);
  fmt::print("{:<34}{:>7.3f} ms, of it {:.3f} to render and lay out; the slowest {:.1f}\n", name,
             all[frames / 2][0], all[frames / 2][1], all.back()[0]);
}

}  // namespace

int main(int argc, char** argv) {
  // Must come before the Qt session, as Qt chooses its platform when the application object is
  // made. Offscreen needs no display.
  setenv("QT_QPA_PLATFORM", "offscreen", 1);
  QtSession session(argc, argv);
  if (argc > 1) wanted = argv[1];
  TestApp test(make_qt_text());
  std::vector<Entity<Column>> views;
  for (int i = 0; i < columns; i++)
    views.push_back(test.app.create<Column>([&](Context<Column>&) { return Column{i}; }));
  test.show(
      [&](Window& window) {
        Box root;
        root.row().fill(theme_of(window.app()).bg);
        for (const auto& view : views) root.child(Box().fill_rest().child(ChildView(view)));
        return root;
      },
      width, height);
  Surface surface(*test.text_system, TARV_ASSETS);
  surface.resize({width, height}, 1);

  const auto change = [&](const Entity<Column>& view) {
    view.update(test.app, [](Column& self, Context<Column>& cx) {
      self.changes++;
      cx.notify();
    });
  };
  measure("everything changed", test, surface, [&] {
    generation++;
    for (const auto& view : views) change(view);
  });
  measure("everything rendered, one row new", test, surface, [&] {
    // The view is changed without notify; the set_global and redraw that follow call for the
    // frame.
    views[3].update(test.app, [](Column& self, Context<Column>&) { self.changes++; });
    test.app.set_global(0);
    test.window->redraw();
  });
  measure("one view changed", test, surface, [&] { change(views[3]); });
  measure("the pointer went to another row", test, surface, [&, x = 0]() mutable {
    MouseEvent event;
    // A row is 21 high with a gap of 1, so steps of 22 land at the same height of the next row:
    // 300, 322, up to 476, then back to 300.
    event.position = {500, static_cast<float>(300 + 22 * (x++ % 9))};
    test.window->mouse_moved(event);
  });
  // The floor for the others: what a frame costs when nothing asked for one.
  measure("nothing changed", test, surface, [] {});

  // Opens the input in the same test window and makes the surface smaller, so these cases come
  // after those that need the columns. The text is built even if measure then skips the name.
  const auto edit = [&](const char* name, const char* line, bool multiline) {
    const auto input = TextInput::create(test.app, "", {.multiline = multiline});
    test.open(input, 800, 200);
    surface.resize({800, 200}, 1);
    input.update(test.app, [&](TextInput& self, Context<TextInput>& cx) {
      std::string text;
      while (text.size() < 1 << 20) text += line;
      self.set_text(std::move(text), cx);
      // The text must be set first. It has at least 1,048,576 bytes, so this position lies well
      // inside it.
      self.move_to(500'000, cx);
    });
    measure(name, test, surface, [&] {
      input.update(test.app,
                   [](TextInput& self, Context<TextInput>& cx) { self.replace(std::nullopt, "x", cx); });
    });
  };
  edit("a letter in a megabyte of lines", "a line of an ordinary length, as people write them\n", true);
  edit("a letter in one line of a megabyte", "words without an end ", true);
  edit("the same in a field of one line", "words without an end ", false);
}
