/*
 * Checks how Markdown becomes terminal output, both in one go and piece by piece. The Markdown
 * groups send a source through render, turn its escape sequences into short marks with readable
 * and compare the result with a literal, mostly through check. The AnswerView groups drive the
 * view as a live answer does: write for each arriving piece, makeRoom in between and finish at the
 * end. One of them replays that output on a Screen, which keeps rows and a cursor, so that text
 * drawn, erased and drawn again is judged by what stays visible.
 */
#include <gmock/gmock.h>

#include <fmt/format.h>

#include "engine/base/text/text_width.h"
#include "engine/terminal/markdown/answer_view.h"

namespace tarv::terminal {
namespace {

using testing::HasSubstr;

// Even the colorless theme emits bold, italics, dim and underline, which is why the expected
// strings hold marks such as <1> and <2>.
std::string render(std::string_view text, const TerminalTheme& theme = colorlessTheme(),
                   bool hyperlinks = false) {
  MarkdownStream stream(theme, hyperlinks);
  std::string out;
  stream.feed(out, text);
  stream.finish(out);
  return out;
}

// "\x1b[1m" as "<1>", links as "<8;...>": what a test can be read by.
std::string readable(std::string_view text) {
  std::string out;
  for (std::size_t at = 0; at < text.size();) {
    // The end equals the start where no sequence begins. The byte is then copied as it is, so
    // characters of several bytes come through whole.
    const std::size_t end = text::skipEscapeSequence(text, at);
    if (end == at) {
      out += text[at++];
      continue;
    }
    // A sequence that begins with "\x1b]" is taken to end in two bytes, any other in one letter.
    // For "\x1b[22m" at 0 the end is 5, so 5 - 0 - 2 - 1 = 2 characters are kept: "22".
    const std::size_t tail = text[at + 1] == ']' ? 2 : 1;
    out += fmt::format("<{}>", text.substr(at + 2, end - at - 2 - tail));
    at = end;
  }
  return out;
}

struct Case {
  std::string_view source, shown;
};
// The newline is added here because render ends its output with one even if the source has none.
// EXPECT lets the remaining cases run after a failure, and the source is printed to tell which one
// failed.
void check(std::initializer_list<Case> cases) {
  for (const Case& item : cases)
    EXPECT_EQ(readable(render(item.source)), std::string(item.shown) + "\n") << item.source;
}

// Code 22 ends bold altogether, so where bold is nested the inner end is followed by a new <1>.
// Underscores within a word stay text, stars there do not. Of the numeric entities, &#0; becomes
// the replacement character, while &#31;, a control character, and &#123456789;, beyond the last
// code point of Unicode, stay as written.
TEST(Markdown, Emphasis) {
  check({{"a *b* c", "a <3>b<23> c"},
         {"**a** and __b__", "<1>a<22> and <1>b<22>"},
         {"***x***", "<3><1>x<22><23>"},
         {"snake_case_name 2*3*4", "snake_case_name 2<3>3<23>4"},
         {"~x~ ~~y~~", "~x~ <9>y<29>"},
         {"*a** *a**b*", "<3>a<23>* <3>a**b<23>"},
         {"see **bol", "see **bol"},
         {"**a **b** c**", "<1>a <1>b<22><1> c<22>"},
         {"\\*x\\* \\\\*x* \\a", "*x* \\<3>x<23> \\a"},
         {"&amp; &Amp; &#65; &#x41; &#0; &#31; &#123456789;", "& &Amp; A A \ufffd &#31; &#123456789;"}});
}

// A fence is closed only by enough signs of its own kind: within "~~~~" both "```" and "~~~" are
// code. Backticks later in the opening line make it inline code instead. An indented line right
// below a paragraph continues that paragraph and is no code.
TEST(Markdown, Code) {
  check({{"run `make` now", "run `make` now"},
         {"`` a`b `` and ` ` and `open", "`a`b` and ` ` and `open"},
         {"```sh\nls **x**\n\n# y\n```\nz", "<2>│ <22>ls **x**\n<2>│ <22>\n<2>│ <22># y\nz"},
         {"~~~~\n```\n~~~\n~~~~", "<2>│ <22>```\n<2>│ <22>~~~"},
         {"```npm install``` does it\nz", "`npm install` does it\nz"},
         {"a\n\n    x\n\n      y\n\nb", "a\n\n<2>│ <22>x\n<2>│ <22>\n<2>│ <22>  y\n\nb"},
         {"a\n    b", "a\n    b"}});
  // Where the theme has a colour for inline code, the colour takes the place of the backticks.
  EXPECT_EQ(readable(render("`x`", baseTheme(false))), "<38;5;255>x<39>\n");
}

// Numbers of a list are aligned at the right: "9." gets two blanks before it and "10." one. A
// heading takes at most six signs and needs a blank after them, and a task box needs a blank too.
// A lazy line of a quote still gets the bar.
TEST(Markdown, Blocks) {
  check({{"# A **b**", "<1><4>A b<24><22>"},
         {"### T ##", "<4>T<24>"},
         {"#x\n####### y\n## T#", "#x\n####### y\n<1>T#<22>"},
         {"- a\n  - b\n+ c", "<2>• <22>a\n  <2>• <22>b\n<2>• <22>c"},
         {"- [x] done\n- [ ] open\n- [x]no", "✓ done\n<2>☐<22> open\n<2>• <22>[x]no"},
         {"9. a\n   more\n   - b\n10. c", "  <2>9.<22> a\n     more\n     <2>• <22>b\n <2>10.<22> c"},
         {"> a *b*\nlazy\n> > c\n\nd", "<2>│ <22>a <3>b<23>\n<2>│ <22>lazy\n<2>│ │ <22>c\n\nd"},
         {"one\\\ntwo\\\\\nthree", "one\ntwo\\\nthree"},
         {"**\n-- x", "**\n-- x"}});
  // The width is counted in columns, to which the newline at the end adds nothing.
  EXPECT_EQ(text::displayWidth(render("- - -")), 60u);
}

// What is indented below an item belongs to it.
TEST(Markdown, ItemsWithParagraphsAndCode) {
  // A paragraph keeps to the column where the text of its item starts, here 5: one blank, "10."
  // and another blank. The bar of a code block starts at the left edge even within an item.
  check({{"10. a\n\n    **b**\n\n    ```\n    c\n      d\n    ```\n\n        e",
          " <2>10.<22> a\n\n     <1>b<22>\n\n<2>│ <22>c\n<2>│ <22>  d\n\n<2>│ <22>e"},
         {"- a\n    - b\n\n      *c*", "<2>• <22>a\n    <2>• <22>b\n\n      <3>c<23>"}});
}

// The widest row decides how many columns there are: the one with 漢 has four cells and gives the
// header a fourth, empty column. 漢 takes two columns, so it needs no padding below "10". Without a
// divider, lines with pipes stay a paragraph.
TEST(Markdown, Tables) {
  check({{"a | b\n--- | ---\n1 | 22", "<1>a<22> │ <1>b<22>\n──┼───\n1 │ 22"},
         {"|a|bcd|e|\n|--:|:-:|---|\n|10|x|\n|漢|1|2|3|\ntext",
          "<1>a<22>  │ <1>bcd<22> │ <1>e<22> │\n───┼─────┼───┼──\n10 │  x  │   │\n漢 │  1  │ 2 │ 3\ntext"},
         {"a | b\nc | d", "a | b\nc | d"},
         {"|**x** y|\n|-|\n|a \\| b|", "<1><1>x<22><1> y<22>\n─────\na | b"}});
}

// Numbers follow the first mention in the text, not the order of the notes, so b is 1 and a is 2.
// The first of two notes with the same name counts. A note nobody mentions is still listed, and a
// mention without a note stays text.
TEST(Markdown, Footnotes) {
  check({{"See [^b] and [^a], again [^b].\n\n[^a]: A\n[^b]: B\n  more\n[^b]: no\n",
          "See <2>[1]<22> and <2>[2]<22>, again <2>[1]<22>.\n\n<2>[1] <22>B\n    more\n<2>[2] <22>A"},
         {"[^a-z] matches [1]\n\n[^1]: source", "[^a-z] matches [1]\n\n<2>[1] <22>source"}});
}

// Brackets that pair up within an address belong to it, while a closing one too many does not, nor
// does punctuation behind it. An address in the middle of a word such as "xhttps" is no link.
TEST(Markdown, Links) {
  // Each call makes a new stream, so the ids start at tarv-1 again; the second link of one stream
  // gets tarv-2.
  const auto link = [](std::string_view text) { return readable(render(text, colorlessTheme(), true)); };
  EXPECT_EQ(link("[a](https://h/a_(b) 't') ![](p.png)"),
            "<8;id=tarv-1;https://h/a_(b)><4>a<24><8;;> <8;id=tarv-2;p.png><4>▧ image<24><8;;>\n");
  EXPECT_EQ(link("<a@b.org> # "), "<8;id=tarv-1;mailto:a@b.org><4>a@b.org<24><8;;> # \n");
  EXPECT_EQ(link("# [b](c) d"), "<1><4><8;id=tarv-1;c><4>b<24><8;;><4> d<24><22>\n");
  // Without hyperlinks the address follows, unless it is the text.
  check({{"see [here](https://h/x).", "see <4>here<24><2> (https://h/x)<22>."},
         {"[](https://h/) [a](b c) \\[a](https://h/) xhttps://h/",
          "[](<4>https://h/<24>) [a](b c) [a](https://h/) xhttps://h/"},
         {"(https://h/C_(lang)), \"https://h/v1\".", "(<4>https://h/C_(lang)<24>), \"<4>https://h/v1<24>\"."},
         {"见https://h/v1。好 __https://h/__", "见<4>https://h/v1<24>。好 <1><4>https://h/<24><22>"}});
}

// Control characters in the source come out as visible text such as "\x1b", within code as well,
// and entities that stand for them are not decoded. Otherwise an answer could move the cursor or
// set the title of the window.
TEST(Markdown, NothingSteersTheTerminal) {
  check({{"a \x1b[2J \x9b b\x07", "a \\x1b[2J \\x9b b\\x07"},
         {"```\n\x1b]0;x\x07\n```", "<2>│ <22>\\x1b]0;x\\x07"},
         {"[a](<x\u202e>) &#27; &#155;", "[a](<x\u202e>) &#27; &#155;"}});
}

// A terminal that knows what the view uses.
class Screen {
 public:
  explicit Screen(std::size_t columns) : columns_(columns) {}

