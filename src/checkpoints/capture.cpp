/*
 * Finds out what a turn changed by staging the project twice and comparing the two trees. open()
 * keeps the first tree in before_; close() takes it out, and compare() stages again, filters the
 * differences and sorts out whose they are. give_up() puts a failure into before_ so that a late
 * look doesn't count. A ref under open/ names the first tree during the turn, and refs under turn/
 * name both trees once there are changes. Failures are remembered for the whole process, so that
 * open() can answer at once.
 */
#include "src/checkpoints/capture.h"

#include "engine/base/files/paths.h"
#include "engine/base/system/clock.h"
#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"
#include "native/threads.h"
#include "src/checkpoints/project_files.h"

namespace tarv::checkpoints {

namespace {

constexpr std::size_t most_changes = 5000;

// A project that can't be captured is left alone for ten minutes.
class RecentFailures {
 public:
  std::optional<SkipReason> find(const std::string& folder) {
    constexpr std::int64_t remembered_ms = 600'000;
    const std::lock_guard lock(mutex_);
    const auto found = failures_.find(folder);
    // An entry that has run out counts as none; it stays in the map until the next note() for its
    // folder.
    if (found == failures_.end() || clock::monotonicMs() - found->second.second >= remembered_ms) return {};
    return found->second.first;
  }
  template <class T>
  void note(const std::string& folder, const Kept<T>& outcome) {
    const std::lock_guard lock(mutex_);
    // A success clears what was noted before. Plain `failed` isn't remembered either, so the next
    // turn tries again.
    failures_.erase(folder);
    if (!outcome && outcome.error() != SkipReason::failed)
      failures_[folder] = {outcome.error(), clock::monotonicMs()};
  }

