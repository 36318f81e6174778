/*
 * Puts together the suggestions for a first prompt, from the most particular to the most general.
 * task_ideas() passes one Ideas collector through the steps: changed files, the project's own
 * suggestions, phone ideas, themes of recent tasks, then ideas for the user's role, the README and
 * any project. The collector keeps the order of arrival and drops a title it already has, so an
 * earlier step wins over a later one. The texts come from constant tables, whose row order matters
 * where the first match is taken.
 */
#include "src/views/composer/ideas.h"

#include "engine/base/text/text.h"
#include "native/paths.h"
#include "src/store/db.h"
#include "src/text/i18n.h"
#include "src/text/secrets.h"
#include "src/text/words.h"

namespace tarv::views {

using app::TarvApp;
using i18n::tr;
using i18n::tr_args;
using project::TaskSuggestion;

namespace {

struct Idea {
  std::string_view title, prompt;
};

// What a changed file may need, by the words in its name. The last row is for all others.
struct FileIdea {
  std::array<std::string_view, 2> words;
  Idea idea;
};
// The first row that matches is taken, so the order is a ranking: login_test.cpp gets the sign-in
// idea, not the one for tests. A row with a single word repeats it, because an empty second word
// would be found in every name. That is also why the row of empty words matches everything and has
// to stay last.
constexpr FileIdea file_ideas[] = {
    {{"login", "auth"},
     {"Try signing in with an expired session",
      "Check what happens after a session expires mid-request. Verify that retrying does not loop or lose "
      "the "
      "current screen."}},
    {{"cart", "checkout"},
     {"Try a double tap at checkout",
      "Test rapid repeated taps and a slow response locally. Check for duplicate submissions without placing "
      "real "
      "orders."}},
    {{"search", "search"},
     {"Check what happens when you clear a search",
      "Simulate a slow query followed by clearing the field. Check that stale results cannot reappear."}},
    {{"test", "test"},
     {"Run the changed tests in {file}",
      "Run only the affected tests. Explain any failure and give me the smallest reproducible case."}},
    {{"view", "screen"},
     {"Try a narrow screen with {file}",
      "Check the updated UI with long labels and larger text. Show the first clipped or overlapping control "
      "and a "
      "minimal fix."}},
    {{"", ""},
     {"Find a regression in {file}",
      "Read the diff and its closest caller. Check a boundary case affected by the change and report only "
      "reproducible problems."}}};

constexpr Idea phone_ideas[] = {{"Try the first launch on a small iPhone",
                                 "Use a local simulator to check the first screen with large text and the "
                                 "keyboard open. Report clipped actions "
                                 "and include a screenshot if available."},
                                {"See what happens when the app goes offline",
                                 "Trace the first network request on iOS. Simulate a timeout in a local test "
                                 "and check that retry restores the "
                                 "screen without duplicate data."},
                                {"Check the iOS build before opening Xcode",
                                 "Identify the shared scheme and run a local simulator build without "
                                 "signing. Explain the first actionable error "
                                 "with its file and line."}};

struct ThemeIdea {
  std::array<std::string_view, 4> words;
  Idea idea;
};
// The words are looked for inside folded titles, so they are written in lower case and may be
// stems: "animat" finds both "animated" and "animation". Between equal scores the earlier row goes
// first.
constexpr ThemeIdea theme_ideas[] = {
    {{"token", "cost", "budget", "usage"},
     {"Measure the cost of a small task",
      "Use a mock provider to count calls, input size and retries on a small edit. Show where we send "
      "redundant "
      "context."}},
    {{"animat", "motion", "shimmer", "scroll"},
     {"Check animation smoothness",
      "Trace the busiest animation in this project. Look for a redraw that continues after the view closes "
      "and verify "
      "a fix."}},
    {{"queue", "crew", "agent", "thread"},
     {"Test a handoff between tasks",
      "Trace what happens when a follow-up arrives during a run. Check for duplicate execution or messages "
      "lost on "
      "cancellation."}},
    {{"deploy", "release", "build", "install"},
     {"Rehearse a release locally",
      "Use the existing packaging scripts to check versioning and required files. Stop before publishing or "
      "installing."}},
    {{"sidebar", "composer", "layout", "settings"},
     {"Check layout at small widths",
      "Review the main navigation and input at the smallest supported size. Find a clipped control and "
      "verify a "
      "fix."}},
    {{"memory", "lag", "slow", "performance"},
     {"Check idle resource use",
      "Identify recurring work after a task finishes and measure its impact before suggesting changes."}}};

struct RoleIdeas {
  std::string_view role;
  std::array<Idea, 2> ideas;
};
// The entry with the empty role has to stay first, since role() falls back to index 0.
constexpr RoleIdeas role_ideas[] = {
    {"",
     {{{"Find what delays the first screen",
        "Trace startup from the entry point. Identify one avoidable file read or slow operation."},
       {"Turn a recent bug fix into a regression test",
        "Inspect a recently changed function and add one focused regression test for an uncovered edge "
        "case."}}}},
    {"founder",
     {{{"Improve the first run",
        "Identify a barrier to completing the first task and suggest a concrete change."},
       {"Prepare a release note",
        "Summarize the latest user-visible changes from the commit history in plain language."}}}},
    {"researcher",
     {{{"Check the evidence",
        "Compare the main claims in the docs to the implementation and cite the relevant files."},
       {"Trace a result", "Explain how an input becomes an output, with links to the relevant code."}}}},
    {"designer",
     {{{"Polish the first screen",
        "Review spacing, typography and keyboard focus in the first screen. Propose one specific "
        "improvement."},
       {"Check small windows",
        "Find where controls clip in a narrow window and fix the highest-impact issue."}}}}};

constexpr Idea general_ideas[] = {
    {"Map a typical user journey",
     "Follow the most common task from entry point to saved result. Note the files involved and one likely "
     "failure "
     "point."},
    {"Find expensive background work",
     "Locate polling, uncached reads or repeated network requests. Quantify the most likely source of idle "
     "overhead."},
    {"Plan a safe release",
     "List the shortest build and smoke checks for this project based on the existing scripts."},
    {"Improve error recovery",
     "Trace the most common failing action and suggest a recovery message that tells the user what to do."},
    {"Explain the last three commits",
     "Summarize the three most recent commits and identify which user flows they affected."},
    {"Find a quick accessibility fix",
     "Check visible labels, keyboard focus and contrast on the main screen. Fix one issue and verify it."}};

bool is_personal() {
  return db::preferences().flag("memory_enabled", true);
}

// An unset or unknown role, or memory turned off, gives the first entry. The reference is into a
// constant table, so it stays valid after the call.
const RoleIdeas& role() {
  const std::string chosen = is_personal() ? db::preferences().text("profile_role").value_or("") : "";
  const auto* const found = std::ranges::find(role_ideas, chosen, &RoleIdeas::role);
  return found == std::end(role_ideas) ? role_ideas[0] : *found;
}

// Tells whether a changed file is worth a suggestion: it still exists by its status, has a known
// source extension, and lies outside hidden, generated and dependency folders.
bool is_source(const ProjectChange& change) {
  const std::string& path = change.path;
  const std::string_view name = paths::name(path);
  const std::size_t dot = name.rfind('.');
  // idea_for() puts the path between backticks in a prompt, so a backtick or line break in it
  // would end the quotation early. A name without a dot has to leave here too, because dot + 1 is
  // used below to cut out the extension.
  if (change.status.contains('D') || dot == std::string_view::npos ||
      path.find_first_of("\n\r`") != std::string::npos)
    return false;
  // The last piece is the file name itself, so .eslintrc.js is refused just like anything under
  // .github/.
  for (std::string_view rest = path; !rest.empty();) {
    const std::string_view folder = text::next(rest, '/');
    if (folder.starts_with('.') || text::isOneOf(folder, {"dist", "Pods", "build", "target", "vendor",
                                                          "xcuserdata", "DerivedData", "node_modules"}))
      return false;
  }
  return text::isOneOf(name.substr(dot + 1),
                       {"kt",  "ts",   "js",   "rs",   "py",    "go",     "rb",  "tsx", "jsx", "zig", "css",
                        "vue", "dart", "html", "java", "swift", "svelte", "cpp", "cc",  "c",   "h"}) &&
         !path.contains(".generated.") && !path.contains(".min.") && !words::looks_like_secret(path);
}

// The title gets the bare file name and the prompt the whole path. Matching uses the folded name
// up to its first dot, so Button.module.css is matched as "button".
TaskSuggestion idea_for(const std::string& path) {
  const std::string name(paths::name(path)), stem = words::folded(name.substr(0, name.find('.')));
  const bool is_layout = name.ends_with(".css") || name.ends_with(".tsx");
  // Style sheets and .tsx files take the "view" row whatever they are called, unless an earlier
  // row matches first. The search cannot come back empty, thanks to the last row's empty words, so
  // the pointer is used unchecked.
  const FileIdea* found = std::ranges::find_if(file_ideas, [&](const FileIdea& row) {
    return stem.contains(row.words[0]) || stem.contains(row.words[1]) ||
           (row.words[0] == "view" && is_layout);
  });
  return {tr_args(found->idea.title, {{"file", name}}),
          tr_args("Review the local changes in `{file}`. {idea}",
                  {{"file", path}, {"idea", tr(found->idea.prompt)}})};
}

// Collects suggestions in the order they are added, with the title as the key. Titles are compared
// after translation and filling in, so the same idea under two different titles is kept twice.
class Ideas {
 public:
  explicit Ideas(std::string project) : project_(std::move(project)) {}
  void add_whole(TaskSuggestion idea) {
    if (std::ranges::find(list_, idea.title, &TaskSuggestion::title) == list_.end())
      list_.push_back(std::move(idea));
  }
  // An empty title stands for the idea's own. The prompt is led by the project's name, if there is
  // one: "In demo: Review spacing…".
  void add(const Idea& idea, std::string title = {}) {
    if (title.empty()) title = tr(idea.title);
    add_whole({std::move(title),
               project_.empty()
                   ? tr(idea.prompt)
                   : tr_args("In {project}: {idea}", {{"project", project_}, {"idea", tr(idea.prompt)}})});
  }
  // The title names the project.
  void add_here(const Idea& idea, const char* title) {
    add(idea, project_.empty() ? tr(idea.title)
                               : tr_args(title, {{"idea", tr(idea.title)}, {"project", project_}}));
  }
  // Moves the list out, so it belongs at the very end, after the last add.
  std::vector<TaskSuggestion> take() { return std::move(list_); }

