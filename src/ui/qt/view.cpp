/*
 * Carries Qt's events to the toolkit's own window and its drawing back to the screen. Mouse,
 * wheel, key and input method events are turned into the toolkit's types and handed to window_,
 * while update requests and exposes end in draw(). There window_ says what has changed, surface_
 * paints those parts and store_ brings them to the screen. Key presses and composed text first
 * pass draw_new_input(), so that they meet the field that has the focus now. The pointer's last
 * press and the edge beneath it are kept between events, for counting clicks and for choosing the
 * cursor.
 */
#include "src/ui/qt/view.h"

#include <QDropEvent>
#include <QGuiApplication>
#include <QImage>
#include <QInputDevice>
#include <QInputMethod>
#include <QMimeData>
#include <QPainter>
#include <QStyleHints>
#include <QTimer>
#include <QUrl>

#include "src/ui/qt/accessible.h"

namespace tarv::ui {

namespace {

constexpr qint64 frame_ms = 15;
constexpr std::size_t most_surrounding = 1000;  // UTF-16 units that an input method sees on each side
constexpr double edge = 5;                      // px at a window's edge that resize it

std::string key_name(const QKeyEvent& event) {
  static const std::unordered_map<int, const char*> names = {
      {Qt::Key_Escape, "escape"}, {Qt::Key_Tab, "tab"},
      {Qt::Key_Backtab, "tab"},   {Qt::Key_Backspace, "backspace"},
      {Qt::Key_Return, "enter"},  {Qt::Key_Enter, "enter"},
      {Qt::Key_Insert, "insert"}, {Qt::Key_Delete, "delete"},
      {Qt::Key_Home, "home"},     {Qt::Key_End, "end"},
      {Qt::Key_Left, "left"},     {Qt::Key_Up, "up"},
      {Qt::Key_Right, "right"},   {Qt::Key_Down, "down"},
      {Qt::Key_PageUp, "pageup"}, {Qt::Key_PageDown, "pagedown"},
      {Qt::Key_Space, "space"},   {Qt::Key_F1, "f1"},
      {Qt::Key_F2, "f2"},         {Qt::Key_F3, "f3"},
      {Qt::Key_F4, "f4"},         {Qt::Key_F5, "f5"},
      {Qt::Key_F11, "f11"},       {Qt::Key_F12, "f12"}};
  if (const auto found = names.find(event.key()); found != names.end()) return found->second;
  // A character's key code is the character itself, in upper case for letters: Key_A is 0x41 and
  // becomes "a". Qt's codes for other keys start at 0x01000000, so F6, which the table lacks, gets
  // the empty name.
  if (event.key() >= 0x20 && event.key() < 0x110000)
    return QString(QChar(event.key())).toLower().toStdString();
  return "";
}

}  // namespace

Point to_point(QPointF point) {
  return {static_cast<float>(point.x()), static_cast<float>(point.y())};
}

Modifiers to_modifiers(Qt::KeyboardModifiers modifiers) {
  return {modifiers.testFlag(Qt::ControlModifier), modifiers.testFlag(Qt::AltModifier),
          modifiers.testFlag(Qt::ShiftModifier), modifiers.testFlag(Qt::MetaModifier)};
}

NativeView::NativeView(const WindowOptions& options, ui::Window& window, TextSystem& text,
                       const std::string& assets)
    : window_(window), kind_(options.kind), store_(this), surface_(text, assets) {
  // The backing store needs a raster surface. Qt reads the surface type and the format when it
  // makes the native window, so both are set here, before it is shown.
  setSurfaceType(QSurface::RasterSurface);
  transparent_ = options.background != Background::opaque;
  QSurfaceFormat format;
  format.setAlphaBufferSize(8);  // round corners, and backgrounds that change while it runs
  setFormat(format);
  Qt::WindowFlags flags = Qt::Window | Qt::FramelessWindowHint;
  if (options.kind == WindowKind::pet) flags = Qt::Tool | Qt::FramelessWindowHint;
  if (!options.focused) flags |= Qt::WindowDoesNotAcceptFocus;
  if (options.topmost) flags |= Qt::WindowStaysOnTopHint;
  setFlags(flags);
  setTitle(QString::fromStdString(options.title));
}

// Keeps frames apart: 4 ms after the last one it waits another 11, but after 15 or more, or before
// the first, it asks at once. Qt merges update requests that are still pending, so repeated calls
// do no harm.
void NativeView::request_frame() {
  const qint64 since = since_frame_.isValid() ? since_frame_.elapsed() : frame_ms;
  if (since >= frame_ms) return requestUpdate();
  QTimer::singleShot(static_cast<int>(frame_ms - since), this, [this] { requestUpdate(); });
}

void NativeView::exposeEvent(QExposeEvent*) {
  repaint_all_ = true;
  window_.redraw();  // pictures may need another size on another screen
  if (isExposed()) draw();
}

void NativeView::resizeEvent(QResizeEvent*) {
  window_.resized({static_cast<float>(width()), static_cast<float>(height())});
  repaint_all_ = true;
}

void NativeView::draw() {
  if (!isExposed()) return;
  since_frame_.start();
  // This brings the scene up to date, so scene() is read only afterwards. The screen reader is
  // told even when the damage is empty and nothing gets painted.
  std::vector<Rect> damage = window_.draw();
  tell_screen_reader(*this);
  const auto scale = static_cast<float>(devicePixelRatio());
  const Size size{static_cast<float>(width()), static_cast<float>(height())};
  // The second test catches a screen of another scale: a width of 300 needs 300 pixels at a scale
  // of 1 and 450 at 1.5. The old pixels are of no use then, so the whole window becomes the
  // damage.
  if (repaint_all_ || surface_.width() != static_cast<int>(std::ceil(size.width * scale))) {
    surface_.resize(size, scale);
    store_.resize(QWindow::size());
    damage = {{0, 0, size.width, size.height}};
    repaint_all_ = false;
  }
  if (damage.empty()) return;
  surface_.paint(window_.scene(), damage, transparent_);
  QRegion region;
  for (const Rect& rect : damage) {
    // One more on each side, then rounded outwards, so that pixels touched only in part are copied
    // too: 10.4 with a width of 5 becomes 9 to 17.
    region += QRectF(rect.x - 1, rect.y - 1, rect.width + 2, rect.height + 2).toAlignedRect();
  }
  region &= QRect(QPoint(), QWindow::size());
  store_.beginPaint(region);
  {
    // Wraps the pixels of surface_ without a copy. The block ends the painter before endPaint(),
    // which must not find one still active on the store.
    QImage image(reinterpret_cast<const uchar*>(surface_.pixels()), surface_.width(), surface_.height(),
                 surface_.width() * 4, QImage::Format_ARGB32_Premultiplied);
    image.setDevicePixelRatio(devicePixelRatio());
    QPainter painter(store_.paintDevice());
    // Replaces what is there, alpha included; blending would let a see-through window grow denser
    // with each frame.
    painter.setCompositionMode(QPainter::CompositionMode_Source);
    painter.setClipRegion(region);
    painter.drawImage(0, 0, image);
  }
  store_.endPaint();
  store_.flush(region);
}

// Somebody types: the focus may have just moved, or its field may be out of sight.
void NativeView::draw_new_input() {
  // With an input at hand there is nothing to do. Otherwise the frame is drawn at once and not on
  // the next update, so that the event being handled can still reach the new field.
  if (window_.input()) return;
  window_.show_focused();
  if (window_.needs_draw()) draw();
}

void NativeView::show_cursor(Cursor cursor) {
  // Indexed by the value of Cursor, so the order has to follow that enum, and a new value needs an
  // entry here.
  static constexpr Qt::CursorShape shapes[] = {Qt::ArrowCursor,      Qt::ArrowCursor, Qt::PointingHandCursor,
                                               Qt::IBeamCursor,      Qt::CrossCursor, Qt::OpenHandCursor,
                                               Qt::ClosedHandCursor, Qt::SplitHCursor};
  Qt::CursorShape shape = shapes[static_cast<std::size_t>(cursor)];
  if (hovered_edges_) {
    const bool left = hovered_edges_ & Qt::LeftEdge, top = hovered_edges_ & Qt::TopEdge;
    const bool sideways = left || hovered_edges_ & Qt::RightEdge,
               upright = top || hovered_edges_ & Qt::BottomEdge;
    // In a corner, left equals top at the top left, where both hold, and at the bottom right,
    // where neither does. Those two share one diagonal; the remaining corners take the other.
    shape = !upright      ? Qt::SizeHorCursor
            : !sideways   ? Qt::SizeVerCursor
            : left == top ? Qt::SizeFDiagCursor
                          : Qt::SizeBDiagCursor;
  }
  if (QWindow::cursor().shape() != shape) setCursor(shape);
}

// A case that returns true is done with the event; one that breaks lets Qt handle it as well.
// Expose and resize events reach their handlers that way, through QWindow::event().
bool NativeView::event(QEvent* event) {
  switch (event->type()) {
    case QEvent::UpdateRequest:
      draw();
      return true;
    case QEvent::MouseButtonDblClick:
      return true;  // its press came on its own just before
    case QEvent::MouseButtonPress:
    case QEvent::MouseButtonRelease:
    case QEvent::MouseMove:
      mouse(static_cast<QMouseEvent&>(*event));
      return true;
    case QEvent::Leave:
      window_.mouse_left();
      return true;
    case QEvent::Wheel:
      wheel(static_cast<QWheelEvent&>(*event));
      return true;
    case QEvent::KeyPress:
    case QEvent::KeyRelease:
      key(static_cast<QKeyEvent&>(*event));
      return true;
    case QEvent::InputMethod:
      compose(static_cast<QInputMethodEvent&>(*event));
      return true;
    case QEvent::InputMethodQuery:
      answer(static_cast<QInputMethodQueryEvent&>(*event));
      return true;
    case QEvent::NativeGesture: {
      const auto& gesture = static_cast<QNativeGestureEvent&>(*event);
      if (gesture.gestureType() != Qt::ZoomNativeGesture) break;
      PinchEvent pinch;
      pinch.position = to_point(gesture.position());
      pinch.scale = 1 + static_cast<float>(gesture.value());
      window_.pinch(pinch);
      return true;
    }
    case QEvent::DragEnter:
    case QEvent::DragMove: {
      auto& drag = static_cast<QDropEvent&>(*event);
      if (drag.mimeData()->hasUrls()) drag.acceptProposedAction();
      return true;
    }
    case QEvent::Drop: {
      auto& drop = static_cast<QDropEvent&>(*event);
      FilesEvent files;
      files.position = to_point(drop.position());
      for (const QUrl& url : drop.mimeData()->urls()) {
        if (url.isLocalFile()) files.paths.push_back(url.toLocalFile().toStdString());
      }
      if (!files.paths.empty()) window_.files_dropped(files);
      drop.acceptProposedAction();
      return true;
    }
    case QEvent::FocusIn:
    case QEvent::FocusOut:
      window_.activated();
      break;
    case QEvent::Close:
      if (kind_ == WindowKind::normal) window_.app().quit();
      break;
    default:
      break;
  }
  return QWindow::event(event);
}

// Where a press resizes the window.
Qt::Edges NativeView::edges_at(QPointF at) const {
  // A maximized or full screen window has no such edges, nor has a pet. With a width of 300, x
  // below 5 is the left edge and x from 295 the right; a corner gives two.
  Qt::Edges edges;
  if (kind_ != WindowKind::normal || windowStates() & (Qt::WindowMaximized | Qt::WindowFullScreen))
    return edges;
  if (at.x() < edge) edges |= Qt::LeftEdge;
  if (at.x() >= width() - edge) edges |= Qt::RightEdge;
  if (at.y() < edge) edges |= Qt::TopEdge;
  if (at.y() >= height() - edge) edges |= Qt::BottomEdge;
  return edges;
}

void NativeView::mouse(QMouseEvent& event) {
  MouseEvent out;
  out.position = to_point(event.position());
  out.modifiers = to_modifiers(event.modifiers());
  out.button = event.button() == Qt::LeftButton     ? MouseButton::left
               : event.button() == Qt::RightButton  ? MouseButton::right
               : event.button() == Qt::MiddleButton ? MouseButton::middle
                                                    : MouseButton::none;
  const Qt::Edges edges = edges_at(event.position());
  // No edge counts while a button is held, so a drag that crosses one keeps its cursor. This is
  // set before the move is passed on, so that a show_cursor() in answer to it sees the new edges.
  hovered_edges_ = event.buttons() == Qt::NoButton ? edges : Qt::Edges();
  if (event.type() == QEvent::MouseMove) return window_.mouse_moved(out);
  if (event.type() == QEvent::MouseButtonRelease) return window_.mouse_released(out);
  // Once the platform takes over the resize, the press goes no further and counts as no click. If
  // it declines, the press goes on as an ordinary one.
  if (out.button == MouseButton::left && edges && startSystemResize(edges)) return;
  // What is being composed belongs to the field that may now lose the focus.
  if (window_.input() && window_.input()->marked_range()) QGuiApplication::inputMethod()->commit();
  // A press continues the one before if it has the same button, comes within the double-click time
  // and lies less than 6 away, across and down added up: 3 and 2 pass, 3 and 3 do not.
  const bool again = since_press_.isValid() && event.button() == pressed_button_ &&
                     since_press_.elapsed() < QGuiApplication::styleHints()->mouseDoubleClickInterval() &&
                     (event.position() - pressed_).manhattanLength() < 6;
  clicks_ = again ? clicks_ % 3 + 1 : 1;
  since_press_.start();
  pressed_ = event.position();
  pressed_button_ = event.button();
  out.clicks = clicks_;
  window_.mouse_pressed(out);
}

void NativeView::wheel(const QWheelEvent& event) {
  WheelEvent out;
  out.position = to_point(event.position());
  out.modifiers = to_modifiers(event.modifiers());
  // Wayland tells of no touchpad, but gives pixels only for what is no wheel; X11 may give them for both.
  static const bool wayland = QGuiApplication::platformName().startsWith("wayland");
  const bool touchpad = event.phase() != Qt::NoScrollPhase || (wayland && !event.pixelDelta().isNull()) ||
                        (event.device() && event.device()->type() == QInputDevice::DeviceType::TouchPad);
  if (touchpad && !event.pixelDelta().isNull()) {
    out.delta = to_point(event.pixelDelta());
  } else {
    // An eighth of a degree each; a wheel's step has 15 degrees and scrolls some lines.
    const Point steps =
        to_point(QPointF(event.angleDelta()) / 120 * QGuiApplication::styleHints()->wheelScrollLines());
    // With 3 lines a step, a wheel's angle of -120 gives -3 lines. A touchpad that tells no pixels
    // gets 20 of them for each line, so its -40 becomes -20 pixels.
    out.in_lines = !touchpad;
    const float px = touchpad ? 20 : 1;
    out.delta = {steps.x * px, steps.y * px};
  }
  window_.wheel(out);
}

void NativeView::key(const QKeyEvent& event) {
  KeyEvent out;
  out.keystroke = {to_modifiers(event.modifiers()), key_name(event)};
  // Shift is part of what a symbol key gives: ctrl-/ is the same wherever "/" stands.
  const bool symbol =
      out.keystroke.key.size() == 1 && !std::isalnum(static_cast<unsigned char>(out.keystroke.key[0]));
  if (symbol) out.keystroke.modifiers.shift = false;
  out.text = event.text().toStdString();
  if (event.type() == QEvent::KeyPress) {
    draw_new_input();
    window_.key_pressed(out);
  } else if (!event.isAutoRepeat()) {
    window_.key_released(out);
  }
}

void NativeView::compose(QInputMethodEvent& event) {
  draw_new_input();
  TextInputBridge* input = window_.input();
  event.accept();
  if (!input) return;
  const App::Update scope(window_.app());
  const std::string committed = event.commitString().toStdString(),
                    composed = event.preeditString().toStdString();
  if (!committed.empty() || event.replacementLength() > 0) {
    std::optional<Range> range;
    if (event.replacementLength() > 0) {
      // Qt counts the replacement from where the composed text starts, or from the selection if
      // there is none: at 5, a start of -2 and a length of 2 give 3 to 5. The sum is signed
      // because it may fall below zero, which is then cut to 0.
      const auto start =
          static_cast<std::ptrdiff_t>(input->marked_range().value_or(input->selected_range()).start) +
          event.replacementStart();
      range = Range{static_cast<std::size_t>(std::max<std::ptrdiff_t>(0, start)),
                    static_cast<std::size_t>(std::max<std::ptrdiff_t>(0, start + event.replacementLength()))};
    }
    input->replace_text(range, committed);
  }
  // No preedit now and none before leaves nothing to do. An empty one over marked text goes on, so
  // that the marked text is removed.
  if (composed.empty() && !input->marked_range()) return;
  std::optional<Range> selection;
  for (const auto& attribute : event.attributes()) {
    if (attribute.type != QInputMethodEvent::Cursor) continue;
    const auto at = static_cast<std::size_t>(attribute.start);
    selection = Range{at, at};
  }
  input->replace_and_mark_text(std::nullopt, composed, selection);
}

// Qt wants the text without what is being composed; of a long one, what stands around the caret.
void NativeView::answer(QInputMethodQueryEvent& event) const {
  TextInputBridge* input = window_.input();
  event.setValue(Qt::ImEnabled, input != nullptr);
  if (input) {
    const Range selected = input->selected_range();
    const std::size_t cursor = input->is_selection_reversed() ? selected.start : selected.end;
    const Range marked = input->marked_range().value_or(Range{cursor, cursor});
    // Takes off at most 1000 and never more than there is, as the value is unsigned: 5000 gives
    // 4000, and 1 gives 0.
    const std::size_t first = marked.start - std::min(marked.start, most_surrounding);
    Range used;
    const auto text = [&](std::size_t from, std::size_t to) {
      return QString::fromStdString(input->text_for_range({from, to}, used));
    };
    const auto place = [&](std::size_t at) {
      // Turns a position in the field into one in the text that Qt gets, which lacks the composed
      // part. With "a" and two composed characters, marked 1 to 3, a caret at 2 or at 3 becomes 1.
      if (at > marked.start) at = std::max(at, marked.end) - (marked.end - marked.start);
      // Cut to between 0 and 2000, as the far end of a long selection may lie outside the text
      // given.
      return static_cast<int>(std::min(at - std::min(at, first), 2 * most_surrounding));
    };
    const Qt::InputMethodQueries queries = event.queries();
    if (queries & Qt::ImCursorRectangle) {
      const Rect r = input->bounds_for_range({selected.end, selected.end}).value_or(input->element_bounds());
      event.setValue(Qt::ImCursorRectangle, QRectF(r.x, r.y, std::max(1.0F, r.width), r.height));
    }
    if (queries & Qt::ImSurroundingText) {
      event.setValue(Qt::ImSurroundingText,
                     text(first, marked.start) + text(marked.end, marked.end + most_surrounding));
    }
    if (queries & Qt::ImCurrentSelection)
      event.setValue(Qt::ImCurrentSelection, text(selected.start, selected.end));
    event.setValue(Qt::ImCursorPosition, place(cursor));
    event.setValue(Qt::ImAnchorPosition, place(cursor == selected.end ? selected.start : selected.end));
  }
  event.accept();
}

}  // namespace tarv::ui
