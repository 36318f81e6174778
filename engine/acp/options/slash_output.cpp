/*
 * Makes the text that a command of the table answers with. slashOutput chooses by kind: help is
 * written from the table, engine commands run this program again and return what it printed,
 * option commands describe a picker from the JSON of configOptions, and skills come from
 * skillListing. An option command can also append the output of an engine command. An unclosed
 * quote or an option that isn't there is answered with a sentence, not with an error.
 */
#include "engine/acp/options/slash_output.h"

#include <fmt/format.h>

#include "engine/acp/options/options.h"
#include "engine/base/files/paths.h"
#include "engine/base/system/process.h"
#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"
#include "engine/run/run_skills.h"

namespace tarv::acp {
namespace {

constexpr std::size_t mostOutputBytes = 98304;
constexpr std::size_t mostChoices = 60;

std::string helpText(const AcpServer& server) {
  std::string text;
  const auto add = [&](const SlashCommand& command) {
    text += fmt::format("{}  {}\n", command.name, command.description);
  };
  add(compactCommand);
  add(renameCommand);
  for (const SlashCommand& command : slashCommands()) {
    if (isAvailable(server, command)) add(command);
  }
  return text;
}

// In a process of its own: commands wait for sign-ins, read the standard input, and end what they have
// started.
Result<std::string> engineOutput(PromptContext& context, std::vector<std::string> words) {
  process::RunOptions run;
  run.arguments = std::move(words);
  // The running program's own file goes in front of the words as the program to start. If its path
  // can't be resolved, nothing is started.
  run.arguments.insert(run.arguments.begin(), TRY(fs::realPath("/proc/self/exe")));
  run.folder = context.session.settings.workspace;
  run.environment = env::all();
  run.environment->insert_or_assign("TARV_SESSION_ID", context.session.id());
  run.cancel = context.cancel;
  // TRY leaves only when the run itself gives an error; a command that ran and failed still has a
  // result, and what it printed is shown.
  const process::ProcessResult result = TRY(process::run(run));

  // Standard output comes first and error output after it, whatever the order in which they were
  // written.
  const std::string all = result.output + result.errorOutput;
  std::string_view printed = all;
  printed = printed.substr(0, printed.find_last_not_of(text::blanks) + 1);
  if (printed.empty()) return result.succeeded() ? "Done.\n" : "The command failed and printed nothing.\n";
  // Measured after the trailing blanks are gone, so they alone don't bring the mark. The mark and
  // the last line break come on top of the limit.
  const bool cut = printed.size() > mostOutputBytes;
  return fmt::format("{}{}\n", utf8::prefix(printed, mostOutputBytes), cut ? "\n[output cut]" : "");
}

Result<std::string> engineCommand(PromptContext& context, const SlashCall& call) {
  // The defaults stand in only when there are no arguments: "/mcp" runs "mcp list", "/mcp show x"
  // runs "mcp show x".
  auto words = splitWords(call.arguments.empty() ? call.command->defaults : call.arguments);
  if (!words) return "A quote in the command is not closed.\n";
  words->insert(words->begin(), std::string(call.command->target));
  return engineOutput(context, std::move(*words));
}

// The values that a picker offers, group by group, the current one marked.
class ChoiceList {
 public:
  explicit ChoiceList(std::string_view current) : current_(current) {}

  void add(const json::Value& entry) {
    // An entry with an `options` array is a group, whose name gets a line that doesn't count
    // towards the limit. Any other entry is a choice itself.
    const json::Value* group = entry.find("options");
    if (!group || !group->array()) return addChoice(entry);
    if (const std::string* name = json::stringMember(entry, "name")) text_ += *name + "\n";
    for (const json::Value& choice : *group->array()) addChoice(choice);
  }

  std::string text() const { return left_ == 0 ? text_ : text_ + fmt::format("and {} more\n", left_); }
  // The current value as users read it.
  const std::string& currentName() const { return currentName_; }

