/*
 * Builds the catalog of skills by going through a list of root folders in a fixed order and taking
 * their direct subfolders that hold a SKILL.md. One scan object serves all roots and remembers the
 * files it has met, so a skill reachable in several ways is listed where it was met first. Entries
 * of an earlier catalog are taken over when their file is unchanged. What can't be read becomes a
 * diagnostic and the search goes on.
 */
#include "engine/skills/discovery.h"

#include <unordered_map>
#include <unordered_set>

#include "engine/base/files/home.h"
#include "engine/base/files/paths.h"
#include "engine/base/git/git.h"
#include "engine/base/system/env.h"
#include "engine/base/system/trace.h"
#include "engine/base/text/escape.h"
#include "engine/config/settings/mods_switch.h"
#include "engine/skills/skill_files.h"

namespace tarv::skills {
namespace {

using Kind = SkillRootKind;
using Cause = SkillDiagnostic::Cause;

struct Place {
  std::string_view folder;
  Kind kind;
};
// Searched in this order in each folder of the work. An earlier place wins when two lead to the
// same file.
constexpr Place inWorkspace[] = {
    {".tarv/skills", Kind::workspaceTarv},         {"skills", Kind::workspaceShared},
    {".opencode/skills", Kind::workspaceOpencode}, {".codex/skills", Kind::workspaceCodex},
    {".claude/skills", Kind::workspaceClaude},     {".agents/skills", Kind::workspaceAgents},
    {".claw/skills", Kind::workspaceClaw},
};
// Searched after the program's own folder and the mods, which `buildRoots` adds without an
// authority.
constexpr Place inHome[] = {
    {".config/opencode/skills", Kind::globalOpencode},
    {".codex/skills", Kind::globalCodex},
    {".claude/skills", Kind::globalClaude},
    {".agents/skills", Kind::globalAgents},
    {".claw/skills", Kind::globalClaw},
};

// Links are resolved because the home is compared with workspace paths, which have none. If that
// fails, the path is used as it is set.
std::string realHome() {
  const auto home = env::homeDir();
  return home ? fs::realPath(*home).value_or(*home) : "";
}

// The workspace and the folders above it that belong to the same work: those below the user's home, else
// those of the repository.
std::vector<std::string> foldersOfWork(std::string_view workspace, std::string_view home) {
  // Without a repository `last` stays the workspace, and the loop ends after that one folder.
  std::string last(workspace);
  const bool belowHome = paths::containsPath(home, workspace);
  if (!belowHome) {
    const auto repository = git::discoverRepository(workspace);
    if (repository && *repository) last = (*repository)->root;
  }
  std::vector<std::string> folders;
  // Nearest folder first, the home itself left out. With the home /h/u, the workspace
  // /h/u/work/app gives that folder and /h/u/work. Outside the home, /srv/repo/app in a repository
  // at /srv/repo gives /srv/repo/app and /srv/repo.
  for (std::optional<std::string_view> folder = workspace; folder && folder != home;
       folder = paths::parent(*folder)) {
    folders.emplace_back(*folder);
    if (!belowHome && folder == last) break;
  }
  return folders;
}

std::vector<SkillRoot> buildRoots(const SkillPlaces& places, const std::string& home,
                                  const mods::PinnedSet& mods) {
  std::vector<SkillRoot> roots;
  // A path that comes up twice keeps its first place, kind and authority.
  const auto add = [&](SkillRoot root) {
    if (std::ranges::find(roots, root.path, &SkillRoot::path) == roots.end())
      roots.push_back(std::move(root));
  };
  if (!places.workspace.empty()) {
    for (const std::string& folder : foldersOfWork(places.workspace, home)) {
      // The authority is the folder of the work, not the skills folder, so a link may lead to a
      // skill elsewhere in the same project.
      for (const Place& place : inWorkspace) add({paths::join({folder, place.folder}), place.kind, folder});
    }
  }
  // No authority for this root and the mods: links in them are not followed.
  add({resolveHomeFolder(home, {"skills"}), Kind::globalTarv, {}});
  for (auto& folder : mods::contentFolders(mods, "skills")) add({std::move(folder.path), Kind::mod, {}});
  for (const Place& place : inHome) add({paths::join({home, place.folder}), place.kind, home});
  return roots;
}

class Scan {
 public:
  Scan(const SkillPlaces& places, const SkillCatalog& before) : places_(places) {
    // Keys and values point into `before`, which must live as long as the scan.
    for (const SkillEntry& skill : before.entries) known_.emplace(skill.path, &skill);
  }

  void scan(const SkillRoot& root) {
    const auto info = fs::statPath(fs::here, root.path);
    // Most places don't exist for most users, so a missing one is no diagnostic. Other errors go
    // on to the open below, which reports them.
    if (!info && info.error() == Error::FileNotFound) return;
    const auto folder = root.authority.empty()
                            ? fs::open(fs::here, root.path, {.folder = true, .followLinks = false})
                            : openWithinAuthority(root.path, root.authority, places_.linkFolders);
    const auto entries = folder ? fs::list(*folder) : fail(folder.error());
    if (!entries) {
      found_.diagnostics.push_back({root.path, root.kind, true});
      return;
    }
    for (const fs::Entry& entry : *entries) {
      const bool link = entry.kind == fs::FileKind::link;
      // In a root without authority a link is passed over without a diagnostic.
      if (entry.kind == fs::FileKind::folder || (link && !root.authority.empty()))
        scanCandidate(root, *folder, entry.name, link);
    }
  }

  SkillCatalog take() { return std::move(found_); }

