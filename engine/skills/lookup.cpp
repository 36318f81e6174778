/*
 * Prepares discovered skills for the model and turns what the model sends back into entries again.
 * Copies and unnameable folders are dropped first; locations for the rest carry a hash of the
 * parent folder, and findSkills recomputes that hash for each entry to recognise one. The roots,
 * locations and ambiguity text are derived on each call, with no state kept between calls. The
 * views and pointers returned refer to the entries passed in, so the catalog has to outlive them.
 */
#include "engine/skills/lookup.h"

#include <fmt/format.h>

#include <unordered_map>
#include <unordered_set>

#include "engine/base/digest/wyhash.h"
#include "engine/base/system/trace.h"
#include "engine/base/text/escape.h"
#include "engine/base/text/text.h"
#include "engine/base/text/url.h"
#include "engine/base/text/utf8.h"
#include "native/paths.h"

namespace tarv::skills {
namespace {

std::string_view rootOf(const SkillEntry& skill) {
  return paths::parent(skill.path).value_or("/");
}

std::string number(std::string_view root) {
  return fmt::format("{:016x}", digest::wyhash(root));
}

}  // namespace

SkillCatalog forModel(SkillCatalog found) {
  std::unordered_set<std::string> known;
  std::erase_if(found.entries, [&](const SkillEntry& skill) {
    // Tested before the set is touched, so a dropped entry doesn't use up its name and description
    // for a later one that is valid.
    if (!text::isValidUtf8(skill.path)) {
      found.diagnostics.push_back({text::toValidUtf8(skill.path), skill.rootKind, false,
                                   SkillDiagnostic::Cause::invalidMetadata, FrontmatterCause::invalidUtf8});
      return true;
    }
    // The zero byte keeps the parts apart: without it, name "a" with description "bc" would equal
    // name "ab" with "c". The first of several copies stays.
    if (known.insert(skill.name + '\0' + skill.description).second) return false;
    log::trace(
        "skills",
        "catalog omitted identical copy name=\"{}\" path=\"{}\": an earlier copy with the same name and "
        "description is listed",
        skill.name, skill.path);
    return true;
  });
  return found;
}

std::vector<std::string_view> rootsOf(std::span<const SkillEntry> entries) {
  std::vector<std::string_view> roots;
  for (const SkillEntry& skill : entries) {
    if (std::ranges::find(roots, rootOf(skill)) == roots.end()) roots.push_back(rootOf(skill));
  }
  return roots;
}

std::string locationOf(const SkillEntry& skill, std::span<const std::string_view> roots) {
  const std::string_view root = rootOf(skill);
  // The place counts from 0: with roots /a and /b, a skill in /b gets ":1/". The caller's list
  // should come from rootsOf over the same entries; a root that isn't in it gets the list's size.
  std::string out = fmt::format("skill:{}:{}/", number(root), std::ranges::find(roots, root) - roots.begin());
  url::percentEncode(out, paths::name(skill.path));
  return out;
}

std::vector<std::string> openAsNames(std::span<const SkillEntry> entries) {
  std::unordered_map<std::string_view, int> count;
  for (const SkillEntry& skill : entries) ++count[skill.name];
  std::vector<std::string> names(entries.size());
  // As many different names as entries means that none repeats, so no folder needs hashing.
  if (count.size() == entries.size()) return names;
  const auto roots = rootsOf(entries);
  for (std::size_t i = 0; i < entries.size(); ++i) {
    if (count[entries[i].name] > 1) names[i] = locationOf(entries[i], roots);
  }
  return names;
}

std::vector<const SkillEntry*> findSkills(std::span<const SkillEntry> entries, std::string_view target) {
  std::vector<const SkillEntry*> found;
  if (target.starts_with("skill:")) {
    // The place in the list of roots may have changed; the number tells which folder is meant.
    std::string_view rest = target.substr(6);
    // For "skill:0f:1/my%20skill" this takes "0f", the next step drops "1", and "my%20skill" is
    // left to decode.
    const std::string_view root = text::next(rest, ':');
    text::next(rest, '/');
    const std::string folder = url::percentDecode(rest);
    for (const SkillEntry& skill : entries) {
      if (paths::name(skill.path) == folder && number(rootOf(skill)) == root) return {&skill};
    }
  }
  for (const SkillEntry& skill : entries) {
    // A path that fits exactly wins over the names gathered before it. Names must match in case
    // too.
    if (skill.path == target) return {&skill};
    if (skill.name == target) found.push_back(&skill);
  }
  return found;
}

std::string ambiguousText(std::span<const SkillEntry* const> found, std::string_view name,
                          std::size_t budget) {
  const auto omitted = [&](std::size_t count) {
    return fmt::format(
        "; {} additional advertised location{} omitted by the {}-byte tool-result limit. Refresh available "
        "skills and retry with an advertised name and location.",
        count, count == 1 ? "" : "s", budget);
  };
  std::string text = fmt::format(
      "Skill \"{}\" is ambiguous. Retry with the name and one advertised location: ", xml::escaped(name));
  for (std::size_t i = 0; i < found.size(); ++i) {
    const std::string place = fmt::format("{}\"{}\"", i > 0 ? ", " : "", xml::escaped(found[i]->path));
    const std::size_t left = found.size() - i - 1;
    // Room is kept for the sentence about those that would still be left, or for the final full
    // stop. So when place i doesn't fit, the sentence for left + 1 does: the round before had
    // reserved it.
    if (text.size() + place.size() + (left > 0 ? omitted(left).size() : 1) > budget) {
      if (i > 0) return text + omitted(left + 1);
      return fmt::format(
          "Requested skill name is ambiguous; all {} advertised locations were omitted by the {}-byte "
          "tool-result limit. Refresh available skills and retry with an advertised name and location.",
          found.size(), budget);
    }
    text += place;
  }
  return text + '.';
}

}  // namespace tarv::skills
