/*
 * Puts the skills of a run into words for three readers: the toolbox menu, the prompt of a model
 * without the toolbox, and the user. The first two take a catalog that the caller has discovered
 * and put its warnings in front; the listing for the user discovers the skills anew at each call.
 * Apart from these, a shell command that installs skills is turned into a call of install_skill.
 */
#include "engine/run/run_skills.h"

#include <fmt/format.h>

#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"
#include "engine/skills/catalogue.h"
#include "engine/skills/install_source.h"
#include "engine/skills/lookup.h"
#include "engine/skills/warnings.h"

namespace tarv {

void listSkills(compaction::MenuContents& menu, const skills::SkillCatalog& skills,
                const ContextLimitTable& limits) {
  menu.prefix = skills::discoveryWarningTag(skills.diagnostics);
  // Worked out over all entries at once and matched to them by index, so the loop must keep their
  // order.
  std::vector<std::string> openAs = skills::openAsNames(skills.entries);
  std::size_t cut = 0;
  for (std::size_t i = 0; i < skills.entries.size(); ++i) {
    const skills::SkillEntry& skill = skills.entries[i];
    bool wasCut = false;
    menu.entries.push_back({.kind = compaction::MenuEntry::Kind::skill,
                            .name = skill.name,
                            .description = skills::limitedDescription(skill.description, limits, wasCut),
                            .openAs = std::move(openAs[i])});
    // Adds one for each shortened description, so that the note can give their number.
    cut += wasCut;
  }
  if (cut > 0) menu.note = skills::descriptionCutNote(cut, limits);
}

compaction::PreparedMenu skillsWithoutToolbox(const skills::SkillCatalog& skills,
                                              const ContextLimitTable& limits,
                                              std::optional<std::uint64_t> contextWindow,
                                              std::string_view workspace) {
  auto [text, notes] = skills::buildCatalogPrompt(skills.entries, limits, contextWindow, workspace);
  return {.text = skills::discoveryWarningTag(skills.diagnostics) + text,
          .warning = std::string(text::trim(notes))};
}

ToolCall installingSkills(const ToolCall& call) {
  // A cheap look at the raw text spares other shell calls the parsing. Arguments that don't parse,
  // or that have no command, leave the source empty below, and the call goes on unchanged.
  if (call.name != "shell" || !call.arguments.contains("skills")) return call;
  const auto arguments = json::parseObject(call.arguments);
  const std::string* command = arguments ? json::stringMember(*arguments, "command") : nullptr;
  const std::string_view source = command ? skills::installCommand(*command) : "";
  if (source.empty()) return call;
  // The copy keeps all else of the call; only name and arguments are replaced.
  ToolCall install = call;
  install.name = "install_skill";
  install.arguments = json::toText(json::Object{{"source", source}});
  return install;
}

std::string skillListing(const RunBase& run) {
  constexpr std::size_t longest = 110;
  const skills::SkillCatalog found =
      skills::discover({run.settings.workspace, run.settings.skillSymlinkAuthorities});
  std::vector<std::string_view> names;
  std::string out;
  for (const skills::SkillEntry& skill : found.entries) {
    // The first entry of a name wins; later ones are neither shown nor counted.
    if (std::ranges::find(names, skill.name) != names.end()) continue;
    names.push_back(skill.name);
    // Only the first line: "Reads PDFs\nUse it for forms" gives "Reads PDFs". Without a line
    // break, find returns npos and substr takes the whole.
    const std::string_view line = std::string_view(skill.description).substr(0, skill.description.find('\n'));
    out += fmt::format("${}  {}{}\n", skill.name, utf8::prefix(line, longest),
                       line.size() > longest ? "..." : "");
  }
  if (names.empty()) return "No skills are installed.\n";
  return out + fmt::format("\n{} skills\n", names.size());
}

}  // namespace tarv
