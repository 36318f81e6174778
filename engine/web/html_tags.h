// The tags of a page, however carelessly they were written.
#pragma once

#include <optional>
#include <set>
#include <string>
#include <string_view>

namespace tarv::web {

struct Tag {
  std::string name;  // lower case
  std::string_view attributes;
  bool closes = false;
  std::size_t end = 0;  // behind its ">"
};

// Nothing when it is absent; empty when it has no value.
std::optional<std::string> findAttribute(std::string_view attributes, std::string_view name);
std::string attribute(std::string_view attributes, std::string_view name);
bool hasAttribute(std::string_view attributes, std::string_view name);

// Finds where things end. What is missing once is never looked for again, so that no page takes longer than
// another of its size.
class HtmlTags {
 public:
  explicit HtmlTags(std::string_view html) : html_(html) {}

  // `at`: of a "<". Nothing when it is text.
  std::optional<Tag> read(std::size_t at);

  // The position behind what begins at the "<", or none without an end.
  std::optional<std::size_t> endOfComment(std::size_t at);
  std::optional<std::size_t> endOfDeclaration(std::size_t at);

  // Where the end tag of an element begins whose content holds no other of its kind.
  std::optional<std::size_t> endTag(const Tag& tag);
  // Behind the end tag; behind the tag itself when nobody closes it.
  std::size_t pastElement(const Tag& tag);
  // The same where elements of its kind may stand within it.
  std::size_t pastNested(const Tag& tag);

 private:
  std::size_t find(const std::string& what, std::size_t from);

  std::string_view html_;
  std::set<std::string> missing_;
  int unclosed_ = 0;
};

}  // namespace tarv::web
