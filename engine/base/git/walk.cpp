/*
 * Lists a folder tree in two phases: workers scan folders side by side, then one thread flattens
 * the result into sorted files. Workers take folders from a shared stack; a scan filters and sorts
 * the folder's entries and yields new folders for the stack. A folder's record belongs to the
 * worker that scans it, while the mutex guards what the workers share. The views in the result
 * point into these records, which therefore move into the listing.
 */
#include "engine/base/git/walk.h"

#include "engine/base/files/files.h"
#include "engine/base/git/git.h"
#include "engine/base/git/walk_rules.h"
#include "engine/base/system/system_error.h"
#include "engine/base/system/trace.h"
#include "native/entry_reader.h"
#include "native/paths.h"
#include "native/threads.h"

namespace tarv::walk {

struct Listing::Folder {
  struct Entry {
    // Offsets instead of views, because `names` may move in memory while it grows. After "a" and
    // "bc" the second entry is offset 1, length 2.
    std::uint32_t offset, length;  // in `names`
    Folder* folder;                // null: a file
    bool link;
  };

  std::string path;
  std::string names;
  std::vector<Entry> entries;  // what is listed, in the order of their paths
  std::vector<std::string> skipped;
  // Folders below point to these rules, so the record must outlive their scans; `found_` keeps it.
  std::unique_ptr<Rules> ownRules;
  const Rules* rules = nullptr;  // in force here
  bool ignored = false;          // listed only for what is tracked below
  bool otherRepository = false;

  std::string_view nameOf(const Entry& entry) const {
    return std::string_view(names).substr(entry.offset, entry.length);
  }
};

namespace {

using Folder = Listing::Folder;

class Walk {
 public:
  Walk(std::string_view root, fs::Folder folder, const Options& options)
      : rootPath_(root), root_(std::move(folder)), options_(options), repository_(root) {
    const HiddenFolders hidden = options.hiddenFolders;
    hidden_ = hidden == HiddenFolders::include ||
              (hidden == HiddenFolders::includeInRepository && repository_.found());
  }

  Result<Listing> run() {
    auto root = std::make_unique<Folder>();
    root->rules = repository_.rules();
    waiting_.push_back(root.get());
    const Folder* first = root.get();
    found_.push_back(std::move(root));

    // hardware_concurrency() may return 0, which the clamp turns into 1: no helper is added then.
    const unsigned workers =
        std::clamp(std::min(options_.maxWorkers, std::thread::hardware_concurrency()), 1u, 64u);
    {
      // The end of this block joins the helpers; only after it can the error and the folders be
      // read without the lock.
      std::vector<std::jthread> threads;
      work([&] {
        // Threads pay only where there is enough to share.
        constexpr std::size_t enough = 16;
        // Runs under the lock. Helpers get an empty callback, so only the first thread ever
        // touches `threads`.
        if (!threads.empty() || waiting_.size() < enough) return;
        native::addHelpers(threads, workers - 1, [this] { work([] {}); });
      });
    }
    TRY(options_.control.check());
    if (error_ != Error::None) return fail(error_);
    return collect(first);
  }

 private:
  // Scans folders until none is left. `startOthers` is called under the lock after each.
  template <class StartOthers>
  void work(StartOthers startOthers) {
    native::EntryReader reader;
    std::vector<std::unique_ptr<Folder>> below;
    std::unique_lock lock(mutex_);
    for (;;) {
      // An empty stack isn't the end while another worker is busy, for its folder may bring more.
      wake_.wait(lock, [this] { return !waiting_.empty() || busy_ == 0 || stopped_; });
      if (waiting_.empty() || stopped_) return;
      Folder* folder = waiting_.back();
      waiting_.pop_back();
      ++busy_;
      lock.unlock();
      scan(*folder, reader, below);
      lock.lock();
      --busy_;
      for (auto& child : below) {
        waiting_.push_back(child.get());
        found_.push_back(std::move(child));
      }
      // A single child needs no wake-up, since this worker goes on to take a folder itself. At the
      // end, or after a stop, the sleepers must wake to leave.
      if (below.size() > 1 || (busy_ == 0 && waiting_.empty()) || stopped_) wake_.notify_all();
      below.clear();
      startOthers();
    }
  }

  // The first error is the one reported. Takes the lock, so it must not be called with the lock
  // held.
  void stop(Error error) {
    std::lock_guard lock(mutex_);
    if (error_ == Error::None) error_ = error;
    stopped_ = true;
  }

