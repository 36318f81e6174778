/*
 * Reads tags straight from the text of a page, without building a tree. HtmlTags::read makes a Tag
 * of a "<", and the other methods say where to go on: behind a comment, a declaration or a whole
 * element. Searches that reached the end of the page in vain are remembered and not repeated. This
 * needs callers that move forward only, as a failed search says nothing about the text before its
 * start. The attribute functions work on the part of a tag behind its name.
 */
#include "engine/web/html_tags.h"

#include "engine/base/text/text.h"
#include "engine/web/html_text.h"

namespace tarv::web {
namespace {

bool isBlank(char c) {
  return c == ' ' || (c >= '\t' && c <= '\r');
}

bool endsName(char c) {
  return isBlank(c) || c == '/' || c == '>';
}

// A ">" within a quoted value doesn't end the tag. A quote that nobody closes is a letter as any other.
std::size_t tagEnd(std::string_view html, std::size_t at) {
  // The last character that isn't blank. A quote opens a value only after "=", so the ">" in <a
  // title="x > y"> is passed over, while the quote in <a b'> means nothing.
  char before = 0;
  for (std::size_t i = at; i < html.size(); i++) {
    const char c = html[i];
    if (c == '>') return i;
    if ((c == '"' || c == '\'') && before == '=') {
      const std::size_t close = html.find(c, i + 1);
      if (close != html.npos) i = close;
    }
    if (!isBlank(c)) before = c;
  }
  return html.npos;
}

// `what`: a tag without its end, as in "</script".
std::size_t findTag(std::string_view html, std::string_view what, std::size_t from) {
  for (std::size_t at = html.find('<', from); at != html.npos; at = html.find('<', at + 1)) {
    const std::size_t end = at + what.size();
    // The name has to end where `what` does: "</b" finds "</b>" and "</B >", but not "</body>".
    const bool whole = end >= html.size() || endsName(html[end]);
    if (whole && text::equalsIgnoreCase(html.substr(at, what.size()), what)) return at;
  }
  return html.npos;
}

}  // namespace

// The first attribute with the name counts, in upper or lower case. One without "=" gives an empty
// text, one that isn't there nullopt. References are decoded in the value that is returned only.
std::optional<std::string> findAttribute(std::string_view text, std::string_view name) {
  for (std::size_t at = 0; at < text.size();) {
    const std::size_t start = at;
    while (at < text.size() && (text::isLetterOrDigit(text[at]) || text[at] == '-' || text[at] == '_')) at++;
    const std::string_view found = text.substr(start, at - start);
    while (at < text.size() && isBlank(text[at])) at++;
    if (at >= text.size() || text[at] != '=') {
      if (text::equalsIgnoreCase(found, name)) return "";
      // Neither a name nor a blank was passed, as with the "/" in "<br/>". Without this step the
      // loop would stay here forever.
      if (at == start) at++;
      continue;
    }
    for (at++; at < text.size() && isBlank(text[at]);) at++;
    // '\0' stands for a value without quotes, which ends at the next blank.
    const char quote = at < text.size() && (text[at] == '"' || text[at] == '\'') ? text[at++] : '\0';
    const std::size_t value = at;
    while (at < text.size() && (quote ? text[at] != quote : !isBlank(text[at]))) at++;
    if (text::equalsIgnoreCase(found, name)) return decodeReferences(text.substr(value, at - value));
    at++;
  }
  return std::nullopt;
}

// Doesn't tell a missing attribute from an empty one; hasAttribute does.
std::string attribute(std::string_view attributes, std::string_view name) {
  return findAttribute(attributes, name).value_or("");
}

bool hasAttribute(std::string_view attributes, std::string_view name) {
  return findAttribute(attributes, name).has_value();
}

std::size_t HtmlTags::find(const std::string& what, std::size_t from) {
  if (missing_.contains(what)) return html_.npos;
  // `what` chooses the search: ">" minds quoted values, an end tag is matched as a whole name in
  // either case, and the rest, such as "-->", is taken literally.
  const std::size_t at = what == ">"              ? tagEnd(html_, from)
                         : what.starts_with("</") ? findTag(html_, what, from)
                                                  : html_.find(what, from);
  // Without this, a page full of "<!--" that are never closed would be searched to its end for
  // each of them.
  if (at == html_.npos) missing_.insert(what);
  return at;
}

std::optional<Tag> HtmlTags::read(std::size_t at) {
  Tag tag;
  tag.closes = html_.substr(at + 1).starts_with('/');
  const std::size_t name = at + (tag.closes ? 2 : 1);
  // Only a letter makes a tag, so the "<" in "a < b" stays text.
  if (name >= html_.size() || !text::isLetter(html_[name])) return {};
  // Found before the name is read: the loop below stops at this ">" at the latest and can't run
  // off the page. <A HREF="x"> gives the name "a", ' HREF="x"' as attributes and 12 as its end.
  const std::size_t close = find(">", name);
  if (close == html_.npos) return {};
  std::size_t end = name;
  while (!endsName(html_[end])) end++;
  tag.name = text::lowered(html_.substr(name, end - name));
  tag.attributes = html_.substr(end, close - end);
  tag.end = close + 1;
  return tag;
}

std::optional<std::size_t> HtmlTags::endOfComment(std::size_t at) {
  // Starts behind "<!--", whose own dashes would otherwise end the comment in "<!-->".
  const std::size_t end = find("-->", at + 4);
  return end == html_.npos ? std::nullopt : std::optional(end + 3);
}

std::optional<std::size_t> HtmlTags::endOfDeclaration(std::size_t at) {
  const std::size_t end = find(">", at);
  return end == html_.npos ? std::nullopt : std::optional(end + 1);
}

// Gives the place of the "</", so the content lies between tag.end and the result. Takes the first
// end tag of that name and doesn't count nested elements.
std::optional<std::size_t> HtmlTags::endTag(const Tag& tag) {
  const std::size_t end = find("</" + tag.name, tag.end);
  return end == html_.npos ? std::nullopt : std::optional(end);
}

std::size_t HtmlTags::pastElement(const Tag& tag) {
  const auto end = endTag(tag);
  // Without an end tag only the tag itself is passed, and what follows it is still read.
  if (!end) return tag.end;
  const std::size_t close = html_.find('>', *end);
  return close == html_.npos ? html_.size() : close + 1;
}

// As pastElement, but elements of the same name inside are counted. In <div>a<div>b</div>c</div>d
// the first end tag has one more start before it: depth goes to 2 and back to 1. The second brings
// it to 0, and the result points to "d".
std::size_t HtmlTags::pastNested(const Tag& tag) {
  constexpr int mostUnclosed = 20;  // each is looked for to the end of the page
  std::size_t at = tag.end;
  for (int depth = 1; depth > 0 && unclosed_ < mostUnclosed;) {
    const std::size_t end = findTag(html_, "</" + tag.name, at);
    if (end == html_.npos) {
      ++unclosed_;
      return tag.end;
    }
    // Cut off at the end tag, so only starts before it are counted.
    const std::string_view between = html_.substr(0, end);
    for (std::size_t inner = at; (inner = findTag(between, "<" + tag.name, inner)) != html_.npos; ++inner)
      ++depth;
    --depth;
    at = end + 1;
  }
  // `at` is unchanged if the loop didn't run because too many elements were left unclosed; then
  // only the tag is passed. Otherwise it is just behind the "<" of the last end tag. If that one
  // lacks its ">", the result is the end of the page.
  return at == tag.end ? at : std::min(html_.find('>', at), html_.size() - 1) + 1;
}

}  // namespace tarv::web
