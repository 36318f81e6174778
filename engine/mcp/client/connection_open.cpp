// How a connection begins: which protocol both sides speak.
#include <fmt/format.h>

#include "engine/base/system/trace.h"
#include "engine/base/text/display_text.h"
#include "engine/mcp/client/connection.h"
#include "engine/mcp/client/versions.h"

namespace tarv::mcp {
namespace {

// A server that keeps silent at discovery must leave time for the older greeting. Of a limit of 30
// seconds, discovery takes at most 10, and about 20 remain for initialize().
constexpr std::uint32_t discoveryMs = 10'000;

// A missing list, or one that isn't an array, names no version. Entries that aren't strings are
// passed over.
bool names(const json::Value* list, std::string_view version) {
  return list && list->array() && std::ranges::any_of(*list->array(), [&](const json::Value& entry) {
           return entry.string() && *entry.string() == version;
         });
}

bool namesOlder(const json::Value* list) {
  return std::ranges::any_of(versions::older, [&](std::string_view version) { return names(list, version); });
}

// The refusals that only servers of the newer protocol know.
bool refusesNewer(const ServerError& error) {
  return error.code == errorCode::headerMismatch || error.code == errorCode::missingCapability;
}

}  // namespace

std::optional<Connection::StartProblem> Connection::open(const OpenChannel& openChannel, bool olderWay,
                                                         std::uint32_t limitMs, const CancelToken& cancel) {
  auto channel = openChannel(*this);
  if (!channel)
    return StartProblem{.reason = versions::startFailure(channel.error()), .error = channel.error()};
  channel_ = std::move(*channel);
  way_ = channel_.get();
  const auto began = std::chrono::steady_clock::now();
  // The difference is signed and can go below zero: a limit of 5000 ms after 7000 ms gives -2000,
  // which becomes 1. Cast directly, it would turn into a huge wait.
  const auto left = [&] {
    using namespace std::chrono;
    const auto passed = duration_cast<milliseconds>(steady_clock::now() - began).count();
    return static_cast<std::uint32_t>(std::max<std::int64_t>(limitMs - passed, 1));
  };
  if (!olderWay) {
    // discover() may set olderWay although it reports no problem. That is why the next step tests
    // it again instead of being an else.
    if (auto problem = discover(std::min(left(), discoveryMs), cancel, olderWay)) return problem;
  }
  if (olderWay) {
    if (auto problem = initialize(left(), cancel)) return problem;
  }
  log::trace("mcp", "event=ready version={} transport={}", version_, channel_->transport());
  // This has to wait until the version is settled, because the HTTP channel decides by it whether
  // to open a listening stream.
  channel_->opened();
  if (modern_) listen();
  return std::nullopt;
}

std::optional<Connection::StartProblem> Connection::discover(std::uint32_t limitMs, const CancelToken& cancel,
                                                             bool& useOlderWay) {
  // The request below is already made in the newer protocol, so the mode and version must be set
  // on both sides before it.
  modern_ = true;
  version_ = versions::newest;
  channel_->speak(version_, true);
  const Patience patience{.quietMs = limitMs, .overallMs = limitMs};
  const CallEnd end = request("server/discover", "", patience, {}, cancel);
  // Takes back what was set above, so that initialize() starts without a version. The empty result
  // means "no problem" to open(), which then goes on with the older greeting.
  const auto greetOlder = [&] {
    useOlderWay = true;
    modern_ = false;
    version_.clear();
    channel_->speak({}, false);
    return std::nullopt;
  };
  if (!end) {
    const CallProblem& problem = end.error();
    // Silence is taken as a sign of an older server that ignores methods it doesn't know.
    if (problem.kind == CallProblem::Kind::timedOut) return greetOlder();
    if (problem.kind == CallProblem::Kind::needsLogin)
      return StartProblem{.reason = problem.reason, .needsLogin = true};
    if (problem.kind == CallProblem::Kind::cancelled) return StartProblem{.error = Error::Cancelled};
    // A login that was refused would be refused for the older greeting too, so that isn't tried.
    if (problem.status == 401) return StartProblem{.reason = problem.reason};
    if (!ended()) return greetOlder();  // an address that answers with an HTTP error
    return StartProblem{.reason = problem.reason, .diedAtDiscovery = true};
  }
  const CallAnswer& answer = *end;
  // There are two layers: end tells whether an answer came at all, answer whether it is a result
  // or the server's error.
  if (answer) {
    const json::Value* known = answer->find("supportedVersions");
    instructions_ = json::textMember(*answer, "instructions");
    // The newest version wins when the server lists older ones as well.
    if (names(known, versions::newest)) return std::nullopt;
    if (namesOlder(known)) return greetOlder();
    return StartProblem{.reason = "it supports no MCP version tarv speaks"};
  }
  const json::Value* known = answer.error().data ? answer.error().data->find("supported") : nullptr;
  // A refusal that lists an older version we know isn't final and falls through to the older
  // greeting, as do errors such as an unknown method.
  if (answer.error().code == errorCode::unsupportedVersion && !namesOlder(known))
    return StartProblem{.reason = "it supports no MCP version tarv speaks"};
  if (refusesNewer(answer.error())) return StartProblem{.reason = "it refused tarv's MCP version"};
  return greetOlder();
}

std::optional<Connection::StartProblem> Connection::initialize(std::uint32_t limitMs,
                                                               const CancelToken& cancel) {
  const std::string members = fmt::format(R"("protocolVersion":"{}","capabilities":{},"clientInfo":{})",
                                          versions::older[0], capabilities_, clientInfo());
  const Patience patience{.quietMs = limitMs, .overallMs = limitMs};
  const CallEnd end = request("initialize", members, patience, {}, cancel);
  if (!end) {
    const CallProblem& problem = end.error();
    if (problem.kind == CallProblem::Kind::cancelled) return StartProblem{.error = Error::Cancelled};
    if (problem.kind == CallProblem::Kind::timedOut)
      return StartProblem{.reason = "it stopped answering while starting"};
    return StartProblem{.reason = problem.reason,
                        .needsLogin = problem.kind == CallProblem::Kind::needsLogin};
  }
  const CallAnswer& answer = *end;
  if (!answer) {
    return StartProblem{.reason = fmt::format("it refused tarv's initialize request: {}",
                                              text::collapseToOneLine(answer.error().message, 160))};
  }
  version_ = json::textMember(*answer, "protocolVersion");
  instructions_ = json::textMember(*answer, "instructions");
  const bool http = channel_->transport() == "http";
  const bool known = std::ranges::find(versions::older, version_) != versions::older.end();
  // A server may answer with another version than the one offered, as long as it is in the list.
  // The one exception, oldestOfPrograms, is accepted only where the transport isn't HTTP.
  if (!known && (http || version_ != versions::oldestOfPrograms)) {
    return StartProblem{
        .reason = "it answered with an MCP version tarv doesn't support (tarv speaks 2025-03-26 and newer)"};
  }
  // This comes before the notice below, so that the notice already goes out under the agreed
  // version.
  channel_->speak(version_, false);
  (void)channel_->send(
      {.text = writeNotification("notifications/initialized"), .method = "notifications/initialized"});
  return std::nullopt;
}

// From servers of the newer protocol one has to ask for notices. Nobody waits for the end of this request.
void Connection::listen() {
  // The number comes from the same counter as those of the calls, hence the lock. No entry is made
  // in pending_, so received() drops a reply to it.
  std::uint64_t id = 0;
  {
    std::lock_guard lock(mutex_);
    id = nextId_++;
  }
  const std::string params =
      fmt::format(R"({{"_meta":{},"notifications":{{"toolsListChanged":true}}}})", metaFor(id));
  (void)channel_->send({.text = writeRequest(id, "subscriptions/listen", params),
                        .request = id,
                        .method = "subscriptions/listen"});
}

}  // namespace tarv::mcp
