// Flexbox: gives every element of a tree its place.
#pragma once

#include "src/ui/node.h"

namespace tarv::ui {

// The element's size; its children are placed only when both axes are exact and `place` is set.
Size lay_out(Node& node, Space width, Space height, bool place, Window& window);

// Lays an element out on its own, in the size that its style and content want.
Size lay_out_alone(Node& node, Space width, Space height, Window& window);

// A view that renders again mostly says the same. Hands on what is known of the old element's size and place
// to the new one; true when all of it still holds.
bool keep_layout(Node& fresh, Node& old);
// The same for a child, which may be a view of its own.
bool keep_element(Element& fresh, const Element& old);

}  // namespace tarv::ui
