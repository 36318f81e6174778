/*
 * Tells which theme is wished for, where that was said, what shows in the end and why the two may
 * differ. readWish takes the wish from the settings, find resolves it into a Shown, and asText or
 * asJson prints that without looking anything up again. A wished theme that can't be used isn't a
 * failure of the command: the report explains it and the status is still success.
 */
#include <fmt/format.h>

#include "engine/base/files/files.h"
#include "engine/base/files/paths.h"
#include "engine/base/json/json.h"
#include "engine/base/text/display_text.h"
#include "engine/commands/theme/theme_actions.h"
#include "engine/config/settings/settings_listing.h"
#include "engine/terminal/themes/terminal_mode.h"

namespace tarv::theme_cli {
namespace {

using terminal::ThemeSource;

std::string valueText(const ThemeValue& value) {
  // Indexed by the kind, so the words must stay in the order of the enumerators. named has no word
  // and must be caught before the lookup.
  constexpr std::string_view words[] = {"off", "tarv", "light", "dark"};
  return value.kind == ThemeValue::Kind::named ? value.name
                                               : std::string(words[static_cast<std::size_t>(value.kind)]);
}

// All that the writers need, resolved once by find.
struct Shown {
  Wish wish;
  // Empty when neither the theme value nor the terminal says which mode it is.
  std::optional<bool> lightTerminal;
  bool isPinned = false;  // the value says which mode
  // Filled only for a named theme; for tarv's own values it keeps its defaults, so its theme is
  // unset.
  terminal::ChosenTheme chosen;
  terminal::TerminalTheme theme;
  bool isNamed = false;