 private:
  std::mutex mutex_;
  std::map<std::string, std::pair<SkipReason, std::int64_t>> failures_;
};
RecentFailures& recent_failures() {
  static RecentFailures failures;
  return failures;
}

std::optional<FileState> state_of(std::string_view mode, std::string_view object) {
  // Git writes this mode on the side where there is no file: before an addition, after a deletion.
  if (mode == "000000") return {};
  return FileState{std::string(mode), std::string(object)};
}

// Reads what `git diff-tree --raw -z` prints: ":100644 100644 1f2e... 3d4c... M", then the path.
std::vector<CheckpointFile> read_changes(std::string_view output) {
  constexpr std::string_view submodule = "160000";
  std::vector<CheckpointFile> changes;
  while (!output.empty()) {
    // Header and path alternate, one path to a header. That holds because of --no-renames: a
    // rename would bring two paths and shift all that follow.
    std::string_view header = text::next(output, '\0');
    const std::string_view path = text::next(output, '\0');
    if (!header.empty()) header.remove_prefix(1);
    const std::string_view old_mode = text::next(header, ' '), new_mode = text::next(header, ' ');
    const std::string_view old_id = text::next(header, ' '), new_id = text::next(header, ' ');
    // A submodule's id names a commit, not a file's content, so there is nothing to put back.
    if (old_mode == submodule || new_mode == submodule || !text::isValidUtf8(path)) continue;
    changes.push_back({std::string(path), state_of(old_mode, old_id), state_of(new_mode, new_id)});
  }
  return changes;
}

// Paths as tools name them, as paths below the store's root.
std::set<std::string> below_root(const Store& store, const std::vector<std::string>& names) {
  std::set<std::string> out;
  for (const std::string& name : names) {
    const auto path = fs::resolveMissingTail(paths::resolve({store.project(), name}));
    // Names that lead outside the root are dropped here, so they count neither as edited nor as
    // left out.
    if (path && paths::containsPath(store.root(), *path)) out.insert(paths::relative(store.root(), *path));
  }
  return out;
}

// Files that were too large or unreadable at either look, and are not what they were.
std::uint64_t count_skipped(const StagedTree& before, const StagedTree& after, PathKinds& kinds) {
  // A file that has gone or become something else counts as changed too.
  const auto is_changed = [&](const auto& entry) {
    const PathKinds::Found now = kinds.look(entry.first);
    return now.kind != PathKinds::Found::file ||
           entry.second != FileStamp{now.info.size, now.info.modifiedNs};
  };
  // Entries that end in a slash are folders. What the first look had skipped already isn't new.
  const auto is_new = [&](const std::string& path) { return !path.ends_with('/') && !before.skips(path); };
  return static_cast<std::uint64_t>(std::ranges::count_if(before.stamps, is_changed) +
                                    std::ranges::count_if(after.skipped, is_new));
}

}  // namespace

void Capture::open(const std::string& folder, const CancelToken& cancel) {
  // Looking takes long and runs without the lock, so give_up() can come in between.
  Kept<Before> found = look(folder, cancel);
  has_looked_ = true;
  const std::lock_guard lock(mutex_);
  if (!before_) {
    before_ = std::move(found);
  } else if (found) {
    // give_up() was first, so this look is dropped. close() won't learn of its store, so the ref
    // has to go here.
    found->store.delete_ref("open/" + id_);
  }
}

void Capture::give_up() {
  const std::lock_guard lock(mutex_);
  // A look that was finished in time is kept.
  if (!before_) before_ = std::unexpected(SkipReason::slow);
}

Kept<Capture::Before> Capture::look(const std::string& folder, const CancelToken& cancel) const {
  if (const auto reason = recent_failures().find(folder)) return std::unexpected(*reason);
  // Wrapped in a lambda so that an early return by TRY still ends in note() below.
  const auto found = [&]() -> Kept<Before> {
    const Limit limit = within_seconds(30, cancel);
    Store store = TRY(Store::prepare(folder, cancel));
    // What the turn stops ignoring stood there before.
    Kept<std::set<std::string>> ignored;
    std::jthread listing = native::threadOrHere([&] { ignored = list_ignored(store, limit); });
    Kept<StagedTree> tree = stage(store, limit);
    // The thread writes to `ignored`, so it must have ended before anything reads it.
    if (listing.joinable()) listing.join();
    if (tree && !ignored) ignored = list_ignored(store, limit);  // the index may have been damaged until now
    if (!tree || !ignored) return std::unexpected(tree ? ignored.error() : tree.error());
    // Say the turn takes "build/" out of .gitignore: its files then appear in the second tree as
    // if new. Being among the skipped, they are recognised in compare() and dropped.
    tree->skipped.merge(*ignored);
    // Without a ref, git's garbage collection could remove the tree while the turn runs.
    TRY(store.write_ref("open/" + id_, tree->id));
    return Before{std::move(store), std::move(*tree)};
  }();
  recent_failures().note(folder, found);
  return found;
}

TurnCheckpoint Capture::close(const EndedTurn& turn) {
  TurnCheckpoint out{.id = id_, .ord = turn_time(id_), .prompt = turn.prompt};
  std::optional<Kept<Before>> found;
  {
    const std::lock_guard lock(mutex_);
    // Taken out under the lock and compared without it, so a second close() finds nothing.
    found.swap(before_);
  }
  if (!found) return out;
  // Without a first look there is nothing to compare. The reason matters only if the turn could
  // have changed files.
  if (!*found) {
    if (turn.used_tools) out.why = found->error();
    return out;
  }
  const Before& before = **found;
  out.root = before.store.root();
  out.store = before.store.folder();
  if (turn.used_tools) {
    if (const auto compared = compare(before, turn, out); !compared) {
      // compare() fills `out` as it goes and can fail with the list already there, for instance
      // when it is too long.
      out.changes.clear();
      out.why = compared.error();
    }
  }
  // This has to wait until compare() is done, as it needs the first tree until the refs under
  // turn/ name it.
  before.store.delete_ref("open/" + id_);
  return out;
}

Kept<> Capture::compare(const Before& before, const EndedTurn& turn, TurnCheckpoint& out) const {
  const Store& store = before.store;
  const Limit limit = within_seconds(20);
  const StagedTree after = TRY(stage(store, limit));
  const auto root = fs::openDir(fs::here, store.root());
  if (!root) return std::unexpected(SkipReason::failed);
  PathKinds kinds(*root);
  // Equal ids mean equal content, so there is no need for a diff. Large files and edits outside
  // the tree are still looked at below.
  if (after.id != before.tree.id) {
    out.changes = read_changes(TRY(store.git(
        {"diff-tree", "-r", "-z", "--raw", "--no-renames", "--no-abbrev", before.tree.id, after.id}, limit)));
    // An addition that the first look had skipped is no new file. A deletion counts only if the
    // path is now missing or a folder: a file that outgrew the limit has left the tree but still
    // stands there.
    std::erase_if(out.changes, [&](const CheckpointFile& change) {
      if (!change.before) return before.tree.skips(change.path);
      // One that is still there was only left out of the second look.
      const auto kind = change.after ? PathKinds::Found::missing : kinds.look(change.path).kind;
      return kind != PathKinds::Found::missing && kind != PathKinds::Found::folder;
    });
    if (out.changes.size() > most_changes) return std::unexpected(SkipReason::too_large);
  }
  for (CheckpointFile& change : out.changes) {
    // Each side takes its mark from its own look, so a change of permissions within the turn isn't
    // lost: "100644" becomes "100600".
    if (change.before && before.tree.private_files.contains(change.path)) change.before->set_private();
    if (change.after && after.private_files.contains(change.path)) change.after->set_private();
  }
  out.skipped = count_skipped(before.tree, after, kinds);
  if (!out.changes.empty()) {
    TRY(store.write_ref("turn/" + id_ + "/before", before.tree.id));
    TRY(store.write_ref("turn/" + id_ + "/after", after.id));
  }
  const auto edited = below_root(store, turn.edited), beside = below_root(store, turn.edited_beside);
  // Files with a stamp were left out for their size and belong to `skipped`, not here.
  const auto is_left_out = [&](const std::string& path) {
    const bool is_large = before.tree.stamps.contains(path) || after.stamps.contains(path);
    return !is_large && (before.tree.skips(path) || after.skips(path));
  };
  out.left_out = std::ranges::any_of(edited, is_left_out);
  // A change is the agent's own if it edited the file, no task beside it did, and the file wasn't
  // changed after the turn's end. Everything else is listed as shared.
  const auto is_agents = [&](const std::string& path) {
    return edited.contains(path) && !beside.contains(path) && kinds.look(path).info.changedNs <= turn.ended;
  };
  for (const CheckpointFile& change : out.changes) {
    if (!is_agents(change.path)) out.shared.push_back(change.path);
  }
  return {};
}

// The staged tree itself isn't used; what counts is what prepare() and stage() leave in the store.
// A failure noted here lets the next open() give up without trying.
void warm(const std::string& folder, const CancelToken& cancel) {
  const auto done = [&]() -> Kept<> {
    const Limit limit = within_seconds(60, cancel);
    const Store store = TRY(Store::prepare(folder, cancel));
    (void)store.git({"update-index", "-q", "--refresh"}, limit);
    TRY(stage(store, limit));
    return {};
  }();
  recent_failures().note(folder, done);
}

}  // namespace tarv::checkpoints
