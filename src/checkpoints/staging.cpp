/*
 * Turns the present state of a project into a git tree in the store. Git lists what differs from
 * the index, Staging sorts these paths into added, removed and skipped, and the index is updated
 * from that before write-tree names the tree. The sum of sizes is checked after the last path is
 * sorted and before git gets them, since it can still move files from added to removed. Two files
 * in the store's folder, `limit` and `private`, carry decisions over to the next run.
 */
#include "src/checkpoints/staging.h"

#include "engine/base/system/clock.h"
#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"
#include "src/checkpoints/project_files.h"

namespace tarv::checkpoints {

namespace {

constexpr std::size_t most_in_repository = 60'000, most_elsewhere = 10'000;  // new or changed files
constexpr std::uint64_t largest_sum = 200 << 20;                             // of their sizes
constexpr std::size_t paths_at_once = 2000;

struct Changed {
  std::string path;
  FileStamp stamp;
};

// Sorts what changed into what git takes, what it forgets and what is left out.
class Staging {
 public:
  Staging(const Store& store, const fs::Folder& root) : store_(store), root_(root), kinds_(root) {
    // Starts from the stored list, because git names only changed files and an unchanged private
    // one would otherwise be lost.
    out.private_files = read_private_files();
  }

  Kept<> add(const std::string& path) {
    using Found = PathKinds::Found;
    // Nothing inside it is staged. The slash stays in the entry, since StagedTree::skips looks for
    // folders with it.
    if (path.ends_with('/')) {  // a repository within this one
      out.skipped.insert(path);
      return {};
    }
    const Found found = kinds_.look(path);
    const FileStamp stamp{found.info.size, found.info.modifiedNs};
    if (found.kind == Found::link) {
      added.push_back({path, {}});
    } else if (found.kind == Found::file && stamp.size <= limit_ && fs::openFile(root_, path)) {
      added.push_back({path, stamp});
      out.private_files.erase(path);
      if (found.info.isPrivate()) out.private_files.insert(path);
    } else {
      // A file that is too large or can't be opened is left out but keeps its stamp. It also
      // leaves the index, so that the tree doesn't show an earlier content as the present one.
      if (found.kind == Found::file) out.stamps[path] = stamp;
      if (found.kind == Found::file || found.kind == Found::refused) out.skipped.insert(path);
      removed.push_back(path);
    }
    const std::size_t most = store_.in_repository() ? most_in_repository : most_elsewhere;
    if (added.size() > most) return std::unexpected(SkipReason::too_large);
    return {};
  }

  // The largest files are left out, now and later, when all of them together are too much.
  Kept<> keep_within_sum() {
    std::vector<std::uint64_t> sizes;
    for (const Changed& each : added) sizes.push_back(each.stamp.size);
    std::ranges::sort(sizes);
    std::uint64_t sum = 0;
    // Goes through the sizes from small to large and finds the one that breaks the sum. With 50,
    // 80 and 90 MiB that is 90, so the limit becomes one byte less and the 90 goes; a second file
    // of 90 would go too.
    const auto over =
        std::ranges::find_if(sizes, [&](std::uint64_t size) { return (sum += size) > largest_sum; });
    if (over == sizes.end()) return {};
    limit_ = std::max<std::uint64_t>(*over, 1) - 1;
    // Stored for the next Staging, which reads it as its first limit. As the files in `added` are
    // within the old limit, the new one is lower.
    if (!fs::writeFile(fs::here, limit_file(), std::to_string(limit_)))
      return std::unexpected(SkipReason::failed);
    std::erase_if(added, [&](const Changed& each) {
      if (each.stamp.size <= limit_) return false;
      out.skipped.insert(each.path);
      out.stamps[each.path] = each.stamp;
      removed.push_back(each.path);
      return true;
    });
    return {};
  }

  // For the next look, which sees only what has changed.
  Kept<> keep_private_files() const {
    if (added.empty()) return {};
    std::string paths;
    // Ends each path with a zero byte, because a name may contain a line break.
    for (const std::string& path : out.private_files) paths.append(path) += '\0';
    if (!fs::writeFile(fs::here, private_list(), paths)) return std::unexpected(SkipReason::failed);
    return {};
  }

  StagedTree out;
  std::vector<Changed> added;
  std::vector<std::string> removed;

 private:
  std::string private_list() const { return store_.folder() + "/private"; }
  std::set<std::string> read_private_files() const {
    std::set<std::string> paths;
    const std::string list = fs::readFile(fs::here, private_list()).value_or("");
    for (std::string_view rest = list; !rest.empty();) paths.emplace(text::next(rest, '\0'));
    return paths;
  }
  std::string limit_file() const { return store_.folder() + "/limit"; }
  std::uint64_t read_limit() const {
    const auto text = fs::readFile(fs::here, limit_file());
    return text ? std::strtoull(text->c_str(), nullptr, 10) : largest_file;
  }

