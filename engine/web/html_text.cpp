#include "engine/web/html_text.h"

#include <vector>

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

std::string attribute(std::string_view text, std::string_view name) {
  for (std::size_t at = 0; at < text.size();) {
    const std::size_t start = at;
    while (at < text.size() && (text::isLetterOrDigit(text[at]) || text[at] == '-' || text[at] == '_')) at++;
    const std::string_view found = text.substr(start, at - start);
    while (at < text.size() && isBlank(text[at])) at++;
    if (at >= text.size() || text[at] != '=') {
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
  return {};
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
    if (text::equalsIgnoreCase(html.substr(at, what.size()), what)) return at;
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

class Converter {
 public:
  explicit Converter(std::string_view html) : html_(html) {}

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
    const std::string title(text::trim(title_));
    if (title.empty()) return body;
    // Most pages repeat their title as the first heading.
    if (body.starts_with("# " + title + "\n")) return body;
    return "# " + title + (body.empty() ? "\n" : "\n\n" + body);
  }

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
    if (text::isOneOf(name, {"script", "style", "noscript", "template", "svg", "canvas", "iframe"}))
      return tag->closes ? end + 1 : skipElement(html_, name, end + 1);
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
      tag.closes ? writer_.endCode() : writer_.code();
    } else if (text::isOneOf(name, {"code", "kbd", "samp", "tt"})) {
      writer_.mark("`");
    } else if (text::isOneOf(name, {"b", "strong"})) {
      writer_.mark("**");
    } else if (name == "ul" || name == "ol") {
      tag.closes ? writer_.endList() : writer_.list(name == "ol");
    } else if (name == "li") {
      if (!tag.closes) writer_.item();
    } else if (name == "blockquote") {
      tag.closes ? writer_.endQuote() : writer_.quote();
    } else if (name == "table") {
      tag.closes ? writer_.endTable() : writer_.table();
    } else if (name == "tr") {
      if (!tag.closes) writer_.row();
    } else if (name == "td" || name == "th") {
      tag.closes ? writer_.endCell() : writer_.cell();
    } else if (text::isOneOf(name,
                             {"p",    "div",      "section", "article",    "main",    "header", "footer",
                              "nav",  "aside",    "figure",  "figcaption", "dl",      "dt",     "dd",
                              "form", "fieldset", "details", "summary",    "address", "caption"})) {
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
  HtmlWriter writer_;
  std::string title_;
  bool inHead_ = false;
};

}  // namespace

std::string htmlToMarkdown(std::string_view html) {
  return Converter(html).convert();
}

}  // namespace tarv::web
