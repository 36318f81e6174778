/*
 * Reads the words and flags of `tarv config` into a ConfigArgs, or says why they don't fit
 * together. parseArgs gathers everything first, then checks the action, the number of words and
 * the flags that go with it. Actions that take a key end in checkKey, which looks at the key after
 * it has been brought to its current spelling.
 */
#include "engine/commands/config/config_args.h"

#include <algorithm>

namespace tarv::config_cli {
namespace {

using Action = ConfigArgs::Action;
using settings::ListScope;

// In the order of ConfigArgs::Action, since parseArgs casts a word's index to the action: "unset"
// is at 3, which is Action::unset. Change both together.
constexpr std::string_view actionWords[] = {"list", "get", "set", "unset", "schema"};

std::unexpected<ArgsProblem> refuse(std::string_view message) {
  return std::unexpected(ArgsProblem{.message = std::string(message)});
}

// What is wrong with the number of words after the action; empty when all is well.
std::string_view checkCount(Action action, args::Args words) {
  switch (action) {
    case Action::list:
    case Action::schema:
      // The action word is counted too, so one word means no key, and "get fast_mode" is two.
      return words.size() > 1 ? "list and schema take no key" : "";
    case Action::get:
    case Action::unset:
      if (words.size() > 2) return "get and unset take one key";
      return words.size() < 2 ? "get and unset need a key, as in tarv config get fast_mode" : "";
    case Action::set:
      if (words.size() == 3) return "";
      // Catches "set fast_mode=true", which arrives as two words, the last with the equals sign.
      return words.back().contains('=')
                 ? "set takes the key and the value as two words, as in tarv config set fast_mode true"
                 : "set needs a key and a value, as in tarv config set fast_mode true";
  }
  return "";
}

std::expected<ConfigArgs, ArgsProblem> checkKey(ConfigArgs out) {
  if (out.key.empty()) return refuse("the key is empty");
  if (const auto unknown = settings::checkKeyPath(out.key))
    return std::unexpected(ArgsProblem{Error::UnknownConfigSetting, settings::unknownText(*unknown, {})});
  // get may be combined with a scope and --show-origin; the checks below hold for set and unset.
  if (out.action == Action::get) return out;
  if (out.showOrigin) return refuse("--show-origin goes with list and get");
  if (out.scope == ListScope::workspace) {
    return std::unexpected(
        ArgsProblem{Error::WorkspaceConfigWrite,
                    "preferences apply to every workspace, so set and unset don't take --workspace"});
  }
  return out;
}

}  // namespace

std::expected<ConfigArgs, ArgsProblem> parseArgs(const CommandCall& call) {
  ConfigArgs out;
  std::vector<std::string_view> words;
  args::ArgCursor cursor(call.command.flags, call.args, {.dashPositional = call.command.dashPositional});
  while (true) {
    const auto arg = cursor.next();
    // An empty message tells reportProblem that a flag is at fault and that the words must come
    // from reportUsageError.
    if (!arg) return refuse("");
    if (!*arg) break;
    if ((*arg)->positional()) words.push_back((*arg)->text);
    // --global and --workspace write the same field, so the later one stands.
    if ((*arg)->is("--global")) out.scope = ListScope::global;
    if ((*arg)->is("--workspace")) out.scope = ListScope::workspace;
    if ((*arg)->is("--show-origin")) out.showOrigin = true;
    if ((*arg)->is("--json")) out.json = true;
    if ((*arg)->is("--project")) out.project = true;
  }
  if (words.size() > 3)
    return refuse("takes at most a command, a key, and a value; quote a value with spaces");
  if (!words.empty()) {
    const auto word = std::ranges::find(actionWords, words[0]);
    if (word == std::end(actionWords)) return refuse("the first word is list, get, set, unset, or schema");
    out.action = static_cast<Action>(word - std::begin(actionWords));
  }
  // Comes before the return for no words, so that a bare "tarv config --project" is refused rather
  // than taken as a list.
  if (out.project && out.action != Action::schema) return refuse("--project goes with tarv config schema");
  // Without words the action stays list, with whatever scope and output flags were given.
  if (words.empty()) return out;
  if (const std::string_view problem = checkCount(out.action, words); !problem.empty())
    return refuse(problem);
  if (out.action == Action::list) return out;
  if (out.action == Action::schema) {
    const bool more = out.scope != ListScope::all || out.showOrigin || out.json;
    return more ? std::expected<ConfigArgs, ArgsProblem>(refuse("schema takes only --project")) : out;
  }
  out.key = settings::matchKnownKey(words[1]);
  // A view, not a copy: the command line's text must outlive the ConfigArgs.
  if (out.action == Action::set) out.value = words[2];
  return checkKey(std::move(out));
}

}  // namespace tarv::config_cli
