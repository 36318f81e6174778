/*
 * Puts questions of MCP servers to the client and reports each wait to the event stream, if one is
 * set. ask() wraps askUser() between waitStarted() and waitEnded(), while askUser() does the
 * asking and repeats it until the answer fits the form.
 */
#include "engine/acp/serve/mcp_questions.h"

#include "engine/mcp/elicitation/dialog.h"

namespace tarv {
namespace {

constexpr auto longestWait = std::chrono::minutes(10);
constexpr int mostTries = 3;  // until the answers fit the form

}  // namespace

Result<std::string> ClientQuestions::ask(const McpQuestion& question, const CancelToken& cancel) {
  // One copy for the whole call: tell() may swap the stream meanwhile, and the end of a wait must
  // reach the stream that heard its start.
  const std::shared_ptr<EventStream> events = events_;
  if (!events) return askUser(question, cancel);
  const json::Value* schema = question.params.find("requestedSchema");
  const std::uint64_t wait =
      events->waitStarted({.kind = question.isAddress ? "mcp_url" : "mcp_form",
                           .callId = question.toolCallId,
                           .prompt = question.message,
                           .server = question.server,
                           .schemaJson = schema ? std::optional(json::toText(*schema)) : std::nullopt});
  auto answer = askUser(question, cancel);
  const json::Value given = answer ? json::parse(*answer).value_or(json::Value()) : json::Value();
  const std::string_view action = json::textMember(given, "action");
  const json::Value* content = given.find("content");
  // Cancelling shows up in two ways: as the action the user chose, or as an error when the call
  // itself was stopped.
  const bool cancelled = action == "cancel" || (!answer && answer.error() == Error::Cancelled);
  events->waitEnded(wait,
                    action == "accept"    ? "accepted"
                    : action == "decline" ? "denied"
                    : cancelled           ? "cancelled"
                                          : "failed",
                    content ? std::vector{json::toText(*content)} : std::vector<std::string>());
  return answer;
}

Result<std::string> ClientQuestions::askUser(const McpQuestion& question, const CancelToken& cancel) {
  using Mode = Elicitation::Mode;
  // A form that can't be read fails here, before the client is asked anything.
  if (!question.isAddress) TRY(mcp_elicit::readForm(*question.params.find("requestedSchema")));
  const Elicitation asked{.mode = question.isAddress ? Mode::url : Mode::form,
                          .server = question.server,
                          .toolCallId = question.toolCallId,
                          .message = question.message,
                          .params = question.params,
                          .url = question.url,
                          .host = question.host,
                          .id = question.id};
  // The deadline is set once, so all three tries share the ten minutes.
  const CallControl control{.deadline = std::chrono::steady_clock::now() + longestWait, .cancel = cancel};
  for (int tries = 0; tries < mostTries; ++tries) {
    const std::string answer = TRY(elicitations_.ask(asked, control));
    // An address has no form to check, so its first answer stands. Form answers that don't fit are
    // asked for again, and the third misfit ends in RetryLimitExceeded.
    if (question.isAddress || mcp_elicit::checkAnswer(question, *json::parse(answer))) return answer;
  }
  return fail(Error::RetryLimitExceeded);
}

}  // namespace tarv
