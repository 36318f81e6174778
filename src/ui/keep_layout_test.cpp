/*
 * Compares the layout of an app that lives through many changes with that of a new app showing the
 * same page. Trees come from two random streams, one for the lasting shape and one for the
 * changes, so a number of changes names one exact tree. A difference means that something kept
 * from an earlier frame was wrong.
 */
#include <gtest/gtest.h>

#include <random>

#include "src/ui/test_app.h"

namespace tarv::ui {
namespace {

using Random = std::mt19937;

// A tree of boxes and texts, the same for the same numbers.
Element tree(Random& shape, Random& changes, int depth) {
  const char* const words[] = {"a", "some words",
                               "a text that is long enough for several lines in a narrow box"};
  Box box;
  // The single draw from this stream for a box. All lasting traits follow from it, so changes
  // can't shift the shape of what comes later.
  const auto some = shape();
  if (some % 3 == 0) box.node().id = "box-" + std::to_string(some % 5);
  if (some % 2) box.row().gap(3);
  if (some % 7 == 0) box.wrap();
  if (some % 5 == 0) box.padding(4).border(1, rgb(0));
  if (some % 11 == 0) box.width(120);
  if (some % 13 == 0) box.absolute().right(3);
  if (some % 4 == 0) box.fill_rest();
  if (some % 17 == 0) box.font_size(18);
  if (changes() % 12 == 0) box.padding_x(static_cast<float>(changes() % 9));
  if (changes() % 20 == 0) box.font_weight(700).font_size(11);
  for (auto i = depth == 0 ? 0 : some % 5; i > 0; i--) {
    if (changes() % 9 == 0) box.child(words[changes() % 3]);  // came in between
    // Built even when it is left out below, so that its siblings draw the same shape numbers.
    const Element child = tree(shape, changes, depth - 1);
    if (changes() % 9 != 0) box.child(child);
  }
  if (depth == 0) box.child(words[(some + (changes() % 9 == 0)) % 3]);
  return box;
}

struct Page {
  unsigned changes = 0;
  Element render(Window&, Context<Page>&) const {
    Random shape(3), changed(changes);
    return Box("root").width(500).child(tree(shape, changed, 5));
  }
};

// What is known of the last frame's places never shows in the next.
TEST(KeepLayout, ALaterFrameLooksLikeAFirstOne) {
  TestApp test;
  const auto page = test.app.create<Page>([](Context<Page>&) { return Page(); });
  test.open(page);
  for (unsigned i = 1; i < 150; i++) {
    page.update(test.app, [&](Page& self, Context<Page>& cx) {
      // For example, 2 and 3 both give 1, so the second of them renders an equal tree.
      self.changes = i / 2;  // every other time nothing changes
      cx.notify();
    });
    const std::string later = test.tree();
    // Has no frame before this one, so nothing can be kept.
    TestApp first;
    first.open(first.app.create<Page>([&](Context<Page>&) { return Page{i / 2}; }));
    ASSERT_EQ(later, first.tree()) << i;
  }
}

}  // namespace
}  // namespace tarv::ui