 private:
  void scanCandidate(const SkillRoot& root, const fs::Folder& rootFolder, const std::string& name,
                     bool link) {
    std::string path = paths::join({root.path, name});
    // Gives the path away, so each caller returns at once.
    const auto skip = [&](Cause cause, FrontmatterCause metadata = {}) {
      found_.diagnostics.push_back({std::move(path), root.kind, false, cause, metadata});
    };
    // A link is opened anew each time, because it may lead elsewhere by now.
    if (!link && takeKnown(root, rootFolder, name, path)) return;
    fs::Folder linked;
    if (link) {
      auto folder = openWithinAuthority(path, root.authority, places_.linkFolders);
      if (!folder) return skip(Cause::linkedCandidateUnavailable);
      linked = std::move(*folder);
    }
    const auto file = link ? openSkillMd(linked) : openSkillMd(rootFolder, name);
    // A subfolder without a SKILL.md is simply no skill.
    if (!file && file.error() == Error::FileNotFound) return;
    // The same skill may be reached again, by a link or from another root.
    if (file && !seen_.insert(file->info.id).second) return;
    auto front = file ? readFrontmatter(*file) : fail(file.error());
    if (!front) return skip(Cause::unreadable);
    DeclaredName declared = declaredName(*front, name);
    // Comes before the general case, since an oversized front matter is told as a cause of its
    // own.
    if (declared.problem == FrontmatterCause::frontmatterTooLong) return skip(Cause::oversized);
    if (declared.problem) return skip(Cause::invalidMetadata, *declared.problem);
    // The last three values come from the opened file; the next `discover` compares them to see a
    // change.
    found_.entries.push_back({std::move(declared.name), std::move(front->description), std::move(path),
                              root.authority, root.kind, file->info.id, file->info.size,
                              file->info.changedNs});
  }

  // A skill that has not changed costs one look.
  bool takeKnown(const SkillRoot& root, const fs::Folder& rootFolder, const std::string& name,
                 const std::string& path) {
    // Only entries are known, not diagnostics, so a skill with a problem is read again in every
    // search.
    const auto known = known_.find(path);
    if (known == known_.end()) return false;
    const auto info = fs::statPath(rootFolder, name + "/SKILL.md");
    const SkillEntry& before = *known->second;
    // A replaced file shows in its id, an edited one in its size or change time.
    if (!info || info->id != before.fileId || info->size != before.fileSize ||
        info->changedNs != before.changedNs)
      return false;
    // Already listed or reported by another way: true tells the caller that nothing is left to do.
    if (!seen_.insert(info->id).second) return true;
    SkillEntry& skill = found_.entries.emplace_back(before);
    // The path may now be reached from a root of another kind, so these two come from the present
    // root and not from the old entry.
    skill.authority = root.authority;
    skill.rootKind = root.kind;
    return true;
  }

  const SkillPlaces& places_;
  std::unordered_map<std::string_view, const SkillEntry*> known_;
  SkillCatalog found_;
  // Shared by all roots; this makes the order of the roots decide which of two ways is kept.
  std::unordered_set<std::uint64_t> seen_;
};

std::string_view rootName(SkillRootKind kind) {
  // Indexed by the value of SkillRootKind: a new kind needs its name at the same position.
  constexpr std::string_view names[] = {"workspace_tarv",     "workspace_shared",
                                        "workspace_opencode", "workspace_codex",
                                        "workspace_claude",   "workspace_agents",
                                        "workspace_claw",     "global_tarv",
                                        "global_opencode",    "global_codex",
                                        "global_claude",      "global_agents",
                                        "global_claw",        "mod"};
  return names[static_cast<std::size_t>(kind)];
}

std::string causeText(const SkillDiagnostic& diagnostic) {
  switch (diagnostic.cause) {
    case Cause::invalidMetadata:
      return "kind=invalid_metadata cause=" + std::string(causeName(diagnostic.metadata));
    case Cause::linkedCandidateUnavailable:
      return "kind=io cause=linked_candidate_unavailable";
    case Cause::oversized:
      return "kind=io cause=oversized";
    case Cause::unreadable:
      break;
  }
  return "kind=io cause=unreadable";
}

}  // namespace

std::string globalSkillsFolder() {
  const std::string home = realHome();
  return home.empty() ? "" : resolveHomeFolder(home, {"skills"});
}

SkillCatalog discover(const SkillPlaces& places, const SkillCatalog& before) {
  const std::string home = realHome();
  // Without a home nothing is searched, the workspace included.
  if (home.empty()) return {};
  mods::PinnedSet mods;
  if (const auto folder = settings::modsInUse(home)) {
    auto set = mods::scanInstalled(*folder);
    if (set)
      mods = std::move(*set);
    else
      log::trace("skills", "mods_unavailable error={}", errorName(set.error()));
  }
  Scan scan(places, before);
  for (const SkillRoot& root : buildRoots(places, home, mods)) scan.scan(root);
  SkillCatalog found = scan.take();
  // Handed over after the scan, since the roots are built from it. The catalog then holds on to
  // the mods its entries lie in.
  found.mods = std::move(mods);
  return found;
}

void traceDiagnostics(std::string_view surface, std::span<const SkillDiagnostic> diagnostics) {
  if (diagnostics.empty() || !log::scopeEnabled("skills")) return;
  for (const SkillDiagnostic& one : diagnostics) {
    std::string path;
    // A folder name may hold quotes or line ends; escaped, it can't break the line. `path_bytes`
    // is the length before escaping.
    text::writeEscapedQuoted(path, one.path);
    log::trace("skills", "discovery_diagnostic surface={} source={} scope={} {} path=\"{}\" path_bytes={}",
               surface, rootName(one.rootKind), one.root ? "root" : "candidate", causeText(one), path,
               one.path.size());
  }
}

}  // namespace tarv::skills
