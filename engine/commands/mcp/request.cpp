/*
 * Turns the words behind tarv mcp into a Request, or into a UsageProblem that says which usage
 * text should follow the message. parseRequest picks the subcommand, and a Parser reads the rest
 * in two passes: readWords sorts flags from positional words, then parse() checks what the
 * subcommand allows and fills in the request. Nothing is read from files or sent here, so a
 * refused command line has changed nothing. The Request's subcommand is a view into the
 * CommandSpec, which has to outlive it.
 */
#include "engine/commands/mcp/request.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/base/text/display_text.h"
#include "engine/base/text/text.h"

namespace tarv::mcp_cli {
namespace {

using Usage = UsageProblem::Usage;

// Used when the name is slack and no URL follows.
constexpr std::string_view slackUrl = "https://mcp.slack.com/mcp";

std::unexpected<UsageProblem> refuse(std::string message, Usage usage = Usage::subcommand) {
  return std::unexpected(UsageProblem{std::move(message), usage});
}

// "add NAME URL" is the subcommand "add".
std::string_view wordOf(const SubcommandSpec& subcommand) {
  return subcommand.text.substr(0, subcommand.text.find(' '));
}

// Retired subcommands get a message with what replaced them and no usage text. Other words get the
// nearest existing subcommand, if one is close enough, and the general usage.
std::unexpected<UsageProblem> refuseWord(const CommandSpec& command, std::string_view word) {
  constexpr std::pair<std::string_view, std::string_view> moved[] = {
      {"auth", "tarv mcp auth is now tarv mcp login NAME."},
      {"trust", "tarv mcp trust is now tarv mcp approve NAME and tarv mcp reject NAME."},
      {"path", "tarv mcp path is gone: tarv mcp list shows each server's file."},
      {"reload",
       "tarv mcp reload is gone: tarv loads MCP config changes at your next prompt or /mcp command."},
      {"resource", "tarv mcp resource is gone: tarv doesn't support MCP resources and prompts yet."},
      {"prompt", "tarv mcp prompt is gone: tarv doesn't support MCP resources and prompts yet."},
  };
  for (const auto& [old, message] : moved) {
    if (word == old) return refuse(std::string(message), Usage::none);
  }
  args::DidYouMean suggestion(word);
  for (const SubcommandSpec& subcommand : command.subcommands) suggestion.offer(wordOf(subcommand));
  std::string message = fmt::format("'{}' isn't a tarv mcp command", text::sanitized(word));
  message += suggestion.best().empty() ? "." : fmt::format("; did you mean {}?", suggestion.best());
  return refuse(std::move(message), Usage::general);
}

// Reads the words of one subcommand.
class Parser {
 public:
  // Splits at the first "--"; later ones stay in the program's words. hasProgram_ is kept apart
  // from program_, so that a "--" with nothing behind it can be told from none at all.
  Parser(const SubcommandSpec& subcommand, args::Args words) : flags_(subcommand.flags) {
    request_.subcommand = wordOf(subcommand);
    const auto separator = std::ranges::find(words, "--");
    const std::size_t before = separator - words.begin();
    words_ = words.first(before);
    hasProgram_ = separator != words.end();
    if (hasProgram_) program_ = words.subspan(before + 1);
  }

  // Moves the request out, so it can be called only once per Parser. Flag problems come first,
  // then rules for all subcommands, then those of the one at hand.
  std::expected<Request, UsageProblem> parse() {
    readWords();
    if (problem_) return std::unexpected(std::move(*problem_));
    const std::string_view sub = request_.subcommand;
    if (hasProgram_ && sub != "add")
      return refuse(fmt::format("tarv mcp {} takes no command after --.", sub));
    if (request_.project && request_.global) return refuse("Use --project or --global, not both.");
    if (sub == "add") return add();
    if (sub == "call") return call();
    if (sub == "list") {
      if (!positional_.empty()) return refuse("tarv mcp list takes no server name.");
      return std::move(request_);
    }
    if (all_ && !positional_.empty()) return refuse("tarv mcp approve takes a NAME or --all, not both.");
    // The name stays empty, which stands for all servers. The message above names approve, so it
    // fits only as long as no other subcommand takes --all.
    if (all_) return std::move(request_);
    if (positional_.size() != 1 || positional_[0].empty())
      return refuse(fmt::format("tarv mcp {} needs one server NAME.", sub));
    request_.name = positional_[0];
    return std::move(request_);
  }

 private:
  // Keeps the problem instead of returning it, as the flag readers return nothing. Setting it ends
  // the loop in readWords.
  void refuseFlag(std::string message, Usage usage = Usage::subcommand) {
    problem_ = {std::move(message), usage};
  }

  void readWords() {
    args::ArgCursor cursor(flags_, words_);
    while (!problem_) {
      const auto arg = cursor.next();
      // The cursor has three outcomes: a failure, whose reason is in issue(); an empty value at
      // the end of the words; or a word to sort.
      if (!arg) {
        return refuseFlag(
            fmt::format("tarv mcp {}: {}", request_.subcommand, args::describe(*cursor.issue())));
      }
      if (!*arg) return;
      if ((*arg)->positional()) {
        positional_.emplace_back((*arg)->text);
      } else {
        readFlag(**arg);
      }
    }
  }

  // Doesn't check whether a flag suits the subcommand: the cursor was given that subcommand's
  // flags.
  void readFlag(const args::Arg& arg) {
    if (arg.is("--json")) request_.json = true;
    if (arg.is("--project")) request_.project = true;
    if (arg.is("--global")) request_.global = true;
    if (arg.is("--all")) all_ = true;
    if (arg.is("--no-browser")) request_.openBrowser = false;
    if (arg.is("--no-login")) request_.signIn = false;
    if (arg.is("--connect")) refuseFlag("tarv mcp list --connect is now tarv mcp show NAME.", Usage::none);
    if (arg.is("--env") || arg.is("--header")) readPair(arg);
  }

