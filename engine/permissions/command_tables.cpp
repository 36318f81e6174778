/*
 * Judges a command, already split into words, by fixed tables of programs and arguments. stageRisk
 * passes the arguments to the program's own check and answers with nothing if they pass, otherwise
 * with the reason against running it. knownSafeCommand is a separate and shorter list, with
 * answers of their own for git commands that read and for those that fetch. A program that neither
 * table names is refused. Both read words[0] at once, so the caller must hand over at least the
 * program.
 */
#include "engine/permissions/command_tables.h"

#include "engine/base/text/text.h"

namespace tarv::permissions {
namespace {

using Names = std::initializer_list<std::string_view>;

using text::isOneOf;

// A decimal number without sign, at most `most`.
bool isCount(std::string_view text, unsigned least, unsigned most) {
  if (text.empty() || !std::ranges::all_of(text, text::isDigit)) return false;
  while (text.size() > 1 && text[0] == '0') text.remove_prefix(1);
  // With the leading zeros gone, six digits are at most 999999, so the sum below can't overflow.
  // No limit used here is higher, so a longer number would be refused anyway.
  if (text.size() > 6) return false;
  unsigned value = 0;
  for (const char digit : text) value = value * 10 + static_cast<unsigned>(digit - '0');
  return value >= least && value <= most;
}

// "-ln": several options of one letter each.
bool isCluster(std::string_view word, std::string_view letters) {
  // A lone "-" is too short. Long options such as "--stat" fail because no list of letters used
  // here contains a dash.
  return word.size() > 1 && word[0] == '-' && word.find_first_not_of(letters, 1) == word.npos;
}

// The format may hold printable ASCII, and of the special sequences only \n, %% and %s. There must
// be exactly one argument for each %s: "%s: %s\n" needs two, and with a third printf would start
// the format again.
bool printsText(Words arguments) {
  if (arguments.empty() || arguments[0].starts_with('-')) return false;
  const std::string& format = arguments[0];
  std::size_t texts = 0;
  for (std::size_t i = 0; i < format.size(); ++i) {
    if (format[i] < ' ' || format[i] > '~') return false;
    if (format[i] != '%' && format[i] != '\\') continue;
    const char kind = i + 1 < format.size() ? format[i + 1] : '\0';
    // The i++ moves on to the character behind the % or backslash, so the loop doesn't read it
    // again and "%%s" counts as no %s. A % at the very end has '\0' as its kind and is refused.
    if (format[i++] == '\\' ? kind != 'n' : kind != '%' && kind != 's') return false;
    texts += format[i - 1] == '%' && kind == 's';
  }
  return arguments.size() - 1 == texts &&
         std::ranges::none_of(arguments, [](const std::string& text) { return text.starts_with("--"); });
}

// Options may stand between the paths until "--"; after that even "-x" is a path. Long options and
// a lone "-" are refused, since neither is a cluster.
bool listsFolders(Words arguments) {
  constexpr std::size_t mostPaths = 64;
  std::size_t paths = 0;
  bool options = true;
  for (const std::string& word : arguments) {
    if (options && word == "--") {
      options = false;
    } else if (!options || !word.starts_with('-')) {
      if (++paths > mostPaths) return false;
    } else if (!isCluster(word, "1AFRSadhilnprst")) {
      return false;
    }
  }
  return true;
}

bool searchesInput(Words arguments) {
  while (!arguments.empty() && isCluster(arguments[0], "EFinv")) arguments = arguments.subspan(1);
  if (!arguments.empty() && arguments[0] == "--")
    arguments = arguments.subspan(1);
  else if (!arguments.empty() && arguments[0].starts_with('-'))
    return false;
  // The one word left is the pattern; a second would name a file to read. So "-in -- -x" passes
  // with "-x" as the pattern, and "-i x notes" does not.
  return arguments.size() == 1;
}

// "-n 5", "-n5" or "-5" at the beginning: how many words it takes; 0: it isn't there.
std::size_t lengthOfCount(Words arguments, unsigned most) {
  if (arguments.empty() || !arguments[0].starts_with('-')) return 0;
  std::string_view word = std::string_view(arguments[0]).substr(1);
  // A "-n" without a valid number gives 0, so the callers treat it as an ordinary word and refuse
  // it.
  if (word == "n") return arguments.size() > 1 && isCount(arguments[1], 0, most) ? 2 : 0;
  if (word.starts_with('n')) word.remove_prefix(1);
  return isCount(word, 0, most) ? 1 : 0;
}

// Counts of git log are taken out first, since "-n 5" spans two words; every word left must be a
// listed option. So "log -n 5 --oneline" leaves just "--oneline", while a path or a revision is
// refused. For status and diff no count is taken out, and "-5" fails there.
bool readsRepository(Words arguments) {
  if (arguments.empty()) return false;
  const std::string& command = arguments[0];
  const bool status = command == "status", diff = command == "diff", log = command == "log";
  arguments = arguments.subspan(1);
  std::vector<std::string> options;
  while (!arguments.empty()) {
    const std::size_t length = log ? lengthOfCount(arguments, 999'999) : 0;
    if (length == 0) options.push_back(arguments[0]);
    arguments = arguments.subspan(std::max<std::size_t>(length, 1));
  }
  return (status || diff || log) && std::ranges::all_of(options, [&](const std::string& option) {
           if (option == "--no-renames") return true;
           if (status)
             return isCluster(option, "sb") ||
                    isOneOf(option, {"--short", "--branch", "--porcelain", "--porcelain=v1",
                                     "--untracked-files=no", "--untracked-files=normal",
                                     "--untracked-files=all", "-uno", "-unormal", "-uall"});
           if (isOneOf(option, {"--stat", "--shortstat", "--numstat", "--name-only", "--name-status",
                                "--color=never"}))
             return true;
           if (diff) return isOneOf(option, {"--cached", "--staged", "--check"});
           constexpr std::string_view count = "--max-count=";
           return isOneOf(option,
                          {"--oneline", "--no-merges", "--decorate", "--decorate=short", "--decorate=no"}) ||
                  (option.starts_with(count) &&
                   isCount(std::string_view(option).substr(count.size()), 0, 999'999));
         });
}

// The words are read in order, as the meaning of one depends on those before it. The first that is
// no option is the remote, and later ones name what to fetch: "origin main" passes if "origin" is
// a plain remote, "origin main:dev" and "origin +main" don't.
bool fetches(Words arguments) {
  bool options = true, remoteRead = false;
  return std::ranges::all_of(arguments, [&](const std::string& word) {
    if (options && word == "--") {
      options = false;
      return true;
    }
    if (word.empty()) return true;
    if (!options || !word.starts_with('-')) {
      // What follows the remote may name a branch of the user's to be overwritten.
      if (std::exchange(remoteRead, true)) return word[0] != '+' && !word.contains(':');
      return isPlainRemote(word);
    }
    // Values are accepted only behind "=": "--depth=1" passes, "--depth 1" fails at its first
    // word. An option that isn't listed is refused, such as --upload-pack, which names a program
    // to run.
    return isOneOf(word, {"--all",
                          "--tags",
                          "-t",
                          "--no-tags",
                          "-n",
                          "--quiet",
                          "-q",
                          "--verbose",
                          "-v",
                          "--dry-run",
                          "--force",
                          "-f",
                          "--unshallow",
                          "--update-shallow",
                          "--progress",
                          "--multiple",
                          "--atomic",
                          "--append",
                          "-a",
                          "--porcelain",
                          "--show-forced-updates",
                          "--no-show-forced-updates",
                          "--write-fetch-head",
                          "--no-write-fetch-head",
                          "--set-upstream",
                          "--refetch",
                          "--prefetch",
                          "--ipv4",
                          "-4",
                          "--ipv6",
                          "-6",
                          "--recurse-submodules",
                          "--no-recurse-submodules"}) ||
           std::ranges::any_of(Names{"--depth=", "--deepen=", "--shallow-since=", "--shallow-exclude=",
                                     "--jobs=", "--recurse-submodules="},
                               [&](std::string_view option) { return word.starts_with(option); });
  });
}

// "git status -v": it runs the files through the repository's converters, which it can't be told to leave
// out.
bool showsChanges(Words arguments) {
  // Git accepts shortened long options, so "--verb" means --verbose too, and "-sv" hides the v
  // among other letters.
  return std::ranges::any_of(arguments, [](const std::string& word) {
    return word.starts_with("--v") ||
           (word.starts_with('-') && !word.starts_with("--") && word.contains('v'));
  });
}

// "tarv session current", and how much of it.
bool readsSession(Words arguments) {
  if (arguments.size() < 2 || arguments[0] != "session" || arguments[1] != "current") return false;
  constexpr std::string_view tail = "--tail=";
  for (std::size_t i = 2; i < arguments.size(); ++i) {
    const std::string_view word = arguments[i];
    if (word == "--json") continue;
    // The ++i consumes the number, or the loop would take it for an option. A "--tail" at the very
    // end goes to the other branch and fails there, as it has no "=".
    if (word == "--tail" && i + 1 < arguments.size()
            ? !isCount(arguments[++i], 1, 1000)
            : !word.starts_with(tail) || !isCount(word.substr(tail.size()), 1, 1000))
      return false;
  }
  return true;
}

}  // namespace

std::optional<RiskReason> stageRisk(Words words) {
  const std::string_view program = words[0];
  const Words arguments = words.subspan(1);
  const auto only = [](bool reads) {
    return reads ? std::nullopt : std::optional(RiskReason::unsupportedArgument);
  };
  // To the shell a word like "A=1" in this place is an assignment and not a program.
  if (program.contains('=')) return RiskReason::dynamicShell;
  if (program == "printf") return only(printsText(arguments));
  if (program == "pwd") return only(arguments.empty() || (arguments.size() == 1 && arguments[0] == "-P"));
  // cat, and below it wc, head, tail and grep, pass only without file names, so they read nothing
  // but their input.
  if (program == "cat") return only(arguments.empty());
  if (program == "ls") return only(listsFolders(arguments));
  if (program == "wc")
    return only(
        std::ranges::all_of(arguments, [](const std::string& word) { return isCluster(word, "Lclmw"); }));
  // Without arguments both sides are 0 and it passes. "-5 notes" has two words, but its count
  // takes one, so it is refused.
  if (program == "head" || program == "tail")
    return only(arguments.size() == lengthOfCount(arguments, 10'000));
  if (program == "grep") return only(searchesInput(arguments));
  if (program == "git") return only(readsRepository(arguments));
  // From here on nothing passes, and the lists only choose the reason. Names are compared whole,
  // so "/bin/rm" ends as unknownCommand.
  if (isOneOf(program, {"touch", "rm", "mkdir", "rmdir", "mv", "cp", "install", "chmod", "chown", "ln"}))
    return RiskReason::filesystemWrite;
  if (isOneOf(program, {"curl", "wget", "ssh", "scp", "nc"})) return RiskReason::networkAccess;
  if (isOneOf(program,
              {"sh", "bash", "zsh", "dash", "env", "xargs", "sudo", "doas", "kill", "pkill", "nohup"}))
    return RiskReason::processOrSystem;
  return RiskReason::unknownCommand;
}

// The scripts that package managers and build tools run are the project's: they are not among these.
SafeCommand knownSafeCommand(Words words) {
  const std::string_view program = words[0];
  const Words arguments = words.subspan(1);
  const auto when = [](bool safe) { return safe ? SafeCommand::yes : SafeCommand::no; };
  // Not yarn and pnpm: they hand even this to the program that the project's settings name.
  if (isOneOf(program, {"node", "npm", "bun"}))
    return when(arguments.size() == 1 && isOneOf(arguments[0], {"-v", "--version"}));
  if (program == "which")
    return when(!arguments.empty() && std::ranges::none_of(arguments, [](const std::string& word) {
      return word.empty() || word.starts_with('-');
    }));
  if (program == "tarv") return when(readsSession(arguments));
  if (program != "git" || arguments.empty()) return SafeCommand::no;
  // This must come before the verbs, or "git status --help" would count as a read.
  if (std::ranges::find(arguments, "--help") != arguments.end())
    return SafeCommand::no;  // it opens a viewer that the repository may name
  // The verb has to be the first argument: "git -C x status" matches none of these and ends at no.
  if (arguments[0] == "status") return showsChanges(arguments) ? SafeCommand::no : SafeCommand::gitRead;
  if (arguments[0] == "remote" && arguments.size() == 2 && arguments[1] == "-v") return SafeCommand::gitRead;
  if (arguments[0] == "worktree" && arguments.size() >= 2 && arguments[1] == "list")
    return SafeCommand::gitRead;
  if (arguments[0] == "fetch" && fetches(arguments.subspan(1))) return SafeCommand::gitFetch;
  return SafeCommand::no;
}

}  // namespace tarv::permissions
