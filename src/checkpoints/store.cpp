/*
 * Keeps a private bare git repository for each pair of repository root and project folder, and
 * runs git on the project's files with that repository as GIT_DIR. prepare() finds the root,
 * derives the store's folder name from the paths and sets the store up once; git() then builds
 * each command line and environment from the same fields. The names below refs/tarv are read and
 * written directly as files, without git. A Store made from a TurnCheckpoint knows only root and
 * folder, which is enough for git() and the refs but leaves project() empty.
 */
#include "src/checkpoints/store.h"

#include <fmt/format.h>

#include "engine/base/digest/digest.h"
#include "engine/base/files/durable.h"
#include "engine/base/files/home.h"
#include "engine/base/files/paths.h"
#include "engine/base/git/git_config.h"
#include "engine/base/git/safe_git.h"
#include "engine/base/system/clock.h"
#include "engine/base/text/number.h"
#include "src/project/git.h"

namespace tarv::checkpoints {

namespace {

constexpr std::size_t most_output = 48 << 20;

// Becomes info/attributes of the store, which git ranks above any .gitattributes in the work tree,
// so contents are stored unconverted.
constexpr std::string_view attributes = "* -text -eol -ident -filter -working-tree-encoding\n";
// In an exclude file the last matching pattern wins, so the `!` lines must follow `.env.*`:
// .env.local stays out, .env.example is kept. The line break in front ends a last line of the
// repository's own file that has none.
constexpr std::string_view excludes =
    "\nnode_modules/\n.DS_Store\n.env\n.env.*\n!.env.example\n!.env.sample\n!.env.template\n.tarv-undo-*\n";
constexpr std::string_view excludes_without_repository =
    ".venv/\nvenv/\n__pycache__/\ntarget/\n.next/\n.zig-cache/\n";
// Appended to the config that git init wrote, where the later value of a key wins. With gc.auto at
// 0 git starts no collection of its own.
constexpr std::string_view settings =
    "[core]\n\tautocrlf = false\n\tsafecrlf = false\n\tsymlinks = true\n\tlongpaths = true\n"
    "\tfsmonitor = false\n\tlooseCompression = 1\n\thooksPath = /dev/null\n"
    "[gc]\n\tauto = 0\n[index]\n\tsparse = false\n";

std::unexpected<SkipReason> failed() {
  return std::unexpected(SkipReason::failed);
}

template <class T>
Kept<T> kept(Result<T> result) {
  if (!result) return failed();
  if constexpr (!std::is_void_v<T>) return std::move(*result);
  return Kept<T>();
}

// The user's whole home is no project, and neither is what keeps the checkpoints.
bool is_refused(const std::string& project) {
  // Links are resolved first, so that the comparison is between real folders. The stores are
  // compared both ways, whether the project holds them or lies inside them.
  const auto stores = fs::resolveMissingTail(stores_folder());
  const auto home = fs::realPath(env::homeDir().value_or("/"));
  return project == "/" || (home && paths::containsPath(project, *home)) ||
         (stores && (paths::containsPath(project, *stores) || paths::containsPath(*stores, project)));
}

// A folder that its repository ignores is a project of its own.
std::optional<git::RepositoryLocation> repository_of(const std::string& project) {
  auto found = git::discoverRepository(project);
  if (!found || !*found) return {};
  if ((*found)->root != project) {
    const auto git = project::Git::open(project);
    if (git && git->look({"check-ignore", "-q", "."})) return {};
  }
  return std::move(*found);
}

Result<fs::Folder> open_stores() {
  const auto home = TRY(HomeDir::open(env::homeDir().value_or(""), HomeDir::Access::own));
  return durable::openPrivateDir(home.folder, "checkpoints");
}

}  // namespace

Limit within_seconds(int seconds, CancelToken cancel) {
  constexpr std::int64_t second = 1000;
  return {clock::monotonicMs() + seconds * second, std::move(cancel)};
}

std::string new_turn_id() {
  static std::mutex mutex;
  static std::int64_t last = 0, count = 0;
  const std::lock_guard lock(mutex);
  // A clock that stands still or goes back still yields a new time within this process: two calls
  // in millisecond 1000 give 1000 and 1001. Padding to 13 digits makes the order of names the
  // order of times.
  last = std::max(clock::nowMs(), last + 1);
  return fmt::format("{:013}-{}-{}", last, native::ownPid(), count++);
}

std::uint64_t turn_time(std::string_view id) {
  // "1799999999999-4711-3" gives 1799999999999; text without a number in front gives 0.
  return text::parseNumber<std::uint64_t>(id.substr(0, id.find('-'))).value_or(0);
}

std::string stores_folder() {
  return resolveHomeFolder(env::homeDir().value_or(""), {"checkpoints"});
}

Kept<Store> Store::prepare(const std::string& folder, const CancelToken& cancel) {
  constexpr std::size_t name_length = 24;
  Store store;
  // Both are the same folder until a repository is found; then root_ moves up to its top and
  // project_ stays.
  store.root_ = store.project_ = TRY(kept(fs::realPathOfFolder(folder)));
  if (is_refused(store.project_)) return std::unexpected(SkipReason::home);
  if (const auto repository = repository_of(store.project_)) {
    store.root_ = repository->root;
    store.repository_ = repository->commonFolder;
    store.in_repository_ = true;
  }
  // A path can't hold a zero byte, so two different pairs can't run together into one text. The
  // flag gives a folder a new store once it becomes a repository itself, since both paths stay the
  // same then.
  const std::string whose =
      store.root_ + '\0' + store.project_ + '\0' + (store.in_repository_ ? "true" : "false");
  const std::string name = digest::sha256Hex(whose).substr(0, name_length);
  store.folder_ = paths::join({stores_folder(), name});
  const auto stores = TRY(kept(open_stores()));
  // set_up writes `ready` last, so a store without it was left half made and is built from
  // nothing.
  if (!fs::exists(fs::here, store.folder_ + "/ready")) {
    (void)fs::deleteTree(stores, name);  // what an interrupted set-up has left
    TRY(kept(durable::openPrivateDir(stores, name)));
    TRY(store.set_up(cancel));
  }
  // Done at each prepare, because the repository's info/exclude may have changed since.
  TRY(store.write_excludes());
  TRY(kept(fs::writeFile(fs::here, store.folder_ + "/used", "")));
  return store;
}

Kept<> Store::set_up(const CancelToken& cancel) const {
  const auto write = [&](const char* name, std::string_view text) {
    return kept(fs::writeFile(fs::here, folder_ + "/" + name, text));
  };
  // Must come first: git makes the config that is read and extended below.
  TRY(git({"init", "-q", "--bare", "--template=", "."}, within_seconds(5, cancel)));
  std::string config = TRY(kept(fs::readFile(fs::here, folder_ + "/config"))) + std::string(settings);
  if (in_repository_) {
    const auto theirs = gitConfig::loadOwn({root_, repository_, repository_});
    // Only a literal true or false is copied, so no other text from the project reaches the
    // store's config.
    const GitConfigEntry* ignore_case = theirs.find("core", "ignorecase");
    const std::string value = ignore_case ? ignore_case->value.value_or("") : "";
    if (value == "true" || value == "false") config += "[core]\n\tignorecase = " + value + "\n";
    // What the repository holds already is not kept twice.
    const GitConfigEntry* format = theirs.find("extensions", "objectformat");
    // The store uses SHA-1 names, so it can borrow objects only from a repository that does too.
    // Without the entry that is git's default.
    if (!format || format->value == "sha1") {
      TRY(kept(fs::makePathRecursive(folder_ + "/objects/info")));
      TRY(write("objects/info/alternates", repository_ + "/objects\n"));
    }
  }
  TRY(write("config", config));
  TRY(kept(fs::makePathRecursive(folder_ + "/info")));
  TRY(write("info/attributes", attributes));
  // Must stay the last write: prepare() takes this file as the sign of a finished store.
  return write("ready", "");
}

Kept<> Store::write_excludes() const {
  std::string text;
  // GIT_DIR points to the store, so git doesn't look at the repository's own info/exclude. Its
  // lines are copied in front, where the store's patterns outrank them.
  if (in_repository_) text = fs::readFile(fs::here, repository_ + "/info/exclude").value_or("");
  text += excludes;
  if (!in_repository_) text += excludes_without_repository;
  return kept(fs::writeFile(fs::here, folder_ + "/info/exclude", text));
}

// Settings given by -c outrank the config files. Literal pathspecs make a file called `a*` mean
// just that file.
std::vector<std::string> Store::command(std::vector<std::string> arguments) const {
  // The work tree is somebody else's: nothing in it may name a program that git starts.
  arguments.insert(arguments.begin(), {"git", "--literal-pathspecs", "-c", "core.fsmonitor=false", "-c",
                                       "core.hooksPath=/dev/null"});
  return arguments;
}

env::Map Store::environment() const {
  env::Map variables = git::childEnvironment();
  if (const auto path = env::get("PATH")) variables["PATH"] = *path;
  variables["GIT_DIR"] = folder_;
  // write_ref and names treat refs as plain files, and borrowed objects need SHA-1 names, so a
  // user's own defaults for either must not shape the store.
  variables["GIT_DEFAULT_REF_FORMAT"] = "files";
  variables["GIT_DEFAULT_HASH"] = "sha1";
  return variables;
}

Kept<std::string> Store::git(std::vector<std::string> arguments, const Limit& limit,
                             std::string input) const {
  using Kind = git::RunFailure::Kind;
  env::Map variables = environment();
  // Looked up before the start, so that a missing git is told from a git that failed.
  if (!native::findProgram("git", variables["PATH"])) return std::unexpected(SkipReason::no_git);
  // `arguments` must not be empty. init runs in the store's folder and gets no work tree; other
  // commands get the root as theirs.
  const bool makes_store = arguments.front() == "init";
  if (!makes_store) variables["GIT_WORK_TREE"] = root_;
  auto done =
      git::runChecked(command(std::move(arguments)), makes_store ? folder_ : root_, std::move(variables),
                      {limit.deadline, most_output, limit.cancel}, std::move(input));
  if (done) return std::move(done->output);
  // A git that was stopped can leave index.lock behind, and later commands that write the index
  // would refuse to run.
  switch (done.error().kind) {
    case Kind::timedOut:
    case Kind::cancelled:
      (void)fs::deleteFile(fs::here, folder_ + "/index.lock");  // it was ended in the middle
      return std::unexpected(SkipReason::slow);
    case Kind::outputTooLarge:
      return std::unexpected(SkipReason::too_large);
    default:
      return failed();
  }
}

std::string Store::project_path() const {
  // With root /a and project /a/sub this is `sub`; for the root itself it is `.`, so git gets no
  // empty path.
  const std::string path = paths::relative(root_, project_);
  return path.empty() ? "." : path;
}

std::string Store::ref_path(std::string_view name) const {
  return paths::join({folder_, "refs/tarv", name});
}

// A loose ref is a file with the object's name and a line break, so this needs no git process. The
// file is replaced atomically; names below open/ go without the flush to the disk.
Kept<> Store::write_ref(const std::string& name, std::string_view object) const {
  const std::string path = ref_path(name);
  const std::string above(*paths::parent(path));
  TRY(kept(fs::makePathRecursive(above)));
  const auto folder = TRY(kept(fs::openDir(fs::here, above)));
  const bool lasts = !name.starts_with("open/");  // a prompt waits for those
  return kept(
      durable::writeFileAtomic(folder, paths::name(path), std::string(object) + "\n", {.flush = lasts}));
}

// Removes a whole folder too: `turn/<id>` takes every name kept for that turn with it.
void Store::delete_ref(const std::string& name) const {
  (void)fs::deleteTree(fs::here, ref_path(name));
}

bool Store::is_damaged(const std::string& name) const {
  const auto info = fs::statPath(fs::here, ref_path(name));
  return info && info->isFile() && info->size == 0;
}

bool Store::has_turn(const std::string& id) const {
  const auto info = fs::statPath(fs::here, ref_path("turn/" + id));
  // An empty id would make the path the folder of all turns, which may well exist.
  return !id.empty() && info && info->isFolder();
}

std::vector<std::string> Store::names(const char* kind) const {
  std::vector<std::string> names;
  const auto folder = fs::openDir(fs::here, ref_path(kind));
  const auto entries = folder ? fs::list(*folder) : fail(folder.error());
  if (!entries) return names;
  for (const fs::Entry& entry : *entries) names.push_back(entry.name);
  return names;
}

}  // namespace tarv::checkpoints
