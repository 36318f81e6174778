/*
 * Routes each message of the client to what answers it. A reply settles a request of the server's
 * own, a notification gets no answer, and a request goes to a special case or to the table of
 * methods. Prompts run through prompts_ while further messages are taken, so much of the code
 * decides what may happen meanwhile: steer the turn, refuse as busy, or cancel and wait. Session
 * changes that would pull the session from under a running prompt have to wait for its end.
 */
#include "engine/acp/serve/dispatch.h"

#include "engine/acp/options/options.h"
#include "engine/acp/options/sessions.h"
#include "engine/acp/options/slash.h"
#include "engine/acp/options/steer.h"
#include "engine/acp/serve/failure_text.h"
#include "engine/acp/serve/initialize.h"
#include "engine/acp/serve/open_session.h"
#include "engine/acp/serve/run_prompt.h"
#include "engine/acp/updates/replay.h"
#include "engine/base/system/trace.h"

namespace tarv {
namespace {

struct Method {
  enum class During : std::uint8_t { no, yes };  // whether it is answered while a prompt runs

  std::string_view name;
  RpcAnswer (*handler)(AcpServer&, const json::Value& params);
  During prompts = During::no;
  void (*afterwards)(AcpServer&) = nullptr;  // once the client has the answer
};

using During = Method::During;
// Methods that leave out the third field are refused while a prompt runs. The three that open a
// session announce it afterwards, so the client knows the session before it gets updates on it.
constexpr Method methods[] = {
    {"initialize", acp::initialize, During::yes},
    {"session/new", acp::newSession, During::no, acp::announceSession},
    {"session/load", acp::loadSession, During::no, acp::announceSession},
    {"session/resume", acp::resumeSession, During::no, acp::announceSession},
    {"session/list", acp::listSessions},
    {"session/set_config_option", acp::setConfigOption},
    {"session/set_mode", acp::setMode, During::yes},
    {"_tarv/session/history", acp::answerHistoryPage, During::yes},
    {"_tarv/session/rename", acp::renameSession, During::yes},
};

// How long a request waits for a running prompt to end before it is refused as busy.
constexpr std::chrono::seconds grace{10};

std::unexpected<RpcError> refuseBusy() {
  return refuse(rpc::invalidRequest, "Prompt already in progress");
}

// The mode is what a user may want to change just then.
bool mayInterrupt(const Method& method, const json::Value& params) {
  // session/set_config_option is marked "no" in the table, yet with configId "mode" it passes
  // here, just as session/set_mode does. With configId "model" it is refused.
  return method.prompts == During::yes || json::textMember(params, "configId") == "mode";
}

}  // namespace

Result<> Dispatcher::take(std::string_view line) {
  return take(acp::parseMessage(line));
}

Result<> Dispatcher::refuseLongLine(std::string_view beginning) {
  // Only the id is sought in the beginning of the line, so that the refusal can be matched to its
  // request.
  return take(
      acp::Unreadable{acp::idInBeginning(beginning), {rpc::invalidRequest, "Request frame too large"}});
}

Result<> Dispatcher::take(acp::ClientMessage message) {
  if (auto* reply = std::get_if<acp::ClientReply>(&message)) {
    server_.requests.settle(reply->id, std::move(reply->result));
    return {};
  }
  if (const auto* bad = std::get_if<acp::Unreadable>(&message))
    return acp::writeRpcMessage(server_.output, RpcRefusal{bad->id, bad->error});
  auto& request = std::get<RpcRequest>(message);
  // An empty id marks a notification, which must not be answered, not even with an error.
  if (request.id != RpcId()) return answer(std::move(request));
  notice(request);
  return {};
}

Result<> Dispatcher::send(const RpcId& id, const RpcAnswer& answer) {
  if (answer) return acp::writeRpcMessage(server_.output, RpcResult{id, *answer});
  // RpcRefusal only refers to its error. The worded one is a temporary that lives to the end of
  // this statement, so the write has to stay within it.
  return acp::writeRpcMessage(server_.output, RpcRefusal{id, acp::worded(answer.error())});
}

Result<> Dispatcher::answer(RpcRequest request) {
  // This holds for the special cases below as well, shutdown among them.
  if (!server_.initialized && request.method != "initialize")
    return send(request.id, refuse(rpc::invalidRequest, "Not initialized. Call initialize first."));
  if (request.method == "session/prompt") return prompt(std::move(request));
  if (request.method == "session/cancel") return send(request.id, cancelSession(request.params));
  if (request.method == "session/close") return send(request.id, closeSession(request.params));
  if (request.method == "shutdown") {
    // Only a flag is set, so the answer still goes out; whoever feeds the lines has to ask
    // shutdownAsked.
    shutdown_ = true;
    return send(request.id, "null");
  }
  const auto* method = std::ranges::find(methods, request.method, &Method::name);
  if (method == std::end(methods)) {
    log::trace("acp", "unknown method {}", request.method);
    return send(request.id, refuse(rpc::methodNotFound, "Method not found"));
  }
  if (prompts_.running() && !mayInterrupt(*method, request.params)) {
    // A client that opens its session again no longer waits for what runs in it.
    const bool again = method->handler == acp::loadSession || method->handler == acp::resumeSession;
    // The order matters: the prompt is cancelled only once the method is a load or resume and
    // checkSession has accepted the parameters. A session/new is refused and leaves the prompt
    // alone.
    if (!again || !acp::checkSession(server_, request.params) || !stopPrompt())
      return send(request.id, refuseBusy());
  }
  // What a session works with may change before its next prompt.
  const bool chooses = method->handler == acp::setConfigOption || method->handler == acp::setMode;
  // Attaching another session under a running prompt is out of the question. A failure here is
  // passed over, and the handler runs regardless and gives the answer.
  if (chooses && !prompts_.running()) (void)attachFor(request.params);
  const RpcAnswer answer = method->handler(server_, request.params);
  // An error of the output returns at once, before anything more is sent.
  TRY(send(request.id, answer));
  if (answer && method->afterwards) method->afterwards(server_);
  // Reached after a refusal, too. While a prompt runs, the update is not sent from here.
  if (!prompts_.running()) acp::deliverConfigUpdate(server_);
  return {};
}

void Dispatcher::notice(const RpcRequest& notification) {
  if (!server_.initialized) return;
  if (notification.method == "session/cancel") (void)cancelSession(notification.params);
  if (notification.method == "$/cancel_request") cancelRequest(notification.params);
}

RpcAnswer Dispatcher::cancelSession(const json::Value& params) {
  TRY(acp::checkSession(server_, params));
  prompts_.cancel();
  return "null";
}

void Dispatcher::cancelRequest(const json::Value& params) {
  const RpcId id = acp::readId(params, "requestId");
  if (id == RpcId()) return;
  // The id may belong to the running prompt or to a text still waiting to steer it. An id that is
  // neither is ignored, such as one whose request has been answered already.
  if (prompts_.running() && prompts_.isFor(id)) return prompts_.cancel();
  if (const auto taken = server_.steering.remove(id)) {
    (void)send(id, acp::steeringResult(StopReason::cancelled, "dropped"));
    // The text was logged when it was queued. A dropped one must leave the log, too; zero means
    // that it never got in.
    if (taken->inputSeq != 0) (void)server_.session->store->withdrawInput(taken->inputSeq);
  }
}

// False when a tool doesn't let go.
bool Dispatcher::stopPrompt() {
  // Cancelling only asks the prompt to stop, so the wait is needed before anyone touches its
  // session.
  prompts_.cancel();
  return prompts_.waitFor(grace);
}

RpcAnswer Dispatcher::closeSession(const json::Value& params) {
  TRY(acp::checkSession(server_, params));
  // A prompt's context holds a reference to the session, so the session is destroyed only after
  // the prompt has ended. Its id is read before the reset for the same reason.
  if (!stopPrompt()) return refuseBusy();
  server_.left.erase(server_.session->id());
  server_.session.reset();
  return "{}";
}

// Clients keep several sessions on one connection: the one that a prompt names becomes the attached one.
std::expected<void, RpcError> Dispatcher::attachFor(const json::Value& params) {
  const std::string* id = json::stringMember(params, "sessionId");
  if (params.isNull()) return refuse(rpc::invalidParams, "Missing params");
  if (!id || id->empty()) return refuse(rpc::invalidParams, "Missing sessionId");
  // Naming the session that is attached already keeps it as it is; any other id goes to the stored
  // sessions.
  if (server_.session && server_.session->id() == *id) return {};
  return acp::attachStored(server_, *id);
}

Result<> Dispatcher::prompt(RpcRequest request) {
  if (prompts_.running()) {
    // A busy turn that takes no steering refuses the prompt. Otherwise steer may settle it; if
    // not, the code waits for the turn to end and goes on below as for a first prompt.
    if (!prompts_.takesSteering()) return send(request.id, refuseBusy());
    if (acp::steer(server_, request) == acp::SteerFate::settled) return {};
    // The turn is at its end.
    if (!prompts_.waitFor(grace)) return send(request.id, refuseBusy());
  }
  if (const auto attached = attachFor(request.params); !attached)
    return send(request.id, std::unexpected(attached.error()));
  auto command = acp::findCommand(server_, request.params);
  // Opened before the start, so that a text arriving right after it finds the queue ready. A slash
  // command doesn't open it.
  if (!command) server_.steering.open();
  prompts_.start(std::move(request), std::move(command));
  return {};
}

}  // namespace tarv
