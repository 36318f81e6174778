/*
 * Turns the nodes last drawn in a window into a flat list of texts, buttons and text fields for
 * Qt's accessibility. Qt asks the factory for a WindowAccess, whose answers about children start
 * in read(): it walks the nodes again only when the window's frame number has changed. Elements
 * are matched to those of the frame before by node path, so one that stays keeps its object and
 * one that has gone is dropped. Presses go the other way, as mouse events sent to the window.
 */
#include "src/ui/qt/accessible.h"

#include <QAccessible>
#include <QAccessibleActionInterface>
#include <QAccessibleObject>

#include "src/ui/node.h"
#include "src/ui/qt/view.h"

namespace tarv::ui {

namespace {

class WindowAccess;

// A text, a button or a text field: whatever can be read or clicked.
class ElementAccess : public QAccessibleInterface, public QAccessibleActionInterface {
 public:
  // Kept as a pointer so that forget() can clear it; from then on isValid() is false, rect() is
  // empty and doAction() returns at once.
  explicit ElementAccess(WindowAccess& parent) : parent_(&parent) {}
  struct Seen {
    QAccessible::Role role = QAccessible::StaticText;
    std::string text, label;
    Rect bounds;
    bool focused = false;
  };
  void see(Seen seen) { seen_ = std::move(seen); }
  void forget() { parent_ = nullptr; }

  bool isValid() const override { return parent_ != nullptr; }
  // No QObject stands behind an element, so add() has to register it by hand.
  QObject* object() const override { return nullptr; }
  QAccessibleInterface* parent() const override;
  QAccessibleInterface* child(int) const override { return nullptr; }
  QAccessibleInterface* childAt(int, int) const override { return nullptr; }
  int childCount() const override { return 0; }
  int indexOfChild(const QAccessibleInterface*) const override { return -1; }
  // A field gives its label as the name and what it holds as the value; for the others the text
  // itself is the name and there is no value.
  QString text(QAccessible::Text kind) const override {
    const bool field = seen_.role == QAccessible::EditableText;
    if (kind == QAccessible::Name) return QString::fromStdString(field ? seen_.label : seen_.text);
    return field && kind == QAccessible::Value ? QString::fromStdString(seen_.text) : QString();
  }
  void setText(QAccessible::Text, const QString&) override {}
  QRect rect() const override;
  QAccessible::Role role() const override { return seen_.role; }
  QAccessible::State state() const override {
    QAccessible::State state;
    state.focusable = seen_.role == QAccessible::EditableText;
    state.editable = state.focusable;
    state.focused = seen_.focused;
    return state;
  }
  // The cast matters: the action interface is the second base and lies at another address, and the
  // caller gets a bare void pointer. Plain texts offer no action.
  void* interface_cast(QAccessible::InterfaceType type) override {
    const bool acts = type == QAccessible::ActionInterface && seen_.role != QAccessible::StaticText;
    return acts ? static_cast<QAccessibleActionInterface*>(this) : nullptr;
  }
  QStringList actionNames() const override { return {pressAction()}; }
  void doAction(const QString& name) override;
  QStringList keyBindingsForAction(const QString&) const override { return {}; }

 private:
  WindowAccess* parent_;
  Seen seen_;
};

// Qt's questions are const, so what read() caches is mutable. Elements leave it through drop(), in
// the destructor too.
class WindowAccess : public QAccessibleObject {
 public:
  explicit WindowAccess(NativeView& view) : QAccessibleObject(&view), view_(view) {}
  ~WindowAccess() override {
    for (const auto& [path, element] : elements_) drop(element);
  }

  NativeView& view() const { return view_; }
  QAccessibleInterface* parent() const override { return QAccessible::queryAccessibleInterface(qApp); }
  QAccessibleInterface* child(int index) const override {
    const auto& order = read();
    return index >= 0 && index < std::ssize(order) ? order[static_cast<std::size_t>(index)] : nullptr;
  }
  int childCount() const override { return static_cast<int>(read().size()); }
  int indexOfChild(const QAccessibleInterface* child) const override {
    const auto& order = read();
    const auto found = std::ranges::find(order, child);
    return found == order.end() ? -1 : static_cast<int>(found - order.begin());
  }
  QAccessibleInterface* focusChild() const override {
    const auto& order = read();
    const auto found = std::ranges::find_if(order, [](const ElementAccess* e) { return e->state().focused; });
    return found == order.end() ? nullptr : *found;
  }
  QString text(QAccessible::Text kind) const override {
    return kind == QAccessible::Name ? view_.title() : QString();
  }
  QRect rect() const override { return view_.geometry(); }
  // Tells of a newly focused element once. Lost focus is stored as null without an event, so the
  // same element is told again when the focus comes back to it.
  void tell_focus() {
    QAccessibleInterface* now = focusChild();
    if (std::exchange(told_, now) == now || !now) return;
    QAccessibleEvent event(now, QAccessible::Focus);
    QAccessible::updateAccessibility(&event);
  }
  QAccessible::Role role() const override { return QAccessible::Window; }
  QAccessible::State state() const override {
    QAccessible::State state;
    state.active = view_.isActive();
    return state;
  }