  void scan(Folder& folder, native::EntryReader& reader, std::vector<std::unique_ptr<Folder>>& below) {
    if (auto going = options_.control.check(); !going) return stop(going.error());
    // Kept folders count too, so a tree of empty folders also ends: with 1000 files allowed,
    // scanning stops past 4000 entries. Folders still waiting stay empty, and `collect` reports
    // the cut.
    if (listed_ > 4 * options_.maxFiles) return;
    // Only the root may be reached through a link; a folder below that has meanwhile become a link
    // isn't followed.
    const auto handle = fs::open(root_, folder.path.empty() ? "." : folder.path,
                                 {.folder = true, .followLinks = folder.path.empty()});
    if (!handle) return cannotRead(folder, handle.error());

    bool hasRules = false, hasGit = false;
    std::vector<native::FileKind> kinds;
    reader.start(*handle);
    for (;;) {
      const auto next = reader.next();
      if (!next) {
        cannotRead(folder, errorFromSystem(next.error()));
        break;
      }
      if (!*next) break;
      const auto& [name, kind] = **next;
      if (name == ".git") {
        hasGit = true;
        continue;
      }
      hasRules |= name == ".gitignore";
      if (kind == native::FileKind::other) continue;
      folder.entries.push_back({static_cast<std::uint32_t>(folder.names.size()),
                                static_cast<std::uint32_t>(name.size()), nullptr,
                                kind == native::FileKind::link});
      folder.names += name;
      kinds.push_back(kind);
    }
    if (hasGit && !folder.path.empty() && isOtherRepository(folder)) {
      folder.entries.clear();
      folder.otherRepository = true;
      return;
    }
    // Must come before `choose`, which matches against these rules. In an ignored folder
    // everything counts as ignored already, so its own file would change nothing.
    if (hasRules && !folder.ignored) readRules(folder, *handle);
    choose(folder, kinds, below);
  }

  // Keeps the entries that are listed and makes a folder of each that is to be scanned.
  void choose(Folder& folder, const std::vector<native::FileKind>& kinds,
              std::vector<std::unique_ptr<Folder>>& below) {
    std::string path = repositoryPath(folder.path);
    if (!path.empty()) path += '/';
    const std::size_t base = path.size();
    std::size_t kept = 0;
    // `kinds` runs parallel to the entries. Kept ones are packed to the front; `kept` never passes
    // `i`, so no unread entry is overwritten.
    for (std::size_t i = 0; i < kinds.size(); ++i) {
      Folder::Entry entry = folder.entries[i];
      const std::string_view name = folder.nameOf(entry);
      const bool isFolder = kinds[i] == native::FileKind::folder;
      if (isFolder && !hidden_ && name.size() > 1 && name[0] == '.') continue;
      if (!repository_.found() && std::ranges::find(options_.skipNames, name) != options_.skipNames.end()) {
        folder.skipped.push_back(below_(folder, name));
        continue;
      }
      path.resize(base);
      path += name;
      // An ignored folder with something tracked below is still scanned and passes the mark on:
      // with "build/" ignored and "build/kept" tracked, "build/dropped" falls out. The index is
      // asked only about ignored paths.
      const bool ignored = folder.ignored || isIgnored(folder.rules, path, isFolder);
      if (ignored && !(repository_.found() && isTracked(path, isFolder))) {
        ignored_ = true;
        continue;
      }
      // At the root no "/" is joined, so the limit grows by one to match: "ab" counts 3 against 2
      // + 1 and just fits a limit of 2.
      if (folder.path.size() + 1 + name.size() > options_.maxPathLength + folder.path.empty()) {
        ++tooLong_;
        continue;
      }
      if (isFolder) {
        auto child = std::make_unique<Folder>();
        child->path = below_(folder, name);
        child->rules = folder.rules;
        child->ignored = ignored;
        entry.folder = child.get();
        below.push_back(std::move(child));
      }
      folder.entries[kept++] = entry;
    }
    folder.entries.resize(kept);
    listed_ += kept;
    // As whole paths are sorted: a folder's name counts with the "/" that follows it.
    std::ranges::sort(folder.entries, [&](const Folder::Entry& a, const Folder::Entry& b) {
      const std::string_view x = folder.nameOf(a), y = folder.nameOf(b);
      const std::size_t common = std::min(x.size(), y.size());
      if (const int order = std::memcmp(x.data(), y.data(), common)) return order < 0;
      // The byte after the common part: "/" for a folder that ends there, 0 for a file. So "a.txt"
      // (46) stands before what is in folder "a" (47), and "a0" (48) after it.
      const auto after = [&](std::string_view name, const Folder::Entry& entry) {
        return name.size() > common ? static_cast<unsigned char>(name[common]) : entry.folder ? '/' : 0;
      };
      return after(x, a) < after(y, b);
    });
  }

  static std::string below_(const Folder& folder, std::string_view name) {
    return folder.path.empty() ? std::string(name) : folder.path + '/' + std::string(name);
  }
  // Rules and index speak of paths from the repository's top: with the walk rooted in "sub", "x"
  // becomes "sub/x".
  std::string repositoryPath(std::string_view path) const {
    return paths::join({repository_.prefix(), path});
  }

