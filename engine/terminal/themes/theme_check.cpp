/*
 * Reads the files of a named theme and reports what is wrong in them, then turns that into
 * messages for the theme setting. Both checks go through reportOn, which keeps the problems and
 * the mode of a file but drops its colours. The message that refuses a value follows chooseTheme,
 * while the warning after saving looks at both files of a dark and light pair.
 */
#include "engine/terminal/themes/theme_check.h"

#include <fmt/format.h>

#include "engine/base/files/paths.h"
#include "engine/base/text/display_text.h"

namespace tarv::terminal {
namespace {

ThemeReport reportOn(const ThemeFolder& folder, std::string_view name) {
  ThemeFile file = readThemeFile(folder, name);
  ThemeReport report{
      .path = shownPath(folder, name), .mod = folder.mod, .problems = std::move(file.problems)};
  if (file.theme) {
    report.light = file.theme->isLight;
  } else if (!hasErrors(report.problems)) {
    // A failure is given only when no problem explains it, so that a file with errors isn't
    // reported twice.
    report.failure = file.failure;
  }
  return report;
}

bool namesTheme(std::string_view value) {
  const auto parsed = values::parseTheme(value);
  return parsed && parsed->kind == ThemeValue::Kind::named;
}

}  // namespace

ThemeCheck checkTheme(const ThemeSources& sources, std::string_view name) {
  const auto [source, folder] = sources.find(name);
  ThemeCheck check{.source = source};
  if (source != ThemeSource::file && source != ThemeSource::mod) return check;
  check.files.push_back(reportOn(folder, name));
  // At most one of the two modes gives a name: for ocean-dark it is true, which gives ocean-light.
  for (const bool light : {true, false}) {
    const auto other = counterpart(name, light);
    if (!other) continue;
    ThemeReport report = reportOn(folder, *other);
    // A theme needs no counterpart, so a missing one is no finding.
    if (report.failure != ThemeFailure::missingFile) check.files.push_back(std::move(report));
  }
  return check;
}

ThemeReport checkThemeFile(std::string_view path) {
  const std::string file = paths::resolve({fs::realPath(".").value_or("/"), path});
  const std::size_t slash = file.rfind('/');
  std::string_view name = std::string_view(file).substr(slash + 1);
  if (name.ends_with(".json")) name.remove_suffix(5);
  // The empty mod makes the file count as the user's own, so links are followed.
  return reportOn({file.substr(0, slash), {}}, name);
}

std::optional<std::string> refuseTheme(std::string_view value) {
  if (!namesTheme(value)) return {};
  const ThemeSources sources;
  const ChosenTheme chosen = chooseTheme(sources, value, false);
  const std::string shown = text::sanitized(value);
  if (chosen.source == ThemeSource::none)
    return fmt::format("invalid value for theme: {} (use {})", shown, acceptedThemes(sources.list()));
  // A light theme without a dark form passes here: chooseTheme then gives neither a theme nor a
  // failure.
  if (!chosen.failure) return {};
  return fmt::format(
      "invalid value for theme: {} ({}; tarv theme check {} says where, or use another theme)", shown,
      failureLine(chosen.name, chosen.folder.mod, *chosen.failure, problemSummary(chosen.problems)), value);
}

std::optional<std::string> warnOfTheme(std::string_view value) {
  if (!namesTheme(value)) return {};
  const ThemeCheck check = checkTheme(ThemeSources(), value);
  std::ptrdiff_t ignored = 0;
  for (const ThemeReport& file : check.files) {
    // The first file that doesn't load decides the message; ignored keys are told only when all
    // files load.
    if (!file.loads()) {
      return fmt::format(
          "{0} is saved, but {1} does not load, so a terminal in its mode shows tarv's own colors · "
          "tarv theme check {0} says where",
          value, text::sanitized(file.path));
    }
    ignored += std::ranges::count(file.problems, ThemeIssue::unknownKey, &ThemeProblem::issue);
  }
  if (ignored == 0) return {};
  return fmt::format("{0} loads, but tarv ignores {1} of its keys · tarv theme check {0} names them", value,
                     ignored);
}

}  // namespace tarv::terminal