  const Store& store_;
  const fs::Folder& root_;
  PathKinds kinds_;
  // Reads a file in the store's folder, so it has to be declared after `store_`.
  std::uint64_t limit_ = read_limit();
};

// Left behind by a git that was killed.
void drop_stale_lock(const Store& store) {
  // A younger lock may belong to a git that is still at work. While the lock is there, git refuses
  // to change the index.
  constexpr std::int64_t stale_ns = 61'000'000'000;
  const std::string path = store.folder() + "/index.lock";
  const auto info = fs::statPath(fs::here, path);
  if (info && clock::now() - info->modifiedNs >= stale_ns) (void)fs::deleteFile(fs::here, path);
}

Kept<StagedTree> stage_changes(const Store& store, const Limit& limit) {
  const std::string changed = TRY(store.git(
      {"ls-files", "-z", "-m", "-d", "-o", "--exclude-standard", "--", store.project_path()}, limit));
  const auto root = fs::openDir(fs::here, store.root());
  if (!root) return std::unexpected(SkipReason::failed);
  Staging staging(store, *root);
  std::string_view last;
  for (std::string_view rest = changed; !rest.empty();) {
    const std::string_view path = text::next(rest, '\0');
    // Git names a deleted file twice in a row, as deleted and as modified; the repetition is
    // dropped here. Paths that aren't valid UTF-8 are passed over.
    if (std::exchange(last, path) != path && text::isValidUtf8(path)) TRY(staging.add(std::string(path)));
  }
  TRY(staging.keep_within_sum());
  TRY(staging.keep_private_files());

  if (!staging.removed.empty()) {
    std::string paths;
    for (const std::string& path : staging.removed) paths.append(path) += '\0';
    // Plain --remove would keep files that still exist on disk, as the skipped ones do.
    TRY(store.git({"update-index", "-z", "--force-remove", "--stdin"}, limit, std::move(paths)));
  }
  for (std::size_t at = 0; at < staging.added.size(); at += paths_at_once) {
    std::string paths;
    for (std::size_t i = at; i < std::min(at + paths_at_once, staging.added.size()); i++)
      paths.append(staging.added[i].path) += '\0';
    // --remove lets a file vanish between the listing and this call without an error, and
    // --replace lets a file take the place of a folder in the index, or the other way round.
    TRY(store.git({"update-index", "-z", "--add", "--remove", "--replace", "--stdin"}, limit,
                  std::move(paths)));
  }
  staging.out.id = text::trim(TRY(store.git({"write-tree"}, limit)));
  return std::move(staging.out);
}

}  // namespace

bool StagedTree::skips(const std::string& path) const {
  // For "lib/x/a.c" this asks for "lib/" and "lib/x/", then for the path itself.
  for (std::size_t slash = path.find('/'); slash != std::string::npos; slash = path.find('/', slash + 1)) {
    if (skipped.contains(path.substr(0, slash + 1))) return true;
  }
  return skipped.contains(path);
}

Kept<StagedTree> stage(const Store& store, const Limit& limit) {
  drop_stale_lock(store);
  Kept<StagedTree> tree = stage_changes(store, limit);
  // A damaged index, after a power failure for example, would fail for ever.
  const bool begins_anew = !tree && tree.error() == SkipReason::failed &&
                           fs::deleteFile(fs::here, store.folder() + "/index").has_value();
  // One more try, and not for `too_large`, which a new index wouldn't change. Without an index git
  // lists the project's files as new, so the tree is built from the beginning.
  return begins_anew ? stage_changes(store, limit) : std::move(tree);
}

Kept<std::set<std::string>> list_ignored(const Store& store, const Limit& limit) {
  const std::string listing = TRY(store.git(
      {"ls-files", "-z", "-o", "-i", "--exclude-standard", "--directory", "--", store.project_path()},
      limit));
  std::set<std::string> out;
  for (std::string_view rest = listing; !rest.empty();) {
    // "build/" followed by "build/a.o" is dropped and the file kept; "build/" alone stands for the
    // whole folder.
    const std::string_view path = text::next(rest, '\0');
    // A folder that holds nothing but ignored files is no ignored one: git lists them after it.
    if (!path.ends_with('/') || !rest.starts_with(path)) out.emplace(path);
  }
  return out;
}

}  // namespace tarv::checkpoints
