/*
 * Reads NAME.json from a folder of themes and puts into words why that failed. readThemeFile hands
 * the text to parseTheme and narrows each outcome to a theme or one ThemeFailure, keeping the
 * problems in both cases. shownPath and failureLine then name the file in messages.
 */
#include "engine/terminal/themes/theme_file.h"

#include <fmt/format.h>

#include "engine/base/files/home.h"
#include "engine/base/system/env.h"
#include "engine/base/text/display_text.h"
#include "engine/config/values/theme_value.h"
#include "engine/terminal/themes/terminal_mode.h"

namespace tarv::terminal {
namespace {

constexpr std::size_t largestFile = 1u << 20;

struct FailureText {
  std::string_view name, message;
};
// Indexed by the value of ThemeFailure, so the rows must stay in the order of the enum.
constexpr FailureText failures[] = {
    {"not_json", "is not valid JSON"},
    {"not_a_theme", "is not a theme tarv can read"},
    {"too_large", "is over 1 MB"},
    {"not_a_file", "is not a file"},
    {"unreadable", "can't be read"},
    {"dangling_link", "links to a file that is gone"},
    {"in_two_mods", "is in more than one mod"},
    {"reserved_name", "has a name tarv keeps for its own values"},
    {"bad_name", "has a name /theme can't take"},
    {"missing_file", "is not there"},
};

ThemeFailure failureOf(Error error, const fs::Folder& folder, const std::string& file) {
  switch (error) {
    case Error::SymLinkLoop:
    case Error::DurablePathUnsafe:
    case Error::IsDir:
      return ThemeFailure::notAFile;
    case Error::FileNotFound:
    case Error::NotDir:
      // If the folder still has an entry of that name, it is a link whose target wasn't found.
      return fs::statPath(folder, file) ? ThemeFailure::danglingLink : ThemeFailure::missingFile;
    case Error::StreamTooLong:
      return ThemeFailure::tooLarge;
    default:
      return ThemeFailure::unreadable;
  }
}

}  // namespace

std::string_view failureName(ThemeFailure failure) {
  return failures[static_cast<std::size_t>(failure)].name;
}

std::string_view failureMessage(ThemeFailure failure) {
  return failures[static_cast<std::size_t>(failure)].message;
}

ThemeFile readThemeFile(const ThemeFolder& place, std::string_view name) {
  const auto folder = fs::openDir(fs::here, place.path);
  // An empty ThemeFile already says missingFile, its default failure.
  if (!folder) return {};
  const std::string file = std::string(name) + ".json";
  const auto text = fs::readFile(*folder, file, {.limit = largestFile, .followLinks = place.mod.empty()});
  if (!text) return {.theme = {}, .failure = failureOf(text.error(), *folder, file), .problems = {}};
  ParsedTheme parsed = parseTheme(*text, hasTrueColor());
  ThemeFile read{.theme = std::move(parsed.theme), .problems = std::move(parsed.problems)};
  if (!read.theme) {
    // Text that didn't parse has notJson as its first problem; JSON with any other error is
    // notATheme.
    const bool json = read.problems.empty() || read.problems[0].issue != ThemeIssue::notJson;
    read.failure = json ? ThemeFailure::notATheme : ThemeFailure::notJson;
  } else if (read.theme->name == baseTheme(read.theme->isLight).name) {
    read.theme->name = name;
  }
  return read;
}

std::string shownPath(const ThemeFolder& folder, std::string_view name) {
  const std::string home = resolveHomeFolder(env::homeDir().value_or("/"));
  // The slash keeps a sibling out: with the home "/h/.tarv", "/h/.tarv/themes" matches and
  // "/h/.tarv2/themes" doesn't. Of the first, eight bytes are cut and "/themes" stays.
  const bool within = folder.path.starts_with(home + "/");
  return fmt::format("{}{}/{}.json", within ? home::homeWord() : "",
                     std::string_view(folder.path).substr(within ? home.size() : 0), name);
}

std::string failureLine(std::string_view name, std::string_view mod, ThemeFailure failure,
                        std::string_view summary) {
  // With two owners there is no single file to name.
  if (failure == ThemeFailure::inTwoMods) return "more than one mod has it";
  const std::string owner = mod.empty() ? fmt::format("{}/themes/", home::homeWord())
                                        : fmt::format("mod {}'s ", text::sanitized(mod));
  std::string line = fmt::format("{}{}.json {}", owner, text::sanitized(name), failureMessage(failure));
  if (!summary.empty()) line += fmt::format(" ({})", text::truncateWithEllipsis(summary, 160));
  return line;
}

}  // namespace tarv::terminal
