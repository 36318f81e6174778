/*
 * Reads the state of a folder's repository through several calls of Git::look(). The status gives
 * the list of changed files and one diff gives their patches; read_changes() joins the two by the
 * path below the folder, and reads files unknown to git from the disk. Branches are listed and
 * ranked separately. A call that fails leaves its own part empty or at a fallback, and the rest
 * goes on.
 */
#include "src/project/git_state.h"

#include "engine/base/files/files.h"
#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"
#include "native/paths.h"
#include "src/project/git.h"

namespace tarv::project {
namespace {

constexpr std::size_t most_files = 120, most_lines = 120;
constexpr std::string_view empty_tree = "4b825dc642cb6eb9a060e54bf8d69288fbee4904";

// A name as git writes it into a diff: in quotes, with escapes, when it holds unusual characters.
std::string unquote(std::string_view name) {
  // Git ends a name that holds a space with a tab in the "---" and "+++" lines.
  if (name.ends_with('\t')) name.remove_suffix(1);
  if (!name.starts_with('"')) return std::string(name);
  std::string out;
  for (std::size_t i = 1; i + 1 < name.size(); ++i) {
    if (name[i] != '\\') {
      out += name[i];
    } else if (text::isDigit(name[i + 1]) && i + 4 < name.size()) {
      // Three octal digits make one byte: "\303" is 3 * 64 + 0 * 8 + 3 = 195. The bound above
      // leaves room for them and the closing quote.
      out += static_cast<char>((name[i + 1] - '0') * 64 + (name[i + 2] - '0') * 8 + (name[i + 3] - '0'));
      i += 3;
    } else {
      const char c = name[++i];
      out += c == 'n' ? '\n' : c == 't' ? '\t' : c;
    }
  }
  return out;
}

struct Patch {
  std::string text;
  std::size_t lines = 0;
  std::uint64_t added = 0, removed = 0;

