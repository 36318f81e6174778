/*
 * Collects what may follow each place on a command line into one CompletionTable. Builder makes
 * the root node first, since later steps write to index 0, then a node for each listed command
 * and, recursively, its subcommands, and last the launch flags and settings keys. The first entry
 * for a word or flag wins, so the order of these steps decides which description or value list
 * stays. Words and descriptions are views, so the text behind them must outlive the table.
 */
#include "engine/cli/completion_table.h"

#include <algorithm>
#include <ranges>

#include "engine/cli/help.h"
#include "engine/config/settings/set_request.h"
#include "engine/config/settings/settings_keys.h"

namespace tarv::cli {
namespace {

constexpr CompletionWord helpFlag{"--help", "Show help for this command"};

// The first description stays: a command that lists its own --help keeps that text, because
// helpFlag is added after its flags.
void addOnce(std::vector<CompletionWord>& list, CompletionWord added) {
  if (std::ranges::find(list, added.word, &CompletionWord::word) == list.end()) list.push_back(added);
}

// Empty parts are dropped, so "a||b" gives a and b. The parts are views into text.
std::vector<std::string_view> split(std::string_view text, char separator) {
  std::vector<std::string_view> parts;
  for (const auto part : std::views::split(text, separator)) {
    if (!part.empty()) parts.emplace_back(part);
  }
  return parts;
}

// "--period <today|7d|month>" takes these three words; "--resume [last|<id>]" the one word "last".
std::vector<std::string_view> valuesIn(std::string_view label) {
  // Without a space rfind gives npos, and adding 1 wraps to 0, so the whole label is taken.
  std::string_view value = label.substr(label.rfind(' ') + 1);
  const bool enclosed = value.size() >= 2 && ((value.front() == '<' && value.back() == '>') ||
                                              (value.front() == '[' && value.back() == ']'));
  if (!enclosed || !value.contains('|')) return {};
  std::vector<std::string_view> words = split(value.substr(1, value.size() - 2), '|');
  // Placeholders are not words to offer: of last, <id> and <folder> only last remains.
  std::erase_if(words, [](std::string_view word) { return word.find_first_of(" <>[]") != word.npos; });
  return words;
}

class Builder {
 public:
  CompletionTable build() {
    node("");
    // Relies on the commands being numbered without gaps from 0 and on slack being the last; one
    // placed after it would be left out.
    for (int i = 0; i <= static_cast<int>(Command::slack); ++i) {
      if (isListed(static_cast<Command>(i))) addCommand(specOf(static_cast<Command>(i)));
    }
    // Only the side effect is wanted here: addFlags records which global flags take values, while
    // addTopFlags decides which ones the root offers.
    CompletionNode unused;
    addFlags(unused, globalFlags());
    addTopFlags();
    addKeys();
    return std::move(table_);
  }

 private:
  // By index: the list grows while its nodes are filled.
  std::size_t node(const std::string& path) {
    const auto found = std::ranges::find(table_.nodes, path, &CompletionNode::path);
    // The lookup is repeated below because push_back may invalidate `found`.
    if (found == table_.nodes.end()) table_.nodes.push_back({.path = path});
    return static_cast<std::size_t>(std::ranges::find(table_.nodes, path, &CompletionNode::path) -
                                    table_.nodes.begin());
  }

  void addCommand(const CommandSpec& command) {
    addOnce(table_.nodes[0].words, {command.name, command.summary});
    const std::size_t at = node(std::string(command.name));
    addFlags(table_.nodes[at], command.flags);
    addOnce(table_.nodes[at].flags, helpFlag);
    addSubcommands(at, command.subcommands);
  }

  void addSubcommands(std::size_t parent, std::span<const SubcommandSpec> subcommands) {
    for (const SubcommandSpec& subcommand : subcommands) {
      // "get <key>" gives "get"; a text without a space is taken whole. Entries with the same
      // first word share one node and merge their flags.
      const std::string_view word = subcommand.text.substr(0, subcommand.text.find(' '));
      addOnce(table_.nodes[parent].words, {word, subcommand.description});
      // Joined with one space, just as the scripts build the path they look up.
      const std::size_t child = node(table_.nodes[parent].path + " " + std::string(word));
      addFlags(table_.nodes[child], subcommand.flags);
      addOnce(table_.nodes[child].flags, helpFlag);
      if (subcommand.text.contains(" <key>")) {
        using enum CompletionNode::Keys;
        table_.nodes[child].keys = word == "get" ? any : settable;
      }
      addSubcommands(child, subcommand.children);
    }
  }

  void addFlags(CompletionNode& target, args::FlagSet flags) {
    for (const args::FlagSpec& flag : flags) {
      // Leaves out replaced and hidden flags, names without a dash, and the bare "--".
      if (!flag.replacement.empty() || flag.hidden || !flag.name().starts_with('-') || flag.name() == "--")
        continue;
      addOnce(target.flags, {flag.name(), flag.description});
      if (flag.takesValue())
        addValue(flag.name(), flag.choices.empty() ? valuesIn(flag.text) : split(flag.choices, ' '));
    }
  }

  void addValue(std::string_view flag, std::vector<std::string_view> words) {
    // A flag is listed here even if it has no fixed words, so that the scripts know to skip its
    // value. Word lists are kept per flag name, not per command, and the first non-empty one
    // stays.
    if (std::ranges::find(table_.takesValue, flag) == table_.takesValue.end())
      table_.takesValue.push_back(flag);
    const bool known =
        std::ranges::find(table_.values, flag, &CompletionTable::Values::flag) != table_.values.end();
    if (!words.empty() && !known) table_.values.push_back({flag, std::move(words)});
  }

  // "-r, --resume [last|<id>|<folder>]": the long words are offered, all of them take the value.
  void addTopFlags() {
    for (const UsageEntry& entry : topFlags()) {
      // Read from the whole label, as the placeholder stands only behind the last name: -r takes a
      // value just like --resume.
      const bool takesValue = entry.label.find_first_of("<[") != entry.label.npos;
      for (std::string_view part : split(entry.label, ',')) {
        part.remove_prefix(part.find_first_not_of(' '));
        const std::string_view word = part.substr(0, part.find(' '));
        if (!word.starts_with('-')) continue;
        if (word.starts_with("--")) addOnce(table_.nodes[0].flags, {word, entry.text});
        if (takesValue) addValue(word, valuesIn(entry.label));
      }
    }
  }

  void addKey(std::string path) {
    // Copies the path first, since the next line moves it away.
    if (!settings::refuseUnset(path)) table_.settableKeys.push_back(path);
    table_.keys.push_back(std::move(path));
  }

  // Those that a user types whole: no older names, and no maps with names of the user's own.
  void addKeys() {
    for (const SettingsKey& key : settings::keyTable()) {
      const bool current = key.status == SettingsKeyStatus::user || key.status == SettingsKeyStatus::project;
      const bool older = !key.olderFormOf.empty() || !key.olderNameOf.empty();
      if (!current || older || key.keyedMap || key.kind == SettingsValueKind::refused) continue;
      // A key with sub-keys is offered only in its dotted forms, one for each sub-key, and not by
      // its bare name.
      for (const SettingsSubKey& subKey : key.subKeys)
        addKey(std::string(key.name).append(".").append(subKey.name));
      if (key.subKeys.empty()) addKey(std::string(key.name));
    }
  }

  CompletionTable table_;
};

}  // namespace

CompletionTable completionTable() {
  return Builder().build();
}

}  // namespace tarv::cli
