/*
 * Passes a question of an MCP server on to the client and turns the reply into a checked result. A
 * form ends with its answer. An address has two endings, the user's answer and the server's word
 * that the work there is done, and they may come in either order on different threads. So each
 * address is kept in a list under an id of our own, and whichever ending comes second removes it
 * and tells the client.
 */
#include "engine/acp/elicitation.h"

#include <fmt/format.h>

#include "engine/base/system/clock.h"
#include "engine/base/text/text.h"

namespace tarv {
namespace {

constexpr std::size_t mostAddresses = 32;
constexpr std::int64_t addressLifeMs = 600'000;
constexpr std::size_t mostSchemaValues = 4096;
constexpr std::size_t longestParams = 131'072;

// Without what only editors of schemas need. False when it is too large.
bool writeSchema(json::JsonWriter& out, const json::Value& value, std::size_t& left) {
  // One budget for the whole tree, passed by reference, counts lists and objects as well as what
  // they hold: {"a": [1, 2]} takes 4. It also bounds the depth of the recursion.
  if (left-- == 0) return false;
  if (const json::Array* list = value.array()) {
    out.beginArray();
    for (const json::Value& element : *list)
      if (!writeSchema(out, element, left)) return false;
    out.endArray();
  } else if (const json::Object* members = value.object()) {
    out.beginObject();
    for (const json::Member& member : *members) {
      if (member.key == "$schema" || member.key == "enumNames") continue;
      out.key(member.key);
      if (!writeSchema(out, member.value, left)) return false;
    }
    out.endObject();
  } else {
    out.value(value);
  }
  return true;
}

std::string messageOf(const Elicitation& asked) {
  if (asked.mode == Elicitation::Mode::form)
    return fmt::format("tarv received a form request from MCP server {}. {}", asked.server, asked.message);
  return fmt::format("tarv received a URL request from MCP server {} for host {}. {}", asked.server,
                     asked.host.empty() ? "unknown" : asked.host, asked.message);
}

Result<std::string> paramsOf(const AcpServer& server, const Elicitation& asked, std::string_view clientId) {
  const bool form = asked.mode == Elicitation::Mode::form;
  const json::Value* schema = asked.params.find("requestedSchema");
  const json::Value* meta = asked.params.find("_meta");
  // A form needs a schema and an address needs a URL; metadata may be absent, but must otherwise
  // be an object.
  if (!server.session || (form ? !schema : asked.url.empty()) || (meta && !meta->object()))
    return fail(Error::InvalidRequest);
  std::string params;
  json::JsonWriter out(params);
  out.beginObject().member("sessionId", server.session->id()).member("toolCallId", asked.toolCallId);
  out.member("mode", form ? "form" : "url").member("message", messageOf(asked));
  if (form) {
    std::size_t left = mostSchemaValues;
    out.key("requestedSchema");
    if (!writeSchema(out, *schema, left)) return fail(Error::LimitExceeded);
  } else {
    out.member("url", asked.url).member("elicitationId", clientId);
  }
  if (meta) out.member("_meta", *meta);
  out.endObject();
  // The budget above counts values and not their length, so long texts are caught here.
  return params.size() > longestParams ? fail(Error::LimitExceeded) : Result<std::string>(std::move(params));
}

}  // namespace

Result<std::string> Elicitations::ask(const Elicitation& asked, const CallControl& control) {
  const bool form = asked.mode == Elicitation::Mode::form;
  // Checked first, so a client that lacks this kind of question isn't asked.
  if (form ? !server_.client.formElicitation : !server_.client.urlElicitation)
    return fail(Error::McpInputRequired);
  std::string clientId;
  if (!form) {
    const std::lock_guard lock(mutex_);
    clientId = fmt::format("tarv-{}", next_++);
    // Listed before the client is asked, so that a completion arriving ahead of the answer finds
    // its address.
    if (!track(asked, clientId)) return fail(Error::McpInputRequired);
  }
  // A lambda, so that its failures all reach the drop below and leave no stale address behind. For
  // a form nothing is listed and the drop finds nothing.
  auto answer = [&]() -> Result<std::string> {
    const std::string params = TRY(paramsOf(server_, asked, clientId));
    const auto result = server_.requests.ask("elicitation/create", params, control.cancel, control.deadline);
    if (!result) return fail(result.error() == Error::TimedOut ? Error::Cancelled : result.error());
    // An empty result means that the client answered with an error.
    return *result ? takeAnswer(asked, **result, clientId) : fail(Error::McpInputRequired);
  }();
  if (!answer) drop(clientId);
  return answer;
}

// Whether the content of a form fits it is for the caller to see.
Result<std::string> Elicitations::takeAnswer(const Elicitation& asked, const json::Value& answer,
                                             std::string_view clientId) {
  const std::string_view action = json::textMember(answer, "action");
  const json::Value* content = answer.find("content");
  const bool accepted = action == "accept";
  const bool form = asked.mode == Elicitation::Mode::form;
  // Any other action is refused, and so is an accepted form without an object as content.
  if (!text::isOneOf(action, {"accept", "decline", "cancel"}) ||
      (accepted && form && !(content && content->object())))
    return fail(Error::McpInputRequired);

  std::string result;
  json::JsonWriter out(result);
  out.beginObject().member("action", action);
  // Content that comes with a refusal or an address is left out.
  if (accepted && form) out.member("content", *content);
  out.endObject();
  if (form) return result;
  if (!accepted) {
    // Nobody will visit a refused address, so its completion needn't be awaited.
    drop(clientId);
    return result;
  }
  bool done = false;
  {
    const std::lock_guard lock(mutex_);
    const auto address = std::ranges::find(addresses_, clientId, &Address::clientId);
    // The entry may have gone during the wait, through endCall or because it expired.
    if (address == addresses_.end()) return fail(Error::McpInputRequired);
    address->answered = true;
    // When the server was done first, this answer is the second ending. Otherwise the entry stays
    // for complete to find.
    done = address->done;
    if (done) addresses_.erase(address);
  }
  // Outside the lock, so that a slow write doesn't hold up other threads.
  if (done) tellComplete(clientId);
  return result;
}

// The caller must hold the mutex. Old entries, past their 600 seconds, are removed only here,
// which is enough to keep them from filling the list.
bool Elicitations::track(const Elicitation& asked, std::string_view clientId) {
  const std::int64_t now = clock::nowMs();
  addresses_.remove_if([&](const Address& one) { return one.expiresMs <= now; });
  // A server can't have two open addresses with one id, as complete couldn't tell them apart.
  // Those without an id aren't compared.
  const bool known = std::ranges::any_of(addresses_, [&](const Address& one) {
    return !asked.id.empty() && one.server == asked.server && one.id == asked.id;
  });
  if (known || addresses_.size() == mostAddresses) return false;
  addresses_.push_back(
      {asked.server, asked.id, std::string(clientId), asked.toolCallId, now + addressLifeMs});
  return true;
}

// Locks the mutex itself, so call it without holding it.
void Elicitations::drop(std::string_view clientId) {
  const std::lock_guard lock(mutex_);
  addresses_.remove_if([&](const Address& one) { return one.clientId == clientId; });
}

void Elicitations::complete(std::string_view server, std::string_view id) {
  std::string clientId;
  {
    const std::lock_guard lock(mutex_);
    const auto address = std::ranges::find_if(
        addresses_, [&](const Address& one) { return one.server == server && one.id == id; });
    // Unknown, expired or already finished addresses are ignored.
    if (address == addresses_.end()) return;
    address->done = true;
    if (!address->answered) return;  // the answer is still to come
    clientId = address->clientId;
    addresses_.erase(address);
  }
  tellComplete(clientId);
}

// Later completions for these addresses then find nothing and send nothing.
void Elicitations::endCall(std::string_view toolCallId) {
  const std::lock_guard lock(mutex_);
  addresses_.remove_if([&](const Address& one) { return one.toolCallId == toolCallId; });
}

// Uses our id, the one the client was given with the question, and not the server's.
void Elicitations::tellComplete(std::string_view clientId) {
  std::string params;
  json::JsonWriter(params).beginObject().member("elicitationId", clientId).endObject();
  (void)acp::writeRpcMessage(server_.output, RpcNotification{"elicitation/complete", params});
}

}  // namespace tarv
