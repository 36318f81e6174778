#include "engine/permissions/safe_git.h"

#include "engine/base/files/files.h"
#include "engine/base/files/paths.h"
#include "engine/base/git/git.h"
#include "engine/base/git/git_config.h"
#include "engine/base/git/git_index.h"
#include "engine/base/git/safe_git.h"
#include "engine/base/system/clock.h"
#include "engine/base/system/env.h"
#include "engine/base/text/escape.h"
#include "engine/base/text/text.h"
#include "engine/permissions/file_scope.h"

namespace tarv::permissions {
namespace {

// What a repository may configure. A section alone: each of its keys. None of these names a program that
// fetching starts; whatever is not listed counts as one that does.
constexpr std::string_view harmlessSections[] = {
    "advice", "alias",  "author",  "branch", "color",       "column", "commit", "committer",
    "format", "gui",    "index",   "init",   "maintenance", "merge",  "pack",   "pull",
    "push",   "rebase", "receive", "rerere", "repack",      "safe",   "tag",    "user",
};
constexpr std::string_view harmlessKeys[] = {
    "core.repositoryformatversion",
    "core.filemode",
    "core.bare",
    "core.logallrefupdates",
    "core.symlinks",
    "core.ignorecase",
    "core.precomposeunicode",
    "core.autocrlf",
    "core.eol",
    "core.safecrlf",
    "core.untrackedcache",
    "core.preloadindex",
    "core.quotepath",
    "core.protecthfs",
    "core.protectntfs",
    "core.sharedrepository",
    "core.compression",
    "core.whitespace",
    "core.abbrev",
    "core.commitgraph",
    "core.excludesfile",
    "core.longpaths",
    "core.editor",
    "core.sparsecheckout",
    "core.sparsecheckoutcone",
    "fetch.prune",
    "fetch.prunetags",
    "fetch.parallel",
    "fetch.output",
    "gc.auto",
    "gc.autodetach",
    "gc.autopacklimit",
    "gc.pruneexpire",
    "extensions.objectformat",
    "extensions.refstorage",
    "extensions.worktreeconfig",
    "extensions.partialclone",
    "extensions.relativeworktrees",
    "diff.algorithm",
    "diff.renames",
    "diff.colormoved",
    "diff.context",
    "diff.mnemonicprefix",
    "diff.noprefix",
    "lfs.repositoryformatversion",
    "lfs.access",
    "log.date",
    "log.decorate",
    "remote.url",
    "remote.pushurl",
    "remote.fetch",
    "remote.push",
    "remote.tagopt",
    "remote.prune",
    "remote.mirror",
    "remote.promisor",
    "remote.partialclonefilter",
    "remote.gh-resolved",
    "status.short",
    "status.branch",
    "status.aheadbehind",
    "status.relativepaths",
    "status.renames",
    "status.showstash",
    "status.showuntrackedfiles",
};

constexpr std::string_view fetchHooks[] = {"post-index-change", "reference-transaction", "pre-auto-gc"};

bool isHarmless(const GitConfigEntry& entry) {
  const std::string name = entry.section + "." + entry.key;
  if (name == "remote.url" || name == "branch.remote") return isPlainRemote(entry.value.value_or(""));
  return text::isOneOf(entry.section, harmlessSections) || text::isOneOf(name, harmlessKeys);
}

// Whether a setting of the user's makes git run what the repository brings along.
bool leadsIntoRepository(const GitConfigEntry& entry, std::span<const std::string> writable) {
  const std::string name = entry.section + "." + entry.key, value = entry.value.value_or("true");
  const bool hooks = name == "core.hookspath";
  if ((!hooks && name != "core.fsmonitor") || value.starts_with('~')) return false;
  if (paths::isAbsolute(value)) return liesInAny(writable, value);
  return hooks || value.find('/') != value.npos;
}

// The repository that git would work in. False: there is something that only git may take for one.
bool findRepository(std::string_view start, std::optional<git::RepositoryLocation>& repository) {
  for (std::optional<std::string_view> folder = start; folder; folder = paths::parent(*folder)) {
    if (fs::exists(fs::here, paths::join({*folder, "HEAD"}))) return false;
    if (!fs::exists(fs::here, paths::join({*folder, ".git"}))) continue;
    auto found = git::checkRepositoryAt(*folder);
    if (!found || !*found) return false;
    repository = std::move(**found);
    return true;
  }
  return true;
}

bool hasFetchHook(const git::RepositoryLocation& repository) {
  return std::ranges::any_of(fetchHooks, [&](std::string_view name) {
    return fs::exists(fs::here, paths::join({repository.commonFolder, "hooks", name}));
  });
}

}  // namespace

std::optional<std::string> safeGitCommand(std::span<const std::string> words, const std::string& folder) {
  constexpr std::int64_t mostMs = 10'000;
  const auto probe = git::probeRepository(folder, {.deadlineMs = clock::monotonicMs() + mostMs});
  if (!probe) return std::nullopt;
  // The environment stands in the command: what follows in a pipeline keeps the user's.
  std::string command = "/usr/bin/env -i";
  for (const auto& [name, value] : git::childEnvironment())
    command += " " + text::quoteArgument(name + "=" + value);
  for (const std::string& word : git::readingArguments(*probe, words))
    command += " " + text::quoteArgument(word);
  return command;
}

bool fetchStartsOnlyGit(std::string_view folder, std::span<const std::string> writable) {
  if (env::get("GIT_DIR")) return false;
  const auto real = fs::realPath(folder);
  std::optional<git::RepositoryLocation> repository;
  if (!real || !findRepository(*real, repository)) return false;
  if (!repository) return true;  // git will say so

  const gitConfig::Loaded config = gitConfig::loadAll(*repository);
  if (!config.complete) return false;
  const bool userWrote = std::ranges::none_of(config.userFiles, [&](const std::string& file) {
    const auto real = fs::realPath(file);
    return !real || liesInAny(writable, *real);
  });
  for (const GitConfigEntry& entry : config.entries) {
    const bool ofUser = entry.layer == GitConfigLayer::system || entry.layer == GitConfigLayer::global;
    const bool trusted = ofUser && userWrote;
    if (trusted ? leadsIntoRepository(entry, writable) : !isHarmless(entry)) return false;
  }
  if (hasFetchHook(*repository)) return false;

  // Each submodule has a configuration of its own.
  const GitConfigEntry* format = config.find("extensions", "objectformat");
  const auto index = git::Index::read(repository->gitFolder, format && format->value == "sha256");
  return index && !index->hasSubmodules();
}

bool isPlainRemote(std::string_view remote) {
  if (remote.empty() || !text::isLetterOrDigit(remote[0])) return !remote.starts_with('-');
  std::size_t length = 0;
  while (length < remote.size() &&
         (text::isLetterOrDigit(remote[length]) || std::string_view("+-.").contains(remote[length])))
    ++length;
  const std::string_view rest = remote.substr(length);
  if (rest.starts_with("::")) return false;
  if (!rest.starts_with("://")) return true;
  return std::ranges::any_of(
      std::initializer_list<std::string_view>{"file", "git", "ssh", "git+ssh", "ssh+git", "http", "https"},
      [&](std::string_view scheme) { return text::equalsIgnoreCase(remote.substr(0, length), scheme); });
}

}  // namespace tarv::permissions
