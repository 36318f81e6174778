/*
 * Lays out small trees in a real window and compares where named elements end up with rectangles
 * worked out by hand. The table pairs a builder with the expected places, and one loop runs it,
 * with a new TestApp per case so that nothing carries over. Places are read from `bounds`, so they
 * count from the window's corner, not from the parent. A separate test looks at the painted glyphs
 * of a line that is cut short.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "src/ui/test_app.h"

namespace tarv::ui {
namespace {

// Texts are 0.6 of their size wide: 6 px a character at size 10, in rows of 14 px.
Element words(const char* id, const char* text) {
  Box out(id);
  out.child(text);
  return out;
}

struct Case {
  const char* name;
  // A function rather than a finished element, so the tree is built when the window shows it and
  // not while the table is set up.
  std::function<Element()> build;  // in a window of 400 by 300
  std::vector<std::pair<const char*, Rect>> expected;
};

Element root() {
  return Box("root").font_size(10);
}

const Case cases[] = {
    {"a column stretches its children and stacks them",
     [] { return root().padding(10).gap(5).child(Box("a").height(20)).child(words("b", "abc")); },
     {{"a", {10, 10, 380, 20}}, {"b", {10, 35, 380, 14}}}},
    {"a row shares what is left by growth",
     [] {
       // b and c start from nothing and share the 300 px beside a by 1 to 2: 100 and 200.
       return root()
           .row()
           .child(Box("a").width(100).fixed())
           .child(Box("b").fill_rest())
           .child(Box("c").grow(2).basis(0.0F));
     },
     {{"a", {0, 0, 100, 300}}, {"b", {100, 0, 100, 300}}, {"c", {200, 0, 200, 300}}}},
    {"shrinking stops at the longest word, or at nothing with min-width 0",
     [] {
       // Both want 300 and 200 px are missing, so each gives up 100. The longest word of a needs
       // 20 * 6 = 120, which 200 still leaves.
       return root()
           .row()
           .child(words("a", "aaaaaaaaaaaaaaaaaaaa bbbbb").width(300))
           .child(Box("b").width(300).min_width(0.0F));
     },
     {{"a", {0, 0, 200, 300}}, {"b", {200, 0, 200, 300}}}},
    {"a row in a row keeps room for its words",
     [] {
       // The inner row can't go below its longest word, the gap and the fixed box: 120 + 10 + 50 =
       // 180. With the 220 that b insists on, that fills the 400 exactly.
       Box inner("inner");
       inner.row().gap(10).child(words("x", "b aaaaaaaaaaaaaaaaaaaa")).child(Box("y").width(50).fixed());
       return root().row().child(inner).child(Box("b").width(1000).min_width(220.0F));
     },
     {{"inner", {0, 0, 180, 300}}, {"x", {0, 0, 120, 300}}, {"y", {130, 0, 50, 300}}}},
    {"a text wraps in the width that is left and the row grows with it",
     [] {
       // In 60 px there is room for ten characters: "aaaa bbbb" takes 54 and "cccc" goes to a
       // second row, so the height is 2 * 14 = 28.
       return root()
           .child(Box("row")
                      .row()
                      .child(Box("icon").size(20).fixed())
                      .child(words("t", "aaaa bbbb cccc").width(60).fixed()))
           .child(Box("after").height(5));
     },
     {{"row", {0, 0, 400, 28}}, {"t", {20, 0, 60, 28}}, {"after", {0, 28, 400, 5}}}},
    {"alignment and justification",
     [] {
       // The free 360 px make two gaps of 180, so b starts at 10 + 180 = 190. Centred, a stands at
       // (300 - 10) / 2 = 145.
       return root()
           .row()
           .align(Align::center)
           .justify(Justify::between)
           .child(Box("a").size(10))
           .child(Box("b").size(20))
           .child(Box("c").size(10).align_self(Align::end));
     },
     {{"a", {0, 145, 10, 10}}, {"b", {190, 140, 20, 20}}, {"c", {390, 290, 10, 10}}}},
    {"automatic margins centre a column of limited width",
     [] { return root().child(Box("a").width(percent(100)).max_width(200).height(10).center_x()); },
     {{"a", {100, 0, 200, 10}}}},
    {"a wrapping row of half widths has rows of equal heights",
     [] {
       return root()
           .row()
           .wrap()
           .child(Box("a").width(percent(50)).height(30))
           .child(Box("b").width(percent(50)))
           .child(Box("c").width(percent(50)).height(10));
     },
     {{"a", {0, 0, 200, 30}}, {"b", {200, 0, 200, 30}}, {"c", {0, 30, 200, 10}}}},
    {"absolute elements stand by their insets, also negative ones",
     [] {
       // Insets count from the edges of p, which spans 50 to 150 on both axes: a right inset of -5
       // puts a at 150 + 5 - 10 = 145.
       return root().child(
           Box("p")
               .margin(50.0F, 0.0F, 0.0F, 50.0F)
               .size(100)
               .child(Box("a").absolute().inset(-5.0F, -5.0F, auto_length, auto_length).size(10))
               .child(Box("b").absolute().inset(0.0F, 0.0F, 0.0F, 0.0F))
               .child(Box("c").absolute().left(percent(50)).bottom(0.0F).size(10)));
     },
     {{"a", {145, 45, 10, 10}}, {"b", {50, 50, 100, 100}}, {"c", {100, 140, 10, 10}}}},
    {"a relative offset moves the element alone",
     [] { return root().child(Box("a").height(10).top(6)).child(Box("b").height(10)); },
     {{"a", {0, 6, 400, 10}}, {"b", {0, 10, 400, 10}}}},
    {"negative margins pull elements together",
     [] { return root().child(Box("a").height(20)).child(Box("b").height(20).margin_top(-8)); },
     {{"b", {0, 12, 400, 20}}}},
    {"what scrolls keeps the height of its content",
     [] {
       return root()
           .child(Box("s").fill_rest().scroll_y().child(Box("a").height(500)).child(Box("b").height(500)))
           .child(Box("foot").height(40).fixed());
     },
     {{"s", {0, 0, 400, 260}},
      {"a", {0, 0, 400, 500}},
      {"b", {0, 500, 400, 500}},
      {"foot", {0, 260, 400, 40}}}},
    {"texts of different sizes stand on one baseline",
     [] {
       // The larger text has its baseline 10 px lower in its row, so b moves down by 10 to meet
       // it.
       return root().row().align(Align::baseline).child(words("a", "x").font_size(20)).child(words("b", "x"));
     },
     {{"a", {0, 0, 12, 28}}, {"b", {12, 10, 6, 14}}}},
};

TEST(Layout, Flexbox) {
  for (const Case& one : cases) {
    SCOPED_TRACE(one.name);
    TestApp test;
    test.show([&](Window&) { return one.build(); }, 400, 300);
    for (const auto& [id, rect] : one.expected) {
      SCOPED_TRACE(id);
      const Rect got = test.find(id).bounds;
      // Half a pixel of rounding passes, a whole one fails.
      EXPECT_NEAR(got.x, rect.x, 0.51);
      EXPECT_NEAR(got.y, rect.y, 0.51);
      EXPECT_NEAR(got.width, rect.width, 0.51);
      EXPECT_NEAR(got.height, rect.height, 0.51);
    }
  }
}

TEST(Layout, ATextTooLongForItsLineEndsInDots) {
  TestApp test;
  test.show([](Window&) {
    return Box().row().child(Box("row").width(60).font_size(10).one_line().child("abcdefghijklmnop"));
  });
  const auto shapes = test.primitives("row");
  // Has to stop the test on failure, as the next line reads the first shape.
  ASSERT_EQ(shapes.size(), 1U);
  const Line line = std::get<TextShape>(shapes[0]->shape).line;
  EXPECT_LE(line->width, 60);
  EXPECT_EQ(line->glyphs.size(), 10U);  // nine letters and "…"
}

}  // namespace
}  // namespace tarv::ui
