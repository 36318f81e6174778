/*
 * Mends shell calls whose arguments are nearly right, guesses a missing action and reports fields
 * that don't fit the action. repairArguments runs four repairs on the same object. A repair
 * returns the name of a member it changed, or nothing when it left the arguments as they were.
 * inferAction and findProblems just read the arguments, using the same table of fields as the rest
 * of the shell call.
 */
#include "engine/shell/shell_repair.h"

#include "engine/base/text/escape.h"
#include "engine/base/text/text.h"
#include "engine/shell/shell_fields.h"
#include "native/paths.h"

namespace tarv::shell {

namespace {

bool hasText(std::string_view text) {
  return !text::trim(text, text::wideBlanks).empty();
}

// Values that models write for "none".
bool saysNone(const json::Value* value) {
  if (!value || standsForNull(*value) || value->boolean() == false) return true;
  const std::string* text = value->string();
  // "none" may have blanks around it, but a text of blanks alone does not count as none.
  return text && (text->empty() || text::equalsIgnoreCase(text::trim(*text, text::wideBlanks), "none"));
}

std::optional<std::string> repairFolder(json::Value& arguments) {
  // A folder already given in cwd wins, and the other names are then left alone.
  if (!saysNone(arguments.find("cwd"))) return std::nullopt;
  for (std::string_view alias :
       {"workdir", "working_directory", "working_dir", "workingDirectory", "cwd_path", "directory", "dir"}) {
    const json::Value* value = arguments.find(alias);
    if (!value) continue;
    // An alias without a meaning is just taken out, and its own name is reported instead of cwd.
    if (saysNone(value)) {
      arguments.remove(alias);
      return std::string(alias);
    }
    if (!value->string() || !hasText(*value->string())) return std::nullopt;
    // Copied first, because value points into the arguments that are changed next.
    json::Value folder = *value;
    arguments.remove("cwd");
    arguments.remove(alias);
    arguments.set("cwd", std::move(folder));
    return "cwd";
  }
  return std::nullopt;
}

// ["bash", "-lc", "ls"] is "ls", and so is ["ls"]; the words of other lists are arguments.
std::optional<std::string> joinedCommand(const json::Array& words) {
  std::string joined;
  for (const json::Value& word : words) {
    if (!word.string()) return std::nullopt;
    if (!joined.empty()) joined += ' ';
    joined += text::quoteArgument(*word.string());
  }
  // Returned without quotes: ["ls -la"] is a whole command line, which quoting would turn into a
  // single word.
  if (words.size() == 1) return *words.front().string();
  if (words.size() == 3) {
    // Neither folder, case nor ".exe" matters: /bin/bash and BASH.EXE are both "bash". With a
    // known switch in second place, the third word is the script itself and is returned unquoted.
    std::string shell = text::lowered(paths::name(*words[0].string()));
    if (shell.ends_with(".exe")) shell.resize(shell.size() - 4);
    constexpr std::string_view shells[] = {"sh", "zsh", "bash", "pwsh", "powershell"};
    constexpr std::string_view switches[] = {"-c", "-lc", "-ic", "-lic", "-ilc", "-Command", "-command"};
    if (text::isOneOf(shell, shells) && text::isOneOf(*words[1].string(), switches))
      return *words[2].string();
  }
  return joined;
}

// Other programs call it "timeout", some in seconds: nobody means a command to end within one.
std::optional<std::string> repairTimeout(json::Value& arguments) {
  constexpr std::uint64_t shortest = 1000;
  const json::Value* given = arguments.find("timeout");
  const auto number = given ? readNumber(*given, UINT32_MAX) : std::nullopt;
  // An existing timeout_ms wins, and a timeout that is no whole number stays as it is.
  if (!number || arguments.find("timeout_ms")) return std::nullopt;
  arguments.remove("timeout");
  // Below 1000 it counts as seconds: 30 becomes 30000, while 1000 stays 1000 ms. 0 sets no limit
  // at all, so the field is just removed.
  if (*number > 0) arguments.set("timeout_ms", *number < shortest ? *number * 1000 : *number);
  return "timeout_ms";
}

std::optional<std::string> repairCommand(json::Value& arguments) {
  const json::Value* command = arguments.find("command");
  // A command that is already a text needs no repair; an empty list can't be repaired.
  if (!command || !command->array() || command->array()->empty()) return std::nullopt;
  auto text = joinedCommand(*command->array());
  if (!text || !hasText(*text)) return std::nullopt;
  arguments.set("command", std::move(*text));
  return "command";
}

// No action but a command, or the command in the action's place.
std::optional<std::string> repairAction(json::Value& arguments) {
  const json::Value* given = arguments.find("action");
  if (readAction(given)) return std::nullopt;
  // A session id, chars or force suggests another action, so run must not be assumed.
  if (!saysNone(arguments.find("session_id")) || !saysNone(arguments.find("chars")) ||
      !saysNone(arguments.find("force")))
    return std::nullopt;
  std::string action;
  if (!saysNone(given)) {
    if (!given->string()) return std::nullopt;
    action = *given->string();
  }
  std::string_view word = text::trim(action, text::wideBlanks);
  if (word.size() > maxCommandBytes) return std::nullopt;
  // True for an empty word as well, so a missing action takes the first branch. There a single
  // word, such as "execute", is replaced by run if a command is present.
  bool oneWord = std::ranges::all_of(word, text::isNameChar);
  if (oneWord) {
    const std::string* command = json::stringMember(arguments, "command");
    if (!command || !hasText(*command)) return std::nullopt;
  } else {
    // Several words are taken as the command itself: action "ls -la" becomes command "ls -la" with
    // action run, unless there is a command already.
    if (!saysNone(arguments.find("command"))) return std::nullopt;
    arguments.set("command", action);
  }
  arguments.set("action", "run");
  return "action";
}

}  // namespace

std::optional<std::string> repairArguments(json::Value& arguments) {
  std::optional<std::string> changed;
  // repairCommand must precede repairAction, which accepts a command only as text:
  // {"command":["ls"]} first becomes "ls" and then gets action run.
  for (const auto repair : {repairFolder, repairCommand, repairTimeout, repairAction}) {
    // The last change overwrites earlier names, so that example returns "action".
    if (auto member = repair(arguments)) changed = std::move(member);
  }
  return changed;
}

std::string_view inferAction(const json::Value& arguments) {
  if (!arguments.object() || arguments.find("action")) return {};
  // An action fits if it takes all the members that count and its required field is there and not
  // null. The lenient form also overlooks blank values in known fields that the action does not
  // take.
  auto fits = [&](ShellAction action, bool lenient) {
    for (const json::Member& member : *arguments.object()) {
      if (standsForNull(member.value) || member.key == "runner") continue;
      const Field* field = findField(member.key);
      if (!field || (!takes(action, *field) && !(lenient && isBlank(member.value)))) return false;
    }
    const json::Value* required = arguments.find(requiredField(action));
    return required && !standsForNull(*required);
  };
  // {"command":"ls","force":false} fits nothing in the strict round; the lenient one overlooks
  // force and finds run.
  for (bool lenient : {false, true}) {
    std::vector<std::string_view> fitting;
    for (std::size_t i = 0; i < actionWords.size(); ++i) {
      if (fits(static_cast<ShellAction>(i), lenient)) fitting.push_back(actionWords[i]);
    }
    // More than one match gives no answer: a session_id alone suits both interact and stop. The
    // lenient round could not settle that, as it accepts whatever the strict one does.
    if (!fitting.empty()) return fitting.size() == 1 ? fitting.front() : "";
  }
  return {};
}

void findProblems(const json::Value& arguments, std::vector<ArgumentProblem>& problems) {
  auto action = readAction(arguments.find("action"));
  if (!action) return;
  for (std::string& name : refusedFields(arguments, *action)) {
    // The names come from these same arguments, so the lookup finds a value.
    const json::Value& value = *arguments.find(name);
    // Known fields with a null or blank value are let through; an unknown name is a problem
    // whatever its value, except for "runner".
    if (name != "runner" && !(findField(name) && (standsForNull(value) || isBlank(value))))
      problems.push_back({.field = std::move(name)});
  }
}

bool accepts(ToolContext&, std::string_view arguments) {
  return parseStrict(arguments).has_value();
}

}  // namespace tarv::shell
