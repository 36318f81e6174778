/*
 * Checks the parser, the conversion of formulas and addresses, and the drawn elements. Several
 * tests parse a short text and compare it with the compact notation that the two describe
 * functions write, so a whole tree fits into one string. Another feeds every prefix of a sample
 * through settle. The last two draw into a TestApp, click, and look at the clipboard or at the
 * target handed to open_link.
 */
#include "src/views/markdown/markdown.h"

#include <gmock/gmock.h>

#include "src/ui/test_app.h"
#include "src/views/markdown/document.h"
#include "src/views/markdown/links.h"
#include "src/views/markdown/math.h"

namespace tarv::markdown {

namespace {

// The words and what they are, as "b(bold) plain".
std::string describe(const std::vector<Span>& spans) {
  std::string out;
  for (const Span& span : spans) {
    std::string style;
    if (span.bold) style += 'b';
    if (span.italic) style += 'i';
    if (span.code) style += 'c';
    if (span.strike) style += 's';
    if (span.link) style += "<" + *span.link + ">";
    out += style.empty() ? span.text : style + "(" + span.text + ")";
  }
  return out;
}
// A callout gives "call[warning|p[hot]]": name, level unless it is 0, language, then text and
// content with "|" between them if both are there.
std::string describe(const std::vector<Block>& blocks) {
  // Indexed by the number of the kind, so the order must follow Block::Kind.
  static constexpr const char* names[] = {"p",    "h",    "code", "math", "image", "rule", "quote",
                                          "call", "note", "list", "item", "table", "row",  "cell"};
  std::string out;
  for (const Block& block : blocks) {
    if (!out.empty()) out += " ";
    out += names[static_cast<int>(block.kind)];
    if (block.level) out += std::to_string(block.level);
    if (!block.language.empty()) out += "/" + block.language;
    out += "[" + block.text;
    if (!block.text.empty() && !(block.spans.empty() && block.children.empty())) out += "|";
    out += describe(block.spans) + describe(block.children) + "]";
  }
  return out;
}

// The list that starts at 7 shows as "list9" because the reader counts its level up once for each
// of the two items.
TEST(Markdown, ReadsEveryKindOfBlock) {
  const std::pair<const char*, const char*> cases[] = {
      {"", ""},
      {"a **b** *c* `d` ~~e~~\nf", "p[a b(b) i(c) c(d) s(e) f]"},
      {"## Title", "h2[Title]"},
      {"```rust ignore\nlet a = 1;\n\n```", "code/rust[let a = 1;]"},
      {"```\nopen", "code[open]"},
      {"7. a\n8. b\n   - c", "list9[item[7.|p[a]] item[8.|p[b] list[•|item[•|p[c]]]]]"},
      {"- [x] done\n- [ ] open", "list[•|item[•|p[☑ done]] item[•|p[☐ open]]]"},
      {"> a\n\n> [!WARNING]\n> hot", "quote[p[a]] call[warning|p[hot]]"},
      {"|a|b|\n|-|-|\n|1|**2**|", "table[row1[cell[a] cell[b]] row[cell[1] cell[b(2)]]]"},
      {"why does <Foo> crash? `Vec<T>` Vec<String>", "p[why does <Foo> crash? c(Vec<T>) Vec<String>]"},
      {"<div onclick=\"x()\">\nhi<br>you\n</div>", "p[<div onclick=\"x()\"> hi\nyou </div>]"},
      {"from $5 to $6, but $x$", "p[from $5 to $6, but i(x)]"},
      {"&lt;&#65;&unknown; \\*", "p[<A&unknown; *]"},
      {"![A cat](https://evil.example/cat.png)", "image[https://evil.example/cat.png|A cat]"},
      {"text[^1]\n\n[^1]: word", "p[text¹] note[1|p[word]]"},
      {"x^2^ and a^b, 2^", "p[x² and a^b, 2^]"},
      {"[^a-z] is no note", "p[[^a-z] is no note]"},
  };
  for (const auto& [text, blocks] : cases) EXPECT_EQ(describe(parse(text)), blocks) << text;
}

// Prices, shell variables and ranges keep their signs, while "$a_1 * b_2$" is read as a formula
// and comes out italic. Underscores inside a web address make no emphasis, but a pair around the
// address does.
TEST(Markdown, SignsMeanWhatPeopleMean) {
  const std::pair<const char*, const char*> cases[] = {
      {"costs $5-$10, $1,000–$2,000", "costs $5-$10, $1,000–$2,000"},
      {"$HOME/bin:$PATH", "$HOME/bin:$PATH"},
      {"$10/mo (**$100/yr**)", "$10/mo (b($100/yr))"},
      {"$5 for `x` and $6", "$5 for c(x) and $6"},
      {"$a_1 * b_2$ and $$", "i(a₁ * b₂) and $$"},
      {"~5–~10 ms, H~2~O, path:~/a:~/b, ~~no~~", "~5–~10 ms, H₂O, path:~/a:~/b, s(no)"},
      {"https://a.b/x/__init__.py *or* _https://a.b/x_",
       "<https://a.b/x/__init__.py>(a.b/x/__init__.py) i(or) i<https://a.b/x>(a.b/x)"},
      {"<https://a.b/_x_>", "<https://a.b/_x_>(https://a.b/_x_)"},
      {"[~](https://a.b/_x_)", "<https://a.b/_x_>(~)"},
  };
  for (const auto& [text, line] : cases) EXPECT_EQ(describe(parse(text).front().spans), line) << text;
}

TEST(Markdown, CodeStaysAsItIs) {
  const std::string code = "$5 ~a~ https://a.b/_x_\n|-|-|\n[^x]: y";
  // Four blanks make a code block after a paragraph. In the list case below, the same four reach
  // only two beyond the item's own indent, so "$5 - $6" is a paragraph there.
  const std::string indented = "    $5 ~a~\n    |-|-|";
  const std::pair<std::string, std::string> cases[] = {
      {"~~~\n" + code + "\n~~~", "code[" + code + "]"},
      {"````\n```\n" + code + "\n```\n````", "code[```\n" + code + "\n```]"},
      {"> ```\n> $5\n> ```\n\n~5~", "quote[code[$5]] p[~5~]"},
      {"- ```\n  $5\n  ```\n  $6", "list[•|item[•|code[$5] p[$6]]]"},
      {"a\n\n" + indented, "p[a] code[$5 ~a~\n|-|-|]"},
      {"- a\n\n    $5 - $6", "list[•|item[•|p[a] p[$5 - $6]]]"},
      {"`` $5 ` ~a~ ``", "p[c($5 ` ~a~)]"},
  };
  for (const auto& [text, blocks] : cases) EXPECT_EQ(describe(parse(text)), blocks) << text;
}

TEST(Markdown, KeepsTheLinesThatPeopleType) {
  EXPECT_EQ(describe(parse("one\ntwo", LineBreaks::kept)), "p[one\ntwo]");
}

// Follows the first child alone, which is enough for inputs that nest in one chain.
std::size_t depth(const std::vector<Block>& blocks) {
  return blocks.empty() ? 0 : 1 + depth(blocks.front().children);
}

// The reader keeps at most 32 containers in each other; 40 leaves room for the blocks within. Each
// "+ " opens a list and an item, two levels. The 5000 addresses give 10000 spans, as plain words
// follow each link.
TEST(Markdown, DeepNestingAndManyAddressesDoNoHarm) {
  std::string quotes(20000, '>'), items, addresses;
  for (int i = 0; i < 5000; i++) {
    items += "+ ";
    addresses += "http://a.b/" + std::to_string(i) + " and some words more ";
  }
  EXPECT_LE(depth(parse(quotes + " x")), 40U);
  EXPECT_LE(depth(parse(items + "x")), 40U);
  EXPECT_EQ(parse(addresses).front().spans.size(), 10000U);
}

// y has no raised form, so the whole group falls back to brackets: "e^(xy)". The last case leaves
// \frac without arguments, and only its "/" remains.
TEST(Markdown, WritesFormulasAsText) {
  const std::pair<const char*, const char*> cases[] = {{R"(\alpha\beta^2)", "αβ²"},
                                                       {"x_{i+1}", "xᵢ₊₁"},
                                                       {R"(\frac{a+b}{2} \frac12)", "(a+b)/2 1/2"},
                                                       {R"(\sqrt{x+1}\sqrt2)", "√(x+1)√2"},
                                                       {R"(\mathbb{R}^n)", "ℝⁿ"},
                                                       {R"(\left(a\right) \in b)", "(a) ∈ b"},
                                                       {R"(100\% \$5 \{a\})", "100% $5 {a}"},
                                                       {"e^{xy}", "e^(xy)"},
                                                       {R"(\mathrm d x \unknown{)", "d x unknown"},
                                                       {R"(\text{a \b} {{ \frac)", R"(a \b  /)"}};
  for (const auto& [source, text] : cases) EXPECT_EQ(math_to_text(source), text) << source;
}

// A Chinese full stop ends an address, and an address that serves as the words of a link is not
// linked again. The last path has 34 characters and is cut after 28.
TEST(Markdown, FindsWebAddresses) {
  const std::pair<const char*, const char*> cases[] = {
      {"see https://www.example.com/a/b_c_d, or",
       "see <https://www.example.com/a/b_c_d>(example.com/a/b_c_d), or"},
      {"(http://a.b/Foo_(bar))", "(<http://a.b/Foo_(bar)>(a.b/Foo_(bar)))"},
      {"请看https://a.cn/x。然后", "请看<https://a.cn/x>(a.cn/x)。然后"},
      {"www.a.b https://", "www.a.b https://"},
      {"[https://a.b](https://c.d)", "<https://c.d>(https://a.b)"},
      {"https://a.b/1234567890123456789012345678901234",
       "<https://a.b/1234567890123456789012345678901234>(a.b/1234567890123456789012345678...)"},
  };
  for (const auto& [text, line] : cases) EXPECT_EQ(describe(parse(text).front().spans), line) << text;
}

// Holds constructs that a prefix can cut in the middle: emphasis, a link, nested lists, a table, a
// heading underlined on the next line, and code with "**" in it.
constexpr std::string_view sample = R"(# A plan

First **bold words**, then *soft ones*, `code here` and ~~gone~~. See [the docs](https://example.com/a) now.

- one
- **two** things
  1. deep

| Name | Size |
|------|-----:|
| a    | **1** |

Text before
---------
> quoted *text*

```cpp
int main() { return a ** b; }
```

Ünïcode 漢字 **fett** — 5 * 3 and snake_case_name.
)";

// The texts and their looks at any moment are those of the end, but for what is missing.
TEST(Markdown, NothingJumpsWhileATextArrives) {
  // Cuts at every byte, so some prefixes end inside a multi-byte character of the last line.
  for (std::size_t length = 0; length <= sample.size(); length++) {
    const std::string settled = settle(sample.substr(0, length));
    const std::string shown = describe(parse(settled));
    for (const char* raw : {"**b", "b*", "[the", "](", "~~", "| N", "|--", "``"}) {
      if (shown.contains("code/cpp") && std::string_view(raw) == "b*") continue;
      ASSERT_FALSE(shown.contains(raw)) << raw << " in " << shown << "\nafter " << sample.substr(0, length);
    }
    // A second-level heading may show only with its whole title. The title shown as a plain
    // paragraph passes as well.
    ASSERT_EQ(shown.contains("h2["), shown.contains("Text before") && shown.contains("h2[Text before]"))
        << shown;
  }
  EXPECT_EQ(describe(parse(settle(sample))), describe(parse(sample)));
}

TEST(Markdown, CopiesCodeAndOpensLinks) {
  ui::TestApp test;
  std::string opened;
  const Look look{.theme = theme::build_palette(theme::theme_named("dark")),
                  .open_link = [&](const std::string& target, ui::Window&) { opened = target; }};
  test.app.set_global(look.theme);
  test.show([&](ui::Window&) {
    return ui::Box("all").child(render("[here](https://a.b) now\n\n```js\nlet a\n\n```", look));
  });
  test.draw();
  const std::string tree = test.tree();
  // Some ids end in a hash, so an id is looked up in the printed tree by its beginning and read up
  // to a blank, line end or quote. substr throws if the beginning is not there.
  const auto id = [&](std::string_view start) {
    const std::size_t at = tree.find(start);
    return tree.substr(at, tree.find_first_of(" \n\"", at) - at);
  };
  test.click(id("cp-code-"));
  // The reader drops line ends at the end of a code block, so the blank line is not copied.
  EXPECT_EQ(test.platform.clip.text, "let a");
  const ui::Rect line = test.find(id("md-")).bounds;
  // Five units in from the corner lies on "here", the link that begins the line.
  test.press_at({line.x + 5, line.y + 5});
  test.release_at({line.x + 5, line.y + 5});
  EXPECT_EQ(opened, "https://a.b");
}

TEST(Markdown, AFilesNameLeadsToTheFile) {
  ui::TestApp test;
  std::string opened;
  const Look look{.theme = theme::build_palette(theme::theme_named("dark")),
                  .open_link = [&](const std::string& target, ui::Window&) { opened = target; }};
  test.app.set_global(look.theme);
  test.show([&](ui::Window&) { return ui::Box("all").child(render("`src/README.md`", look)); });
  test.draw();
  test.click("file-" + std::to_string(std::hash<std::string>()("src/README.md")));
  // A code span that is all of a paragraph becomes a chip here; its path arrives as written,
  // behind "tarv-file:".
  EXPECT_EQ(opened, "tarv-file:src/README.md");
}

}  // namespace

}  // namespace tarv::markdown
