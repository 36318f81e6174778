/*
 * Drives a text input through 400 random steps, first with many lines and then with one, and
 * checks after each step that the text is valid UTF-8 and that the selection's ends stand where
 * characters start. At the end it presses undo until the first text is back. The steps go through
 * the test window, as a user's would.
 */
#include <gtest/gtest.h>

#include <random>

#include "engine/base/text/utf8.h"
#include "src/ui/action_table.h"
#include "src/ui/qt/test_session.h"
#include "src/ui/test_app.h"

namespace tarv::ui {
namespace {

// Whatever is typed, pressed, clicked, pasted and composed: the caret stands between two characters, and
// undoing everything gives the text of the start.
TEST(TextInputAtRandom, StaysWholeAndCanBeUndone) {
  TestApp test(make_qt_text());
  install_actions(test.app, "https://tarv.example");
  // The fixed seed makes a failure come back at the same step. Both inputs draw from one sequence,
  // so a change to the first round changes the second too.
  std::mt19937 random(11);
  const char* const texts[] = {"a",           " ",    "word",   "é",
                               "👩‍💻", "שלום", "مرحبا ", "日本語",
                               "e\u0301",     "\t",   "-",      "averyveryverylongwordthatfitsnowhere"};
  // The draws below use the lengths of these lists as plain numbers, 12 texts and 27 keys; keep
  // them in step.
  const char* const keys[] = {"left",        "right",       "up",        "down",
                              "home",        "end",         "ctrl-left", "ctrl-right",
                              "shift-left",  "shift-right", "shift-up",  "shift-down",
                              "shift-end",   "ctrl-home",   "ctrl-end",  "shift-ctrl-home",
                              "ctrl-a",      "backspace",   "delete",    "ctrl-backspace",
                              "ctrl-delete", "shift-enter", "ctrl-c",    "ctrl-x",
                              "ctrl-v",      "ctrl-z",      "ctrl-y"};
  for (const bool multiline : {true, false}) {
    const auto input = TextInput::create(test.app, "", {.multiline = multiline});
    const std::string start = "two lines\nof text, ok";
    input.update(test.app, [&](TextInput& self, Context<TextInput>& cx) {
      self.set_text(multiline ? start : "one", cx);
    });
    // Read back from the input, so undo is measured against what it really holds.
    const std::string before = input.read().content();
    test.open(input, 160, 60);
    test.window->focus(input.read().focus_handle());
    for (int i = 0; i < 400; i++) {
      switch (random() % 8) {
        case 0:
          test.compose(texts[random() % 12]);
          break;
        case 1:
          test.commit(texts[random() % 12]);
          break;
        case 2: {
          // Drags reach x 0 to 199 and y -40 to 159, well past a window of 160 by 60, while
          // presses stay within it.
          const Point at{static_cast<float>(random() % 200), static_cast<float>(random() % 200) - 40};
          test.press_at({at.x / 2, std::abs(at.y) / 4}, 1 + static_cast<int>(random() % 3));
          if (random() % 2) test.move_to(at);
          if (random() % 2) test.advance(120);
          test.release_at(at);
          break;
        }
        case 3:
          test.type(texts[random() % 12]);
          break;
        // Four of the eight draws end here, so about half of the steps are keys.
        default:
          test.press(keys[random() % 27]);
      }
      const TextInput& now = input.read();
      const std::string& text = now.content();
      ASSERT_TRUE(utf8::isValid(text)) << i;
      for (const std::size_t at : {now.selection().start, now.selection().end}) {
        ASSERT_LE(at, text.size()) << i;
        // The end of the text is a proper place for the caret and has no byte to look at.
        ASSERT_FALSE(at < text.size() && utf8::isContinuation(text[at])) << i;
      }
    }
    // The bound turns an undo that never gets back into a failed comparison instead of an endless
    // loop.
    for (int i = 0; i < 2000 && input.read().content() != before; i++) test.press("ctrl-z");
    EXPECT_EQ(input.read().content(), before);
  }
}

}  // namespace
}  // namespace tarv::ui
