/*
 * Turns the words after `tarv mod` into a Request, or into a UsageProblem that says what is wrong
 * and whose usage to show. The `subcommands` table drives it: find looks up names and aliases,
 * parseRequest takes the operand counts from it, and usageOf prints its synopses. Flags come from
 * the caller's CommandSpec instead, so a subcommand with flags needs an entry in both.
 */
#include "engine/commands/mods/request.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/base/text/display_text.h"
#include "engine/base/text/text.h"

namespace tarv::mod_cli {
namespace {

struct Subcommand {
  std::string_view name;
  std::string_view synopsis;
  std::string_view listed;  // the synopsis among the others
  std::string_view description;
  std::string_view arityProblem;
  // Entries that leave out both counts take exactly one operand.
  std::size_t fewest = 1;
  std::size_t most = 1;
  std::string_view alias = {};
};

constexpr std::string_view needsName = "needs one mod NAME.";
constexpr Subcommand subcommands[] = {
    {"list", "list [--json]", "list [--json]", "list installed mods", "takes no arguments.", 0, 0, "ls"},
    {"show", "show NAME [--json]", "show NAME [--json]", "show details for an installed mod", needsName},
    {"add", "add [--yes] <folder|git URL[@ref]>", "add SOURCE [--yes]",
     "install from a folder or git URL[@ref]", "needs one folder or git URL."},
    {"update", "update [--yes] [NAME]", "update [NAME] [--yes]", "update one mod, or every installed mod",
     "takes at most one mod NAME.", 0, 1},
    {"enable", "enable NAME", "enable NAME", "enable an installed mod (alias: on)", needsName, 1, 1, "on"},
    {"disable", "disable NAME", "disable NAME", "disable an installed mod (alias: off)", needsName, 1, 1,
     "off"},
    {"remove", "remove NAME", "remove NAME", "remove an installed mod", needsName, 1, 1, "rm"},
};

const Subcommand* find(std::string_view word) {
  const auto found = std::ranges::find_if(subcommands, [&](const Subcommand& each) {
    // Several entries have an empty alias. Without the test for an empty word, usageOf("") would
    // find "show", the first of them, instead of falling through to the general usage.
    return word == each.name || (!word.empty() && word == each.alias);
  });
  return found == std::end(subcommands) ? nullptr : found;
}

UsageProblem unknown(std::string_view word) {
  args::DidYouMean meant(word);
  for (const Subcommand& each : subcommands) meant.offer(each.name);
  return {fmt::format("'{}' isn't an tarv mod command{}", text::sanitized(word),
                      meant.best().empty() ? "." : fmt::format("; did you mean {}?", meant.best())),
          ""};
}

args::FlagSet flagsOf(const CommandSpec& command, std::string_view subcommand) {
  for (const SubcommandSpec& each : command.subcommands) {
    // The name is the text up to the first space, or all of it when there is none. A subcommand
    // that isn't in the spec gets an empty flag set.
    if (each.text.substr(0, each.text.find(' ')) == subcommand) return each.flags;
  }
  return {};
}

bool isHelpFlag(std::string_view word) {
  return word == "-h" || word == "--help";
}

}  // namespace

std::expected<Request, UsageProblem> parseRequest(const CommandSpec& command, args::Args words) {
  if (words.empty()) return Request{.subcommand = "list"};
  if (isHelpFlag(words[0]) || words[0] == "help") return Request{.help = true};
  const Subcommand* subcommand = find(words[0]);
  if (!subcommand) return std::unexpected(unknown(words[0]));
  // Takes the name from the table and not the word typed: "rm" becomes "remove", which is what
  // dispatch and change compare with. It also points to static text, so it outlives the words.
  Request request{.subcommand = subcommand->name};
  const auto refuse = [&](std::string_view problem, std::string_view separator = " ") {
    return std::unexpected(
        UsageProblem{fmt::format("tarv mod {}{}{}", subcommand->name, separator, problem), subcommand->name});
  };
  words = words.subspan(1);
  // A help flag anywhere after the subcommand wins over wrong flags and operand counts, because it
  // is looked for before they are read.
  if (std::ranges::any_of(words, isHelpFlag)) {
    request.help = true;
    return request;
  }
  args::ArgCursor cursor(flagsOf(command, subcommand->name), words);
  std::size_t operands = 0;
  while (true) {
    const auto arg = cursor.next();
    // The result has two layers: a failure outside is a problem with a flag, an empty value inside
    // is the end of the words.
    if (!arg) return refuse(args::describe(*cursor.issue()), ": ");
    if (!*arg) break;
    if ((*arg)->is("--json")) request.json = true;
    if ((*arg)->is("--yes")) request.yes = true;
    // The first operand is kept but all are counted, so `show a b` reaches 2 and is refused below.
    if ((*arg)->positional() && operands++ == 0) request.operand = (*arg)->text;
  }
  if (operands < subcommand->fewest || operands > subcommand->most) return refuse(subcommand->arityProblem);
  return request;
}

std::string usageOf(std::string_view name) {
  if (const Subcommand* one = find(name)) return fmt::format("usage: tarv mod {}\n", one->synopsis);
  std::string usage = "usage: tarv mod <command> ...\n\n";
  for (const Subcommand& each : subcommands)
    usage += fmt::format("  {:<28}{}\n", each.listed, each.description);
  return usage;
}

}  // namespace tarv::mod_cli