 private:
  void addChoice(const json::Value& choice) {
    const std::string_view value = json::textMember(choice, "value");
    const std::string_view name = json::textMember(choice, "name");
    // Comes before the limit, so that the current value's name is found even when its line is left
    // out.
    if (value == current_) currentName_ = name;
    // The limit holds across all groups: of 75 choices 60 are written, `left_` ends at 15, and the
    // text closes with "and 15 more".
    if (written_ == mostChoices) {
      ++left_;
      return;
    }
    ++written_;
    text_ += fmt::format("{} {}", value == current_ ? "*" : " ", value);
    if (name != value) text_ += fmt::format("  {}", name);
    text_ += "\n";
  }

  // A view, so the parsed options that it points into must outlive the list.
  const std::string_view current_;
  std::string currentName_;
  std::string text_;
  std::size_t written_ = 0, left_ = 0;
};

Result<std::string> optionCommand(PromptContext& context, const SlashCall& call) {
  // Reads back the JSON that is made for the client, so this text and the pickers show the same
  // choices.
  const json::Value options = TRY(json::parse(configOptions(context.server)));
  // Arguments don't change the option: "/model x" lists the choices and adds a line that points to
  // the picker.
  std::string text = describeOption(options, call.command->target, !call.arguments.empty());
  if (!call.command->also.empty())
    text += "\n" + TRY(engineOutput(context, {std::string(call.command->also)}));
  return text;
}

}  // namespace

std::string describeOption(const json::Value& options, std::string_view id, bool withArguments) {
  // `options` must be an array, and the entry with this id must have an `options` array of its
  // own; both are read without a test.
  const json::Array& all = *options.array();
  const auto option = std::ranges::find_if(
      all, [&](const json::Value& entry) { return json::textMember(entry, "id") == id; });
  if (option == all.end()) return fmt::format("{} is not available for the current model.\n", id);
  ChoiceList choices(json::textMember(*option, "currentValue"));
  for (const json::Value& entry : *option->find("options")->array()) choices.add(entry);
  // When no choice has the current value, or its name is empty, the value itself is shown.
  const std::string_view current =
      choices.currentName().empty() ? json::textMember(*option, "currentValue") : choices.currentName();
  return fmt::format("{}: {}\n{}\nChoices\n{}", json::textMember(*option, "name"), current,
                     withArguments ? "Change it from the picker under the message box.\n" : "",
                     choices.text());
}

std::optional<std::vector<std::string>> splitWords(std::string_view text) {
  std::vector<std::string> words;
  std::string word;
  bool open = false;  // a word has begun, be it an empty one in quotes
  for (std::size_t i = 0; i < text.size(); ++i) {
    const char c = text[i];
    if (c == '"' || c == '\'') {
      // A quote ends at the next one of its kind; the other kind is plain text inside it, and
      // there are no escapes. The quoted part joins what it touches, so "my dir"/x becomes the one
      // word my dir/x.
      const std::size_t end = text.find(c, i + 1);
      if (end == text.npos) return {};
      word += text.substr(i + 1, end - i - 1);
      open = true;
      i = end;
    } else if (text::blanks.contains(c)) {
      // `open` decides, not the length of the word, so '' gives an empty word while several blanks
      // in a row add nothing.
      if (open) words.push_back(std::exchange(word, {}));
      open = false;
    } else {
      word += c;
      open = true;
    }
  }
  // The last word has no blank behind it to end it.
  if (open) words.push_back(word);
  return words;
}

bool isAvailable(const AcpServer& server, const SlashCommand& command) {
  // Targets that start with "--", like that of "/version", need no lookup. Other engine commands
  // are unavailable when the server has no `hasCommand` to ask.
  if (command.kind != SlashCommand::Kind::engine || command.target.starts_with("--")) return true;
  return server.hasCommand && server.hasCommand(command.target);
}

Result<std::string> slashOutput(PromptContext& context, const SlashCall& call) {
  switch (call.command->kind) {
    case SlashCommand::Kind::help:
      return helpText(context.server);
    case SlashCommand::Kind::engine:
      return engineCommand(context, call);
    case SlashCommand::Kind::option:
      return optionCommand(context, call);
    case SlashCommand::Kind::skills:
      break;
  }
  return skillListing(context.session);
}

}  // namespace tarv::acp
