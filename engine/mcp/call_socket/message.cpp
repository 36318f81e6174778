/*
 * Turns requests and reply heads into single JSON objects and back. Enum values travel as words
 * from the tables below, and readers check the version before they look at other members. A reply
 * head only counts the bytes of the text; whoever sends it appends the text, and whoever reads it
 * has to fetch that many bytes afterwards.
 */
#include "engine/mcp/call_socket/message.h"

#include <algorithm>

namespace tarv::mcp_call {
namespace {

constexpr int version = 1;
// The tables are indexed by enum value, so their order has to be that of the enums in message.h. A
// word out of place would be sent and read as another value.
constexpr std::string_view operations[] = {"call", "list", "search", "help"};
// The member that holds the subject, by operation: list, at index 1, writes "server":"…". "tool"
// stands twice, which is fine because this table is never searched.
constexpr std::string_view subjects[] = {"tool", "server", "query", "tool"};
constexpr std::string_view statuses[] = {"ok", "tool_error", "failed", "denied", "refused"};
constexpr std::string_view reasons[] = {"closed", "unauthorized", "unsupported_version",
                                        "busy",   "malformed",    "too_large"};

template <class Enum, std::size_t count>
std::optional<Enum> find(const std::string_view (&words)[count], std::string_view word) {
  const auto found = std::ranges::find(words, word);
  if (found == std::end(words)) return {};
  return static_cast<Enum>(found - std::begin(words));
}

template <class Enum, std::size_t count>
std::string_view wordOf(const std::string_view (&words)[count], Enum value) {
  return words[static_cast<std::size_t>(value)];
}

// The members of a message of our version.
Result<json::Value> readObject(std::string_view text, std::size_t depth) {
  auto message = json::parseObject(text, depth);
  const json::Value* written = message ? message->find("v") : nullptr;
  if (!written || !written->integer()) return fail(Error::MalformedReply);
  // Told apart from a malformed message before the rest is examined, so that a peer of another
  // version gets that reason even if its other members differ: {"v":2} is unsupported, {}
  // malformed.
  if (written->integer() != version) return fail(Error::UnsupportedReply);
  return std::move(*message);
}

}  // namespace

std::string writeRequest(const Request& request) {
  std::string text;
  json::JsonWriter out(text);
  out.beginObject()
      .member("v", version)
      .member("token", request.token)
      .member("op", wordOf(operations, request.operation))
      .member(wordOf(subjects, request.operation), request.subject);
  // Goes in as it is, line breaks included, so it has to be a valid JSON object already. Other
  // operations leave it out, and the reader then takes "{}".
  if (request.operation == Operation::call) out.key("arguments").raw(request.arguments);
  out.endObject();
  return text + "\n";
}

Result<Request> readRequest(std::string_view text) {
  const json::Value message = TRY(readObject(text, 192));
  const auto operation = find<Operation>(operations, json::textMember(message, "op"));
  // The operation decides which member is required: "op":"search" with a "tool" but no "query" is
  // malformed.
  const std::string* subject =
      operation ? json::stringMember(message, wordOf(subjects, *operation)) : nullptr;
  const json::Value* arguments = message.find("arguments");
  if (!subject || (arguments && !arguments->object())) return fail(Error::MalformedReply);
  // A missing token is no error here; the host's look among its tokens decides about it.
  return Request{.token = std::string(json::textMember(message, "token")),
                 .operation = *operation,
                 .subject = *subject,
                 .arguments = arguments ? json::toText(*arguments) : "{}"};
}

// For a text of 12 bytes that went well this gives {"v":1,"status":"ok","bytes":12} and a line
// break.
std::string writeReplyHead(const Reply& reply) {
  std::string text;
  json::JsonWriter out(text);
  out.beginObject()
      .member("v", version)
      .member("status", wordOf(statuses, reply.status))
      .member("bytes", static_cast<std::uint64_t>(reply.text.size()));
  if (reply.reason) out.member("reason", wordOf(reasons, *reply.reason));
  if (reply.tooLarge) out.member("too_large", true);
  out.endObject();
  return text + "\n";
}

Result<ReplyHead> readReplyHead(std::string_view line) {
  const auto malformed = fail(Error::MalformedReply);
  const json::Value message = TRY(readObject(line, 64));
  const auto status = find<Status>(statuses, json::textMember(message, "status"));
  const json::Value* size = message.find("bytes");
  const auto bytes = size ? size->unsignedInteger() : std::nullopt;
  // The limit bounds what a reader has to take in after this line.
  if (!status || !bytes || *bytes > mostReplyBytes) return malformed;
  ReplyHead head{.reply = {.status = *status, .text = {}}, .bytes = *bytes};
  // The reason may be absent, even from a refusal, but one that is not in the table makes the
  // whole line malformed.
  if (message.find("reason")) {
    head.reply.reason = find<Reason>(reasons, json::textMember(message, "reason"));
    if (!head.reply.reason) return malformed;
  }
  if (const json::Value* tooLarge = message.find("too_large")) {
    if (!tooLarge->boolean()) return malformed;
    head.reply.tooLarge = *tooLarge->boolean();
  }
  return head;
}

}  // namespace tarv::mcp_call
