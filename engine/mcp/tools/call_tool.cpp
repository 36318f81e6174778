/*
 * Sends one tool call to its MCP server and turns what comes back into an McpCallResult. callTool
 * makes a Call for just that one run: it mends the arguments, waits for the server and hands the
 * outcome to take when there is a result, or to one of the two explain methods for an error of the
 * server or a lost call. A cancelled call, or an Error from the server object's own call method,
 * leaves as an Error; other outcomes become text. loginNeeded and unavailableText word why a
 * server can't be used.
 */
#include "engine/mcp/tools/call_tool.h"

#include <fmt/format.h>

#include "engine/base/secrets/redact.h"
#include "engine/base/system/trace.h"
#include "engine/base/text/display_text.h"
#include "engine/conversation/result_text.h"
#include "engine/mcp/argument_repair.h"
#include "engine/mcp/tools/call_errors.h"
#include "engine/mcp/tools/call_result.h"

namespace tarv::mcp_tools {
namespace {

using Kind = McpCallResult::Kind;

// Takes a larger unit only when it comes out even: 32768 is "32 KiB", 1536 stays "1536 bytes".
std::string byteSize(std::size_t bytes) {
  constexpr std::size_t kib = 1024, mib = kib * kib;
  if (bytes >= mib && bytes % mib == 0) return fmt::format("{} MiB", bytes / mib);
  if (bytes >= kib && bytes % kib == 0) return fmt::format("{} KiB", bytes / kib);
  return fmt::format("{} bytes", bytes);
}

// Holds references only, so the tool, its server and the options have to outlive it; callTool uses
// it within a single expression.
class Call {
 public:
  Call(const McpManager::Found& tool, const McpCallOptions& options)
      : tool_(tool), config_(tool.server->config()), options_(options) {}

  Result<McpCallResult> run(std::string_view arguments) {
    // Stays empty while the arguments can go out as they came. A schema that doesn't parse just
    // means no repair by schema.
    std::optional<std::string> repaired;
    if (const auto schema = json::parse(tool_.tool.inputSchema))
      repaired = repairStringArguments(*schema, arguments);
    // Programs take a message a line.
    if (!repaired && arguments.find_first_of("\r\n") != arguments.npos) {
      // Valid JSON has raw line breaks only between its tokens, so writing it anew drops them
      // without touching the strings. Arguments that don't parse go out unchanged.
      if (const auto object = json::parse(arguments)) repaired = json::toText(*object);
    }
    mcp::CallEnd end = TRY(
        tool_.server->call(tool_.tool, repaired ? *repaired : arguments, options_.watch, options_.cancel));
    // Two layers: without the outer value the call was lost, without the inner one the server
    // answered with an error. Only past both is there a result.
    if (!end) return explain(end.error());
    return *end ? take(std::move(**end)) : explain(end->error());
  }

 private:
  // The cap applies here too, since servers write part of these messages.
  McpCallResult notDone(std::string text) const {
    return {.kind = Kind::notDone, .text = cap(std::move(text)), .images = {}, .summary = {}};
  }
  std::string cap(std::string text) const {
    return toolResults::capModelFacingResult(tool_.tool.modelName, std::move(text), options_.resultBytes)
        .text;
  }

  // Has to say that the tool ran: a model that took this for a call not made might repeat it, with
  // all its effects.
  McpCallResult tooLarge(bool restarted) const {
    const std::string size = byteSize(options_.resultBytes);
    return {
        .kind = Kind::tooLarge,
        .text = fmt::format("{} ran and returned more than {}, over the {} tarv takes from one call; nothing "
                            "was saved. Ask the tool for less, such as one page.{}",
                            text::sanitized(tool_.tool.modelName), size, size,
                            restarted ? " tarv restarted the MCP server." : ""),
        .images = {},
        .summary = {}};
  }

  // Takes the result by value, since takeResult changes it. The writers may run only after that
  // has succeeded, as it makes sure of the "content" array.
  McpCallResult take(json::Value result) const {
    auto taken = takeResult(result);
    if (!taken) return protocolFailure(taken.error());
    const Kind kind = taken->failed ? Kind::failed : Kind::done;
    // Plain output is whole or nothing and drops the images, while a result for the model is
    // shortened.
    if (options_.plain) {
      auto text = writePlainResult(result, options_.resultBytes);
      if (!text) return tooLarge(false);
      return {.kind = kind, .text = std::move(*text), .images = {}, .summary = {}};
    }
    return {.kind = kind,
            .text = writeModelResult(config_.name, tool_.tool.modelName, result, options_.resultBytes),
            .images = std::move(taken->images),
            .summary = {}};
  }

  McpCallResult protocolFailure(Error error) const {
    if (error == Error::NestingTooDeep)
      return notDone(
          "MCP protocol failure: the server's reply is nested deeper than tarv accepts (128 levels)");
    return notDone(fmt::format("MCP protocol failure: {}", errorName(error)));
  }

