/*
 * Turns HTML into Markdown in one pass from left to right. Text between tags is decoded and handed
 * to the writer; comments and declarations are skipped; a tag either steps over its whole element
 * or opens or closes something in the writer. Each step returns the offset in the page where the
 * next one goes on. The title is held apart and put before the body at the end. When the first
 * pass leaves no body text, a second one also reads noscript and hidden elements.
 */
#include "engine/web/html_text.h"

#include <vector>

#include "engine/base/text/number.h"
#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"
#include "engine/web/html_tags.h"
#include "engine/web/html_writer.h"

namespace tarv::web {
namespace {

bool isBlank(char c) {
  return c == ' ' || (c >= '\t' && c <= '\r');
}

class Converter {
 public:
  // `whole`: also what browsers show only without scripts.
  Converter(std::string_view html, bool whole) : html_(html), tags_(html), whole_(whole) {}

  // Call it once per Converter, since finish() takes the text out of the writer.
  std::string convert() {
    std::size_t at = 0;
    while (at < html_.size()) {
      if (html_[at] != '<') {
        // Without another "<", find() gives npos, and min() makes that the end of the page.
        const std::size_t end = std::min(html_.size(), html_.find('<', at));
        text(html_.substr(at, end - at));
        at = end;
      } else if (html_.substr(at).starts_with("<!--")) {
        // A comment that nobody closes loses only its "<!--"; what follows is read as page.
        at = tags_.endOfComment(at).value_or(at + 4);
      } else {
        at = element(at);
      }
    }
    std::string body = writer_.finish();
    // Asked before the title goes in, so that a page with a title and nothing else still gets its
    // second pass.
    hasText_ = !body.empty();
    const std::string title = "# " + std::string(text::trim(title_));
    // Most pages repeat their title as the first heading.
    if (title.size() > 2 && !body.starts_with(title + "\n"))
      body.insert(0, title + (body.empty() ? "\n" : "\n\n"));
    // The writer's own limit leaves some signs uncounted and knows nothing of the title, so the
    // size is cut here, never within a character.
    body.resize(utf8::prefixLenAtBoundary(body, HtmlWriter::most));
    return body;
  }

  bool hasText() const { return hasText_; }

 private:
  void text(std::string_view raw) {
    // The title isn't lost by this: element() reads it straight from the page.
    if (inHead_) return;
    writer_.text(decodeReferences(raw));
  }

  std::size_t element(std::size_t at) {
    const std::string_view next = html_.substr(at + 1, 1);
    // Unlike a comment, a declaration without an end swallows the rest of the page.
    if (next == "!" || next == "?") return tags_.endOfDeclaration(at).value_or(html_.size());
    const auto tag = tags_.read(at);
    // In "a < b" the "<" begins no tag: it is written as text, and reading goes on right behind
    // it.
    if (!tag) {
      text("<");
      return at + 1;
    }
    // A tag outside the list below, such as "<p>", ends the head even if "</head>" never came. The
    // listed ones leave inHead_ as it was.
    const std::string& name = tag->name;
    // The end of the head may be left out.
    if (name == "head" || !text::isOneOf(name, {"base", "html", "link", "meta", "noscript", "script", "style",
                                                "template", "title"}))
      inHead_ = name == "head" && !tag->closes;
    const bool noText =
        text::isOneOf(name, {"script", "style", "template", "svg", "canvas", "iframe", "select", "textarea"});
    // In the second pass a noscript tag falls through to structure(), which does nothing for it,
    // so its content is read like the rest.
    if (noText || (name == "noscript" && !whole_)) return pastElement(*tag);
    // Counts inner elements of the same kind: in "<div hidden><div>a</div>b</div>" the first end
    // tag would be too early and let "b" through.
    if (!tag->closes && !whole_ && !inHead_ && isHidden(*tag)) return tags_.pastNested(*tag);
    const std::string formula = name == "math" ? attribute(tag->attributes, "alttext") : "";
    if (!formula.empty()) {
      writer_.text(formula);
      return pastElement(*tag);
    }
    if (name == "title" && !tag->closes) {
      // The first title with text wins. A blank one leaves title_ empty, so that a later one can
      // fill it.
      const auto close = tags_.endTag(*tag);
      if (close && title_.empty())
        title_ = collapsed(decodeReferences(html_.substr(tag->end, *close - tag->end)));
      return tags_.pastElement(*tag);
    }
    if (!inHead_) structure(*tag);
    return tag->end;
  }

  // "<svg/>" has no end tag, and looking for one could skip the text up to the next svg's. A stray
  // end tag is just stepped over.
  std::size_t pastElement(const Tag& tag) {
    const bool empty = text::isOneOf(tag.name, {"svg", "math"}) && tag.attributes.ends_with('/');
    return tag.closes || empty ? tag.end : tags_.pastElement(tag);
  }

