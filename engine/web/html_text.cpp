#include "engine/web/html_text.h"

#include <vector>

#include "engine/base/text/number.h"
#include "engine/base/text/text.h"
#include "engine/web/html_writer.h"

namespace tarv::web {
namespace {

struct Tag {
  std::string name;  // lower case
  std::string_view attributes;
  bool closes = false;
};

bool isBlank(char c) {
  return c == ' ' || (c >= '\t' && c <= '\r');
}

// Nothing when it is absent; empty when it has no value.
std::optional<std::string> findAttribute(std::string_view text, std::string_view name) {
  for (std::size_t at = 0; at < text.size();) {
    const std::size_t start = at;
    while (at < text.size() && (text::isLetterOrDigit(text[at]) || text[at] == '-' || text[at] == '_')) at++;
    const std::string_view found = text.substr(start, at - start);
    while (at < text.size() && isBlank(text[at])) at++;
    if (at >= text.size() || text[at] != '=') {
      if (text::equalsIgnoreCase(found, name)) return "";
      if (at == start) at++;
      continue;
    }
    for (at++; at < text.size() && isBlank(text[at]);) at++;
    const char quote = at < text.size() && (text[at] == '"' || text[at] == '\'') ? text[at++] : '\0';
    const std::size_t value = at;
    while (at < text.size() && (quote ? text[at] != quote : !isBlank(text[at]))) at++;
    if (text::equalsIgnoreCase(found, name)) return decodeReferences(text.substr(value, at - value));
    at++;
  }
  return std::nullopt;
}

std::string attribute(std::string_view text, std::string_view name) {
  return findAttribute(text, name).value_or("");
}

bool hasAttribute(std::string_view text, std::string_view name) {
  return findAttribute(text, name).has_value();
}

// Where the tag ends; a ">" within quotes doesn't count.
std::size_t tagEnd(std::string_view html, std::size_t at) {
  char quote = 0;
  for (std::size_t i = at; i < html.size(); i++) {
    const char c = html[i];
    if (quote) {
      if (c == quote) quote = 0;
    } else if ((c == '"' || c == '\'') && i > at && (html[i - 1] == '=' || isBlank(html[i - 1]))) {
      quote = c;
    } else if (c == '>') {
      return i;
    }
  }
  return html.find('>', at);  // a quote that nobody closed
}

std::optional<Tag> readTag(std::string_view text) {
  Tag tag;
  if (text.starts_with('/')) {
    tag.closes = true;
    text.remove_prefix(1);
  }
  std::size_t end = 0;
  while (end < text.size() && text::isLetterOrDigit(text[end])) end++;
  if (end == 0 || !text::isLetter(text[0])) return {};
  tag.name = text::lowered(text.substr(0, end));
  tag.attributes = text.substr(end);
  return tag;
}

std::size_t findIgnoreCase(std::string_view html, std::string_view what, std::size_t from) {
  for (std::size_t at = html.find('<', from); at != html.npos; at = html.find('<', at + 1)) {
    const std::size_t end = at + what.size();
    const bool whole = end >= html.size() || !text::isLetterOrDigit(html[end]);
    if (whole && text::equalsIgnoreCase(html.substr(at, what.size()), what)) return at;
  }
  return html.npos;
}

// What these hold is no text, or not for this reader. Without an end tag they hold nothing.
std::size_t skipElement(std::string_view html, const std::string& name, std::size_t at) {
  const std::size_t end = findIgnoreCase(html, "</" + name, at);
  if (end == html.npos) return at;
  const std::size_t close = html.find('>', end);
  return close == html.npos ? html.size() : close + 1;
}

// The same where elements of its kind may stand within it.
std::size_t skipNested(std::string_view html, const std::string& name, std::size_t at) {
  const std::size_t start = at;
  for (int depth = 1; depth > 0;) {
    const std::size_t end = findIgnoreCase(html, "</" + name, at);
    if (end == html.npos) return start;
    const std::string_view between = html.substr(0, end);
    for (std::size_t inner = at; (inner = findIgnoreCase(between, "<" + name, inner)) != html.npos; ++inner)
      ++depth;
    --depth;
    at = end + 1;
  }
  return std::min(html.find('>', at), html.size() - 1) + 1;
}

class Converter {
 public:
  // `whole`: also what browsers show only without scripts.
  Converter(std::string_view html, bool whole) : html_(html), whole_(whole) {}

  std::string convert() {
    std::size_t at = 0;
    while (at < html_.size()) {
      if (html_[at] != '<') {
        const std::size_t end = std::min(html_.size(), html_.find('<', at));
        text(html_.substr(at, end - at));
        at = end;
      } else if (html_.substr(at).starts_with("<!--")) {
        const std::size_t end = html_.find("-->", at + 4);
        at = end == html_.npos ? at + 4 : end + 3;
      } else {
        at = element(at);
      }
    }
    std::string body = writer_.finish();
    hasText_ = !body.empty();
    const std::string title(text::trim(title_));
    if (title.empty()) return body;
    // Most pages repeat their title as the first heading.
    if (body.starts_with("# " + title + "\n")) return body;
    return "# " + title + (body.empty() ? "\n" : "\n\n" + body);
  }

