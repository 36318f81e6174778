// What decides whether a walk lists a path: the repository around its root.
#pragma once

#include "engine/base/git/git_index.h"
#include "engine/base/git/ignore.h"

namespace tarv::walk {

// The rules in force in a folder, its own first.
struct Rules {
  ignore::RuleSet set;
  const Rules* above = nullptr;
};

class Repository {
 public:
  // Looks for the repository around the root and reads what holds from outside the tree. A root that git
  // itself ignores counts as outside.
  explicit Repository(std::string_view root);

  bool found() const { return found_; }
  bool incomplete() const { return incomplete_; }
  const std::string& prefix() const { return prefix_; }  // the root below the repository's top
  const Rules* rules() const { return rules_.empty() ? nullptr : rules_.back().get(); }
  bool ignoreCase() const { return ignoreCase_; }

  // Read when it is first asked for: a walk that meets nothing ignored does without. From any thread.
  const git::Index& index();

 private:
  void addRules(std::string_view base, const std::string& path, bool followLinks);

  std::vector<std::unique_ptr<Rules>> rules_;
  std::string prefix_;
  std::string gitFolder_;
  bool found_ = false;
  bool ignoreCase_ = false;
  bool sha256_ = false;
  std::atomic<bool> incomplete_ = false;
  std::once_flag indexRead_;
  git::Index index_;
};

// The nearest rule set that knows the path decides.
bool isIgnored(const Rules* rules, std::string_view path, bool isFolder);

}  // namespace tarv::walk