  void readPair(const args::Arg& arg) {
    // The first --env or --header settles the kind for the whole command line, because all pairs
    // end up in one object.
    if (pairFlag_.empty()) pairFlag_ = arg.flag->name();
    if (pairFlag_ != arg.flag->name())
      return refuseFlag("--env is for stdio servers and --header for HTTP ones.");
    // Splits at the first "=", so "A=b=c" sets A to "b=c" and "A=" sets it to an empty text. "=b"
    // and "A" are refused.
    const auto equals = arg.text.find('=');
    if (equals == 0 || equals == arg.text.npos)
      return refuseFlag(fmt::format("{} needs KEY=VALUE.", pairFlag_));
    pairs_.set(arg.text.substr(0, equals), arg.text.substr(equals + 1));
  }

  std::expected<Request, UsageProblem> add() {
    if (positional_.empty()) return refuse("tarv mcp add needs a NAME.");
    request_.name = positional_[0];
    if (!text::isName(request_.name, request_.name.size()))
      return refuse(fmt::format("'{}' can't be a server name: use letters, digits, '-' and '_'.",
                                text::sanitized(request_.name)));
    // Has to become an object before the two branches set members in it.
    request_.entry = json::Object();
    return hasProgram_ ? addProgram() : addAddress();
  }

  // "add files -- npx -y pkg" gives command "npx" and args ["-y", "pkg"]. Members that would be
  // empty are left out of the entry.
  std::expected<Request, UsageProblem> addProgram() {
    if (positional_.size() > 1) return refuse("tarv mcp add takes a URL or a command after --, not both.");
    if (program_.empty()) return refuse("tarv mcp add needs a command after --.");
    if (pairFlag_ == "--header") return refuse("--header is for HTTP servers; use --env for a command.");
    request_.entry.set("command", program_[0]);
    if (program_.size() > 1) request_.entry.set("args", json::Array(program_.begin() + 1, program_.end()));
    if (!pairs_.object()->empty()) request_.entry.set("env", std::move(pairs_));
    return std::move(request_);
  }

  // Needs exactly a name and a URL, except for slack alone. A URL given with slack is used instead
  // of the built-in one.
  std::expected<Request, UsageProblem> addAddress() {
    const bool slack = positional_.size() == 1 && request_.name == "slack";
    if (!slack && positional_.size() != 2) return refuse("tarv mcp add needs a URL, or -- and a command.");
    const std::string_view url = slack ? slackUrl : positional_[1];
    // Also catches a command written without "--": in "add files npx", npx is taken for the URL
    // and refused.
    if (!url.starts_with("https://") && !url.starts_with("http://"))
      return refuse(
          fmt::format("'{}' isn't a URL. A stdio server's command goes after --.", text::sanitized(url)));
    if (pairFlag_ == "--env") return refuse("--env is for stdio servers; use --header for HTTP.");
    request_.entry.set("type", "http");
    request_.entry.set("url", url);
    if (!pairs_.object()->empty()) request_.entry.set("headers", std::move(pairs_));
    return std::move(request_);
  }

  // The first word decides the form. As list, help and search are taken, a tool with one of these
  // names can't be called by that bare word.
  std::expected<Request, UsageProblem> call() {
    using Form = CallRequest::Form;
    if (positional_.empty()) return refuse("tarv mcp call needs a TOOL, or list, search, or help.");
    const std::string_view first = positional_[0];
    CallRequest& call = request_.call;
    if (first == "list" || first == "help") {
      if (positional_.size() != 2 || positional_[1].empty())
        return refuse(
            fmt::format("tarv mcp call {} needs one {}.", first, first == "list" ? "server NAME" : "TOOL"));
      call.form = first == "list" ? Form::list : Form::help;
      call.text = positional_[1];
    } else if (first == "search") {
      // The words are joined with blanks, so "search open bugs" and "search 'open bugs'" ask the
      // same. A query of blanks alone is trimmed to nothing and refused.
      call.form = Form::search;
      for (const std::string_view word : std::span(positional_).subspan(1))
        call.text.append(word).append(" ");
      call.text = text::trim(call.text, " ");
      if (call.text.empty()) return refuse("tarv mcp call search needs a QUERY.");
    } else {
      if (positional_.size() > 2) return refuse("tarv mcp call needs a TOOL and at most one JSON argument.");
      // The form is still the default, tool. Without a second word the argument stays unset, which
      // differs from an empty one.
      call.text = first;
      if (positional_.size() == 2) call.argument = positional_[1];
    }
    return std::move(request_);
  }

  const args::FlagSet flags_;
  args::Args words_;    // before "--"
  args::Args program_;  // behind it
  bool hasProgram_ = false;
  Request request_;
  std::vector<std::string_view> positional_;
  // Has no counterpart in Request, where an empty name says the same.
  bool all_ = false;
  // Either "--env" or "--header"; empty until the first pair.
  std::string_view pairFlag_;
  json::Value pairs_ = json::Object();
  std::optional<UsageProblem> problem_;
};

}  // namespace

// Reads words[0] unchecked, so the caller has to handle an empty command line itself, as runMcp
// does with its help.
std::expected<Request, UsageProblem> parseRequest(const CommandSpec& command, args::Args words) {
  const auto subcommand = std::ranges::find(command.subcommands, words[0], wordOf);
  if (subcommand == command.subcommands.end()) return refuseWord(command, words[0]);
  return Parser(*subcommand, words.subspan(1)).parse();
}

}  // namespace tarv::mcp_cli
