// Folders of projects: how they compare, what they are called, which are remembered, and the worktrees that
// belong to them.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace tarv::project {

// The one spelling in which folders are compared; empty for none.
std::string normalize_path(std::string_view path);

// The name that the user gave the project, else its folder's.
std::string project_display_name(std::string_view path);

void remember_project(std::string_view path);
void forget_project(std::string_view path);
void set_project_hidden(std::string_view path, bool hidden);
std::vector<std::string> hidden_projects();  // as normalize_path gives them
bool is_project_hidden(std::string_view path);

}  // namespace tarv::project

namespace tarv::worktrees {

// A second working folder of a repository, made for a task.
struct Worktree {
  std::string project;  // the folder that the user works in
  std::string repo, root, cwd, branch, base;
  std::uint64_t created = 0;
  bool merged = false, removed = false;
};

// LATER: worktrees are only looked up here; nothing makes, merges or removes them yet.
class Registry {
 public:
  static Registry load();  // as the preferences have it now
  const Worktree* lookup(std::string_view path) const;
  // The project that a path in a worktree belongs to, else the path itself.
  std::string project_root_for(std::string_view path) const;
  // The same only where the worktree is gone.
  std::string folder_to_open(std::string_view path) const;

 private:
  std::vector<Worktree> worktrees_;
};

}  // namespace tarv::worktrees
