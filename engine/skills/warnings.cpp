/*
 * Turns the diagnostics of a skill search into two texts: a tag that holds only counts, and a
 * sentence that names paths, causes and remedies. Both keep unread roots apart from skipped
 * candidates, since a root hides an unknown number of skills while a candidate stands for itself.
 * An empty list gives an empty text in both.
 */
#include "engine/skills/warnings.h"

#include <fmt/format.h>

#include "engine/base/system/trace.h"
#include "engine/base/text/escape.h"

namespace tarv::skills {
namespace {

constexpr std::size_t mostDescribed = 4;
constexpr std::size_t longestPath = 4096;

std::string quotedPath(std::string_view path) {
  std::string out = "\"";
  // A result above the limit is taken as the sign that the path was cut, and the dots before the
  // closing quote show it.
  const std::size_t whole = xml::writeEscapedWithin(out, path, longestPath);
  return out += whole > longestPath ? "...\"" : "\"";
}

std::string whySkipped(const SkillDiagnostic& skipped) {
  using Cause = SkillDiagnostic::Cause;
  switch (skipped.cause) {
    case Cause::invalidMetadata:
      return fmt::format(
          "its metadata is invalid ({}); use one safe name and an optional inline description or a >, >-, or "
          "| "
          "block, then reload skills",
          causeName(skipped.metadata));
    case Cause::linkedCandidateUnavailable:
      return "its linked skill directory could not be resolved to an authorized readable directory; repair "
             "or "
             "remove the link, or authorize its external location, then reload skills";
    case Cause::oversized:
      return fmt::format(
          "its frontmatter exceeds the supported {}-byte metadata header; shorten the name/description "
          "header, "
          "then reload skills",
          longestFrontmatter);
    case Cause::unreadable:
      // Leads to the return below the switch, which so also serves a value that no case names.
      break;
  }
  return "SKILL.md is unreadable or not a regular file; fix the file type or access, then reload skills";
}

}  // namespace

std::string discoveryWarningTag(std::span<const SkillDiagnostic> diagnostics) {
  if (diagnostics.empty()) return {};
  // Five diagnostics, two of them roots, give 3 skipped candidates, 2 incomplete roots and
  // "unknown" for what is missing.
  const auto roots = std::ranges::count(diagnostics, true, &SkillDiagnostic::root);
  return fmt::format(
      "<skill_discovery_warning skipped_candidate_count=\"{}\" incomplete_root_count=\"{}\" "
      "missing_from_incomplete_roots=\"{}\" />\n",
      static_cast<std::ptrdiff_t>(diagnostics.size()) - roots, roots, roots > 0 ? "unknown" : "0");
}

std::string discoveryWarning(std::span<const SkillDiagnostic> diagnostics) {
  if (diagnostics.empty()) return {};
  std::string out = "skill discovery warning: ";
  // Keeps first() within the span. Of six diagnostics four are described and "2 additional
  // diagnostics omitted" follows.
  const std::size_t described = std::min(diagnostics.size(), mostDescribed);
  for (const SkillDiagnostic& one : diagnostics.first(described)) {
    // Compares addresses, so the loop has to go by reference: only the first element lies at
    // data() and gets no separator.
    if (&one != diagnostics.data()) out += "; ";
    if (one.root) {
      out += "inventory incomplete because root " + quotedPath(one.path) +
             " could not be read, so an unknown number of skills may be missing; fix access to the root and "
             "reload skills";
    } else {
      out += "candidate " + quotedPath(one.path) + " was skipped because " + whySkipped(one);
    }
  }
  if (const std::size_t more = diagnostics.size() - described; more > 0)
    out += fmt::format("; {} additional diagnostic{} omitted", more, more == 1 ? "" : "s");
  const std::string log = log::filePath();
  if (log.empty()) return out + "; relaunch with TARV_TRACE=1 to write a trace log";
  out += "; see \"";
  text::writeEscapedQuoted(out, log);
  return out + "\" for details";
}

}  // namespace tarv::skills
