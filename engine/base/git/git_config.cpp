/*
 * Gathers git's settings for one repository from the system's, the user's and the repository's
 * files, and draws from them what decides which files are ignored. Loader goes from the weakest
 * file to the strongest and appends their entries to one list, an included file's right behind the
 * line that names it. Loaded::find searches that list from its end, so order alone settles which
 * value wins. A file that can't be used clears `complete` and the walk goes on, so callers must
 * look at that flag.
 */
#include "engine/base/git/git_config.h"

#include "engine/base/files/files.h"
#include "engine/base/files/paths.h"
#include "engine/base/git/wildmatch.h"
#include "engine/base/system/env.h"
#include "engine/base/text/text.h"

namespace tarv::gitConfig {
namespace {

constexpr int mostFiles = 64, deepestInclude = 10;
// One budget for all files of a Loader: each read may take only what the earlier ones left.
constexpr std::size_t mostBytes = 1u << 20;

std::optional<std::string> setVariable(std::string_view name) {
  const auto value = env::get(name);
  return value && !value->empty() ? std::optional(std::string(*value)) : std::nullopt;
}

// The folder of the user's own git files.
std::optional<std::string> userFolder() {
  if (auto config = setVariable("XDG_CONFIG_HOME")) return paths::join({*config, "git"});
  if (auto home = env::homeDir()) return paths::join({*home, ".config/git"});
  return std::nullopt;
}

// "~/x" below the home folder; nothing for another user's home.
std::optional<std::string> expandHome(const std::string& path) {
  // Paths without a tilde pass unchanged, relative ones too. With the home /home/me, "~/x" becomes
  // "/home/me/x"; a bare "~" gives nothing.
  if (!path.starts_with('~')) return path;
  const auto home = env::homeDir();
  if (!home || !path.starts_with("~/")) return std::nullopt;
  return paths::join({*home, std::string_view(path).substr(2)});
}

// Good for one load: the result is moved out at the end, and the counts of files and bytes are not
// reset. It refers to the caller's repository, which must outlive it.
class Loader {
 public:
  explicit Loader(const git::RepositoryLocation& repository) : repository_(repository) {}

  Loaded runOwn() {
    everyCondition_ = true;
    read(paths::join({repository_.commonFolder, "config"}), GitConfigLayer::repository, 0);
    read(paths::join({repository_.gitFolder, "config.worktree"}), GitConfigLayer::worktree, 0);
    return std::move(loaded_);
  }

  Loaded run() {
    const auto skipSystem = env::get("GIT_CONFIG_NOSYSTEM");
    if (!skipSystem || !git::parseConfigBool(std::string(*skipSystem)).value_or(false)) {
      read(std::string(env::get("GIT_CONFIG_SYSTEM").value_or("/etc/gitconfig")), GitConfigLayer::system, 0);
    }
    // The variable replaces both of the user's files; set but empty, it means that there are none.
    if (const auto global = env::get("GIT_CONFIG_GLOBAL")) {
      if (!global->empty()) read(std::string(*global), GitConfigLayer::global, 0);
    } else {
      if (const auto folder = userFolder()) read(paths::join({*folder, "config"}), GitConfigLayer::global, 0);
      if (const auto home = env::homeDir())
        read(paths::join({*home, ".gitconfig"}), GitConfigLayer::global, 0);
    }
    read(paths::join({repository_.commonFolder, "config"}), GitConfigLayer::repository, 0);
    // `own` points into the entries, which read() lets grow, so it must not be used after the next
    // read.
    const GitConfigEntry* own = loaded_.find("extensions", "worktreeconfig");
    if (own && own->layer == GitConfigLayer::repository && git::parseConfigBool(own->value).value_or(false))
      read(paths::join({repository_.gitFolder, "config.worktree"}), GitConfigLayer::worktree, 0);
    return std::move(loaded_);
  }

 private:
  void read(const std::string& path, GitConfigLayer layer, int depth) {
    if (path == "/dev/null" || files_ > mostFiles) return;
    // Missing files count too. A file that includes itself ends here at depth 11.
    if (++files_ > mostFiles || depth > deepestInclude || !paths::isAbsolute(path)) {
      loaded_.complete = false;
      return;
    }
    // A repository must not make the engine read what it names by a link.
    const bool trusted = layer == GitConfigLayer::system || layer == GitConfigLayer::global;
    const auto content = fs::readFile(fs::here, path, {.limit = mostBytes - bytes_, .followLinks = trusted});
    if (!content) {
      // A missing file is normal. After any other failure settings may be lost, and `&=` keeps the
      // flag from turning true again.
      loaded_.complete &= content.error() == Error::FileNotFound || content.error() == Error::NotDir;
      return;
    }
    if (trusted) loaded_.userFiles.push_back(path);
    bytes_ += content->size();
    auto entries = parse(*content);
    if (!entries) {
      loaded_.complete = false;
      return;
    }
    for (GitConfigEntry& entry : *entries) {
      entry.layer = layer;
      // The path is worked out before the entry is moved away. The entry goes in before the
      // included file is read, so that later lines still override the include: name=A, an include
      // with name=B, then name=C gives C.
      const auto included = includedFile(entry, path);
      loaded_.entries.push_back(std::move(entry));
      if (included) read(*included, layer, depth + 1);
    }
  }

