// What stands behind an element: its styles, its children and where the layout put it.
#pragma once

#include "src/ui/element.h"

namespace tarv::ui {

// What a parent leaves for one axis: exactly this much, or up to this much (infinite: as much as wanted).
struct Space {
  float value;
  bool exact = false;
  static Space exactly(float value) { return {value, true}; }
  static Space up_to(float value) { return {value, false}; }
  bool operator==(const Space&) const = default;
};

struct Node {
  std::string id;
  LayoutStyle layout;
  PaintStyle paint;
  TextOverrides text;
  std::unique_ptr<Extras> extras;
  std::unique_ptr<Content> content;
  std::vector<Element> children;
  std::unique_ptr<View> view;  // this element is what the view rendered, or stands for it until then
  struct Animated {
    Animation animation;
    LayoutStyle layout;
    PaintStyle paint;
  };
  std::unique_ptr<Animated> animated;

  // Set by the window.
  Node* parent = nullptr;
  Rect bounds;             // in the window, when last painted
  std::uint64_t path = 0;  // the same from frame to frame
  int depth = 0;
  bool hovered = false;

  // Set by the layout; `frame` is relative to the parent.
  Rect frame;
  Size content_size;
  struct Measured {
    Space width{-1}, height{-1};  // what was available
    Size size;
  };
  std::array<Measured, 4> measured;
  std::uint8_t measured_next = 0;
  Size placed{-1, -1};

  bool is_out_of_flow() const { return layout.absolute || (extras && extras->layer > 0); }
  void forget_layout() {
    measured = {};
    placed = {-1, -1};
  }
};

// Where the keyboard reaches the element: by its own handle, or as something to click. Else none.
FocusHandle focus_of(const Node& node);

// The texts within an element.
std::string text_of(const Node& node, std::string_view separator = " ");

template <class Range, class Value>
bool contains(const Range& range, const Value& value) {
  return std::ranges::find(range, value) != std::ranges::end(range);
}

}  // namespace tarv::ui
