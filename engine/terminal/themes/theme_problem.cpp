/*
 * Gives each ThemeIssue its short name and its message, and condenses a list of problems into one
 * line. The messages are written to follow a key, so problemSummary only has to join the key, the
 * offending value and the message. Whether a problem counts as an error is left to
 * ThemeProblem::isError.
 */
#include "engine/terminal/themes/theme_problem.h"

#include <fmt/format.h>

#include "engine/base/text/utf8.h"

namespace tarv::terminal {
namespace {

struct IssueText {
  std::string_view name, message;
};
// Indexed by the value of ThemeIssue: a new issue needs its row at the same position.
constexpr IssueText issues[] = {
    {"not_json", "is not valid JSON"},
    {"not_an_object", "is not a JSON object"},
    {"bad_type", "must be \"dark\" or \"light\""},
    {"bad_name", "must be a string that is not empty"},
    {"colors_not_an_object", "must be an object of slots"},
    {"syntax_not_an_object", "must be an object of code slots, or false"},
    {"not_a_color", "is not a color: use \"#RGB\", \"#RRGGBB\", or {\"fg\", \"bg\", \"bold\", \"italic\"}"},
    {"color_has_alpha", "has an alpha part, which tarv's own format does not take"},
    {"style_needs_color", "needs \"fg\" or \"bg\""},
    {"bad_style_field", "must be a color for fg and bg, and true or false for bold and italic"},
    {"color_only", "takes one color and no other style"},
    {"not_a_plain_color", "is not a color: use \"#RGB\" or \"#RRGGBB\""},
    {"unknown_key", "is not a key tarv reads, so tarv ignores it"},
};

}  // namespace

std::string_view issueName(ThemeIssue issue) {
  return issues[static_cast<std::size_t>(issue)].name;
}

std::string_view issueMessage(ThemeIssue issue) {
  return issues[static_cast<std::size_t>(issue)].message;
}

std::string problemSummary(const std::vector<ThemeProblem>& problems) {
  // Errors without a key concern the whole file and are passed over, as are warnings; if nothing
  // is left the summary is empty.
  const auto first = std::ranges::find_if(
      problems, [](const ThemeProblem& problem) { return problem.isError() && !problem.key.empty(); });
  if (first == problems.end()) return {};
  const std::string value = first->value ? fmt::format(" \"{}\"", *first->value) : "";
  // For a type of "blue" this gives: type "blue" must be "dark" or "light".
  return std::string(
      utf8::prefix(fmt::format("{}{} {}", first->key, value, issueMessage(first->issue)), 200));
}

bool hasErrors(const std::vector<ThemeProblem>& problems) {
  return std::ranges::any_of(problems, &ThemeProblem::isError);
}

}  // namespace tarv::terminal