  std::optional<std::string> includedFile(const GitConfigEntry& entry, const std::string& from) {
    if (entry.key != "path" || !entry.value || entry.value->empty()) return std::nullopt;
    const bool plain = entry.section == "include" && !entry.subsection;
    const bool conditional = entry.section == "includeif" && entry.subsection &&
                             (everyCondition_ || holds(*entry.subsection, from));
    if (!plain && !conditional) return std::nullopt;
    auto path = expandHome(*entry.value);
    // A relative path starts from the folder of the file that names it. read() has refused
    // relative files, so `from` has a parent.
    if (path) path = paths::resolve({*paths::parent(from), *path});
    return path;
  }

  bool holds(std::string_view condition, const std::string& from) {
    const auto after = [&](std::string_view word) {
      if (!condition.starts_with(word)) return false;
      condition.remove_prefix(word.size());
      return true;
    };
    if (after("gitdir:")) return matchesGitFolder(std::string(condition), from, false);
    if (after("gitdir/i:")) return matchesGitFolder(std::string(condition), from, true);
    if (!after("onbranch:")) return false;
    constexpr std::string_view branchMark = "ref: refs/heads/";
    const auto head =
        fs::readFile(fs::here, paths::join({repository_.gitFolder, "HEAD"}), {.followLinks = false});
    if (!head || !text::trim(*head).starts_with(branchMark)) return false;
    const std::string pattern = std::string(condition) + (condition.ends_with('/') ? "**" : "");
    return glob::wildmatch(pattern, text::trim(*head).substr(branchMark.size()), {.pathname = true});
  }

  bool matchesGitFolder(std::string pattern, const std::string& from, bool ignoreCase) {
    auto expanded = expandHome(pattern);
    if (!expanded || pattern.empty()) return false;
    pattern = std::move(*expanded);
    std::string prefix;  // taken as it stands
    // "./" stands for the config file's folder with links resolved. That folder is compared apart
    // from the pattern, so a "*" or "[" in its name is no wildcard.
    if (pattern.starts_with("./")) {
      const auto real = fs::realPath(from);
      if (!real) return false;
      prefix = std::string(*paths::parent(*real)) + "/";
      pattern.erase(0, 2);
    } else if (!paths::isAbsolute(pattern)) {
      pattern.insert(0, "**/");
    }
    if (pattern.ends_with('/')) pattern += "**";
    const auto matches = [&](std::string_view folder) {
      const std::string_view start = folder.substr(0, prefix.size());
      if (ignoreCase ? !text::equalsIgnoreCase(start, prefix) : start != prefix) return false;
      return glob::wildmatch(pattern, folder.substr(prefix.size()),
                             {.pathname = true, .ignoreCase = ignoreCase});
    };
    // Either form of the folder is enough, since a pattern may be written with or without the
    // links on the way.
    const auto real = fs::realPath(repository_.gitFolder);
    return (real && matches(*real)) || matches(repository_.gitFolder);
  }

  const git::RepositoryLocation& repository_;
  bool everyCondition_ = false;
  Loaded loaded_;
  int files_ = 0;
  std::size_t bytes_ = 0;
};

}  // namespace

const GitConfigEntry* Loaded::find(std::string_view section, std::string_view key) const {
  // The names must come in lower case, as the comparison is exact. The pointer is good only while
  // the entries stay as they are.
  const auto found = std::find_if(entries.rbegin(), entries.rend(), [&](const GitConfigEntry& entry) {
    return entry.section == section && !entry.subsection && entry.key == key;
  });
  return found == entries.rend() ? nullptr : &*found;
}

Loaded loadAll(const git::RepositoryLocation& repository) {
  return Loader(repository).run();
}

Loaded loadOwn(const git::RepositoryLocation& repository) {
  return Loader(repository).runOwn();
}

WalkSettings readWalkSettings(const Loaded& config, const git::RepositoryLocation& repository) {
  WalkSettings settings{.complete = config.complete};
  if (const GitConfigEntry* entry = config.find("core", "ignorecase")) {
    const auto value = git::parseConfigBool(entry->value);
    settings.ignoreCase = value.value_or(false);
    settings.complete &= value.has_value();
  }
  const GitConfigEntry* format = config.find("extensions", "objectformat");
  // A format set in the user's files is passed over, and sha256 stays false.
  if (format && format->layer == GitConfigLayer::repository) {
    const std::string name = text::lowered(format->value.value_or(""));
    settings.sha256 = name == "sha256";
    settings.complete &= name == "sha1" || name == "sha256";
  }
  if (const GitConfigEntry* entry = config.find("core", "excludesfile")) {
    settings.excludesFromUser =
        entry->layer == GitConfigLayer::system || entry->layer == GitConfigLayer::global;
    // An empty value means no file at all: the default below is for a setting that is absent.
    if (entry->value && !entry->value->empty()) settings.excludesFile = expandHome(*entry->value);
    if (settings.excludesFile)
      settings.excludesFile = paths::resolve({repository.root, *settings.excludesFile});
  } else if (const auto folder = userFolder()) {
    settings.excludesFromUser = true;
    settings.excludesFile = paths::join({*folder, "ignore"});
  }
  return settings;
}

}  // namespace tarv::gitConfig