  McpCallResult explain(const mcp::ServerError& error) const {
    std::string text =
        fmt::format("MCP protocol error {}: {}", error.code, toolResults::textOrBinaryNote(error.message));
    if (error.data) text += "; data=" + json::toText(*error.data);
    // Passed as a copy, because the summary below is made from the full text, not from the capped
    // one.
    McpCallResult result = notDone(text);
    // An error within the cap leaves the summary empty. Beyond it, a refusal of the arguments is
    // put in words, and any other error loses its data.
    if (text.size() > options_.resultBytes) {
      const auto description = describeCallError(text);
      // Redacted before it is cut to 256: a secret cut in half might no longer be recognised.
      result.summary = text::collapseToOneLine(
          redact::redactSecrets(description ? std::string_view(*description) : withoutData(text)), 256);
    }
    return result;
  }

  Result<McpCallResult> explain(const mcp::CallProblem& problem) const {
    using enum mcp::CallProblem::Kind;
    // The one kind that leaves as an Error; the others become a result with a text.
    if (problem.kind == cancelled) return fail(Error::Cancelled);
    log::trace("mcp", "MCP call lost server={} tool={} kind={} status={} may_have_run={} why={}",
               config_.name, tool_.tool.name, static_cast<int>(problem.kind), problem.status,
               problem.mayHaveRun, problem.reason);
    if (problem.kind == needsLogin) {
      McpCallResult result = notDone(loginNeeded(config_, problem.reason, options_.slashLogin));
      // Unlike the other lost calls, which stay notDone.
      result.kind = Kind::failed;
      return result;
    }
    if (problem.kind == timedOut) {
      // Servers of a session get no hint at the MCP config, as their settings are in the editor;
      // loginNeeded makes the same distinction.
      const bool ours = config_.source != McpConfigSource::session;
      return notDone(fmt::format(
          "tarv stopped waiting for MCP server '{}': it did not answer within its operation timeout.{}{}",
          config_.name, problem.mayHaveRun ? " The tool may have run." : "",
          ours ? " Raise operation_timeout_ms for this server in its MCP config if it needs longer." : ""));
    }
    // The fixed reasons have no full stop, as it is added here: "MCP server 'docs' ended the call:
    // the connection failed. The tool may have run."
    return notDone(fmt::format("MCP server '{}' ended the call: {}{}.", config_.name, reasonOf(problem),
                               problem.mayHaveRun ? ". The tool may have run" : ""));
  }

  std::string reasonOf(const mcp::CallProblem& problem) const {
    using enum mcp::CallProblem::Kind;
    // In here tooLarge is the kind of problem, not the method of that name. It is asked first, so
    // this wording wins even where the problem brings its own reason.
    if (problem.kind == tooLarge) {
      const bool program = config_.transport == McpTransport::stdio;
      return program ? "its reply was larger than tarv reads in one message, so tarv restarted the server"
                     : "its reply was larger than tarv reads in one message, so tarv dropped it";
    }
    if (!problem.reason.empty()) return problem.reason;
    // A kind without a case of its own reads as a failed connection.
    switch (problem.kind) {
      case malformed:
        return "the server's answer was malformed";
      case tooManyQuestions:
        return "the server asked for input too many times";
      case unanswerable:
        return "the server asked for input tarv can't give";
      default:
        return "the connection failed";
    }
  }

  const McpManager::Found& tool_;
  const McpServerConfig& config_;
  const McpCallOptions& options_;
};

}  // namespace

Result<McpCallResult> callTool(const McpManager::Found& tool, std::string_view arguments,
                               const McpCallOptions& options) {
  return Call(tool, options).run(arguments);
}

// A session server comes before slashLogin: its login is set in the editor, so neither command is
// named.
std::string loginNeeded(const McpServerConfig& server, std::string_view reason, bool slashLogin) {
  const std::string action =
      server.source == McpConfigSource::session
          ? fmt::format("add an Authorization header for {} in the editor's MCP server settings", server.name)
      : slashLogin ? fmt::format("run /mcp login {}", server.name)
                   : fmt::format("run tarv mcp login {} in a terminal", server.name);
  return fmt::format("MCP server '{}' needs a login{}{}. Ask the user to {}, then try again.", server.name,
                     reason.empty() ? "" : ": ", reason, action);
}

std::string unavailableText(const mcp::Server& server, bool slashLogin) {
  const McpServerStatus status = server.status();
  using enum McpServerState;
  // Asked before the state, so a server that wants a login says so whatever state it is in.
  if (status.needsLogin) return loginNeeded(server.config(), status.problem, slashLogin);
  if (status.state == missingVariable)
    return fmt::format("MCP server '{}' needs {} set before tarv starts.", status.name, status.variable);
  // Idle and connecting count as available, since nothing has gone wrong with them yet.
  if (status.state == idle || status.state == ready || status.state == connecting) return {};
  return fmt::format("MCP server '{}' is unavailable: {}", status.name,
                     status.problem.empty() ? "it did not start" : status.problem);
}

}  // namespace tarv::mcp_tools