 private:
  std::string project_;
  std::vector<TaskSuggestion> list_;
};

// Suggests up to two files, those with the most changed lines first. A file with 40 lines added
// and 5 removed (45) comes before one with 12 and 30 (42); equal ones keep their order. The
// pointers are into the caller's list, which has to stay unchanged meanwhile.
void add_changed_files(const std::vector<ProjectChange>& changes, Ideas& out) {
  constexpr std::size_t longest = 36, most = 2;
  std::vector<const ProjectChange*> files;
  for (const ProjectChange& change : changes) {
    if (is_source(change)) files.push_back(&change);
  }
  std::ranges::stable_sort(files, std::greater(),
                           [](const ProjectChange* change) { return change->added + change->removed; });
  for (std::size_t i = 0; i < std::min(most, files.size()); i++) {
    const std::string_view name = paths::name(files[i]->path);
    // The limit is for the name up to its first dot, counted in bytes. It is checked after the two
    // are picked, so a name that is too long leaves its place unused.
    if (name.substr(0, name.find('.')).size() <= longest) out.add_whole(idea_for(files[i]->path));
  }
}

// Takes the first ten tasks that are not archived, in the order the project holds them.
// add_themes() relies on both the limit of ten and the folding.
std::vector<std::string> latest_titles(const TarvApp& app, const ProjectGroup& project) {
  constexpr std::size_t most = 10;
  std::vector<std::string> out;
  for (const ThreadEntry& task : project.threads) {
    if (out.size() < most && !app.work.archived.contains(task.id)) out.push_back(words::folded(task.title));
  }
  return out;
}

// One sign is enough: a path under a top-level ios/ folder, a Swift file anywhere, or a title that
// names the platform or its tools.
bool is_for_phones(const std::vector<ProjectChange>& changes, const std::vector<std::string>& titles) {
  const auto names_one = [](std::string title) {
    // Punctuation becomes spaces, so that "fix:ios-build" reads "fix ios build" and its words
    // stand apart. The title is taken by value because it is altered here.
    std::ranges::replace_if(
        title, [](char c) { return !text::isWordChar(c); }, ' ');
    return std::ranges::any_of(std::array{"iphone", "xcode", "ios"},
                               [&](const char* word) { return text::holdsWord(title, word); });
  };
  return std::ranges::any_of(changes,
                             [](const ProjectChange& change) {
                               return change.path.starts_with("ios/") || change.path.ends_with(".swift");
                             }) ||
         std::ranges::any_of(titles, names_one);
}

// The two that the latest tasks were most about.
void add_themes(const std::vector<std::string>& titles, Ideas& out) {
  // Each title adds to a theme once, however many of the theme's words it has, and earlier titles
  // weigh more. A theme in titles 0 and 3 gets 10 + 7 = 17 and beats one found only in title 1,
  // with 9.
  std::vector<std::pair<std::size_t, const ThemeIdea*>> scored;
  for (const ThemeIdea& theme : theme_ideas) {
    std::size_t score = 0;
    for (std::size_t i = 0; i < titles.size(); i++) {
      if (std::ranges::any_of(theme.words, [&](std::string_view word) { return titles[i].contains(word); }))
        score += 10 - i;
    }
    if (score > 0) scored.emplace_back(score, &theme);
  }
  std::ranges::stable_sort(scored, std::greater(), &std::pair<std::size_t, const ThemeIdea*>::first);
  for (std::size_t i = 0; i < std::min<std::size_t>(2, scored.size()); i++) out.add(scored[i].second->idea);
}

}  // namespace

std::vector<TaskSuggestion> task_ideas(const TarvApp& app) {
  const std::string& folder = app.work.active_folder();
  const auto project = std::ranges::find(app.work.projects, folder, &ProjectGroup::path);
  const bool known = project != app.work.projects.end();
  // A folder that is not among the projects still gets a display name; no folder gives an empty
  // one, and then the texts name no project.
  Ideas out(known ? project->name : folder.empty() ? "" : project::project_display_name(folder));
  // The loaded changes and suggestions may belong to another folder than the active one, and are
  // used only when the two agree.
  const bool has_state = app.project.folder == folder;
  if (has_state) {
    add_changed_files(app.project.changes, out);
    for (const TaskSuggestion& each : app.project.suggestions) out.add_whole(each);
  }
  if (known) {
    const std::vector<std::string> titles = latest_titles(app, *project);
    // Phone ideas need both the loaded state and a known project, while themes need only the
    // project's titles.
    if (has_state && is_for_phones(app.project.changes, titles))
      for (const Idea& idea : phone_ideas) out.add(idea);
    add_themes(titles, out);
  }
  // From here on nothing depends on a project or its state. The role's two ideas are offered in
  // any case, which is what keeps the list from being empty.
  for (const Idea& idea : role().ideas) out.add_here(idea, "{idea} in {project}");
  // Added whole, so its prompt goes without the "In {project}:" lead that add() would put before
  // it.
  out.add_whole(
      {known ? tr_args("Try setting up {project} from the README", {{"project", project->name}})
             : tr("Try setting up this from the README"),
       tr("Compare the README setup steps to the build files. Flag stale commands with replacements.")});
  for (const Idea& idea : general_ideas) out.add_here(idea, "{idea} · {project}");
  return out.take();
}

}  // namespace tarv::views
