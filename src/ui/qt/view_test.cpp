/*
 * Feeds Qt events into a real native window and checks what they do to a text field, a scroll
 * position, the cursor or the accessibility tree. The fixture opens one window whose field has the
 * focus; send() and press() deliver an event and then let settle() run the event loop until the
 * frames are drawn. Tests that depend on what happens between two frames, or within the
 * double-click time, call sendEvent() themselves and so skip that wait.
 */
#include <gtest/gtest.h>

#include <QAccessible>
#include <QGuiApplication>
#include <QInputMethodEvent>
#include <QPointingDevice>
#include <QStyleHints>
#include <QWheelEvent>
#include <QWindow>

#include "src/ui/action_table.h"
#include "src/ui/qt/test_session.h"
#include "src/ui/theme.h"

namespace tarv::ui {
namespace {

// A real window of Qt's, on its platform without a display.
class ViewTest : public testing::Test {
 protected:
  ViewTest() {
    install_actions(app, "https://tarv.example");
    app.set_global(theme::build_palette(theme::theme_named("dark")));
    input = TextInput::create(app, "");
    window = std::make_unique<ui::Window>(app, WindowOptions{.title = "test", .size = {300, 100}});
    window->set_root(input);
    window->focus(input.read().focus_handle());
    // Counts on this being the only top-level window, so the window of an earlier test has to be
    // gone by now.
    native = QGuiApplication::topLevelWindows().front();
    settle();
  }
  // Until everything that was sent has been drawn.
  void settle() const {
    // Five rounds run in any case, then up to 2000 while something is left to draw. The sleep
    // gives the timer of request_frame(), which may wait 15 ms, time to fire; the limit ends the
    // loop if no frame comes.
    for (int i = 0; i < 5 || (window->needs_draw() && i < 2000); i++) {
      QCoreApplication::processEvents();
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
  }
  template <class Event>
  void send(Event&& event) {
    QCoreApplication::sendEvent(native, &event);
    settle();
  }
  void press(int key, Qt::KeyboardModifiers held, const char* text) {
    send(QKeyEvent(QEvent::KeyPress, key, held, text));
    send(QKeyEvent(QEvent::KeyRelease, key, held, text));
  }

  // The order matters: the platform is built from the text system and the app from both, and
  // members are destroyed in reverse, so the window goes before what it uses.
  std::unique_ptr<TextSystem> text = make_qt_text();
  std::unique_ptr<Platform> platform = make_qt_platform("", *text);
  App app{*platform, *text};
  Entity<TextInput> input;
  std::unique_ptr<ui::Window> window;
  QWindow* native = nullptr;
};

TEST_F(ViewTest, KeysTypeMoveAndUseTheClipboard) {
  press(Qt::Key_H, {}, "h");
  press(Qt::Key_I, Qt::ShiftModifier, "I");
  press(Qt::Key_At, Qt::ControlModifier | Qt::AltModifier, "@");  // AltGr
  EXPECT_EQ(input.read().content(), "hI@");
  // With ctrl held the events carry control characters as their text, and these must not land in
  // the field. Right then drops the selection and leaves the caret at its end, so the paste
  // doubles the text.
  press(Qt::Key_A, Qt::ControlModifier, "\x01");
  press(Qt::Key_C, Qt::ControlModifier, "\x03");
  press(Qt::Key_Right, {}, "");
  press(Qt::Key_V, Qt::ControlModifier, "\x16");
  EXPECT_EQ(input.read().content(), "hI@hI@");
  press(Qt::Key_Backspace, Qt::ControlModifier, "\x7f");
  EXPECT_EQ(input.read().content(), "hI@");
}

TEST_F(ViewTest, LeftGoesOnInTextFromRightToLeft) {
  input.update(app, [](TextInput& self, Context<TextInput>& cx) { self.set_text("שלום", cx); });
  settle();
  press(Qt::Key_Home, {}, "");
  press(Qt::Key_Left, {}, "");
  // The cursor counts bytes of UTF-8, and a Hebrew letter has two: Left went one letter forward
  // from the start.
  EXPECT_EQ(input.read().cursor(), 2U);
  press(Qt::Key_Right, Qt::ControlModifier, "");
  EXPECT_EQ(input.read().cursor(), 0U);
}

TEST_F(ViewTest, DashesQuotesAndEmojiAreNoWords) {
  input.update(app, [](TextInput& self, Context<TextInput>& cx) {
    self.set_text("a — “b” 🚀 日本。", cx);
    self.move_to(0, cx);
  });
  std::vector<std::size_t> stops;
  for (int i = 0; i < 3; i++) {
    press(Qt::Key_Right, Qt::ControlModifier, "");
    stops.push_back(input.read().cursor());
  }
  // In bytes, 1 is after "a", 10 after "b", past the dash and the opening quote, and 22 after the
  // first character of "日本", past the rocket.
  EXPECT_EQ(stops, (std::vector<std::size_t>{1, 10, 22}));
}

TEST_F(ViewTest, TwoClicksSelectAWordAndThreeTheText) {
  input.update(app, [](TextInput& self, Context<TextInput>& cx) { self.set_text("one two", cx); });
  settle();
  const auto mouse = [&](QEvent::Type type, Qt::MouseButton button = Qt::LeftButton) {
    // The point lies over the first word and more than 5 from each edge, where a left press would
    // start a resize.
    QMouseEvent event(type, QPointF(12, 10), QPointF(12, 10), button, button, {});
    // No settle() here, so that the presses stay within the double-click time.
    QCoreApplication::sendEvent(native, &event);
  };
  // As Qt sends them: a press that follows another soon comes with a double click.
  mouse(QEvent::MouseButtonPress);
  mouse(QEvent::MouseButtonRelease);
  mouse(QEvent::MouseButtonPress);
  mouse(QEvent::MouseButtonDblClick);
  mouse(QEvent::MouseButtonRelease);
  // The double click event itself adds nothing: these are two presses, not three, and they select
  // "one".
  EXPECT_EQ(input.read().selection(), (Range{0, 3}));
  mouse(QEvent::MouseButtonPress);
  mouse(QEvent::MouseButtonRelease);
  EXPECT_EQ(input.read().selection(), (Range{0, 7}));
  // Another button begins anew.
  mouse(QEvent::MouseButtonPress, Qt::RightButton);
  mouse(QEvent::MouseButtonRelease, Qt::RightButton);
  mouse(QEvent::MouseButtonPress);
  EXPECT_TRUE(input.read().selection().is_empty());
}

TEST_F(ViewTest, WhatIsTypedRightAfterTheFocusMovedGoesToTheNewField) {
  const auto other = TextInput::create(app, "");
  struct Page {
    std::function<Element()> build;
    Element render(ui::Window&, Context<Page>&) const { return build(); }
  };
  window->set_root(app.create<Page>([&](Context<Page>&) {
    return Page{[&] { return Box().child(ChildView(input)).child(ChildView(other)); }};
  }));
  settle();
  send(QInputMethodEvent("に", {}));
  window->focus(other.read().focus_handle());
  QKeyEvent key(QEvent::KeyPress, Qt::Key_A, {}, "a");
  // Sent without settle(), so no frame is drawn on purpose between the change of focus and the
  // key; the key press has to bring that about itself.
  QCoreApplication::sendEvent(native, &key);
  EXPECT_EQ(input.read().content(), "に");
  EXPECT_FALSE(input.read().marked());
  EXPECT_EQ(other.read().content(), "a");
}

TEST_F(ViewTest, AnInputMethodSeesTheTextWithoutItsOwn) {
  press(Qt::Key_A, {}, "a");
  send(QInputMethodEvent("にほ", {{QInputMethodEvent::Cursor, 2, 1, {}}}));
  EXPECT_EQ(input.read().content(), "aにほ");
  QInputMethodQueryEvent query(Qt::ImSurroundingText | Qt::ImCursorPosition | Qt::ImCursorRectangle |
                               Qt::ImEnabled);
  QCoreApplication::sendEvent(native, &query);
  EXPECT_TRUE(query.value(Qt::ImEnabled).toBool());
  EXPECT_EQ(query.value(Qt::ImSurroundingText).toString(), "a");
  // The caret stands at 3 in the field, behind both composed characters, and is folded back to 1,
  // where they start.
  EXPECT_EQ(query.value(Qt::ImCursorPosition).toInt(), 1);
  EXPECT_GT(query.value(Qt::ImCursorRectangle).toRectF().x(), 5);
  QInputMethodEvent commit;
  commit.setCommitString("日本");
  send(commit);
  EXPECT_EQ(input.read().content(), "a日本");
  EXPECT_FALSE(input.read().marked());

  // Of a long text it sees what stands around the caret.
  input.update(app, [](TextInput& self, Context<TextInput>& cx) {
    self.set_text(std::string(5000, 'x') + "ab" + std::string(5000, 'y'), cx);
    self.move_to(5000, cx);
    self.select_to(5001, cx);
  });
  settle();
  QCoreApplication::sendEvent(native, &query);
  const QString around = query.value(Qt::ImSurroundingText).toString();
  EXPECT_LE(around.size(), 2000);
  // The caret is at 5001, so the text starts at 4001: the anchor, 5000, becomes 999 and the caret
  // 1000.
  EXPECT_EQ(around.mid(query.value(Qt::ImAnchorPosition).toInt(), 2), "ab");
  EXPECT_EQ(around.mid(query.value(Qt::ImCursorPosition).toInt(), 2), "by");
}

TEST_F(ViewTest, AScreenReaderFindsTextsFieldsAndButtons) {
  int clicks = 0;
  struct Page {
    std::function<Element()> build;
    Element render(ui::Window&, Context<Page>&) const { return build(); }
  };
  window->set_root(app.create<Page>([&](Context<Page>&) {
    return Page{[&] {
      return Box()
          .child("Title")
          .child(Box("go").height(20).on_click([&](MouseEvent&, ui::Window&) { clicks++; }).child("Go"))
          .child(ChildView(input));
    }};
  }));
  press(Qt::Key_H, {}, "h");
  QAccessibleInterface* page = QAccessible::queryAccessibleInterface(native);
  ASSERT_EQ(page->childCount(), 3);
  EXPECT_EQ(page->child(0)->text(QAccessible::Name), "Title");
  EXPECT_EQ(page->child(1)->role(), QAccessible::Button);
  EXPECT_EQ(page->child(2)->text(QAccessible::Value), "h");
  EXPECT_EQ(page->focusChild(), page->child(2));
  page->child(1)->actionInterface()->doAction(QAccessibleActionInterface::pressAction());
  EXPECT_EQ(clicks, 1);
}

TEST_F(ViewTest, TheEdgesShowThatTheyResizeTheWindow) {
  const auto cursor_at = [&](QPointF at) {
    send(QMouseEvent(QEvent::MouseMove, at, at, Qt::NoButton, Qt::NoButton, {}));
    return native->cursor().shape();
  };
  EXPECT_EQ(cursor_at({2, 50}), Qt::SizeHorCursor);
  // Right and bottom edge at once, in a window of 300 by 100.
  EXPECT_EQ(cursor_at({298, 98}), Qt::SizeFDiagCursor);
  EXPECT_EQ(cursor_at({100, 11}), Qt::IBeamCursor);
}

TEST_F(ViewTest, ATouchpadScrollsByPixelsAndAWheelByLines) {
  const ScrollHandle list, code;
  struct Page {
    std::function<Element()> build;
    Element render(ui::Window&, Context<Page>&) const { return build(); }
  };
  window->set_root(app.create<Page>([&](Context<Page>&) {
    return Page{[&] {
      return Box().scroll_y().scroll_handle(list).child(Box().fixed().height(2000).child(
          Box().height(90).scroll_x().scroll_handle(code).child(Box().fixed().width(2000).height(80))));
    }};
  }));
  settle();
  const QPointingDevice pad("pad", 7, QInputDevice::DeviceType::TouchPad,
                            QPointingDevice::PointerType::Finger, QInputDevice::Capability::PixelScroll, 1,
                            3);
  const auto scroll = [&](QPoint px, QPoint angle, Qt::ScrollPhase phase, const QPointingDevice* device) {
    send(QWheelEvent({50, 50}, {50, 50}, px, angle, {}, {}, phase, false, Qt::MouseEventNotSynthesized,
                     device));
  };
  const QPointingDevice* mouse = QPointingDevice::primaryPointingDevice();
  scroll({}, {}, Qt::ScrollBegin, mouse);
  scroll({-2, -7}, {-24, -84}, Qt::ScrollUpdate, mouse);  // as Wayland tells of a finger
  scroll({}, {}, Qt::ScrollEnd, mouse);
  // One event served both boxes: the inner one took the -2 sideways, the outer one the -7 down.
  EXPECT_EQ(code.offset(), (Point{-2, 0}));
  EXPECT_EQ(list.offset(), (Point{0, -7}));
  scroll({0, -5}, {0, -40}, Qt::NoScrollPhase, &pad);  // and X11
  EXPECT_EQ(list.offset().y, -12);
  scroll({0, -120}, {0, -120}, Qt::NoScrollPhase, mouse);
  // The pixels of this event are passed over, since neither a phase nor the device speaks for a
  // touchpad. Its angle is one step, and the list scrolls 20 pixels for each line of it.
  EXPECT_EQ(list.offset().y, -12 - 20 * QGuiApplication::styleHints()->wheelScrollLines());
}

TEST_F(ViewTest, TheLastWindowEndsTheApplication) {
  window->platform().close();
  settle();
  EXPECT_TRUE(app.has_quit());
}

}  // namespace
}  // namespace tarv::ui
