/*
 * Tests the text helpers by their results: reading and cutting UTF-8, showing and shortening text,
 * escaping, error messages, line diffs and script detection. Most cases compare with literal
 * strings, while the diff is also checked against a separate computation on random input. The
 * tests share only the adapter for functions that append to a string, and no state.
 */
#include "engine/base/text/text.h"

#include <gtest/gtest.h>

#include "engine/base/error_text.h"
#include "engine/base/text/diff.h"
#include "engine/base/text/display_text.h"
#include "engine/base/text/escape.h"
#include "engine/base/text/script.h"
#include "engine/base/text/utf8.h"

namespace tarv {
namespace {

// Turns a function that appends to its first argument into one that returns the string, so that a
// result fits into one comparison.
template <class Write, class... More>
std::string written(Write write, std::string_view text, More... more) {
  std::string out;
  write(out, text, more...);
  return out;
}

TEST(Utf8, ReadsCharacters) {
  struct Case {
    std::string_view text;
    std::size_t length;
    char32_t point;
  };
  // Malformed input gives length 1 and U+FFFD, so a reader moves on by one byte. The cases cover a
  // cut character, a stray continuation byte, overlong forms, the surrogate U+D800 and values
  // above U+10FFFF.
  for (auto [text, length, point] :
       {Case{"", 0, 0}, Case{"a", 1, 'a'}, Case{"é", 2, 0xe9}, Case{"€", 3, 0x20ac}, Case{"😀", 4, 0x1f600},
        Case{"\xc3", 1, 0xfffd}, Case{"\x80", 1, 0xfffd}, Case{"\xc0\x80", 1, 0xfffd},
        Case{"\xe0\x80\x80", 1, 0xfffd}, Case{"\xed\xa0\x80", 1, 0xfffd}, Case{"\xf4\x90\x80\x80", 1, 0xfffd},
        Case{"\xf5\x80\x80\x80", 1, 0xfffd}, Case{"\xe2\x82\x2c", 1, 0xfffd}}) {
    auto decoded = utf8::decodeAt(text, 0);
    EXPECT_EQ(decoded.length, length) << text;
    EXPECT_EQ(decoded.point, point) << text;
  }
}

TEST(Utf8, ChecksCutsAndRepairs) {
  EXPECT_TRUE(text::isValidUtf8("plain ascii of more than a word, é"));
  // The explicit length keeps the zero byte in the view; converted from a plain literal, it would
  // end at the a.
  EXPECT_FALSE(text::isValidUtf8({"a\0b", 3}));
  EXPECT_TRUE(utf8::isValid({"a\0b", 3}));
  EXPECT_FALSE(text::isValidUtf8("0123456789\xff"));
  EXPECT_FALSE(text::isValidUtf8("é\xc3"));
  EXPECT_FALSE(text::isValidUtf8Bounded("", 8));
  EXPECT_FALSE(text::isValidUtf8Bounded("123456789", 8));
  EXPECT_FALSE(text::isValidUtf8NoNul(std::string(65537, 'a')));
  EXPECT_EQ(text::toValidUtf8("a\xff"
                              "é\xe2\x82"),
            "a\\xffé\\xe2\\x82");
  EXPECT_EQ(utf8::prefixLenAtBoundary("é", 1), 0u);
  // The emoji takes bytes 1 to 4, so a cut at 4 falls back to 1, while a cut at 5 stands.
  EXPECT_EQ(utf8::prefixLenAtBoundary("a😀b", 4), 1u);
  EXPECT_EQ(utf8::prefixLenAtBoundary("a😀b", 5), 5u);
  EXPECT_EQ(utf8::wholeLength("a😀"), 5u);
  // An unfinished character at the end is left off, but a stray continuation byte, as in the next
  // case, is kept.
  EXPECT_EQ(utf8::wholeLength("a\xf0\x9f\x98"), 1u);
  EXPECT_EQ(utf8::wholeLength("a\x98"), 2u);
  EXPECT_EQ(utf8::prefixLenAtBoundary("ab", 9), 2u);
}

TEST(DisplayText, HidesNothingFromTheReader) {
  // Holds an escape, a tab, a broken byte, a right-to-left override, a C1 control, a line break
  // and a cut character, next to an é that must come through unchanged.
  constexpr std::string_view nasty = "a\x1b[31m\t\xffé\u202e\u0085\r\n\xc3";
  EXPECT_EQ(text::sanitized(nasty), R"(a\x1b[31m\x09\xffé\u{202e}\u{0085}\x0d\x0a\xc3)");
  // This variant keeps the tab and makes one line feed of the CR LF; with true as second argument,
  // as below, those are escaped too.
  EXPECT_EQ(text::allocSanitized(nasty), "a\\x1b[31m\t\\xffé\u202e\\u{0085}\n\\xc3");
  EXPECT_EQ(text::allocSanitized("a\tb\rc\r\n", true), R"(a\x09b\x0dc\x0d\x0a)");
  EXPECT_EQ(text::sanitized("\U000e0100"), R"(\u{e0100})");
  // Joiners belong to the characters that they shape, and hide between others.
  EXPECT_EQ(text::sanitized("می\u200cخواهم 👩\u200d💻"), "می\u200cخواهم 👩\u200d💻");
  EXPECT_EQ(text::sanitized("a\u200db"), R"(a\u{200d}b)");
  EXPECT_EQ(written(text::writeKeyPath, "x", "max\x1b"), R"(x.max\x1b)");
}

TEST(DisplayText, CutsWithEllipsis) {
  EXPECT_EQ(text::truncateWithEllipsis("12345678901234567890", 10), "1234567...");
  EXPECT_EQ(text::truncateWithEllipsis("1234567890", 10), "1234567890");
  EXPECT_EQ(text::truncateWithEllipsis("12345", 2), "..");
  EXPECT_EQ(text::truncateWithEllipsis("12345", 0), "");
  // The literal is split because c, d, e and f would otherwise be read as digits of the hex
  // escape. Of 8 bytes the dots take 3; the escape needs 4 where 3 are left.
  EXPECT_EQ(text::truncateWithEllipsis("ab\x1b"
                                       "cdef",
                                       8),
            "ab...");  // the escape would reach byte 6 of 5
  EXPECT_EQ(text::collapseToOneLine(" \t\n", 10), "");
  EXPECT_EQ(text::collapseToOneLine("  a\t\n\nb ", 10), "a b");
  EXPECT_EQ(text::collapseToOneLine(std::string(100, 'a') + "\xff", 10), "aaaaaaa...");
  // The mark takes 2 of the 9 bytes; the other 7 are split into 4 in front and 3 behind.
  EXPECT_EQ(written(text::writeMiddleElided, "0123456789", 9u, "--", true), "0123--789");
  // Each side gets 3 bytes, which hold only one whole é of two, so the result is shorter than the
  // limit.
  EXPECT_EQ(written(text::writeMiddleElided, "éééééé", 8u, "--", false), "é--é");
  EXPECT_EQ(written(text::writeMiddleElided, "0123456789", 1u, "--", false), "-");
}

TEST(DisplayText, StripsEscapeSequences) {
  EXPECT_EQ(text::stripAnsi("\n\x1b[1;31mred\x1b[0m \x1b]8;;http://x\x1b\\link\x1b]8;;\a\x7f\t!\r\nnext"),
            "red link? !");
  EXPECT_EQ(text::stripAnsi("a\x1b[31"), "a");
  EXPECT_EQ(text::stripAnsi("a\x1b(b\x1b"
                            "é\x1b"),
            "abé");
}

TEST(Escape, ForPrompts) {
  constexpr std::string_view plain = "<a b=\"&'\t\x1b\u0085\u2028\u2029é\xe2\">";
  std::string escaped = xml::escaped(plain);
  EXPECT_EQ(escaped, "&lt;a b=&quot;&amp;'&#x09;&#x1b;&#x85;&#x2028;&#x2029;é\xe2&quot;&gt;");
  EXPECT_EQ(xml::unescape(escaped), plain);
  // References that the escaper would not write stay as they are, and so does a bare ampersand.
  EXPECT_EQ(xml::unescape("Q&A &#x41; &unknown; &am"), "Q&A &#x41; &unknown; &am");
  std::string out;
  // The return value is the full escaped length, 1 + 1 + 5 + 1 = 8. Only "ab" is written, because
  // &amp; would bring it to 7, above the limit of 6.
  EXPECT_EQ(xml::writeEscapedWithin(out, "ab&c", 6), 8u);
  EXPECT_EQ(out, "ab");
  // The é would span bytes 256 and 257, so it is dropped whole instead of being cut at 256.
  EXPECT_EQ(written(text::writeClipped, std::string(255, 'a') + "é"), std::string(255, 'a') + "...");
  EXPECT_EQ(written(text::writeClipped, std::string(256, 'a')), std::string(256, 'a'));
}

TEST(Escape, ForQuotesAndShells) {
  EXPECT_EQ(written(text::writeEscapedQuoted, "a\t\n\"\\\x01\ufeffé'"), R"(a\t\n\"\\\x01\xef\xbb\xbfé')");
  EXPECT_EQ(text::quoteArgument("tools/bin-2.0"), "tools/bin-2.0");
  // A quote can't stand inside single quotes in a shell: the string is closed, an escaped quote
  // added and the string opened again.
  EXPECT_EQ(text::quoteArgument("it's"), R"('it'\''s')");
  EXPECT_EQ(text::quoteArgument(""), "''");
}

TEST(ErrorText, SaysWhatWentWrong) {
  EXPECT_EQ(errorMessage(Error::ReadFailed), "connection dropped");
  EXPECT_EQ(errorMessage(Error::ChatGptOAuthUnavailable), "chat gpt o auth unavailable");
  // In a run of capitals the last one begins the next word, which parts AAAA from Record.
  EXPECT_EQ(errorMessage(Error::InvalidDnsAAAARecord), "invalid dns aaaa record");
  EXPECT_EQ(errorMessage(Error::Utf8OverlongEncoding), "utf8 overlong encoding");
  EXPECT_EQ(fileErrorText(Error::NoSpaceLeft), "no space left");
}

TEST(LineDiff, CountsChangedLines) {
  using text::countLineChanges;
  using Changes = text::LineChanges;
  EXPECT_EQ(countLineChanges("", "a\nb\n"), (Changes{2, 0}));
  // CR LF, LF and a lone CR at the end all count as the same line ending.
  EXPECT_EQ(countLineChanges("a\r\nb\r", "a\nb\n"), (Changes{0, 0}));
  EXPECT_EQ(countLineChanges("a\nb\nc", "a\nc\nd"), (Changes{1, 1}));
  std::string before, after;
  // All 1500 lines in the middle differ, with one equal line at either end.
  for (int i = 0; i < 1500; ++i) {
    before += "old " + std::to_string(i) + '\n';
    after += "new " + std::to_string(i) + '\n';
  }
  EXPECT_EQ(countLineChanges("same\n" + before + "end", "same\n" + after + "end"), (Changes{1500, 1500}));
  // Many changes all over a long file don't make all of it new.
  std::string one, two;
  for (int i = 0; i < 30000; ++i) {
    one += std::to_string(i) + '\n';
    // Every twentieth line changes, and 30000 / 20 = 1500 is the count expected below.
    two += (i % 20 == 0 ? "new " : "") + std::to_string(i) + '\n';
  }
  EXPECT_EQ(countLineChanges(one, two), (Changes{1500, 1500}));
}

TEST(LineDiff, ScriptsAreWholeAndShortest) {
  // The fixed seed makes each run try the same input, so a failure can be repeated.
  unsigned seed = 1;
  // The division drops the low bits, which repeat soonest in a generator of this kind.
  auto random = [&](unsigned below) { return (seed = seed * 1103515245 + 12345) / 65536 % below; };
  constexpr std::string_view words[] = {"a", "b", "c"};
  for (int round = 0; round < 500; ++round) {
    // Up to 8 lines drawn from three words give many repeated lines, and empty sides as well.
    std::vector<std::string_view> a(random(9)), b(random(9));
    for (auto& line : a) line = words[random(3)];
    for (auto& line : b) line = words[random(3)];
    std::size_t i = 0, j = 0, changes = 0;
    for (auto edit : text::diffLines(a, b)) {
      // Each edit must start where the one before it ended, so no line is left out or taken twice.
      ASSERT_EQ(edit.oldIndex, i);
      ASSERT_EQ(edit.newIndex, j);
      if (edit.kind == text::LineEditKind::equal) {
        ASSERT_EQ(a[i], b[j]);
      } else {
        ++changes;
      }
      // A removal moves on in the old text only, an insertion in the new one only, an equal line
      // in both.
      i += edit.kind != text::LineEditKind::insert;
      j += edit.kind != text::LineEditKind::remove;
    }
    ASSERT_EQ(i, a.size());
    ASSERT_EQ(j, b.size());
    // The longest common subsequence, by the usual table; row and column 0 stay 0 for the empty
    // prefixes.
    std::size_t common[10][10] = {};
    for (std::size_t x = 0; x < a.size(); ++x) {
      for (std::size_t y = 0; y < b.size(); ++y) {
        common[x + 1][y + 1] = a[x] == b[y] ? common[x][y] + 1 : std::max(common[x][y + 1], common[x + 1][y]);
      }
    }
    // The shortest script touches only lines outside that subsequence: "a b c" to "a c" gives 3 +
    // 2 - 2 * 2 = 1.
    ASSERT_EQ(changes, a.size() + b.size() - 2 * common[a.size()][b.size()]);
  }
}

TEST(Script, PicksTheDominantOne) {
  auto tag = [](std::string_view text) {
    auto script = text::pickScript(text::countScriptLetters(text)).script;
    return script ? text::languageTag(*script) : "";
  };
  EXPECT_EQ(tag("привет hello"), "und-Cyrl");
  EXPECT_EQ(tag("hello привет hello"), "und-Latn");
  // A single kana outweighs a hundred Latin letters.
  EXPECT_EQ(tag(std::string(100, 'a') + "ア"), "ja");
  // Four letters against four is a tie, which names no script; so is two against two in the next
  // case.
  EXPECT_EQ(tag("سلام שלום"), "");
  EXPECT_EQ(tag("ab 漢字"), "");
  EXPECT_EQ(tag("123 !"), "");
  // Only a and j lie outside. The inner backtick does not end the double one, and the inner
  // bracket does not end the outer.
  auto outside = text::countScriptLetters("a `b` ``c`d`` \"e\" (f [g] h) \u201ci\u201d j", true);
  EXPECT_EQ(text::pickScript(outside).letters, 2u);
}

TEST(Script, JudgesAnswers) {
  // config_loader has an underscore and so counts as a name, not as English; the Cyrillic letters
  // decide.
  auto verdict = text::detectScript("Файл config_loader.cpp читает настройки");
  EXPECT_TRUE(verdict.definite);
  EXPECT_EQ(verdict.script, text::Script::cyrillic);
  // The 15 Cyrillic letters of 57 would weigh enough, but "The" marks English, and the 42 Latin
  // ones are more than three fifths.
  verdict = text::detectScript("The file читает настройки when it starts, because of the loader there");
  EXPECT_TRUE(verdict.definite);
  EXPECT_EQ(verdict.script, text::Script::latin);
  // Four letters are one too few for a definite Latin.
  EXPECT_FALSE(text::detectScript("abcd").definite);
  EXPECT_FALSE(text::detectScript("hello there \xff").definite);
}

}  // namespace
}  // namespace tarv