  // Sequences act on the cursor and the rows; all else is placed one grapheme at a time, since a
  // character of two columns must not be split at the edge.
  void write(std::string_view text) {
    for (std::size_t at = 0; at < text.size();) {
      if (const std::size_t end = text::skipEscapeSequence(text, at); end > at) {
        obey(text.substr(at, end - at));
        at = end;
        continue;
      }
      const auto unit = text::nextGraphemeWidth(text, at);
      put(text.substr(at, unit.length), static_cast<std::size_t>(unit.columns));
      at += unit.length;
    }
  }
  std::string text() const {
    std::string out;
    for (const std::string& row : rows_) out += row + '\n';
    return out;
  }

 private:
  void obey(std::string_view sequence) {
    // In "\x1b[3A" the number starts at index 2, and stoi stops at the letter.
    if (sequence.ends_with('A')) row_ -= static_cast<std::size_t>(std::stoi(std::string(sequence.substr(2))));
    if (sequence != "\x1b[J") return;
    ASSERT_EQ(column_, 0u);
    // Rows below the cursor are dropped and its own is emptied. That equals erasing to the end of
    // the screen only from column 0, hence the assertion.
    rows_.resize(row_ + 1);
    rows_[row_].clear();
  }
  // Text is appended to the row, never written over it, so after "\r" a row has to be erased
  // before it is drawn again. A character wraps when it does not fit: at column 19 of 20 one of
  // two columns goes to the next row, while a full row waits for the next character.
  void put(std::string_view character, std::size_t width) {
    if (character == "\r") {
      column_ = 0;
    } else if (character == "\n" || column_ + width > columns_) {
      // After the cursor has moved up, the next row may exist already; a new one is added only
      // below the last.
      if (++row_ == rows_.size()) rows_.emplace_back();
      column_ = 0;
    }
    if (width == 0) return;
    rows_[row_] += character;
    column_ += width;
  }