 private:
  // forget() comes first, since the deletion destroys the element.
  static void drop(ElementAccess* element) {
    element->forget();
    QAccessible::deleteAccessibleInterface(QAccessible::uniqueId(element));
  }

  // The window's elements as last drawn, in reading order.
  const std::vector<ElementAccess*>& read() const {
    const ui::Window& window = view_.window();
    if (window.frame() == frame_ || !window.root()) return order_;
    frame_ = window.frame();
    order_.clear();
    // Say the last frame had A and B and this one has A and C: add() takes A out of `before` and
    // reuses it, makes C, and B is left over to be dropped.
    std::unordered_map<std::uint64_t, ElementAccess*> before = std::exchange(elements_, {});
    add(*window.root(), before);
    for (const auto& [path, element] : before) drop(element);
    return order_;
  }

  // Adds the node, then its children, depth first. A field or a button is a leaf: text_of()
  // supplies its text, and its children aren't listed again.
  void add(const Node& node, std::unordered_map<std::uint64_t, ElementAccess*>& before) const {
    const Extras* extras = node.extras.get();
    const bool field = extras && extras->key_context == "TextInput";
    const bool button = extras && std::ranges::any_of(extras->mouse, [](const auto& h) {
                          return h.kind == MouseKind::click;
                        });
    ElementAccess::Seen seen{.bounds = node.bounds};
    if (field || button) {
      seen.role = field ? QAccessible::EditableText : QAccessible::Button;
      seen.text = text_of(node);
      if (field && !node.children.empty() && node.children[0].node().content) {
        seen.label = node.children[0].node().content->label();
      }
      seen.focused = extras->focus && view_.window().has_focus(extras->focus);
    } else if (node.content) {
      node.content->append_text(seen.text);
    }
    // An empty field is still listed, as it can be typed into; a button or a text without words is
    // left out.
    if (field || !seen.text.empty()) {
      // Refers into `before`, so the entry is erased only after its last use.
      ElementAccess*& element = before[node.path];
      if (!element) {
        element = new ElementAccess(const_cast<WindowAccess&>(*this));  // Qt's registry owns and deletes it
        QAccessible::registerAccessibleInterface(element);
      }
      element->see(std::move(seen));
      order_.push_back(element);
      elements_[node.path] = element;
      before.erase(node.path);
    }
    if (field || button) return;
    for (const Element& child : node.children) add(child.node(), before);
  }

  NativeView& view_;
  const QAccessibleInterface* told_ = nullptr;  // compared, never used
  mutable std::uint64_t frame_ = 0;
  mutable std::vector<ElementAccess*> order_;
  mutable std::unordered_map<std::uint64_t, ElementAccess*> elements_;
};

QAccessibleInterface* ElementAccess::parent() const {
  return parent_;
}

QRect ElementAccess::rect() const {
  // Rounds outwards to whole pixels, then moves by the window's place: x 10.4 with width 20.2
  // covers 10 to 31, a width of 21.
  if (!parent_) return {};
  const Rect& r = seen_.bounds;
  return QRectF(r.x, r.y, r.width, r.height).toAlignedRect().translated(parent_->view().geometry().topLeft());
}

// Presses and releases in the middle of the element, so the window's own mouse handling decides
// what happens. The release uses only locals, nothing of the element.
void ElementAccess::doAction(const QString& name) {
  if (!parent_ || name != pressAction()) return;
  MouseEvent event;
  event.position = seen_.bounds.center();
  ui::Window& window = parent_->view().window();
  window.mouse_pressed(event);
  window.mouse_released(event);
}

// Null for other objects leaves them to Qt's own factories.
QAccessibleInterface* make_access(const QString&, QObject* object) {
  auto* view = dynamic_cast<NativeView*>(object);
  return view ? new WindowAccess(*view) : nullptr;
}

}  // namespace

QAccessibleInterface* NativeView::accessibleRoot() const {
  return QAccessible::queryAccessibleInterface(const_cast<NativeView*>(this));
}

void tell_screen_reader(NativeView& view) {
  if (!QAccessible::isActive()) return;
  if (auto* access = dynamic_cast<WindowAccess*>(QAccessible::queryAccessibleInterface(&view)))
    access->tell_focus();
}

void install_accessibility() {
  QAccessible::installFactory(make_access);
}

}  // namespace tarv::ui