  // The names excepted first either have no end tag to skip to or hold the whole page.
  static bool isHidden(const Tag& tag) {
    if (tag.attributes.empty() || text::isOneOf(tag.name, {"input", "img", "br", "hr", "body", "html"}))
      return false;
    std::string style = attribute(tag.attributes, "style");
    std::erase(style, ' ');
    // Icons, and the signs by which headings are linked.
    const bool decorates = text::isOneOf(tag.name, {"a", "i", "span"});
    if (attribute(tag.attributes, "role") == "tabpanel") return false;  // the other tabs say more
    return hasAttribute(tag.attributes, "hidden") || text::containsIgnoreCase(style, "display:none") ||
           (decorates && attribute(tag.attributes, "aria-hidden") == "true");
  }

  // Absent or unreadable values count as 1, "0" becomes 1 and "5000" becomes 100, which bounds the
  // writer's loop over the columns.
  static std::size_t span(const Tag& tag, std::string_view name) {
    constexpr std::size_t most = 100;
    return std::clamp<std::size_t>(
        text::parseNumber<std::size_t>(attribute(tag.attributes, name)).value_or(1), 1, most);
  }

  // The upper bound leaves an int room to count on from there, item by item.
  static int start(const Tag& list) {
    return std::clamp(text::parseNumber<int>(attribute(list.attributes, "start")).value_or(1), 0, 1 << 30);
  }

  // Both a pre and a code element within it may name the language: class "block language-cpp"
  // gives "cpp".
  void code(const Tag& tag) {
    if (tag.name == "pre") tag.closes ? writer_.endCode() : writer_.code();
    if (tag.closes) return;
    const std::string classes = attribute(tag.attributes, "class");
    for (std::string_view names = classes; !names.empty();) {
      const std::string_view one = text::next(names, ' ');
      constexpr std::string_view mark = "language-";
      if (one.starts_with(mark)) writer_.codeLanguage(std::string(one.substr(mark.size())));
    }
  }

  void structure(const Tag& tag) {
    const std::string& name = tag.name;
    if (name.size() == 2 && name[0] == 'h' && name[1] >= '1' && name[1] <= '6') {
      tag.closes ? writer_.endHeading() : writer_.heading(name[1] - '0');
    } else if (name == "a") {
      tag.closes ? writer_.endLink() : writer_.link(attribute(tag.attributes, "href"));
    } else if (name == "img" && !tag.closes) {
      writer_.text(attribute(tag.attributes, "alt"));
    } else if (name == "br") {
      writer_.lineBreak();
    } else if (name == "hr") {
      writer_.rule();
    } else if (name == "pre") {
      code(tag);
    } else if (text::isOneOf(name, {"code", "kbd", "samp", "tt"})) {
      // Within a pre, mark() and endMark() do nothing, so that a code element there adds only its
      // language.
      tag.closes ? writer_.endMark("`") : writer_.mark("`");
      code(tag);
    } else if (text::isOneOf(name, {"b", "strong"})) {
      tag.closes ? writer_.endMark("**") : writer_.mark("**");
    } else if (name == "sup" && !tag.closes) {
      writer_.raise();
    } else if (name == "input" && text::equalsIgnoreCase(attribute(tag.attributes, "type"), "checkbox")) {
      writer_.text(hasAttribute(tag.attributes, "checked") ? "[x] " : "[ ] ");
    } else if (name == "ul" || name == "ol") {
      tag.closes ? writer_.endList() : writer_.list(name == "ol", start(tag));
    } else if (name == "li") {
      if (!tag.closes) writer_.item();
    } else if (name == "blockquote") {
      tag.closes ? writer_.endQuote() : writer_.quote();
    } else if (name == "table") {
      tag.closes ? writer_.endTable() : writer_.table();
    } else if (name == "tr") {
      if (!tag.closes) writer_.row();
    } else if (name == "td" || name == "th") {
      tag.closes ? writer_.endCell() : writer_.cell(span(tag, "colspan"), span(tag, "rowspan"));
    } else if (text::isOneOf(name,
                             {"p",    "div",      "section", "article",    "main",    "header",  "footer",
                              "nav",  "aside",    "figure",  "figcaption", "dl",      "dt",      "dd",
                              "form", "fieldset", "details", "summary",    "address", "caption", "center"})) {
      // Start and end tags both ask for a gap. The writer keeps the larger request, so "</p><p>"
      // makes one blank line, not two.
      writer_.paragraph();
    }
  }

  // Leading blanks go and runs become one space, but one may stay at the end: " A \n B " gives "A
  // B ". convert() trims it.
  static std::string collapsed(std::string_view text) {
    std::string out;
    for (const char c : text) {
      if (!isBlank(c)) out += c;
      if (isBlank(c) && !out.empty() && out.back() != ' ') out += ' ';
    }
    return out;
  }

  std::string_view html_;
  HtmlTags tags_;
  const bool whole_;
  HtmlWriter writer_;
  std::string title_;
  bool inHead_ = false;
  bool hasText_ = false;
};

}  // namespace

std::string htmlToMarkdown(std::string_view html) {
  Converter page(html, false);
  std::string text = page.convert();
  return page.hasText() ? text : Converter(html, true).convert();
}

}  // namespace tarv::web
