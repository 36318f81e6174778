/*
 * Keeps the lists of known and hidden projects in the preferences, and leads paths inside a
 * worktree back to their project. Folders are compared by their normalized spelling, and stored
 * entries are normalized again when read, so differently written paths still meet. Remembering a
 * folder first asks the worktree registry, so the project is stored and not its worktree. The
 * registry is a copy of the preferences at the time of loading and doesn't follow later changes.
 */
#include "src/project/folders.h"

#include "engine/base/files/files.h"
#include "engine/base/text/text.h"
#include "native/paths.h"
#include "src/store/db.h"
#include "src/ui/unicode.h"

namespace tarv::project {
namespace {

std::string given_name(std::string_view path) {
  const auto names = db::get_pref("project_names");
  if (!names || !names->object()) return {};
  // The exact spelling is tried first; only if it fails is each stored key normalized and
  // compared.
  if (const std::string* name = json::stringMember(*names, path)) return *name;
  for (const json::Member& member : *names->object()) {
    if (member.value.string() && normalize_path(member.key) == normalize_path(path))
      return *member.value.string();
  }
  return {};
}

// `key` must be normalized already. Entries that aren't text go too, and a value that is no list
// becomes an empty one, so callers can append right after.
void erase_folder(json::Value& list, std::string_view key) {
  if (!list.array()) list = json::Array();
  std::erase_if(*list.array(), [&](const json::Value& item) {
    return !item.string() || normalize_path(*item.string()) == key;
  });
}

}  // namespace

// Empty or blank input stays empty, which callers take as "no folder" and stop.
std::string normalize_path(std::string_view path) {
  path = ui::trim_white_space(path);
  return path.empty() ? std::string() : paths::resolve({path});
}

std::string project_display_name(std::string_view path) {
  const std::string given = given_name(path);
  // A name of blanks counts as none. Where the path has no last part either, the path itself is
  // shown.
  if (!ui::trim_white_space(given).empty()) return given;
  const std::string_view name = paths::name(path);
  return std::string(name.empty() ? path : name);
}

void remember_project(std::string_view path) {
  const std::string project = worktrees::Registry::load().project_root_for(path);
  const std::string key = normalize_path(project);
  // The root of the file system is never remembered as a project.
  if (key.empty() || key == "/") return;
  (void)db::change_pref("known_projects", [project, key](json::Value& list) {
    if (!list.array()) list = json::Array();
    const bool known = std::ranges::any_of(*list.array(), [&](const json::Value& item) {
      return item.string() && normalize_path(*item.string()) == key;
    });
    // A new project goes to the front, while a known one keeps its place and its stored spelling.
    // It becomes the last folder in both cases.
    if (!known) list.array()->insert(list.array()->begin(), project);
  });
  (void)db::set_pref("last_cwd", project);
}

void forget_project(std::string_view path) {
  const std::string key = normalize_path(path);
  if (key.empty()) return;
  (void)db::change_pref("known_projects", [key](json::Value& list) { erase_folder(list, key); });
  // The last folder is cleared as well if it is the forgotten one, or it would still be named
  // there.
  if (normalize_path(db::preferences().text("last_cwd").value_or("")) == key)
    (void)db::set_pref("last_cwd", nullptr);
}

void set_project_hidden(std::string_view path, bool hidden) {
  const std::string key = normalize_path(path);
  if (key.empty()) return;
  // Hiding also forgets the project; showing it again doesn't put it back among the known ones.
  if (hidden) forget_project(path);
  (void)db::change_pref("hidden_projects", [key, hidden](json::Value& list) {
    // Erased in both cases: this is all that showing needs, and when hiding it keeps the folder
    // from standing there twice.
    erase_folder(list, key);
    if (hidden) list.array()->push_back(key);
  });
}

std::vector<std::string> hidden_projects() {
  std::vector<std::string> keys;
  for (const std::string& path : db::pref_list("hidden_projects")) {
    std::string key = normalize_path(path);
    // Two stored spellings of one folder give one key; the first keeps its place.
    if (!key.empty() && std::ranges::find(keys, key) == keys.end()) keys.push_back(std::move(key));
  }
  return keys;
}

bool is_project_hidden(std::string_view path) {
  const std::string key = normalize_path(path);
  return !key.empty() && std::ranges::count(hidden_projects(), key) > 0;
}

}  // namespace tarv::project

namespace tarv::worktrees {

Registry Registry::load() {
  Registry registry;
  const auto stored = db::get_pref("worktrees");
  if (!stored || !stored->array()) return registry;
  for (const json::Value& item : *stored->array()) {
    const auto text = [&](std::string_view key) { return std::string(json::textMember(item, key)); };
    const auto flag = [&](std::string_view key) {
      const json::Value* value = item.find(key);
      // A flag that is missing or no boolean counts as false.
      return value && value->boolean().value_or(false);
    };
    const json::Value* created = item.find("created");
    Worktree worktree{.project = text("project"),
                      .repo = text("repo"),
                      .root = text("root"),
                      .cwd = text("cwd"),
                      .branch = text("branch"),
                      .base = text("base"),
                      .created = created ? created->unsignedInteger().value_or(0) : 0,
                      .merged = flag("merged"),
                      .removed = flag("removed")};
    // Lookups compare the root and answer with the project, so an entry without either is of no
    // use.
    if (!worktree.project.empty() && !worktree.root.empty())
      registry.worktrees_.push_back(std::move(worktree));
  }
  return registry;
}

// The pointer is into this registry and ends with it. Where several roots hold the path, the first
// stored wins. Removed worktrees are found too, so their old paths still lead to the project.
const Worktree* Registry::lookup(std::string_view path) const {
  if (worktrees_.empty()) return nullptr;
  const std::string key = project::normalize_path(path);
  const auto found = std::ranges::find_if(worktrees_, [&](const Worktree& worktree) {
    return paths::containsPath(project::normalize_path(worktree.root), key);
  });
  return found == worktrees_.end() ? nullptr : &*found;
}

std::string Registry::project_root_for(std::string_view path) const {
  const Worktree* worktree = lookup(path);
  return worktree ? worktree->project : std::string(path);
}

std::string Registry::folder_to_open(std::string_view path) const {
  const Worktree* worktree = lookup(path);
  if (!worktree) return std::string(path);
  const auto root = fs::statTarget(fs::here, worktree->root);
  // The path is kept only while the worktree isn't marked as removed and its root is still a
  // folder on disk. If the root was deleted by hand, the project opens instead, even without the
  // mark.
  return !worktree->removed && root && root->isFolder() ? std::string(path) : worktree->project;
}

}  // namespace tarv::worktrees
