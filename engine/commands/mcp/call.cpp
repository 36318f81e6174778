// tarv mcp call: a command that the agent runs reaches the MCP tools of the session that runs it.
#include <fmt/format.h>

#include "engine/base/system/env.h"
#include "engine/base/system/system_error.h"
#include "engine/base/text/display_text.h"
#include "engine/base/text/text.h"
#include "engine/commands/mcp/context.h"
#include "engine/commands/mcp/data_shape.h"
#include "engine/mcp/call_socket/message.h"
#include "native/local_socket.h"
#include "native/net.h"
#include "native/pipes.h"
#include "native/terminal.h"

namespace tarv::mcp_cli {
namespace {

using mcp_call::Operation;
using mcp_call::Reply;
using mcp_call::Status;

// The exit status when no session can be reached or its reply is of an unsupported version, and
// for a refusal that is neither busy nor about the request's form or size.
constexpr int outsideSession = 3;

// How the command ends early: what it says, and its exit status.
struct Stop {
  // Finished words for the user, without the command's prefix; callTool adds that and a closing
  // newline.
  std::string text;
  int status;
};
std::unexpected<Stop> stop(int status, std::string text) {
  return std::unexpected(Stop{std::move(text), status});
}

// Reading goes on until end of input, an error or the first chunk that takes the text past the
// limit. Memory therefore stays within the limit plus one buffer of 65536 bytes, however much is
// piped in.
std::expected<std::string, Stop> readStandardInput() {
  std::string text;
  std::array<char, 65536> buffer;
  native::Handle input(0);
  auto got = native::readSome(input, buffer);
  for (; got && *got > 0 && text.size() <= mcp_call::mostArgumentBytes; got = native::readSome(input, buffer))
    text.append(buffer.data(), *got);
  // The handle only borrows descriptor 0. Without the release its destructor would close the
  // standard input of the process.
  input.release();  // the process's own
  if (text.size() > mcp_call::mostArgumentBytes) {
    return stop(commands::usageError,
                fmt::format("the arguments on stdin are larger than {} bytes.", mcp_call::mostArgumentBytes));
  }
  if (!got) return stop(commands::failed, "the arguments on stdin can't be read.");
  return text;
}

std::expected<std::string, Stop> readArguments(const CallRequest& call) {
  constexpr std::size_t mostDepth = 128;
  // No argument means an empty object, and a lone dash means standard input.
  std::string text = call.argument.value_or("{}");
  if (text == "-") {
    auto input = readStandardInput();
    if (!input) return input;
    text = std::move(*input);
  }
  // The depth is measured on the raw text before parsing, which gives deep nesting a message of
  // its own. The parsed object is only a check: the text is sent on as the user wrote it.
  if (json::textNestsDeeperThan(text, mostDepth))
    return stop(commands::usageError, fmt::format("the arguments nest deeper than {} levels.", mostDepth));
  if (!json::parseObject(text, mostDepth)) {
    return stop(commands::usageError, "the arguments must be one JSON object, such as '{\"team\":\"ENG\"}'.");
  }
  return text;
}

std::expected<native::Handle, Stop> connect(const std::string& path) {
  auto socket = native::connectToPath(path);
  if (socket) return std::move(*socket);
  return stop(outsideSession,
              fmt::format("cannot reach tarv ({}). The command that ran this call has ended, or tarv "
                          "has exited.",
                          errorName(errorFromSystem(socket.error()))));
}

// Reads a head line and then exactly as many bytes as the head announces. If the newline is at
// index 20, start is 21, and a head that announces 5 bytes is complete once 26 have arrived. A
// connection that closes earlier is an error, so a cut-off text is never returned.
Result<Reply> converse(const native::Handle& socket, const std::string& request) {
  (void)native::sendAll(socket, request);  // a refusal may come before all is read
  constexpr std::size_t longestHead = 4096;
  std::string received;
  std::array<char, 65536> buffer;
  std::optional<mcp_call::ReplyHead> head;
  std::size_t start = 0;
  while (!head || received.size() < start + head->bytes) {
    const auto got = native::receive(socket, buffer);
    if (!got || *got == 0) return fail(Error::ConnectionLost);
    received.append(buffer.data(), *got);
    if (head) continue;
    // When there is no newline yet, find gives npos, and adding 1 wraps it to 0. So 0 means that
    // the head is still incomplete.
    start = received.find('\n') + 1;
    if (start == 0 && received.size() < longestHead) continue;
    // Both tests are needed: a head may reach the limit with no newline, or one large read may
    // bring a newline that lies beyond it.
    if (start == 0 || start > longestHead) return fail(Error::MalformedReply);
    head = TRY(mcp_call::readReplyHead(std::string_view(received).substr(0, start - 1)));
  }
  head->reply.text = received.substr(start, head->bytes);
  return std::move(head->reply);
}

// Scripts can tell the outcomes apart by status: 4 for busy, 5 for denied, 6 for an error from the
// tool and 7 for a result that is too large. Refusals leave the switch and are sorted by their
// reason below.
int statusOf(const Reply& reply) {
  switch (reply.status) {
    case Status::ok:
      return commands::succeeded;
    case Status::toolError:
      return 6;
    case Status::denied:
      return 5;
    case Status::failed:
      return reply.tooLarge ? 7 : commands::failed;
    case Status::refused:
      break;
  }
  if (reply.reason == mcp_call::Reason::busy) return 4;
  const bool usage =
      reply.reason == mcp_call::Reason::malformed || reply.reason == mcp_call::Reason::tooLarge;
  return usage ? commands::usageError : outsideSession;
}

// Who refuses or fails says why.
std::string problemText(const Reply& reply, const std::string& subject) {
  // The text comes from the other side of the socket, so it is made fit for display before it
  // reaches the terminal.
  const std::string text = text::allocSanitized(reply.text);
  if (reply.status == Status::toolError) return fmt::format("{} returned an error:\n{}", subject, text);
  if (reply.status == Status::denied) return fmt::format("{} did not run. {}", subject, text);
  return text;
}

std::expected<Reply, Stop> ask(const CallRequest& call) {
  // The cast needs the values of CallRequest::Form and Operation to line up; a change to one enum
  // has to be made in the other.
  mcp_call::Request request{
      .token = {}, .operation = static_cast<Operation>(call.form), .subject = call.text};
  // Arguments are read and checked before the session is looked up, so a malformed object is
  // reported even outside a session. Other operations leave standard input untouched.
  if (request.operation == Operation::call) {
    auto arguments = readArguments(call);
    if (!arguments) return std::unexpected(arguments.error());
    request.arguments = std::move(*arguments);
  }
  const auto path = env::get("TARV_MCP_CALL_SOCKET");
  request.token = text::lowered(env::get("TARV_MCP_CALL_TOKEN").value_or(""));
  // The token must be 64 hex digits, in either case since it was lowered above. A missing token
  // becomes an empty string and fails on its length, so no connection is tried without one.
  if (!path || request.token.size() != 64 || !std::ranges::all_of(request.token, text::isHexDigit)) {
    return stop(outsideSession,
                "no running tarv shell command to reach. It works only in a command that tarv's shell tool "
                "runs, until "
                "that command ends.");
  }
  const auto socket = connect(std::string(*path));
  if (!socket) return std::unexpected(socket.error());
  auto reply = converse(*socket, mcp_call::writeRequest(request));
  if (reply) return std::move(*reply);
  if (reply.error() == Error::UnsupportedReply) {
    return stop(outsideSession,
                "the running tarv session is another tarv version. Run the tarv that started the "
                "session, or restart the session with this one.");
  }
  // The request may have arrived before the connection broke, so the message warns against simply
  // repeating a call that may have had its effect.
  return stop(commands::failed,
              fmt::format("the connection to tarv was lost ({}). The call may have run; check its "
                          "effect before running it again.",
                          errorName(reply.error())));
}

}  // namespace

Result<int> callTool(const Context& context, const Request& request) {
  const auto say = [&](std::string text) {
    if (!text.ends_with('\n')) text += '\n';
    return context.err.write("tarv mcp call: " + text);
  };
  const auto reply = ask(request.call);
  if (!reply) {
    TRY(say(reply.error().text));
    return reply.error().status;
  }
  if (reply->status != Status::ok) {
    TRY(say(problemText(*reply, text::sanitized(request.call.text))));
    return statusOf(*reply);
  }
  // Standard output gets the reply text alone, so it can be piped into another program. Problems
  // and the summary below go to the error output.
  TRY(context.out.write(reply->text));
  const bool summarize =
      request.call.form == CallRequest::Form::tool && !native::isTerminal(native::StandardStream::output);
  // When a tool's output goes to a pipe or a file, its reader does not see the data here, so a
  // description of it is written to the error output.
  if (summarize) TRY(say(describeData(reply->text)));
  return commands::succeeded;
}

}  // namespace tarv::mcp_cli
