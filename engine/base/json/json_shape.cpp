/*
 * Parses a text and describes it by kinds and sizes alone, so that neither names nor contents
 * reach the output. previewShape() deals with empty and invalid texts itself and hands the root to
 * writeShape(), which calls itself for the members of objects down to a fixed depth.
 */
#include "engine/base/json/json_shape.h"

#include <fmt/format.h>

#include "engine/base/json/json_document.h"

namespace tarv::json {
namespace {

constexpr std::size_t shownValues = 6;
constexpr int shownDepth = 2;

void writeShape(std::string& out, Field value, int depth) {
  constexpr std::string_view plain[] = {"<null>", "<bool>", "<number>"};
  const auto write = [&]<class... T>(fmt::format_string<T...> format, T&&... arguments) {
    fmt::format_to(std::back_inserter(out), format, std::forward<T>(arguments)...);
  };
  if (const auto text = value.text()) return write("<string_bytes={}>", text->size());
  if (value.is(Kind::array)) return write("<array_len={}>", value.size());
  if (!value.is(Kind::object)) {
    // Strings, arrays and objects have returned or are excluded by now, so what is neither null
    // nor boolean is a number.
    out += plain[value.is(Kind::null) ? 0 : value.is(Kind::boolean) ? 1 : 2];
    return;
  }
  write("<object_fields={}", value.size());
  // The root has depth 0 and its members 1, so an object at depth 2 shows its count without its
  // values.
  if (depth < shownDepth && value.size() > 0) {
    out += " values=[";
    std::size_t shown = 0;
    for (const auto [name, member] : value.members()) {
      if (shown > 0) out += ',';
      // The seventh member becomes "..." behind the comma already written, and ends the list.
      if (shown++ == shownValues) {
        out += "...";
        break;
      }
      writeShape(out, member, depth + 1);
    }
    out += ']';
  }
  out += '>';
}

}  // namespace

std::string previewShape(std::string_view text) {
  if (text.empty()) return "<empty>";
  Document document;
  const auto parsed = document.parse(text);
  if (!parsed) return fmt::format("<invalid-json bytes={}>", text.size());
  std::string shape;
  writeShape(shape, *parsed, 0);
  return shape;
}

}  // namespace tarv::json
