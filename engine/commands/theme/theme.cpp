/*
 * Reads the words after `tarv theme` into an action and a target, and hands them to the function
 * that does the work. Arguments are checked in full before an action runs, so a usage error leaves
 * the settings untouched.
 */
#include "engine/commands/theme/theme.h"

#include "engine/commands/config/change_setting.h"
#include "engine/commands/theme/theme_actions.h"
#include "engine/terminal/themes/theme_schema.h"

namespace tarv {
namespace {

struct Request {
  std::string_view action = "list";
  std::string_view target;
};

Result<Request> parse(const CommandCall& call) {
  std::vector<std::string_view> words;
  args::ArgCursor cursor(call.command.flags, call.args, {.dashPositional = true});
  while (const auto arg = TRY(cursor.next())) {
    if (arg->positional()) words.push_back(arg->text);
  }
  if (words.empty()) return Request{};
  // "ls" becomes "list" here, so the code below knows one spelling. "set night" gives the action
  // "set" and the target "night".
  const Request request{words[0] == "ls" ? "list" : words[0], words.size() > 1 ? words[1] : ""};
  // Only these two take a second word; "list night" and a bare "check" both fail on the count
  // below. "schema" is refused when JSON output is asked for.
  const bool takesTarget = request.action == "check" || request.action == "set";
  const bool known = takesTarget || request.action == "list" || request.action == "show" ||
                     (request.action == "schema" && !commands::wantsJson(call));
  if (!known || words.size() != (takesTarget ? 2u : 1u)) return fail(Error::InvalidThemeArgs);
  return request;
}

}  // namespace

Result<int> runTheme(const CommandCall& call) {
  const auto request = parse(call);
  if (!request) return commands::reportUsageError(call, Error::InvalidThemeArgs);
  if (request->action == "check") return theme_cli::checkTheme(call, request->target);
  if (request->action == "set") return commands::changeSetting(call, {"theme", request->target});
  if (request->action == "schema") {
    TRY(output::writeLine(call.out, json::toIndentedText(terminal::themeSchema())));
    return commands::succeeded;
  }
  // Only list and show get this far; the other actions have returned without needing the wish.
  const auto wish = theme_cli::readWish();
  if (!wish) {
    TRY(commands::reportFailure(call, wish.error().error, settings::unreadableText(wish.error())));
    return commands::failed;
  }
  return request->action == "show" ? theme_cli::showTheme(call, *wish) : theme_cli::listThemes(call, *wish);
}

}  // namespace tarv