  const std::size_t columns_;
  // Starts with one empty row, so that row_ is a valid index from the beginning.
  std::vector<std::string> rows_{1};
  std::size_t row_ = 0, column_ = 0;
};

// "Text | with a pipe" looks like the header of a table until the next line arrives, and the stray
// signs look like the start of code or emphasis: the view has to take back or hold back what it
// guessed.
constexpr std::string_view answer =
    "# A heading with *some* words\n\nA paragraph with **bold words**, `code`, a "
    "[link](https://example.org/a) and "
    "snake_case, 5 * 3 and a stray ` mark.\n\n1. one\n   - nested **item**\n2. two\n\n"
    "| Name | Meaning |\n|---|--:|\n| a | first |\n| much longer | 漢字 |\n\nText | with a pipe\n"
    "> quoted\n\n```cpp\nint main() {}\n```\n漢字かな交じり文は空白なしで続きます。\n- - -\nEnd [^1] * "
    "x\n\n[^1]: The note.\n";

TEST(AnswerView, ShowsTheSameHoweverTheTextArrives) {
  for (const std::uint16_t columns : {20, 33, 80, 200}) {
    Screen whole(columns);
    // The reference goes through a Screen of the same width, so both sides wrap alike.
    whole.write(render(answer, baseTheme(true)));
    // Pieces of 1 and 2 bytes cut through characters such as 漢, which has three.
    for (const std::size_t piece : {1, 2, 7, 50}) {
      AnswerView view(baseTheme(true), false, [&] { return native::TerminalSize{columns, 100}; });
      Screen screen(columns);
      for (std::size_t at = 0; at < answer.size(); at += piece) {
        screen.write(view.write(answer.substr(at, piece)));
        if (at % 11 == 0) screen.write(view.makeRoom());
      }
      screen.write(view.finish());
      EXPECT_EQ(screen.text(), whole.text()) << columns << " columns, pieces of " << piece;
    }
  }
}

TEST(AnswerView, ParagraphsTallerThanTheScreenGoOnBelowANotice) {
  AnswerView view(colorlessTheme(), false, [] { return native::TerminalSize{20, 5}; });
  // Grows to 204 bytes, which show as 200 columns: ten rows of 20 on a screen of 5.
  std::string tall = "**bold** first";
  while (tall.size() < 200) tall += " word";
  EXPECT_THAT(view.write(tall + " "), HasSubstr("first"));
  // The first call leaves the tall paragraph behind with a line break; the second has nothing new
  // to make room for.
  EXPECT_EQ(view.makeRoom(), "\n");
  EXPECT_EQ(view.makeRoom(), "");
  // The paragraph is still rendered from its start, so the bold already shown above leaves its
  // marks without a text.
  EXPECT_EQ(readable(view.write("and more ")), "<1><22>and more");
  EXPECT_THAT(view.makeRoom(), HasSubstr("\x1b[J"));
  // What stood below the notice was erased by makeRoom, so it is written again in full, not just
  // the new word.
  EXPECT_EQ(readable(view.write("to ")), "<1><22>and more to");
  EXPECT_EQ(readable(view.write("come.\n\nNext")), " come.\n\n");
}

// A word waits for the blank after it, and open emphasis for its end: "brown fox" appears only
// with the closing stars. The blank before a word comes along with it. Code is not held back, as
// its signs have no meaning, so "ls -" and "l" appear at once.
TEST(AnswerView, WordsAppearOnceTheyAreComplete) {
  AnswerView view(colorlessTheme(), false, [] { return native::TerminalSize{}; });
  const auto write = [&](std::string_view text) { return readable(view.write(text)); };
  EXPECT_EQ(write("The qui"), "The");
  EXPECT_EQ(write("ck **brown fox"), " quick");
  EXPECT_EQ(write("** jumps"), " <1>brown fox<22>");
  EXPECT_EQ(write("\n\n- "), " jumps\n\n");
  EXPECT_EQ(write("an item\n```"), "<2>• <22>an item\n");
  EXPECT_EQ(write("sh\nls -"), "<2>│ <22>ls -");
  EXPECT_EQ(write("l"), "l");
}

}  // namespace
}  // namespace tarv::terminal
