/*
 * Collects the hooks that apply in one workspace from the profile, project and claude files, then
 * settles which are trusted, disabled or dropped. Loader first notes the state of each file it
 * looks at, then reads it and groups its hooks by source, so that trust is judged per file and
 * source. The order matters: the profile decides whether claude files are read, and trust must be
 * known before repeated ids are resolved. The noted states later tell whether the set is out of
 * date.
 */
#include "engine/hooks/hook_set.h"

#include <fmt/format.h>

#include "engine/base/files/paths.h"
#include "engine/base/system/trace.h"
#include "engine/base/text/display_text.h"

namespace tarv::hooks {
namespace {

// Any failure counts as an absent file, so callers see one case instead of an error.
std::optional<fs::FileInfo> lookAt(const std::string& path) {
  auto info = fs::statTarget(fs::here, path);
  if (!info) return std::nullopt;
  return *info;
}

class Loader {
 public:
  // Keeps a reference to userHome, which must outlive the Loader; loadHookSet uses it within a
  // single call.
  Loader(const std::optional<std::string>& userHome, const std::string& workspace) : userHome_(userHome) {
    set_.workspace = workspace;
    if (userHome) set_.home = resolveHomeFolder(*userHome);
  }

  HookSet load() {
    const std::string& workspace = set_.workspace;
    const std::string own = userHome_ ? resolveHomeFolder(*userHome_, {"hooks.json"}) : "";
    // Must come first: only a profile file can set claudeSettings_. This is also why userHome_ may
    // be dereferenced in the claude branch below.
    if (userHome_) read(own, Source::profile);
    readUnlessSame(paths::join({workspace, ".tarv/hooks.json"}), Source::project, own);
    if (claudeSettings_) {
      const std::string users = paths::join({*userHome_, ".claude/settings.json"});
      read(users, Source::claudeUser);
      for (const char* name : {".claude/settings.json", ".claude/settings.local.json"})
        readUnlessSame(paths::join({workspace, name}), Source::claudeProject, users);
    }
    // Most people have no hooks: then nobody asks which of them may run.
    if (!set_.hooks.empty()) {
      // Trust comes before dropRepeated, which prefers trusted hooks.
      judge(readTrustFile());
      dropRepeated();
    }
    log::trace("hooks", "event=loaded hooks={} groups={} problems={} trust_refused={}", set_.hooks.size(),
               set_.groups.size(), set_.problems.size(), set_.trustRefused);
    return std::move(set_);
  }

 private:
  // The state is noted before the file is opened, so a write during reading still shows as a
  // change later. Absent files are noted too, so creating one counts as a change.
  bool watch(const std::string& path) {
    set_.watched.push_back({path, lookAt(path)});
    return set_.watched.back().seen.has_value();
  }

  void read(const std::string& path, Source source) {
    if (watch(path)) take(path, source);
  }

  // Somebody's home folder may be the workspace.
  void readUnlessSame(const std::string& path, Source source, const std::string& other) {
    if (!watch(path)) return;
    const auto real = fs::realPath(path);
    // Compares resolved paths, so links to one file count as the same. If either path can't be
    // resolved, the file is read anyway.
    if (other.empty() || !real || real != fs::realPath(other)) take(path, source);
  }

  void take(const std::string& path, Source source) {
    std::string problem;
    auto file = readHookFile(path, source, set_.workspace, problem);
    if (!problem.empty()) set_.problems.push_back({path, "", std::move(problem)});
    if (!file) return;
    claudeSettings_ |= file->claudeSettings;
    for (FileProblem& one : file->problems)
      set_.problems.push_back({path, std::move(one.path), std::move(one.message)});
    // The search for a group starts at this file's first one. So settings.json and
    // settings.local.json get separate groups, though they share a source, and a profile file can
    // give two, one for itself and one for the workspace.
    const std::size_t first = set_.groups.size();
    for (const Hook& hook : file->hooks) {
      const auto begin = set_.groups.begin() + static_cast<std::ptrdiff_t>(first);
      auto group = std::ranges::find(begin, set_.groups.end(), hook.source, &Group::source);
      if (group == set_.groups.end())
        group = set_.groups.insert(group, {path, hook.source, file->sourceDigest(hook.source)});
      // Stores an index, not a pointer, because the vector of groups may move as it grows. New
      // groups go only to the end, so earlier indexes stay right.
      set_.hooks.push_back({hook, static_cast<std::size_t>(group - set_.groups.begin())});
    }
  }

  // Without a home folder, or when the trust file can't be read, the store is empty and no
  // recorded approval applies. Only the second case is reported and sets trustRefused.
  TrustStore readTrustFile() {
    if (!userHome_) return {};
    const std::string path = trustPath(*userHome_);
    watch(path);
    auto store = readTrust(path);
    if (store) return std::move(*store);
    set_.problems.push_back({path, "", std::string(trustProblem(store.error()))});
    set_.trustRefused = true;
    return {};
  }

