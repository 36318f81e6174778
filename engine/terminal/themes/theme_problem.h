// What is wrong in a theme file.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace tarv::terminal {

enum class ThemeIssue : std::uint8_t {
  notJson,
  notAnObject,
  badType,
  badName,
  colorsNotAnObject,
  syntaxNotAnObject,
  notAColor,
  colorHasAlpha,
  styleNeedsColor,
  badStyleField,
  colorOnly,
  notAPlainColor,
  unknownKey,  // a warning: the theme loads without it
};
std::string_view issueName(ThemeIssue issue);     // "not_json"
std::string_view issueMessage(ThemeIssue issue);  // "is not valid JSON"

struct ThemeProblem {
  std::string key;  // "colors.tag.fg"; empty: the whole file
  ThemeIssue issue;
  std::optional<std::string> value = {};

  bool isError() const { return issue != ThemeIssue::unknownKey; }
};

// The first error that has a key, in 200 bytes at most.
std::string problemSummary(const std::vector<ThemeProblem>& problems);
bool hasErrors(const std::vector<ThemeProblem>& problems);

}  // namespace tarv::terminal