  // The theme is tested too, because source can name a file or a mod even when nothing could be
  // loaded from it.
  bool hasFile() const {
    return chosen.theme && (chosen.source == ThemeSource::file || chosen.source == ThemeSource::mod);
  }
};

Shown find(Wish wish) {
  using Kind = ThemeValue::Kind;
  Shown shown{.wish = std::move(wish), .lightTerminal = terminal::isLightTerminal()};
  // Refers to the wish inside shown; the parameter has been moved from and must not be read any
  // more.
  const ThemeValue& value = shown.wish.value;
  shown.isPinned = value.kind == Kind::light || value.kind == Kind::dark;
  // A pinned value overrides what was detected, so "light" shows light colors even on a dark
  // terminal.
  if (shown.isPinned) shown.lightTerminal = value.kind == Kind::light;
  // An unknown terminal counts as dark here, while lightTerminal stays empty so that the report
  // can say so.
  const bool light = shown.lightTerminal.value_or(false);
  shown.isNamed = value.kind == Kind::named;
  if (shown.isNamed) shown.chosen = terminal::chooseTheme(terminal::ThemeSources(), value.name, light);
  // A named theme that could not be chosen ends at the base theme of that mode, just as tarv's own
  // values other than "off" do.
  shown.theme = shown.chosen.theme        ? *shown.chosen.theme
                : value.kind == Kind::off ? terminal::colorlessTheme()
                                          : terminal::baseTheme(light);
  return shown;
}

// Why the theme that is wished for does not show; empty when it does.
std::string fallbackLine(const Shown& shown) {
  if (!shown.isNamed || shown.chosen.theme) return {};
  const std::string name = text::sanitized(shown.wish.value.name);
  const bool fromEnvironment = shown.wish.origin == "env";
  const std::string_view subject = fromEnvironment ? "TARV_THEME" : "settings.json";
  const std::string_view unset = "unset TARV_THEME, or set it to a theme /theme lists";
  // Three cases are told apart in turn: no such theme, a theme without the needed mode, and a
  // theme that failed to load.
  if (shown.chosen.source == ThemeSource::none) {
    return fmt::format("{} names {}, which this tarv doesn't have, so tarv uses its own colors · {}", subject,
                       name,
                       fromEnvironment ? unset : "pick one with /theme, or run tarv config set theme tarv");
  }
  // A source without a failure means that the theme was found but has nothing for this mode, so no
  // file needs fixing and no advice is given.
  if (!shown.chosen.failure) {
    return fmt::format("{} has no {} theme, so tarv uses its own colors", name,
                       shown.lightTerminal.value_or(false) ? "light" : "dark");
  }
  const bool twoMods = shown.chosen.failure == terminal::ThemeFailure::inTwoMods;
  // With two mods in conflict there is no file to fix, so the advice is to choose something else.
  // Otherwise fixing comes first, and the way out depends on whether the variable or the settings
  // made the choice.
  const std::string_view advice = twoMods && fromEnvironment ? unset
                                  : twoMods                  ? "pick another with /theme"
                                  : fromEnvironment          ? "fix the file, or unset TARV_THEME"
                                                             : "fix the file, or pick another with /theme";
  // The first failure check above guarantees that failure is set here.
  return fmt::format("{} names {}, but {}, so tarv uses its own colors · {}", subject, name,
                     failureLine(shown.chosen.name, shown.chosen.folder.mod, *shown.chosen.failure,
                                 problemSummary(shown.chosen.problems)),
                     advice);
}

std::string_view originText(std::string_view origin) {
  if (origin == "env") return "from TARV_THEME";
  if (origin == "global") return "from settings.json";
  return origin == "workspace" ? "from this workspace in settings.json" : "the default";
}

std::string asText(const Shown& shown) {
  std::string out =
      fmt::format("theme     {}, {}\n", text::truncateWithEllipsis(valueText(shown.wish.value), 128),
                  originText(shown.wish.origin));
  out += fmt::format("shows     {}", text::truncateWithEllipsis(shown.theme.name, 128));
  if (shown.hasFile()) {
    const auto& [path, mod] = shown.chosen.folder;
    // A theme of one's own is shown by its path, one from a mod by the mod's name.
    out += mod.empty() ? ", " + text::sanitized(shownPath(shown.chosen.folder, shown.chosen.name))
                       : ", from mod " + text::sanitized(mod);
  }
  out += fmt::format("\nmode      {}", shown.theme.isLight ? "light" : "dark");
  if (shown.theme.background) out += ", with background " + terminal::hexColor(*shown.theme.background);
  out += "\nterminal  ";
  if (shown.lightTerminal) {
    out += fmt::format("{}, {}\n", *shown.lightTerminal ? "light" : "dark",
                       shown.isPinned ? "fixed by the theme value" : "from COLORFGBG");
  } else {
    out += "unknown: nothing says whether it is light or dark, so tarv shows dark colors\n";
  }
  // A theme that merely lacks the mode is a note; a missing or failed one is a problem.
  if (const std::string line = fallbackLine(shown); !line.empty()) {
    out += fmt::format(
        "{}{}\n",
        shown.chosen.failure || shown.chosen.source == ThemeSource::none ? "problem   " : "note      ", line);
  }
  // Printed even when the theme shows, since a theme that loads can still carry warnings.
  const auto listed = listedProblems(shown.chosen.problems);
  for (const terminal::ThemeProblem& problem : listed)
    out += fmt::format("{}{}\n", problem.isError() ? "problem   " : "note      ", problemLine(problem));
  if (const std::size_t more = shown.chosen.problems.size() - listed.size())
    out += fmt::format("note      and {} more\n", more);
  return out;
}

std::string asJson(const Shown& shown) {
  // "none" covers every named theme that doesn't show, also one whose file was found but failed;
  // chosen.source alone would name that file's source.
  const std::string_view source = !shown.isNamed       ? "reserved"
                                  : shown.chosen.theme ? terminal::sourceName(shown.chosen.source)
                                                       : "none";
  const auto& [path, mod] = shown.chosen.folder;
  const auto& background = shown.theme.background;
  std::string out;
  json::JsonWriter writer(out);
  writer.beginObject()
      .member("kind", "theme")
      .member("value", text::sanitized(valueText(shown.wish.value)))
      .member("origin", shown.wish.origin);
  if (shown.wish.origin == "env") writer.member("variable", "TARV_THEME");
  writer.member("shown", text::sanitized(shown.theme.name))
      .member("source", source)
      .textOrNull("file", shown.hasFile() && mod.empty()
                              ? text::sanitized(shownPath(shown.chosen.folder, shown.chosen.name))
                              : "")
      .textOrNull("mod", shown.hasFile() ? mod : "")
      .member("mode", shown.theme.isLight ? "light" : "dark")
      .textOrNull("background", background ? terminal::hexColor(*background) : "")
      .textOrNull("terminal_mode", !shown.lightTerminal   ? ""
                                   : *shown.lightTerminal ? "light"
                                                          : "dark")
      .member("terminal_mode_from", shown.isPinned        ? "pin"
                                    : shown.lightTerminal ? "colorfgbg"
                                                          : "unknown")
      .member("left_out", shown.chosen.problems.size() - listedProblems(shown.chosen.problems).size())
      .endObject();
  return out + "\n";
}

}  // namespace

std::expected<Wish, UnreadableSettings> readWish() {
  // The workspace is judged from the resolved current folder, or from the root when that can't be
  // resolved.
  const auto listing = settings::collectListing(fs::realPath(".").value_or("/"), settings::ListScope::all);
  if (!listing) return std::unexpected(listing.error());
  Wish wish;
  // Each usable entry replaces the one before, so the last in the listing wins and the result
  // rests on the listing's order. With "light" from the global settings followed by "dark" from
  // the environment, the wish is "dark" from "env".
  for (const SettingsEntry& entry : listing->entries) {
    const std::string* text = entry.value.string();
    const auto value = entry.path == "theme" && text ? values::parseTheme(*text) : std::nullopt;
    // A theme entry that isn't text or doesn't parse is passed over, leaving an earlier wish or
    // the default in force.
    if (!value) continue;
    using enum SettingsEntry::Source;
    // Any source other than the environment and the workspace is reported as "global".
    wish = {*value, entry.source == environment ? "env" : entry.source == workspace ? "workspace" : "global"};
  }
  return wish;
}

Result<int> showTheme(const CommandCall& call, const Wish& wish) {
  const Shown shown = find(wish);
  TRY(call.out.write(commands::wantsJson(call) ? asJson(shown) : asText(shown)));
  return commands::succeeded;
}

}  // namespace tarv::theme_cli
