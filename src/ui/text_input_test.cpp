/*
 * Drives a TextInput the way a user does, with keys, typed text, the pointer, the clipboard and an
 * input method, and checks the text, the selection, the events and what is drawn. A Field puts one
 * input into a window, gives it the focus and records its events; set() then makes a known start,
 * and press() or the TestApp sends what the user does. Offsets in the text and the selection are
 * UTF-8 bytes, while ranges that go through the window's input bridge count UTF-16 units. The two
 * ActionTable tests at the end check which handler a key reaches and that actions are found by
 * name.
 */
#include "src/ui/text_input.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/base/files/home.h"
#include "engine/base/files/test_folder.h"
#include "src/ui/action_table.h"
#include "src/ui/test_app.h"

namespace tarv::ui {

// GoogleTest finds this by argument-dependent lookup when a comparison fails, so it has to stay
// out of the unnamed namespace below. A range from 4 to 7 prints as 4..7.
void PrintTo(const Range& range, std::ostream* out) {
  *out << range.start << ".." << range.end;
}

namespace {

using testing::ElementsAre;

// One input in a column 203 px wide: letters are 8.4 px wide, so that a row holds 23.
struct Field {
  explicit Field(TextInput::Options options = {})
      : input(TextInput::create(test.app, "placeholder", options)) {
    install_actions(test.app, "https://tarv.example");
    test.show([this](Window&) { return Box("root").child(Box("field").width(203).child(ChildView(input))); },
              400, 300);
    // Keys go to what has the focus, so this comes before any press().
    test.window->focus(input.read().focus_handle());
    // Plain changes are left out, so that seen holds just the submitted texts and the paths of
    // pasted images, in the order they came.
    events = test.app.subscribe<TextInputEvent>(input, [this](const TextInputEvent& event, App&) {
      if (event.kind != TextInputEvent::changed) seen.push_back(event.text);
    });
    test.draw();
  }
  // The text goes in first, as the cursor is held within the text of the moment: with "short", a
  // cursor of 99 becomes 5.
  void set(std::string text, std::size_t cursor) {
    input.update(test.app, [&](TextInput& self, Context<TextInput>& cx) {
      self.set_text(std::move(text), cx);
      self.move_to(cursor, cx);
    });
  }
  void press(std::initializer_list<const char*> keys) {
    for (const char* key : keys) test.press(key);
  }
  const std::string& text() const { return input.read().content(); }
  Range selection() const { return input.read().selection(); }