  void add(std::string_view line) {
    // Only the text stops at the limit. The callers count added and removed lines themselves, so
    // those numbers stay complete.
    if (lines == most_lines) return;
    if (lines++ > 0) text += '\n';
    text += line;
  }
};

// By path below the open folder. Hunks tell their lengths, so that no changed line is taken for a header.
std::map<std::string, Patch> read_patches(std::string_view diff) {
  std::map<std::string, Patch> patches;
  // Points into the map, whose elements stay in place when others are inserted.
  Patch* current = nullptr;
  std::string old_name;
  std::uint64_t left = 0;  // lines of the hunk
  while (!diff.empty()) {
    const std::string_view line = text::next(diff, '\n');
    // This test must come before those for headers: a removed line "-- old" reads "--- old" in the
    // diff. The note about a missing newline at the end of a file starts with a backslash, so it
    // isn't counted.
    if (left > 0 && current && !line.empty() && (line[0] == '-' || line[0] == '+')) {
      --left;
      ++(line[0] == '+' ? current->added : current->removed);
      current->add(line);
    } else if (line.starts_with("--- ")) {
      old_name = unquote(line.substr(4));
    } else if (line.starts_with("+++ ")) {
      const std::string name = unquote(line.substr(4));
      // A deleted file has "/dev/null" as its new name, so its old one counts. The 2 characters
      // cut off are the "a/" or "b/" that read_changes() asks for.
      current = &patches[(name == "/dev/null" ? old_name : name).substr(2)];
    } else if (line.starts_with("@@ ") && current) {
      // "@@ -12,5 +14 @@": without a length it is 1.
      std::string_view rest = line.substr(3);
      for (int side = 0; side < 2; ++side) {
        std::string_view range = text::next(rest, ' ');
        text::next(range, ',');
        // Both sides add up, as the diff has no context lines: "-12,5 +14" gives 5 + 1 = 6 lines
        // to come. A length of 0, as in "-3,0", adds nothing.
        left += range.empty() ? 1 : std::strtoull(std::string(range).c_str(), nullptr, 10);
      }
      current->add(line);
    }
  }
  return patches;
}

// A file that git doesn't know yet is all new.
Patch new_file(const std::string& path) {
  constexpr std::size_t most_bytes = 64000;
  Patch patch;
  const auto info = fs::statTarget(fs::here, path);
  // Such a file stays in the list, with an empty patch and zero counts. Asking for the size first
  // keeps a huge file from being read.
  if (!info || !info->isFile() || info->size >= most_bytes) return patch;
  const auto content = fs::readFile(fs::here, path);
  if (!content || !text::isValidUtf8(*content)) return patch;
  std::string_view rest = *content;
  while (!rest.empty()) {
    // A newline at the end starts no further line: "one\ntwo" and "one\ntwo\n" both count 2.
    std::string_view line = text::next(rest, '\n');
    if (line.ends_with('\r')) line.remove_suffix(1);
    ++patch.added;
    patch.add("+" + std::string(line));
  }
  return patch;
}

std::vector<ProjectChange> read_changes(const Git& git, const std::string& folder) {
  std::vector<ProjectChange> changes;
  // With "-z" the names come unquoted and end in a zero byte, so spaces and newlines in them do no
  // harm. They are relative to the repository's top, unlike those of the diff, which "--relative"
  // puts below the folder.
  const auto status = git.look({"status", "--porcelain=v1", "-z", "--no-branch", "--untracked-files=all",
                                "--ignore-submodules=dirty", "--", "."});
  if (!status || status->empty()) return changes;
  const auto diff = [&](std::string_view base) {
    // The options pin down the format that read_patches() expects, whatever the user has
    // configured. Without renames, a renamed file's patch shows its whole content as added under
    // the new name.
    return git.look({"diff", "--relative", "--no-color", "--no-ext-diff", "--no-textconv", "--unified=0",
                     "--no-renames", "--src-prefix=a/", "--dst-prefix=b/", "--ignore-submodules=dirty", base,
                     "--", "."});
  };
  auto text = diff("HEAD");
  // A diff can also fail by its size or time, so a missing HEAD is checked before the repository
  // counts as one without commits.
  const bool is_empty = !text && !git.look({"rev-parse", "--verify", "--quiet", "HEAD"});
  if (is_empty) text = diff(empty_tree);  // nothing was committed yet
  auto patches = read_patches(text.value_or(""));

  std::string_view rest = *status;
  while (!rest.empty() && changes.size() < most_files) {
    const std::string_view entry = text::next(rest, '\0');
    // The shortest entry has two letters, a space and a name of one byte.
    if (entry.size() < 4) continue;
    const bool renamed = entry[0] == 'R' || entry[0] == 'C';
    // Left in place, it would be read as the next entry.
    if (renamed) text::next(rest, '\0');  // its former name
    std::string_view path = entry.substr(3);
    if (path.starts_with(git.prefix())) path.remove_prefix(git.prefix().size());
    ProjectChange change{.path = std::string(path), .status = std::string(text::trim(entry.substr(0, 2)))};
    // The diff leaves out files that git doesn't know. A path without a text diff, such as a
    // binary file's, gets an empty patch here.
    Patch patch = change.status == "??" ? new_file(paths::join({folder, path})) : patches[change.path];
    change.patch = std::move(patch.text);
    change.added = patch.added;
    change.removed = patch.removed;
    changes.push_back(std::move(change));
  }
  return changes;
}

// The one in use, the main one, those that tarv made, the others.
int rank(std::string_view branch, const std::optional<std::string>& current) {
  if (branch == current) return 0;
  if (branch == "main" || branch == "master") return 1;
  return branch.starts_with("tarv/") ? 2 : 3;
}

std::vector<std::string> read_branches(const Git& git, const std::optional<std::string>& current) {
  std::vector<std::string> branches;
  const auto names = git.look({"for-each-ref", "--format=%(refname:short)", "refs/heads"});
  std::string_view rest = names ? std::string_view(*names) : std::string_view();
  while (!rest.empty()) branches.emplace_back(text::next(rest, '\n'));
  std::ranges::sort(branches, [&](const std::string& a, const std::string& b) {
    // The rank decides first and the name breaks ties, so "tarv/b" comes before "alpha".
    return std::tuple(rank(a, current), std::string_view(a)) <
           std::tuple(rank(b, current), std::string_view(b));
  });
  return branches;
}

}  // namespace

ProjectGitState project_git_state(const std::string& folder) {
  ProjectGitState state;
  const auto git = Git::open(folder);
  if (git) {
    state.files = read_changes(*git, folder);
    // This works before the first commit, too. It fails when HEAD points straight at a commit, and
    // then "HEAD" stands in for the name.
    const auto branch = git->look({"symbolic-ref", "--short", "HEAD"});
    state.current_branch = branch ? std::string(text::trim(*branch)) : "HEAD";
    state.branches = read_branches(*git, state.current_branch);
  }
  // Without a repository there are still suggestions, drawn from the folder's files.
  state.suggestions = project_suggestions(folder, git ? &*git : nullptr);
  return state;
}

}  // namespace tarv::project
