// A window: brings its views up to date, lays them out, paints them into a scene and hands events on.
#pragma once

#include "src/ui/element.h"
#include "src/ui/scene.h"

namespace tarv::ui {

class Window {
 public:
  Window(App& app, const WindowOptions& options);
  ~Window();
  Window(const Window&) = delete;

  App& app() const { return app_; }
  // Its place on the screen, its scale and state; moving, minimizing and closing it.
  PlatformWindow& platform() const { return *platform_; }
  void set_root(View root);
  template <class T>
  void set_root(const Entity<T>& entity) {
    set_root(ChildView::view_of(entity));
  }

  // For views and handlers
  Size size() const { return size_; }
  void focus(FocusHandle handle);
  void blur() { focus({}); }
  bool has_focus(const FocusHandle& handle) const { return handle && focused_ == handle; }
  FocusHandle focused() const { return focused_; }
  void focus_next(int direction);    // 1 or -1
  void show_focused();               // scrolls to what has the focus, if it is out of sight
  void dispatch(Action action);      // from the focused element up, after the update in progress
  void redraw();                     // something that no entity tells of has changed
  std::function<void()> redrawer();  // redraw() for tasks, which may outlive the window
  void next_frame();                 // called while rendering: the view renders again with the next frame
  Point pointer() const { return pointer_; }
  Point press_position() const { return press_position_; }  // of the latest press
  // An entity kept for as long as the view that is rendering uses this name; its changes redraw that view.
  template <class T, class Make>
  Entity<T> element_state(const std::string& name, Make&& make) {
    auto& slot = state_slot(name, typeid(T));
    if (!slot.entity.has_value()) {
      Entity<T> made = app_.create<T>(std::forward<Make>(make));
      slot.watch = made.cell()->observers.add(view_notifier());
      slot.entity = made;
    }
    return std::any_cast<const Entity<T>&>(slot.entity);
  }
  Subscription on_activation(std::function<void(App&)> f) { return activation_.add(std::move(f)); }
  Subscription on_bounds_changed(std::function<void(App&)> f) { return bounds_changed_.add(std::move(f)); }
  void input_changed() { platform_->input_changed(); }
  // For this frame only, before every element; called by an element while it paints.
  void capture_mouse(Handler<MouseEvent> on_move, Handler<MouseEvent> on_release);
  void set_input(std::shared_ptr<TextInputBridge> input) { input_ = std::move(input); }
  TextInputBridge* input() const { return input_.get(); }

  // For the platform
  bool needs_draw() const { return dirty_; }
  // Brings the scene up to date; gives the places to repaint.
  std::vector<Rect> draw();
  const Scene& scene() const { return scene_; }
  std::uint64_t frame() const { return frame_; }  // grows with each one drawn
  void resized(Size size);
  void activated();
  void mouse_pressed(MouseEvent event);
  void mouse_released(MouseEvent event);
  void mouse_moved(MouseEvent event);
  void mouse_left();
  void wheel(WheelEvent event);
  void pinch(PinchEvent event);
  void files_dropped(FilesEvent event);
  void key_pressed(KeyEvent event);
  void key_released(KeyEvent event);
  Node* root() const { return root_ ? &root_->node() : nullptr; }

  Color text_color() const { return text_color_; }  // while a content paints

  // For the toolkit
  void entity_changed(const EntityCell& cell);
  // Makes an element built during the layout ready: styles, views, animations.
  void adopt(Node& parent, Element& child, std::size_t index, const TextStyle& style);
  ScrollHandle scroll_of(const Node& node);
  static Rect inner(const Node& node, Rect bounds);  // within its border and padding
  static constexpr float edge = 8;                   // kept free around popovers and tooltips

