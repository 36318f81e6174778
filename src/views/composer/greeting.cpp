// The headline of a new task; another one each time.
#include "engine/base/system/env.h"
#include "engine/base/text/text.h"
#include "native/folders.h"
#include "src/store/db.h"
#include "src/text/i18n.h"
#include "src/text/secrets.h"
#include "src/text/words.h"
#include "src/views/composer/ideas.h"

namespace tarv::views {

using app::TarvApp;

namespace {

std::string role_greeting() {
  // With memory off the stored role is not read; an empty or unknown role ends at "build".
  const std::string role = db::preferences().flag("memory_enabled", true)
                               ? db::preferences().text("profile_role").value_or("")
                               : "";
  const char* verb = role == "founder"      ? "ship"
                     : role == "researcher" ? "explore"
                     : role == "designer"   ? "design"
                                            : "build";
  return std::string("What should we ") + verb + " today?";
}

// The account's name, where it is somebody's.
std::string user_name() {
  const std::string name(env::get("USER").value_or(env::get("USERNAME").value_or("")));
  const std::size_t length = words::count_chars(name);
  // Digits and ASCII punctuation rule a name out, while bytes above 127 pass, so accented letters
  // in UTF-8 are kept: "josé" is taken, "anna2" and "j.doe" are not.
  const bool is_word = std::ranges::all_of(
      name, [](char c) { return text::isLetterOrDigit(c) ? !text::isDigit(c) : (c & 0x80) != 0; });
  if (length < 2 || length > 16 || !is_word || text::isOneOf(name, {"admin", "root", "user", "test"}))
    return {};
  return words::capitalized(name);
}

// The open project's, where it says something.
std::string project_name(const TarvApp& app) {
  // An empty result makes greeting() ask a question without a project in it. The home folder
  // counts as no project.
  const auto project = std::ranges::find(app.work.projects, app.work.cwd, &ProjectGroup::path);
  if (project == app.work.projects.end() || app.work.cwd == native::homeFolder().value_or("")) return {};
  const std::string& name = project->name;
  const bool says_little = text::isOneOf(words::folded(name), {"project", "dynamic", "untitled"});
  if (says_little || words::count_chars(name) > 22 || name.find_first_of("/\\\n") != std::string::npos ||
      words::looks_like_secret(name))
    return {};
  return name;
}

}  // namespace

// The choice follows the count in app.window.greeting, which is only read here, so drawing again
// does not change the headline by itself. Languages other than English get one fixed line.
std::string greeting(const TarvApp& app) {
  if (i18n::current_language() != "en") return i18n::tr("What shall we work on?");
  const std::size_t turn = app.window.greeting;
  const bool personal = db::preferences().flag("memory_enabled", true);
  // Turns 0, 4, 8 and so on go to the name, ahead of the switch: turn 8 would otherwise be 8 % 5 =
  // 3, the "Back to" question. Without a usable name the switch decides after all.
  if (personal && turn % 4 == 0 && db::preferences().flag("use_account_name", false)) {
    if (const std::string name = user_name(); !name.empty()) return "What’s next, " + name + "?";
  }
  const std::string project = personal ? project_name(app) : "";
  switch (turn % 5) {
    case 1:
      return project.empty() ? "Where should we start?" : "What’s next for " + project + "?";
    case 2:
      return "What needs a closer look?";
    case 3:
      return project.empty() ? "What’s on your mind?" : "Back to " + project + "?";
    case 4:
      return "What can we make better?";
    default:
      return role_greeting();
  }
}

}  // namespace tarv::views
