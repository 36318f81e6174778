/*
 * Turns each request that a command sends through the host into one Reply, on the host's threads.
 * answer passes it on to list, describe or call. A call is looked up, entered in running_ under a
 * fresh id, judged by the session and then tried until its server has room; the session hears of
 * its end before the entry goes. Requests can overlap, so running_ and lastCall_ are touched under
 * mutex_. Refusals and failures come back as text in the Reply, for the command to print or act
 * on.
 */
#include "engine/run/mcp_calls.h"

#include <fmt/format.h>

#include "engine/base/error_text.h"
#include "engine/base/system/clock.h"
#include "engine/base/text/display_text.h"
#include "engine/base/text/escape.h"
#include "engine/base/text/text.h"
#include "engine/config/values/value_words.h"
#include "engine/mcp/tools/call_tool.h"
#include "engine/mcp/tools/schema_text.h"

namespace tarv {
namespace {

using mcp_call::Operation;
using mcp_call::Reply;
using mcp_call::Request;
using mcp_call::Status;

// Bounds a listing to 1000 pages of 20, so 20000 tools asked for, even if the cursors never run
// out.
constexpr int mostPages = 1000;
constexpr std::uint64_t pageSize = 20;
constexpr std::size_t longestDescription = 2000;

Reply failed(std::string text) {
  return {.status = Status::failed, .text = std::move(text)};
}
Reply done(std::string text) {
  return {.status = Status::ok, .text = std::move(text)};
}

// The name and what the tool does, a line each.
std::string linesOf(const json::Value& page) {
  std::string lines;
  const json::Value* tools = page.find("tools");
  // A page without a tools array gives no lines, which list takes as the end.
  for (const json::Value& tool : tools && tools->array() ? *tools->array() : json::Array()) {
    lines += fmt::format("{}\t{}\n", text::collapseToOneLine(json::textMember(tool, "name"), 256),
                         text::collapseToOneLine(xml::unescape(json::textMember(tool, "description")), 160));
  }
  return lines;
}

// Why a page has no tools; empty when there simply are none.
std::string reasonIn(const json::Value& page) {
  std::string reason;
  // The first reason found wins, with a missing login before a general error. Servers that are
  // down come last and are joined, as in "a; b".
  if (const json::Value* login = page.find("authentication_required")) {
    reason = json::textMember(*login, "message");
    if (const std::string* variable = json::stringMember(*login, "environment"))
      reason = fmt::format("MCP server '{}' needs {} set before tarv starts.",
                           json::textMember(*login, "server"), *variable);
  } else if (const std::string* error = json::stringMember(page, "error")) {
    reason = *error;
  } else if (json::textMember(page, "state") == "server_not_found") {
    reason = "No MCP server by that name is available to this agent.";
  } else if (const json::Value* down = page.find("unavailable"); down && down->array()) {
    for (const json::Value& server : *down->array())
      reason.append(reason.empty() ? "" : "; ").append(server.string() ? *server.string() : "");
  }
  return text::collapseToOneLine(xml::unescape(reason), 1024);
}

// How long a call waits for room on a busy server.
std::int64_t roomWaitMs() {
  constexpr std::uint64_t usual = 120'000;
  const auto test =
      values::parseWholeNumber(env::get("TARV_TEST_MCP_CALL_ROOM_WAIT_MS").value_or(""), 1u << 30);
  // An unset, unreadable or zero value falls back to the usual two minutes.
  return static_cast<std::int64_t>(test && *test > 0 ? *test : usual);
}

// Keeps whole lines while they fit; the first that reaches the limit is dropped, and "..." stands
// for it and all after it. With a limit of 2000 and 1991 characters kept, a line of 5 still goes
// in (1996), one of 9 doesn't (2000).
std::string shortened(std::string_view text, std::size_t most) {
  std::string out;
  for (std::string_view rest = text::trim(text); !rest.empty();) {
    const std::string line =
        text::collapseToOneLine(text::next(rest, '\n'), most - std::min(most, out.size()));
    if (out.size() + line.size() >= most) return out + "...\n";
    out += line + '\n';
  }
  return out;
}

}  // namespace

McpCalls::McpCalls(RunMcp& mcp, std::span<const ToolDef> tools, Session session)
    : mcp_(mcp),
      tools_(tools),
      session_(std::move(session)),
      host_([this](const Request& request, const CancelToken& cancel) { return answer(request, cancel); }) {}

std::shared_ptr<const env::Map> McpCalls::admit() {
  const auto pass = host_.admit();
  // Points at the variables but shares ownership of the pass, so whoever holds the map keeps the
  // pass alive.
  return pass ? std::shared_ptr<const env::Map>(pass, &pass->variables()) : nullptr;
}

std::optional<CancelToken> McpCalls::cancelOf(std::string_view callId) const {
  // Returns a copy of the token, made under the lock, because the call may end and lose its entry
  // right after.
  const std::lock_guard lock(mutex_);
  const auto call = running_.find(callId);
  return call == running_.end() ? std::nullopt : std::optional(call->second);
}

Reply McpCalls::answer(const Request& request, const CancelToken& cancel) {
  // Only these two carry a tool's name as their subject. For the others it is a server or search
  // words, which may well equal the name of a built-in tool.
  const bool named = request.operation == Operation::call || request.operation == Operation::help;
  if (named && ToolDef::find(tools_, request.subject)) {
    return failed(fmt::format("{} is a built-in tool; tarv mcp call runs MCP tools only.",
                              text::sanitized(request.subject)));
  }
  switch (request.operation) {
    case Operation::call:
      return call(request, cancel);
    case Operation::help:
      return describe(request.subject, cancel);
    default:
      return list(request, cancel);
  }
}

// All tools of a server, or the best matches.
Reply McpCalls::list(const Request& request, const CancelToken& cancel) {
  // The subject of a listing names the server and leaves the words empty; that of a search is the
  // words, for any server.
  const bool whole = request.operation == Operation::list;
  ToolContext context;
  context.control.cancel = cancel;
  context.limits.resultBytes = 1u << 20;
  McpToolbox::Search search{.words = whole ? "" : request.subject,
                            .server = whole ? request.subject : "",
                            .limit = pageSize,
                            .cursor = {}};
  std::string lines;
  for (int page = 0; page < mostPages; ++page) {
    const auto text = mcp_.search(search, context);
    if (!text && text.error() == Error::Cancelled) return failed("The lookup was cancelled.");
    if (!text) return failed(fmt::format("tarv can't search for that: {}.", errorName(text.error())));
    const auto found = json::parse(*text);
    if (!found) return failed("The MCP search returned a page tarv could not read.");
    const std::string more = linesOf(*found);
    // A reason counts only while nothing was found at all. An empty page after others just ends
    // the list, and no tools without a reason is a success with empty text.
    if (more.empty() && lines.empty()) {
      if (std::string reason = reasonIn(*found); !reason.empty()) return failed(std::move(reason));
    }
    lines += more;
    const std::string* cursor = json::stringMember(*found, "next_cursor");
    // A search stops after its first page, so it gives at most the 20 best; only a listing follows
    // the cursor.
    if (!whole || more.empty() || !cursor) break;
    search.cursor = *cursor;
  }
  return done(std::move(lines));
}

// Its server may be what is missing.
Reply McpCalls::missing(std::string_view name) const {
  // For a tool that the agent may not open the server's state is not told; it gets the same answer
  // as an unknown name.
  std::string why = mcp_.mayOpen(name) ? mcp_.whyMissing(name) : "";
  if (!why.empty()) return failed(std::move(why));
  return failed(fmt::format(
      "No MCP tool named {} is available to this agent. Find tool names with tarv mcp call search.",
      text::sanitized(name)));
}

Reply McpCalls::describe(std::string_view name, const CancelToken& cancel) {
  const auto found = mcp_.manager().findTool(name, cancel);
  // A tool that exists but may not be opened is treated as missing here and in call, before
  // anything of it is shown.
  if (!found || !mcp_.mayOpen(name)) return missing(name);
  const auto schema = json::parse(found->tool.inputSchema);
  const std::string rows = schema ? schema_text::describeArguments(*schema) : "";
  return done(fmt::format(
      "{}\n{}{}{}", found->tool.modelName, shortened(found->tool.description, longestDescription),
      rows.empty() ? "\nArguments: none; pass {} or nothing.\n" : "\nArguments, as one JSON object:\n",
      rows));
}

Reply McpCalls::call(const Request& request, const CancelToken& cancel) {
  const auto found = mcp_.manager().findTool(request.subject, cancel);
  if (!found || !mcp_.mayOpen(request.subject)) return missing(request.subject);
  ToolCall call{.name = request.subject, .arguments = request.arguments};
  {
    // Entered before the judging, which may wait for the user, so that cancelOf finds the call in
    // that time, too. The lock is let go before run: held on, it would block cancelOf and other
    // calls for as long as this one takes. The first id is mcp-call-1.
    const std::lock_guard lock(mutex_);
    call.id = fmt::format("mcp-call-{}", ++lastCall_);
    running_[call.id] = cancel;
  }
  Reply reply = run(*found, call, cancel);
  // Told for each outcome, and while the entry is still there, so the session can still look the
  // call up by its id.
  session_.ended(call, reply.status != Status::ok);
  const std::lock_guard lock(mutex_);
  running_.erase(call.id);
  return reply;
}

Reply McpCalls::run(const McpManager::Found& tool, const ToolCall& call, const CancelToken& cancel) {
  const auto decision = session_.judge(call);
  // Kept apart from a denial: nobody decided against the call, so the command gets refused with a
  // reason of its own instead of denied.
  if (!decision && decision.error() == Error::Closed) {
    return {.status = Status::refused,
            .reason = mcp_call::Reason::closed,
            .text = "The call needs an answer from the user, and no prompt came to ask it in. Nothing ran."};
  }
  if (!decision || !decision->allowed()) {
    // Three sources, in this order: the error when judging itself failed, the decision's own text
    // if it has one, else the general denial for this tool.
    std::string why = !decision                       ? errorMessage(decision.error())
                      : decision->failureText.empty() ? permissions::writeDenialResult(call.name, *decision)
                                                      : decision->failureText;
    return {.status = Status::denied, .text = std::move(why)};
  }

  const McpCallOptions options{.resultBytes = mcp_call::mostDataBytes, .plain = true, .cancel = cancel};
  const std::int64_t limit = roomWaitMs(), began = clock::monotonicMs();
  // Waits 250, 500, 1000 and then 2000 ms between tries. The last wait is cut to the time left, so
  // one more try is made when the limit is reached before the call is refused as busy.
  for (std::int64_t wait = 250;; wait = std::min<std::int64_t>(wait * 2, 2000)) {
    auto result = mcp_tools::callTool(tool, call.arguments, options);
    if (result) {
      using Kind = McpCallResult::Kind;
      // A result that is too large counts as failed, not as toolError; the tooLarge flag tells it
      // from other failures.
      const Status status = result->kind == Kind::done     ? Status::ok
                            : result->kind == Kind::failed ? Status::toolError
                                                           : Status::failed;
      return {.status = status, .tooLarge = result->kind == Kind::tooLarge, .text = std::move(result->text)};
    }
    // Only a full server leads to another try, since nothing ran there. After any other error the
    // tool may have run, and a second try could run it twice.
    if (result.error() != Error::ServerFull) return failed("The call was cancelled. The tool may have run.");
    const std::int64_t left = limit - (clock::monotonicMs() - began);
    if (left <= 0) {
      return {.status = Status::refused,
              .reason = mcp_call::Reason::busy,
              .text = fmt::format(
                  "The MCP server of {} already runs as many calls as it takes at once, and this call waited "
                  "{} for room. Nothing ran; run it again when its other calls finish.",
                  text::sanitized(call.name), time::formatWaitDuration(limit))};
    }
    // True when the token was cancelled during the wait; otherwise the loop tries again.
    if (cancel.waitFor(std::min(wait, left)))
      return failed("The call was cancelled while it waited for room on its MCP server. Nothing ran.");
  }
}

}  // namespace tarv