  // Stands before input, whose initializer uses test.app: members are built in the order of their
  // declaration.
  TestApp test;
  Entity<TextInput> input;
  Subscription events;
  std::vector<std::string> seen;
};

// In "one\ntwo\nthree" the lines start at 0, 4 and 8, so a cursor of 5 is column 1 of the second
// line: "up" leads to 1 and "shift-down" to 9. A second "up" finds no row above and goes to the
// start of the text.
TEST(TextInput, MovesAndSelectsByCharacterWordAndLine) {
  const struct {
    const char* text;
    std::size_t cursor;
    // Pressed in order on the same field. Once 5..7 is selected, a plain left goes to its start
    // and a plain right to its end, with no further step.
    std::initializer_list<const char*> keys;
    // The start is the smaller offset whichever way the selection was made: shift-ctrl-left from 5
    // gives 0..5.
    Range selection;
  } cases[] = {
      {"hello, world", 12, {"ctrl-left"}, {7, 7}},
      {"hello, world", 12, {"ctrl-left", "ctrl-left"}, {0, 0}},
      {"hello, world", 0, {"ctrl-right", "alt-right"}, {12, 12}},
      {"hello, world", 5, {"shift-right", "shift-right", "left"}, {5, 5}},
      {"hello, world", 5, {"shift-right", "shift-right", "right"}, {7, 7}},
      {"hello, world", 5, {"shift-ctrl-left"}, {0, 5}},
      {"hello, world", 5, {"shift-home", "shift-end"}, {5, 12}},
      {"hello, world", 5, {"ctrl-a"}, {0, 12}},
      {"one\ntwo\nthree", 5, {"home"}, {4, 4}},
      {"one\ntwo\nthree", 5, {"end"}, {7, 7}},
      {"one\ntwo\nthree", 5, {"up"}, {1, 1}},
      {"one\ntwo\nthree", 5, {"up", "up"}, {0, 0}},
      {"one\ntwo\nthree", 13, {"up", "down"}, {13, 13}},  // the column is kept across a short line
      {"one\ntwo\nthree", 5, {"shift-down"}, {5, 9}},
      {"one\ntwo\nthree", 5, {"ctrl-home", "shift-ctrl-end"}, {0, 13}},
      {"short", 99, {"shift-left"}, {4, 5}},
      {"é!", 1, {"shift-right"}, {0, 2}},  // within a character
  };
  Field field({.multiline = true});
  for (const auto& one : cases) {
    // Replaces text and cursor, so that no case depends on the one before it in the shared field.
    field.set(one.text, one.cursor);
    field.press(one.keys);
    EXPECT_EQ(field.selection(), one.selection) << one.text << " " << *one.keys.begin();
  }
}

TEST(TextInput, DeletesAndSoundsWhenThereIsNothing) {
  Field field;
  field.set("hello, world", 12);
  field.press({"ctrl-backspace"});
  EXPECT_EQ(field.text(), "hello, ");
  // Two backspaces take the blank and the comma, and delete at the start takes the "h".
  field.press({"backspace", "backspace", "home", "delete"});
  EXPECT_EQ(field.text(), "ello");
  field.press({"backspace", "end", "delete"});
  EXPECT_EQ(field.text(), "ello");
  // One beep for backspace at the start of the text and one for delete at its end; the deletions
  // that found something made none.
  EXPECT_EQ(field.test.platform.beeps, 2);
}

// Typing is undone in steps that end after a blank: "two words" goes back to "two " and then to
// nothing. Both redo keys are used, one for each step.
TEST(TextInput, UndoesAWordAtATimeAndDoesItAgain) {
  Field field;
  field.test.type("two words");
  field.press({"ctrl-z"});
  EXPECT_EQ(field.text(), "two ");
  field.press({"ctrl-z"});
  EXPECT_EQ(field.text(), "");
  field.press({"ctrl-y", "ctrl-shift-z"});
  EXPECT_EQ(field.text(), "two words");
  field.press({"ctrl-a"});
  field.test.type("x");
  field.press({"ctrl-z"});
  EXPECT_EQ(field.text(), "two words");
  // Undo brings back the selection that the typed "x" replaced, not just the text.
  EXPECT_EQ(field.selection(), (Range{0, 9}));
}

TEST(TextInput, CopiesCutsAndPastesTextAsTheFieldCanHoldIt) {
  Field line;
  // A single-line field turns each line break into one blank, and "\r\n" counts as one break, not
  // two.
  line.test.platform.clip.text = "a\r\nb\rc";
  line.press({"ctrl-v"});
  EXPECT_EQ(line.text(), "a b c");
  line.press({"shift-left", "ctrl-x"});
  EXPECT_EQ(line.text(), "a b ");
  EXPECT_EQ(line.test.platform.clip.text, "c");

  Field secret({.masked = true});
  secret.test.platform.clip.text = "key é";
  secret.press({"ctrl-v", "ctrl-a"});
  // A marker in the clipboard: it would be gone if copy or cut on a masked field wrote anything
  // there. Cut has to leave the text alone as well.
  secret.test.platform.clip.text = "before";
  secret.press({"ctrl-c", "ctrl-x"});
  EXPECT_EQ(secret.text(), "key é");
  EXPECT_EQ(secret.test.platform.clip.text, "before");
  EXPECT_EQ(secret.test.text("field"), "******");
  const Rect field = secret.test.find("field").bounds;
  // The "é" is shown as the last two of the six asterisks. A press at 5 * 8.4 = 42 px falls
  // between them and has to land on 4, before the character, and not inside it.
  secret.test.press_at({field.x + 5 * 8.4F, field.y + 10});  // between the two of "é"
  EXPECT_EQ(secret.selection(), (Range{4, 4}));
}

TEST(TextInput, APastedImageIsSavedAndReported) {
  const TestFolder folder;
  // Attachments are written below the home folder, so it is pointed at the test's own folder
  // before anything is pasted.
  home::setOverride(folder.path());
  Field field;
  field.test.platform.clip.images = {{"image/svg+xml", "<svg/>"}};
  field.press({"ctrl-v"});
  // An assertion that ends the test, as the lines below read seen[0].
  ASSERT_EQ(field.seen.size(), 1U);
  EXPECT_THAT(field.seen[0], testing::MatchesRegex(folder.path() + "/attachments/pasted-[0-9]+\\.svg"));
  EXPECT_EQ(*fs::readFile(fs::here, field.seen[0]), "<svg/>");
  EXPECT_EQ(field.text(), "");
}

// Blanks alone send no event. After "hi ", the two keys together may give one event only, with the
// blanks and the line break around the word cut off.
TEST(TextInput, SubmitsItsTextWithoutBlanksAround) {
  Field field({.multiline = true});
  field.test.type("  ");
  field.press({"enter"});
  EXPECT_TRUE(field.seen.empty());
  field.test.type("hi ");
  field.press({"shift-enter", "enter"});
  EXPECT_THAT(field.seen, ElementsAre("hi"));
}

TEST(TextInput, ThePointerSelectsWordsEverythingAndBeyondTheField) {
  Field field({.multiline = true});
  field.set("hello, big world", 0);
  const Rect at = field.test.find("field").bounds;
  // A point in the first row, counted in letters: 8.2 lies just inside the "i" of "big", which
  // spans 7 to 10.
  const auto x = [&](float letter) { return Point{at.x + letter * 8.4F, at.y + 5}; };
  field.test.press_at(x(8.2F), 2);
  EXPECT_EQ(field.selection(), (Range{7, 10}));
  field.test.press_at(x(8.2F), 3);
  EXPECT_EQ(field.selection(), (Range{0, 16}));
  field.test.release_at(x(8));
  field.test.press_at(x(5));
  // With shift the other end of the selection stays at 5, so a press at 2 gives 2..5 and the next
  // one, at 9, turns it round to 5..9.
  field.test.press_at(x(2), 1, {.shift = true});
  EXPECT_EQ(field.selection(), (Range{2, 5}));
  field.test.press_at(x(9), 1, {.shift = true});
  EXPECT_EQ(field.selection(), (Range{5, 9}));
  field.test.release_at(x(9));
  field.test.drag(x(1), {390, 290});
  EXPECT_EQ(field.selection(), (Range{1, 16}));
  // The drag is over, so a mere move must not change what it selected.
  field.test.move_to(x(3));
  EXPECT_EQ(field.selection(), (Range{1, 16}));
}

TEST(TextInput, InputMethodsComposeInTheText) {
  Field field;
  field.set("ab", 1);
  field.test.compose("ㅎ");
  // Each composition replaces the one before it, so "ㅎ" is gone from the text.
  field.test.compose("한");
  EXPECT_EQ(field.text(), "a한b");
  // The same marked character in both units: "한" is three bytes of UTF-8, but one unit of UTF-16.
  EXPECT_EQ(field.input.read().marked(), (Range{1, 4}));
  EXPECT_EQ(field.test.window->input()->marked_range(), (Range{1, 2}));
  field.test.commit("한글");
  EXPECT_EQ(field.text(), "a한글b");
  EXPECT_FALSE(field.input.read().marked());
  // The whole composition is one step of undo, from the first "ㅎ" to the committed text.
  field.press({"ctrl-z"});
  EXPECT_EQ(field.text(), "ab");

  field.test.type("x");
  field.test.compose("に");
  field.test.compose("");  // given up: there is nothing to undo of it
  field.press({"ctrl-z"});
  EXPECT_EQ(field.text(), "ab");

  field.set("a🚀b", 0);
  TextInputBridge& bridge = *field.test.window->input();
  Range used;
  // In UTF-16 the emoji takes units 1 and 2. A start of 2 moves on to 3 and an end of 9 is held to
  // the length, 4; `used` tells the caller which range was really read.
  EXPECT_EQ(bridge.text_for_range({2, 9}, used), "b");  // from within the emoji
  EXPECT_EQ(used, (Range{3, 4}));
  EXPECT_EQ(bridge.text_length(), 4U);
  // The selection lies within the new text and is held to it: 1..99 in "xy" becomes 1..2.
  bridge.replace_and_mark_text(Range{0, 1}, "xy", Range{1, 99});
  EXPECT_EQ(field.selection(), (Range{1, 2}));
}

TEST(TextInput, GrowsToSevenRowsAndKeepsTheCaretInView) {
  Field field({.multiline = true});
  EXPECT_EQ(field.test.find("field").bounds.height, 22);
  field.set("0\n1\n2\n3\n4\n5\n6\n7\n8\n9", 0);
  // Ten lines, but no more than seven rows of 22 px: 7 * 22 = 154.
  EXPECT_EQ(field.test.find("field").bounds.height, 154);
  // Reads the first glyph of each line in the last scene, which here stands for its character. A
  // row without glyphs would break this, hence one digit in each.
  const auto rows = [&] {
    std::string out;
    for (const Primitive& p : field.test.window->scene().primitives) {
      if (const auto* shape = std::get_if<TextShape>(&p.shape))
        out += static_cast<char>(shape->line->glyphs[0].index);
    }
    return out;
  };
  EXPECT_EQ(rows(), "0123456");
  field.press({"ctrl-end"});
  EXPECT_EQ(rows(), "3456789");
  field.press({"up", "up"});
  EXPECT_EQ(rows(), "3456789");  // what shows stays where it is
  field.press({"ctrl-home"});
  EXPECT_EQ(rows(), "0123456");
  field.test.wheel("field", {0, -1});
  EXPECT_EQ(rows(), "2345678");
}

TEST(TextInput, ADragBeyondTheEdgeScrollsForAsLongAsItLasts) {
  Field field({.multiline = true});
  std::string text;
  // Each line is five bytes, so row n starts at 5 * n: row 6, the last to show, at 30 and row 10
  // at 50.
  for (int i = 0; i < 40; i++) text += "line\n";
  field.set(text, 0);
  const Rect at = field.test.find("field").bounds;
  field.test.press_at({at.x + 1, at.y + 5});
  field.test.move_to({at.x + 1, at.bottom() + 5});
  EXPECT_EQ(field.selection().end, 30U);  // the last row that shows
  // The pointer rests, yet the selection goes on growing with time, here by four rows. Release has
  // to stop that.
  field.test.advance(210);
  EXPECT_EQ(field.selection().end, 50U);
  field.test.release_at({at.x + 1, at.bottom() + 5});
  field.test.advance(200);
  EXPECT_EQ(field.selection().end, 50U);
}

TEST(TextInput, ALongLineScrollsOnlyAsFarAsItsCaret) {
  Field field;
  field.set(std::string(50, 'x'), 50);
  // Draws first, so that scrolling has followed the last key. The selection counts bytes and the
  // bridge UTF-16 units, which are the same for this plain text.
  const auto caret = [&] {
    field.test.draw();
    return field.test.window->input()->bounds_for_range({field.selection().end, field.selection().end})->x;
  };
  EXPECT_NEAR(caret(), 200, 0.1);
  field.press({"left"});
  // Only the caret moves, by one letter: the line does not scroll while the caret is still in
  // view.
  EXPECT_NEAR(caret(), 200 - 8.4, 0.1);
  field.press({"home"});
  EXPECT_NEAR(caret(), 0, 0.1);
}

TEST(TextInput, ALongTextIsEditedInItsMiddle) {
  Field field({.multiline = true});
  std::string text;
  while (text.size() < 100'000) text += "a line of an ordinary length\n";
  field.set(text, text.size() / 2);
  field.test.type("x");
  // The cursor is moved before undo, which has to find the place of the edit by itself.
  field.press({"ctrl-left", "ctrl-z"});
  EXPECT_EQ(field.text(), text);
}

TEST(TextInput, AnInputMethodHearsOnlyOfWhatChangesTheField) {
  Field field;
  field.set("text", 4);
  float width = 10;
  field.test.show([&](Window&) {
    return Box("page")
        .child(ChildView(field.input))
        .child(Box().height(100))
        .child(Box("other").height(9).width(width).fill(rgb(0)));
  });
  field.test.window->focus(field.input.read().focus_handle());
  field.test.draw();
  int& told = field.test.platform.input_changes;
  // Showing the page and giving the focus count as changes too, so counting starts after them.
  told = 0;
  width = 20;
  field.test.app.set_global(1);
  field.test.window->redraw();
  // Something was drawn anew, so the zero below does not come from a draw that did nothing.
  EXPECT_FALSE(field.test.draw().empty());
  EXPECT_EQ(told, 0);
  field.test.type("a");
  EXPECT_GT(told, 0);
}

TEST(TextInput, AFieldOutOfSightIsShownWhenItIsTypedIn) {
  Field field;
  const auto second = TextInput::create(field.test.app, "");
  field.test.show(
      [&](Window&) {
        return Box("page")
            .scroll_y()
            .child(Box("first").fixed().child(ChildView(field.input)))
            .child(Box().height(900).fixed())
            .child(Box("second").fixed().child(ChildView(second)));
      },
      400, 300);
  field.test.window->focus(field.input.read().focus_handle());
  field.test.wheel("page", {0, -10});
  EXPECT_EQ(field.test.find("first").bounds.y, -200);
  field.test.type("x");
  EXPECT_EQ(field.text(), "x");
  EXPECT_EQ(field.test.find("first").bounds.y, 0);
  field.press({"tab"});
  // The page scrolls just far enough: the second field ends at the lower edge of the 300 px
  // window.
  EXPECT_EQ(field.test.find("second").bounds.bottom(), 300);
}

TEST(ActionTable, APickerTakesTheKeysItWants) {
  Field field;
  std::vector<std::string> seen;
  bool open = true;
  field.test.show([&](Window&) {
    return Box("picker")
        .key_context("Picker")
        .on_action(picker::PickEnter,
                   [&](ActionEvent& event, Window&) {
                     // Passing on hands enter to the next handler, the input's own, which then
                     // submits "text".
                     if (!open) return event.pass_on();
                     seen.emplace_back("picked");
                   })
        .child(ChildView(field.input));
  });
  field.test.window->focus(field.input.read().focus_handle());
  field.test.type("text");
  field.press({"enter"});
  EXPECT_TRUE(field.seen.empty());
  open = false;
  field.press({"enter"});
  EXPECT_THAT(field.seen, ElementsAre("text"));
  EXPECT_THAT(seen, ElementsAre("picked"));
  field.press({"ctrl-q"});
  EXPECT_TRUE(field.test.platform.has_quit);
}

TEST(ActionTable, FindsEveryActionByItsName) {
  for (const KeyBinding& binding : default_bindings())
    EXPECT_EQ(action_named(binding.action.name), binding.action) << binding.keys;
  for (const char* name : {"tarv::Zoom", "tarv::Minimize", "tarv::Hide", "tarv::HideOthers", "tarv::ShowAll",
                           "tarv::OpenHelp", "tarv::OpenWebsite"})
    EXPECT_TRUE(action_named(name)) << name;
  EXPECT_FALSE(action_named("tarv::Home"));
}

}  // namespace
}  // namespace tarv::ui
