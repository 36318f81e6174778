/*
 * Gives a run its MCP tools: it reads which servers are configured, finds, describes and runs
 * their tools by name, and offers some from the start. The manager has no servers until
 * readConfiguration hands them over. Names pass through find and run, which return nothing for a
 * tool that isn't theirs, so that the caller can look elsewhere, and a text where a server is the
 * cause. What a server asks during a call goes through answer to the user. told_ and offered_
 * outlast single turns and are shared with subagents under mutex_.
 */
#include "engine/run/run_mcp.h"

#include <fmt/format.h>

#include "engine/base/files/home.h"
#include "engine/base/system/trace.h"
#include "engine/base/text/display_text.h"
#include "engine/mcp/config/load.h"
#include "engine/mcp/owner/shared_channel.h"
#include "engine/mcp/tool_offer.h"
#include "engine/mcp/tools/call_tool.h"
#include "engine/mcp/tools/search.h"
#include "engine/tools/rows.h"
#include "engine/tools/toolbox.h"

namespace tarv {
namespace {

constexpr std::size_t savedResult = 8u
                                    << 20;  // of which the model gets the beginning, and the way to the rest
constexpr std::size_t longestProgress = 256;

std::string progressLine(const mcp::Progress& progress) {
  // The server's own words win over its numbers; without them it is "MCP progress 3/10", or "MCP
  // progress 3" if the total is unknown.
  if (!progress.message.empty()) return text::truncateWithEllipsis(progress.message, longestProgress);
  if (progress.total) return fmt::format("MCP progress {}/{}", progress.value, *progress.total);
  return fmt::format("MCP progress {}", progress.value);
}

// Why a question was not answered, for the user.
std::string_view declinedBecause(Error error) {
  using enum Error;
  // The texts complete the sentence "tarv declined it: …." in answer, hence the small first letter
  // and no full stop.
  switch (error) {
    case Timeout:
    case McpInputTimedOut:
      return "no answer came in time";
    case LimitExceeded:
    case PresentationLimitExceeded:
      return "the form is larger than tarv can show";
    case InvalidAnswer:
    case InvalidResponse:
    case InvalidInputResponses:
      return "the answers did not fit the form";
    case InvalidRequest:
    case InvalidSchema:
    case UnsupportedSchema:
      return "tarv can't show the form: it is invalid, has a field type tarv doesn't support, or asks for a "
             "secret";
    case RetryLimitExceeded:
      return "the answers did not fit the form after several tries";
    case SecretField:
      return "the form asks for a secret, which tarv never takes in a form";
    case BrowserOpenFailed:
      return "tarv couldn't open the browser";
    case InvalidUrl:
    case InsecureUrl:
      return "the link in it is not a safe web address";
    case UnsupportedMode:
    case McpInputRequired:
      return "it asks for input that tarv can't take here";
    // Takes in whatever has no case above, so an error added later still gives a whole sentence.
    default:
      return "something went wrong";
  }
}

}  // namespace

// Without questions the servers are told that neither forms nor addresses can be asked for; this
// is settled here for the whole run. The manager gets a pointer to logins_, and its callback one
// to `questions`, so both must stay as long as it does.
RunMcp::RunMcp(const RunBase& base, std::vector<McpServerConfig> requested, McpQuestions* questions,
               Allowed allowed)
    : base_(base),
      requested_(std::move(requested)),
      questions_(questions),
      allowed_(std::move(allowed)),
      logins_(base.settings.workspace),
      manager_({.servers = {},
                .workspace = base.settings.workspace,
                .userHome = base.settings.userHome.value_or(base.settings.workspace),
                .authorizer = &logins_,
                .asksForms = questions && questions->takesForms(),
                .asksAddresses = questions && questions->takesAddresses(),
                .addressDone =
                    [questions](std::string_view server, std::string_view id) {
                      if (questions) questions->addressDone(server, id);
                    },
                .share =
                    [home = resolveHomeFolder(base.settings.userHome.value_or("/"))](
                        const mcp::Command& command, mcp::Inbox& inbox) {
                      return mcp_owner::SharedChannel::open(command, home, inbox);
                    }}) {}

void RunMcp::readConfiguration() {
  McpConfig config = mcp_config::load(
      {.userHome = base_.settings.userHome, .workspace = base_.settings.workspace, .requested = requested_});
  for (const std::string& note : config.notes) log::trace("mcp", "event=configuration note={}", note);
  // Removed before the manager sees them, so a server that the limits exclude is unknown to it and
  // can't be started by a lookup.
  std::erase_if(config.servers, [&](const McpServerConfig& server) {
    return !base_.settings.limits.allowsServer(server.name);
  });
  manager_.use(std::move(config.servers));
  mods_ = std::move(config.mods);  // only now: servers of an older copy have ended
}

// Looks only at the tools that servers have already reported; it neither starts a server nor waits
// for one. Empty can therefore also mean "not known yet".
std::optional<McpManager::Found> RunMcp::known(std::string_view modelName) const {
  for (mcp::Server* server : manager_.servers()) {
    const auto tools = server->knownTools();
    if (!tools) continue;
    const auto tool = std::ranges::find(*tools, modelName, &McpTool::modelName);
    if (tool != tools->end()) return McpManager::Found{server, *tool};
  }
  return std::nullopt;
}

std::optional<std::string> RunMcp::titleOf(std::string_view modelName) const {
  const auto found = known(modelName);
  return found ? mcpTitles::composeTitle(found->server->config().name, found->tool.name) : std::nullopt;
}

// Those that can be used, and those that the user might yet put right.
std::vector<std::string> RunMcp::servers() const {
  std::vector<std::string> names;
  for (const mcp::Server* server : manager_.servers()) {
    const McpServerState state = server->status().state;
    // A server that failed, still connects or needs a login is listed all the same.
    const bool off = state == McpServerState::disabled || state == McpServerState::rejected ||
                     state == McpServerState::waitingForApproval;
    if (!off) names.push_back(server->config().name);
  }
  return names;
}

Result<std::string> RunMcp::search(const Search& search, const ToolContext& context) {
  const auto found = TRY(mcp_tools::search(
      manager_,
      {.words = search.words, .server = search.server, .limit = search.limit, .cursor = search.cursor},
      {.limits = base_.settings.contextLimits,
       .resultBytes = context.limits.resultBytes,
       .allowed = allowed_},
      context.control.cancel));
  // Notices are passed on only when the search succeeded and somebody listens; an error has
  // already returned above.
  if (context.notice) {
    for (const std::string& notice : found.notices) context.notice(notice);
  }
  return found.json;
}

// Three outcomes: nothing, when the name isn't one of ours or can't be explained; a Tool with
// `answer`, when its server is the reason that it is missing; a Tool with `definition`, when it
// was found.
Result<std::optional<McpToolbox::Tool>> RunMcp::find(std::string_view name, const ToolContext& context) {
  // Names of other tools end here, without a lookup that could wait for servers.
  if (!name.starts_with("mcp_")) return std::nullopt;
  const auto found = manager_.findTool(name, context.control.cancel);
  // Comes before the test for an empty result: otherwise a cancelled lookup could pass for a tool
  // that doesn't exist.
  TRY(checkCancelled(context.control.cancel));
  if (!found) {
    std::string why = whyMissing(name);
    return why.empty() ? std::nullopt : std::optional(Tool{.answer = std::move(why), .definition = {}});
  }
  const std::string instructions = found->server->instructions();
  McpToolDescription description{.name = found->tool.modelName,
                                 .modelName = found->tool.modelName,
                                 .description = found->tool.description,
                                 .inputSchema = found->tool.inputSchema};
  if (!instructions.empty()) description.serverInstructions = instructions;
  McpToolOffer offer = mcp_tools::offerTool(description, base_.settings.contextLimits);
  // The limits may change what is offered; a note about that goes to the user, not into the
  // definition.
  if (!offer.note.empty() && context.notice) context.notice(offer.note);
  return Tool{.answer = {}, .definition = std::move(offer.text)};
}

Result<std::optional<ToolOutput>> RunMcp::run(std::string_view name, std::string_view arguments,
                                              ToolContext& context) {
  if (!name.starts_with("mcp_")) return std::nullopt;
  const auto found = manager_.findTool(name, context.control.cancel);
  TRY(checkCancelled(context.control.cancel));
  // Ahead of the reason for a missing tool, so that a name which isn't allowed gets no word about
  // its server either.
  if (!allowed_(name)) return std::nullopt;
  if (!found) {
    std::string why = whyMissing(name);
    return why.empty() ? std::nullopt : std::optional(ToolOutput::failure(std::move(why)));
  }
  // With readSaved set up to 8 MiB (8 << 20 bytes) are accepted, otherwise just what the context's
  // own limit allows.
  McpCallOptions options{.resultBytes = context.readSaved ? savedResult : context.limits.resultBytes,
                         .cancel = context.control.cancel};
  // This callback and `ask` below refer to the context and to `found`, so they must not be called
  // any more once callTool has returned.
  options.watch.progress = [&](const mcp::Progress& progress) {
    if (context.progress) context.progress(progressLine(progress));
  };
  options.watch.sent = context.mcpRequest;
  options.watch.cancel = context.control.cancel;
  // Without questions `ask` stays unset; that is also why answer may use questions_ without a
  // check.
  if (questions_) {
    options.watch.ask = [&](const json::Value& params, const CancelToken& withdrawn) {
      return answer(*found, params, context, withdrawn);
    };
  }
  auto result = mcp_tools::callTool(*found, arguments, options);
  // Done before the result is looked at, so questions of this call are ended after a failure, too.
  // The same holds for the notice about logins.
  if (questions_) questions_->endCall(context.callId);
  if (const std::string notice = logins_.takeNotice(); !notice.empty() && context.notice)
    context.notice(notice);
  // Becomes a failed output that the model can read and act on, while other errors go up to the
  // caller. Unlike McpCalls::run this doesn't wait for room.
  if (!result && result.error() == Error::ServerFull) {
    return ToolOutput::failure(
        fmt::format("The MCP server of {} already runs as many calls as it takes at once. Nothing ran; run "
                    "it again when its "
                    "other calls finish.",
                    text::sanitized(name)));
  }
  if (!result) return fail(result.error());
  context.displayText = std::move(result->summary);
  // A result that failed or was too large keeps its text and images; only the flag tells the
  // difference.
  return ToolOutput{.text = std::move(result->text),
                    .failed = result->kind != McpCallResult::Kind::done,
                    .images = std::move(result->images)};
}

std::string RunMcp::whyMissing(std::string_view name) const {
  // A reason is given only if exactly one server could have the tool. With none there is nothing
  // to explain, and with two or more it would be a guess which one is meant.
  const std::vector<mcp::Server*> servers = manager_.candidates(name);
  return servers.size() == 1 ? mcp_tools::unavailableText(*servers[0], false) : std::string();
}

// Why a server that was started gives no tools; empty when it does, or the user keeps it from it.
std::string RunMcp::trouble(const mcp::Server& server) {
  const McpServerStatus status = server.status();
  const auto say = [&](std::string_view why) {
    return fmt::format("MCP server '{}' {}.", text::collapseToOneLine(status.name, 160), why);
  };
  // Asked before the state, so a server that failed for want of a login is reported by what the
  // user can do about it.
  if (status.needsLogin) return say("is unavailable: it needs a login");
  if (status.state == McpServerState::failed) return say("is unavailable: " + status.problem);
  // A server that connects but already has known tools is no trouble, as those can be offered
  // meanwhile.
  const bool starts = status.state == McpServerState::connecting && !server.knownTools();
  return starts ? say("is still starting; its tools come with a later prompt") : "";
}

// Picks the tools of servers marked alwaysLoaded that the model gets without searching. Servers
// that aren't ready in time are not an error: they add a notice, and a later call can offer their
// tools.
RunMcp::AlwaysOffered RunMcp::alwaysOffered(const CancelToken& cancel) {
  constexpr std::chrono::seconds longest(10);
  std::vector<mcp::Server*> servers;
  for (mcp::Server* server : manager_.servers()) {
    if (server->config().alwaysLoaded) servers.push_back(server);
  }
  manager_.loadToolsWithin(longest, servers, cancel);
  const auto limit = static_cast<std::size_t>(ContextLimitKind::mcpSelectedSchema);
  // One budget for all these servers together, so those earlier in the manager's order are served
  // first.
  std::uint64_t room = base_.settings.contextLimits[limit].effectiveBytes();
  std::size_t leftOut = 0;
  AlwaysOffered out;
  // Taken only after the loading, so one agent that waits for servers doesn't hold up the others.
  // From here on told_ and offered_ are read and changed.
  std::lock_guard lock(mutex_);  // subagents come here, too
  for (const mcp::Server* server : servers) {
    // The whole text is the key: the same trouble is told once for the life of this object, a new
    // problem of the same server again. The insertion happens only if there is something to tell.
    if (const std::string why = trouble(*server); !why.empty() && told_.insert(why).second)
      out.notices.push_back(why);
    const auto tools = server->knownTools();
    for (const McpTool& tool : tools ? *tools : McpToolList()) {
      if (!allowed_(tool.modelName)) continue;
      const std::size_t size = tool.modelName.size() + tool.description.size() + tool.inputSchema.size();
      // A tool that doesn't fit is passed over, and smaller ones after it may still go in. With
      // room for 1000 bytes and tools of 600, 500 and 300, the first and third are offered, one is
      // left out and 100 bytes remain.
      if (size > room) {
        ++leftOut;
        continue;
      }
      room -= size;
      // All three texts must be equal. A tool that its server has changed gets a new entry beside
      // the old one, which earlier turns may still point to.
      const auto same = [&](const Offered& one) {
        return one.tool.modelName == tool.modelName && one.tool.description == tool.description &&
               one.tool.inputSchema == tool.inputSchema;
      };
      auto known = std::ranges::find_if(offered_, same);
      if (known == offered_.end()) {
        known =
            offered_.insert(offered_.end(), Offered{.tool = tool, .schema = *json::parse(tool.inputSchema)});
        // Filled in from the entry's own copy of the tool, once that is in its final place, so it
        // doesn't hang on the server's list, which may be replaced.
        known->text = {.name = known->tool.modelName, .description = known->tool.description};
      }
      // Hands out pointers into offered_, so its entries must neither move nor be removed while
      // any turn uses them.
      out.tools.push_back({.text = &known->text,
                           .schema = &known->schema,
                           .present = "Using",
                           .past = "Used",
                           .kind = ToolKind::hostTool,
                           .activity = ToolActivity::mcp,
                           .builtIn = false,
                           .declaredReadOnly = tool.readOnly,
                           .parse = tools::parseMcpTool});
    }
  }
  if (leftOut > 0) {
    const bool one = leftOut == 1;
    // Reads "1 MCP tool that loads at start … use it" or "3 MCP tools that load at start … use
    // them".
    out.notices.push_back(fmt::format(
        "{} MCP tool{} at start didn't fit the mcp_selected_schema_bytes limit; the model can still find and "
        "use {}",
        leftOut, one ? " that loads" : "s that load", one ? "it" : "them"));
  }
  return out;
}

Result<std::string> RunMcp::answer(const McpManager::Found& tool, const json::Value& params,
                                   const ToolContext& context, const CancelToken& withdrawn) {
  const std::string& server = tool.server->config().name;
  // Reading the form and asking the user share one result, so an invalid form and an unanswered
  // one both lead to the notice below.
  const auto ask = [&]() -> Result<std::string> {
    McpQuestion question = TRY(mcp::readQuestion(params));
    // Set after the parameters were read, so the user sees the server's configured name, whatever
    // the server put into its question.
    question.server = server;
    question.toolCallId = context.callId;
    return questions_->ask(question, withdrawn);
  };
  auto answer = ask();
  // The user is told why a question was declined, except after a cancellation or when the terminal
  // is gone. The error itself goes back to the server's call in each case.
  if (!answer && answer.error() != Error::Cancelled && answer.error() != Error::TerminalHungUp &&
      context.notice) {
    context.notice(fmt::format("MCP server '{}' asked for input, and tarv declined it: {}.",
                               text::collapseToOneLine(server, 160), declinedBecause(answer.error())));
  }
  return answer;
}

}  // namespace tarv
