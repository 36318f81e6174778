/*
 * Drives the controls as a user would: a TestApp shows a small view, the test sends it presses,
 * drags, wheel turns and keys, and the bounds, texts and handler calls that follow are compared
 * with fixed numbers. WithMenu and Slider are views that own the value their control shows: a
 * handler changes the view and notifies, and the next render passes the new value back in.
 * Movements are stepped with advance(), so they can be checked halfway as well as at rest.
 */
#include "src/ui/widgets.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "src/ui/effort_slider.h"
#include "src/ui/smooth_scroll.h"
#include "src/ui/test_app.h"

namespace tarv::ui {
namespace {

using testing::ElementsAre;

TEST(Widgets, ASwitchShowsItsStateByPlaceAndColor) {
  TestApp test;
  test.show([&](Window& w) {
    return Box().child(toggle_switch("on", true, w.app())).child(toggle_switch("off", false, w.app()));
  });
  // Measured from the switch's own left edge, because both switches stand in one box and their
  // places in the window say nothing about the knob.
  const auto knob = [&](const char* id) {
    return test.find(id).children[0].node().bounds.x - test.find(id).bounds.x;
  };
  EXPECT_EQ(knob("on"), 18);
  EXPECT_EQ(knob("off"), 2);
}

TEST(Widgets, PulsesSwingBetweenTheirLimits) {
  EXPECT_NEAR(anim::pulse(0.25F), 1, 1e-4);
  EXPECT_NEAR(anim::pulse(0.75F), 0.42, 1e-4);
  // A phase of 0.25 moves the top from 0.25 to 0.5. The phased pulse also sinks lower, to 0.16
  // instead of 0.42.
  EXPECT_NEAR(anim::pulse_phased(0.5F, 0.25F), 1, 1e-4);
  EXPECT_NEAR(anim::pulse_phased(0, 0.25F), 0.16, 1e-4);
}

struct WithMenu {
  bool open = false, upwards = false;
  int toggles = 0;
  Element render(Window&, Context<WithMenu>& cx) {
    // The handler holds a weak handle to the view, not `this`, as it is kept in the elements
    // beyond this render.
    const auto toggle = [weak = cx.weak(), &app = cx.app()](Window&) {
      weak.update(app, [](WithMenu& self, Context<WithMenu>& context) {
        self.open = !self.open;
        // Counts every call, so the test can tell one toggle from two that cancel each other out.
        self.toggles++;
        context.notify();
      });
    };
    const auto menu = [&cx] { return popover("menu", cx).child(menu_item("auto", "Auto", false, cx)); };
    return Box("root").padding(200).child(dropdown({.id = "mode",
                                                    .button = dropdown_chip("chip", "Ask first", open, cx),
                                                    .open = open,
                                                    .menu = menu,
                                                    .toggle = toggle,
                                                    .upwards = upwards}));
  }
};

TEST(Dropdown, OpensAndClosesByButtonEscapeAndElsewhere) {
  TestApp test;
  const auto view = test.app.create<WithMenu>([](Context<WithMenu>&) { return WithMenu(); });
  test.open(view);
  test.click("chip");
  ASSERT_TRUE(test.has("menu"));
  test.advance(400);
  EXPECT_GT(test.find("menu").bounds.y, test.find("chip").bounds.bottom());
  test.click("auto");
  EXPECT_TRUE(view.read().open) << "what the menu's rows do is theirs";
  test.click("chip");
  EXPECT_FALSE(test.has("menu")) << "a press on its own button closes it for good";
  test.click("chip");
  test.press("escape");
  EXPECT_FALSE(test.has("menu"));
  // There is no notify here: the click that follows toggles and notifies, and that render reads
  // the new `upwards`.
  view.update(test.app, [](WithMenu& self, Context<WithMenu>&) { self.upwards = true; });
  test.click("chip");
  test.advance(400);
  EXPECT_LT(test.find("menu").bounds.bottom(), test.find("chip").bounds.y);
  test.press_at({2, 2});
  EXPECT_FALSE(test.has("menu"));
  // Three openings and three closings: by the button, by Escape and by a press elsewhere. With the
  // menu closed, another Escape must leave the count at 6.
  EXPECT_EQ(view.read().toggles, 6);
  test.press("escape");
  EXPECT_EQ(view.read().toggles, 6);
}

struct Slider {
  // Written in capitals, yet the slider is expected to show "High".
  std::string current = "HIGH";
  std::vector<std::string> reported;
  Element render(Window& window, Context<Slider>& cx) {
    return Box("root").padding(20).child(EffortSlider(
        {.levels = effort_slider::default_levels(),
         .current = current,
         .id = "s",
         .on_change = cx.listener([](Slider& self, const std::string& value, Window&, Context<Slider>& c) {
           self.reported.push_back(value);
           self.current = value;
           c.notify();
         })},
        window));
  }
};

TEST(EffortSlider, APressADragAndAReleaseOutsideChooseALevel) {
  TestApp test;
  const auto slider = test.app.create<Slider>([](Context<Slider>&) { return Slider(); });
  test.open(slider);
  EXPECT_EQ(test.text("root"), "Effort High");
  const Rect track = test.find("effort-track-s").bounds;
  test.press_at({track.x + 3, track.center().y});
  // The text follows the pointer while the button is held, though nothing has been reported yet.
  EXPECT_EQ(test.text("root"), "Effort Low");
  test.move_to({track.right() - 2, track.center().y});
  EXPECT_EQ(test.text("root"), "Effort Ultracode");
  test.advance(300);
  EXPECT_GT(test.primitives("effort-track-s").size(), 60U);  // the glow
  test.release_at({700, 500});
  test.click("effort-track-s");
  // "low" is missing: the press and the drag only preview, and the release reports the level
  // reached, even far outside the track. The click in the middle then reports "xhigh".
  EXPECT_THAT(slider.read().reported, ElementsAre("ultracode", "xhigh"));
  test.advance(800);
  EXPECT_FALSE(test.window->needs_draw());  // at rest nothing is painted
}

TEST(SmoothScroll, GlidesAsFarAsAskedOverBlocksOfUnknownHeight) {
  TestApp test;
  const BlockState blocks(100);
  const auto state = std::make_shared<smooth_scroll::State>();
  test.show(
      [&](Window&) {
        const Element list = BlockList("list", blocks, [](std::size_t i, Window&) {
                               return Box(Id("block", i)).height(300);
                             }).fill_rest();
        return Box("root").child(smooth_scroll::attach(list, blocks.scroll(), state));
      },
      300, 400);
  blocks.scroll().scroll_to_item(50);
  test.window->redraw();
  EXPECT_EQ(test.find("block-50").bounds.y, 0);
  for (int i = 0; i < 60; i++) test.wheel("list", {0, 1});
  test.advance(400);
  // 60 notches of 42 px glide 2520 px upwards. Block 42 began 8 * 300 = 2400 px above the top, so
  // it ends at 120.
  EXPECT_NEAR(test.find("block-42").bounds.y, 60 * 42 - 8 * 300, 0.5);
}

TEST(SmoothScroll, AWheelGlidesToItsTargetAndATouchpadStopsIt) {
  TestApp test;
  const ScrollHandle handle;
  const auto state = std::make_shared<smooth_scroll::State>();
  test.show([&](Window&) {
    return Box().child(
        smooth_scroll::attach(Box("box").fill_rest().scroll_y(), handle, state).child(Box().height(2000)));
  });
  test.wheel("box", {0, -1});
  test.wheel("box", {0, -1});
  test.wheel("box", {0, -1});
  // The target adds up at once, 3 * 42 = 126 px, while the offset follows over time.
  EXPECT_EQ(state->target().y, -126);
  test.advance(40);
  EXPECT_LT(handle.offset().y, -20);
  EXPECT_GT(handle.offset().y, -126);
  test.advance(320);
  EXPECT_EQ(handle.offset().y, -126);
  EXPECT_FALSE(state->is_animating());
  test.wheel("box", {0, -1});
  test.advance(24);
  const float there = handle.offset().y;
  WheelEvent pixels;
  pixels.position = {100, 100};
  pixels.delta = {0, -5};
  test.window->wheel(pixels);
  test.advance(100);
  // The 5 px apply to where the glide had got to. The rest of the glide is dropped, or the offset
  // would have moved on during the 100 ms.
  EXPECT_EQ(handle.offset().y, there - 5);
}

}  // namespace
}  // namespace tarv::ui