  bool hasText() const { return hasText_; }

 private:
  void text(std::string_view raw) {
    if (inHead_) return;
    writer_.text(decodeReferences(raw));
  }

  std::size_t element(std::size_t at) {
    const std::size_t end = tagEnd(html_, at + 1);
    const char next = at + 1 < html_.size() ? html_[at + 1] : ' ';
    if (next == '!' || next == '?') return end == html_.npos ? html_.size() : end + 1;
    const auto tag = end == html_.npos ? std::nullopt : readTag(html_.substr(at + 1, end - at - 1));
    if (!tag) {
      text("<");
      return at + 1;
    }
    const std::string& name = tag->name;
    const bool noText =
        text::isOneOf(name, {"script", "style", "template", "svg", "canvas", "iframe", "select", "textarea"});
    if (noText || (name == "noscript" && !whole_))
      return tag->closes ? end + 1 : skip(skipElement, name, end + 1);
    if (!tag->closes && !whole_ && !inHead_ && isHidden(*tag)) return skip(skipNested, name, end + 1);
    const std::string formula = name == "math" ? attribute(tag->attributes, "alttext") : "";
    if (!formula.empty()) {
      writer_.text(formula);
      return skip(skipElement, name, end + 1);
    }
    if (name == "title" && !tag->closes) {
      const std::size_t close = findIgnoreCase(html_, "</title", end);
      if (close != html_.npos && title_.empty())
        title_ = collapsed(decodeReferences(html_.substr(end + 1, close - end - 1)));
      return close == html_.npos ? end + 1 : skipElement(html_, name, end + 1);
    }
    if (name == "head") inHead_ = !tag->closes;
    if (name == "body") inHead_ = false;  // the head's end may be left out
    if (!inHead_) structure(*tag);
    return end + 1;
  }

  // An element that nobody closes holds nothing. Looking for the ends of many takes for ever.
  std::size_t skip(std::size_t (*past)(std::string_view, const std::string&, std::size_t),
                   const std::string& name, std::size_t at) {
    constexpr int mostUnclosed = 20;
    const std::size_t end = unclosed_ < mostUnclosed ? past(html_, name, at) : at;
    if (end == at) ++unclosed_;
    return end;
  }

  static bool isHidden(const Tag& tag) {
    if (tag.attributes.empty() || text::isOneOf(tag.name, {"input", "img", "br", "hr", "body", "html"}))
      return false;
    std::string style = attribute(tag.attributes, "style");
    std::erase(style, ' ');
    // Icons, and the signs by which headings are linked.
    const bool decorates = text::isOneOf(tag.name, {"a", "i", "span"});
    return hasAttribute(tag.attributes, "hidden") || text::containsIgnoreCase(style, "display:none") ||
           (decorates && attribute(tag.attributes, "aria-hidden") == "true");
  }

  static std::size_t span(const Tag& tag, std::string_view name) {
    constexpr std::size_t most = 100;
    return std::clamp<std::size_t>(
        text::parseNumber<std::size_t>(attribute(tag.attributes, name)).value_or(1), 1, most);
  }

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
      tag.closes ? writer_.endMark("`") : writer_.mark("`");
      code(tag);
    } else if (text::isOneOf(name, {"b", "strong"})) {
      tag.closes ? writer_.endMark("**") : writer_.mark("**");
    } else if (name == "sup" && !tag.closes) {
      writer_.raise();
    } else if (name == "input" && text::equalsIgnoreCase(attribute(tag.attributes, "type"), "checkbox")) {
      writer_.text(hasAttribute(tag.attributes, "checked") ? "[x] " : "[ ] ");
    } else if (name == "ul" || name == "ol") {
      tag.closes ? writer_.endList() : writer_.list(name == "ol", static_cast<int>(span(tag, "start")));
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
      writer_.paragraph();
    }
  }

  static std::string collapsed(std::string_view text) {
    std::string out;
    for (const char c : text) {
      if (!isBlank(c)) out += c;
      if (isBlank(c) && !out.empty() && out.back() != ' ') out += ' ';
    }
    return out;
  }

  std::string_view html_;
  const bool whole_;
  HtmlWriter writer_;
  std::string title_;
  bool inHead_ = false;
  bool hasText_ = false;
  int unclosed_ = 0;
};

}  // namespace

std::string htmlToMarkdown(std::string_view html) {
  Converter page(html, false);
  std::string text = page.convert();
  return page.hasText() ? text : Converter(html, true).convert();
}

}  // namespace tarv::web
