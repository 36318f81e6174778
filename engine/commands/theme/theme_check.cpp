/*
 * Checks a theme by name or path and reports what is wrong with it, as text or JSON. check sorts
 * the target into an Outcome, with judge counting the problems where there are files to read, and
 * one of the two writers then prints that Outcome. The listing, suggestion and wording helpers at
 * the end are shared: `tarv theme show` prints its problems with the same limit and phrases.
 */
#include "engine/terminal/themes/theme_check.h"

#include <fmt/format.h>

#include "engine/base/json/json.h"
#include "engine/base/text/display_text.h"
#include "engine/commands/theme/theme_actions.h"

namespace tarv::theme_cli {
namespace {

using terminal::ThemeIssue;
using terminal::ThemeProblem;
using terminal::ThemeReport;

// What a check found. word is the fixed term for JSON and decides the exit status; summary is the
// sentence for people.
struct Outcome {
  std::string_view word;  // "loads"
  std::string summary;
  std::vector<ThemeReport> files = {};
  std::size_t errors = 0, warnings = 0;

  // "broken", "missing" and "in_two_mods" are the words that make the command fail.
  bool isFine() const { return word == "loads" || word == "shipped" || word == "reserved"; }
  bool hasFiles() const { return !files.empty(); }
};

std::string count(std::size_t number, std::string_view noun) {
  return fmt::format("{} {}{}", number, noun, number == 1 ? "" : "s");
}

// Adds up the problems of all the files. A file's failure counts as one error on top of its listed
// ones: a failure with one error and two warnings gives "2 errors, 2 warnings". Warnings alone
// still leave the word at "loads".
Outcome judge(std::string_view name, std::vector<ThemeReport> files) {
  Outcome outcome;
  for (const ThemeReport& file : files) {
    const auto errors =
        static_cast<std::size_t>(std::ranges::count_if(file.problems, &ThemeProblem::isError));
    outcome.errors += errors + (file.failure ? 1 : 0);
    outcome.warnings += file.problems.size() - errors;
  }
  // Moved only after the loop, which still reads the files.
  outcome.files = std::move(files);
  if (outcome.errors > 0) {
    outcome.word = "broken";
    outcome.summary = fmt::format("{} does not load: {}, {}", name, count(outcome.errors, "error"),
                                  count(outcome.warnings, "warning"));
  } else {
    outcome.word = "loads";
    outcome.summary = fmt::format("{} loads", name);
    if (outcome.warnings > 0)
      outcome.summary += fmt::format(", with {} for keys tarv ignores", count(outcome.warnings, "warning"));
  }
  return outcome;
}

Outcome check(std::string_view target) {
  using terminal::ThemeSource;
  const std::string name = text::truncateWithEllipsis(target, 256);
  const auto value = values::parseTheme(target);
  // tarv's own values are sorted out before any lookup, so a theme file with such a name is
  // reached only by its path.
  if (value && value->kind != ThemeValue::Kind::named)
    return {"reserved", name + " is one of tarv's own theme values, with no file to check"};
  // A slash or a .json ending makes the target a path: "./night" and "night.json" are files, while
  // "night" is looked up among the known themes.
  if (target.contains('/') || target.ends_with(".json"))
    return judge(name, {terminal::checkThemeFile(target)});
  const terminal::ThemeSources sources;
  terminal::ThemeCheck found = terminal::checkTheme(sources, target);
  switch (found.source) {
    case ThemeSource::none:
      // There is no file to hang this error on, so it is counted by hand here; asJson later makes
      // a problem entry from the summary.
      return {
          .word = "missing",
          .summary = fmt::format("no theme is named {} · themes: {}", name, acceptedThemes(sources.list())),
          .errors = 1};
    case ThemeSource::twoMods:
      return {.word = "in_two_mods",
              .summary =
                  fmt::format("more than one enabled mod has {}, so neither loads · disable or remove one of "
                              "those mods",
                              name),
              .errors = 1};
    case ThemeSource::shipped:
      return {"shipped", name + " is a theme tarv ships, with no file to check"};
    case ThemeSource::file:
    case ThemeSource::mod:
      break;
  }
  return judge(name, std::move(found.files));
}

std::string_view modeOf(const ThemeReport& file) {
  return !file.light ? "" : *file.light ? "light" : "dark";
}

std::string asText(const Outcome& outcome) {
  std::string out;
  for (const ThemeReport& file : outcome.files) {
    out += text::sanitized(file.path);
    if (file.light) out.append(", ").append(modeOf(file));
    out += '\n';
    if (file.failure) out += fmt::format("  error    the file {}\n", terminal::failureMessage(*file.failure));
    const auto listed = listedProblems(file.problems);
    for (const ThemeProblem& problem : listed)
      out += fmt::format("  {}{}\n", problem.isError() ? "error    " : "warning  ", problemLine(problem));
    // listedProblems only ever removes entries, so the subtraction can't wrap below zero.
    if (const std::size_t more = file.problems.size() - listed.size())
      out += fmt::format("  and {} more\n", more);
  }
  return out + outcome.summary + "\n";
}

// Without a problem, as for a file that failed as a whole, the key, value and suggestion have
// nothing to show; the other fields come from the arguments.
void writeProblem(json::JsonWriter& writer, std::string_view file, std::string_view level,
                  std::string_view why, std::string_view issue, const ThemeProblem* problem = nullptr) {
  const auto shown = [](std::string_view text) { return text::truncateWithEllipsis(text, 256); };
  writer.beginObject()
      .textOrNull("file", text::sanitized(file))
      .textOrNull("key", problem ? shown(problem->key) : "")
      .member("level", level)
      .member("why", why)
      .member("issue", issue)
      .memberOrNull("value", problem && problem->value ? std::optional(shown(*problem->value)) : std::nullopt)
      .textOrNull("suggestion", problem ? suggestionFor(*problem) : "")
      .endObject();
}

std::string asJson(std::string_view target, const Outcome& outcome) {
  std::string out;
  json::JsonWriter writer(out);
  writer.beginObject()
      .member("kind", "theme_check")
      .member("target", text::truncateWithEllipsis(target, 256))
      .member("outcome", outcome.word)
      .member("summary", outcome.summary)
      .member("errors", outcome.errors)
      .member("warnings", outcome.warnings);
  writer.key("files").beginArray();
  for (const ThemeReport& file : outcome.files) {
    writer.beginObject()
        .member("file", text::sanitized(file.path))
        .textOrNull("mod", file.mod)
        .textOrNull("mode", modeOf(file))
        .member("left_out", file.problems.size() - listedProblems(file.problems).size())
        .endObject();
  }
  writer.endArray().key("problems").beginArray();
  // A missing name or one in two mods has an error but no file, and the loop below would leave the
  // problems array empty despite the count. isFine keeps shipped and reserved themes out, as they
  // have no files either.
  if (!outcome.isFine() && !outcome.hasFiles())
    writeProblem(writer, {}, "error", outcome.summary, outcome.word);
  for (const ThemeReport& file : outcome.files) {
    if (file.failure) {
      writeProblem(writer, file.path, "error",
                   fmt::format("the file {}", terminal::failureMessage(*file.failure)),
                   terminal::failureName(*file.failure));
    }
    // Goes through the same shortened list that left_out was counted from, so the entries and that
    // number add up.
    for (const ThemeProblem& problem : listedProblems(file.problems)) {
      const std::string_view message = terminal::issueMessage(problem.issue);
      // A problem without a key concerns the whole file, so its message is completed with "the
      // file".
      writeProblem(writer, file.path, problem.isError() ? "error" : "warning",
                   problem.key.empty() ? fmt::format("the file {}", message) : std::string(message),
                   terminal::issueName(problem.issue), &problem);
    }
  }
  writer.endArray().endObject();
  return out + "\n";
}

}  // namespace

// Errors take the 200 places first and warnings fill what is left, both in their old order. With
// 150 errors and 100 warnings, all the errors and the first 50 warnings stay; with 250 errors, no
// warning stays and the first 200 errors do.
std::vector<ThemeProblem> listedProblems(std::vector<ThemeProblem> problems) {
  constexpr std::size_t most = 200;
  if (problems.size() <= most) return problems;
  const auto errors = static_cast<std::size_t>(std::ranges::count_if(problems, &ThemeProblem::isError));
  std::size_t warnings = errors < most ? most - errors : 0;
  // warnings counts the places still free and goes down with each warning kept. It is tested for
  // zero before the decrement because it is unsigned and would wrap.
  std::erase_if(problems, [&](const ThemeProblem& problem) {
    return !problem.isError() && (warnings == 0 || warnings-- == 0);
  });
  // Cuts only when there are more errors than places; the min keeps resize from adding empty
  // problems.
  problems.resize(std::min(problems.size(), most));
  return problems;
}

// Compares only the last part of the key, with the names that may stand at that level: for
// "colors.tagg", "tagg" is held against the color slots.
std::string_view suggestionFor(const ThemeProblem& problem) {
  if (problem.issue != ThemeIssue::unknownKey) return {};
  const std::string_view key = problem.key;
  const std::size_t dot = key.rfind('.');
  args::DidYouMean meant(dot == key.npos ? key : key.substr(dot + 1));
  const auto offer = [&](std::initializer_list<std::string_view> names) {
    for (const std::string_view name : names) meant.offer(name);
  };
  if (dot == key.npos) {
    offer({"$schema", "type", "name", "background", "colors", "syntax"});
  } else if (const std::string_view parent = key.substr(0, dot); parent == "colors" || parent == "syntax") {
    // One table holds the slots of both sections. The test offers a slot only under its own
    // section, so that a suggestion isn't a key that belongs in the other one.
    for (std::size_t i = 0; i < terminal::TerminalTheme::slotCount; ++i) {
      if (isSyntax(static_cast<terminal::ThemeSlot>(i)) == (parent == "syntax"))
        meant.offer(terminal::slotTable()[i].key);
    }
    if (parent == "colors") offer({"foreground"});
  } else {
    // Any deeper key is taken for a field of one slot's style: in "syntax.word.bolt" the parent is
    // "syntax.word", and "bolt" is compared with these four.
    offer({"fg", "bg", "bold", "italic"});
  }
  return meant.best();
}

std::string problemLine(const ThemeProblem& problem) {
  const std::string_view message = terminal::issueMessage(problem.issue);
  // Without a key there is nothing to point at, and suggestionFor would have nothing to compare.
  if (problem.key.empty()) return fmt::format("the file {}", message);
  std::string line = text::truncateWithEllipsis(problem.key, 256);
  if (problem.value) line += fmt::format(" \"{}\"", text::truncateWithEllipsis(*problem.value, 256));
  line.append(" ").append(message);
  if (const std::string_view meant = suggestionFor(problem); !meant.empty())
    line += fmt::format("; did you mean {}?", meant);
  return line;
}

Result<int> checkTheme(const CommandCall& call, std::string_view target) {
  const Outcome outcome = check(target);
  TRY(call.out.write(commands::wantsJson(call) ? asJson(target, outcome) : asText(outcome)));
  // The status is the same for text and JSON, so scripts can rely on it in either form; a theme
  // with mere warnings succeeds.
  return outcome.isFine() ? commands::succeeded : commands::failed;
}

}  // namespace tarv::theme_cli
