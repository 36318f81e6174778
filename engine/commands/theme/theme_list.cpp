/*
 * Lists the themes that can be chosen, along with those that can't load and why. listThemes takes
 * the catalog, puts the working entries first and passes it to the text or the JSON writer. Both
 * mark an entry as current by comparing its name with the wished one, and neither marks an entry
 * that failed.
 */
#include <fmt/format.h>

#include "engine/base/json/json.h"
#include "engine/base/text/display_text.h"
#include "engine/base/text/text_width.h"
#include "engine/commands/theme/theme_actions.h"

namespace tarv::theme_cli {
namespace {

using terminal::ThemeEntry;
using terminal::ThemeSource;

std::string about(const ThemeEntry& entry) {
  if (entry.source == ThemeSource::shipped)
    return std::string(terminal::findShipped(entry.name)->description);
  const bool ofMod = entry.source == ThemeSource::mod;
  const std::string owner = ofMod ? fmt::format("mod {}", text::sanitized(entry.folder.mod)) : "your file";
  // Comes before the general failure text, which would name a single mod as the owner.
  if (entry.failure == terminal::ThemeFailure::inTwoMods) return "more than one mod has it";
  if (entry.failure)
    return fmt::format("{}{} {}", owner, ofMod ? "'s file" : "", terminal::failureMessage(*entry.failure));
  // Needs light to be set: a file or mod entry without a failure must have a definite mode.
  return fmt::format("{}, {}", owner, *entry.light ? "light" : "dark");
}

std::string listAsText(const std::vector<ThemeEntry>& entries, std::string_view current) {
  constexpr std::size_t widest = 32;
  std::size_t column = 0;
  for (const ThemeEntry& entry : entries)
    column = std::max(column, text::displayWidth(text::sanitized(entry.name)));
  // A few very long names must not push all the descriptions to the right, so the column stops at
  // 32 plus a gap of two.
  column = std::min(column, widest) + 2;
  std::string out;
  for (const ThemeEntry& entry : entries) {
    const std::string name = text::sanitized(entry.name);
    const std::size_t width = text::displayWidth(name);
    // With the column at 12, a name 6 wide gets 6 spaces. A name 40 wide doesn't fit the limit of
    // 34 and gets just two; without that branch the unsigned subtraction would wrap to a huge
    // padding.
    out += fmt::format("{} {}{}{}\n", entry.name == current && !entry.failure ? '*' : ' ', name,
                       std::string(width + 2 > column ? 2 : column - width, ' '),
                       text::collapseToOneLine(about(entry), 240));
  }
  return out;
}

// Unlike about, this must cope with an unset mode, which means that the theme has both.
std::string_view modeOf(const ThemeEntry& entry) {
  if (entry.failure) return {};
  return !entry.light ? "both" : *entry.light ? "light" : "dark";
}

std::string listAsJson(const std::vector<ThemeEntry>& entries, std::string_view current, bool capped) {
  std::string out;
  json::JsonWriter writer(out);
  writer.beginObject().member("kind", "theme_list").member("count", entries.size()).member("capped", capped);
  writer.key("themes").beginArray();
  for (const ThemeEntry& entry : entries) {
    const bool ofUser = entry.source == ThemeSource::file;
    const auto problem =
        entry.failure ? std::optional(terminal::failureLine(entry.name, entry.folder.mod, *entry.failure))
                      : std::nullopt;
    writer.beginObject()
        .member("name", text::sanitized(entry.name))
        .member("source", terminal::sourceName(entry.source))
        .textOrNull("mode", modeOf(entry))
        .member("about", about(entry))
        .textOrNull("file", ofUser ? text::sanitized(terminal::shownPath(entry.folder, entry.name)) : "")
        .textOrNull("mod", entry.folder.mod)
        .memberOrNull("problem", problem)
        .member("current", entry.name == current && !entry.failure)
        .endObject();
  }
  writer.endArray().endObject();
  return out + "\n";
}

}  // namespace

Result<int> listThemes(const CommandCall& call, const Wish& wish) {
  terminal::ThemeSources::Catalog catalog = terminal::ThemeSources().list();
  // The partition is stable, so the catalog's order holds within the working themes and within the
  // failed ones.
  std::ranges::stable_partition(catalog.entries, [](const ThemeEntry& entry) { return !entry.failure; });
  const std::string& current = wish.value.name;
  if (commands::wantsJson(call)) {
    TRY(call.out.write(listAsJson(catalog.entries, current, catalog.capped)));
    return commands::succeeded;
  }
  std::string out = listAsText(catalog.entries, current);
  // The text form says in words what JSON gives as "capped".
  if (catalog.capped) {
    out += fmt::format("tarv lists at most {} files from each themes folder, so some files are left out\n",
                       terminal::ThemeSources::mostListed);
  }
  TRY(call.out.write(out));
  return commands::succeeded;
}

}  // namespace tarv::theme_cli
