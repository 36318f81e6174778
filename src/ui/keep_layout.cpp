#include <typeinfo>

#include "src/ui/layout.h"

namespace tarv::ui {

namespace {

// Where children came or went, those before and after them are found from both ends.
bool keep_children(std::vector<Element>& fresh, const std::vector<Element>& old) {
  const std::size_t shorter = std::min(fresh.size(), old.size());
  std::size_t kept = 0;
  while (kept < shorter && keep_element(fresh[kept], old[kept])) kept++;
  if (kept == fresh.size() && kept == old.size()) return true;
  for (std::size_t left = 1; left <= shorter - kept; left++)
    keep_element(fresh[fresh.size() - left], old[old.size() - left]);
  return false;
}

bool is_kept(const Node& fresh, const Node& old) {
  const auto is_layer = [](const Node& node) { return node.extras && node.extras->layer > 0; };
  if (is_layer(fresh) || is_layer(old)) return false;  // as large as the window allows
  if (!fresh.animated && !old.animated) return fresh.layout == old.layout;
  return fresh.animated && old.animated && fresh.animated->layout == old.animated->layout;
}

}  // namespace

bool keep_element(Element& fresh, const Element& old) {
  if (fresh.shared() == old.shared()) return true;
  const View *view = fresh.node().view.get(), *old_view = old.node().view.get();
  if (!view && !old_view) return keep_layout(fresh.node(), old.node());
  if (!view || !old_view || view->cell != old_view->cell) return false;
  fresh = old;  // the view itself knows whether it has changed
  return true;
}

bool keep_layout(Node& fresh, Node& old) {
  if (fresh.id != old.id || !fresh.content != !old.content) return false;
  fresh.hovered = old.hovered;
  bool kept = is_kept(fresh, old);
  if (fresh.content) {
    const Content &content = *fresh.content, &before = *old.content;
    kept = kept && typeid(content) == typeid(before) && fresh.content->replaces(*old.content);
  }
  // A list makes its children when it is placed.
  if (!fresh.content && !keep_children(fresh.children, old.children)) return false;
  if (!kept) return false;
  fresh.layout = old.layout;  // as the animation left it
  fresh.frame = old.frame;
  fresh.content_size = old.content_size;
  fresh.measured = old.measured;
  fresh.measured_next = old.measured_next;
  fresh.placed = old.placed;
  return true;
}

}  // namespace tarv::ui
