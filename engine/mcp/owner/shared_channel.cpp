/*
 * Translates between MCP, as a session speaks it, and the messages of the owner, the process that
 * runs the servers for all sessions. Opening finds or starts the owner, registers the server on a
 * link and starts a thread that reads the link until it ends. Requests go out as "need" or "call";
 * what comes back is rewritten as MCP and handed to the inbox. The greeting and the tool list are
 * both answered from one "tools" message, so such requests stand in a table that both threads
 * share under a lock.
 */
#include "engine/mcp/owner/shared_channel.h"

#include "engine/base/system/clock.h"
#include "engine/base/system/trace.h"
#include "engine/mcp/client/versions.h"
#include "engine/mcp/owner/endpoint.h"
#include "engine/mcp/owner/owner.h"
#include "native/folders.h"
#include "native/local_socket.h"
#include "native/process.h"

namespace tarv::mcp_owner {
namespace {

constexpr std::int64_t longestStart = 5000;  // milliseconds, of the owner itself

// A link on which the owner has welcomed us: one that is about to end accepts, too, but says nothing.
std::unique_ptr<Link> tryLink(const std::string& path) {
  auto socket = native::connectToPath(path);
  if (!socket || !native::peerIsOurs(*socket)) return nullptr;
  auto link = std::make_unique<Link>(std::move(*socket));
  const auto welcome = link->receive();
  return welcome && json::textMember(*welcome, "t") == "welcome" ? std::move(link) : nullptr;
}

std::unique_ptr<Link> findOwner(std::string_view homeFolder) {
  const std::string path = endpointIn(homeFolder).socketPath;
  if (auto link = tryLink(path)) return link;
  const std::string program = native::ownExecutable();
  const std::int64_t end = clock::monotonicMs() + longestStart;
  std::int64_t nextStart = 0;
  // The first pass starts a program at once, then the socket is tried about every 10 ms. Another
  // start follows after a second without a welcome, so 5000 ms leave room for about five.
  while (clock::monotonicMs() < end) {
    if (clock::monotonicMs() >= nextStart) {
      auto starter = native::spawn(
          {.program = program, .arguments = {"tarv", std::string(startWord), std::string(homeFolder)}});
      if (!starter) return nullptr;
      // The started program has to exit before the polling begins. After status 0 the search for
      // the socket goes on; any other status ends it here instead of using up the time.
      const int status = starter->wait().code();
      starter->reap();
      if (status != 0) return nullptr;
      nextStart = clock::monotonicMs() + 1000;  // that one may have met an owner that was about to end
    }
    clock::sleepMs(10);
    if (auto link = tryLink(path)) return link;
  }
  return nullptr;
}

json::Value configOf(const mcp::Command& command) {
  json::Array arguments(command.arguments.begin(), command.arguments.end()), variables;
  for (const auto& [name, value] : command.environment)
    variables.push_back(json::Object{{"name", name}, {"value", value}});
  return json::Object{{"argv", std::move(arguments)}, {"env", std::move(variables)}, {"cwd", command.folder}};
}

}  // namespace

Result<std::unique_ptr<mcp::Channel>> SharedChannel::open(const mcp::Command& command,
                                                          std::string_view homeFolder, mcp::Inbox& inbox) {
  auto link = findOwner(homeFolder);
  if (!link) return fail(Error::SharingUnavailable);
  const std::string key = keyOf(command);
  const json::Value registration = message(
      "register", {{"key", key}, {"config", configOf(command)}, {"ask_form", true}, {"ask_url", true}});
  if (!link->send(message("hello", {{"pid", native::ownPid()}})) || !link->send(registration))
    return fail(Error::SharingUnavailable);
  auto channel = std::unique_ptr<SharedChannel>(new SharedChannel(std::move(link), key, inbox));
  // Started only once the object is complete, as the thread uses its link, key and inbox through a
  // bare pointer.
  channel->receiver_ = std::jthread([shared = channel.get()] { shared->receive(); });
  return channel;
}

// Closing the link makes a blocked read fail, which ends the loop in receive; the thread is then
// joined before the other members go. Without the close that join could wait forever. The reader
// still reports the loss on its way out, so the inbox must outlive the channel.
SharedChannel::~SharedChannel() {
  link_->close();
}

void SharedChannel::beginStop() {
  (void)link_->send(message("bye"));
}

// Reads the MCP text back to find out what it is. Requests go to sendRequest, replies answer a
// question of the server, a cancellation is passed on by its id, and other notifications end here
// with success.
Result<> SharedChannel::send(mcp::Outgoing outgoing) {
  const mcp::Message sent = TRY(mcp::readMessage(outgoing.text));
  if (outgoing.request) return sendRequest(sent, *outgoing.request);
  if (sent.kind == mcp::Message::Kind::reply && sent.id) {
    // An error reply has no result to pass on, so the question counts as declined.
    const json::Value answer = sent.error ? json::Value(json::Object{{"action", "decline"}}) : sent.result;
    link_->send(message("answer", {{"key", key_}, {"n", *sent.id}, {"answer", answer}}));
  } else if (sent.method == "notifications/cancelled") {
    if (const auto id = number(sent.params, "requestId")) link_->send(message("cancel", {{"id", *id}}));
  }
  return {};
}

Result<> SharedChannel::sendRequest(const mcp::Message& request, std::uint64_t id) {
  const bool greets = request.method == "initialize";
  if (greets || request.method == "tools/list") {
    {
      // Noted before the message goes out: the reading thread may take the answer before send
      // returns, and would find nobody waiting.
      const std::lock_guard lock(mutex_);
      waiting_[id] = greets;
    }
    return link_->send(message("need", {{"key", key_}})) ? Result<>() : fail(Error::SharingUnavailable);
  }
  if (request.method != "tools/call") {
    inbox_.received(mcp::writeError(id, mcp::errorCode::methodNotFound, "Method not found"), id);
    return {};
  }
  const json::Value* arguments = request.params.find("arguments");
  // The arguments travel as JSON text inside the message, so {"a":1} becomes a string; a call
  // without any sends "{}".
  const json::Value call = message("call", {{"key", key_},
                                            {"id", id},
                                            {"tool", json::textMember(request.params, "name")},
                                            {"arguments", arguments ? json::toText(*arguments) : "{}"}});
  return link_->send(call) ? Result<>() : fail(Error::SharingUnavailable);
}

void SharedChannel::answer(std::uint64_t request, const json::Value& result) {
  inbox_.received(mcp::writeResult(request, json::toText(result)), request);
}

void SharedChannel::receive() {
  while (true) {
    const auto message = link_->receive();
    // An unreadable message ends the loop just as a closed link does. The loss then names no
    // request, because it concerns the whole link.
    if (!message) break;
    take(*message);
  }
  inbox_.lost({}, {.reason = "the tarv process that shares it has ended"});
}

void SharedChannel::take(const json::Value& message) {
  const std::string_view kind = json::textMember(message, "t");
  const json::Value* params = message.find("params");
  if (kind == "tools") {
    takeTools(message);
  } else if (kind == "called") {
    takeCalled(message);
  } else if (kind == "refused") {
    const auto call = number(message, "call");
    const mcp::Loss loss{.reason = "it already runs as many calls as it takes", .sent = false};
    if (call) inbox_.lost(*call, loss);
  } else if (kind == "progress") {
    json::Value progress = message;
    progress.set("progressToken", number(message, "id").value_or(0));
    inbox_.received(mcp::writeNotification("notifications/progress", json::toText(progress)), {});
  } else if (kind == "question" && params) {
    // The owner's number n serves as the id of the MCP request. Question 7 becomes request 7, and
    // the reply with id 7 leaves through send as an answer with n 7.
    inbox_.received(
        mcp::writeRequest(number(message, "n").value_or(0), "elicitation/create", json::toText(*params)), {});
  } else if (kind == "elicit_withdrawn") {
    const json::Value withdrawn = json::Object{{"requestId", number(message, "n").value_or(0)}};
    inbox_.received(mcp::writeNotification("notifications/cancelled", json::toText(withdrawn)), {});
  } else if (kind == "elicitation_complete") {
    const json::Value done = json::Object{{"elicitationId", json::textMember(message, "id")}};
    inbox_.received(mcp::writeNotification("notifications/elicitation/complete", json::toText(done)), {});
  }
}

// Answers all who wait: the same message says that the server runs and what it offers.
void SharedChannel::takeTools(const json::Value& message) {
  std::map<std::uint64_t, bool> waiting;
  {
    const std::lock_guard lock(mutex_);
    // Emptied under the lock but answered without it, so an inbox that sends again at once doesn't
    // block on this mutex. If 1 waits for initialize and 2 for tools/list, 1 gets the greeting and
    // 2 the list.
    waiting.swap(waiting_);
  }
  const json::Value* tools = message.find("tools");
  if (waiting.empty()) inbox_.received(mcp::writeNotification("notifications/tools/list_changed"), {});
  for (const auto& [request, greets] : waiting) {
    if (!isTrue(message, "ok") || !tools) {
      inbox_.lost(request, {.reason = std::string(json::textMember(message, "list_refusal"))});
    } else if (greets) {
      answer(request, json::Object{{"protocolVersion", mcp::versions::older[0]},
                                   {"capabilities", json::Object{{"tools", json::Object()}}},
                                   {"instructions", json::textMember(message, "instructions")}});
    } else {
      answer(request, json::Object{{"tools", *tools}});
    }
  }
}

void SharedChannel::takeCalled(const json::Value& message) {
  const auto id = number(message, "id");
  if (!id) return;
  const json::Value* answered = message.find("answer");
  const json::Value* result = answered ? answered->find("result") : nullptr;
  const json::Value* failure = answered ? answered->find("failure") : nullptr;
  // Three outcomes, in this order: a result, an error that came as the answer, or no answer at
  // all. Only the last is a loss, and its sent flag says whether the tool may have run.
  if (result) return answer(*id, *result);
  if (failure) {
    const json::Value reply = json::Object{{"jsonrpc", "2.0"}, {"id", *id}, {"error", *failure}};
    inbox_.received(json::toText(reply), *id);
    return;
  }
  using Kind = mcp::Loss::Kind;
  inbox_.lost(*id, {.kind = isTrue(message, "oversized") ? Kind::tooLarge : Kind::ended,
                    .reason = std::string(json::textMember(message, "reason")),
                    .sent = isTrue(message, "maybe_ran")});
}

}  // namespace tarv::mcp_owner
