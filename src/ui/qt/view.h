// A window of Qt's that shows one of ours. For the files of this folder.
#pragma once

#include <QBackingStore>
#include <QElapsedTimer>
#include <QInputMethodEvent>
#include <QWindow>

#include "src/ui/qt/qt.h"
#include "src/ui/window.h"

namespace tarv::ui {

class NativeView : public QWindow {
 public:
  NativeView(const WindowOptions& options, ui::Window& window, TextSystem& text, const std::string& assets);
  ui::Window& window() const { return window_; }
  void request_frame();
  void show_cursor(Cursor cursor);
  // Takes effect when draw() next paints and asks for no frame itself.
  void set_transparent(bool on) { transparent_ = on; }

  QAccessibleInterface* accessibleRoot() const override;
  // Input methods talk to whatever this gives.
  QObject* focusObject() const override { return const_cast<NativeView*>(this); }

 protected:
  bool event(QEvent* event) override;
  void exposeEvent(QExposeEvent*) override;
  void resizeEvent(QResizeEvent*) override;

 private:
  void draw();
  void draw_new_input();
  void mouse(QMouseEvent& event);
  void wheel(const QWheelEvent& event);
  void key(const QKeyEvent& event);
  void compose(QInputMethodEvent& event);
  void answer(QInputMethodQueryEvent& event) const;
  Qt::Edges edges_at(QPointF at) const;

  ui::Window& window_;
  WindowKind kind_;
  QBackingStore store_;
  Surface surface_;
  // repaint_all_ starts set, so that the first draw() gives the surface and the store their size.
  bool transparent_ = false, repaint_all_ = true;
  // Both are invalid until first started, which request_frame() takes to mean that a frame is due,
  // and mouse() that no press came before.
  QElapsedTimer since_frame_, since_press_;
  QPointF pressed_;
  Qt::MouseButton pressed_button_ = Qt::NoButton;
  // Empty while a button is held; otherwise show_cursor() lets these edges override the cursor it
  // is given.
  Qt::Edges hovered_edges_;
  int clicks_ = 0;
};

Point to_point(QPointF point);
Modifiers to_modifiers(Qt::KeyboardModifiers modifiers);

}  // namespace tarv::ui
