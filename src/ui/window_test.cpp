/*
 * Checks windows and lists from the outside, by what gets painted and which handlers run. A test
 * gives show a function that builds the elements, then sends clicks, keys, wheel turns or time
 * through TestApp and compares bounds, text, primitives or recorded calls. Many of these functions
 * capture the test's locals by reference, so a changed local shows up when the function runs
 * again, which the tests bring about with redraw or set_global. In the list tests the data and the
 * BlockState are changed together before the next draw, since rows are built by index from that
 * data.
 */
#include "src/ui/window.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <numeric>

#include "src/ui/painter.h"
#include "src/ui/test_app.h"

namespace tarv::ui {
namespace {

using testing::ElementsAre;

constexpr Action up{"test::Up"}, save{"test::Save"};

TEST(Window, PaintsOnlyWhatChanged) {
  TestApp test;
  struct Label {
    std::string text;
    int renders = 0;
    Element render(Window&, Context<Label>&) {
      renders++;
      return Box("label").height(20).child(text);
    }
  };
  const auto label = test.app.create<Label>([](Context<Label>&) { return Label{"one"}; });
  int renders = 0;
  test.show([&](Window&) {
    renders++;
    return Box("root").child(Box("head").height(100).fill(rgb(0x123456))).child(ChildView(label));
  });
  // Nothing has changed since show, so a further draw must report no damage.
  EXPECT_TRUE(test.draw().empty());
  label.update(test.app, [](Label& self, Context<Label>& cx) {
    self.text = "two";
    cx.notify();
  });
  const auto damaged = test.draw();
  ASSERT_EQ(damaged.size(), 1U);
  // The label starts at 100, right below the head. The bound leaves 5 for damage that reaches a
  // little further, yet fails if the head is painted again.
  EXPECT_GE(damaged[0].y, 95);
  EXPECT_EQ(test.text("root"), "two");
  // The function for the root ran once, in show; the notify rendered the label alone, for the
  // second time.
  EXPECT_EQ(renders, 1);
  EXPECT_EQ(label.read().renders, 2);
}

TEST(Window, ClicksNeedPressAndReleaseOnOneElementAndGoToTheInnermost) {
  TestApp test;
  std::vector<std::string> seen;
  const auto note = [&](const char* what) {
    return [&seen, what](MouseEvent&, Window&) { seen.emplace_back(what); };
  };
  test.show([&](Window& window) {
    return Box("root")
        .child(Box("row")
                   .height(40)
                   .on_click(note("row"))
                   .child(Box("close").size(20).on_click(note("close")).on_press([&](MouseEvent&, Window&) {
                     // Renders everything anew between press and release, so a click must still
                     // match when the element was rebuilt in the meantime.
                     window.redraw();
                   })))
        .child(Box("menu").height(40).on_press_outside(note("outside")).on_click(note("menu")));
  });
  // The press is outside the menu and is noted first; the click follows on release. The row holds
  // the button but gets no click of its own.
  test.click("close");
  EXPECT_THAT(seen, ElementsAre("outside", "close"));
  seen.clear();
  // From (10, 10) to (200, 30): both points lie in the row, but the release is no longer on the
  // button, so neither of them is clicked.
  test.drag(test.find("close").bounds.center(), {200, 30});
  EXPECT_THAT(seen, ElementsAre("outside"));
  seen.clear();
  test.click("menu");
  EXPECT_THAT(seen, ElementsAre("menu"));
}

TEST(Window, AnOccludingLayerKeepsEventsFromWhatIsBelow) {
  TestApp test;
  int below = 0, above = 0;
  test.show([&](Window&) {
    return Box("root")
        .child(Box("page").fill_rest().on_click([&](MouseEvent&, Window&) { below++; }))
        .child(Anchored(Corner::bottom_right,
                        Box("popover").size(100).occlude().on_click([&](MouseEvent&, Window&) { above++; }),
                        Point{50, 50}));
  });
  EXPECT_EQ(test.find("popover").bounds, (Rect{8, 8, 100, 100}));  // kept inside the window
  // The middle of the popover, (58, 58), is over the page too, so without occlude the page could
  // count a click as well.
  test.click("popover");
  EXPECT_EQ(above, 1);
  EXPECT_EQ(below, 0);
}

TEST(Window, AMenuIsAPartOfWhatItHangsOn) {
  TestApp test;
  int outside = 0;
  test.show([&](Window&) {
    return Box("root").child(Box("chip")
                                 .size(30)
                                 .on_press_outside([&](MouseEvent&, Window&) { outside++; })
                                 .child(Anchored(Corner::top_left, Box("menu").size(100).occlude()).top(40)));
  });
  test.click("chip");
  // The menu hangs 40 below the top of a chip 30 high, so by its bounds this press is outside the
  // chip. Being a child of it is what counts.
  test.click("menu");
  EXPECT_EQ(outside, 0);
  test.press_at({400, 400});
  EXPECT_EQ(outside, 1);
}

TEST(Window, ClosesFromItsOwnHandlers) {
  TestApp test;
  // Takes its event as auto&, so the same function serves the mouse and the keyboard. It drops the
  // test's window while that window is still calling the handler.
  const auto close = [&](auto&, Window&) { test.window = nullptr; };
  test.show([&](Window&) { return Box("root").size(50).on_press(close).on_key_down(close); });
  test.window->mouse_pressed({});
  test.show([&](Window&) { return Box("root").size(50).on_key_down(close); });
  test.window->key_pressed({});
  // A closed window stays listed until the app is idle, so one is left here and none after the
  // next call.
  EXPECT_EQ(test.app.windows().size(), 1U);
  test.run_until_idle();
  EXPECT_TRUE(test.app.windows().empty());
}

TEST(Window, WhatIsNestedWithoutEndIsCutOff) {
  TestApp test;
  test.show([](Window&) {
    Element out = Text("the end");
    // Each turn wraps what the last one made, which puts the text below 10,000 boxes. The draw has
    // to return without it, but with its sibling from the top.
    for (int i = 0; i < 10'000; i++) out = Box().child(out);
    return Box("root").child("the start").child(out);
  });
  EXPECT_EQ(test.text("root"), "the start");
}

TEST(Window, APopoverTallerThanTheWindowScrollsInside) {
  TestApp test;
  test.show(
      [&](Window&) {
        // The padding of 5 makes the menu 30 wide around rows of 20, and its content 1010 high: 50
        // rows of 20 and 10 of padding.
        Element menu = Box("menu").padding(5).scroll_y();
        for (std::size_t i = 0; i < 50; i++) menu.child(Box(Id("row", i)).size(20).fixed());
        return Box("root").child(
            Box("chip").margin_top(150).size(20).child(Anchored(Corner::top_left, menu).top(24)));
      },
      300, 200);
  // The menu would start at 174, below the chip. It is cut to 200 less 8 at both ends, which is
  // 184, and moved up to 8.
  EXPECT_EQ(test.find("menu").bounds, (Rect{8, 8, 30, 184}));
  test.wheel("menu", {0, -100});
  // Scrolled to its end, the menu stops at 192 and its lower padding takes 5, so the last row ends
  // at 187.
  EXPECT_EQ(test.find("row-49").bounds.bottom(), 187);
}

TEST(Window, BoxesOfOneNameScrollOnTheirOwn) {
  TestApp test;
  test.show([&](Window&) {
    Box root("root");
    for (std::size_t i = 0; i < 2; i++) {
      // Both boxes have the id code and differ just in the unnamed box around them, so their
      // scroll state cannot hang on the id alone.
      root.child(Box().child(
          Box("code").height(100).fixed().scroll_y().child(Box(Id("text", i)).height(300).fixed())));
    }
    return root;
  });
  test.wheel("code", {0, -1});
  // One wheel step is 20. The second text stays at 100, right below the first box.
  EXPECT_EQ(test.find("text-0").bounds.y, -20);
  EXPECT_EQ(test.find("text-1").bounds.y, 100);
}

TEST(Window, HoverChangesTheFillAndShowsTheGroup) {
  TestApp test;
  const Color red = rgb(0xFF0000), blue = rgb(0x0000FF);
  test.show([&](Window&) {
    return Box("root").child(
        Box("row")
            .hover_group("row")
            .height(20)
            .fill(red)
            .hover_style({.fill = blue})
            .child(Box("more").size(10).fill(blue).hidden().group_hover_style("row", {.hidden = false})));
  });
  // Takes the first primitive, which is the box's own fill. Colours compare with alpha in the top
  // byte, so rgb(0xFF0000) reads 0xFFFF0000.
  const auto color = [&](const char* id) { return std::get<Quad>(test.primitives(id).at(0)->shape).from; };
  EXPECT_EQ(color("row"), 0xFFFF0000);
  EXPECT_TRUE(test.primitives("more").empty());
  test.hover("row");
  EXPECT_EQ(color("row"), 0xFF0000FF);
  EXPECT_FALSE(test.primitives("more").empty());
}

TEST(Window, KeysCallTheActionOfTheDeepestContextAndMayBePassedOn) {
  TestApp test;
  // Both bindings of up match while the input has the focus. The one for save goes first, so the
  // picker hears the key before the input does.
  const KeyBinding bindings[] = {{"up", up, "Input"}, {"up", save, "Picker > Input"}, {"ctrl-s", save}};
  test.app.keys().bind(bindings);
  const FocusHandle handle = FocusHandle::create();
  std::vector<std::string> seen;
  bool pass = false;
  test.show([&](Window&) {
    return Box("picker")
        .key_context("Picker")
        .on_action(save,
                   [&](ActionEvent& event, Window&) {
                     seen.emplace_back("picker");
                     if (pass) event.pass_on();
                   })
        .child(Box("input").size(20).key_context("Input").focus_handle(handle).on_action(
            up, [&](ActionEvent&, Window&) { seen.emplace_back("input"); }));
  });
  test.press("up");  // nothing has the focus
  EXPECT_TRUE(seen.empty());
  test.click("input");
  EXPECT_TRUE(test.window->has_focus(handle));
  test.press("up");
  // The handler reads pass when it is called, so no render is needed. Passed on, the same key goes
  // on to the other binding: picker, then input.
  pass = true;
  test.press("up");
  EXPECT_THAT(seen, ElementsAre("picker", "picker", "input"));
}

TEST(Window, TheKeyboardReachesWhatCanBeClicked) {
  TestApp test;
  std::vector<std::string> clicked;
  const auto button = [&](const char* id) {
    return Box(id).size(20).on_click([&clicked, id](MouseEvent&, Window&) { clicked.emplace_back(id); });
  };
  test.show(
      [&](Window&) { return Box().child(button("one")).child(Box("text").size(20)).child(button("two")); });
  // Nothing has the focus yet, so this key must leave no entry in clicked.
  test.press("enter");
  test.press("tab");
  test.press("enter");
  // Skips the plain box between the buttons, which has no click handler.
  test.press("tab");
  test.press("space");
  // Past the last button the focus goes round to the first, hence the second "one".
  test.press("tab");
  test.press("enter");
  EXPECT_THAT(clicked, ElementsAre("one", "two", "one"));
}

TEST(Window, AnimationsRunByTheClockAndEnd) {
  TestApp test;
  test.show([&](Window&) {
    return Box("root").child(Animated(
        Box("a").height(10),
        {.id = "in", .duration = 100, .step = [](Element& element, float t) { element.top(10 - 10 * t); }}));
  });
  // At t = 0 the step gives 10 - 10 * 0 = 10; halfway, after 50 of 100, it gives 5.
  EXPECT_EQ(test.find("a").bounds.y, 10);
  test.advance(50);
  EXPECT_NEAR(test.find("a").bounds.y, 5, 1);
  test.advance(100);
  EXPECT_EQ(test.find("a").bounds.y, 0);
  // An animation that has ended must stop asking for frames, or the window would never come to
  // rest.
  EXPECT_FALSE(test.window->needs_draw());
}

TEST(Window, ElementStateLivesAsLongAsItIsDrawn) {
  TestApp test;
  bool shown = true;
  std::vector<int> counts;
  test.show([&](Window& window) {
    // Both returns are wrapped in Element because a lambda without a stated return type needs the
    // same one throughout.
    if (!shown) return Element(Box("root"));
    const auto state = window.element_state<int>("n", [](Context<int>&) { return 0; });
    counts.push_back(state.read());
    return Element(Box("root").on_click([state](MouseEvent&, Window& w) {
      state.update(w.app(), [](int& n, Context<int>& cx) { n++, cx.notify(); });
    }));
  });
  test.click("root");
  // One render that does not ask for the state is enough to lose it, so the count starts again at
  // 0 after the 1 that the click made.
  shown = false;
  test.app.set_global(1);  // renders everything again
  test.draw();
  shown = true;
  test.app.set_global(2);
  test.draw();
  EXPECT_THAT(counts, ElementsAre(0, 1, 0));
}

TEST(Window, AWheelScrollsTheInnermostBoxThatCanMove) {
  TestApp test;
  test.show([&](Window&) {
    return Box("outer")
        .scroll_y()
        .child(Box("inner").height(100).fixed().scroll_y().child(Box("a").height(130).fixed()))
        .child(Box("b").height(1000).fixed());
  });
  test.wheel("inner", {0, -1});
  EXPECT_EQ(test.find("a").bounds.y, -20);
  EXPECT_EQ(test.find("b").bounds.y, 100);
  // The content of 130 in a box of 100 can move by 30, so the second step of 20 is cut short at
  // -30 and the outer box still stays.
  test.wheel("inner", {0, -1});
  EXPECT_EQ(test.find("a").bounds.y, -30);
  // The inner box is at its end, so this step goes to the outer one: 100 - 20 = 80.
  test.wheel("inner", {0, -1});
  EXPECT_EQ(test.find("b").bounds.y, 80);
}

TEST(Lists, BuildOnlyTheVisibleRows) {
  TestApp test;
  std::size_t built = 0;
  const ScrollHandle handle;
  test.show(
      [&](Window&) {
        return Box("root").child(
            RowList("list", 10000,
                    [&](std::size_t first, std::size_t count, Window&) {
                      built += count;
                      std::vector<Element> rows;
                      for (std::size_t i = first; i < first + count; i++)
                        rows.push_back(Box(Id("row", i)).height(20).child("row " + std::to_string(i)));
                      return rows;
                    })
                .fill_rest()
                .scroll_handle(handle));
      },
      300, 200);
  // Ten rows of 20 fill the 200; the rest is leeway for a few rows built beyond them.
  EXPECT_LE(built, 14U);
  // Leaves a request in the handle that takes effect with the redraw. The last row then ends at
  // 200 and so starts at 180.
  handle.scroll_to_item(9999);
  test.window->redraw();
  EXPECT_EQ(test.find("row-9999").bounds, (Rect{0, 180, 300, 20}));
  test.wheel("list", {0, 1});
  // The row is now just below the view and can still be found, so the list builds a little more
  // than it shows.
  EXPECT_EQ(test.find("row-9999").bounds.y, 200);
  EXPECT_LE(built, 50U);
}

TEST(Lists, BlocksKeepTheirPlaceWhileOthersComeAndGo) {
  TestApp test;
  std::vector<float> heights(200, 50);
  const BlockState state(200);
  test.show(
      [&](Window&) {
        return Box("root").child(BlockList("list", state, [&](std::size_t i, Window&) {
                                   return Box(Id("block", i)).height(heights[i]);
                                 }).fill_rest());
      },
      300, 400);
  state.scroll().scroll_to_end();
  test.window->redraw();
  EXPECT_EQ(test.find("block-199").bounds, (Rect{0, 350, 300, 50}));
  heights.push_back(120);
  // At index 200, none taken out and one put in. It matches the push_back above, so that the new
  // index finds its height.
  state.splice(200, 0, 1);
  state.scroll().scroll_to_end();
  test.window->redraw();
  // The new block is 120 high and ends at the window's 400, so it starts at 280.
  EXPECT_EQ(test.find("block-200").bounds, (Rect{0, 280, 300, 120}));
  EXPECT_FALSE(test.has("block-0"));
}

TEST(Lists, WhatIsReadStaysWhereItIs) {
  TestApp test;
  std::vector<int> heights(200);  // by width: the boxes are as high as their letters need
  std::iota(heights.begin(), heights.end(), 20);
  const BlockState state(200);
  float grown = 0;
  const auto page = [&](Window& window) {
    return Box("root").child(BlockList("list", state, [&](std::size_t i, Window&) {
                               // Half the width makes a block twice as high, as with wrapped text,
                               // so a resize moves everything above the block that is being read.
                               const float height =
                                   static_cast<float>(heights[i]) * 300 / window.size().width;
                               // Named by its value in heights, not by its index, so a block keeps
                               // its name when others are put in or taken out before it.
                               return Box(Id("block", static_cast<std::size_t>(heights[i])))
                                   .height(height + (i == 90 ? grown : 0));
                             }).fill_rest());
  };
  test.show(page, 300, 400);
  // Index 100 holds the value 120, so block-120 is now at the top. The edits below move it to
  // index 103 and then to 83.
  state.scroll().scroll_to_item(100);
  test.window->redraw();
  EXPECT_EQ(test.find("block-120").bounds, (Rect{0, 0, 300, 120}));
  const auto stays = [&] { EXPECT_NEAR(test.find("block-120").bounds.y, 0, 0.01); };
  test.app.set_global(1);  // everything renders anew
  stays();
  grown = 70;  // above what shows, but near it
  test.app.set_global(2);
  stays();
  // The values start at 20, so 7, 8 and 9 give names that no other block has.
  heights.insert(heights.begin() + 3, {7, 8, 9});
  state.splice(3, 0, 3);
  test.window->redraw();
  stays();
  heights.erase(heights.begin() + 40, heights.begin() + 60);
  state.splice(40, 20, 0);
  test.window->redraw();
  stays();
  test.window->resized({150, 400});
  stays();
  state.scroll().scroll_to_end();
  test.window->redraw();
  EXPECT_EQ(test.find("block-219").bounds.bottom(), 400);
  // At the end it is the bottom that is held: the blocks grow again by half, yet the last one
  // still ends at 400.
  test.window->resized({100, 400});
  EXPECT_EQ(test.find("block-219").bounds.bottom(), 400);
  for (const float height : {250.0F, 390.0F}) {  // as below a composer that grows and shrinks
    test.window->resized({100, height});
    EXPECT_EQ(test.find("block-219").bounds.bottom(), height);
  }
  // Leaves the end, so the next resize must hold the top block again. After the edits index 100
  // has the value 137, hence the lookup in heights.
  state.scroll().scroll_to_item(100);
  test.window->redraw();
  test.window->resized({100, 300});
  EXPECT_NEAR(test.find(Id("block", static_cast<std::size_t>(heights[100]))).bounds.y, 0, 0.01);
}

TEST(Lists, ABlockThatIsAViewGrowsWithIt) {
  TestApp test;
  struct Message {
    float height = 50;
    Element render(Window&, Context<Message>&) const { return Box("message").height(height); }
  };
  const auto message = test.app.create<Message>([](Context<Message>&) { return Message(); });
  const BlockState state(3);
  test.show(
      [&](Window&) {
        return Box("root").child(BlockList("list", state, [&](std::size_t i, Window&) {
                                   // Both branches are made an Element, as the two sides of the
                                   // conditional need a common type.
                                   return i == 1 ? Element(ChildView(message))
                                                 : Element(Box(Id("block", i)).height(50));
                                 }).fill_rest());
      },
      300, 400);
  // Grows from 50 to 90, then shrinks to 20. Just the message is notified, yet the block after it
  // must move along: to 140, then to 70.
  for (const float height : {90.0F, 20.0F}) {
    message.update(test.app, [&](Message& self, Context<Message>& cx) {
      self.height = height;
      cx.notify();
    });
    EXPECT_EQ(test.find("message").bounds, (Rect{0, 50, 300, height}));
    EXPECT_EQ(test.find("block-2").bounds.y, 50 + height);
  }
}

}  // namespace
}  // namespace tarv::ui
