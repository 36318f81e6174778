/*
 * Cleans and reads the JSON arguments of a shell call, guided by the table of fields. dropNulls
 * and dropBlanks take out values that models fill in without meaning them, refusedFields names
 * what does not belong to the action, and readFields converts the rest into a ShellRequest. The
 * single readers return nothing for a value they can't accept, which readFields passes on as
 * failure. dropNulls has to run before readFields, which does not accept null.
 */
#include "engine/shell/shell_fields.h"

#include <cmath>

#include "engine/base/system/trace.h"
#include "engine/base/text/escape.h"
#include "engine/base/text/text.h"
#include "native/folders.h"

namespace tarv::shell {

namespace {

// Models like to name the shell that runs anyway.
void dropLoginShell(json::Value& arguments) {
  const json::Value* given = arguments.find("shell");
  const json::Value* tty = arguments.find("tty");
  // An absent optional differs from false, so a tty that is no boolean keeps the shell field as
  // well.
  if (!given || (tty && tty->boolean() != false)) return;
  const json::Value* profile = arguments.find("profile");
  if (profile && !profile->string()) return;
  auto shell = readShell(*given);
  auto usual = defaultChoice(native::loginShell(), {});
  if (!shell || !usual || shell->path != usual->path) return;
  // A shell with a clean start may go only if the profile asks for the same; otherwise that wish
  // would be lost with it.
  if (shell->cleanStart && !(profile && *profile->string() == "clean")) return;
  std::string path;
  text::writeEscapedQuoted(path, shell->path);
  log::trace("shell", "run without tty ignored shell field: it names the login shell path=\"{}\"", path);
  arguments.remove("shell");
}

}  // namespace

// Null for an unknown name; otherwise a pointer into the constant table, which stays valid.
const Field* findField(std::string_view name) {
  auto found = std::ranges::find(fields, name, &Field::name);
  return found == fields.end() ? nullptr : &*found;
}

std::optional<ShellAction> readAction(const json::Value* value) {
  const std::string* word = value ? value->string() : nullptr;
  auto found = word ? std::ranges::find(actionWords, *word) : actionWords.end();
  if (found == actionWords.end()) return std::nullopt;
  // The position of the word is the value of the action, so actionWords must keep the order of
  // ShellAction: "interact" at position 1 gives action 1.
  return static_cast<ShellAction>(found - actionWords.begin());
}

std::optional<CommandProfile> readProfile(const json::Value& value) {
  // A number is compared by its text, so 0 and "0" both mean clean; other types become "" and
  // match nothing.
  std::string word = value.string() ? *value.string() : value.number() ? value.number()->text : "";
  if (word == "clean" || word == "0") return CommandProfile::clean;
  if (word == "user" || word == "1") return CommandProfile::user;
  return std::nullopt;
}

std::optional<ShellSpec> readShell(const json::Value& value) {
  if (!value.object()) return std::nullopt;
  const std::string* kind = json::stringMember(value, "kind");
  const std::string* path = json::stringMember(value, "path");
  if (!kind || *kind != "executable" || !path) return std::nullopt;
  ShellSpec shell{.path = *path};
  // One unknown key, or a clean_start that is no boolean, refuses the whole shell, so that no part
  // of the wish is dropped silently.
  for (const json::Member& member : *value.object()) {
    if (member.key == "kind" || member.key == "path") continue;
    auto clean = member.value.boolean();
    if (member.key != "clean_start" || !clean) return std::nullopt;
    shell.cleanStart = *clean;
  }
  return shell;
}

std::optional<std::uint64_t> readNumber(const json::Value& value, std::uint64_t maximum) {
  if (const std::string* text = value.string()) {
    // The text must itself be a JSON number: "5000" is read, while a quoted text within the text
    // is refused. So the call below goes just one level deeper.
    auto inner = json::parse(*text, 1);
    if (!inner || !inner->number()) return std::nullopt;
    return readNumber(*inner, maximum);
  }
  auto number = value.unsignedInteger();
  if (!number) {
    auto real = value.real();
    // Checked before the cast, which is undefined for a double out of range. 2^64 is exact as a
    // double, whereas UINT64_MAX would be rounded up to it. 5e3 gives 5000; 2.5 and -1 are
    // refused.
    constexpr double limit = 18446744073709551616.0;  // 2^64
    if (!real || *real < 0 || *real >= limit || *real != std::floor(*real)) return std::nullopt;
    number = static_cast<std::uint64_t>(*real);
  }
  return *number <= maximum ? number : std::nullopt;
}

bool standsForNull(const json::Value& value) {
  return value.isNull() ||
         (value.string() && text::equalsIgnoreCase(text::trim(*value.string(), text::wideBlanks), "null"));
}

bool isBlank(const json::Value& value) {
  // Absent optionals equal neither false nor 0, so values of other types are not blank. A text of
  // spaces isn't either, as nothing is trimmed here.
  return value.boolean() == false || value.integer() == 0 ||
         (value.string() && value.string()->empty());
}

void dropNulls(json::Value& arguments) {
  for (const Field& field : fields) {
    const json::Value* value = arguments.find(field.name);
    // Goes through the table and not the members, so removing does not disturb the loop, and
    // unknown names stay to be reported. A null action stays too.
    if (field.type != FieldType::action && value && standsForNull(*value)) arguments.remove(field.name);
  }
}

void dropBlanks(json::Value& arguments, ShellAction action) {
  for (const Field& field : fields) {
    const json::Value* value = arguments.find(field.name);
    // The required field stays even when blank, so that a later check still sees it.
    if (!value || !isBlank(*value) || field.name == requiredField(action)) continue;
    // false and 0 can be meant where the action takes the field: yield_time_ms 0 stays for a run,
    // but is removed for a stop. An empty text goes, and so does timeout_ms 0.
    const bool meant = takes(action, field) && !value->string() && field.type != FieldType::timeout;
    if (!meant) arguments.remove(field.name);
  }
  if (action == ShellAction::run) dropLoginShell(arguments);
}

std::vector<std::string> refusedFields(const json::Value& arguments, ShellAction action) {
  std::vector<std::string> names;
  // The arguments must be an object. A name that is not in the table counts as refused for each
  // action.
  for (const json::Member& member : *arguments.object()) {
    const Field* field = findField(member.key);
    if (!field || !takes(action, *field)) names.push_back(member.key);
  }
  std::ranges::sort(names);
  return names;
}

bool readFields(const json::Value& arguments, ShellRequest& request) {
  for (const json::Member& member : *arguments.object()) {
    const json::Value& value = member.value;
    const Field* field = findField(member.key);
    if (!field) return false;
    bool read = true;
    // Stores a value that could be read; otherwise it leaves the target as it was and notes the
    // failure for the check after the switch. Members read earlier remain set in the request.
    auto keep = [&read](auto& target, auto&& found) {
      read = found.has_value();
      if (read) target = *std::forward<decltype(found)>(found);
    };
    switch (field->type) {
      case FieldType::action:
        keep(request.action, readAction(&value));
        break;
      case FieldType::profile:
        keep(request.profile, readProfile(value));
        break;
      case FieldType::shell:
        keep(request.shell, readShell(value));
        break;
      case FieldType::yield:
        keep(request.yieldMs, readNumber(value, UINT32_MAX));
        break;
      case FieldType::timeout:
        keep(request.timeoutMs, readNumber(value, UINT64_MAX));
        break;
      case FieldType::boolean:
        // Whatever is neither tty nor reload ends up in force, so a new boolean field needs its
        // own case here.
        keep(field->name == "tty"      ? request.tty
             : field->name == "reload" ? request.reload
                                       : request.force,
             value.boolean());
        break;
      case FieldType::text: {
        const std::string* text = value.string();
        if (!text) return false;
        // A text field whose name is missing from this list would be accepted and its value
        // dropped.
        if (field->name == "command") request.command = *text;
        if (field->name == "cwd") request.cwd = *text;
        if (field->name == "session_id") request.sessionId = *text;
        if (field->name == "chars") request.chars = *text;
        break;
      }
    }
    if (!read) return false;
  }
  return true;
}

}  // namespace tarv::shell
