/*
 * Proposes tasks for a project by what lies in its folder and by its latest commit.
 * project_suggestions() passes one list through the suggest functions in a fixed order;
 * Suggestions drops repeated titles and whatever comes after the limit, so the order of the calls
 * is the order of importance. Folder answers their questions about files. Nothing is run except
 * one git log, and what can't be read leads to fewer suggestions.
 */
#include "src/project/suggestions.h"

#include <fmt/format.h>

#include "engine/base/files/files.h"
#include "engine/base/text/text.h"
#include "native/paths.h"
#include "src/project/git.h"
#include "src/text/i18n.h"
#include "src/text/secrets.h"
#include "src/text/words.h"
#include "src/ui/unicode.h"

namespace tarv::project {

using i18n::tr;
using i18n::tr_args;

namespace {

constexpr std::size_t most_suggestions = 6;

class Suggestions {
 public:
  // Translates both texts, so it takes fixed ones. Texts with names filled in go to add_filled(),
  // since the translation must happen before the filling.
  void add(std::string_view title, std::string_view prompt) { add_filled(tr(title), tr(prompt)); }
  void add_filled(std::string title, std::string prompt) {
    // Compares the titles as the user will see them, after translation.
    const bool known = std::ranges::count(list_, title, &TaskSuggestion::title) > 0;
    if (list_.size() < most_suggestions && !known) list_.push_back({std::move(title), std::move(prompt)});
  }
  std::size_t size() const { return list_.size(); }
  // Moves the list out, so it must be the last call.
  std::vector<TaskSuggestion> take() { return std::move(list_); }

 private:
  std::vector<TaskSuggestion> list_;
};

// Looks at one folder in two ways: has_file() and read() ask the file system anew at each call,
// while has_folder() and has_ending() search the listing made at the start.
class Folder {
 public:
  explicit Folder(const std::string& path) : path_(path) {
    const auto folder = fs::openDir(fs::here, path);
    auto entries = folder ? fs::list(*folder) : fail(folder.error());
    // When the folder can't be listed, the entries stay empty and the searches in them find
    // nothing.
    if (entries) entries_ = std::move(*entries);
  }
  bool has_file(std::initializer_list<std::string_view> names) const {
    return std::ranges::any_of(names, [&](std::string_view name) {
      // The name may hold a subfolder, as in "app/Cargo.toml". Whatever exists and is no folder
      // counts.
      const auto info = fs::statTarget(fs::here, paths::join({path_, name}));
      return info && !info->isFolder();
    });
  }
  bool has_folder(std::string_view name) const {
    return std::ranges::any_of(entries_, [&](const fs::Entry& entry) {
      return entry.name == name && entry.kind == fs::FileKind::folder;
    });
  }
  // Folders count as well, which matters for ".xcodeproj": Xcode keeps its projects in folders
  // with that ending.
  bool has_ending(std::string_view ending) const {
    return std::ranges::any_of(entries_,
                               [&](const fs::Entry& entry) { return entry.name.ends_with(ending); });
  }
  std::string read(std::string_view name) const {
    return fs::readFile(fs::here, paths::join({path_, name})).value_or("");
  }