  void judge(const TrustStore& store) {
    set_.folderTrusted = store.trustsFolder(set_.workspace);
    for (Group& group : set_.groups)
      group.trust = store.judge(group.source, group.path, group.digest, set_.workspace);
    for (ConfiguredHook& hook : set_.hooks) hook.disabled = store.isDisabled(set_.workspace, hook.hook.id);
  }

  // An id stands for one hook. One that may not run takes no id from one that may: else a project could
  // switch off the user's own.
  void dropRepeated() {
    const auto trusted = [this](const ConfiguredHook& hook) {
      return set_.groupOf(hook).trust == Trust::trusted;
    };
    // Marks first and erases later, so that indexes and references stay valid during the
    // comparison.
    std::vector<bool> dropped(set_.hooks.size());
    for (std::size_t at = 0; at < set_.hooks.size(); ++at) {
      const ConfiguredHook& hook = set_.hooks[at];
      for (std::size_t other = 0; other < set_.hooks.size() && !dropped[at]; ++other) {
        const ConfiguredHook& rival = set_.hooks[other];
        // If trust differs, the trusted hook wins wherever it stands: an untrusted "x" at 0 yields
        // to a trusted "x" at 1. If it is equal, the earlier one wins unless it was dropped
        // itself. A trusted rival needs no such check, since it can only have lost to another
        // trusted hook with the same id.
        const bool goesFirst =
            trusted(rival) != trusted(hook) ? trusted(rival) : other < at && !dropped[other];
        if (other == at || rival.hook.id != hook.hook.id || !goesFirst) continue;
        dropped[at] = true;
        set_.problems.push_back({set_.groupOf(hook).path, hook.hook.path,
                                 fmt::format("id \"{}\" is also used in {}; this hook is skipped",
                                             hook.hook.id, set_.groupOf(rival).path)});
      }
    }
    std::size_t at = 0;
    // The counter pairs each hook with its mark, which relies on erase_if visiting the elements
    // once and from the front.
    std::erase_if(set_.hooks, [&](const ConfiguredHook&) { return dropped[at++]; });
  }

  const std::optional<std::string>& userHome_;
  HookSet set_;
  bool claudeSettings_ = false;
};

}  // namespace

// If the file is absent now or was absent then, it is unchanged only when both hold. Otherwise the
// identity, size and both times must all match, so a rewrite to the same length still shows by its
// times.
bool WatchedFile::isUnchanged() const {
  const auto now = lookAt(path);
  if (!now || !seen) return now.has_value() == seen.has_value();
  return now->id == seen->id && now->size == seen->size && now->modifiedNs == seen->modifiedNs &&
         now->changedNs == seen->changedNs;
}

std::string shownPath(const HookSet& set, std::string_view path) {
  // The added slash keeps a sibling folder whose name merely begins like the home folder from
  // being shortened.
  const bool ours = !set.home.empty() && path.starts_with(set.home + '/');
  return text::sanitized(ours ? std::string(home::homeWord()) + std::string(path.substr(set.home.size()))
                              : std::string(path));
}

HookSet loadHookSet(const std::optional<std::string>& userHome, const std::string& workspace) {
  return Loader(userHome, workspace).load();
}

// An absent file returns nullopt and leaves problem untouched; a refused one returns nullopt and
// fills it. The caller must pass an empty problem to tell them apart.
std::optional<HookFile> readHookFile(const std::string& path, Source source, std::string_view workspace,
                                     std::string& problem) {
  constexpr std::size_t mostBytes = 1u << 20;
  const auto refuse = [&](std::string text) {
    problem = std::move(text);
    return std::nullopt;
  };
  auto file = fs::openRegularFile(fs::here, path, {.followLinks = true, .severalLinks = true});
  const Error error = file ? Error::None : file.error();
  if (error == Error::FileNotFound) return std::nullopt;
  if (error == Error::DurablePathUnsafe) return refuse("is not a regular file");
  if (error != Error::None) return refuse(fmt::format("could not read this file: {}", errorName(error)));
  // Asks the opened file, not the path, so the permissions belong to the same file that is read
  // below.
  const auto info = fs::statFile(*file);
  if (source == Source::profile && info && info->othersCanWrite())
    return refuse("other users can write this file; tarv ignores it until you run chmod go-w on it");
  const auto text = fs::readWhole(*file, mostBytes);
  // Invalid JSON is no refusal here: the result is a HookFile that carries the problem.
  if (text) return parseHookFile(*text, source, workspace);
  if (text.error() == Error::StreamTooLong) return refuse("is larger than 1 MiB; tarv ignores it");
  return refuse(fmt::format("could not read this file: {}", errorName(text.error())));
}

}  // namespace tarv::hooks
