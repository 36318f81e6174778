/*
 * Keeps one connection to a configured server and replaces it once it has ended. A call counts
 * itself in, then asks connect, which returns the running connection or lets a single thread start
 * one while others wait. A start chooses the channel, greets the server and falls back to the
 * older greeting if it dies. One mutex guards the connection, the call count and the last problem;
 * it is not held while the server is started, called or waited for.
 */
#include "engine/mcp/server.h"

#include <fmt/format.h>

#include "engine/base/system/trace.h"
#include "engine/mcp/client/http_channel.h"
#include "engine/mcp/tools/parameter_headers.h"

namespace tarv::mcp {
namespace {

using std::chrono::milliseconds;
using std::chrono::steady_clock;

constexpr std::size_t mostCalls = 24;                  // at once
constexpr auto longestShortWait = milliseconds(2000);  // for another try that is due soon

}  // namespace

void Server::Retry::failed() {
  constexpr std::uint32_t mostDoublings = 5;
  // Waits 1, 2, 4, 8 and 16 seconds after the first five failures, then 30, as 32 is cut. The
  // bound on doublings also keeps the shift in range after a long row of failures.
  const auto wait = milliseconds(1000) * (1u << std::min(failures++, mostDoublings));
  at = steady_clock::now() + std::min(wait, milliseconds(30'000));
}

Server::Server(McpServerConfig config, Session& session)
    : config_(std::move(config)), session_(session), held_(heldBack(config_)) {}

std::shared_ptr<Connection> Server::running() const {
  return connection_ && !connection_->ended() ? connection_ : nullptr;
}

McpServerStatus Server::status() const {
  McpServerStatus status{.name = config_.name,
                         .origin = config_.origin,
                         .source = config_.source,
                         .transport = config_.transport};
  if (held_) {
    status.state = held_->state;
    status.variable = held_->variable;
    status.problem = describe(*held_, config_);
    return status;
  }
  std::lock_guard lock(mutex_);
  status.needsLogin = needsLogin_;
  status.problem = problem_;
  status.toolsLeftOut = leftOut_;
  if (tools_) status.tools = tools_->size();
  // The order matters: a start under way hides an older problem, and a running server is ready
  // even if problem_ holds a reason. That reason means failed only when nothing runs.
  if (starting_) {
    status.state = McpServerState::connecting;
  } else if (const auto connection = running()) {
    status.state = McpServerState::ready;
    status.version = connection->version();
  } else if (!problem_.empty()) {
    status.state = McpServerState::failed;
  }
  return status;
}

Server::Started Server::connect(const CancelToken& cancel) {
  using Problem = Connection::StartProblem;
  if (held_) return std::unexpected(Problem{.reason = describe(*held_, config_)});
  std::unique_lock lock(mutex_);
  for (;;) {
    if (cancel.cancelled()) return std::unexpected(Problem{.error = Error::Cancelled});
    if (stopped_) return std::unexpected(Problem{.reason = "tarv has stopped it"});
    if (!starting_) {
      lastUsed_ = steady_clock::now();
      if (auto connection = running()) return connection;
      // After the second failure in a row the next try is at most 2000 ms away, so the caller
      // waits for it; after the third it is 4000 ms, and an early caller gets the old problem at
      // once.
      const auto wait = start_.at - steady_clock::now();
      if (wait <= wait.zero()) break;
      if (wait > longestShortWait)
        return std::unexpected(Problem{.reason = problem_, .needsLogin = needsLogin_});
    }
    // Neither a stop nor a retry that falls due notifies changed_, so the conditions are looked at
    // again every 100 ms.
    changed_.wait_for(lock, milliseconds(100));
  }
  starting_ = true;
  std::shared_ptr<Connection> before = std::exchange(connection_, nullptr);
  lock.unlock();
  before.reset();  // may take a moment
  Started started = start(cancel);
  lock.lock();
  starting_ = false;
  changed_.notify_all();
  // beginStop can't see a connection that is still being made, so its flag is checked again here.
  if (started && stopped_) started = std::unexpected(Problem{.reason = "tarv has stopped it"});
  if (started) {
    start_ = list_ = {};
    problem_.clear();
    needsLogin_ = false;
    connection_ = *started;
    lastUsed_ = steady_clock::now();
  } else if (started.error().error != Error::Cancelled) {
    // A cancel doesn't come here: it says nothing about the server and must not delay the next
    // try.
    start_.failed();
    problem_ = started.error().reason;
    needsLogin_ = started.error().needsLogin;
    if (needsLogin_) start_ = {};  // the user may have signed in by now
  }
  return started;
}

Result<std::unique_ptr<Channel>> Server::openChannel(Inbox& inbox) {
  if (config_.transport == McpTransport::http)
    return std::make_unique<HttpChannel>(config_, headersOf(config_), session_.authorizer, inbox);
  const Command command = commandOf(config_, session_.surroundings);
  // Sharing is tried first where it is allowed, never for a server from a mod; when it fails, the
  // session runs the same command itself.
  if (session_.share && config_.shared && config_.source != McpConfigSource::mod) {
    if (auto shared = session_.share(command, inbox)) return shared;
    log::trace("mcp", "event=not_shared server={}", config_.name);
  }
  return StdioChannel::start(command, inbox);
}

Server::Started Server::start(const CancelToken& cancel) {
  const Connection::Events events{.toolsChanged =
                                      [this] {
                                        toolsStale_ = true;
                                        if (session_.toolsChanged) session_.toolsChanged(config_.name);
                                      },
                                  .addressDone =
                                      [this](std::string_view id) {
                                        if (session_.addressDone) session_.addressDone(config_.name, id);
                                      }};
  for (;;) {
    log::trace("mcp", "event=start server={} older={}", config_.name, greetOlderWay_);
    auto connection = std::make_shared<Connection>(session_.capabilities, events);
    auto problem = connection->open([this](Inbox& inbox) { return openChannel(inbox); }, greetOlderWay_,
                                    config_.startupTimeoutMs, cancel);
    if (!problem) return connection;
    if (problem->diedAtDiscovery && !greetOlderWay_) {
      // The flag outlives this start, so later ones use the older greeting right away, and the
      // loop runs twice at most.
      greetOlderWay_ = true;
      continue;
    }
    if (problem->error != Error::Cancelled) problem->reason = describeFailure(*problem, *connection);
    log::trace("mcp", "event=start_failed server={} reason={}", config_.name, problem->reason);
    return std::unexpected(std::move(*problem));
  }
}

// With what the server itself has said about it.
std::string Server::describeFailure(const Connection::StartProblem& problem, Connection& connection) const {
  std::string text = problem.reason.empty() ? "its connection failed" : problem.reason;
  if (problem.error) return text;  // it never ran
  const std::string foreign = connection.foreignOutput();
  if (!foreign.empty()) text += fmt::format("; it wrote \"{}\" instead of MCP", foreign);
  const std::string lines = connection.channel().lastErrorLines();
  if (!lines.empty()) text += fmt::format("; its last stderr lines: \"{}\"", lines);
  return text;
}

std::string Server::instructions() const {
  std::lock_guard lock(mutex_);
  return connection_ ? connection_->instructions() : std::string();
}

Result<CallEnd> Server::call(const McpTool& tool, std::string_view arguments, const CallWatch& watch,
                             const CancelToken& cancel) {
  {
    std::lock_guard lock(mutex_);
    // Counted before connecting, so a call that waits for a start takes a place too, and
    // stopIfIdle leaves the server alone meanwhile. With 24 under way, the next is refused.
    if (calls_ >= mostCalls) return fail(Error::ServerFull);
    ++calls_;
  }
  const bool remote = config_.transport == McpTransport::http;
  const auto headers =
      remote ? mcp_tools::parameterHeaders(tool.inputSchema, arguments) : ToolCallText::Headers();
  const auto run = [&]() -> CallEnd {
    const Started started = connect(cancel);
    if (!started) {
      const Connection::StartProblem& problem = started.error();
      using Kind = CallProblem::Kind;
      return std::unexpected(CallProblem{.kind = problem.error == Error::Cancelled ? Kind::cancelled
                                                 : problem.needsLogin              ? Kind::needsLogin
                                                                                   : Kind::lost,
                                         .reason = problem.reason});
    }
    const Patience patience{.quietMs = config_.operationTimeoutMs, .overallMs = 600'000};
    return (*started)->callTool({.name = tool.name, .arguments = arguments, .headers = headers}, patience,
                                watch, cancel);
  };
  CallEnd end = run();
  if (!end && end.error().sessionGone) end = run();  // in a new one
  // There are two layers: an end without a value is a call that failed on the way, while a value
  // that is itself an error is the server's own refusal. 0 stands for no refusal.
  const std::int64_t refusal = end && !*end ? end->error().code : 0;
  if (refusal == errorCode::methodNotFound || refusal == errorCode::invalidParams)
    toolsStale_ = true;  // the tool may be gone, or take something else by now
  std::lock_guard lock(mutex_);
  --calls_;
  lastUsed_ = steady_clock::now();
  return end;
}

void Server::stopIfIdle(Time since) {
  std::shared_ptr<Connection> idle;  // ended without the lock
  // A list being fetched means that the server is in use, so this gives up instead of waiting.
  // Otherwise listing_ stays locked until the server has been stopped.
  const std::unique_lock one(listing_, std::try_to_lock);
  if (!one) return;
  {
    std::lock_guard lock(mutex_);
    if (starting_ || calls_ > 0 || !connection_ || lastUsed_ > since) return;
    // Taken out under the lock, so the next connect starts a new one instead of using one that is
    // ending. listedBy_ may hold the same connection and would keep it alive.
    idle = std::move(connection_);
    connection_.reset();
    listedBy_.reset();
  }
  log::trace("mcp", "event=stop_idle server={}", config_.name);
  idle->channel().beginStop();
  idle->channel().waitStopped(steady_clock::now() + milliseconds(3500));
}

void Server::beginStop() {
  end_.cancel();
  std::lock_guard lock(mutex_);
  // From now on connect refuses. This has to come before waitStopped, or a later call could start
  // the server again.
  stopped_ = true;
  if (const auto connection = running()) connection->channel().beginStop();
}

void Server::waitStopped(Time deadline) {
  std::shared_ptr<Connection> connection;
  {
    std::lock_guard lock(mutex_);
    // Moved out so that the wait, which may last until the deadline, doesn't block status and
    // others that need the mutex.
    connection = std::move(connection_);
    listedBy_.reset();
  }
  if (connection && !connection->ended()) connection->channel().waitStopped(deadline);
}

}  // namespace tarv::mcp