 private:
  static constexpr double tooltip_delay = 500;  // ms
  struct State {
    std::any entity;
    Subscription watch;
  };
  struct ViewSlot {
    std::shared_ptr<EntityCell> cell;
    std::uint64_t version = 0, globals = 0, frame = 0;
    std::optional<Element> root;
    std::map<std::string, State> states;
    std::vector<std::string> used;
    bool again = false;
  };
  struct Hit {
    Node* node;
    Rect bounds;
  };
  struct Layer {
    Element element;
    Rect bounds;
    float opacity;
    Color color;
    int order;
  };

  State& state_slot(const std::string& name, std::type_index type);
  std::function<void(App&)> view_notifier();
  bool prepare(Node& node, const TextStyle& inherited, std::uint64_t id_path);
  bool prepare_child(Node& parent, Element& child, std::size_t index, const TextStyle& style,
                     std::uint64_t id_path);
  bool render_view(Element& child);
  bool animate(Element& element, std::uint64_t id_path);
  void paint_all();
  void paint(const Element& element, Point origin, Color color, Painter& painter);
  void paint_node(const Element& element, Rect bounds, Color color, Painter& painter);
  void settle_scroll(Node& node, Rect viewport);
  void paint_layer(Layer layer, Painter& painter);
  void paint_tooltip(Painter& painter);
  void watch_tooltip(const std::vector<Node*>& under);
  TextStyle base_style() const;
  bool update_hover();
  std::vector<Node*> hit_nodes(Point at, bool for_scrolling = false) const;
  void tell_hover(const std::vector<Node*>& under);
  void call_mouse(const std::vector<Node*>& nodes, MouseKind kind, MouseEvent& event);
  void call_outside(MouseKind kind, MouseEvent& event, const std::vector<Node*>& under);
  std::vector<Node*> focusables() const;
  Node* focused_node() const;
  void scroll_to_focused();
  bool dispatch_action(Action action);

  App& app_;
  Size size_;
  std::unique_ptr<PlatformWindow> platform_;
  View root_view_;
  std::optional<Element> root_;
  std::unordered_map<const EntityCell*, ViewSlot> views_;
  ViewSlot* rendering_ = nullptr;
  std::unordered_map<std::uint64_t, std::pair<double, std::uint64_t>> animations_;  // start, last frame
  struct Scroll {
    ScrollHandle handle;
    std::uint64_t frame = 0;  // in which it was used last
    const Node* node = nullptr;
  };
  std::unordered_map<std::uint64_t, Scroll> scrolls_;  // by path
  std::uint64_t frame_ = 0;
  double frame_time_ = 0;
  Color text_color_;
  bool dirty_ = true, animating_ = false, render_all_ = true;

  Scene scene_, previous_;
  std::vector<Hit> hits_;
  std::vector<Layer> layers_;
  bool scrolls_to_focused_ = false;  // with the next frame

  FocusHandle focused_, input_focus_;  // `input_focus_`: whose input the platform was told of last
  std::shared_ptr<TextInputBridge> input_;
  Point pointer_{-1, -1}, press_position_;
  std::uint64_t pressed_ = 0;
  MouseButton held_ = MouseButton::none;
  std::vector<std::uint64_t> hovered_;  // paths of those with hover handlers
  std::vector<std::pair<Handler<MouseEvent>, Handler<MouseEvent>>> captures_;
  std::uint64_t tooltip_ = 0;
  double tooltip_since_ = 0;
  std::optional<Element> tooltip_element_;
  std::shared_ptr<bool> alive_ = std::make_shared<bool>(true);
  Listeners<App&> activation_, bounds_changed_;
};

// A window that closes when its handle goes, also from within its own handlers.
struct CloseWindow {
  void operator()(Window* window) const;
};
using WindowHandle = std::unique_ptr<Window, CloseWindow>;

template <class T>
[[nodiscard]] WindowHandle open_window(App& app, const WindowOptions& options, const Entity<T>& root) {
  WindowHandle window(new Window(app, options));
  window->set_root(root);
  return window;
}

}  // namespace tarv::ui
