/*
 * Builds up an element by writing into the node that its handle points to. Layout, paint and text
 * settings go straight into the node, while the less common ones go into its Extras, which are
 * made when first asked for. The setters return the same element, so calls can be chained, and a
 * later call overwrites what an earlier one set. Children are the exception: they are appended.
 * Copies share the node, so a change through one copy shows in the others.
 */
#include "src/ui/element.h"

#include "src/ui/node.h"

namespace tarv::ui {

Element::Element() : node_(std::make_shared<Node>()) {}

// Makes the Extras on the first call, so a plain element carries only an empty pointer. It can be
// const because it changes the node, not the handle.
Extras& Element::extras() const {
  if (!node_->extras) node_->extras = std::make_unique<Extras>();
  return *node_->extras;
}

Element& Element::child(Element element) {
  // Room for four at the first child saves the vector from growing step by step.
  if (node_->children.empty()) node_->children.reserve(4);
  node_->children.push_back(std::move(element));
  return *this;
}

// The text becomes a leaf of its own, with a node like any other child.
Element& Element::child(std::string_view text) {
  return child(Text(std::string(text)));
}

// Adds behind the children that are already there, in the order given; an empty vector changes
// nothing.
Element& Element::children(std::vector<Element> elements) {
  for (Element& element : elements) node_->children.push_back(std::move(element));
  return *this;
}

Element& Element::row() {
  node_->layout.direction = Direction::row;
  return *this;
}

Element& Element::column() {
  node_->layout.direction = Direction::column;
  return *this;
}

Element& Element::wrap() {
  node_->layout.wrap = true;
  return *this;
}

Element& Element::gap(float px) {
  node_->layout.gap = px;
  return *this;
}

Element& Element::grow(float factor) {
  node_->layout.grow = factor;
  return *this;
}

Element& Element::shrink(float factor) {
  node_->layout.shrink = factor;
  return *this;
}

Element& Element::basis(Length length) {
  node_->layout.basis = length;
  return *this;
}

// The basis of 0 keeps the content's size out of the sum, and the minimums of 0 let the element
// become smaller than what it holds. A basis or minimum set earlier in the chain is lost.
Element& Element::fill_rest() {
  grow(1).shrink(1).basis(0.0F).min_width(0.0F).min_height(0.0F);
  return *this;
}

Element& Element::fixed() {
  grow(0).shrink(0);
  return *this;
}

Element& Element::width(Length length) {
  node_->layout.width = length;
  return *this;
}

Element& Element::height(Length length) {
  node_->layout.height = length;
  return *this;
}

Element& Element::min_width(Length length) {
  node_->layout.min_width = length;
  return *this;
}

Element& Element::max_width(Length length) {
  node_->layout.max_width = length;
  return *this;
}

Element& Element::min_height(Length length) {
  node_->layout.min_height = length;
  return *this;
}

Element& Element::max_height(Length length) {
  node_->layout.max_height = length;
  return *this;
}

Element& Element::size(Length length) {
  width(length).height(length);
  return *this;
}

Element& Element::full_size() {
  size(percent(100));
  return *this;
}

Element& Element::padding(float px) {
  node_->layout.padding = {px, px, px, px};
  return *this;
}

// Leaves top and bottom alone, so the order of calls counts: padding(8) and then padding_x(12)
// gives 12 at the sides and 8 above and below, but the other way round gives 8 everywhere.
Element& Element::padding_x(float px) {
  node_->layout.padding.left = node_->layout.padding.right = px;
  return *this;
}

Element& Element::padding_y(float px) {
  node_->layout.padding.top = node_->layout.padding.bottom = px;
  return *this;
}

Element& Element::padding(Edges edges) {
  node_->layout.padding = edges;
  return *this;
}

// The array runs clockwise from the top. The setters for a single side below rely on this: 0 is
// top, 1 right, 2 bottom, 3 left.
Element& Element::margin(Length top, Length right, Length bottom, Length left) {
  node_->layout.margin = {top, right, bottom, left};
  return *this;
}

Element& Element::margin_top(Length length) {
  node_->layout.margin[0] = length;
  return *this;
}

Element& Element::margin_right(Length length) {
  node_->layout.margin[1] = length;
  return *this;
}

Element& Element::margin_bottom(Length length) {
  node_->layout.margin[2] = length;
  return *this;
}

Element& Element::margin_left(Length length) {
  node_->layout.margin[3] = length;
  return *this;
}

// Replaces the left and right margins; those at the top and bottom stay.
Element& Element::center_x() {
  margin_left(auto_length).margin_right(auto_length);
  return *this;
}

Element& Element::align(Align align) {
  node_->layout.align = align;
  return *this;
}

Element& Element::align_self(Align align) {
  node_->layout.align_self = align;
  return *this;
}

Element& Element::justify(Justify justify) {
  node_->layout.justify = justify;
  return *this;
}

Element& Element::center() {
  align(Align::center).justify(Justify::center);
  return *this;
}

Element& Element::absolute() {
  node_->layout.absolute = true;
  return *this;
}

// The same order as the margins, which top(), right(), bottom() and left() index as 0 to 3.
Element& Element::inset(Length top, Length right, Length bottom, Length left) {
  node_->layout.inset = {top, right, bottom, left};
  return *this;
}

Element& Element::top(Length length) {
  node_->layout.inset[0] = length;
  return *this;
}

Element& Element::right(Length length) {
  node_->layout.inset[1] = length;
  return *this;
}

Element& Element::bottom(Length length) {
  node_->layout.inset[2] = length;
  return *this;
}

Element& Element::left(Length length) {
  node_->layout.inset[3] = length;
  return *this;
}

// Sets both axes, so it also ends scrolling that was set before it.
Element& Element::clip() {
  node_->layout.overflow_x = node_->layout.overflow_y = Overflow::clip;
  return *this;
}

Element& Element::scroll_x() {
  node_->layout.overflow_x = Overflow::scroll;
  // A box that scrolls one way must not spill over the other way. Only `visible` is changed, so
  // scroll_x() followed by scroll_y() leaves both axes scrolling.
  if (node_->layout.overflow_y == Overflow::visible) node_->layout.overflow_y = Overflow::clip;
  return *this;
}

Element& Element::scroll_y() {
  node_->layout.overflow_y = Overflow::scroll;
  if (node_->layout.overflow_x == Overflow::visible) node_->layout.overflow_x = Overflow::clip;
  return *this;
}

// Copies of a handle share their state, so a caller that keeps one can read and move this box's
// scroll position.
Element& Element::scroll_handle(ScrollHandle handle) {
  extras().scroll = std::move(handle);
  return *this;
}

Element& Element::fill(Fill fill) {
  node_->paint.fill = fill;
  return *this;
}

Element& Element::border(float px, Color color) {
  border({px, px, px, px}, color);
  return *this;
}

// The widths count as layout and the colour as paint. There is one colour for all four sides.
Element& Element::border(Edges edges, Color color) {
  node_->layout.border = edges;
  node_->paint.border_color = color;
  return *this;
}

// Sets all four widths: after border(1, color) this removes the top, right and bottom lines and
// replaces the colour.
Element& Element::border_left(float px, Color color) {
  border({0, 0, 0, px}, color);
  return *this;
}

Element& Element::corner_radius(float px) {
  node_->paint.radius = {px, px, px, px};
  return *this;
}

Element& Element::corner_radius(std::array<float, 4> px) {
  node_->paint.radius = px;
  return *this;
}

Element& Element::opacity(float value) {
  node_->paint.opacity = value;
  return *this;
}

Element& Element::turn(float turns) {
  node_->paint.turn = turns;
  return *this;
}

Element& Element::hidden(bool on) {
  node_->paint.hidden = on;
  return *this;
}

Element& Element::cursor(Cursor cursor) {
  node_->paint.cursor = cursor;
  return *this;
}

// Replaces the whole style; two calls are not merged.
Element& Element::hover_style(HoverStyle style) {
  extras().hover_style = style;
  return *this;
}

Element& Element::hover_group(std::string name) {
  extras().group = std::move(name);
  return *this;
}

// Holds one group and one style, so a second call replaces both. The name is meant to match one
// given to hover_group().
Element& Element::group_hover_style(std::string group, HoverStyle style) {
  extras().hover_group = std::move(group);
  extras().group_hover_style = style;
  return *this;
}

// The bit in `set` marks the size as this element's own; what has no bit is left to the inherited
// style. The other text setters work the same way, and `|=` keeps the bits of earlier calls.
Element& Element::font_size(float px) {
  node_->text.set |= TextOverrides::size;
  node_->text.values.font.size = px;
  return *this;
}

Element& Element::font_weight(int weight) {
  node_->text.set |= TextOverrides::weight;
  // The weight is stored in 16 bits, so it must lie between 0 and 65535; anything else would wrap
  // around.
  node_->text.values.font.weight = static_cast<std::uint16_t>(weight);
  return *this;
}

Element& Element::font_family(Family family) {
  node_->text.set |= TextOverrides::family;
  node_->text.values.font.family = family;
  return *this;
}

Element& Element::italic() {
  node_->text.set |= TextOverrides::italic;
  node_->text.values.font.italic = true;
  return *this;
}

Element& Element::line_height(float px) {
  node_->text.set |= TextOverrides::line_height;
  node_->text.values.line_height = px;
  return *this;
}

Element& Element::color(Color color) {
  node_->text.set |= TextOverrides::color;
  node_->text.values.color = color;
  return *this;
}

Element& Element::text_align(TextAlign align) {
  node_->text.set |= TextOverrides::align;
  node_->text.values.align = align;
  return *this;
}

// Shares its bit and value with no_wrap(), so the last of the two calls wins.
Element& Element::one_line() {
  node_->text.set |= TextOverrides::wrap;
  node_->text.values.wrap = TextWrap::ellipsis;
  return *this;
}

Element& Element::no_wrap() {
  node_->text.set |= TextOverrides::wrap;
  node_->text.values.wrap = TextWrap::none;
  return *this;
}

Element& Element::occlude(Occlude kind) {
  extras().occlude = kind;
  return *this;
}

Element& Element::focus_handle(FocusHandle handle) {
  extras().focus = handle;
  return *this;
}

Element& Element::key_context(std::string name) {
  extras().key_context = std::move(name);
  return *this;
}

// Only stores the function; nothing is built here. What it captures must therefore stay valid as
// long as the node may call it.
Element& Element::tooltip(std::function<Element()> build) {
  extras().tooltip = std::move(build);
  return *this;
}

Element& Element::drag_region() {
  extras().drag_region = true;
  return *this;
}

}  // namespace tarv::ui
