/*
 * Splits a model's answer into title and body. parseDraft trims it, removes a code fence around
 * the whole, cleans the first line of Markdown marks and takes the rest as body. The helpers
 * return views into the answer; the finished Draft owns its text.
 */
#include "engine/commands/pr_draft.h"

#include <algorithm>

#include "engine/base/text/text.h"

namespace tarv::github {
namespace {

// Models often put the whole draft into a code block.
std::string_view withoutFence(std::string_view answer) {
  const std::size_t ticks = std::min(answer.find_first_not_of('`'), answer.size());
  const std::size_t first = answer.find('\n');
  const std::size_t last = answer.rfind('\n');
  // The last line must equal the opening backticks, so "```md" is closed by "```". With no line
  // break or just one, first equals last and the answer stays whole.
  if (ticks < 3 || first == last || answer.substr(last + 1) != answer.substr(0, ticks)) return answer;
  return text::trim(answer.substr(first, last - first));
}

// "## Title" and "**Title**" as "Title".
std::string_view plainTitle(std::string_view line) {
  line = text::trim(line);
  // "## T" is a heading, but "#T" and seven marks are not.
  const std::size_t marks = std::min(line.find_first_not_of('#'), line.size());
  const bool heading =
      marks >= 1 && marks <= 6 && (marks == line.size() || line[marks] == ' ' || line[marks] == '\t');
  if (heading) line = text::trim(line.substr(marks));
  // The first closing mark must end the line, so "**a** and **b**" keeps its marks.
  const bool bold = line.size() > 4 && line.starts_with("**") && line.find("**", 2) == line.size() - 2;
  return bold ? text::trim(line.substr(2, line.size() - 4)) : line;
}

bool saysSomething(std::string_view title) {
  // Bytes above ASCII count as text, so a title like "登录" passes without being decoded.
  return std::ranges::any_of(
      title, [](char c) { return text::isLetter(c) || text::isDigit(c) || static_cast<signed char>(c) < 0; });
}

}  // namespace

std::optional<Draft> parseDraft(std::string_view answer) {
  answer = withoutFence(text::trim(answer));
  const std::size_t end = answer.find('\n');
  // The answer is trimmed, so a line break in it has a body after it.
  if (end == answer.npos) return {};
  const std::string_view title = plainTitle(answer.substr(0, end));
  if (!saysSomething(title)) return {};
  return Draft{std::string(title), std::string(text::trim(answer.substr(end)))};
}

}  // namespace tarv::github
