/*
 * Builds a completion script by filling a fixed template for one shell with text made from the
 * completion table. runCompletion turns the shell's name into a Shell, script renders eight
 * fragments from a single table, and the helpers above it write case arms and patterns in that
 * shell's quoting. Names, enumerators and templates are matched by position, so the three lists
 * must keep one order.
 */
#include "engine/cli/completion.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include "engine/base/text/display_text.h"
#include "engine/cli/completion_scripts.h"
#include "engine/cli/completion_table.h"

namespace tarv::cli {
namespace {

// The values serve as indexes: "zsh" is at 1 in runCompletion's names, is 1 here, and picks
// templates[1] in script.
enum class Shell : std::uint8_t { bash, zsh, fish };

// Works in one pass over the input, so inserted text is not escaped again: by fish's rules it's
// becomes it\'s, and the new backslash is not doubled.
std::string escaped(std::string_view text, std::initializer_list<std::pair<char, std::string_view>> escapes) {
  std::string out;
  for (const char c : text) {
    const auto escape = std::ranges::find(escapes, c, &std::pair<char, std::string_view>::first);
    escape == escapes.end() ? void(out += c) : void(out += escape->second);
  }
  return out;
}

// One word with its description, as the shell's functions hand it on.
std::string item(Shell shell, const CompletionWord& entry) {
  // The word goes out bare because arms puts one pair of single quotes around the whole joined
  // list.
  if (shell == Shell::bash) return std::string(entry.word);
  if (shell == Shell::fish) {
    const auto quoted = [](std::string_view text) { return escaped(text, {{'\'', "\\'"}, {'\\', "\\\\"}}); };
    // The description is written even when empty, since printf in the fish arm consumes its
    // arguments in pairs and a missing one would shift all that follow.
    return fmt::format("'{}' '{}'", quoted(entry.word), quoted(entry.description));
  }
  // _describe splits at the first unescaped colon, so one inside the word needs a backslash. A
  // single quote closes the string, adds an escaped quote and opens it again.
  std::string text = escaped(entry.word, {{':', "\\:"}, {'\'', "'\\''"}});
  if (!entry.description.empty()) text += ":" + escaped(entry.description, {{'\'', "'\\''"}});
  return fmt::format("'{}'", text);
}

// The arm of a `case` or `switch` for every place that has some of these words.
std::string arms(Shell shell, const CompletionTable& table,
                 std::vector<CompletionWord> CompletionNode::*list) {
  std::string out;
  for (const CompletionNode& node : table.nodes) {
    // A place with nothing to offer gets no arm, so a lookup there prints nothing, or in zsh
    // reaches the template's own default arm.
    if ((node.*list).empty()) continue;
    std::vector<std::string> items;
    for (const CompletionWord& entry : node.*list) items.push_back(item(shell, entry));
    const std::string joined = fmt::format("{}", fmt::join(items, " "));
    switch (shell) {
      case Shell::bash:
        out += fmt::format("        '{}') echo '{}' ;;\n", node.path, joined);
        break;
      case Shell::zsh:
        out += fmt::format("        '{}') reply=({}) ;;\n", node.path, joined);
        break;
      case Shell::fish:
        out += fmt::format("        case '{}'\n            printf '%s\\t%s\\n' {}\n", node.path, joined);
        break;
    }
  }
  return out;
}

// These words have no descriptions and are written unquoted. For --period the zsh arm reads:
// --period) reply=(today 7d month) ;;
std::string valueArms(Shell shell, const CompletionTable& table) {
  std::string out;
  for (const auto& [flag, words] : table.values) {
    const std::string joined = fmt::format("{}", fmt::join(words, " "));
    switch (shell) {
      case Shell::bash:
        out += fmt::format("        {}) echo '{}' ;;\n", flag, joined);
        break;
      case Shell::zsh:
        out += fmt::format("        {}) reply=({}) ;;\n", flag, joined);
        break;
      case Shell::fish:
        out += fmt::format("        case {}\n            printf '%s\\n' {}\n", flag, joined);
        break;
    }
  }
  return out;
}

// What a `case` compares with: in fish the words of a list.
std::string patterns(Shell shell, const std::vector<std::string>& words) {
  if (shell == Shell::fish) return fmt::format("{}", fmt::join(words, " "));
  // A case arm needs some pattern before its parenthesis, so an empty list becomes ''.
  return words.empty() ? "''" : fmt::format("{}", fmt::join(words, "|"));
}

// Paths are quoted because one like "config set" has a space and must stay a single pattern.
std::string placesWith(Shell shell, const CompletionTable& table, CompletionNode::Keys keys) {
  std::vector<std::string> paths;
  for (const CompletionNode& node : table.nodes) {
    if (node.keys == keys) paths.push_back(fmt::format("'{}'", node.path));
  }
  return patterns(shell, paths);
}

std::string script(Shell shell) {
  constexpr std::string_view templates[] = {bashScript, zshScript, fishScript};
  const CompletionTable table = completionTable();
  // The order is that of the markers in all three templates, because the loop below searches only
  // forward.
  const std::pair<std::string_view, std::string> parts[] = {
      {"@@WORDS@@", arms(shell, table, &CompletionNode::words)},
      {"@@FLAGS@@", arms(shell, table, &CompletionNode::flags)},
      {"@@VALUES@@", valueArms(shell, table)},
      {"@@TAKES_VALUE@@", patterns(shell, {table.takesValue.begin(), table.takesValue.end()})},
      {"@@TAKES_KEY@@", placesWith(shell, table, CompletionNode::Keys::any)},
      {"@@KEYS@@", fmt::format("{}", fmt::join(table.keys, " "))},
      {"@@TAKES_SETTABLE_KEY@@", placesWith(shell, table, CompletionNode::Keys::settable)},
      {"@@SETTABLE_KEYS@@", fmt::format("{}", fmt::join(table.settableKeys, " "))},
  };
  std::string out;
  std::string_view rest = templates[static_cast<std::size_t>(shell)];
  for (const auto& [marker, text] : parts) {
    // Copies the template up to the marker, appends the fragment and goes on behind the marker, so
    // markers are not looked for in inserted text. Each marker must follow the one before it, as
    // `at` is used unchecked.
    const std::size_t at = rest.find(marker);
    out.append(rest.substr(0, at)).append(text);
    rest.remove_prefix(at + marker.size());
  }
  return out.append(rest);
}

}  // namespace

// An unknown name gets a message and the usage line, a wrong number of arguments just the usage
// line; both end in usageError. A failed write is returned by TRY.
Result<int> runCompletion(const CommandCall& call) {
  constexpr std::string_view shells[] = {"bash", "zsh", "fish"};
  if (call.args.size() == 1) {
    const auto shell = std::ranges::find(shells, call.args[0]);
    if (shell != std::end(shells)) {
      TRY(call.out.write(script(static_cast<Shell>(shell - std::begin(shells)))));
      return commands::succeeded;
    }
    TRY(call.err.write(fmt::format("tarv completion: unknown shell {}; choose bash, zsh, or fish\n",
                                   text::sanitized(call.args[0]))));
  }
  TRY(commands::writeUsageLine(call));
  return commands::usageError;
}

}  // namespace tarv::cli
