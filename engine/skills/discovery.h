// Finds skills: folders with a SKILL.md, in the project, in the folders above it, in installed mods and in
// the user's home, where other agents keep theirs too.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <vector>

#include "engine/mods/installed.h"
#include "engine/skills/front_matter.h"

namespace tarv::skills {

// Where a skill was found, in the order of the search.
enum class SkillRootKind : std::uint8_t {
  workspaceTarv,
  workspaceShared,
  workspaceOpencode,
  workspaceCodex,
  workspaceClaude,
  workspaceAgents,
  workspaceClaw,
  globalTarv,
  globalOpencode,
  globalCodex,
  globalClaude,
  globalAgents,
  globalClaw,
  mod,
};

// A folder whose subfolders may be skills.
struct SkillRoot {
  std::string path;
  SkillRootKind kind = SkillRootKind::globalTarv;
  std::string authority;  // the folder that links in it may not lead out of; empty: no links at all
};

struct SkillEntry {
  std::string name;
  std::string description;  // may be empty
  std::string path;         // of its folder
  std::string authority;    // its root's
  SkillRootKind rootKind{};
  // Of its SKILL.md when it was read.
  std::uint64_t fileId = 0;
  std::uint64_t fileSize = 0;
  std::int64_t changedNs = 0;
};

struct SkillDiagnostic {
  enum class Cause : std::uint8_t { invalidMetadata, linkedCandidateUnavailable, unreadable, oversized };
  std::string path;
  SkillRootKind rootKind{};
  bool root = false;  // the whole root could not be read
  Cause cause = Cause::unreadable;
  FrontmatterCause metadata{};  // of invalidMetadata
};

struct SkillCatalog {
  std::vector<SkillEntry> entries;  // two may have the same name
  std::vector<SkillDiagnostic> diagnostics;
  mods::PinnedSet mods;  // that brought some of them: nobody deletes these as long as this lives
};

struct SkillPlaces {
  std::string_view workspace;                // absolute, without links
  std::span<const std::string> linkFolders;  // skill_symlink_authorities: links may lead into these, too
};
// One folder or skill that can't be read never keeps the others away. Reads no more of each skill than its
// front matter, and nothing of those that are as they were `before`.
SkillCatalog discover(const SkillPlaces& places, const SkillCatalog& before = {});

// Where the user's own skills are installed; empty without a home folder.
std::string globalSkillsFolder();

// One line for each in the trace, under the name of who looked.
void traceDiagnostics(std::string_view surface, std::span<const SkillDiagnostic> diagnostics);

}  // namespace tarv::skills