 private:
  // Refers to the caller's string, which must outlive this object. A temporary given to the
  // constructor would leave it dangling.
  const std::string& path_;
  std::vector<fs::Entry> entries_;
};

// The newest subject among the last 4 commits that is worth showing. It passes over merges, which
// say little about the work, and over lines that look like a secret, as the text ends up in a
// title and a prompt. Empty when none of the 4 will do.
std::string latest_subject(const Git& git) {
  const auto log = git.look({"log", "-n", "4", "--pretty=format:%s"});
  std::string_view rest = log ? std::string_view(*log) : std::string_view();
  while (!rest.empty()) {
    const std::string_view line = ui::trim_white_space(text::next(rest, '\n'));
    if (!line.empty() && !line.starts_with("Merge ") && !words::looks_like_secret(line))
      return std::string(line);
  }
  return {};
}

void suggest_commit(Suggestions& list, const Git& git) {
  constexpr std::size_t most = 42;
  const std::string subject = latest_subject(git);
  if (subject.empty()) return;
  const bool fits = words::count_chars(subject) <= most;
  // A long subject keeps 42 - 3 = 39 characters, and the dots bring it back to 42. Trimming avoids
  // a space before the dots when the cut falls between words. The prompt below gets the subject
  // uncut.
  const std::string shown =
      fits ? subject : std::string(ui::trim_white_space(words::first_chars(subject, most - 3))) + "...";
  list.add_filled(tr_args("Review recent commit: {subject}", {{"subject", shown}}),
                  tr_args("Inspect the latest commit (`{subject}`) and check for regressions, missing edge "
                          "cases, or follow-up cleanup.",
                          {{"subject", subject}}));
}

// Takes one of three cases. A Rust app beside a Zig build comes first, even when there is a
// Cargo.toml at the top, too; then Rust alone; then Zig alone.
void suggest_native(Suggestions& list, const Folder& folder) {
  const bool root = folder.has_file({"Cargo.toml"}), app = folder.has_file({"app/Cargo.toml"}),
             zig = folder.has_file({"build.zig"});
  if (app && zig) {
    list.add("Audit failing tests in app/",
             "Run the test suite in `app/` and diagnose any failing or flaky tests with minimal fixes.");
    list.add("Check build.zig and build scripts",
             "Inspect `build.zig` and workspace build scripts for stale flags, unused steps, or "
             "cross-platform build "
             "issues.");
  } else if (app || root) {
    // When both the top and "app" have a Cargo.toml, the wording for the whole workspace wins.
    list.add(root ? "Run cargo test in the Rust workspace" : "Run cargo test in app/",
             root ? "Run `cargo test` in the Rust workspace, list compiler warnings, and fix the "
                    "highest-impact issues."
                  : "Run `cargo test` in app/, list compiler warnings, and fix the highest-impact issues.");
    list.add("Audit Cargo.toml dependencies",
             "Inspect `Cargo.toml` dependencies and module boundaries for unused crates, feature bloat, or "
             "compile "
             "bottlenecks.");
  } else if (zig) {
    list.add(
        "Run zig build test",
        "Run `zig build test` and inspect `build.zig` for failing assertions or platform target issues.");
  }
}

void suggest_node(Suggestions& list, const Folder& folder) {
  if (!folder.has_file({"package.json"})) return;
  // A file that can't be read gives an empty text, in which no name is found.
  const std::string package = text::lowered(folder.read("package.json"));
  const auto names = [&](std::string_view word) {
    // Searches the raw text and doesn't parse the JSON, so the word may be a key or a value
    // anywhere in it. The quotes keep "react" from matching "react-dom". The words must be in
    // lower case, like the text.
    return package.find(fmt::format("\"{}\"", word)) != package.npos;
  };
  // The order decides when several are named: a Next.js project lists "react" as well, and an
  // Astro project may list "vite". The more specific one has to be asked for first.
  const std::string framework = names("next")    ? "Next.js"
                                : names("astro") ? "Astro"
                                : names("vite")  ? "Vite"
                                : names("react") ? "React"
                                                 : "";
  if (!framework.empty()) {
    const i18n::Argument name{"framework", framework};
    list.add_filled(
        tr_args("Inspect {framework} mobile layout & performance", {name}),
        tr_args("Audit the {framework} views for mobile overflow, layout shifts, and heavy client bundles.",
                {name}));
    // Together with the one above, a framework takes up to 2 of the 6 places.
    list.add_filled(tr_args("Audit {framework} routes and handlers", {name}),
                    tr_args("Trace the main {framework} routes and API handlers for error handling, loading "
                            "states, and edge cases.",
                            {name}));
  }
  if (names("test") || names("lint")) {
    list.add(
        "Run project test and lint scripts",
        folder.has_file({"bun.lock", "bun.lockb"})
            ? "Run the test and lint scripts from `package.json` using bun and fix any failing checks."
            : "Run the test and lint scripts from `package.json` using the configured package runner and "
              "fix any failing checks.");
  }
}

// These checks don't exclude each other, except for the last two, so a project in several
// languages gets a suggestion for each while there is room.
void suggest_others(Suggestions& list, const Folder& folder) {
  if (folder.has_file({"pyproject.toml", "requirements.txt"})) {
    list.add("Run Python tests and check types",
             "Run the Python test suite and audit key modules for unhandled exceptions or missing type "
             "annotations.");
  }
  if (folder.has_file({"go.mod"})) {
    list.add("Run go test with race detector",
             "Run `go test -race ./...` and investigate any failing tests or concurrency hazards.");
  }
  // The package is a file, while the other two are recognised by the ending of an entry whose name
  // varies.
  if (folder.has_file({"Package.swift"}) || folder.has_ending(".xcodeproj") ||
      folder.has_ending(".xcworkspace")) {
    list.add(
        "Check Swift build and UI states",
        "Verify the Swift target builds cleanly and audit main views for layout clipping or state bugs.");
  }
  // A project with a Wrangler configuration gets no suggestion for its Dockerfile.
  if (folder.has_file({"wrangler.toml", "wrangler.json", "wrangler.jsonc"})) {
    list.add("Audit Cloudflare Worker config",
             "Inspect the Wrangler configuration, bindings, and request handlers for misconfigurations or "
             "cold-start "
             "overhead.");
  } else if (folder.has_file({"Dockerfile"})) {
    list.add("Review Dockerfile layers and size",
             "Inspect the `Dockerfile` for layer caching efficiency, security best practices, and image size "
             "reductions.");
  }
}

// Such folder names say less about a project than its build files, so these come last and fill the
// places that are left.
void suggest_by_folders(Suggestions& list, const Folder& folder) {
  if (folder.has_folder("tests")) {
    list.add("Check test coverage in tests/",
             "Review `tests/` against recent source changes and add a focused regression test for an "
             "uncovered edge "
             "case.");
  }
  if (folder.has_folder("scripts")) {
    list.add("Audit automation in scripts/",
             "Inspect `scripts/` for brittle paths, missing error handling, or outdated commands.");
  }
  if (folder.has_folder("docs")) {
    list.add(
        "Verify docs/ against current code",
        "Compare key guides in `docs/` against the current implementation and flag outdated instructions.");
  }
  // Nearly any project has this folder, so it serves as a filler: with 3 suggestions in the list
  // it becomes the fourth, with 4 it is left out.
  if (folder.has_folder("src") && list.size() <= 3) {
    list.add("Audit error handling in src/",
             "Scan `src/` for silent error swallowing, panics, or missing user-facing recovery messages.");
  }
}

}  // namespace

std::vector<TaskSuggestion> project_suggestions(const std::string& path, const Git* git) {
  const auto info = fs::statTarget(fs::here, path);
  // Without this check, an empty path would have the names looked up relative to the working
  // directory.
  if (path.empty() || !info || !info->isFolder()) return {};
  const Folder folder(path);
  Suggestions list;
  // The pointer is null outside a repository; the suggestions from the files still follow.
  if (git) suggest_commit(list, *git);
  suggest_native(list, folder);
  suggest_node(list, folder);
  suggest_others(list, folder);
  suggest_by_folders(list, folder);
  return list.take();
}

}  // namespace tarv::project
