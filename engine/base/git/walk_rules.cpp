/*
 * Finds the repository around a walk's root and builds the chain of ignore rules that hold from
 * outside the tree. Rule sets are added from the weakest to the strongest, each pointing to the
 * one before, and the chain is asked from its newest end. The index of tracked files is read
 * later, on demand.
 */
#include "engine/base/git/walk_rules.h"

#include "engine/base/files/files.h"
#include "engine/base/git/git_config.h"
#include "engine/base/system/trace.h"
#include "native/paths.h"

namespace tarv::walk {

Repository::Repository(std::string_view root) {
  auto located = git::discoverRepository(root);
  if (!located || !*located) return;
  const git::RepositoryLocation& repository = **located;
  const auto settings = gitConfig::readWalkSettings(gitConfig::loadAll(repository), repository);
  incomplete_ = !settings.complete;
  ignoreCase_ = settings.ignoreCase;
  sha256_ = settings.sha256;
  gitFolder_ = repository.gitFolder;
  prefix_ = paths::relative(repository.root, root);

  // `ignoreCase_` must be set before this, as a rule set takes it on creation.
  if (settings.excludesFile) addRules("", *settings.excludesFile, settings.excludesFromUser);
  addRules("", paths::join({repository.commonFolder, "info/exclude"}), false);
  // The folders between the top and the root; the walk itself reads the root's own file.
  for (std::size_t end = 0; end < prefix_.size();) {
    // With prefix "a/b" this reads the top's file and tests "a", then reads the one in "a" and
    // tests "a/b".
    const std::string_view folder = std::string_view(prefix_).substr(0, end);
    addRules(folder, paths::join({repository.root, folder, ".gitignore"}), false);
    end = std::min(prefix_.find('/', end ? end + 1 : 0), prefix_.size());
    if (isIgnored(rules(), std::string_view(prefix_).substr(0, end), true)) {
      log::trace("walk", "{} is ignored by its repository", root);
      // `found_` stays false, so the walk goes on as if outside a repository.
      rules_.clear();
      prefix_.clear();
      ignoreCase_ = false;
      return;
    }
  }
  found_ = true;
}

void Repository::addRules(std::string_view base, const std::string& path, bool followLinks) {
  const auto content = fs::readFile(fs::here, path, {.limit = 1u << 20, .followLinks = followLinks});
  if (content) {
    rules_.push_back(std::make_unique<Rules>(Rules{ignore::RuleSet(base, *content, ignoreCase_), rules()}));
  } else if (content.error() != Error::FileNotFound && content.error() != Error::NotDir) {
    incomplete_ = true;
  }
}

const git::Index& Repository::index() {
  // Other threads wait here until the first has read; a failed read is not tried again.
  std::call_once(indexRead_, [this] {
    if (!found_) return;
    auto index = git::Index::read(gitFolder_, sha256_);
    if (index) {
      index_ = std::move(*index);
    } else {
      log::trace("walk", "git index of {}: {}", gitFolder_, errorName(index.error()));
      incomplete_ = true;
    }
  });
  return index_;
}

bool isIgnored(const Rules* rules, std::string_view path, bool isFolder) {
  for (; rules; rules = rules->above) {
    // A negated pattern gives a verdict too, so it overrides an ignoring one farther up.
    const ignore::Verdict verdict = rules->set.match(path, isFolder);
    if (verdict != ignore::Verdict::none) return verdict == ignore::Verdict::ignored;
  }
  return false;
}

}  // namespace tarv::walk
