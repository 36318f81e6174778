/*
 * Keeps skills as plain folders, each with a SKILL.md, and works out its answers from the disk at
 * every call, with no cache to refresh. Folders come in two ways: copied whole from a place that
 * the user names, or written from the shipped assets. A marker file tells the two apart, and so
 * decides which ones a later version may overwrite. Names and descriptions come from the front
 * matter by way of one small line parser, which also supplies the version of shipped skills.
 */
#include "src/system/skills.h"

#include <fmt/format.h>

#include "engine/base/files/copy_folder.h"
#include "engine/base/files/home.h"
#include "engine/base/files/paths.h"
#include "engine/base/system/clock.h"
#include "engine/base/system/env.h"
#include "engine/base/text/text.h"
#include "engine/skills/discovery.h"
#include "src/ui/unicode.h"

namespace tarv {
namespace {

std::string home_path(std::initializer_list<std::string_view> parts) {
  return resolveHomeFolder(env::homeDir().value_or(""), parts);
}

// Links are left out: a skill is what lies in its folder.
Result<> copy_skill(const std::string& source, const std::string& target) {
  TRY(fs::makePathRecursive(target));
  return fs::copyFolder(TRY(fs::openDir(fs::here, source)), TRY(fs::openDir(fs::here, target)),
                        {.skips = fs::isNoFile});
}

}  // namespace

namespace user_skills {

std::vector<InstalledSkill> list_skills() {
  std::vector<InstalledSkill> skills;
  const std::string all = home_path({"skills"});
  const auto folder = fs::openDir(fs::here, all);
  // A folder that can't be opened passes its error on here, so a home without `skills` ends in an
  // empty list.
  const auto entries = folder ? fs::list(*folder) : fail(folder.error());
  if (!entries) return skills;
  for (const fs::Entry& entry : *entries) {
    const auto text = fs::readFile(*folder, entry.name + "/SKILL.md");
    // The check for a leading dot also hides an import under way, such as `.review.import`.
    if (!text || entry.name.starts_with('.') || fs::exists(*folder, entry.name + "/.tarv-bundled")) continue;
    skills.push_back({.name = front_matter_field(*text, "name").value_or(entry.name),
                      .description = front_matter_field(*text, "description").value_or(""),
                      .path = paths::join({all, entry.name})});
  }
  std::ranges::stable_sort(skills, {}, &InstalledSkill::name);
  return skills;
}

std::vector<InstalledSkill> skills_in(const std::string& folder) {
  std::vector<InstalledSkill> out;
  const std::string workspace = fs::realPathOfFolder(folder).value_or("/");
  for (skills::SkillEntry& found : skills::discover({.workspace = workspace}).entries) {
    // The first skill of a name wins, so the order in which they are discovered decides which one
    // hides the others.
    if (std::ranges::find(out, found.name, &InstalledSkill::name) == out.end())
      out.push_back({std::move(found.name), std::move(found.description), std::move(found.path)});
  }
  return out;
}

void install_builtin(const std::string& assets) {
  const auto shipped = fs::openDir(fs::here, assets + "/skills");
  const auto entries = shipped ? fs::list(*shipped) : fail(shipped.error());
  if (!entries) return;
  for (const fs::Entry& entry : *entries) {
    const auto text = fs::readFile(*shipped, entry.name + "/SKILL.md");
    const auto version = text ? front_matter_field(*text, "version") : std::nullopt;
    if (!version) continue;
    const std::string target = home_path({"skills", entry.name});
    const std::string skill = target + "/SKILL.md", marker = target + "/.tarv-managed-version";
    const auto installed = fs::readFile(fs::here, marker, {.limit = 100});
    // A folder without the marker is the user's own and is left alone, even when a shipped skill
    // has its name.
    if (fs::exists(fs::here, target) && !fs::exists(fs::here, marker)) continue;
    // The marker holds "1.0\n", hence the trim. With the same version an edited SKILL.md stays;
    // any other version, even a lower one, writes it anew.
    if (installed && text::trim(*installed) == *version && fs::exists(fs::here, skill)) continue;
    // The marker last: it says that the skill is whole.
    if (fs::makePathRecursive(target) && fs::writeFile(fs::here, skill, *text))
      (void)fs::writeFile(fs::here, marker, *version + "\n");
  }
}

Outcome<std::string> import_skill_folder(std::string_view source) {
  const std::string from = paths::resolve({source});
  const auto description = fs::statTarget(fs::here, from + "/SKILL.md");
  if (!description || !description->isFile()) return told("That folder has no SKILL.md");
  const std::string name(paths::name(from));
  if (name.empty()) return told("Bad folder");
  const std::string target = home_path({"skills", name});
  if (fs::exists(fs::here, target))
    return told(i18n::tr_args("A skill named {name} is already installed", {{"name", name}}));
  // Whole or not at all.
  const std::string unfinished = home_path({"skills", "." + name + ".import"});
  (void)fs::deleteTree(fs::here, unfinished);
  // The copy is made beside the target, so that one rename can then bring it in. Until then the
  // target's name doesn't exist, and a failed copy is deleted below.
  auto done = copy_skill(from, unfinished);
  if (done) done = fs::renameEntry(fs::here, unfinished, fs::here, target);
  if (done) return name;
  (void)fs::deleteTree(fs::here, unfinished);
  return told(done.error());
}

// The colon must follow the key at once: "name" doesn't match `names:`. The first match wins, and
// `name: "Review"` gives Review. A key with nothing behind it gives an empty string, not nullopt.
std::optional<std::string> front_matter_field(std::string_view text, std::string_view key) {
  constexpr int most_lines = 30;
  for (int i = 0; i < most_lines && !text.empty(); ++i) {
    std::string_view line = text::next(text, '\n');
    if (!line.starts_with(key) || !line.substr(key.size()).starts_with(':')) continue;
    return std::string(text::trim(ui::trim_white_space(line.substr(key.size() + 1)), "\""));
  }
  return {};
}

}  // namespace user_skills

Outcome<> move_to_trash(std::string_view path) {
  const std::string trash = home_path({"trash"});
  auto done = fs::makePathRecursive(trash);
  if (done) {
    // The time in milliseconds keeps apart things of the same name that are removed one after the
    // other.
    done = fs::renameEntry(fs::here, path, fs::here,
                           fmt::format("{}/{}.{}", trash, paths::name(path), clock::nowMs()));
  }
  return done ? Outcome<>() : told(done.error());
}

}  // namespace tarv