  bool isTracked(std::string_view path, bool isFolder) {
    const git::Index& index = repository_.index();
    return isFolder ? index.tracksBelow(path) : index.tracks(path);
  }

  // A submodule, or another repository that lies here untracked.
  bool isOtherRepository(const Folder& folder) {
    if (!repository_.found()) return false;
    const std::string path = repositoryPath(folder.path);
    if (repository_.index().isSubmodule(path)) return true;
    if (repository_.index().tracksBelow(path)) return false;
    const auto found = git::checkRepositoryAt(paths::join({rootPath_, folder.path}));
    return found && *found;
  }

  // The new rules link to the inherited ones, so the nearer are asked first. If the file can't be
  // read, the inherited ones stay in force.
  void readRules(Folder& folder, const fs::Folder& handle) {
    const auto content = fs::readFile(handle, ".gitignore", {.limit = 1u << 20, .followLinks = false});
    if (!content) return cannotRead(folder, content.error());
    folder.ownRules = std::make_unique<Rules>(Rules{
        ignore::RuleSet(repositoryPath(folder.path), *content, repository_.ignoreCase()), folder.rules});
    folder.rules = folder.ownRules.get();
  }

  void cannotRead(const Folder& folder, Error error) {
    log::trace("walk", "can't read {}/{}: {}", rootPath_, folder.path, errorName(error));
    incomplete_ = true;
  }

  Listing collect(const Folder* root) {
    Listing listing;
    listing.inRepository = repository_.found();
    listing.tooLong = tooLong_;
    listing.files.reserve(std::min<std::uint64_t>(listed_, options_.maxFiles));
    struct Place {
      const Folder* folder;
      std::size_t next;
    };
    std::vector<Place> open{{root, 0}};
    while (!open.empty()) {
      auto& [folder, next] = open.back();
      if (next == folder->entries.size()) {
        open.pop_back();
        continue;
      }
      // `next` moves on before the push below, which may reallocate `open` and leave the
      // references dangling.
      const Folder::Entry& entry = folder->entries[next++];
      if (entry.folder) {
        open.push_back({entry.folder, 0});
      } else if (listing.files.size() == options_.maxFiles) {
        // Set only when one more file turns up: exactly `maxFiles` files are not a cut.
        listing.truncated = true;
        break;
      } else {
        listing.files.push_back({folder->path, folder->nameOf(entry), entry.link});
      }
    }
    const bool overBudget = listed_ > 4 * options_.maxFiles;
    listing.truncated |= overBudget;
    listing.incomplete = incomplete_ || repository_.incomplete() || overBudget;
    listing.ignored = ignored_;
    for (const auto& folder : found_) {
      std::ranges::move(folder->skipped, std::back_inserter(listing.skipped));
      if (folder->otherRepository) listing.repositories.push_back(folder->path);
    }
    // The order in which folders were found depends on the threads.
    std::ranges::sort(listing.skipped);
    std::ranges::sort(listing.repositories);
    // Only the pointers move; the records stay in place, and with them the texts that `files`
    // views.
    listing.folders = std::move(found_);
    return listing;
  }

  const std::string rootPath_;
  const fs::Folder root_;
  const Options& options_;
  Repository repository_;
  bool hidden_ = false;

  // Guards the members from here to `error_`; the atomics below are updated outside it.
  std::mutex mutex_;
  std::condition_variable wake_;
  std::vector<Folder*> waiting_;
  std::vector<std::unique_ptr<Folder>> found_;
  std::size_t busy_ = 0;
  bool stopped_ = false;
  Error error_ = Error::None;

  std::atomic<std::uint64_t> listed_ = 0;
  std::atomic<std::uint64_t> tooLong_ = 0;
  std::atomic<bool> incomplete_ = false;
  std::atomic<bool> ignored_ = false;
};

}  // namespace

std::string File::path() const {
  return folder.empty() ? std::string(name) : std::string(folder).append("/").append(name);
}

// Defined here because destroying the folders needs the complete `Folder`, which the header only
// declares.
Listing::Listing() = default;
Listing::Listing(Listing&&) noexcept = default;
Listing& Listing::operator=(Listing&&) noexcept = default;
Listing::~Listing() = default;

Result<Listing> run(std::string_view root, const Options& options) {
  if (!paths::isAbsolute(root)) return fail(Error::RootUnavailable);
  auto folder = fs::openDir(fs::here, root);
  if (!folder)
    return fail(folder.error() == Error::AccessDenied ? Error::AccessDenied : Error::RootUnavailable);
  return Walk(root, std::move(*folder), options).run();
}

}  // namespace tarv::walk
